// The vector forms of transforms, intra prediction, deblocking and SAO. Each installer replaces the table
// entries that it has a faster kernel for; the bit depth is 8 or 10 and the processor has the instructions.
#pragma once

#include "codec/hevc/dsp/dsp.h"

void hevrix_dsp_transform_init_avx2(HEVRIX_DSP_MAIN* table, int bit_depth);
void hevrix_dsp_intra_init_avx2(HEVRIX_DSP_INTRA* table, int bit_depth);
void hevrix_dsp_deblock_init_sse4(HEVRIX_DSP_DEBLOCK* table, int bit_depth);
void hevrix_dsp_deblock_init_avx2(HEVRIX_DSP_DEBLOCK* table, int bit_depth);

// The inner loops of sao_block, see sao.cpp.
struct SAO_KERNELS {
    // from holds the block's unfiltered samples and those around it, `step` bytes apart along the edge class.
    // offsets are by 2 + Sign(s - a) + Sign(s - b).
    void (*edge)(uint8_t* dst, int pitch, const uint8_t* from, int from_pitch, int step,
                 const int8_t* offsets, int width, int height);
    void (*band)(uint8_t* dst, int pitch, const int8_t* offsets, int width, int height);
    // Copies rows in steps of 32 bytes, so up to 31 bytes more than a row has.
    void (*copy)(uint8_t* to, int to_pitch, const uint8_t* from, int from_pitch, int row_bytes, int height);
};
extern const SAO_KERNELS hevrix_sao_8_avx2, hevrix_sao_10_avx2;
