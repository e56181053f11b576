// Context variables, and what the slice says about each CTU before its coding quadtree.
#include <algorithm>
#include <cstring>

#include "codec/hevc/ctu.h"

namespace {

// initValue of every context by initType (H.265 9.3.2.2); 154 where an initType has no such element.
constexpr uint8_t kInitValues[3][HEVRIX_NUM_CABAC_CONTEXTS] = {
    {
        153, 200, 139, 141, 157, 154, 154, 154, 154, 154, 184, 154, 154, 154, 184, 63,  154, 154, 154,
        154, 154, 154, 154, 154, 154, 154, 154, 153, 138, 138, 111, 141, 94,  138, 182, 154, 154, 154,
        154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 139, 139, 154, 154, 154, 154, 110,
        110, 124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79,  108, 123, 63,  110, 110,
        124, 125, 140, 153, 125, 127, 140, 109, 111, 143, 127, 111, 79,  108, 123, 63,  91,  171, 134,
        141, 111, 111, 125, 110, 110, 94,  124, 108, 124, 107, 125, 141, 179, 153, 125, 107, 125, 141,
        179, 153, 125, 107, 125, 141, 179, 153, 125, 140, 139, 182, 182, 152, 136, 152, 136, 153, 136,
        139, 111, 136, 139, 111, 141, 111, 140, 92,  137, 138, 140, 152, 138, 139, 153, 74,  149, 92,
        139, 107, 122, 152, 140, 179, 166, 182, 140, 227, 122, 197, 138, 153, 136, 167, 152, 152, 154,
        154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154,
    },
    {
        153, 185, 107, 139, 126, 154, 197, 185, 201, 149, 154, 139, 154, 154, 154, 152, 79,  110, 122,
        95,  79,  63,  31,  31,  153, 153, 168, 124, 138, 94,  153, 111, 149, 107, 167, 154, 154, 140,
        198, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 139, 139, 139, 139, 139, 139, 125,
        110, 94,  110, 95,  79,  125, 111, 110, 78,  110, 111, 111, 95,  94,  108, 123, 108, 125, 110,
        94,  110, 95,  79,  125, 111, 110, 78,  110, 111, 111, 95,  94,  108, 123, 108, 121, 140, 61,
        154, 155, 154, 139, 153, 139, 123, 123, 63,  153, 166, 183, 140, 136, 153, 154, 166, 183, 140,
        136, 153, 154, 166, 183, 140, 136, 153, 154, 170, 153, 123, 123, 107, 121, 107, 121, 167, 151,
        183, 140, 151, 183, 140, 140, 140, 154, 196, 196, 167, 154, 152, 167, 182, 182, 134, 149, 136,
        153, 121, 136, 137, 169, 194, 166, 167, 154, 167, 137, 182, 107, 167, 91,  122, 107, 167, 154,
        154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154,
    },
    {
        153, 160, 107, 139, 126, 154, 197, 185, 201, 134, 154, 139, 154, 154, 183, 152, 79,  154, 137,
        95,  79,  63,  31,  31,  153, 153, 168, 224, 167, 122, 153, 111, 149, 92,  167, 154, 154, 169,
        198, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 139, 139, 139, 139, 139, 139, 125,
        110, 124, 110, 95,  94,  125, 111, 111, 79,  125, 126, 111, 111, 79,  108, 123, 93,  125, 110,
        124, 110, 95,  94,  125, 111, 111, 79,  125, 126, 111, 111, 79,  108, 123, 93,  121, 140, 61,
        154, 170, 154, 139, 153, 139, 123, 123, 63,  124, 166, 183, 140, 136, 153, 154, 166, 183, 140,
        136, 153, 154, 166, 183, 140, 136, 153, 154, 170, 153, 138, 138, 122, 121, 122, 121, 167, 151,
        183, 140, 151, 183, 140, 140, 140, 154, 196, 167, 167, 154, 152, 167, 182, 182, 134, 149, 136,
        153, 121, 136, 122, 169, 208, 166, 167, 154, 152, 167, 182, 107, 167, 91,  107, 107, 167, 154,
        154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154, 154,
    },
};

// One component's type, offsets and band or class. Cr has its type and class from Cb.
void decode_sao_component(HEVRIX_CONTEXT* context, SAO_PARAM* sao, int component) {
    CABAC_ENGINE& cabac = context->cabac;
    // Cb has to be decoded before Cr, which reads no type of its own from the stream.
    if (component == 2) {
        sao->sao_type[2] = sao->sao_type[1];
    } else if (cabac.decode(context->ctx_state[CTX_SAO_TYPE])) {
        // The first bin says whether there is an offset at all, the second, a bypass bin, which
        // kind. If the first is 0 nothing is written, and the type keeps the zero from the start
        // of the picture.
        sao->sao_type[component] = cabac.decode_bypass() ? SAO_EDGE : SAO_BAND;
    }
    if (sao->sao_type[component] == SAO_NONE) return;

    // The largest magnitude is 7 at 8 bits and 31 at 10 bits, and it stays 31 for deeper samples.
    const int max = (1 << (std::min(context->bit_depth, 10) - 5)) - 1;
    // Skips entry 0, so offsets[i] is entry i + 1 of the stored array.
    int16_t* const offsets = sao->sao_offset_val[component] + 1;
    for (int i = 0; i < 4; ++i) offsets[i] = static_cast<int16_t>(cabac.decode_bypass_unary(max));
    if (sao->sao_type[component] == SAO_BAND) {
        // Signs come only after all four magnitudes, and only for those that are not zero: 3, 0,
        // 1, 0 is followed by two sign bins. Reading one for a zero would put the parser out of
        // step.
        for (int i = 0; i < 4; ++i)
            if (offsets[i] && cabac.decode_bypass()) offsets[i] = static_cast<int16_t>(-offsets[i]);
        sao->sao_band_position[component] = static_cast<uint8_t>(cabac.decode_bypass_bits(5));
    } else {
        // Edge offsets have no sign bins: the first two are positive and the last two negative, so
        // magnitudes 2, 1, 1, 3 are stored as 0, 2, 1, -1, -3.
        offsets[2] = static_cast<int16_t>(-offsets[2]);
        offsets[3] = static_cast<int16_t>(-offsets[3]);
        sao->sao_eo_class[component] =
            component == 2 ? sao->sao_eo_class[1] : static_cast<uint8_t>(cabac.decode_bypass_bits(2));
    }
}

// Fills the CTU's entry by copying that of the left or the upper CTU, or by parsing each component
// that the slice enables.
void decode_sao_syntax(HEVRIX_CONTEXT* context) {
    SAO_PARAM* const sao = context->sao_params + context->ctb_addr_rs;
    // Availability is tested first because the flag is in the stream only if the neighbour belongs
    // to the same slice and tile. That test also keeps the copies below inside the array.
    const auto decode_merge = [context](int neighbour) {
        return context->ctu_avail_flags & neighbour &&
               context->cabac.decode(context->ctx_state[CTX_SAO_MERGE]);
    };
    if (decode_merge(CTU_LEFT)) {
        *sao = sao[-1];
    } else if (decode_merge(CTU_ABOVE)) {
        *sao = sao[-context->PicWidthInCtbsY];
    } else {
        if (context->slice->slice_sao_luma_flag) decode_sao_component(context, sao, 0);
        // Monochrome streams carry no chroma syntax here, although their pictures have chroma
        // planes.
        if (context->slice->slice_sao_chroma_flag && context->chroma_format_idc) {
            decode_sao_component(context, sao, 1);
            decode_sao_component(context, sao, 2);
        }
    }
}

}  // namespace

void qx_hevrix_cabac_init_state(HEVRIX_CONTEXT* context) {
    const SLICE_HEADER& slice = *context->slice;
    int init_type = 0;
    if (slice.slice_type == SLICE_P) {
        init_type = slice.cabac_init_flag ? 2 : 1;
    } else if (slice.slice_type == SLICE_B) {
        init_type = slice.cabac_init_flag ? 1 : 2;
    }
    // SliceQpY can be negative at more than 8 bits, while the formula below is defined for 0 to
    // 51.
    const int qp = std::clamp(slice.SliceQpY, 0, 51);
    for (int i = 0; i < HEVRIX_NUM_CABAC_CONTEXTS; ++i) {
        const int value = kInitValues[init_type][i];
        // The high four bits give the slope over QP, the low four the offset. 154 has slope 9 * 5
        // - 45 = 0 and offset 80 - 16 = 64, thus state 64 at any QP.
        const int slope = (value >> 4) * 5 - 45, offset = ((value & 15) << 3) - 16;
        const int state = std::clamp(((slope * qp) >> 4) + offset, 1, 126);
        // The low bit of the index is the more probable symbol, the rest the distance from the
        // middle: state 64 gives index 1, state 56 gives 14. The clamp to 1..126 keeps the index
        // within 0..125.
        context->ctx_state[i] =
            hevrix_cabac_tables.contexts[state > 63 ? (state - 64) * 2 + 1 : (63 - state) * 2];
    }
}

void begin_ctu(HEVRIX_CONTEXT* context, int ctb_x, int ctb_y) {
    const SLICE_HEADER& slice = *context->slice;
    const int address = ctb_y * context->PicWidthInCtbsY + ctb_x;
    context->ctb_x = ctb_x;
    context->ctb_y = ctb_y;
    context->ctb_addr_rs = address;
    context->num_waiting_units = 0;  // a damaged CTU may have left some

    DPB_PICTURE& picture = *context->cur_pic;
    // Reference lists can change from slice to slice, so each CTU keeps a copy of those it was
    // decoded with. The picture's ref_poc and ref_is_lt must already be those of the current
    // slice.
    std::memcpy(picture.ctb_ref_poc[address], picture.ref_poc, sizeof(picture.ref_poc));
    std::memcpy(picture.ctb_ref_is_lt[address], picture.ref_is_lt, sizeof(picture.ref_is_lt));

    // Of two neighbours the one that is decoded later decides whether the loop filters may cross their
    // border.
    const int slice_id = slice.SliceAddrRs + 1;
    const TILE& tile = context->tile;
    int avail = 0, filter_avail = 0;
    // All eight neighbours are looked at because tiles change the decoding order: at the left edge
    // of a tile, the CTU below left may belong to a tile that is already decoded.
    for (const CTU_NEIGHBOUR& neighbour : kCtuNeighbours) {
        const int x = ctb_x + neighbour.x, y = ctb_y + neighbour.y;
        if (x < 0 || y < 0 || x >= context->PicWidthInCtbsY || y >= context->PicHeightInCtbsY) continue;
        const int other = y * context->PicWidthInCtbsY + x;
        const int other_slice_id = context->deblock_params[other].slice_id;
        // Zero means that the neighbour has not been started in this picture. That is why slice_id
        // is the slice address plus 1, as the first slice has address 0.
        if (!other_slice_id) continue;
        const bool same_slice = other_slice_id == slice_id;
        const bool same_tile = x >= tile.x0 && x < tile.x1 && y >= tile.y0 && y < tile.y1;
        // Prediction needs both conditions, whereas the loop filters may cross a slice or tile
        // border if its flag allows. An upper CTU of another slice in the same tile can thus be in
        // filter_avail but not in avail.
        if (same_slice && same_tile) avail |= neighbour.flag;
        if ((same_slice || slice.slice_loop_filter_across_slices_enabled_flag) &&
            (same_tile || context->pps->loop_filter_across_tiles_enabled_flag))
            filter_avail |= neighbour.flag;
    }
    context->ctu_avail_flags = avail;
    // The values follow the order of the members of DEBLOCK_PARAM. Storing slice_id makes the CTU
    // count as decoded for its later neighbours, although its samples are still to come.
    context->deblock_params[address] = {slice.slice_beta_offset, slice.slice_tc_offset,
                                        !slice.slice_deblocking_filter_disabled_flag, filter_avail, slice_id};
}

int decode_ctu(HEVRIX_CONTEXT* context) {
    // The SAO syntax precedes the quadtree in the stream, and it is absent if the slice enables
    // neither kind.
    if (context->slice->slice_sao_luma_flag || context->slice->slice_sao_chroma_flag)
        decode_sao_syntax(context);
    // If the quadtree fails, finish_motion_comp is not called and units may stay in the queue;
    // begin_ctu empties it for the next CTU.
    if (decode_coding_quadtree(context) || finish_motion_comp(context))
        return hevrix_fail(context->log, "decode ctu failed\n");
    // Reached only when the whole CTU has been parsed and predicted without an error.
    store_collocated_info(context);
    return 0;
}
