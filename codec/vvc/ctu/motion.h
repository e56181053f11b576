// Motion vectors, in 1/16 luma sample, and their arithmetic (H.266 8.5.2.14).
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>

struct vvrix_mv {
    int32_t x, y;

    bool operator==(const vvrix_mv&) const = default;
    vvrix_mv operator+(vvrix_mv other) const { return {x + other.x, y + other.y}; }
    vvrix_mv operator-(vvrix_mv other) const { return {x - other.x, y - other.y}; }
    vvrix_mv operator-() const { return {-x, -y}; }
    vvrix_mv operator*(int factor) const { return {x * factor, y * factor}; }
};

// Halves go towards zero.
inline vvrix_mv vvrix_round_mv_shift(vvrix_mv mv, int shift) {
    if (shift == 0) return mv;
    const int half = 1 << (shift - 1);
    return {(mv.x + half - (mv.x >= 0)) >> shift, (mv.y + half - (mv.y >= 0)) >> shift};
}

// To a multiple of 1 << shift.
inline vvrix_mv vvrix_round_mv(vvrix_mv mv, int shift) {
    return vvrix_round_mv_shift(mv, shift) * (1 << shift);
}

// Stored vectors have 18 bits.
inline vvrix_mv vvrix_clip_mv(vvrix_mv mv) {
    constexpr int kLimit = 1 << 17;
    return {std::clamp(mv.x, -kLimit, kLimit - 1), std::clamp(mv.y, -kLimit, kLimit - 1)};
}
inline vvrix_mv vvrix_wrap_mv(vvrix_mv mv) { return {mv.x << 14 >> 14, mv.y << 14 >> 14}; }

// From the POC distance `from`, which is not 0, to the distance `to` (H.266 8.5.2.12).
inline vvrix_mv vvrix_scale_mv(vvrix_mv mv, int from, int to) {
    const int td = std::clamp(from, -128, 127), tb = std::clamp(to, -128, 127);
    const int factor = std::clamp((tb * ((16384 + std::abs(td) / 2) / td) + 32) >> 6, -4096, 4095);
    return vvrix_clip_mv(vvrix_round_mv_shift(mv * factor, 8));
}

// A list that is not used has the vector 0. IBC keeps its block vector in list 0.
struct vvrix_motion {
    vvrix_mv mv[2] = {};
    int8_t ref_idx[2] = {-1, -1};
    int8_t weight_offset = 0;  // of list 1 from equal weights, in eighths
    bool half_sample_filter = false;

    bool uses(int list) const { return ref_idx[list] >= 0; }
    bool is_bi() const { return uses(0) && uses(1); }
    bool is_empty() const { return !uses(0) && !uses(1); }
    bool moves_like(const vvrix_motion& other) const {
        return __builtin_memcmp(this, &other, sizeof mv + sizeof ref_idx) == 0;
    }
    void take_list(int list, const vvrix_motion& other) {
        mv[list] = other.mv[list];
        ref_idx[list] = other.ref_idx[list];
    }
};

// At the top-left, top-right and bottom-left corner of a block; four parameters need only the first two.
struct vvrix_control_points {
    vvrix_mv at[3];
};

// The motion of one list across an affine block, with 7 more bits of precision (H.266 8.5.5.9).
struct vvrix_affine_model {
    vvrix_affine_model(const vvrix_control_points& points, bool six_parameters, int log2_width,
                       int log2_height)
        : origin(points.at[0] * 128), per_column((points.at[1] - points.at[0]) * (128 >> log2_width)) {
        per_row = six_parameters ? (points.at[2] - points.at[0]) * (128 >> log2_height)
                                 : vvrix_mv{-per_column.y, per_column.x};
    }

    vvrix_mv at(int x, int y) const {
        return vvrix_clip_mv(vvrix_round_mv_shift(origin + per_column * x + per_row * y, 7));
    }

    vvrix_mv origin, per_column, per_row;
};
