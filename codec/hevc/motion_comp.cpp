// Motion compensation: finds the reference blocks of a prediction unit and picks the kernels that predict it.
#include <algorithm>
#include <cstdint>
#include <iterator>
#include <utility>

#include "codec/hevc/ctu.h"

namespace {

// Queues prediction units and later turns each into samples of the current picture. motion_comp
// resolves a unit's reference pictures, prefetches luma and stores the unit in the context.
// finish_motion_comp empties that queue through predict, which waits for the reference rows,
// locates a block per list and plane, and hands the blocks to kernels for one or two lists,
// weighted or not. The units share the context's intermediate and reference_block buffers, so they
// are predicted one after another. A caller must finish the queue before it uses the predicted
// samples.
constexpr int kIntermediateStride = 64;
// A row of the widest luma block needs 64 + 3 + 4 = 71 samples, which fits in 72.
constexpr int kBlockStride = 72;  // samples, of the blocks with repeated edges

// How many samples the filters read before and after a block.
constexpr int samples_before(int component) { return component ? 1 : 3; }
// With samples_before this makes 7 extra samples for the 8-tap luma filter and 3 for the 4-tap
// chroma filter.
constexpr int samples_after(int component) { return component ? 2 : 4; }

// One list's part in predicting a block of one plane.
struct REFERENCE {
    // The block's own top left sample. The samples that the filters need before it are readable at
    // negative offsets.
    const uint8_t* src;
    // In bytes, also for 16-bit samples.
    int stride;
    int fx, fy;  // luma in quarter, chroma in eighth samples
};

// Whether the plane and its margins hold a block with what the filters read around it.
bool has_block(const HEVRIX_CONTEXT* context, int component, int x, int y, int width, int height) {
    // The margins are given in luma samples, so they shrink with the plane's subsampling.
    const int shift_x = context->shift_x[component], shift_y = context->shift_y[component];
    const int before = samples_before(component), after = samples_after(component);
    // The right and bottom limits are exclusive. A luma block 8 wide at x needs x - 3 >= -kMarginX
    // and x + 12 <= pic_width + kMarginX.
    return x - before >= -(kMarginX >> shift_x) && y - before >= -(kMarginY >> shift_y) &&
           x + width + after <= (context->pic_width + kMarginX) >> shift_x &&
           y + height + after <= (context->pic_height + kMarginY) >> shift_y;
}

// Copies a block that reaches beyond the plane and its margin, with the plane's edge samples repeated.
template <typename SAMPLE>
void copy_padded(uint8_t* block, const uint8_t* plane, int pitch, int x0, int y0, int width, int height,
                 int plane_width, int plane_height) {
    // The typed pointer makes kBlockStride count samples, while pitch below counts bytes and is
    // applied to the untyped plane.
    auto* dst = reinterpret_cast<SAMPLE*>(block);
    for (int y = y0; y < y0 + height; ++y, dst += kBlockStride) {
        const auto* row =
            reinterpret_cast<const SAMPLE*>(plane + ptrdiff_t{std::clamp(y, 0, plane_height - 1)} * pitch);
        // Clamping each column repeats the edge: with x0 = -5 the first six samples are all
        // row[0].
        for (int x = 0; x < width; ++x) dst[x] = row[std::clamp(x0 + x, 0, plane_width - 1)];
    }
}

// The part of the prediction unit in one plane, in samples of the plane.
struct DESTINATION {
    // 0 is luma, 1 and 2 are the chroma planes.
    int component;
    int x, y, width, height;
    // Top left sample of the block in the current picture; predict fills it in once x and y are
    // scaled to the plane.
    uint8_t* dst;
    int stride;
};

// Splits the vector into whole samples and a fraction, then returns a pointer either straight into
// the reference picture or into a padded copy. The copy lives in a buffer per list and lasts until
// the next call for the same list.
REFERENCE locate_reference(HEVRIX_CONTEXT* context, const DPB_PICTURE* picture, int list, MOTION_VECTOR mv,
                           const DESTINATION& d) {
    const int shift_x = context->shift_x[d.component], shift_y = context->shift_y[d.component];
    const int before = samples_before(d.component), after = samples_after(d.component);
    const int plane_width = context->pic_width >> shift_x, plane_height = context->pic_height >> shift_y;

    REFERENCE reference = {};
    // With the flag set the fractions stay 0, so the plain copy kernels run at the whole-sample
    // position.
    const int shortcut = d.component ? HEVRIX_SKIP_CHROMA_INTERPOLATION : HEVRIX_SKIP_LUMA_INTERPOLATION;
    if (!(context->cur_pic->decode_flags & shortcut)) {
        // The low bits are the fraction and the shift further down takes the rest. In luma mv.x =
        // 13 gives fraction 1 and 3 whole samples; in chroma of half width it gives 5 and 1.
        // Negative vectors work too: -3 gives fraction 1 and -1 whole sample, that is -3/4.
        reference.fx = mv.x & ((4 << shift_x) - 1);
        reference.fy = mv.y & ((4 << shift_y) - 1);
    }
    // Beyond these limits all samples are copies of the same edge.
    const int x = std::clamp(d.x + (mv.x >> (2 + shift_x)), 1 - d.width - after, plane_width + before - 1);
    // For a luma block 8 high the lower limit is 1 - 8 - 4 = -11. The filters then read rows -14
    // to 0, which all repeat row 0, so a vector pointing further up gives the same result.
    const int y = std::clamp(d.y + (mv.y >> (2 + shift_y)), 1 - d.height - after, plane_height + before - 1);

    // The pitch is in bytes, so only the horizontal offset has to be multiplied by the sample
    // size.
    const int pitch = picture->linesize[d.component], bytes = context->bytes_per_sample;
    const uint8_t* const plane = picture->plane[d.component];
    // The usual case needs no copy, because the picture's margins already hold what the filters
    // read outside the plane.
    if (has_block(context, d.component, x, y, d.width, d.height)) {
        reference.src = plane + ptrdiff_t{y} * pitch + x * bytes;
        reference.stride = pitch;
        return reference;
    }
    // Each list has its own buffer, since bi-prediction needs both blocks at the same time.
    uint8_t* const block = context->reference_block[list];
    const auto copy = bytes == 1 ? copy_padded<uint8_t> : copy_padded<uint16_t>;
    // The copy starts at the first sample the filters read, not at the block, and includes the
    // extra rows and columns on both sides.
    copy(block, plane, pitch, x - before, y - before, d.width + before + after, d.height + before + after,
         plane_width, plane_height);
    reference.stride = kBlockStride * bytes;
    // Skips the extra rows and columns to reach the block itself. For 8-bit luma this is 3 * (72 +
    // 1) = 219, which is row 3, column 3.
    reference.src = block + before * (reference.stride + bytes);
    return reference;
}

struct WEIGHT {
    int weight, offset;
};

// The chroma tables have no entry for luma, so planes 1 and 2 use entries 0 and 1.
WEIGHT explicit_weight(const PRED_WEIGHT_TABLE& table, int list, int ref_idx, int component) {
    if (component == 0) return {table.LumaWeight[list][ref_idx], table.luma_offset[list][ref_idx]};
    return {table.ChromaWeight[list][ref_idx][component - 1],
            table.ChromaOffset[list][ref_idx][component - 1]};
}

// Predicts from one list straight into the picture. The fractions choose between copy, horizontal,
// vertical and two-stage filtering.
void predict_uni(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE& r) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    const int fx = r.fx, fy = r.fy;
    if (!fx && !fy) {
        dsp.uni_copy(d.dst, d.stride, r.src, r.stride, d.width, d.height);
    } else if (d.component) {
        if (!fy)
            dsp.uni_chroma_h(d.dst, d.stride, r.src, r.stride, d.width, d.height, fx);
        else if (!fx)
            dsp.uni_chroma_v(d.dst, d.stride, r.src, r.stride, d.width, d.height, fy);
        else
            dsp.uni_chroma_hv(d.dst, d.stride, r.src, r.stride, d.width, d.height, fx, fy);
    } else if (!fy) {
        // Luma has a kernel for each quarter position, so fractions 1 to 3 become indices 0 to 2.
        // The chroma kernels take the fraction as an argument instead.
        dsp.uni_luma_h[fx - 1](d.dst, d.stride, r.src, r.stride, d.width, d.height);
    } else if (!fx) {
        dsp.uni_luma_v[fy - 1](d.dst, d.stride, r.src, r.stride, d.width, d.height);
    } else {
        // With one list there is no other prediction to keep, so the first stage may use the
        // intermediate buffer from its start.
        int16_t* const first = context->intermediate;
        // The vertical filter needs 3 rows above and 4 below the block, so the horizontal stage
        // starts 3 rows early and makes 7 more. A block 16 high takes 23 rows.
        dsp.interm_luma_h[fx - 1](first, kIntermediateStride, r.src - 3 * r.stride, r.stride, d.width,
                                  d.height + 7);
        // Row 3 of the first stage is row 0 of the block; the vertical filter reads back to the
        // rows before it.
        dsp.uni_luma_iv[fy - 1](d.dst, d.stride, first + 3 * kIntermediateStride, kIntermediateStride,
                                d.width, d.height);
    }
}

// Makes the same choice as predict_uni, but the kernels also apply weight and offset. predict
// comes here only when these would change the result.
void predict_uni_weighted(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE& r, WEIGHT w,
                          int log2_denom) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    const int fx = r.fx, fy = r.fy;
    if (!fx && !fy) {
        dsp.uniw_copy(d.dst, d.stride, r.src, r.stride, d.width, d.height, w.weight, w.offset, log2_denom);
    } else if (d.component) {
        if (!fy)
            dsp.uniw_chroma_h(d.dst, d.stride, r.src, r.stride, d.width, d.height, fx, w.weight, w.offset,
                              log2_denom);
        else if (!fx)
            dsp.uniw_chroma_v(d.dst, d.stride, r.src, r.stride, d.width, d.height, fy, w.weight, w.offset,
                              log2_denom);
        else
            dsp.uniw_chroma_hv(d.dst, d.stride, r.src, r.stride, d.width, d.height, fx, fy, w.weight,
                               w.offset, log2_denom);
    } else if (!fy) {
        dsp.uniw_luma_h[fx - 1](d.dst, d.stride, r.src, r.stride, d.width, d.height, w.weight, w.offset,
                                log2_denom);
    } else if (!fx) {
        dsp.uniw_luma_v[fy - 1](d.dst, d.stride, r.src, r.stride, d.width, d.height, w.weight, w.offset,
                                log2_denom);
    } else {
        int16_t* const first = context->intermediate;
        // The same 3 rows of lead and 7 extra rows as in predict_uni; the weight is left to the
        // second stage.
        dsp.interm_luma_h[fx - 1](first, kIntermediateStride, r.src - 3 * r.stride, r.stride, d.width,
                                  d.height + 7);
        dsp.uniw_luma_iv[fy - 1](d.dst, d.stride, first + 3 * kIntermediateStride, kIntermediateStride,
                                 d.width, d.height, w.weight, w.offset, log2_denom);
    }
}

// The horizontal stage of two-dimensional interpolation. Returns the first row of the block.
const int16_t* predict_first_stage(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE& r,
                                   int16_t* rows) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    // Luma needs 3 rows before the block and 7 more in total, chroma 1 and 3.
    const int before = d.component ? 1 : 3, more = d.component ? 3 : 7;
    const uint8_t* const src = r.src - before * r.stride;
    // r.fx must not be 0, as r.fx - 1 is the index in both branches. The callers check that both
    // fractions are set.
    if (d.component)
        dsp.interm_chroma_h(rows, kIntermediateStride, src, r.stride, d.width, d.height + more,
                            hevrix_chroma_taps[r.fx - 1]);
    else
        dsp.interm_luma_h[r.fx - 1](rows, kIntermediateStride, src, r.stride, d.width, d.height + more);
    // The rows before the returned one stay in place for the vertical stage, which reads them at
    // negative offsets.
    return rows + before * kIntermediateStride;
}

// List 0's prediction at 14 bits, into the first rows of the intermediate buffer. The rows from kSecondArea
// on are for first stages.
constexpr int kSecondArea = 68 * kIntermediateStride;

// The bi-prediction functions call this for list 0 before they touch list 1, because their last
// kernel reads this result while it filters the other reference.
void predict_intermediate(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE& r) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    int16_t* const tmp = context->intermediate;
    // When just one fraction is set, fx + fy is that fraction. With fx = 0 and fy = 3 the index fx
    // + fy - 1 is 2.
    const int fx = r.fx, fy = r.fy;
    if (!fx && !fy) {
        dsp.interm_copy(tmp, kIntermediateStride, r.src, r.stride, d.width, d.height);
    } else if (fx && fy) {
        // The first stage must lie apart from tmp, since the vertical stage writes there while it
        // still reads these rows. A block has at most 64 rows, so 68 rows leave room for the
        // result.
        const int16_t* const first = predict_first_stage(context, d, r, tmp + kSecondArea);
        if (d.component)
            dsp.interm_chroma_iv(tmp, kIntermediateStride, first, kIntermediateStride, d.width, d.height,
                                 hevrix_chroma_taps[fy - 1]);
        else
            dsp.interm_luma_iv[fy - 1](tmp, kIntermediateStride, first, kIntermediateStride, d.width,
                                       d.height);
    } else if (d.component) {
        (fx ? dsp.interm_chroma_h : dsp.interm_chroma_v)(tmp, kIntermediateStride, r.src, r.stride, d.width,
                                                         d.height, hevrix_chroma_taps[fx + fy - 1]);
    } else {
        (fx ? dsp.interm_luma_h : dsp.interm_luma_v)[fx + fy - 1](tmp, kIntermediateStride, r.src, r.stride,
                                                                  d.width, d.height);
    }
}

void predict_bi_luma(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE (&r)[2]) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    const int16_t* const tmp = context->intermediate;
    const int fx = r[1].fx, fy = r[1].fy;
    // Two whole-sample references are averaged directly from the pictures, without the
    // intermediate buffer.
    if (!(r[0].fx | r[0].fy | fx | fy)) {
        dsp.bi_copy_pair(d.dst, d.stride, r[0].src, r[0].stride, r[1].src, r[1].stride, d.width, d.height);
        return;
    }
    // This has to come first: list 1's kernels below combine their own result with what it leaves
    // in tmp.
    predict_intermediate(context, d, r[0]);
    if (fx && fy) {
        // List 1's first stage may reuse the second area, because list 0's first stage there is
        // used up by now.
        const int16_t* const first =
            predict_first_stage(context, d, r[1], context->intermediate + kSecondArea);
        dsp.bi_luma_iv[fy - 1](d.dst, d.stride, first, kIntermediateStride, tmp, kIntermediateStride, d.width,
                               d.height);
        return;
    }
    // The copy kernel is reached when list 1 has a whole-sample vector but list 0 does not.
    hevrix_bi_fn* const kernel = fx ? dsp.bi_luma_h[fx - 1] : fy ? dsp.bi_luma_v[fy - 1] : dsp.bi_copy;
    kernel(d.dst, d.stride, r[1].src, r[1].stride, tmp, kIntermediateStride, d.width, d.height);
}

// Unlike luma, one kernel filters both references and combines them, so neither goes through
// predict_intermediate here.
void predict_bi_chroma(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE (&r)[2]) {
    // By the references' classes: copy, horizontal, vertical, both. The higher one goes first.
    constexpr uint8_t kernels[4][4] = {{0}, {1, 4}, {2, 5, 6}, {3, 7, 8, 9}};
    // Gives 0 for copy, 1 for horizontal, 2 for vertical and 3 for both.
    const auto filter_class = [](const REFERENCE& reference) {
        return (reference.fx != 0) + 2 * (reference.fy != 0);
    };
    // An unweighted average does not depend on the order of the lists, so ten kernels cover all
    // sixteen pairs. With classes 1 and 2 the references are swapped and kernels[2][1] picks
    // kernel 5. The zeros that fill up the shorter rows are not reached.
    const bool swap = filter_class(r[1]) > filter_class(r[0]);
    const REFERENCE &a = r[swap], &b = r[!swap];
    context->dsp_main.bi_chroma[kernels[filter_class(a)][filter_class(b)]](
        d.dst, d.stride, a.src, a.stride, b.src, b.stride, d.width, d.height, a.fx, a.fy, b.fx, b.fy);
}

// The references cannot be swapped here, because each list has its own weight. List 1's source is
// passed first and list 0's prediction second, but the weights go in list order.
void predict_bi_weighted(HEVRIX_CONTEXT* context, const DESTINATION& d, const REFERENCE (&r)[2],
                         const WEIGHT (&w)[2], int log2_denom) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    const int16_t* const tmp = context->intermediate;
    const int fx = r[1].fx, fy = r[1].fy;
    predict_intermediate(context, d, r[0]);
    if (!fx && !fy) {
        dsp.biw_copy(d.dst, d.stride, r[1].src, r[1].stride, tmp, kIntermediateStride, d.width, d.height,
                     w[0].weight, w[0].offset, w[1].weight, w[1].offset, log2_denom);
        return;
    }
    // Both fractions cannot be 0 here, so the index is valid. If both are set, the first stage has
    // dealt with fx and the last kernel needs the taps of fy: fx = 2 and fy = 3 give phase 2.
    const int phase = (fy ? fy : fx) - 1;
    const int16_t* const taps = d.component ? hevrix_chroma_taps[phase] : hevrix_luma_taps[phase];
    if (fx && fy) {
        const int16_t* const first =
            predict_first_stage(context, d, r[1], context->intermediate + kSecondArea);
        dsp.biw_iv[d.component](d.dst, d.stride, first, kIntermediateStride, tmp, kIntermediateStride,
                                d.width, d.height, w[0].weight, w[0].offset, w[1].weight, w[1].offset,
                                log2_denom, taps);
        return;
    }
    (fx ? dsp.biw_h : dsp.biw_v)[d.component](d.dst, d.stride, r[1].src, r[1].stride, tmp,
                                              kIntermediateStride, d.width, d.height, w[0].weight,
                                              w[0].offset, w[1].weight, w[1].offset, log2_denom, taps);
}

// Always inline, like the next one: GCC takes a function that only prefetches for one without effect.
[[gnu::always_inline]] inline void prefetch_rows(const uint8_t* first, int bytes, int pitch, int rows) {
    // Rounding down to a 64-byte line catches blocks that straddle lines. A start 50 bytes into a
    // line with 20 bytes to read ends at 70, so two lines are fetched per row.
    const uint8_t* const end = first + bytes;
    for (const uint8_t* line = first - reinterpret_cast<uintptr_t>(first) % 64; line < end; line += 64)
        for (int y = 0; y < rows; ++y) __builtin_prefetch(line + ptrdiff_t{y} * pitch);
}

// Asks for the samples of one plane that a prediction is going to read.
[[gnu::always_inline]] inline void prefetch_references(const HEVRIX_CONTEXT* context,
                                                       const WAITING_UNIT& unit, int component) {
    const int shift_x = context->shift_x[component], shift_y = context->shift_y[component];
    const int before = samples_before(component), around = before + samples_after(component);
    const int width = unit.width >> shift_x, height = unit.height >> shift_y;
    for (int list = 0; list < 2; ++list) {
        // A list that the unit does not use has a null picture.
        const DPB_PICTURE* const picture = unit.pictures[list];
        if (!picture) continue;
        const MOTION_VECTOR mv = unit.motion.mv[list];
        // The same position as in locate_reference, but without its limits, as blocks outside the
        // margins are left out below.
        const int x = (unit.x >> shift_x) + (mv.x >> (2 + shift_x));
        const int y = (unit.y >> shift_y) + (mv.y >> (2 + shift_y));
        // Such a block will be read through a padded copy, and its address could lie outside the
        // picture's memory.
        if (!has_block(context, component, x, y, width, height)) continue;
        const int pitch = picture->linesize[component], bytes = context->bytes_per_sample;
        prefetch_rows(picture->plane[component] + ptrdiff_t{y - before} * pitch + (x - before) * bytes,
                      (width + around) * bytes, pitch, height + around);
    }
}

// Waits until the reference picture has the rows that the vector points to.
int wait_for_reference(const HEVRIX_CONTEXT* context, DPB_PICTURE* picture, MOTION_VECTOR mv, int x, int y,
                       int width, int height) {
    // The width is rounded up to a multiple of 16, and 4 is added for the filter. With CTUs of 64,
    // a block 16 wide at x = 48 and a zero vector gives 48 + 20 = 68, so the wait is for CTU
    // column 1.
    const int column = std::clamp((x + (mv.x >> 2) + (((width + 15) & ~15) | 4)) >> context->CtbLog2SizeY, 0,
                                  context->PicWidthInCtbsY - 1);
    // The clamp keeps the wait to rows that exist, as a vector may point far above or below the
    // picture.
    const int line = std::clamp(y + height + (mv.y >> 2) + 4, 0, context->pic_height - 1);
    // Zero from the wait means that the rows are there.
    if (!context->ref_progress_wait(picture, column, line, PROGRESS_FINAL)) return 0;
    return hevrix_fail(context->log, "%s():%d, ref pic ctu_x:%d line:%d line is not available", "motion_comp",
                       1, column, line);
}

int predict(HEVRIX_CONTEXT* context, const WAITING_UNIT& unit) {
    const auto& [motion, pictures, x, y, width, height] = unit;
    // The slice, its weights and the current picture are read now, not when the unit was queued.
    // The queue therefore has to be finished before the context moves on to another slice or
    // picture.
    const SLICE_HEADER& slice = *context->slice;
    // All references must be ready before any plane is predicted, since the kernels read the
    // pictures without further checks.
    for (int list = 0; list < 2; ++list)
        if (pictures[list] &&
            wait_for_reference(context, pictures[list], motion.mv[list], x, y, width, height))
            return 1;
    // Format 0 has no chroma planes.
    const int components = context->chroma_format_idc ? 3 : 1;
    for (int component = 1; component < components; ++component)
        prefetch_references(context, unit, component);  // they arrive while luma is predicted

    const bool is_bi = pictures[0] && pictures[1];
    // motion_comp queues a unit only if at least one list has a picture, so this list is valid
    // whenever is_bi is false.
    const int only_list = pictures[0] ? 0 : 1;

    // B slices and the others have separate switches in the PPS.
    const bool weighted =
        slice.slice_type == SLICE_B ? context->pps->weighted_bipred_flag : context->pps->weighted_pred_flag;
    const PRED_WEIGHT_TABLE& table = slice.pred_weight_table;

    for (int component = 0; component < components; ++component) {
        const int shift_x = context->shift_x[component], shift_y = context->shift_y[component];
        const int stride = context->cur_pic->linesize[component];
        DESTINATION d = {component,         x >> shift_x, y >> shift_y, width >> shift_x,
                         height >> shift_y, nullptr,      stride};
        d.dst =
            context->cur_pic->plane[component] + ptrdiff_t{d.y} * stride + d.x * context->bytes_per_sample;
        // Entries of an unused list stay unset, and so do the weights when weighted is false. The
        // conditions below must not read them.
        REFERENCE references[2];
        WEIGHT weights[2];
        for (int list = 0; list < 2; ++list) {
            if (!pictures[list]) continue;
            references[list] = locate_reference(context, pictures[list], list, motion.mv[list], d);
            if (weighted) weights[list] = explicit_weight(table, list, motion.ref_idx[list], component);
        }
        // Weights that change nothing take the faster kernels.
        const int log2_denom = component ? table.chroma_log2_weight_denom : table.luma_log2_weight_denom;
        // A weight of 1 << log2_denom stands for a factor of 1: with a denominator of 6 that is
        // 64.
        const int neutral = 1 << log2_denom;
        if (!is_bi) {
            const REFERENCE& reference = references[only_list];
            if (weighted && (weights[only_list].weight != neutral || weights[only_list].offset != 0))
                predict_uni_weighted(context, d, reference, weights[only_list], log2_denom);
            else
                predict_uni(context, d, reference);
        } else if (weighted && (weights[0].weight != neutral || weights[1].weight != neutral ||
                                weights[0].offset + weights[1].offset != 0)) {
            // For two lists only the sum of the offsets counts, so 3 and -3 cancel out and take
            // the unweighted path.
            predict_bi_weighted(context, d, references, weights, log2_denom);
        } else if (component == 0) {
            predict_bi_luma(context, d, references);
        } else {
            predict_bi_chroma(context, d, references);
        }
    }
    return 0;
}

}  // namespace

// Returns 0 once the unit is queued, so success does not mean that samples are written. A missing
// reference shows up here, but a failed wait for its rows shows up in a later call.
int motion_comp(HEVRIX_CONTEXT* context, const PU_MOTION& motion, int x, int y, int width, int height) {
    WAITING_UNIT unit = {motion, {}, x, y, width, height};
    for (int list = 0; list < 2; ++list) {
        // A negative index marks a list that is not used; its picture stays null.
        if (motion.ref_idx[list] < 0) continue;
        unit.pictures[list] = context->cur_pic->ref_list[list][motion.ref_idx[list]];
        if (!unit.pictures[list])
            return hevrix_fail(context->log, "%s():%d, ref frame is NULL\n", "motion_comp", 2);
    }
    // Motion without any list cannot be predicted.
    if (!unit.pictures[0] && !unit.pictures[1]) return 1;
    // A prefetch is just a hint and changes no data, so it may run before predict has waited for
    // the rows.
    prefetch_references(context, unit, 0);
    // A full queue is predicted first, which sets the count back to 0 and so frees the slot
    // written below.
    if (context->num_waiting_units == std::ssize(context->waiting_units) && finish_motion_comp(context))
        return 1;
    context->waiting_units[context->num_waiting_units++] = unit;
    return 0;
}

// The count is cleared before the work starts, so the queue is empty even after a failure. The
// units behind a failed one are then dropped.
int finish_motion_comp(HEVRIX_CONTEXT* context) {
    const int count = std::exchange(context->num_waiting_units, 0);
    for (int i = 0; i < count; ++i)
        if (predict(context, context->waiting_units[i])) return 1;
    return 0;
}
