// The filters of ALF in the form that its kernels take, and the fixed ones of the standard.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "codec/vvc/dsp/alf.h"

namespace {

// clang-format off
// AlfFixFiltCoeff and AlfClassToFiltMap (H.266 7.4.3.18).
constexpr int8_t kFixedCoefficients[64][VVRIX_ALF_LUMA_TAPS] = {
    {  0,   0,   2,  -3,   1,  -4,   1,   7,  -1,   1,  -1,   5},
    {  0,   0,   0,   0,   0,  -1,   0,   1,   0,   0,  -1,   2},
    {  0,   0,   0,   0,   0,   0,   0,   1,   0,   0,   0,   0},
    {  0,   0,   0,   0,   0,   0,   0,   0,   0,   0,  -1,   1},
    {  2,   2,  -7,  -3,   0,  -5,  13,  22,  12,  -3,  -3,  17},
    { -1,   0,   6,  -8,   1,  -5,   1,  23,   0,   2,  -5,  10},
    {  0,   0,  -1,  -1,   0,  -1,   2,   1,   0,   0,  -1,   4},
    {  0,   0,   3, -11,   1,   0,  -1,  35,   5,   2,  -9,   9},
    {  0,   0,   8,  -8,  -2,  -7,   4,   4,   2,   1,  -1,  25},
    {  0,   0,   1,  -1,   0,  -3,   1,   3,  -1,   1,  -1,   3},
    {  0,   0,   3,  -3,   0,  -6,   5,  -1,   2,   1,  -4,  21},
    { -7,   1,   5,   4,  -3,   5,  11,  13,  12,  -8,  11,  12},
    { -5,  -3,   6,  -2,  -3,   8,  14,  15,   2,  -7,  11,  16},
    {  2,  -1,  -6,  -5,  -2,  -2,  20,  14,  -4,   0,  -3,  25},
    {  3,   1,  -8,  -4,   0,  -8,  22,   5,  -3,   2, -10,  29},
    {  2,   1,  -7,  -1,   2, -11,  23,  -5,   0,   2, -10,  29},
    { -6,  -3,   8,   9,  -4,   8,   9,   7,  14,  -2,   8,   9},
    {  2,   1,  -4,  -7,   0,  -8,  17,  22,   1,  -1,  -4,  23},
    {  3,   0,  -5,  -7,   0,  -7,  15,  18,  -5,   0,  -5,  27},
    {  2,   0,   0,  -7,   1, -10,  13,  13,  -4,   2,  -7,  24},
    {  3,   3, -13,   4,  -2,  -5,   9,  21,  25,  -2,  -3,  12},
    { -5,  -2,   7,  -3,  -7,   9,   8,   9,  16,  -2,  15,  12},
    {  0,  -1,   0,  -7,  -5,   4,  11,  11,   8,  -6,  12,  21},
    {  3,  -2,  -3,  -8,  -4,  -1,  16,  15,  -2,  -3,   3,  26},
    {  2,   1,  -5,  -4,  -1,  -8,  16,   4,  -2,   1,  -7,  33},
    {  2,   1,  -4,  -2,   1, -10,  17,  -2,   0,   2, -11,  33},
    {  1,  -2,   7, -15, -16,  10,   8,   8,  20,  11,  14,  11},
    {  2,   2,   3, -13, -13,   4,   8,  12,   2,  -3,  16,  24},
    {  1,   4,   0,  -7,  -8,  -4,   9,   9,  -2,  -2,   8,  29},
    {  1,   1,   2,  -4,  -1,  -6,   6,   3,  -1,  -1,  -3,  30},
    { -7,   3,   2,  10,  -2,   3,   7,  11,  19,  -7,   8,  10},
    {  0,  -2,  -5,  -3,  -2,   4,  20,  15,  -1,  -3,  -1,  22},
    {  3,  -1,  -8,  -4,  -1,  -4,  22,   8,  -4,   2,  -8,  28},
    {  0,   3, -14,   3,   0,   1,  19,  17,   8,  -3,  -7,  20},
    {  0,   2,  -1,  -8,   3,  -6,   5,  21,   1,   1,  -9,  13},
    { -4,  -2,   8,  20,  -2,   2,   3,   5,  21,   4,   6,   1},
    {  2,  -2,  -3,  -9,  -4,   2,  14,  16,   3,  -6,   8,  24},
    {  2,   1,   5, -16,  -7,   2,   3,  11,  15,  -3,  11,  22},
    {  1,   2,   3, -11,  -2,  -5,   4,   8,   9,  -3,  -2,  26},
    {  0,  -1,  10,  -9,  -1,  -8,   2,   3,   4,   0,   0,  29},
    {  1,   2,   0,  -5,   1,  -9,   9,   3,   0,   1,  -7,  20},
    { -2,   8,  -6,  -4,   3,  -9,  -8,  45,  14,   2, -13,   7},
    {  1,  -1,  16, -19,  -8,  -4,  -3,   2,  19,   0,   4,  30},
    {  1,   1,  -3,   0,   2, -11,  15,  -5,   1,   2,  -9,  24},
    {  0,   1,  -2,   0,   1,  -4,   4,   0,   0,   1,  -4,   7},
    {  0,   1,   2,  -5,   1,  -6,   4,  10,  -2,   1,  -4,  10},
    {  3,   0,  -3,  -6,  -2,  -6,  14,   8,  -1,  -1,  -3,  31},
    {  0,   1,   0,  -2,   1,  -6,   5,   1,   0,   1,  -5,  13},
    {  3,   1,   9, -19, -21,   9,   7,   6,  13,   5,  15,  21},
    {  2,   4,   3, -12, -13,   1,   7,   8,   3,   0,  12,  26},
    {  3,   1,  -8,  -2,   0,  -6,  18,   2,  -2,   3, -10,  23},
    {  1,   1,  -4,  -1,   1,  -5,   8,   1,  -1,   2,  -5,  10},
    {  0,   1,  -1,   0,   0,  -2,   2,   0,   0,   1,  -2,   3},
    {  1,   1,  -2,  -7,   1,  -7,  14,  18,   0,   0,  -7,  21},
    {  0,   1,   0,  -2,   0,  -7,   8,   1,  -2,   0,  -3,  24},
    {  0,   1,   1,  -2,   2, -10,  10,   0,  -2,   1,  -7,  23},
    {  0,   2,   2, -11,   2,  -4,  -3,  39,   7,   1, -10,   9},
    {  1,   0,  13, -16,  -5,  -6,  -1,   8,   6,   0,   6,  29},
    {  1,   3,   1,  -6,  -4,  -7,   9,   6,  -3,  -2,   3,  33},
    {  4,   0, -17,  -1,  -1,   5,  26,   8,  -2,   3, -15,  30},
    {  0,   1,  -2,   0,   2,  -8,  12,  -6,   1,   1,  -6,  16},
    {  0,   0,   0,  -1,   1,  -4,   4,   0,   0,   0,  -3,  11},
    {  0,   1,   2,  -8,   2,  -6,   5,  15,   0,   2,  -7,   9},
    {  1,  -1,  12, -15,  -7,  -2,   3,   6,   6,  -1,   7,  30},
};
// Each row is a set, each column a class, and the entry is the row of kFixedCoefficients that
// serves it, so entries must stay within 0 to 63. Classes may share a filter: in set 0, classes 1
// to 3 use row 2.
constexpr uint8_t kFixedFilterOfClass[VVRIX_ALF_FIXED_SETS][VVRIX_ALF_CLASSES] = {
    { 8,  2,  2,  2,  3,  4, 53,  9,  9, 52,  4,  4,  5,  9,  2,  8, 10,  9,  1,  3, 39, 39, 10,  9, 52},
    {11, 12, 13, 14, 15, 30, 11, 17, 18, 19, 16, 20, 20,  4, 53, 21, 22, 23, 14, 25, 26, 26, 27, 28, 10},
    {16, 12, 31, 32, 14, 16, 30, 33, 53, 34, 35, 16, 20,  4,  7, 16, 21, 36, 18, 19, 21, 26, 37, 38, 39},
    {35, 11, 13, 14, 43, 35, 16,  4, 34, 62, 35, 35, 30, 56,  7, 35, 21, 38, 24, 40, 16, 21, 48, 57, 39},
    {11, 31, 32, 43, 44, 16,  4, 17, 34, 45, 30, 20, 20,  7,  5, 21, 22, 46, 40, 47, 26, 48, 63, 58, 10},
    {12, 13, 50, 51, 52, 11, 17, 53, 45,  9, 30,  4, 53, 19,  0, 22, 23, 25, 43, 44, 37, 27, 28, 10, 55},
    {30, 33, 62, 51, 44, 20, 41, 56, 34, 45, 20, 41, 41, 56,  5, 30, 56, 38, 40, 47, 11, 37, 42, 57,  8},
    {35, 11, 23, 32, 14, 35, 20,  4, 17, 18, 21, 20, 20, 20,  4, 16, 21, 36, 46, 25, 41, 26, 48, 49, 58},
    {12, 31, 59, 59,  3, 33, 33, 59, 59, 52,  4, 33, 17, 59, 55, 22, 36, 59, 59, 60, 22, 36, 59, 25, 55},
    {31, 25, 15, 60, 60, 22, 17, 19, 55, 55, 20, 20, 53, 19, 55, 22, 46, 25, 43, 60, 37, 28, 10, 55, 52},
    {12, 31, 32, 50, 51, 11, 33, 53, 19, 45, 16,  4,  4, 53,  5, 22, 36, 18, 25, 43, 26, 27, 27, 28, 10},
    { 5,  2, 44, 52,  3,  4, 53, 45,  9,  3,  4, 56,  5,  0,  2,  5, 10, 47, 52,  3, 63, 39, 10,  9, 52},
    {12, 34, 44, 44,  3, 56, 56, 62, 45,  9, 56, 56,  7,  5,  0, 22, 38, 40, 47, 52, 48, 57, 39, 10,  9},
    {35, 11, 23, 14, 51, 35, 20, 41, 56, 62, 16, 20, 41, 56,  7, 16, 21, 38, 24, 40, 26, 26, 42, 57, 39},
    {33, 34, 51, 51, 52, 41, 41, 34, 62,  0, 41, 41, 56,  7,  5, 56, 38, 38, 40, 44, 37, 42, 57, 39, 10},
    {16, 31, 32, 15, 60, 30,  4, 17, 19, 25, 22, 20,  4, 53, 19, 21, 22, 46, 25, 55, 26, 48, 63, 58, 55},
};
// clang-format on

// By transposeIdx, the coefficient that each tap takes (H.266 8.8.5.2).
constexpr uint8_t kTransposed[VVRIX_ALF_TRANSPOSES][VVRIX_ALF_LUMA_TAPS] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
    {9, 4, 10, 8, 1, 5, 11, 7, 3, 0, 2, 6},
    {0, 3, 2, 1, 8, 7, 6, 5, 4, 9, 10, 11},
    {9, 8, 10, 4, 3, 7, 11, 5, 1, 0, 2, 6},
};

// Where traits have to start, since complete only ever turns is_clipped on and lowers
// narrow_range. 255 is the widest difference between two 8-bit samples.
constexpr vvrix_alf_traits kPlainest = {false, 255};

// Derives the centre weight of one filter and folds the filter's demands into traits. Over several
// calls these come to describe the worst filter, because one traits serves a whole set; the caller
// resets them before the first call.
void complete(vvrix_alf_filter* filter, int taps, vvrix_alf_traits* traits) {
    // Both sums count a coefficient twice, because a tap weighs two samples. Row 4 of the fixed
    // filters gives 136 for positive and 42 for negative, hence a centre of -94 and a narrow_range
    // of 32767 / 136 = 240.
    int positive = 0, negative = 0;
    for (int k = 0; k < taps; ++k) {
        (filter->coeff[k] > 0 ? positive : negative) += 2 * std::abs(filter->coeff[k]);
        // A tap with coefficient 0 adds nothing whatever its clipping value, so it must not cost
        // the set the unclipped way.
        traits->is_clipped |= filter->coeff[k] != 0 && filter->clip[k] != VVRIX_ALF_NO_CLIP;
        // 510 * 64 = 32640 still fits 16 bits, 510 * 65 = 33150 does not, so a magnitude above 64
        // rules out 16-bit sums. The -1 survives each later std::min, and no difference of samples
        // is that low.
        if (2 * 255 * std::abs(filter->coeff[k]) > INT16_MAX)
            traits->narrow_range = -1;  // a single tap may overflow
    }
    // Makes the weighted sum 0 on a flat area. Even twelve coefficients of -128 give only 3072, so
    // the cast loses nothing. The 1 in the division below is for a filter of zeros, which would
    // otherwise divide by 0.
    filter->centre = static_cast<int16_t>(negative - positive);
    // With the centre, the weights of either sign add up to the same.
    traits->narrow_range = std::min(traits->narrow_range, INT16_MAX / std::max({positive, negative, 1}));
}

}  // namespace

// Expands the coded filters into one entry per class and transposition. The entries of
// filter_of_class index filters, without a check. Only coeff and clip have to be set there: the
// centre is worked out in a copy, and filters itself stays as it is.
void vvrix_alf_prepare_luma(vvrix_alf_luma_filters* set, const vvrix_alf_filter* filters,
                            const uint8_t* filter_of_class) {
    set->traits = kPlainest;
    for (int index = 0; index < VVRIX_ALF_CLASSES; ++index) {
        vvrix_alf_filter coded = filters[filter_of_class[index]];
        // Once per class is enough, before the transpositions: they only permute the taps, which
        // changes neither the sums nor the traits. A filter shared by several classes is folded in
        // repeatedly, with no effect after the first time.
        complete(&coded, VVRIX_ALF_LUMA_TAPS, &set->traits);
        for (int transpose = 0; transpose < VVRIX_ALF_TRANSPOSES; ++transpose) {
            // The assignment brings the centre along; the loop then replaces coeff and clip.
            vvrix_alf_filter& filter = set->by_class[VVRIX_ALF_TRANSPOSES * index + transpose] = coded;
            for (int k = 0; k < VVRIX_ALF_LUMA_TAPS; ++k) {
                // Reads from coded rather than from filter, whose earlier taps are already
                // overwritten. With transpose 1, tap 0 at (0, 3) takes coefficient 9, the one
                // coded for (-3, 0). The clipping value has to move with its coefficient.
                filter.coeff[k] = coded.coeff[kTransposed[transpose][k]];
                filter.clip[k] = coded.clip[kTransposed[transpose][k]];
            }
        }
    }
}

// Works in place and uses just the first 6 entries of coeff and clip. As the traits are reset and
// the centre is overwritten, a repeated call gives the same result.
void vvrix_alf_prepare_chroma(vvrix_alf_chroma_filter* chroma) {
    chroma->traits = kPlainest;
    complete(&chroma->filter, VVRIX_ALF_CHROMA_TAPS, &chroma->traits);
}

// The index must be 0 to 15; it is not checked. The reference stays valid until the program ends.
const vvrix_alf_luma_filters& vvrix_alf_fixed_set(int index) {
    // Built by the first call and kept. C++ lets one thread run the initialiser while others that
    // arrive meanwhile wait for it.
    static const auto sets = [] {
        vvrix_alf_filter filters[std::size(kFixedCoefficients)] = {};
        for (size_t i = 0; i < std::size(filters); ++i) {
            std::ranges::copy(kFixedCoefficients[i], filters[i].coeff);
            // The fixed filters do not clip, so is_clipped stays false for all 16 sets. Their
            // largest magnitude is 45, so no single tap forces narrow_range to -1 either.
            std::ranges::fill(filters[i].clip, VVRIX_ALF_NO_CLIP);
        }
        // Starts out uninitialised, which is fine as vvrix_alf_prepare_luma sets the traits and
        // all 100 entries of by_class.
        std::array<vvrix_alf_luma_filters, VVRIX_ALF_FIXED_SETS> prepared;
        for (int i = 0; i < VVRIX_ALF_FIXED_SETS; ++i)
            vvrix_alf_prepare_luma(&prepared[i], filters, kFixedFilterOfClass[i]);
        return prepared;
    }();
    return sets[index];
}
