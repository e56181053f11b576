// Installers of the vector forms of inter prediction, by bit depth. The processor has AVX2.
#pragma once

#include "codec/hevc/dsp/dsp.h"

void hevrix_dsp_inter8_init_avx2(HEVRIX_DSP_MAIN* table);
void hevrix_dsp_inter10_init_avx2(HEVRIX_DSP_MAIN* table);
