// What the installers of the kernel tables choose by. Nobody calls a kernel by name: an installer stores the
// portable form of each slot and, with has_avx2, replaces those that have an AVX2 form.
#pragma once

#include "codec/common/cpu.h"

using vvrix_cpu_info = CPU_FEATURES;
