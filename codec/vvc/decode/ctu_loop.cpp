/*
 * Decodes CTUs in runs, a run being the CTUs of one row within a tile. The first CTU of a run may
 * open a new slice or substream, each CTU then reads its filter parameters and its coding tree
 * from the same arithmetic decoder, and the last one may close the substream. The slice, the
 * substream's position and the arithmetic decoder persist between calls, so a run can be split
 * over several. start_picture has to come first.
 */
#include "codec/vvc/decode/ctu_loop.h"

#include <algorithm>

#include "codec/vvc/api/log.h"
#include "codec/vvc/syntax/ctu_filters.h"

namespace {

// The flag swaps the tables of P and B slices: P has 1 and B has 2 without it, and the reverse
// with it.
int cabac_init_type(const vvrix_slice& slice) {
    if (slice.sh_slice_type == VVRIX_SLICE_I) return 0;
    return (slice.sh_slice_type == VVRIX_SLICE_P) != slice.sh_cabac_init_flag ? 1 : 2;
}

}  // namespace

void vvrix_ctu_loop::start_picture(const vvrix_frame_context* frame, vvrix_ctu_exchange* exchange,
                                   bool seeks_rows) {
    mFrame = frame;
    mExchange = exchange;
    mSeeksRows = seeks_rows;
    // No CTU has a null slice to match, so the first run sets the slice up afresh.
    mSlice = nullptr;
}

int vvrix_ctu_loop::decode(std::span<vvrix_ctu> ctus) {
    for (vvrix_ctu& ctu : ctus) {
        const bool begins_run = !(ctu.avail_tile & VVRIX_CTU_LEFT);
        if (begins_run) begin_run(ctu);
        if (!decode_ctu(&ctu)) return vvrix_fault("decoder", "decode coding tree failed\n");
        if (mCabac.over_read()) return vvrix_fault("decoder", "the slice data ends too early\n");
        // Saved after the first CTU already, so that the row below can start while this one goes
        // on.
        if (begins_run && mFrame->sps->sps_entropy_coding_sync_enabled_flag)
            mExchange->wpp_saved_contexts[ctu.row] = mCabac.contexts;
    }
    return ctus.back().avail_tile & VVRIX_CTU_RIGHT ? VVRIX_OK : end_run(ctus.back());
}

void vvrix_ctu_loop::begin_run(const vvrix_ctu& first) {
    if (first.slice != mSlice) {
        mSlice = first.slice;
        mSubstream = 0;
        mDecoder.start_slice(*mSlice, mExchange->borders);
    }
    const bool begins_tile = !(first.avail_tile & VVRIX_CTU_ABOVE);
    // Without wavefronts the rows of a tile share one substream, and the arithmetic decoder just
    // reads on.
    if (!begins_tile && !mFrame->sps->sps_entropy_coding_sync_enabled_flag) return;

    // Row 0 has no entry point, hence the shift by one: row 3 begins at entry_points[2].
    if (mSeeksRows && first.row > 0) mSubstream = mFrame->entry_points[first.row - 1];
    mCabac.init(mSlice->data + mSubstream, mSlice->data_size - mSubstream);
    if (begins_tile)
        vvrix_cabac_init_contexts(mCabac.contexts, cabac_init_type(*mSlice), mSlice->SliceQpY);
    else
        mCabac.contexts = mExchange->wpp_saved_contexts[first.row - 1];
    mDecoder.reset_qp();
}

bool vvrix_ctu_loop::decode_ctu(vvrix_ctu* ctu) {
    const vvrix_ctu_place place = {
        .column = ctu->column,
        .row = ctu->row,
        .left = (ctu->avail_tile & VVRIX_CTU_LEFT) != 0,
        .above = (ctu->avail_tile & VVRIX_CTU_ABOVE) != 0,
        .above_right =
            (ctu->avail_tile & VVRIX_CTU_ABOVE_RIGHT) && !mFrame->sps->sps_entropy_coding_sync_enabled_flag,
        .deblock_left = (ctu->lf_avail & VVRIX_CTU_LEFT) != 0,
        .deblock_above = (ctu->lf_avail & VVRIX_CTU_ABOVE) != 0,
    };
    // The filter parameters precede the coding tree in the stream. Neighbours are found by
    // position, as the CTUs lie row by row over the picture.
    vvrix_decode_ctu_filters(ctu, place.left ? ctu - 1 : nullptr,
                             place.above ? ctu - mFrame->geometry.pic_width_in_ctbs : nullptr, &mCabac);
    const bool is_deblocked =
        !mSlice->sh_deblocking_filter_disabled_flag && !mFrame->picture->simp.skips_deblocking();
    return mDecoder.decode(mCabac, place, is_deblocked ? &ctu->edges : nullptr);
}

// A substream ends with its tile, and in a wavefront with each run.
int vvrix_ctu_loop::end_run(const vvrix_ctu& last) {
    if ((last.avail_tile & VVRIX_CTU_BELOW) && !mFrame->sps->sps_entropy_coding_sync_enabled_flag)
        return VVRIX_OK;
    if (!mCabac.decode_terminate()) return vvrix_fault("decoder", "expecting a terminating bit\n");
    // The limit keeps the size passed to the next init from going negative.
    mSubstream = std::min<int64_t>(mSubstream + mCabac.substream_end(), mSlice->data_size);
    return VVRIX_OK;
}
