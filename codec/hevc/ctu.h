// The steps of decoding a coding tree unit, in the order in which the CTU loops run them.
//
// Results are 0, or 1 after logging what is wrong with the stream.
#pragma once

#include "codec/hevc/context.h"

// Where the context variables of each syntax element start in HEVRIX_CONTEXT::ctx_state. The gaps belong to
// range extensions.
enum {
    CTX_SAO_MERGE = 0,
    CTX_SAO_TYPE = 1,
    CTX_SPLIT_CU = 2,
    CTX_TRANSQUANT_BYPASS = 5,
    CTX_SKIP = 6,
    CTX_PRED_MODE = 9,
    CTX_PART_MODE = 10,
    CTX_PREV_INTRA_LUMA_PRED = 14,
    CTX_INTRA_CHROMA_PRED_MODE = 15,
    CTX_RQT_ROOT_CBF = 16,
    CTX_MERGE_FLAG = 17,
    CTX_MERGE_IDX = 18,
    CTX_INTER_PRED_IDC = 19,
    CTX_REF_IDX = 24,
    CTX_MVP_FLAG = 26,
    CTX_SPLIT_TRANSFORM = 27,
    CTX_CBF_LUMA = 30,
    CTX_CBF_CHROMA = 32,
    CTX_MVD_GREATER0 = 37,
    CTX_MVD_GREATER1 = 38,
    CTX_TRANSFORM_SKIP = 50,
    CTX_LAST_X_PREFIX = 56,
    CTX_LAST_Y_PREFIX = 74,
    CTX_CODED_SUB_BLOCK = 92,
    CTX_SIG_COEFF = 96,
    CTX_GREATER1 = 140,
    CTX_GREATER2 = 164,
    CTX_CU_QP_DELTA = 170,
};

// --- CTU loops

// Sets the contexts to the slice's initial state (H.265 9.3.2.2).
void qx_hevrix_cabac_init_state(HEVRIX_CONTEXT* context);
// Sets QpY to the slice's: at the start of a slice, a tile and a wavefront row.
void reset_qp(HEVRIX_CONTEXT* context);

// Points the context at a CTU: which neighbours it may use, its slice's references and filter parameters.
void begin_ctu(HEVRIX_CONTEXT* context, int ctb_x, int ctb_y);
// The sao( ) syntax and the coding quadtree. Leaves the CTU decoded but not filtered.
int decode_ctu(HEVRIX_CONTEXT* context);

// Which loop filters the picture's slices may use.
inline bool picture_deblocks(const HEVRIX_CONTEXT* context) {
    return !context->stats_mode && (!context->pps->pps_deblocking_filter_disabled_flag ||
                                    context->pps->deblocking_filter_override_enabled_flag);
}
inline bool picture_has_sao(const HEVRIX_CONTEXT* context) {
    return !context->stats_mode && context->sps->sample_adaptive_offset_enabled_flag;
}

// Filters what the current CTU completes, in pictures whose CTUs are decoded in raster order: the samples are
// still in the caches then. The last rows of a CTU wait for the CTU below.
void filter_ctu(HEVRIX_CONTEXT* context);
constexpr int kFilterReach = 4;  // luma rows; half of that for 4:2:0 chroma

// Fills the margins beside the luma rows from y0 to before y1, and those above and below the picture where
// the rows touch them.
void extend_rows(const HEVRIX_CONTEXT* context, int y0, int y1);

// --- Inside a CTU

int decode_coding_quadtree(HEVRIX_CONTEXT* context);
int decode_pu(HEVRIX_CONTEXT* context, int x, int y, int width, int height, int part_idx);
// Predicts a unit, but not at once: parsing goes on while its reference samples are on their way to the
// cache. finish_motion_comp has to come before anything that needs the samples.
int motion_comp(HEVRIX_CONTEXT* context, const PU_MOTION& motion, int x, int y, int width, int height);
int finish_motion_comp(HEVRIX_CONTEXT* context);
int qx_hevrix_decode_merge_mv(const HEVRIX_CONTEXT* context, int x, int y, int width, int height,
                              int part_idx, int merge_idx, PU_MOTION* motion);
int qx_hevrix_decode_mvp(const HEVRIX_CONTEXT* context, int x, int y, int width, int height, int list,
                         int ref_idx, int mvp_flag, MOTION_VECTOR* predictor);
hevrix_residual_fn* residual_decoder();  // the one for this processor

// The prediction-info grid. The block is a transform unit, or the coding unit when it has none.
void store_pred_info(HEVRIX_CONTEXT* context, int x, int y, int log2_size, bool cbf, int intra_mode);
void store_cu_qp(HEVRIX_CONTEXT* context);  // corrects QpY where the coding unit's blocks are stored already
void store_collocated_info(HEVRIX_CONTEXT* context);

// --- Statistics, in stats_mode

// In bits of slice data; only differences count.
int64_t bit_position(const HEVRIX_CONTEXT* context);
void collect_cu_statistics(const HEVRIX_CONTEXT* context, int64_t bits);
void collect_pu_statistics(const HEVRIX_CONTEXT* context, const PU_MOTION& motion, int x, int y, int width,
                           int height, int64_t bits);
void collect_residual_statistics(const HEVRIX_CONTEXT* context, int64_t bits);
