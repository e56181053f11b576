// The SAO and ALF elements at the start of a CTU (H.266 7.3.11.2 and 7.3.11.3).
#pragma once

#include "codec/vvc/ctu/cabac.h"
#include "codec/vvc/decode/frame_context.h"

// Fills the CTU's SAO and ALF records, with "off" for what its slice doesn't use. The neighbours are null
// where they aren't available. No values can come out that name a filter which the slice lacks.
void vvrix_decode_ctu_filters(vvrix_ctu* ctu, const vvrix_ctu* left, const vvrix_ctu* above,
                              vvrix_cabac_decoder* cabac);
