// What parsing makes of a CTU: its coding units with their modes, motion and coefficients. Reconstruction
// needs nothing else of the syntax.
//
// Positions and sizes count luma samples from the CTU's corner, also in a chroma tree.
#pragma once

#include <bit>
#include <cstdint>
#include <span>

#include "codec/vvc/ctu/motion.h"
#include "codec/vvc/syntax/parameter_sets.h"

enum vvrix_tree_type : uint8_t { kSingleTree, kLumaTree, kChromaTree };
enum vvrix_pred_mode : uint8_t { kModeIntra, kModeInter, kModeIbc };
enum vvrix_motion_kind : uint8_t { kTranslational, kAffine, kSubblockTemporal, kGeometric };
enum vvrix_direction : uint8_t { kNoDirection, kHorizontal, kVertical };
enum vvrix_component { kLuma, kCb, kCr };

enum {
    kIntraPlanar = 0,
    kIntraDc = 1,
    kIntraHorizontal = 18,
    kIntraDiagonal = 34,
    kIntraVertical = 50,
    kIntraLastAngular = 66,
    kIntraCclm = 81,
    kIntraCclmLeft = 82,
    kIntraCclmTop = 83,
};

constexpr int kPipelineSize = 64;  // the areas that are decoded one after the other in the largest CTU

inline int vvrix_log2(unsigned value) { return 31 - __builtin_clz(value); }

// A block and how far the samples beside it have been decoded. Decoded areas have no gaps, so two bounds say
// it all, for samples as for modes and motion (H.266 6.4.4).
struct vvrix_area {
    int x, y, width, height;
    int top_end;   // of the row above; at most x when there is none
    int left_end;  // of the column to the left; at most y when there is none
    int picture_right, picture_bottom;

    int right() const { return x + width; }
    int bottom() const { return y + height; }
    bool has_top() const { return top_end > x; }
    bool has_left() const { return left_end > y; }

    // One of the parts of a split, which are decoded row by row.
    vvrix_area part(int offset_x, int offset_y, int part_width, int part_height) const {
        const int part_y = y + offset_y;
        return {.x = x + offset_x,
                .y = part_y,
                .width = part_width,
                .height = part_height,
                .top_end = offset_y ? std::min(right(), picture_right) : top_end,
                .left_end = offset_x ? std::min(part_y + part_height, picture_bottom) : left_end,
                .picture_right = picture_right,
                .picture_bottom = picture_bottom};
    }
};

struct vvrix_transform_block {
    // Dequantised. Coefficients lie column by column, and are 0 beyond the first columns and rows; a block
    // that skips the transform has its whole residual, row by row.
    int16_t* values;
    uint8_t stride, columns, rows;
    bool skips_transform;
};

struct vvrix_transform_unit {
    vvrix_area area;
    bool coded[3];    // by component; chroma goes with the last sub-partition and covers the CU then
    bool joint_cbcr;  // one block stands for both: Cb's if that is coded
    vvrix_transform_block blocks[3];
};

struct vvrix_intra_modes {
    uint8_t luma;  // planar with MIP; in a chroma tree, that of the luma block at the centre
    uint8_t chroma;
    uint8_t ref_idx;
    bool mip, mip_transposed;
    uint8_t mip_mode;
    vvrix_direction isp;       // of the lines between sub-partitions
    vvrix_direction bdpcm[2];  // luma, chroma
};

struct vvrix_inter_modes {
    vvrix_motion_kind kind;
    bool merge, mmvd, symmetric, ciip;
    uint8_t ciip_intra_weight;
    bool six_parameters;
    bool uniform[2];  // by list: all affine subblocks have the vector in vvrix_coding_unit::motion
    uint8_t gpm_partition;
};

struct vvrix_coding_unit {
    vvrix_area area;
    vvrix_tree_type tree;
    vvrix_pred_mode mode;
    bool skip;
    uint8_t cqt_depth, qp;
    vvrix_intra_modes intra;
    vvrix_inter_modes inter;

    bool has_residual;
    vvrix_direction sbt;  // of the line between the two parts
    bool sbt_second_part;
    uint8_t lfnst_idx, mts_idx;
    std::span<vvrix_transform_unit> units;  // cover the CU, also without a residual

    // The motion of subblocks is in the CU grid.
    vvrix_motion motion;
    vvrix_motion second_gpm_motion;
    vvrix_control_points control_points[2];

    // As an intra CU without any tool.
    void start(const vvrix_area& block, vvrix_tree_type tree_type, int quad_depth) {
        area = block;
        tree = tree_type;
        cqt_depth = quad_depth;
        mode = kModeIntra;
        skip = false;
        intra = {};
        inter = {};
        sbt = kNoDirection;
        lfnst_idx = mts_idx = 0;
        motion = {};
    }

    int log2_width() const { return vvrix_log2(area.width); }
    int log2_height() const { return vvrix_log2(area.height); }
    vvrix_affine_model affine_model(int list) const {
        return {control_points[list], inter.six_parameters, log2_width(), log2_height()};
    }
    bool has_luma() const { return tree != kChromaTree; }
    bool has_chroma() const { return tree != kLumaTree; }
    bool has_subblocks() const { return inter.kind == kAffine || inter.kind == kSubblockTemporal; }
};

// In decoding order. No luma block has fewer than 16 samples, and no CU of a chroma tree covers fewer
// than 32.
struct vvrix_ctu_blocks {
    static constexpr int kLumaSamples = VVRIX_MAX_CTB_SIZE * VVRIX_MAX_CTB_SIZE;
    static constexpr int kMaxUnits = kLumaSamples / 16 + kLumaSamples / 32;
    static constexpr int kValueSlack = 64;  // for kernels that read whole vectors

    void clear() { cu_count = unit_count = value_count = 0; }
    int16_t* take_values(int count) { return values + (value_count += count) - count; }

    int cu_count, unit_count, value_count;
    vvrix_coding_unit cus[kMaxUnits];
    vvrix_transform_unit units[kMaxUnits];
    alignas(32) int16_t values[kLumaSamples * 3 / 2 + kValueSlack];
};

inline int vvrix_mip_size_class(int width, int height) {
    if (width == 4 && height == 4) return 0;
    return width == 4 || height == 4 || width * height == 64 ? 1 : 2;
}

// The mode that a block which is not square predicts with, -14 to 80 (H.266 8.4.5.2.7).
inline int vvrix_wide_angle_mode(int mode, int width, int height) {
    constexpr int kReplacedModes[] = {0, 6, 10, 12, 14, 15};
    if (mode <= kIntraDc) return mode;
    const int replaced = kReplacedModes[std::abs(vvrix_log2(width) - vvrix_log2(height))];
    if (width > height && mode < 2 + replaced) return mode + 65;
    if (height > width && mode > kIntraLastAngular - replaced) return mode - 67;
    return mode;
}

// The signed distance from the line of a geometric partition, at twice the sample position plus one
// (H.266 8.5.7.2). It is positive within the first partition.
struct vvrix_gpm_line {
    vvrix_gpm_line(int partition, int width, int height);
    int distance(int doubled_x, int doubled_y) const {
        return origin + doubled_x * step_x + doubled_y * step_y;
    }

    int origin, step_x, step_y;
};
