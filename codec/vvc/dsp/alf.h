// The kernels of the adaptive loop filter (H.266 8.8.5). They read from a vvrix_filter_block, 3 samples
// around the area (chroma: 2) but not across a virtual boundary, and write into the picture.
#pragma once

#include <cstdint>

#include "codec/vvc/dsp/cpu.h"
#include "codec/vvc/dsp/filter_block.h"

enum { VVRIX_ALF_CLASSES = 25, VVRIX_ALF_TRANSPOSES = 4, VVRIX_ALF_FIXED_SETS = 16 };
enum { VVRIX_ALF_LUMA_TAPS = 12, VVRIX_ALF_CHROMA_TAPS = 6, VVRIX_ALF_CC_TAPS = 7 };
enum { VVRIX_ALF_NO_CLIP = 255 };  // no two samples differ by more

// A tap weighs the samples at (dx, -dy) and (-dx, dy).
struct vvrix_alf_tap {
    int dx, dy;
};
constexpr vvrix_alf_tap vvrix_alf_luma_taps[VVRIX_ALF_LUMA_TAPS] = {
    {0, 3}, {-1, 2}, {0, 2}, {1, 2}, {-2, 1}, {-1, 1}, {0, 1}, {1, 1}, {2, 1}, {-3, 0}, {-2, 0}, {-1, 0}};
constexpr vvrix_alf_tap vvrix_alf_chroma_taps[VVRIX_ALF_CHROMA_TAPS] = {{0, 2}, {-1, 1}, {0, 1},
                                                                        {1, 1}, {-2, 0}, {-1, 0}};

struct alignas(32) vvrix_alf_filter {
    int8_t coeff[VVRIX_ALF_LUMA_TAPS];
    int16_t centre;  // the weight that makes all add up to 0
    alignas(16) uint8_t clip[VVRIX_ALF_LUMA_TAPS];
};

// What lets a kernel take a cheaper way.
struct vvrix_alf_traits {
    bool is_clipped;
    int narrow_range;  // where no two samples differ by more, 16-bit sums are exact; may be negative
};

struct vvrix_alf_luma_filters {
    vvrix_alf_filter by_class[VVRIX_ALF_CLASSES * VVRIX_ALF_TRANSPOSES];  // at 4 * filtIdx + transposeIdx
    vvrix_alf_traits traits;
};

struct vvrix_alf_chroma_filter {
    vvrix_alf_filter filter;
    vvrix_alf_traits traits;
};

struct vvrix_alf_cc_filter {
    int8_t coeff[VVRIX_ALF_CC_TAPS];  // -64 to 64
};

// These complete filters whose coefficients and clipping values are set.
void vvrix_alf_prepare_luma(vvrix_alf_luma_filters* set, const vvrix_alf_filter* filters,
                            const uint8_t* filter_of_class);
void vvrix_alf_prepare_chroma(vvrix_alf_chroma_filter* chroma);
const vvrix_alf_luma_filters& vvrix_alf_fixed_set(int index);

// In samples of the plane that is written. For luma the width is a multiple of 8 and the height one of 4. A
// kernel may round the width up to a multiple of 16.
struct vvrix_alf_area {
    const uint8_t* src;
    uint8_t* dst;
    int dst_stride, width, height;
    bool has_boundary_above, has_boundary_below;  // a virtual one; never both
};

// An index into by_class for each 4x4 block.
using vvrix_alf_classes = uint8_t[32][32];

using vvrix_alf_classify_fn = void(const vvrix_alf_area& area, vvrix_alf_classes& classes);
using vvrix_alf_luma_fn = void(const vvrix_alf_area& area, const vvrix_alf_classes& classes,
                               const vvrix_alf_luma_filters& set);
using vvrix_alf_chroma_fn = void(const vvrix_alf_area& area, const vvrix_alf_chroma_filter& chroma);
// Src is luma. Adds to what dst holds.
using vvrix_alf_cc_fn = void(const vvrix_alf_area& area, const vvrix_alf_cc_filter& filter);
vvrix_alf_classify_fn vvrix_alf_classify_c, vvrix_alf_classify_avx2;
vvrix_alf_luma_fn vvrix_alf_filter_luma_c, vvrix_alf_filter_luma_avx2;
vvrix_alf_chroma_fn vvrix_alf_filter_chroma_c, vvrix_alf_filter_chroma_avx2;
vvrix_alf_cc_fn vvrix_alf_cc_filter_c, vvrix_alf_cc_filter_avx2;

struct vvrix_dsp_alf {
    vvrix_alf_classify_fn* classify;
    vvrix_alf_luma_fn* filter_luma;
    vvrix_alf_chroma_fn* filter_chroma;
    vvrix_alf_cc_fn* cc_filter;
};

void vvrix_dsp_alf_init(vvrix_dsp_alf* table, const vvrix_cpu_info* cpu);

// Of the classification (H.266 8.8.5.3).
constexpr uint8_t vvrix_alf_var_tab[16] = {0, 1, 2, 2, 2, 2, 2, 3, 3, 3, 3, 3, 3, 3, 3, 4};

// How many lines up and down the taps of line y may reach, at most the given number.
static inline int vvrix_alf_reach(const vvrix_alf_area& area, int y, int most) {
    const int reach = area.has_boundary_above ? y : area.has_boundary_below ? area.height - 1 - y : most;
    return reach < most ? reach : most;
}
