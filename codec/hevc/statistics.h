// What a decoder created with frame_statistics reports of a picture in place of its samples.
#pragma once

#include <cstdint>

struct STATISTICS_MOTION {
    int16_t mv_l0[2], mv_l1[2];
    int32_t ref_poc_l0, ref_poc_l1;  // -1 for a list that is not used
};

// Callers read this record: its layout is fixed. Areas count 4x4 units; on output they are divided by the
// area of all coding units.
struct PICTURE_STATISTICS {
    int32_t poc;
    int32_t is_low_delay;  // 1: a P or B picture whose short-term references all precede it in output order
    int32_t coded_width, coded_height, width, height, left_crop, top_crop;

    int32_t cu_bits, pu_bits, tu_bits;
    int32_t intra_cu_bits, inter_cu_bits, skip_cu_bits;
    int32_t intra_residual_bits, inter_residual_bits;
    double intra_area;
    double intra_area_by_size[4];  // coding units of 8, 16, 32 and 64
    double intra_2Nx2N_area, intra_NxN_area;
    double inter_area;
    double skip_area_by_size[4];
    double inter_area_by_size[4];  // without skipped ones
    double part_mode_area[5];      // 2Nx2N with skipped ones, 2NxN, Nx2N, NxN, asymmetric
    double skip_area, merge_area, amvp_area;

    uint8_t* qp_grid;  // Qp'Y of every 8x8 block
    int32_t qp_count, qp_columns, qp_rows;
    STATISTICS_MOTION* motion_grid;  // every 4x4 block
    int32_t motion_size;             // bytes
    uint8_t* direction_grid;         // every 4x4 block: bit 0 list 0, bit 1 list 1
    int32_t direction_count, direction_columns, direction_rows;
};
