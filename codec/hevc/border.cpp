// Margins of decoded pictures: they repeat the edge samples, so that motion compensation can read past the
// edges.
#include <algorithm>
#include <cstring>

#include "codec/hevc/ctu.h"

namespace {

// Sizes and margins count samples, while pitch counts bytes; hence the many factors of bytes.
struct PLANE {
    uint8_t* first;
    int pitch;
    int width, height;
    int margin_x, margin_y;
    int bytes;
};

// count is in samples, so wide ones need fill_n: memset would repeat a single byte.
void fill(uint8_t* dst, const uint8_t* sample, int count, int bytes) {
    if (bytes == 1)
        std::memset(dst, *sample, static_cast<size_t>(count));
    else
        std::fill_n(reinterpret_cast<uint16_t*>(dst), count, *reinterpret_cast<const uint16_t*>(sample));
}

// Copies the edge row with its side margins to the rows beyond it; step leads from one to the next.
void repeat_row(const PLANE& plane, uint8_t* edge, ptrdiff_t step) {
    // Starts at the left margin, so the copies fill the corners too. The side margins must be
    // ready by then.
    edge -= plane.margin_x * plane.bytes;
    const size_t size = static_cast<size_t>((plane.width + 2 * plane.margin_x) * plane.bytes);
    for (int i = 1; i <= plane.margin_y; ++i) std::memcpy(edge + i * step, edge, size);
}

// Takes the rows from first_row up to, not including, end_row. The margins above and below are
// made only by the band that holds the first or last row.
void extend_plane(const PLANE& plane, int first_row, int end_row) {
    for (int y = first_row; y < end_row; ++y) {
        uint8_t* const row = plane.first + ptrdiff_t{y} * plane.pitch;
        uint8_t* const end = row + plane.width * plane.bytes;
        fill(row - plane.margin_x * plane.bytes, row, plane.margin_x, plane.bytes);
        fill(end, end - plane.bytes, plane.margin_x, plane.bytes);
    }
    if (first_row == 0) repeat_row(plane, plane.first, -plane.pitch);
    if (end_row == plane.height)
        repeat_row(plane, plane.first + ptrdiff_t{end_row - 1} * plane.pitch, plane.pitch);
}

}  // namespace

void extend_rows(const HEVRIX_CONTEXT* context, int y0, int y1) {
    if (context->stats_mode) return;
    // Without chroma there is just the luma plane.
    for (int i = 0; i < (context->chroma_format_idc ? 3 : 1); ++i) {
        const int shift_x = context->shift_x[i], shift_y = context->shift_y[i];
        const PLANE plane = {context->cur_pic->plane[i],    context->cur_pic->linesize[i],
                             context->pic_width >> shift_x, context->pic_height >> shift_y,
                             kMarginX >> shift_x,           kMarginY >> shift_y,
                             context->bytes_per_sample};
        // y0 and y1 count luma rows: with shift_y 1, rows 64 to 128 become chroma rows 32 to 64.
        extend_plane(plane, y0 >> shift_y, y1 >> shift_y);
    }
}
