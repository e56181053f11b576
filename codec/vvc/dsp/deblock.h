// The kernels of the deblocking filter (H.266 8.8.3.6).
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"

// How a segment of 4 luma lines is filtered.
struct alignas(4) vvrix_luma_edge {
    uint8_t tc, beta;
    // maxFilterLengthP and maxFilterLengthQ: 1, 2, 3, 5 or 7. A 1 or 2 never faces a 5 or 7, and length_p is
    // at most 3 on a CTU's top border.
    uint8_t length_p, length_q;
};

// How the 2 lines of Cb (index 0) and of Cr (1) that go with such a segment are filtered. A tc of 0 leaves a
// plane as it is. beta is 0 where a side is less than 8 chroma samples deep, which leaves only the weak
// filter.
struct alignas(4) vvrix_chroma_edge {
    uint8_t tc[2], beta[2];
};
