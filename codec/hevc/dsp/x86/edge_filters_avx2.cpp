/*
 * Fills the table with 8-bit filters, or 10-bit ones for any other depth.
 */
#include "codec/hevc/dsp/x86/edge_filters.h"

void hevrix_dsp_deblock_init_avx2(HEVRIX_DSP_DEBLOCK* table, int bit_depth) {
    bit_depth == 8 ? hevrix::install<8>(table) : hevrix::install<10>(table);
}
