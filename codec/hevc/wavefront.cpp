// Decodes the CTU rows of a picture in parallel. Each row stays two CTUs behind the one above, filters its
// CTUs at once and keeps from the row below what that still changes: its last four lines.
#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>

#include "codec/hevc/ctu.h"
#include "codec/hevc/frame_context.h"

namespace {

// Cuts the only slice of a picture into CTU rows at its entry points and decodes them on row_pool,
// each row with its own HEVRIX_CONTEXT. All contexts are set up before the pool starts;
// decode_ctu_line_data then takes a row through decode_ctus, extends its finished lines and
// publishes them. PROGRESS_DECODED lets the row below go on, while PROGRESS_FINAL tells that lines
// no longer change. The entry points are indexed by row, so is_wavefront_picture has to hold
// first.
int decode_ctus(HEVRIX_CONTEXT* context, int y) {
    DPB_PICTURE* const picture = context->cur_pic;
    const int width = context->PicWidthInCtbsY, size = context->CtbSizeY;
    reset_qp(context);
    for (int x = 0; x < width; ++x) {
        // Column x + 2 of the row above must be through, capped at the last one: in a picture 10
        // CTUs wide, x = 7, 8 and 9 all wait for column 9.
        if (y > 0) progress_wait(picture, std::min(x + 2, width - 1), y * size - 1, PROGRESS_DECODED);
        if (x == 0 && y == 0) qx_hevrix_cabac_init_state(context);
        // The wait for column 2 has made sure that the row above stored its states after column 1.
        if (x == 0 && y > 0)
            std::memcpy(context->ctx_state, context->wpp_ctx_source, sizeof(context->ctx_state));
        begin_ctu(context, x, y);
        if (decode_ctu(context) || context->cabac.over_read()) return 1;
        filter_ctu(context);
        const bool is_end_of_slice = context->cabac.decode_terminate();
        // Has to precede the publishing, as the row below reads these states with no other
        // synchronization.
        if (x == 1) std::memcpy(context->wpp_ctx_storage, context->ctx_state, sizeof(context->ctx_state));
        progress_publish(picture, x, x + 1, (y + 1) * size - 1, PROGRESS_DECODED);
        if (is_end_of_slice && x < width - 1)
            return hevrix_fail(context->log, "%s():%d, early terminated\n", "decode_ctu_line_data", 7649);
    }
    return 0;
}

// 0, or 1 after logging why. The rows below go on in any case.
int decode_ctu_line_data(HEVRIX_CONTEXT* context, int y) {
    DPB_PICTURE* const picture = context->cur_pic;
    const int width = context->PicWidthInCtbsY, size = context->CtbSizeY, height = context->pic_height;
    const int result = decode_ctus(context, y);
    if (result) {
        hevrix_fail(context->log, "%s():%d, decode failed! poc:%d, ctu_x:%d, ctu_y:%d\n", __func__, 7658,
                    picture->poc, context->ctb_x, y);
        // One counter per column serves all rows: what opens this row to the next opens those above, too.
        if (y > 0) progress_wait(picture, width - 1, y * size - 1, PROGRESS_DECODED);
        // Without this the rows below would wait forever for columns that the failed row never
        // reached.
        progress_publish(picture, 0, width, (y + 1) * size - 1, PROGRESS_DECODED);
    }

    const bool is_last = y == context->PicHeightInCtbsY - 1;
    const int start = std::max(y * size - kFilterReach, 0),
              end = is_last ? height : (y + 1) * size - kFilterReach;
    extend_rows(context, start, end);
    // Publishing this band also declares the lines above it final, so the band above must come
    // first. The last column is enough to wait for, since a row publishes its whole width in one
    // call.
    if (y > 0) progress_wait(picture, width - 1, start - 1, PROGRESS_FINAL);
    progress_publish(picture, 0, width, end - 1, PROGRESS_FINAL);
    return result;
}

}  // namespace

// One slice without tiles and one entry point fewer than there are rows give each row exactly one
// range of bytes. The width also guarantees the second CTU whose states the next row starts from.
bool is_wavefront_picture(const FRAME_CONTEXT& frame) {
    const PICTURE_GEOMETRY& geometry = frame.geometry;
    return frame.row_pool && frame.num_slices == 1 && frame.active_pps->entropy_coding_sync_enabled_flag &&
           frame.active_pps->num_tile_columns * frame.active_pps->num_tile_rows == 1 &&
           geometry.PicWidthInCtbsY > 4 &&
           std::ssize(frame.slices[0].entry_points) == geometry.PicHeightInCtbsY - 1;
}

int hevrix_thread_decode_wpp_slice_data(FRAME_CONTEXT* frame) {
    HEVRIX_CONTEXT* const first = frame->context.get();
    const SLICE_SEGMENT& slice = frame->slices[0];
    const int rows = frame->geometry.PicHeightInCtbsY;
    // Row 0 uses the frame's own context, hence one fewer. They stay with the frame for later
    // pictures.
    while (std::ssize(frame->row_contexts) < rows - 1)
        frame->row_contexts.push_back(std::make_unique<HEVRIX_CONTEXT>());

    const uint8_t* const data = slice.reader.data() + slice.reader.bits_read() / 8;
    const int size = slice.reader.size() - static_cast<int>(slice.reader.bits_read() / 8);
    const HEVRIX_CONTEXT* above = nullptr;
    for (int y = 0; y < rows; ++y) {
        HEVRIX_CONTEXT* const context = y == 0 ? first : frame->row_contexts[y - 1].get();
        if (y > 0) {
            *context = *first;
            if (ctx_info_buffer_init(context)) return 1;
            // Through these lines a row leaves samples to the next.
            std::memcpy(context->deblock_line, first->deblock_line, sizeof(first->deblock_line));
            std::copy_n(first->sao_line_a, 3, context->sao_line_a);
            std::copy_n(first->sao_line_b, 3, context->sao_line_b);
            context->wpp_ctx_source = above->wpp_ctx_storage;
        }
        above = context;
        // Entry points of 100 and 250 in 400 bytes give the rows bytes 0-99, 100-249 and 250-399.
        // As no range may be empty and the last ends at size, offsets that fall back or lie beyond
        // the data are refused before a row runs.
        const int begin = y == 0 ? 0 : slice.entry_points[y - 1];
        const int end = y == rows - 1 ? size : slice.entry_points[y];
        if (begin >= end)
            return hevrix_fail(frame->log, "%s:%d bitstream entry[%d] is invalid\n", __func__, 633, y);
        context->cabac.init(data + begin, end - begin);
    }

    // Rows end on different threads. One failure makes the call fail, but the other rows still
    // finish.
    std::atomic<int> result = 0;
    const auto decode_row = [&](int y) {
        result |= decode_ctu_line_data(y == 0 ? first : frame->row_contexts[y - 1].get(), y);
    };
    frame->row_pool->run(rows, std::ref(decode_row));  // a copy would take memory for every picture
    return result;
}
