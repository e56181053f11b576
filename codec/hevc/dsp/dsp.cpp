/*
 * Fills one kernel table in two parts, inverse transforms and inter prediction.
 */
#include "codec/hevc/dsp/dsp.h"

void hevrix_dsp_main_init(HEVRIX_DSP_MAIN* table, int bit_depth) {
    hevrix_dsp_transform_init(table, bit_depth);
    hevrix_dsp_inter_init(table, bit_depth);
}
