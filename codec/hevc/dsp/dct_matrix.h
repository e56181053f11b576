// The transform matrices of H.265 (clause 8.6.4.2), for building tables at compile time only.
#pragma once

namespace hevrix {

inline constexpr int kDst4[4][4] = {
    {29, 55, 74, 84}, {74, 74, 0, -74}, {84, -29, -74, 55}, {55, -84, 74, -29}};

// Basis function `frequency` of the `size`-point inverse DCT at an output position. All sizes are samples of
// one cosine, whose integer approximations are the first column of the 32-point matrix.
constexpr int dct_coefficient(int size, int frequency, int position) {
    constexpr int cosine[32] = {64, 90, 90, 90, 89, 88, 87, 85, 83, 82, 80, 78, 75, 73, 70, 67,
                                64, 61, 57, 54, 50, 46, 43, 38, 36, 31, 25, 22, 18, 13, 9,  4};
    if (frequency == 0) return 64;
    int angle = (2 * position + 1) * frequency * (32 / size) % 128;
    if (angle > 64) angle = 128 - angle;
    return angle < 32 ? cosine[angle] : -cosine[64 - angle];
}

}  // namespace hevrix
