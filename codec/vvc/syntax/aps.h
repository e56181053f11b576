// Adaptation parameter sets (H.266 7.3.2.6), in the form in which the filters use them. Like the other
// parameter sets they never change once they are installed.
#pragma once

#include <cstdint>

#include "codec/common/pool.h"
#include "codec/vvc/dsp/alf.h"

class vvrix_syntax_reader;

enum { VVRIX_APS_ALF = 0, VVRIX_APS_LMCS = 1 };  // aps_params_type
enum { VVRIX_MAX_ALF_APS = 8, VVRIX_MAX_LMCS_APS = 4 };

struct vvrix_alf_aps : POOLED<vvrix_alf_aps> {
    bool alf_luma_filter_signal_flag;
    int alf_chroma_num_alt_filters;   // 0 without chroma filters
    int alf_cc_filters_signalled[2];  // Cb, Cr; likewise
    vvrix_alf_luma_filters luma;
    vvrix_alf_chroma_filter chroma[8];
    vvrix_alf_cc_filter cc[2][4];
};

// Luma mapping with chroma scaling (H.266 8.7.5 and 8.8.2), as tables over the 8-bit luma values.
struct vvrix_lmcs_model : POOLED<vvrix_lmcs_model> {
    bool is_valid;  // its codewords are in the range for 8 bits; no slice gets one that is not
    uint8_t forward[256], inverse[256];
    uint16_t chroma_scale[256];  // varScale (2048 is 1) by the average of the mapped luma neighbours
};

// These read what follows aps_chroma_present_flag into a zeroed record and return result bits.
int vvrix_decode_alf_aps(vvrix_alf_aps* aps, bool chroma_present, vvrix_syntax_reader* reader);
int vvrix_decode_lmcs_aps(vvrix_lmcs_model* model, bool chroma_present, vvrix_syntax_reader* reader);
