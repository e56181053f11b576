// What the deblocking filter has to do in one CTU (H.266 8.8.3). The lists are made while the CTU is parsed,
// when the blocks on both sides are at hand, and hold only segments whose boundary strength is not 0.
//
// A segment is 4 luma samples long. The segments of one block edge follow each other, downwards or to the
// right; apart from that there is no order, and none is needed within a direction.
#pragma once

#include <cstdint>

enum vvrix_edge_direction { kVerticalEdges, kHorizontalEdges };

struct vvrix_luma_edge {
    uint8_t x, y;          // of its first sample q0, from the CTU's corner
    uint8_t qp;            // the mean of both sides
    uint8_t strength : 2;  // 1 or 2
    uint8_t length_p : 3;  // maxFilterLengthP: 1, 2, 3, 5 or 7, and at most 3 at the CTU's top
    uint8_t length_q : 3;
};

struct vvrix_chroma_edge {
    uint8_t x, y;         // in chroma samples; the segment is 2 of them long
    uint8_t qp[2];        // QpC of Cb and Cr
    uint8_t strength[2];  // 0 for a component that is not filtered
    bool is_large;        // both sides measure 8 samples or more across the edge: maxFilterLength 3, else 1
};

// The arrays belong to whoever filters. All members are by vvrix_edge_direction.
struct vvrix_ctu_edges {
    static constexpr int luma_capacity(int ctb_size) { return (ctb_size / 4) * (ctb_size / 4); }
    static constexpr int chroma_capacity(int ctb_size) { return (ctb_size / 16) * (ctb_size / 4); }

    vvrix_luma_edge* luma[2];
    vvrix_chroma_edge* chroma[2];
    int luma_count[2], chroma_count[2];
};
