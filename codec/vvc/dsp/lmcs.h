// The kernel of luma mapping (H.266 8.7.5.2 and 8.8.2).
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"

// Replaces each sample s of the block by table[s] and touches nothing else. Width and height are multiples
// of 4.
using vvrix_lmcs_map_fn = void(uint8_t* block, int stride, const uint8_t* table, int width, int height);
vvrix_lmcs_map_fn vvrix_lmcs_map_c, vvrix_lmcs_map_avx2;

struct vvrix_dsp_lmcs {
    vvrix_lmcs_map_fn* map;
};

void vvrix_dsp_lmcs_init(vvrix_dsp_lmcs* table, const vvrix_cpu_info* cpu);
