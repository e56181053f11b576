/*
 * Takes a picture through deblocking, the band filters and padding, one CTU row per call.
 * start_picture stores the frame that the other methods read, so it has to come before filter_row.
 * filter_row deblocks its row, then finish_band filters a band and, in a reference picture,
 * repeats the edge samples into the margins. Only after that is the band's last line published, so
 * that whoever waits for it finds it filtered and padded.
 */
#include "codec/vvc/stages/loop_filter.h"

#include <cstring>

namespace {

template <int kMargin>
void pad_lines(uint8_t* plane, int stride, int width, int height, int top, int bottom) {
    for (uint8_t* line = plane + top * stride; line < plane + bottom * stride; line += stride) {
        memset(line - kMargin, line[0], kMargin);
        memset(line + width, line[width - 1], kMargin);
    }
    // The line is copied together with its side margins, which fills the corners too, so the loop
    // above has to come first.
    const auto repeat = [&](int y, int step) {
        uint8_t* const edge = plane + y * stride - kMargin;
        for (int i = 1; i <= kMargin; ++i) memcpy(edge + i * step, edge, width + 2 * kMargin);
    };
    if (top == 0) repeat(0, -stride);
    if (bottom == height) repeat(height - 1, stride);
}

void pad_band(vvrix_picture* picture, const vvrix_band& band) {
    const int width = picture->geometry.pic_width, height = picture->geometry.pic_height;
    pad_lines<VVRIX_LUMA_MARGIN>(picture->plane[0], picture->stride[0], width, height, band.top, band.bottom);
    for (int c = 1; c < 3; ++c)
        pad_lines<VVRIX_CHROMA_MARGIN>(picture->plane[c], picture->stride[c], width / 2, height / 2,
                                       band.top / 2, band.bottom / 2);
}

}  // namespace

vvrix_loop_filter::vvrix_loop_filter(const vvrix_cpu_info& cpu) : mBands(cpu) {
    vvrix_dsp_deblock_init(&mDeblock, &cpu);
}

bool vvrix_loop_filter::start_picture(const vvrix_frame_context* frame) {
    mFrame = frame;
    return mBands.start_picture(frame);
}

void vvrix_loop_filter::filter_row(int row) {
    const vvrix_geometry& geometry = mFrame->geometry;
    // A CTU's vertical edges reach into its left neighbour, whose horizontal ones have to wait for that.
    for (int column = 0; column <= geometry.pic_width_in_ctbs; ++column) {
        if (column < geometry.pic_width_in_ctbs) deblock(mFrame->ctu_at(column, row), kVerticalEdges);
        // The loop goes one step past the last column for this call. With 2 CTUs the order is
        // vertical 0, vertical 1, horizontal 0, horizontal 1.
        if (column > 0) deblock(mFrame->ctu_at(column - 1, row), kHorizontalEdges);
    }
    finish_band(row);
    const int bottom = vvrix_band(geometry, row).bottom;
    if (row + 1 < geometry.pic_height_in_ctbs)
        mFrame->picture->progress.publish(0, 1, bottom - 1);
    else if (bottom < geometry.pic_height)
        finish_band(row + 1);
}

void vvrix_loop_filter::deblock(const vvrix_ctu& ctu, vvrix_edge_direction direction) const {
    const vvrix_picture& picture = *mFrame->picture;
    const vvrix_deblock_thresholds* const thresholds = ctu.slice->deblock_beta_tc_table;
    // Chroma CTUs are half as large: with a size of 128, row 1 and column 2 give 64 lines down and
    // 128 samples across.
    const auto corner = [&](int c) {
        return picture.plane[c] +
               (ctu.row * picture.stride[c] + ctu.column) * (mFrame->geometry.ctb_size >> (c > 0));
    };
    if (const int count = ctu.edges.luma_count[direction]) {
        const auto& kernels = picture.simp.filters_luma_weakly() ? mDeblock.luma_weak : mDeblock.luma;
        kernels[direction](corner(0), picture.stride[0], ctu.edges.luma[direction], count, &thresholds[0]);
    }
    if (const int count = ctu.edges.chroma_count[direction])
        mDeblock.chroma[direction](corner(1), corner(2), picture.stride[1], ctu.edges.chroma[direction],
                                   count, &thresholds[1]);
}

void vvrix_loop_filter::finish_band(int row) {
    const vvrix_band band(mFrame->geometry, row);
    mBands.filter(band);
    if (mFrame->picture->is_reference) pad_band(mFrame->picture.get(), band);
}
