// The decoder with a choice of kernels, for the command and the tests.
#pragma once

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/vvrixdec.h"

// As vvrixdec_create, which passes what the processor can do.
vvrixdec_handle* vvrix_create_for_cpu(vvrixdec_param* param, const vvrix_cpu_info& cpu);
