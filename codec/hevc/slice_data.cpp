// Decodes the slices of a picture CTU by CTU, with the loop filters close behind.
#include <algorithm>
#include <cstring>

#include "codec/hevc/ctu.h"
#include "codec/hevc/dsp/deblock.h"
#include "codec/hevc/frame_context.h"

namespace {

bool has_several_tiles(const HEVRIX_CONTEXT* context) {
    return context->pps->num_tile_columns * context->pps->num_tile_rows > 1;
}

// Messages tell pictures with tiles from those without.
const char* loop_name(const HEVRIX_CONTEXT* context) {
    return has_several_tiles(context) ? "decode_slice_data_tile" : "hevrixdec_decode_slice_data";
}

int fail_out_of_picture(const HEVRIX_CONTEXT* context) {
    return hevrix_fail(context->log, "%sOut of picture boundary\n",
                       has_several_tiles(context) ? "In decode_slice_data_tile, " : "");
}

// The tile that holds the CTB.
TILE find_tile(const PPS& pps, int ctb_x, int ctb_y) {
    TILE tile = {};
    int column = 0, row = 0;
    while (tile.x0 + pps.column_width[column] <= ctb_x) tile.x0 += pps.column_width[column++];
    while (tile.y0 + pps.row_height[row] <= ctb_y) tile.y0 += pps.row_height[row++];
    tile.x1 = tile.x0 + pps.column_width[column];
    tile.y1 = tile.y0 + pps.row_height[row];
    return tile;
}

// Makes luma rows up to end available to other pictures.
void finish_rows(HEVRIX_CONTEXT* context, int end) {
    const int start = context->final_rows;
    if (end <= start) return;
    extend_rows(context, start, end);
    context->final_rows = end;
    progress_publish(context->cur_pic, 0, context->PicWidthInCtbsY, end - 1, PROGRESS_FINAL);
}

// Tiles are decoded out of raster order, so their pictures are filtered whole rows later: deblocking a CTU
// row changes the last rows of the one above, and SAO reads the first ones of the row below.
void filter_row_behind(HEVRIX_CONTEXT* context) {
    const int x = context->ctb_x, y = context->ctb_y, width = context->PicWidthInCtbsY,
              size = context->CtbSizeY;
    const bool is_last_row = y == context->PicHeightInCtbsY - 1;
    // The horizontal edges need the vertical ones to the right, so they are a CTU behind.
    if (picture_deblocks(context))
        for (int row = std::max(y - 1, 0); row < (is_last_row ? y + 1 : y); ++row) {
            const int address = row * width + x;
            hevrix_deblock_ctu_vertical(context, x * size, row * size, address);
            if (x > 0) hevrix_deblock_ctu_horizontal(context, (x - 1) * size, row * size, address - 1);
            if (x == width - 1) hevrix_deblock_ctu_horizontal(context, x * size, row * size, address);
        }
    if (picture_has_sao(context) && x == width - 1)
        for (int row = std::max(y - 2, 0); row <= (is_last_row ? y : y - 2); ++row)
            context->dsp_sao.sao_row(context, row * size);
}

void filter(HEVRIX_CONTEXT* context) {
    const int y = context->ctb_y, size = context->CtbSizeY;
    const bool deblocks = picture_deblocks(context), has_sao = picture_has_sao(context);
    const bool has_tiles = context->pps->tiles_enabled_flag;
    if (has_tiles)
        filter_row_behind(context);
    else
        filter_ctu(context);
    if (context->ctb_x != context->PicWidthInCtbsY - 1) return;

    int finished = (y + 1) * size;
    if (y == context->PicHeightInCtbsY - 1)
        finished = context->pic_height;
    else if (has_tiles && has_sao)
        finished -= 2 * size;
    else if (deblocks || has_sao)
        finished -= (has_tiles ? size : 0) + kFilterReach;
    finish_rows(context, finished);
}

// Contexts and QP at the first CTU of a slice, a tile or a wavefront row; elsewhere both carry on.
void start_contexts(HEVRIX_CONTEXT* context) {
    const bool starts_row =
        context->pps->entropy_coding_sync_enabled_flag && context->ctb_x == context->tile.x0;
    const bool starts_tile = context->ctb_x == context->tile.x0 && context->ctb_y == context->tile.y0;
    const bool starts_slice = context->ctb_addr_rs == context->slice->SliceAddrRs;
    if (!starts_row && !starts_tile && !starts_slice) return;
    reset_qp(context);
    if (starts_tile || starts_slice || !(context->ctu_avail_flags & CTU_ABOVE_RIGHT))
        qx_hevrix_cabac_init_state(context);
    else
        std::memcpy(context->ctx_state, context->wpp_ctx_source, sizeof(context->ctx_state));
}

// Continues the arithmetic decoder after the substream that has just ended.
int start_substream(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    cabac.decode_terminate();  // end_of_subset_one_bit
    const int64_t position = cabac.byte_position();
    if (position >= cabac.size())
        return hevrix_fail(context->log, "%s():%d, bitstream ptr out of the bitstream buffer range!",
                           loop_name(context), 1);
    cabac.init(cabac.data() + position, cabac.size() - position);
    return 0;
}

int hevrixdec_decode_slice_data(HEVRIX_CONTEXT* context, const RBSP_READER& reader) {
    const char* const name = loop_name(context);
    if (reader.bits_left() < 0)
        return hevrix_fail(context->log, "%s:%d get_bits_left return %d less to zero\n", name, 2,
                           static_cast<int>(reader.bits_left()));
    const int64_t start = (reader.bits_read() + 7) / 8;
    context->cabac.init(reader.data() + start, reader.size() - start);

    const PPS& pps = *context->pps;
    const int width = context->PicWidthInCtbsY, height = context->PicHeightInCtbsY;
    int x = context->slice->slice_seg_addr % width, y = context->slice->slice_seg_addr / width;
    if (y >= height) return fail_out_of_picture(context);
    context->tile = find_tile(pps, x, y);
    for (;;) {
        const int address = y * width + x;
        // Other threads may read what is decoded already.
        if (context->deblock_params[address].slice_id) return fail_out_of_picture(context);
        begin_ctu(context, x, y);
        start_contexts(context);
        if (decode_ctu(context)) return 1;
        filter(context);

        const bool is_end_of_slice = context->cabac.decode_terminate();
        if (pps.entropy_coding_sync_enabled_flag && x == context->tile.x0 + 1)
            std::memcpy(context->wpp_ctx_storage, context->ctx_state, sizeof(context->ctx_state));
        if (context->cabac.over_read())
            return hevrix_fail(context->log, "%s():%d, bitstream overflow the bitstream buffer range!", name,
                               3);

        // The next CTU in tile scan.
        bool starts_substream = false;
        if (++x == context->tile.x1) {
            x = context->tile.x0;
            starts_substream = pps.entropy_coding_sync_enabled_flag;
            if (++y == context->tile.y1) {
                if (context->tile.x1 < width) {
                    x = context->tile.x1;
                    y = context->tile.y0;
                } else {
                    x = 0;
                }
                if (y == height) return 0;
                context->tile = find_tile(pps, x, y);
                starts_substream = true;
            }
        }
        if (is_end_of_slice) return 0;
        if (starts_substream && start_substream(context)) return 1;
    }
}

}  // namespace

int hevrix_decode_frame_data(FRAME_CONTEXT* frame) {
    HEVRIX_CONTEXT* const context = frame->context.get();
    // No slice: memory ran short while its header was kept.
    if (frame->num_slices == 0 || hevrix_local_context_init(frame, context)) return 1;

    for (int i = 0; i < frame->num_slices; ++i) {
        SLICE_SEGMENT& segment = frame->slices[i];
        if (ref_manger_build_lists(frame->log, frame->rps, &segment.header, frame->picture.get())) return 1;
        context->slice = &segment.header;
        if (is_wavefront_picture(*frame) ? hevrix_thread_decode_wpp_slice_data(frame)
                                         : hevrixdec_decode_slice_data(context, segment.reader))
            return hevrix_fail(context->log, "%s():%d, decode slice data failed\n", __func__, 4);
    }
    const std::span ctus(context->deblock_params, context->PicSizeInCtbsY);
    return std::ranges::any_of(ctus, [](const DEBLOCK_PARAM& ctu) { return ctu.slice_id == 0; });
}
