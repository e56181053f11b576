// Inter prediction, portable: the fractional sample interpolation and the weighted sample prediction of H.265
// (8.5.3.3.3 and 8.5.3.3.4). These kernels define the samples that the vector kernels must give.
#include "codec/hevc/dsp/dsp.h"

void hevrix_dsp_inter_init(HEVRIX_DSP_MAIN*, int) {}
