// Installers of the vector forms of transforms, intra prediction, deblocking and SAO. Each replaces the table
// entries that it has a faster kernel for; the bit depth is 8 or 10 and the processor has the instructions.
#pragma once

#include "codec/hevc/dsp/dsp.h"

void hevrix_dsp_transform_init_avx2(HEVRIX_DSP_MAIN* table, int bit_depth);
void hevrix_dsp_intra_init_avx2(HEVRIX_DSP_INTRA* table, int bit_depth);
void hevrix_dsp_deblock_init_sse4(HEVRIX_DSP_DEBLOCK* table);
void hevrix_dsp_deblock_init_avx2(HEVRIX_DSP_DEBLOCK* table);
void hevrix_dsp_sao_init_avx2(HEVRIX_DSP_SAO* table, int bit_depth);
