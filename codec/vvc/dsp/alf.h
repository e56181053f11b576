// The kernels of the adaptive loop filter (H.266 8.8.5).
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"

enum { VVRIX_ALF_CLASSES = 25, VVRIX_ALF_LUMA_TAPS = 12, VVRIX_ALF_CHROMA_TAPS = 6, VVRIX_ALF_CC_TAPS = 7 };

struct vvrix_alf_luma_filters {};
struct vvrix_alf_chroma_filter {};
struct vvrix_alf_cc_filter {};
