/*
 * Adaptive loop filtering of 8-bit samples, in portable form, plus the choice between it and AVX2
 * versions. Luma takes two passes: the first stores a filter index for each 4x4 block, and the
 * second uses that index to pick the coefficients for each sample, so classification must come
 * first. Luma and chroma share one filter loop and differ in taps and filter lookup. The
 * cross-component filter instead adds a correction derived from luma to what the destination
 * already holds, so it has to follow whatever writes those samples.
 */
#include "codec/vvc/dsp/alf.h"

#include <algorithm>
#include <cstdlib>
#include <span>

#include "codec/vvc/dsp/sample.h"

namespace {

constexpr int kStride = VVRIX_FILTER_STRIDE;

// Sums of absolute second differences, |2 * centre - a - b|, along four directions. A flat area or
// an even ramp adds nothing.
struct gradients {
    int vertical, horizontal, falling, rising;
};

// Over every other sample of the 8x8 window around a 4x4 block, as far as it lies on this side of a boundary.
gradients sum_gradients(const vvrix_alf_area& area, int x0, int y0, int* lines) {
    // Without a boundary the limits never bind, and rows outside the area are read. No such limit
    // exists sideways: columns x0 - 3 to x0 + 6 must be readable.
    const int first = area.has_boundary_above ? 0 : INT32_MIN;
    const int last = area.has_boundary_below ? area.height - 1 : INT32_MAX;
    const int top = std::max(y0 - 2, first), bottom = std::min(y0 + 5, last);
    *lines = bottom - top + 1;
    gradients sum = {};
    for (int y = top; y <= bottom; ++y) {
        const uint8_t* const row = area.src + y * kStride;
        // A row at the limit stands in for its missing neighbour, so nothing across the boundary
        // is read.
        const uint8_t* const up = y > first ? row - kStride : row;
        const uint8_t* const down = y < last ? row + kStride : row;
        // The start shifts by one on odd rows, giving a checkerboard of four samples per row.
        for (int x = x0 - 2 + (y & 1); x < x0 + 6; x += 2) {
            const int centre = 2 * row[x];
            sum.vertical += std::abs(centre - up[x] - down[x]);
            sum.horizontal += std::abs(centre - row[x - 1] - row[x + 1]);
            sum.falling += std::abs(centre - up[x - 1] - down[x + 1]);
            sum.rising += std::abs(centre - up[x + 1] - down[x - 1]);
        }
    }
    return sum;
}

uint8_t classify(const gradients& sum, int lines) {
    // A window cut short by a boundary adds up fewer samples, so its sum gets the larger weight.
    const int activity =
        vvrix_alf_var_tab[std::min((sum.vertical + sum.horizontal) * (lines == 8 ? 64 : 96) >> 12, 15)];
    const auto [straight_low, straight_high] = std::minmax(sum.vertical, sum.horizontal);
    const auto [diagonal_low, diagonal_high] = std::minmax(sum.falling, sum.rising);
    // Compares the ratios high / low by cross-multiplying, which avoids dividing by a zero low.
    // Each sum is at most 32 * 510 = 16320, so the products fit in an int.
    const bool is_diagonal = diagonal_high * straight_low > straight_high * diagonal_low;
    const int high = is_diagonal ? diagonal_high : straight_high;
    const int low = is_diagonal ? diagonal_low : straight_low;
    // Strength is 0, 1 above a ratio of 2, or 2 above 4.5. Directions 1 and 2 are diagonal, 3 and
    // 4 straight. With vertical 100, horizontal 20, falling 40 and rising 30, 40 * 20 is not above
    // 100 * 30, so straight wins; 200 > 180 gives strength 2, direction 4 and transpose 0.
    const int strength = (high > 2 * low) + (2 * high > 9 * low);
    const int direction = strength > 0 && !is_diagonal ? strength + 2 : strength;
    const int transpose = (sum.vertical <= sum.horizontal) + 2 * (sum.falling <= sum.rising);
    return static_cast<uint8_t>(VVRIX_ALF_TRANSPOSES * (5 * direction + activity) + transpose);
}

template <typename FilterAt>
void filter_area(const vvrix_alf_area& area, std::span<const vvrix_alf_tap> taps, FilterAt filter_at) {
    for (int y = 0; y < area.height; ++y) {
        // With no reach the larger shift weakens the filter eightfold: a sum of 640 changes the
        // sample by 1 instead of 5.
        const int reach = vvrix_alf_reach(area, y, taps[0].dy), shift = reach == 0 ? 10 : 7;
        for (int x = 0; x < area.width; ++x) {
            const vvrix_alf_filter& filter = *filter_at(x, y);
            const uint8_t* const centre = area.src + y * kStride + x;
            int sum = 0;
            for (size_t k = 0; k < taps.size(); ++k) {
                // Each coefficient serves two samples mirrored about the centre. Limiting dy by
                // reach shortens both sides alike, even if only one is near a boundary. The clip
                // value must not be negative, as std::clamp needs ordered bounds.
                const int offset = taps[k].dx - std::min(taps[k].dy, reach) * kStride, clip = filter.clip[k];
                sum += filter.coeff[k] * (std::clamp(centre[offset] - *centre, -clip, clip) +
                                          std::clamp(centre[-offset] - *centre, -clip, clip));
            }
            area.dst[y * area.dst_stride + x] =
                vvrix_clip_sample(*centre + ((sum + (1 << (shift - 1))) >> shift));
        }
    }
}

}  // namespace

void vvrix_alf_classify_c(const vvrix_alf_area& area, vvrix_alf_classes& classes) {
    for (int y = 0; y < area.height; y += 4)
        for (int x = 0; x < area.width; x += 4) {
            int lines = 0;
            const gradients sum = sum_gradients(area, x, y, &lines);
            classes[y / 4][x / 4] = classify(sum, lines);
        }
}

void vvrix_alf_filter_luma_c(const vvrix_alf_area& area, const vvrix_alf_classes& classes,
                             const vvrix_alf_luma_filters& set) {
    filter_area(area, vvrix_alf_luma_taps,
                [&](int x, int y) { return &set.by_class[classes[y / 4][x / 4]]; });
}

void vvrix_alf_filter_chroma_c(const vvrix_alf_area& area, const vvrix_alf_chroma_filter& chroma) {
    filter_area(area, vvrix_alf_chroma_taps, [&](int, int) { return &chroma.filter; });
}

void vvrix_alf_cc_filter_c(const vvrix_alf_area& area, const vvrix_alf_cc_filter& filter) {
    for (int y = 0; y < area.height; ++y) {
        const bool is_at_boundary = vvrix_alf_reach(area, y, 1) == 0;
        // With a boundary above, the vertical offsets collapse onto the centre row. Otherwise, at
        // a boundary, only the farthest tap is pulled in, from two lines below to one.
        const int one_line = is_at_boundary && area.has_boundary_above ? 0 : kStride;
        const int two_lines = is_at_boundary ? one_line : 2 * one_line;
        const int offsets[VVRIX_ALF_CC_TAPS] = {-one_line, -1,           1,        one_line - 1,
                                                one_line,  one_line + 1, two_lines};
        for (int x = 0; x < area.width; ++x) {
            // Luma has twice the resolution both ways, so chroma position (3, 2) reads around luma
            // (6, 4).
            const uint8_t* const centre = area.src + 2 * (y * kStride + x);
            int sum = 0;
            for (int k = 0; k < VVRIX_ALF_CC_TAPS; ++k)
                sum += filter.coeff[k] * (centre[offsets[k]] - *centre);
            uint8_t& sample = area.dst[y * area.dst_stride + x];
            // The correction is rounded and limited to -128..127 before being added in place: a
            // sum of 1000 adds 8.
            sample = vvrix_clip_sample(sample + std::clamp((sum + 64) >> 7, INT8_MIN, INT8_MAX));
        }
    }
}

void vvrix_dsp_alf_init(vvrix_dsp_alf* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    *table = {vvrix_alf_classify_c, vvrix_alf_filter_luma_c, vvrix_alf_filter_chroma_c,
              vvrix_alf_cc_filter_c};
#if defined(__x86_64__)
    // The CPU info is read only on x86-64, where it must not be null. AVX2 replaces the whole
    // table, so the two sets are never mixed.
    if (cpu->has_avx2)
        *table = {vvrix_alf_classify_avx2, vvrix_alf_filter_luma_avx2, vvrix_alf_filter_chroma_avx2,
                  vvrix_alf_cc_filter_avx2};
#endif
}
