/*
 * Applies SAO, ALF and cross-component ALF to a picture, one band of lines at a time. A band lies
 * four lines higher than its CTU row, so each column has up to two parts: the end of the CTU above
 * and most of its own. stage() puts samples with SAO applied into blocks, copy_margin() exchanges
 * the edges of neighbouring columns, and write_back() filters from the blocks into the picture.
 * Bands must run from top to bottom, since each needs the unfiltered line that the one before it
 * saved.
 */
#include "codec/vvc/stages/band_filter.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace {

constexpr int kStride = VVRIX_FILTER_STRIDE;
constexpr int kBoundaryLines = 4;  // from ALF's virtual boundary to the CTU's end
constexpr int kMargin = 4;         // what ALF reads around a block, rounded up
// The spare block follows two columns of three planes. The line margin leaves room for SAO, which
// reads a sample to each side and then whole vectors.
constexpr int kSpareBlock = 6, kLineMargin = 64;

// Chroma has half the luma's width and height.
int shift_of(int c) { return c > 0; }

int neighbour_bit(int dx, int dy) {
    static constexpr int kBits[3][3] = {{VVRIX_CTU_ABOVE_LEFT, VVRIX_CTU_ABOVE, VVRIX_CTU_ABOVE_RIGHT},
                                        {VVRIX_CTU_LEFT, 0, VVRIX_CTU_RIGHT},
                                        {VVRIX_CTU_BELOW_LEFT, VVRIX_CTU_BELOW, VVRIX_CTU_BELOW_RIGHT}};
    return kBits[dy + 1][dx + 1];
}

// Where a part ends inside its CTU, above (dy -1) or below (1), what lies beyond belongs to the CTU and to
// those at its sides.
int with_inner_end(int missing, int dy) {
    // For an upper part, LEFT | ABOVE becomes LEFT | ABOVE_LEFT: the lines above it are in the
    // same CTU and so present, while those up and to the left are in the missing left CTU.
    for (const int dx : {-1, 0, 1}) {
        missing &= ~neighbour_bit(dx, dy);
        if (missing & neighbour_bit(dx, 0)) missing |= neighbour_bit(dx, dy);
    }
    return missing;
}

// With a src_stride of 0 it repeats a single line, which pad_block() uses.
void copy_lines(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height) {
    for (int y = 0; y < height; ++y) memcpy(dst + y * dst_stride, src + y * src_stride, width);
}

// Takes back the edge offsets of the samples that were compared with a missing neighbour.
void restore_borders(uint8_t* dst, const uint8_t* src, int src_stride, int width, int height, int eo_class,
                     int missing) {
    const auto restore = [&](int left, int top, int right, int bottom) {
        for (int y = top; y < bottom; ++y)
            for (int x = left; x < right; ++x) dst[y * kStride + x] = src[y * src_stride + x];
    };
    // An edge class compares with two opposite neighbours, so each sign handles one border. In
    // diagonal classes the corner sample's neighbour is in the diagonal CTU, so the side and the
    // line leave the corner out and only the diagonal bit decides about it.
    for (const int sign : {-1, 1}) {
        const int dx = sign * vvrix_sao_directions[eo_class].dx;
        const int dy = sign * vvrix_sao_directions[eo_class].dy;
        const int x = dx < 0 ? 0 : width - 1, y = dy < 0 ? 0 : height - 1;
        if (missing & neighbour_bit(dx, 0)) restore(x, dy < 0, x + 1, height - (dy > 0));
        if (missing & neighbour_bit(0, dy)) restore(dx < 0, y, width - (dx > 0), y + 1);
        if (dx != 0 && dy != 0 && (missing & neighbour_bit(dx, dy))) restore(x, y, x + 1, y + 1);
    }
}

// Repeats the samples at a block's borders in place of missing neighbours (H.266 8.8.5.6).
void pad_block(uint8_t* block, int width, int height, int missing) {
    const auto pad_side = [&](int dx, int top, int bottom) {
        for (uint8_t* line = block + top * kStride; line < block + bottom * kStride; line += kStride)
            memset(dx < 0 ? line - kMargin : line + width, line[dx < 0 ? 0 : width - 1], kMargin);
    };
    // Sides come before the lines above and below, because those copies take the side margins
    // along and so fill the corners.
    if (missing & VVRIX_CTU_LEFT) pad_side(-1, -kMargin, height + kMargin);
    if (missing & VVRIX_CTU_RIGHT) pad_side(1, -kMargin, height + kMargin);
    // Only these two corners can be in another slice while both their sides are not.
    if (missing & VVRIX_CTU_ABOVE_LEFT) pad_side(-1, -kMargin, 0);
    if (missing & VVRIX_CTU_BELOW_RIGHT) pad_side(1, height, height + kMargin);
    uint8_t *const first = block - kMargin, *const last = first + (height - 1) * kStride;
    if (missing & VVRIX_CTU_ABOVE)
        copy_lines(first - kMargin * kStride, kStride, first, 0, width + 2 * kMargin, kMargin);
    if (missing & VVRIX_CTU_BELOW) copy_lines(last + kStride, kStride, last, 0, width + 2 * kMargin, kMargin);
}

}  // namespace

vvrix_band::vvrix_band(const vvrix_geometry& geometry, int row) : row(row), middle(row * geometry.ctb_size) {
    const int boundary = middle + geometry.ctb_size - kBoundaryLines;
    top = std::max(middle - kBoundaryLines, 0);
    bottom = std::min(boundary, geometry.pic_height);
    ends_at_boundary = boundary < geometry.pic_height;
}

vvrix_band_filter::vvrix_band_filter(const vvrix_cpu_info& cpu) {
    vvrix_dsp_sao_init(&mSao, &cpu);
    vvrix_dsp_alf_init(&mAlf, &cpu);
}

// Keeps the pointer, so the frame must stay valid while its bands are filtered. False means that
// memory for the blocks or lines could not be reserved.
bool vvrix_band_filter::start_picture(const vvrix_frame_context* frame) {
    mFrame = frame;
    mHasSao = std::ranges::any_of(frame->slices, [](const vvrix_slice& s) {
        return s.sh_sao_luma_used_flag || s.sh_sao_chroma_used_flag;
    });
    mHasAlf = std::ranges::any_of(frame->slices, &vvrix_slice::sh_alf_enabled_flag);
    mLineStride = frame->geometry.pic_width + 2 * kLineMargin;
    return mBlocks.reserve(kSpareBlock + 1, "filter blocks") &&
           mLines.reserve(2 * 3 * mLineStride, "sao lines");
}

void vvrix_band_filter::filter(const vvrix_band& band) {
    if (!mHasSao && !mHasAlf) return;
    mBand = &band;
    const vvrix_picture& picture = *mFrame->picture;
    // The next band's SAO compares with this band's last line, so it is saved before write_back()
    // replaces it.
    for (int c = 0; c < 3 && mHasSao; ++c)
        memcpy(saved_line(band.row, c),
               picture.plane[c] + ((band.bottom >> shift_of(c)) - 1) * picture.stride[c],
               picture.geometry.pic_width >> shift_of(c));

    column current = describe(0);
    for (int c = 0; c < 3; ++c) stage(current, c);
    for (int index = 1; index < picture.geometry.pic_width_in_ctbs; ++index) {
        // A column is written only after the next one is staged: SAO for the next reads unfiltered
        // samples across the border, and ALF for the current one needs the next one's samples in
        // its margin. Two sets of blocks are therefore enough.
        const column next = describe(index);
        for (int c = 0; c < 3; ++c) {
            stage(next, c);
            copy_margin(current, next, c);
            copy_margin(next, current, c);
        }
        write_back(current);
        current = next;
    }
    write_back(current);
}

// Positions are in luma lines from the band's top. The upper part belongs to the CTU one row up,
// so flags and parameters come from there.
vvrix_band_filter::part vvrix_band_filter::describe_part(int index, bool is_upper) const {
    const vvrix_band& band = *mBand;
    part p = {};
    p.ctu = &mFrame->ctu_at(index, band.row - is_upper);
    p.top = is_upper ? 0 : band.middle - band.top;
    p.height = is_upper ? band.middle - band.top : band.bottom - band.middle;
    p.is_upper = is_upper;
    p.missing = ~p.ctu->lf_avail & 0xFF;
    // An upper part begins inside its CTU, and a lower part ends inside it if the band stops at
    // the boundary. The CTU's own neighbours above or below don't matter there.
    if (p.missing && (is_upper || band.ends_at_boundary))
        p.missing = with_inner_end(p.missing, is_upper ? -1 : 1);

    const vvrix_simp simp = mFrame->picture->simp;
    p.has_alf[0] = p.ctu->alf.alf_ctb_flag[0] && !simp.skips_luma_alf();
    for (int c = 1; c < 3 && !simp.skips_chroma_alf(); ++c) {
        p.has_alf[c] = p.ctu->alf.alf_ctb_flag[c];
        p.has_cc[c] = p.ctu->alf.alf_ctb_cc_idc[c - 1] != 0;
    }
    return p;
}

// Works out what to stage, so that planes without any filter are left alone. Cross-component ALF
// reads luma, so it makes luma staged even where luma has no ALF.
vvrix_band_filter::column vvrix_band_filter::describe(int index) const {
    const vvrix_geometry& geometry = mFrame->geometry;
    column at = {};
    at.x = index * geometry.ctb_size;
    at.width = std::min(geometry.ctb_size, geometry.pic_width - at.x);
    at.blocks = &mBlocks[3 * (index & 1)];
    if (mBand->top < mBand->middle) at.parts[at.part_count++] = describe_part(index, true);
    if (mBand->middle < mBand->bottom) at.parts[at.part_count++] = describe_part(index, false);
    for (const part& p : std::span(at.parts, at.part_count))
        for (int c = 0; c < 3; ++c) {
            const bool feeds_alf = p.has_alf[c] || (c == 0 && (p.has_cc[1] || p.has_cc[2]));
            // In a band of 128 lines, an upper part with ALF needs 4 + 4 = 8 luma lines staged, or
            // 4 in chroma. The lower part comes second and raises that to the whole band if it has
            // a filter itself.
            at.needs_margins[c] |= feeds_alf;
            // ALF on the upper part reads the first lines of the lower one.
            if (feeds_alf || p.ctu->sao[c].sao_type_idx != VVRIX_SAO_OFF)
                at.staged_lines[c] =
                    std::min(p.top + p.height + kMargin, mBand->bottom - mBand->top) >> shift_of(c);
        }
    return at;
}

// Here line counts in the plane's own lines from the band's top, not in luma lines.
uint8_t* vvrix_band_filter::picture_at(const column& at, int c, int line) const {
    const vvrix_picture& picture = *mFrame->picture;
    return picture.plane[c] + ((mBand->top >> shift_of(c)) + line) * picture.stride[c] +
           (at.x >> shift_of(c));
}

// Two slots for each plane, since a band saves its own last line before it has used the previous
// one.
uint8_t* vvrix_band_filter::saved_line(int band_row, int c) const {
    return &mLines[(3 * (band_row & 1) + c) * mLineStride + kLineMargin];
}

void vvrix_band_filter::stage(const column& at, int c) {
    const int shift = shift_of(c), stride = mFrame->picture->stride[c], width = at.width >> shift;
    for (const part& p : std::span(at.parts, at.part_count)) {
        // A lower part is cut short only when it is there for the upper part's sake. Its SAO is
        // off then, so restore_borders() never takes the cut for a border.
        const int top = p.top >> shift, height = std::min(p.height >> shift, at.staged_lines[c] - top);
        if (height <= 0) return;
        const vvrix_sao_params& sao = p.ctu->sao[c];
        const uint8_t* const src = picture_at(at, c, top);
        uint8_t* const dst = at.blocks[c].line(top);
        // The band above has already overwritten the line before an upper part, hence the saved
        // copy. The line before a lower part belongs to this band and is still unfiltered in the
        // picture.
        mSao.filter(dst, src, stride,
                    p.is_upper ? saved_line(mBand->row - 1, c) + (at.x >> shift) : src - stride, width,
                    height, sao);
        if (sao.sao_type_idx == VVRIX_SAO_EDGE && p.missing)
            restore_borders(dst, src, stride, width, height, sao.sao_eo_class, p.missing);
    }
}

// From a neighbour's block, and from the picture where it has none and so no offsets either.
void vvrix_band_filter::copy_margin(const column& to, const column& from, int c) const {
    // Only ALF reads beyond a block's sides; SAO takes its neighbours from the picture.
    if (!to.needs_margins[c]) return;
    const bool is_left = from.x < to.x;
    const int source_x = is_left ? (from.width >> shift_of(c)) - kMargin : 0;
    uint8_t* const dst = to.blocks[c].line(0) + (is_left ? -kMargin : to.width >> shift_of(c));
    const int staged = std::min(to.staged_lines[c], from.staged_lines[c]);
    copy_lines(dst, kStride, from.blocks[c].line(0) + source_x, kStride, kMargin, staged);
    copy_lines(dst + staged * kStride, kStride, picture_at(from, c, staged) + source_x,
               mFrame->picture->stride[c], kMargin, to.staged_lines[c] - staged);
}

// A plane of a part as ALF reads it.
const uint8_t* vvrix_band_filter::padded_source(const column& at, const part& p, int c) {
    const int shift = shift_of(c), width = at.width >> shift, height = p.height >> shift;
    uint8_t* block = at.blocks[c].line(p.top >> shift);
    if (!p.missing) return block;
    // Inside the picture, the padding would cover samples that the other part needs.
    if (p.ctu->lf_avail != p.ctu->avail_pic) {
        constexpr int kToCorner = kMargin * kStride + kMargin;
        uint8_t* const copy = mBlocks[kSpareBlock].line(0);
        copy_lines(copy - kToCorner, kStride, block - kToCorner, kStride, width + 2 * kMargin,
                   height + 2 * kMargin);
        block = copy;
    }
    pad_block(block, width, height, p.missing);
    return block;
}

void vvrix_band_filter::write_back(const column& at) {
    for (const part& p : std::span(at.parts, at.part_count))
        for (int c = 0; c < 3; ++c) write_back(at, p, c);
}

void vvrix_band_filter::write_back(const column& at, const part& p, int c) {
    const int shift = shift_of(c), top = p.top >> shift;
    const vvrix_slice& slice = *p.ctu->slice;
    const vvrix_alf_ctb_params& alf = p.ctu->alf;
    // ALF doesn't read across the virtual boundary, so the block needs no lines beyond an end with
    // one of these flags.
    vvrix_alf_area area = {.src = p.has_alf[c] ? padded_source(at, p, c) : at.blocks[c].line(top),
                           .dst = picture_at(at, c, top),
                           .dst_stride = mFrame->picture->stride[c],
                           .width = at.width >> shift,
                           .height = p.height >> shift,
                           .has_boundary_above = p.is_upper,
                           .has_boundary_below = !p.is_upper && mBand->ends_at_boundary};
    if (p.has_alf[c] && c == 0) {
        const int set = alf.alf_ctb_filt_set_idx_y;
        vvrix_alf_classes classes;
        mAlf.classify(area, classes);
        // Lower set numbers mean the fixed filters; the slice's own sets are counted from
        // VVRIX_ALF_FIXED_SETS on.
        mAlf.filter_luma(area, classes,
                         set < VVRIX_ALF_FIXED_SETS ? vvrix_alf_fixed_set(set)
                                                    : slice.alf_luma[set - VVRIX_ALF_FIXED_SETS]->luma);
    } else if (p.has_alf[c]) {
        mAlf.filter_chroma(area, slice.alf_chroma[c - 1]->chroma[alf.alf_ctb_filter_alt_idx[c - 1]]);
    } else if (p.ctu->sao[c].sao_type_idx != VVRIX_SAO_OFF) {
        // Without SAO or ALF the picture already holds the right samples, so nothing is copied.
        copy_lines(area.dst, area.dst_stride, area.src, kStride, area.width, area.height);
    }
    if (p.has_cc[c]) {
        // Luma comes from the block, with SAO but without ALF, because the picture's luma has
        // already been through ALF by now. Width and height remain those of the chroma plane. This
        // comes last, as the branches above overwrite the destination.
        area.src = padded_source(at, p, 0);
        mAlf.cc_filter(area, slice.alf_cc[c - 1]->cc[c - 1][alf.alf_ctb_cc_idc[c - 1] - 1]);
    }
}
