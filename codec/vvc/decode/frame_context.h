// A picture while it is decoded: what all the threads that work on it share. The caller's thread fills in the
// headers and slices before any of them starts; they stay as they are from then on.
#pragma once

#include <cstdint>
#include <vector>

#include "codec/common/memory.h"
#include "codec/vvc/ctu/edges.h"
#include "codec/vvc/decode/picture.h"
#include "codec/vvc/dsp/sao.h"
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

struct vvrix_alf_ctb_params {
    bool alf_ctb_flag[3];
    uint8_t alf_ctb_filt_set_idx_y;  // first the fixed sets, then the slice's luma APS
    uint8_t alf_ctb_filter_alt_idx[2], alf_ctb_cc_idc[2];
};

// A run is one row of CTUs in one tile.
struct vvrix_ctu {
    static constexpr int kNone = -1;

    // Known before decoding begins.
    const vvrix_slice* slice;  // null where the packet had none
    int tile;
    int next_run;  // the address of the first CTU of the run that follows in the stream, or kNone
    uint16_t column, row;
    uint16_t end_column;  // of its run
    // The neighbours in the picture, those of them in the same tile (and so in the same slice), and those
    // across whose border the loop filters work.
    uint8_t avail_pic, avail_tile, lf_avail;

    // Written as the CTU is decoded.
    vvrix_sao_params sao[3];
    vvrix_alf_ctb_params alf;
    vvrix_ctu_edges edges;
};

struct vvrix_frame_context {
    // Makes the CTU records for the slices. False when memory is short.
    bool lay_out_ctus();
    // Lets go of all that the picture needed; the memory stays for the next.
    void clear();

    vvrix_ctu& ctu_at(int column, int row) const { return ctus[row * geometry.pic_width_in_ctbs + column]; }

    POOL_REF<vvrix_sps> sps;
    POOL_REF<vvrix_pps> pps;
    vvrix_picture_header ph = {};
    vvrix_geometry geometry = {};
    vvrix_picture_ref picture;  // null when the packet has none to decode
    std::vector<vvrix_slice> slices;
    QX_ARRAY<uint8_t> rbsp;  // the payloads of the packet's NAL units
    // Where the last slice's second and further substreams begin in its data, as its header claims.
    std::vector<int64_t> entry_points;

    QX_ARRAY<vvrix_ctu> ctus;  // in raster order
    QX_ARRAY<vvrix_luma_edge> luma_edges;
    QX_ARRAY<vvrix_chroma_edge> chroma_edges;
};
