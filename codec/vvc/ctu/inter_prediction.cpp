/*
 * Predicts the samples of an inter CU from its reference pictures. The entry point, predict,
 * stores the CU's buffers, filter tables and shortcut level in members that the helpers read, cuts
 * the CU into blocks and picks a path by kind of motion. A path locates reference samples,
 * attaches filter taps, and lets the kernels write either final samples or intermediates in mPred,
 * which are then blended. Affine and subblock temporal motion is read from the context's grid, so
 * it must be stored there beforehand. Luma goes before chroma, because both use the same
 * intermediate buffers.
 */
#include "codec/vvc/ctu/inter_prediction.h"

#include <cstring>

namespace {

static_assert(kInterOverread <= VVRIX_LINE_SLACK);

// Of BDOF and DMVR.
constexpr int kRefinementUnit = 16, kLeastRefinedSide = 8, kLeastRefinedSamples = 128;

// How many of a vector's four fractional bits a level of shortcuts rounds away.
int rounding_shift(int level) {
    // A shift of 2 leaves multiples of 4/16, which are quarter samples, and a shift of 4 leaves
    // whole samples.
    if (level < vvrix_simp::kQuarterSamples) return 0;
    return level < vvrix_simp::kWholeSamples ? 2 : 4;
}

// How a plane is interpolated.
template <bool Chroma>
struct Plane {
    // Vectors count 1/16 of a luma sample. Chroma has half the resolution, so the same number
    // counts 1/32 of a chroma sample and needs a fifth fractional bit.
    static constexpr int kSubsampling = Chroma ? 1 : 0, kFractionBits = 4 + kSubsampling;
    // Eight luma taps reach 3 samples before and 4 after the position, four chroma taps 1 before
    // and 2 after.
    static constexpr int kBefore = Chroma ? 1 : 3, kExtra = Chroma ? 3 : 7;  // samples that the filter adds
    static constexpr int kMargin = Chroma ? VVRIX_CHROMA_MARGIN : VVRIX_LUMA_MARGIN;
};

// Copies a rectangle that may lie anywhere, repeating the plane's outer samples.
void pad_reference(uint8_t* dst, int dst_stride, const uint8_t* plane, int stride, int plane_width,
                   int plane_height, int x, int y, int width, int height) {
    // Left and right count the columns that lie outside the plane, and together they never exceed
    // the width. With a plane of 100 columns, x = 98 and width 11, left is 0, right is 9 and two
    // samples are copied. A rectangle wholly outside copies none and consists of one repeated
    // sample per row.
    const int left = std::clamp(-x, 0, width), right = std::clamp(x + width - plane_width, 0, width - left);
    for (int row = y; row < y + height; ++row, dst += dst_stride) {
        const uint8_t* line = plane + ptrdiff_t{std::clamp(row, 0, plane_height - 1)} * stride;
        std::memset(dst, line[0], left);
        // The clamp keeps the source pointer within the line even when nothing is copied.
        std::memcpy(dst + left, line + std::clamp(x, 0, plane_width), width - left - right);
        std::memset(dst + width - right, line[plane_width - 1], right);
    }
}

// The least of a parabola through three costs, in 1/16 sample from the middle one (H.266 8.5.3.5).
int subsample_offset(int before, int middle, int after) {
    // With costs 100, 60 and 80 the curvature is 60 and the result 8 * 20 / 60 = 2, towards the
    // cheaper side. If the middle cost is the least, the result stays within 8 either way, and the
    // curvature is zero only when all three are equal.
    const int curvature = before + after - 2 * middle;
    return curvature ? 8 * (before - after) / curvature : 0;
}

// H.266 8.5.5.9.
vvrix_prof_offsets prof_offsets(const vvrix_affine_model& model) {
    // The affine model is linear, so one set of 16 offsets serves each 4x4 subblock of the CU.
    vvrix_prof_offsets offsets;
    for (int i = 0; i < 16; ++i) {
        // The factors -6, -2, 2 and 6 are the distances of the four columns or rows from the
        // subblock's centre, in quarter samples.
        const vvrix_mv mv =
            vvrix_round_mv_shift(model.per_column * (4 * (i % 4) - 6) + model.per_row * (4 * (i / 4) - 6), 8);
        offsets.x[i] = std::clamp(mv.x, -31, 31);
        offsets.y[i] = std::clamp(mv.y, -31, 31);
    }
    return offsets;
}

}  // namespace

vvrix_inter_predictor::vvrix_inter_predictor(const vvrix_ctu_context& ctx, const vvrix_cpu_info& cpu)
    : mCtx(ctx) {
    vvrix_dsp_inter_init(&mKernels, &cpu);
}

// --- Reference samples ---

inline const vvrix_picture& vvrix_inter_predictor::reference(const vvrix_motion& motion, int list) const {
    // The list must be one that the motion uses, since its index goes into the reference list
    // unchecked.
    return *mCtx.slice->ref_list[list][motion.ref_idx[list]].picture;
}

// All that the longest filter needs around the block is readable.
template <bool Chroma>
inline vvrix_mc_source vvrix_inter_predictor::locate(const vvrix_picture& picture, const Block& block,
                                                     vvrix_mv mv, uint8_t* edge_buffer) const {
    using P = Plane<Chroma>;
    // The shift rounds down, so the fraction left over is never negative: -5 gives whole sample -1
    // and phase 11, and -1 + 11/16 is -5/16. The position then backs up to the first sample that
    // the filter reads.
    const int x = ((mCtx.x0 + block.x) >> P::kSubsampling) + (mv.x >> P::kFractionBits) - P::kBefore;
    const int y = ((mCtx.y0 + block.y) >> P::kSubsampling) + (mv.y >> P::kFractionBits) - P::kBefore;
    const int width = (block.width >> P::kSubsampling) + P::kExtra;
    const int height = (block.height >> P::kSubsampling) + P::kExtra;
    const int plane_width = picture.geometry.pic_width >> P::kSubsampling;
    const int plane_height = picture.geometry.pic_height >> P::kSubsampling;
    const ptrdiff_t stride = picture.stride[Chroma];
    picture.wait_for_line(((y + height) << P::kSubsampling) - 1);
    // Near the picture the plane's own margins already hold the repeated samples, so nothing is
    // copied. The pointer returned is the block's own first sample, with the filter's reach
    // readable around it.
    if (std::min(x, y) >= -P::kMargin &&
        std::max(x + width - plane_width, y + height - plane_height) <= P::kMargin) [[likely]]
        return {picture.plane[Chroma] + (y + P::kBefore) * stride + x + P::kBefore, stride,
                picture.plane[kCr] - picture.plane[kCb], nullptr, nullptr};

    // Chroma takes two passes, one per plane, and puts Cr 48 columns to the right of Cb in the
    // same rows, so that one pointer and one distance describe both.
    for (int i = 0; i <= Chroma; ++i)
        pad_reference(edge_buffer + i * EdgeBuffer::kToCr, EdgeBuffer::kStride, picture.plane[Chroma + i],
                      stride, plane_width, plane_height, x, y, width, height);
    // Skips the rows and columns that are there only for the filter.
    return {edge_buffer + P::kBefore * (EdgeBuffer::kStride + 1), EdgeBuffer::kStride, EdgeBuffer::kToCr,
            nullptr, nullptr};
}

inline void vvrix_inter_predictor::set_luma_taps(vvrix_mc_source& source, vvrix_mv mv) const {
    // Null taps stand for a whole-sample position in that direction. Phase 8 goes through its own
    // pointer because a CU can select another half-sample filter.
    const auto taps = [this](int phase) {
        return phase == 0 ? nullptr : phase == 8 ? mHalfSampleTaps : mLumaFilter[phase];
    };
    source.taps_x = taps(mv.x & 15);
    source.taps_y = taps(mv.y & 15);
}

inline void vvrix_inter_predictor::set_chroma_taps(vvrix_mc_source& source, vvrix_mv mv) const {
    source.taps_x = mv.x & 31 ? vvrix_chroma_filter[mv.x & 31] : nullptr;
    source.taps_y = mv.y & 31 ? vvrix_chroma_filter[mv.y & 31] : nullptr;
}

// The source may point into the edge buffer of the given number. Two sources that are in use at
// the same time therefore need different numbers.
inline vvrix_mc_source vvrix_inter_predictor::luma_source(const vvrix_motion& motion, int list,
                                                          const Block& block, int buffer) {
    vvrix_mc_source source =
        locate<false>(reference(motion, list), block, motion.mv[list], mLumaEdges[buffer].samples);
    set_luma_taps(source, motion.mv[list]);
    return source;
}

inline vvrix_mc_source vvrix_inter_predictor::chroma_source(const vvrix_motion& motion, int list,
                                                            const Block& block, int buffer) {
    vvrix_mc_source source =
        locate<true>(reference(motion, list), block, motion.mv[list], mChromaEdges[buffer].samples);
    // From this level on the taps stay null, and chroma is taken at the whole sample that locate
    // found by rounding down.
    if (mShortcuts < vvrix_simp::kWholeChromaSamples) set_chroma_taps(source, motion.mv[list]);
    return source;
}

// Coarser vectors, when the picture asks for them. One prediction alone is left exact if its reference is.
inline vvrix_motion vvrix_inter_predictor::simplify(vvrix_motion motion) const {
    if (mShortcuts < vvrix_simp::kQuarterSamples) [[likely]]
        return motion;
    // With a single prediction, uses(1) is also the index of the list in use.
    if (motion.is_bi() || reference(motion, motion.uses(1)).simp.motion_level() > 0)
        for (vvrix_mv& mv : motion.mv) mv = vvrix_round_mv(mv, rounding_shift(mShortcuts));
    return motion;
}

// Only a hint to the cache: it neither waits for the reference nor changes any state, and it takes
// the vectors before any rounding or refinement.
void vvrix_prefetch_references(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu) {
    constexpr int kLine = 64;
    const auto fetch = [](const uint8_t* at, ptrdiff_t stride, int width, int height) {
        for (; height > 0; --height, at += stride) {
            for (int x = 0; x < width - 1; x += kLine) __builtin_prefetch(at + x, 0, 2);
            // The last sample gets a prefetch of its own, because the row need not start on a
            // cache line. A row of 15 bytes starting at byte 60 of a line ends in the next one.
            __builtin_prefetch(at + width - 1, 0, 2);
        }
    };
    for (int list = 0; list < 2; ++list) {
        if (!cu.motion.uses(list)) continue;
        const vvrix_picture& picture = *ctx.slice->ref_list[list][cu.motion.ref_idx[list]].picture;
        const int width = cu.area.width + Plane<false>::kExtra;
        const int height = cu.area.height + Plane<false>::kExtra;
        const int x = ctx.x0 + cu.area.x + (cu.motion.mv[list].x >> 4) - Plane<false>::kBefore;
        const int y = ctx.y0 + cu.area.y + (cu.motion.mv[list].y >> 4) - Plane<false>::kBefore;
        // Blocks beyond the margins are skipped, as their addresses would lie outside the plane.
        if (std::min(x, y) < -VVRIX_LUMA_MARGIN ||
            std::max(x + width - picture.geometry.pic_width, y + height - picture.geometry.pic_height) >
                VVRIX_LUMA_MARGIN)
            continue;
        fetch(picture.plane[kLuma] + ptrdiff_t{y} * picture.stride[kLuma] + x, picture.stride[kLuma], width,
              height);
        // The chroma rectangle is derived from the luma one. For a width of 16, luma spans 23
        // columns and chroma 12, one more than the 11 that its filter reads, which makes up for
        // the rounding of x >> 1.
        for (const int plane : {kCb, kCr})
            fetch(picture.plane[plane] + ptrdiff_t{y >> 1} * picture.stride[kCb] + (x >> 1),
                  picture.stride[kCb], width / 2 + 1, height / 2 + 1);
    }
}

// --- The kinds of motion ---

void vvrix_inter_predictor::predict(const vvrix_coding_unit& cu, vvrix_ctu_samples& luma,
                                    vvrix_ctu_samples& chroma) {
    // These members hold for the whole CU and must be set before any of the functions below runs.
    // The half-sample taps come after the filter table because they may be taken from it.
    mLuma = &luma;
    mChroma = &chroma;
    mShortcuts = mCtx.slice->picture->simp.motion_level();
    mLumaFilter = cu.inter.kind == kAffine ? vvrix_luma_filter_affine : vvrix_luma_filter;
    mHalfSampleTaps = cu.motion.half_sample_filter ? vvrix_luma_filter_half : mLumaFilter[8];
    const vvrix_area& area = cu.area;
    for (int y = area.y; y < area.bottom(); y += kMaxInterSize)
        for (int x = area.x; x < area.right(); x += kMaxInterSize) {
            const Block block = {x, y, std::min(area.width, kMaxInterSize),
                                 std::min(area.height, kMaxInterSize)};
            switch (cu.inter.kind) {
                case kTranslational:
                    predict_translational(cu, block);
                    break;
                case kAffine:
                    predict_affine(cu, block);
                    break;
                case kSubblockTemporal:
                    predict_subblock_temporal(block);
                    break;
                case kGeometric:
                    predict_gpm(cu, block);
                    break;
            }
        }
}

void vvrix_inter_predictor::predict_translational(const vvrix_coding_unit& cu, const Block& block) {
    vvrix_motion motion = cu.motion;
    const vvrix_slice& slice = *mCtx.slice;
    // Both references must be equally far away in opposite directions, short-term and equally
    // weighted. The sample count rules out 8x8 with its 64 samples but admits 8x16. Testing for
    // two predictions first keeps an unused reference index from being looked up.
    const bool refinable = motion.is_bi() &&
                           mCtx.distance(0, motion.ref_idx[0]) == -mCtx.distance(1, motion.ref_idx[1]) &&
                           motion.weight_offset == 0 && !cu.inter.ciip &&
                           std::min(block.width, block.height) >= kLeastRefinedSide &&
                           block.width * block.height >= kLeastRefinedSamples &&
                           !slice.ref_list[0][motion.ref_idx[0]].is_long_term &&
                           !slice.ref_list[1][motion.ref_idx[1]].is_long_term;
    const bool bdof = refinable && !cu.inter.symmetric && !slice.ph->ph_bdof_disabled_flag &&
                      !slice.picture->simp.skips_bdof();
    // DMVR searches for better vectors, so it is kept to merged motion without a coded difference.
    // It receives the BDOF decision because it settles that again for each unit.
    if (refinable && cu.inter.merge && !cu.inter.mmvd && !slice.ph->ph_dmvr_disabled_flag &&
        !slice.picture->simp.skips_dmvr())
        return predict_with_dmvr(motion, block, bdof);
    // Combined inter and intra prediction averages its two lists equally. Only the local copy
    // changes, the CU keeps its weight.
    if (cu.inter.ciip) motion.weight_offset = 0;
    if (!bdof) return predict_plain(motion, block);
    // The vectors are rounded before the sources are located, so that luma, BDOF and chroma work
    // from the same motion.
    motion = simplify(motion);
    predict_with_bdof({luma_source(motion, 0, block, 0), luma_source(motion, 1, block, 1)}, motion, block);
    predict_chroma(motion, block);
}

void vvrix_inter_predictor::predict_plain(vvrix_motion motion, const Block& block) {
    // Two equal predictions are as good as one, whatever their weights.
    if (mCtx.distance(0, motion.ref_idx[0]) == mCtx.distance(1, motion.ref_idx[1]) &&
        motion.mv[0] == motion.mv[1])
        motion.take_list(0, {});
    motion = simplify(motion);
    predict_luma(motion, block);
    predict_chroma(motion, block);
}

void vvrix_inter_predictor::predict_luma(const vvrix_motion& motion, const Block& block) {
    // The shortcut applies only with the regular filter table. Affine CUs and those with the other
    // half-sample filter have a different pointer here and keep their eight taps.
    const bool four_taps = mShortcuts == vvrix_simp::kFourTaps && mHalfSampleTaps == vvrix_luma_filter[8];
    const vvrix_mc_shape shape = four_taps ? kMcLumaFourTaps : kMcLuma;
    const auto source = [&](int list) {
        vvrix_mc_source located = luma_source(motion, list, block, list);
        // The chroma table has 32 phases, so the luma vector is doubled: phase 5 of 16 becomes
        // phase 10 of 32. This replaces the taps that luma_source has set.
        if (four_taps) set_chroma_taps(located, motion.mv[list] * 2);
        return located;
    };
    if (!motion.is_bi())
        return mKernels.uni[shape](luma_at(block), source(motion.uses(1)), block.width, block.height);
    // The first list is kept as intermediates. The second is interpolated and combined with them
    // in one step, so only mPred[0] is needed.
    mKernels.first[shape](mPred[0].at(), source(0), block.width, block.height);
    mKernels.second[shape](luma_at(block), mPred[0].at(), source(1), block.width, block.height,
                           kEqualBiWeight + motion.weight_offset);
}

// Each call handles Cb and Cr together. The source carries the distance to Cr, and the width and
// height are those of one plane.
void vvrix_inter_predictor::predict_chroma(const vvrix_motion& motion, const Block& block) {
    const int width = block.width / 2, height = block.height / 2;
    if (!motion.is_bi())
        return mKernels.uni[kMcChroma](cb_at(block), chroma_source(motion, motion.uses(1), block, 0), width,
                                       height);
    mKernels.first[kMcChroma](mPred[0].at(), chroma_source(motion, 0, block, 0), width, height);
    mKernels.second[kMcChroma](cb_at(block), mPred[0].at(), chroma_source(motion, 1, block, 1), width, height,
                               kEqualBiWeight + motion.weight_offset);
}

// Subblocks that move alike are predicted together: rows that repeat make a band, which is cut into runs.
void vvrix_inter_predictor::predict_subblock_temporal(const Block& block) {
    // The grid is sampled every 8 luma samples. If a 16x16 block differs only in its lower right
    // quarter, the first band is one run of 16x8 and the second is two runs of 8x8.
    const int right = block.x + block.width, bottom = block.y + block.height;
    const auto motion_at = [this](int x, int y) -> const vvrix_motion& { return mCtx.grid.at(x, y).motion; };
    const auto repeats_row_above = [&](int y) {
        for (int x = block.x; x < right; x += 8)
            if (!motion_at(x, y).moves_like(motion_at(x, y - 8))) return false;
        return true;
    };
    for (int y = block.y, band_end; y < bottom; y = band_end) {
        for (band_end = y + 8; band_end < bottom && repeats_row_above(band_end);) band_end += 8;
        // Rows within a band agree, so looking at its first row is enough to find the runs.
        for (int x = block.x, run_end; x < right; x = run_end) {
            for (run_end = x + 8; run_end < right && motion_at(run_end, y).moves_like(motion_at(x, y));)
                run_end += 8;
            predict_plain(motion_at(x, y), {x, y, run_end - x, band_end - y});
        }
    }
}

void vvrix_inter_predictor::predict_gpm(const vvrix_coding_unit& cu, const Block& block) {
    // Each partition has a motion with a single list, and both are predicted over the whole block
    // before blending.
    const vvrix_motion* motions[2] = {&cu.motion, &cu.second_gpm_motion};
    const vvrix_gpm_line line(cu.inter.gpm_partition, block.width, block.height);
    constexpr int kHalfWeight = 32, kRounding = 4;  // in eighths of a weight's step
    // Distances are taken at doubled coordinates, so (1, 1) is the centre of the first sample and
    // a neighbour is 2 steps away. On the dividing line the distance is 0, and 32 + 4 gives 4 full
    // steps, half of the total weight of 8.
    const int start = line.distance(1, 1) + kHalfWeight + kRounding;
    for (int i = 0; i < 2; ++i)
        mKernels.first[kMcLuma](mPred[i].at(), luma_source(*motions[i], motions[i]->uses(1), block, i),
                                block.width, block.height);
    mKernels.gpm_blend(luma_at(block), mPred[0].at(), mPred[1].at(), block.width, block.height,
                       {start, 2 * line.step_x, 2 * line.step_y});

    const int width = block.width / 2, height = block.height / 2;
    // Chroma overwrites the luma intermediates, so the luma blend has to be finished by now.
    for (int i = 0; i < 2; ++i)
        mKernels.first[kMcChroma](mPred[i].at(), chroma_source(*motions[i], motions[i]->uses(1), block, i),
                                  width, height);
    // Chroma starts at the same distance but moves twice as far per sample: chroma sample (x, y)
    // gets the weight of luma sample (2x, 2y).
    for (int plane = 0; plane < 2; ++plane)
        mKernels.gpm_blend(cb_at(block) + plane * kWorkCrOffset, mPred[0].at(plane * kPredCrOffset),
                           mPred[1].at(plane * kPredCrOffset), width, height,
                           {start, 4 * line.step_x, 4 * line.step_y});
}

void vvrix_inter_predictor::predict_affine(const vvrix_coding_unit& cu, const Block& block) {
    // With one vector per list the block needs no subblocks. The affine filter table chosen in
    // predict stays in force.
    if (cu.inter.uniform[0] && cu.inter.uniform[1]) return predict_plain(cu.motion, block);
    // List 0 alone gives the range 0 to 0, list 1 alone 1 to 1, and both 0 to 1. With a single
    // list, the average below receives the same buffer twice.
    const int first = !cu.motion.uses(0), last = cu.motion.uses(1);
    for (int list = first; list <= last; ++list) predict_affine_luma(cu, list, block);
    mKernels.average(luma_at(block), mPred[first].at(), mPred[last].at(), block.width, block.height,
                     kEqualBiWeight + cu.motion.weight_offset);

    vvrix_motion motion = cu.motion;
    for (int y = block.y; y < block.y + block.height; y += 8)
        for (int x = block.x; x < block.x + block.width; x += 8) {
            // An 8x8 luma area holds 2x2 grid cells. Its 4x4 chroma samples share the mean of the
            // upper left and lower right vectors.
            const vvrix_cu_info *upper = &mCtx.grid.at(x, y), *lower = upper + mCtx.grid.kStride + 1;
            for (int list = 0; list < 2; ++list)
                motion.mv[list] = vvrix_round_mv_shift(upper->motion.mv[list] + lower->motion.mv[list], 1);
            predict_chroma(motion, {x, y, 8, 8});
        }
}

void vvrix_inter_predictor::predict_affine_luma(const vvrix_coding_unit& cu, int list, const Block& block) {
    // One list may be uniform while the other is not. The result lands in the same buffer layout,
    // so the two can still be averaged.
    if (cu.inter.uniform[list])
        return mKernels.first[kMcLuma](mPred[list].at(), luma_source(cu.motion, list, block, list),
                                       block.width, block.height);

    const vvrix_picture& picture = reference(cu.motion, list);
    const vvrix_prof_offsets offsets = prof_offsets(cu.affine_model(list));
    // The per-sample correction is dropped as soon as any shortcut is active.
    const bool prof = !mCtx.slice->ph->ph_prof_disabled_flag && mShortcuts == 0;
    const int rounding = rounding_shift(mShortcuts), count = block.width / 4;
    vvrix_affine_subblock subblocks[kMaxInterSize / 4];
    for (int y = 0; y < block.height; y += 4) {
        const vvrix_cu_info* cells = &mCtx.grid.at(block.x, block.y + y);
        for (int i = 0; i < count; ++i) {
            const vvrix_mv mv = vvrix_round_mv(cells[i].motion.mv[list], rounding);
            // Each subblock of the row has a place of its own in the edge buffer.
            constexpr int kPlace = 16, kPlacesPerRow = 4;
            uint8_t* place = mLumaEdges[list].samples +
                             kPlace * (i % kPlacesPerRow + i / kPlacesPerRow * EdgeBuffer::kStride);
            const vvrix_mc_source source =
                locate<false>(picture, {block.x + 4 * i, block.y + y, 4, 4}, mv, place);
            subblocks[i] = {source.at, int32_t(source.stride), uint8_t(mv.x & 15), uint8_t(mv.y & 15)};
        }
        mKernels.affine_luma(mPred[list].at(0, y), subblocks, count, prof ? &offsets : nullptr);
    }
}

// --- Refinements of bi-prediction ---

// Luma only.
void vvrix_inter_predictor::predict_with_bdof(const vvrix_mc_source (&sources)[2], const vvrix_motion& motion,
                                              const Block& block) {
    const uint8_t* nearest[2];
    for (int list = 0; list < 2; ++list) {
        mKernels.first[kMcLuma](mPred[list].at(), sources[list], block.width, block.height);
        // Phases from 8 up are nearer to the next sample, so bit 3 of the vector is the step:
        // phase 11 adds one, phase 5 none. BDOF takes the samples around a unit from these whole
        // positions instead of interpolating them.
        nearest[list] = sources[list].at + (motion.mv[list].y >> 3 & 1) * sources[list].stride +
                        (motion.mv[list].x >> 3 & 1);
    }
    // The block is interpolated once, and the units then share those intermediates. An 8x32 block
    // gives two units of 8x16.
    for (int y = 0; y < block.height; y += kRefinementUnit)
        for (int x = 0; x < block.width; x += kRefinementUnit) {
            const auto unit = [&](int list) -> vvrix_bdof_source {
                return {mPred[list].at(x, y), nearest[list] + y * sources[list].stride + x,
                        sources[list].stride};
            };
            const vvrix_bdof_source units[2] = {unit(0), unit(1)};
            mKernels.bdof(luma_at(block) + y * kWorkStride + x, units, std::min(block.width, kRefinementUnit),
                          std::min(block.height, kRefinementUnit));
        }
}

// What the unit at (x, y) of the search areas adds to the vector of list 0 (H.266 8.5.3.1).
vvrix_mv vvrix_inter_predictor::search_refinement(int x, int y, const Block& unit, int& cost) {
    // The search areas begin kDmvrRange samples before the block on both axes, so the unit's
    // unmoved position is that much further in.
    const int centre = (y + kDmvrRange) * kDmvrStride + x + kDmvrRange;
    const int16_t *first = mSearchAreas[0] + centre, *second = mSearchAreas[1] + centre;
    cost = mKernels.dmvr_cost(first, second, unit.width, unit.height);
    // Staying put gets a bonus of a quarter: a cost of 100 counts as 75. If that is below one per
    // sample, which is 256 for 16x16, the search is skipped. The caller receives the reduced cost
    // in both cases.
    cost -= cost >> 2;
    if (cost < unit.width * unit.height) return {};

    constexpr int kCentre = kDmvrSpan * kDmvrSpan / 2;
    int costs[kDmvrSpan * kDmvrSpan];
    int best = mKernels.dmvr_search(first, second, unit.width, unit.height, costs);
    // A tie goes to the centre. The reduced cost then replaces the centre's entry, so the parabola
    // below sees the same value that the choice was made with.
    if (costs[best] >= cost) best = kCentre;
    costs[kCentre] = cost;
    cost = costs[best];
    // With a span of 5, index 8 is column 3 of row 1, which means one sample right and one up.
    const vvrix_mv whole = {best % kDmvrSpan - kDmvrRange, best / kDmvrSpan - kDmvrRange};
    // At the rim of the search square a neighbouring cost is lacking, so the vector stays whole.
    // Otherwise the indices below would leave the array or slip into another row.
    if (std::abs(whole.x) == kDmvrRange || std::abs(whole.y) == kDmvrRange) return whole * 16;
    return whole * 16 + vvrix_mv{subsample_offset(costs[best - 1], cost, costs[best + 1]),
                                 subsample_offset(costs[best - kDmvrSpan], cost, costs[best + kDmvrSpan])};
}

// Moves the source of a block to its unit at (x, y) and to the refined vector. The filter may only see the
// samples that it would have needed without the refinement.
template <bool Chroma>
inline vvrix_mc_source vvrix_inter_predictor::displace(vvrix_mc_source source, int x, int y,
                                                       const Block& unit, vvrix_mv from, vvrix_mv to,
                                                       int list) {
    using P = Plane<Chroma>;
    // Counts the whole samples between the two vectors. Going from 18 to 35 in luma is one step,
    // since 18 >> 4 is 1 and 35 >> 4 is 2.
    const int step_x = (to.x >> P::kFractionBits) - (from.x >> P::kFractionBits);
    const int step_y = (to.y >> P::kFractionBits) - (from.y >> P::kFractionBits);
    source.at += (y >> P::kSubsampling) * source.stride + (x >> P::kSubsampling);
    Chroma ? set_chroma_taps(source, to) : set_luma_taps(source, to);
    // Padding matters only where a moved block is also filtered along that axis. The test reads
    // the new taps, so they are set first.
    if ((step_x && source.taps_x) || (step_y && source.taps_y)) {
        constexpr int kToCr = 16 * kDmvrPadStride;
        // Takes the unit with the filter's reach around the unmoved position and extends it
        // outwards. Cr lies 16 rows below Cb here, not beside it as in the edge buffer.
        for (int i = 0; i <= Chroma; ++i)
            mKernels.dmvr_pad(mPadded[list] + i * kToCr,
                              source.at + i * source.to_cr - P::kBefore * (source.stride + 1), source.stride,
                              (unit.width >> P::kSubsampling) + P::kExtra,
                              (unit.height >> P::kSubsampling) + P::kExtra);
        source.at = mPadded[list] + (kDmvrRange + P::kBefore) * (kDmvrPadStride + 1);
        source.stride = kDmvrPadStride;
        source.to_cr = kToCr;
    }
    // The step comes last, so that it applies to the padded copy as well as to the original
    // samples.
    source.at += step_y * source.stride + step_x;
    return source;
}

void vvrix_inter_predictor::predict_with_dmvr(const vvrix_motion& motion, const Block& block, bool bdof) {
    vvrix_mc_source luma[2], chroma[2];
    // Waiting and edge handling happen once for the whole block, with the unrefined vectors. The
    // units only shift these sources.
    for (int list = 0; list < 2; ++list) {
        const vvrix_mv mv = motion.mv[list];
        luma[list] = luma_source(motion, list, block, list);
        chroma[list] = chroma_source(motion, list, block, list);
        // The search works on bilinear samples, for a border of kDmvrRange around the block. With
        // a range of 2 they reach 2 samples before and 3 after, within what the luma source makes
        // readable.
        mKernels.dmvr_bilinear(mSearchAreas[list], luma[list].at - kDmvrRange * (luma[list].stride + 1),
                               luma[list].stride, block.width + 2 * kDmvrRange, block.height + 2 * kDmvrRange,
                               mv.x & 15, mv.y & 15);
    }
    const int width = std::min(block.width, kRefinementUnit);
    const int height = std::min(block.height, kRefinementUnit);
    for (int y = 0; y < block.height; y += height)
        for (int x = 0; x < block.width; x += width) {
            const Block unit = {block.x + x, block.y + y, width, height};
            int cost = 0;
            const vvrix_mv offset = search_refinement(x, y, unit, cost);
            vvrix_motion refined = motion;
            if (offset != vvrix_mv{}) {
                // The two vectors move by the same amount in opposite directions. The refined
                // motion is stored for temporal prediction, and a zero offset leaves the stored
                // motion as it is.
                refined.mv[0] = vvrix_clip_mv(motion.mv[0] + offset);
                refined.mv[1] = vvrix_clip_mv(motion.mv[1] - offset);
                vvrix_store_temporal_motion(mCtx, unit.x, unit.y, width, height, refined);
            }
            // Displacing is put off until the samples are needed. Luma and chroma of a list share
            // one padding buffer, so luma has to be predicted before chroma is displaced.
            const auto luma_of = [&](int list) {
                return displace<false>(luma[list], x, y, unit, motion.mv[list], refined.mv[list], list);
            };
            const auto chroma_of = [&](int list) {
                return displace<true>(chroma[list], x, y, unit, motion.mv[list], refined.mv[list], list);
            };
            // Units that already match well go without BDOF: for 16x16 the cost must reach 512. It
            // gets the refined vectors, from which it derives the nearest whole samples.
            if (bdof && cost >= 2 * width * height) {
                predict_with_bdof({luma_of(0), luma_of(1)}, refined, unit);
            } else {
                mKernels.first[kMcLuma](mPred[0].at(), luma_of(0), width, height);
                // The weights are equal because unequal ones have ruled out refinement.
                mKernels.second[kMcLuma](luma_at(unit), mPred[0].at(), luma_of(1), width, height,
                                         kEqualBiWeight);
            }
            mKernels.first[kMcChroma](mPred[0].at(), chroma_of(0), width / 2, height / 2);
            mKernels.second[kMcChroma](cb_at(unit), mPred[0].at(), chroma_of(1), width / 2, height / 2,
                                       kEqualBiWeight);
        }
}
