// Margins of decoded pictures: they repeat the edge samples, so that motion compensation can read past the
// edges.
#include <algorithm>
#include <cstring>

#include "codec/hevc/ctu.h"

namespace {

struct PLANE {
    uint8_t* first;
    int pitch;
    int width, height;
    int margin_x, margin_y;
    int shift_x, shift_y;
    int bytes;
};

template <typename FUNCTION>
void for_each_plane(const HEVRIX_CONTEXT* context, FUNCTION function) {
    for (int i = 0; i < (context->chroma_format_idc ? 3 : 1); ++i) {
        const int shift_x = context->shift_x[i], shift_y = context->shift_y[i];
        function(PLANE{context->cur_pic->plane[i], context->cur_pic->linesize[i],
                       context->pic_width >> shift_x, context->pic_height >> shift_y, kMarginX >> shift_x,
                       kMarginY >> shift_y, shift_x, shift_y, context->bytes_per_sample});
    }
}

void fill(uint8_t* dst, const uint8_t* sample, int count, int bytes) {
    if (bytes == 1)
        std::memset(dst, *sample, static_cast<size_t>(count));
    else
        std::fill_n(reinterpret_cast<uint16_t*>(dst), count, *reinterpret_cast<const uint16_t*>(sample));
}

// Copies columns of the edge row to the rows beyond it; step leads from one to the next.
void repeat_row(const PLANE& plane, uint8_t* edge, ptrdiff_t step, int x0, int x1) {
    x0 >>= plane.shift_x;
    x1 >>= plane.shift_x;
    edge += x0 * plane.bytes;
    for (int i = 1; i <= plane.margin_y; ++i)
        std::memcpy(edge + i * step, edge, static_cast<size_t>((x1 - x0) * plane.bytes));
}

}  // namespace

void extend_left(const HEVRIX_CONTEXT* context, int y0, int y1) {
    for_each_plane(context, [=](const PLANE& plane) {
        for (int y = y0 >> plane.shift_y; y < y1 >> plane.shift_y; ++y) {
            uint8_t* const row = plane.first + ptrdiff_t{y} * plane.pitch;
            fill(row - plane.margin_x * plane.bytes, row, plane.margin_x, plane.bytes);
        }
    });
}

void extend_right(const HEVRIX_CONTEXT* context, int y0, int y1) {
    for_each_plane(context, [=](const PLANE& plane) {
        for (int y = y0 >> plane.shift_y; y < y1 >> plane.shift_y; ++y) {
            uint8_t* const end = plane.first + ptrdiff_t{y} * plane.pitch + plane.width * plane.bytes;
            fill(end, end - plane.bytes, plane.margin_x, plane.bytes);
        }
    });
}

void extend_top_cols(const HEVRIX_CONTEXT* context, int x0, int x1) {
    for_each_plane(context,
                   [=](const PLANE& plane) { repeat_row(plane, plane.first, -plane.pitch, x0, x1); });
}

void extend_bottom_cols(const HEVRIX_CONTEXT* context, int x0, int x1) {
    for_each_plane(context, [=](const PLANE& plane) {
        repeat_row(plane, plane.first + ptrdiff_t{plane.height - 1} * plane.pitch, plane.pitch, x0, x1);
    });
}
