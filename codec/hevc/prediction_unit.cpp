// The syntax of prediction units (H.265 7.3.8.6 and 7.3.8.9).
#include <algorithm>

#include "codec/hevc/ctu.h"

namespace {

// Truncated unary with a ceiling of num_active - 1: the first two bins have a context each, the
// later ones are bypass bins. With 4 active references, two set bins give 2 and one more bypass
// bin settles between 2 and 3. With one active reference no bin is read and the index is 0.
int decode_ref_idx(HEVRIX_CONTEXT* context, int num_active) {
    CABAC_ENGINE& cabac = context->cabac;
    const int max = num_active - 1;
    int ref_idx = 0;
    while (ref_idx < std::min(max, 2) && cabac.decode(context->ctx_state[CTX_REF_IDX + ref_idx])) ++ref_idx;
    if (ref_idx == 2) ref_idx += cabac.decode_bypass_unary(max - 2);
    return ref_idx;
}

// The bins of both components are interleaved: both greater0 flags, then both greater1 flags, then
// magnitude and sign of x and of y. Reading one component to its end first would put the
// arithmetic decoder out of step.
MOTION_VECTOR decode_mvd(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    CABAC_CONTEXT* const states = context->ctx_state;
    bool greater0[2], greater1[2] = {};
    for (bool& flag : greater0) flag = cabac.decode(states[CTX_MVD_GREATER0]);
    for (int i = 0; i < 2; ++i)
        if (greater0[i]) greater1[i] = cabac.decode(states[CTX_MVD_GREATER1]);
    int16_t mvd[2] = {};
    for (int i = 0; i < 2; ++i) {
        if (!greater0[i]) continue;
        int value = 1;
        if (greater1[i]) {
            // An Exp-Golomb code of order 1 with the offset 2 folded in: prefix 0 gives k = 1 and
            // the values 2 to 3, prefix 1 gives k = 2 and 4 to 7.
            const int k = cabac.decode_bypass_unary(15) + 1;
            value = (1 << k) + static_cast<int>(cabac.decode_bypass_bits(k));
        }
        // Negated as an int, because 32768 is valid only with a minus sign.
        mvd[i] = static_cast<int16_t>(cabac.decode_bypass() ? -value : value);
    }
    return {mvd[0], mvd[1]};
}

// With a single candidate nothing is in the stream. Otherwise only the first bin has a context;
// five candidates leave up to three bypass bins.
int decode_merge_idx(HEVRIX_CONTEXT* context) {
    const int max = context->slice->MaxNumMergeCand - 1;
    if (max < 1 || !context->cabac.decode(context->ctx_state[CTX_MERGE_IDX])) return 0;
    return 1 + context->cabac.decode_bypass_unary(max - 1);
}

// Whether a unit uses the lists 0 and 1, as bits 0 and 1.
int decode_inter_pred_idc(HEVRIX_CONTEXT* context, int width, int height) {
    if (context->slice->slice_type != SLICE_B) return 1;
    CABAC_CONTEXT* const states = context->ctx_state + CTX_INTER_PRED_IDC;
    // 8x4 and 4x8 units can't be bi-predicted, so the stream lacks this bin for them.
    if (width + height != 12 && context->cabac.decode(states[context->ct_depth])) return 3;
    return context->cabac.decode(states[4]) ? 2 : 1;
}

int decode_explicit_motion(HEVRIX_CONTEXT* context, int x, int y, int width, int height, PU_MOTION* motion) {
    const SLICE_HEADER& slice = *context->slice;
    const int lists = decode_inter_pred_idc(context, width, height);
    for (int list = 0; list < 2; ++list) {
        if (!(lists >> list & 1)) continue;
        const int ref_idx =
            decode_ref_idx(context, list ? slice.num_ref_idx_l1_active : slice.num_ref_idx_l0_active);
        // The slice may declare the list 1 difference of bi-predicted units zero; it is then not
        // in the stream and must not be read.
        const bool is_zero = list == 1 && lists == 3 && slice.mvd_l1_zero_flag;
        const MOTION_VECTOR mvd = is_zero ? MOTION_VECTOR{} : decode_mvd(context);
        const int mvp_flag = static_cast<int>(context->cabac.decode(context->ctx_state[CTX_MVP_FLAG]));
        MOTION_VECTOR mv;
        if (qx_hevrix_decode_mvp(context, x, y, width, height, list, ref_idx, mvp_flag, &mv))
            return hevrix_fail(context->log, "%s():%d, qx_hevrix_decode_mvp failed!\n", "decode_pu", 1);
        // The sum wraps in 16 bits.
        motion->mv[list] = {static_cast<int16_t>(mv.x + mvd.x), static_cast<int16_t>(mv.y + mvd.y)};
        motion->ref_idx[list] = static_cast<int8_t>(ref_idx);
    }
    return 0;
}

}  // namespace

int decode_pu(HEVRIX_CONTEXT* context, int x, int y, int width, int height, int part_idx) {
    const int64_t start = context->stats_mode ? bit_position(context) : 0;
    PU_MOTION motion = {{}, {-1, -1}};
    context->merge_flag = context->cu_skip_flag || context->cabac.decode(context->ctx_state[CTX_MERGE_FLAG]);
    if (context->merge_flag) {
        const int merge_idx = decode_merge_idx(context);
        if (qx_hevrix_decode_merge_mv(context, x, y, width, height, part_idx, merge_idx, &motion))
            return hevrix_fail(context->log, "%s():%d, qx_hevrix_decode_merge_mv fail\n", "decode_pu", 3);
        // 8x4 and 4x8 blocks have one reference at most.
        if (width + height == 12 && motion.ref_idx[0] >= 0) {
            motion.ref_idx[1] = -1;
            motion.mv[1] = {};
        }
    } else if (decode_explicit_motion(context, x, y, width, height, &motion)) {
        return 1;
    }
    // The same quadrant index as in store_part, which later looks the motion up by position.
    context->pu_motion[(x >= context->pu_split_x) + 2 * (y >= context->pu_split_y)] = motion;
    if (!context->stats_mode) return motion_comp(context, motion, x, y, width, height);
    collect_pu_statistics(context, motion, x, y, width, height, bit_position(context) - start);
    return 0;
}
