// The kernel of luma mapping (H.266 8.7.5.2 and 8.8.2).
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"

// Writes table[s] for each sample s of src and touches nothing outside the blocks. dst may be src. Width and
// height are multiples of 4.
using vvrix_lmcs_map_fn = void(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                               int height, const uint8_t* table);
vvrix_lmcs_map_fn vvrix_lmcs_map_c, vvrix_lmcs_map_avx2;

struct vvrix_dsp_lmcs {
    vvrix_lmcs_map_fn* map;
};

void vvrix_dsp_lmcs_init(vvrix_dsp_lmcs* table, const vvrix_cpu_info* cpu);
