// The kernel of the sample adaptive offset (H.266 8.8.4).
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/dsp/filter_block.h"

enum { VVRIX_SAO_OFF = 0, VVRIX_SAO_BAND = 1, VVRIX_SAO_EDGE = 2 };

// Of one component of a CTU.
struct vvrix_sao_params {
    uint8_t sao_type_idx, sao_band_position, sao_eo_class;
    int8_t sao_offset_val[4];
};

// By sao_eo_class, the step to one of a sample's two neighbours; the other lies opposite.
struct vvrix_sao_direction {
    int dx, dy;
};
constexpr vvrix_sao_direction vvrix_sao_directions[4] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};

// Writes src with its offsets into a vvrix_filter_block; with VVRIX_SAO_OFF it copies. It takes all
// neighbours as available, and the line above src from above. It may round the width up to a multiple of 32.
using vvrix_sao_filter_fn = void(uint8_t* dst, const uint8_t* src, int src_stride, const uint8_t* above,
                                 int width, int height, const vvrix_sao_params& sao);
vvrix_sao_filter_fn vvrix_sao_filter_c, vvrix_sao_filter_avx2;

struct vvrix_dsp_sao {
    vvrix_sao_filter_fn* filter;
};

void vvrix_dsp_sao_init(vvrix_dsp_sao* table, const vvrix_cpu_info* cpu);
