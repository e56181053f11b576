// A picture while it is decoded: what all the threads that work on it share. The caller's thread fills in the
// headers and slices before any of them starts; they stay as they are from then on.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/common/memory.h"
#include "codec/vvc/decode/picture.h"
#include "codec/vvc/edges.h"
#include "codec/vvc/syntax/slice_header.h"

// The neighbours of a CTU, as bits.
enum {
    VVRIX_CTU_LEFT = 1,
    VVRIX_CTU_ABOVE = 2,
    VVRIX_CTU_ABOVE_LEFT = 4,
    VVRIX_CTU_ABOVE_RIGHT = 8,
    VVRIX_CTU_RIGHT = 16,
    VVRIX_CTU_BELOW = 32,
    VVRIX_CTU_BELOW_LEFT = 64,
    VVRIX_CTU_BELOW_RIGHT = 128,
};

enum { VVRIX_SAO_OFF = 0, VVRIX_SAO_BAND = 1, VVRIX_SAO_EDGE = 2 };

// Of one component of a CTU.
struct vvrix_sao_params {
    uint8_t sao_type_idx, sao_band_position, sao_eo_class;
    int8_t sao_offset_val[4];
};

struct vvrix_alf_ctb_params {
    bool alf_ctb_flag[3];
    uint8_t alf_ctb_filt_set_idx_y;  // 0 to 15 a fixed set, from 16 on the slice's luma APS
    uint8_t alf_ctb_filter_alt_idx[2], alf_ctb_cc_idc[2];
};

struct vvrix_ctu {
    // Known before decoding begins.
    const vvrix_slice* slice;  // null where the packet had none
    uint16_t column, row;
    // Of left, above, above-left and above-right, those that prediction may use (H.266 6.4.4): in the same
    // tile, and never above-right with entropy coding sync. Without the left one the CTU begins a row of its
    // tile.
    uint8_t available;
    uint8_t lf_avail;  // of all eight, those across whose border the loop filters work

    // Written as the CTU is decoded.
    vvrix_sao_params sao[3];
    vvrix_alf_ctb_params alf;
    vvrix_ctu_edges edges;
};

struct vvrix_frame_context {
    vvrix_ctu& ctu_at(int column, int row) const { return ctus[row * geometry.pic_width_in_ctbs + column]; }

    POOL_REF<vvrix_sps> sps;
    POOL_REF<vvrix_pps> pps;
    vvrix_picture_header ph;
    vvrix_geometry geometry;
    vvrix_picture_ref picture;
    std::vector<vvrix_slice> slices;
    QX_ARRAY<vvrix_ctu> ctus;  // in raster order
};
