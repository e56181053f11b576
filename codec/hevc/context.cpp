// Sets up the buffers of a picture and the context that decodes it.
#include "codec/hevc/context.h"

#include <algorithm>
#include <cstring>

#include "codec/hevc/ctu.h"
#include "codec/hevc/frame_context.h"

namespace {

// Derives all sizes from the SPS. Fields not set here stay zero, shift_x[0] and shift_y[0] among
// them, so that luma is not scaled down.
PICTURE_GEOMETRY make_geometry(const SPS& sps) {
    PICTURE_GEOMETRY g = {};
    g.bit_depth = sps.BitDepthY;
    g.bytes_per_sample = sps.BitDepthY > 8 ? 2 : 1;
    g.chroma_format_idc = sps.chroma_format_idc;
    g.pic_width = sps.pic_width_in_luma_samples;
    g.pic_height = sps.pic_height_in_luma_samples;
    // 4:0:0 pictures are handed out as 4:2:0 ones with neutral chroma.
    for (int i = 1; i < 3; ++i) g.shift_x[i] = g.shift_y[i] = 1;
    g.CtbLog2SizeY = sps.CtbLog2SizeY;
    g.CtbSizeY = 1 << sps.CtbLog2SizeY;
    g.MinCbLog2SizeY = sps.MinCbLog2SizeY;
    g.PicWidthInCtbsY = sps.PicWidthInCtbsY;
    g.PicHeightInCtbsY = sps.PicHeightInCtbsY;
    g.PicSizeInCtbsY = sps.PicWidthInCtbsY * sps.PicHeightInCtbsY;
    // The grid counts 4x4 units and covers whole CTBs, even where they reach past the picture:
    // 1920x1080 with 64x64 CTBs has 30 by 17 of them, hence 480 units per row and 272 rows, though
    // 270 would hold the picture.
    g.grid_stride = sps.PicWidthInCtbsY << (sps.CtbLog2SizeY - 2);
    g.grid_rows = sps.PicHeightInCtbsY << (sps.CtbLog2SizeY - 2);
    g.col_grid_stride = (g.grid_stride + 3) / 4;
    g.QpBdOffsetY = 6 * (sps.BitDepthY - 8);
    g.QpBdOffsetC = 6 * (sps.BitDepthC - 8);
    return g;
}

PICTURE_LAYOUT make_layout(const PICTURE_GEOMETRY& g) {
    const size_t bytes = static_cast<size_t>(g.bytes_per_sample);
    // Pitches count samples; only the line sizes below are in bytes. The luma pitch stays a
    // multiple of 64 even after the addition that follows: 2048 samples become 2176 at 8 bits and
    // 2112 at 10 bits.
    size_t luma_pitch = static_cast<size_t>((g.pic_width + 2 * kMarginX + 63) & ~63);
    // Rows a multiple of 1 kB apart would compete for the same few cache lines.
    if (luma_pitch * bytes % 1024 == 0) luma_pitch += 128 / bytes;
    const size_t luma_rows = static_cast<size_t>(g.pic_height + 2 * kMarginY);
    const size_t chroma_pitch = luma_pitch / 2, chroma_rows = luma_rows / 2;
    const size_t luma_size = luma_pitch * luma_rows, chroma_size = chroma_pitch * chroma_rows;

    PICTURE_LAYOUT layout;
    layout.linesize[0] = static_cast<int>(luma_pitch * bytes);
    layout.linesize[1] = layout.linesize[2] = static_cast<int>(chroma_pitch * bytes);
    // The offsets lead to the first sample of the picture, not of the margin around it, so the
    // margins lie at negative positions.
    layout.plane_offset[0] = (kMarginY * luma_pitch + kMarginX) * bytes;
    layout.plane_offset[1] = (luma_size + kMarginY / 2 * chroma_pitch + kMarginX / 2) * bytes;
    layout.plane_offset[2] = layout.plane_offset[1] + chroma_size * bytes;
    // Kernels may read a few samples past the last one.
    layout.frame_buffer_size = (luma_size + 2 * chroma_size + std::max<size_t>(chroma_pitch, 32)) * bytes;
    return layout;
}

// Clears what the last picture has left in the frame's buffers.
void clear_picture_records(FRAME_CONTEXT* frame) {
    // SAO parsing writes no type for a component without SAO, and begin_ctu takes slice_id 0 for a
    // CTU that is not decoded yet. Both would otherwise act on the previous picture's values.
    const PICTURE_GEOMETRY& g = frame->geometry;
    std::fill_n(frame->sao_params.data(), g.PicSizeInCtbsY, SAO_PARAM{});
    std::fill_n(frame->deblock_params.data(), g.PicSizeInCtbsY, DEBLOCK_PARAM{});
}

}  // namespace

int hevrix_frame_context_init(FRAME_CONTEXT* frame) {
    const PICTURE_GEOMETRY geometry = make_geometry(*frame->active_sps);
    if (geometry == frame->geometry) return 0;

    // Stays empty until every array is reserved. After a failure the next call then finds a
    // difference and tries again, instead of returning early with arrays that may be too small.
    frame->geometry = {};
    const size_t ctbs = static_cast<size_t>(geometry.PicSizeInCtbsY);
    if (!frame->pred_info_grid.reserve(static_cast<size_t>(geometry.grid_stride) * geometry.grid_rows,
                                       "FRAME_CONTEXT_INFO_BUF"))
        return hevrix_fail(frame->log, "qx_malloc info table failed\n");
    if (!frame->sao_params.reserve(ctbs, "SAO_PARAM"))
        return hevrix_fail(frame->log, "qx_malloc sao params failed\n");
    if (!frame->deblock_params.reserve(ctbs, "DEBLOCK_PARAM"))
        return hevrix_fail(frame->log, "qx_malloc deblock params failed\n");
    frame->layout = make_layout(geometry);
    frame->geometry = geometry;
    return 0;
}

int ctx_info_buffer_init(HEVRIX_CONTEXT* context) {
    // A copied context still points at the storage and the lines of its source; this and the
    // assignments below give it its own.
    context->wpp_ctx_source = context->wpp_ctx_storage;

    // Every line starts on a 64-byte boundary and has room for the elements before it.
    const auto line_size = [context](int samples) {
        // Adding 128 before rounding down leaves 65 to 128 bytes behind the samples, which serve
        // as the room before the next line: 80 samples take 192 bytes at 8 bits and 256 at 10
        // bits.
        return static_cast<size_t>(samples * context->bytes_per_sample + 2 * 64) & ~size_t{63};
    };
    constexpr int kColumnSize = 76;
    size_t size = line_size(80);
    // This sum has to match the take calls below; a line added only there would run past the end
    // of the buffer.
    for (int i = 0; i < 3; ++i) {
        const int width = context->pic_width >> context->shift_x[i];
        size += 2 * line_size(width) + line_size(context->CtbSizeY + 16) + 2 * line_size(width + 8) +
                2 * line_size(kColumnSize);
    }
    if (!context->ctx_info_buffer.reserve(size + 64, "CTX_INFO_BUFFER"))
        return hevrix_fail(context->log, "qx_malloc info buffer failed\n");

    // No line precedes the first one, so its room for element -1 is skipped here.
    uint8_t* next = context->ctx_info_buffer.data() + 64;
    const auto take = [&](int samples) {
        void* const line = next;
        next += line_size(samples);
        return line;
    };
    for (int i = 0; i < 3; ++i) {
        const int width = context->pic_width >> context->shift_x[i];
        context->deblock_line[0][i] = take(width);
        context->deblock_line[1][i] = take(width);
        context->deblock_scratch[i] = take(context->CtbSizeY + 16);
        context->sao_line_a[i] = take(width + 8);
        context->sao_line_b[i] = take(width + 8);
        context->sao_col_a[i] = take(kColumnSize);
        context->sao_col_b[i] = take(kColumnSize);
    }
    context->sao_split_line = take(80);
    return 0;
}

int hevrix_local_context_init(FRAME_CONTEXT* frame, HEVRIX_CONTEXT* context) {
    // Comes first because the steps below read the geometry. hevrix_frame_context_init has to
    // succeed before this, as it fills the geometry and reserves the arrays used here.
    static_cast<PICTURE_GEOMETRY&>(*context) = frame->geometry;
    context->log = frame->log;
    context->sps = frame->active_sps.get();
    context->pps = frame->active_pps.get();
    context->cur_pic = frame->picture.get();
    context->stats_mode = frame->stats_mode;
    context->ref_progress_wait = frame->frame_parallel ? progress_wait : progress_check;
    // With 64x64 CTBs and a depth of 2 this is 6 - 2 = 4: quantisation groups of 16x16 samples.
    context->Log2MinCuQpDeltaSize = context->CtbLog2SizeY - context->pps->diff_cu_qp_delta_depth;
    // One tile over the whole picture, its ends exclusive, so begin_ctu finds every neighbour in
    // the same tile until a narrower one is set.
    context->tile = {0, 0, context->PicWidthInCtbsY, context->PicHeightInCtbsY};
    context->final_rows = 0;

    clear_picture_records(frame);
    context->pred_info_grid = frame->pred_info_grid.data();
    context->sao_params = frame->sao_params.data();
    context->deblock_params = frame->deblock_params.data();
    if (ctx_info_buffer_init(context))
        return hevrix_fail(frame->log, "hevrix_local_context_init() failed!\n");

    hevrix_dsp_main_init(&context->dsp_main, context->bit_depth);
    hevrix_dsp_intra_init(&context->dsp_intra, context->bit_depth);
    hevrix_dsp_deblock_init(&context->dsp_deblock, context->bit_depth);
    hevrix_dsp_sao_init(&context->dsp_sao, context->bit_depth);
    context->decode_residual_coding = residual_decoder();
    return 0;
}
