// What decoding a coding tree unit works on: the decoding context, and the records per block and per CTU that
// prediction, the loop filters and later pictures read.
#pragma once

#include "codec/common/memory.h"
#include "codec/hevc/cabac.h"
#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/parameter_sets.h"
#include "codec/hevc/picture.h"
#include "codec/hevc/slice_header.h"

struct FRAME_CONTEXT;

struct alignas(4) MOTION_VECTOR {
    int16_t x, y;  // quarter luma samples
    bool operator==(const MOTION_VECTOR&) const = default;
};

struct PU_MOTION {
    MOTION_VECTOR mv[2];  // by reference list; zero for a list that is not used
    int8_t ref_idx[2];    // -1: the list is not used

    bool operator==(const PU_MOTION&) const = default;
};

// One 4x4 luma unit of the prediction-info grid. A block writes only the units that others look at: its right
// column, its bottom row, and the first unit of every 16x16 cell (its own first one included).
struct alignas(16) PRED_INFO_UNIT {
    uint32_t info;               // PRED_INFO_... below
    int8_t qp_y;                 // negative values occur at 10 bits
    MOTION_VECTOR mv_l0, mv_l1;  // of the lists that info names, otherwise undefined
};

// The bits of PRED_INFO_UNIT::info. First the block that holds the unit: its extents are 8 << class, halved
// by the flags, so that 4x4 to 64x64 are covered.
constexpr uint32_t PRED_INFO_HALF_HEIGHT = 1u << 0;
constexpr uint32_t PRED_INFO_HALF_WIDTH = 1u << 1;
constexpr int PRED_INFO_CLASS_SHIFT = 2;         // 2 bits
constexpr uint32_t PRED_INFO_PIECE = 1u << 4;    // the transform unit is twice as large as the longer side
constexpr int PRED_INFO_CT_DEPTH_SHIFT = 5;      // 2 bits
constexpr uint32_t PRED_INFO_PRED_L0 = 1u << 7;  // neither list: intra
constexpr uint32_t PRED_INFO_PRED_L1 = 1u << 8;
constexpr uint32_t PRED_INFO_INTER = PRED_INFO_PRED_L0 | PRED_INFO_PRED_L1;
constexpr uint32_t PRED_INFO_SKIP = 1u << 9;
constexpr uint32_t PRED_INFO_NO_FILTER = 1u << 10;  // the loop filters leave the samples alone
constexpr int PRED_INFO_INTRA_MODE_SHIFT = 17;      // 6 bits, 1 (DC) for inter and PCM coding units
constexpr uint32_t PRED_INFO_CBF = 1u << 23;        // the luma transform block has coefficients
constexpr int PRED_INFO_REF_IDX_L0_SHIFT = 24;      // 4 bits each, 15 where the list is not used
constexpr int PRED_INFO_REF_IDX_L1_SHIFT = 28;

// Of a list that is used.
inline int pred_info_ref_idx(uint32_t info, int list) {
    return static_cast<int>(info >> (list ? PRED_INFO_REF_IDX_L1_SHIFT : PRED_INFO_REF_IDX_L0_SHIFT) & 15);
}
inline int pred_info_height(uint32_t info) { return 8 << ((info >> 2) & 3) >> (info & 1); }
inline int pred_info_width(uint32_t info) { return 8 << ((info >> 2) & 3) >> ((info >> 1) & 1); }

// Neighbouring CTUs, in the availability words of a CTU.
enum : int {
    CTU_LEFT = 1,
    CTU_RIGHT = 2,
    CTU_ABOVE = 4,
    CTU_ABOVE_LEFT = 8,
    CTU_ABOVE_RIGHT = 16,
    CTU_BELOW = 32,
    CTU_BELOW_LEFT = 64,
    CTU_BELOW_RIGHT = 128,
};

struct CTU_NEIGHBOUR {
    int8_t x, y;
    uint8_t flag;      // of the neighbour as seen from the CTU
    uint8_t opposite;  // and of the CTU as seen from the neighbour
};
inline constexpr CTU_NEIGHBOUR kCtuNeighbours[8] = {
    {-1, 0, CTU_LEFT, CTU_RIGHT},
    {0, -1, CTU_ABOVE, CTU_BELOW},
    {-1, -1, CTU_ABOVE_LEFT, CTU_BELOW_RIGHT},
    {1, -1, CTU_ABOVE_RIGHT, CTU_BELOW_LEFT},
    {1, 0, CTU_RIGHT, CTU_LEFT},
    {0, 1, CTU_BELOW, CTU_ABOVE},
    {-1, 1, CTU_BELOW_LEFT, CTU_ABOVE_RIGHT},
    {1, 1, CTU_BELOW_RIGHT, CTU_ABOVE_LEFT},
};

// Deblocking parameters of a CTU, from its slice.
struct DEBLOCK_PARAM {
    int32_t beta_offset, tc_offset;  // the coded values times 2
    int32_t deblocking_enabled;
    int32_t filter_avail;  // neighbours, decoded earlier, whose samples the loop filters may use
    int32_t slice_id;      // SliceAddrRs + 1; 0: not decoded
};

// A tile's extent in CTBs.
struct TILE {
    int x0, y0, x1, y1;
};

// Sample adaptive offset of a CTU, by colour component; zeroed at the start of every picture.
struct SAO_PARAM {
    uint8_t sao_type[3];           // SAO_NONE and its kin
    uint8_t sao_band_position[3];  // of band offsets
    uint8_t sao_eo_class[3];       // of edge offsets
    int16_t sao_offset_val[3][5];  // entry 0 is 0
};

// QpC of 4:2:0 pictures by qPi (H.265 table 8-10).
inline int chroma_qp(int index) {
    constexpr int8_t table[14] = {29, 30, 31, 32, 33, 33, 34, 34, 35, 35, 36, 36, 37, 37};
    return index < 30 ? index : index < 44 ? table[index - 30] : index - 6;
}

// The memory behind a context's line buffers. Copying a context leaves the copy its own memory.
class CTX_INFO_BUFFER : public QX_ARRAY<uint8_t> {
public:
    CTX_INFO_BUFFER() = default;
    CTX_INFO_BUFFER(const CTX_INFO_BUFFER&) : QX_ARRAY() {}
    CTX_INFO_BUFFER& operator=(const CTX_INFO_BUFFER&) { return *this; }
};

// IntraPredModeY and IntraPredModeC; those above DC are directions.
enum { INTRA_PLANAR = 0, INTRA_DC = 1, INTRA_HORIZONTAL = 10, INTRA_VERTICAL = 26, INTRA_LAST_MODE = 34 };

// Which reference samples of an intra block are decoded already, in HEVRIX_CONTEXT::intra_avail.
enum : int {
    INTRA_BELOW_LEFT = 1,
    INTRA_LEFT = 2,
    INTRA_ABOVE_LEFT = 4,
    INTRA_ABOVE = 8,
    INTRA_ABOVE_RIGHT = 16,
};

enum { PART_2Nx2N, PART_2NxN, PART_Nx2N, PART_NxN, PART_2NxnU, PART_2NxnD, PART_nLx2N, PART_nRx2N };

constexpr int HEVRIX_NUM_CABAC_CONTEXTS = 185;

// A prediction unit whose samples are still to be predicted.
struct WAITING_UNIT {
    PU_MOTION motion;
    DPB_PICTURE* pictures[2];  // by list; null when it is not used
    int x, y, width, height;
};

struct HEVRIX_CONTEXT;

enum SCAN_ORDER { SCAN_DIAGONAL, SCAN_HORIZONTAL, SCAN_VERTICAL };  // scanIdx, H.265 7.4.9.11

// Parses a transform block and adds its residual to the prediction. Positions are in luma samples, log2_size
// in those of the component. scan_idx is a SCAN_ORDER. 0, or 1 after logging why.
using hevrix_residual_fn = int(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size, int component,
                               int scan_idx);

// Decodes the slices of one picture, or a CTU row of it in wavefront decoding. A row context is a copy of the
// prepared context that ctx_info_buffer_init has given line buffers of its own.
struct alignas(64) HEVRIX_CONTEXT : PICTURE_GEOMETRY {
    const HEVRIX_LOG_CONTEXT* log;
    const SPS* sps;
    const PPS* pps;
    const SLICE_HEADER* slice;  // of the current slice segment
    DPB_PICTURE* cur_pic;
    bool stats_mode;  // gathers statistics and reconstructs nothing

    HEVRIX_DSP_MAIN dsp_main;
    HEVRIX_DSP_INTRA dsp_intra;
    HEVRIX_DSP_DEBLOCK dsp_deblock;
    HEVRIX_DSP_SAO dsp_sao;
    hevrix_residual_fn* decode_residual_coding;
    int (*ref_progress_wait)(DPB_PICTURE* picture, int column, int line, int kind);

    CABAC_ENGINE cabac;
    CABAC_CONTEXT ctx_state[HEVRIX_NUM_CABAC_CONTEXTS];
    CABAC_CONTEXT wpp_ctx_storage[HEVRIX_NUM_CABAC_CONTEXTS];  // as after the second CTU of a row
    const CABAC_CONTEXT* wpp_ctx_source;                       // the storage that the next row starts with

    // Per picture, owned by the frame context.
    PRED_INFO_UNIT* pred_info_grid;  // grid_stride units per row
    SAO_PARAM* sao_params;
    DEBLOCK_PARAM* deblock_params;
    int final_rows;  // luma rows that other pictures may read

    // The current CTU.
    int ctb_x, ctb_y, ctb_addr_rs;
    TILE tile;
    int ctu_avail_flags;  // neighbours that prediction may use: decoded, in the same slice and tile

    // The current coding unit.
    int cu_x, cu_y;
    int log2_cb_size;
    int ct_depth;
    int part_mode;
    bool cu_is_intra;
    bool cu_skip_flag;
    bool pcm_flag;
    bool intra_split_flag;
    bool cu_transquant_bypass_flag;
    bool deblock_bypass;
    bool merge_flag;  // of the last prediction unit
    uint8_t intra_luma_modes[4];
    uint8_t intra_chroma_mode;
    int pu_split_x, pu_split_y;  // the partition boundary, or the unit's end where there is none
    PU_MOTION pu_motion[4];      // by quadrant
    // The 4x4 units left of the coding unit's first one and above it; null when they are not available.
    const PRED_INFO_UNIT *left_grid, *above_grid;

    WAITING_UNIT waiting_units[8];  // in decoding order; see motion_comp
    int num_waiting_units;

    // The current transform block, for intra prediction.
    uint8_t cur_intra_luma_mode, cur_intra_chroma_mode;
    int intra_avail;  // INTRA_...

    // Quantisation.
    int Log2MinCuQpDeltaSize;
    bool is_cu_qp_delta_coded;
    int qp_y;
    int qp_y_prime, qp_cb_prime, qp_cr_prime;

    // Lines of samples for the loop filters, in ctx_info_buffer; untyped: one or two bytes per sample.
    // Element -1 of every line can be written.
    CTX_INFO_BUFFER ctx_info_buffer;
    void* deblock_line[2][3];  // by parity of the CTU row and colour component; picture width
    void* deblock_scratch[3];  // CtbSizeY + 16 samples
    void* sao_line_a[3];       // picture width + 8
    void* sao_line_b[3];
    void* sao_col_a[3];  // 76 samples
    void* sao_col_b[3];
    void* sao_split_line;  // 80 samples

    alignas(64) int16_t coefficients[32 * 32];  // of a transform block, without gaps; else zero
    alignas(64) int16_t transform_scratch[32 * 32];
    alignas(64) int16_t intermediate[144 * 64];     // predictions in progress, 64 per row
    alignas(64) uint8_t reference_block[2][10368];  // per list; 72 samples per row
};

// Lays out the line buffers for the context's geometry, and lets the context continue with its own WPP
// storage. 0, or 1 after logging that memory is short.
int ctx_info_buffer_init(HEVRIX_CONTEXT* context);

// Prepares the context for the frame's picture. 0, or 1 after logging why.
int hevrix_local_context_init(FRAME_CONTEXT* frame, HEVRIX_CONTEXT* context);
