// Counts what a picture is made of, in place of reconstructing it.
#include <cstring>
#include <span>

#include "codec/hevc/ctu.h"

namespace {

// A coding unit's index in the counters by size.
int size_index(const HEVRIX_CONTEXT* context) { return context->log2_cb_size - 3; }

}  // namespace

// Prepares a record for a new picture. The memset stops at qp_grid, because the grid pointers and
// dimensions from there on must survive. The contents of qp_grid and motion_grid are not cleared;
// direction_grid gets a default by slice type, which blocks that no coding unit reaches will keep.
void clear_statistics(PICTURE_STATISTICS* statistics, int slice_type, bool is_low_delay) {
    constexpr uint8_t kDirections[3] = {3, 1, 0};  // of B, P and I slices
    std::memset(static_cast<void*>(statistics), 0, offsetof(PICTURE_STATISTICS, qp_grid));
    std::memset(statistics->direction_grid, kDirections[slice_type], statistics->direction_count);
    statistics->is_low_delay = is_low_delay;
}

// Completes the record once all coding units are counted, turning areas into shares of the whole.
// Bit counts stay absolute.
void finish_statistics(const DPB_PICTURE& picture) {
    PICTURE_STATISTICS& s = *picture.statistics;
    s.poc = picture.poc;
    s.coded_width = picture.geometry.pic_width;
    s.coded_height = picture.geometry.pic_height;
    s.width = picture.output.width;
    s.height = picture.output.height;
    s.left_crop = picture.output.left;
    s.top_crop = picture.output.top;

    // Copied first, because the loop below overwrites both summands. Areas of 300 intra and 700
    // inter with 400 skipped become 0.3, 0.7 and 0.4.
    const double whole = s.intra_area + s.inter_area;
    for (double* area : {&s.intra_area, &s.intra_2Nx2N_area, &s.intra_NxN_area, &s.inter_area, &s.skip_area,
                         &s.merge_area, &s.amvp_area})
        *area /= whole;
    using AREAS = std::span<double>;
    for (const AREAS areas : {AREAS(s.intra_area_by_size), AREAS(s.skip_area_by_size),
                              AREAS(s.inter_area_by_size), AREAS(s.part_mode_area)})
        for (double& area : areas) area /= whole;
}

// A position in bits counted from address zero, meaningful only as a difference between two calls.
// Since the data pointer is part of it, the difference also holds if the reader was set to another
// place in the same buffer.
int64_t bit_position(const HEVRIX_CONTEXT* context) {
    return static_cast<int64_t>(reinterpret_cast<uintptr_t>(context->cabac.data())) * 8 +
           context->cabac.bits_read();
}

void collect_cu_statistics(const HEVRIX_CONTEXT* context, int64_t bits) {
    PICTURE_STATISTICS& statistics = *context->cur_pic->statistics;
    const int size = 1 << context->log2_cb_size;
    // In 4x4 units: a coding unit of 8 counts 4, one of 64 counts 256. The division is exact for
    // these sizes.
    const double area = size * size / 16;
    const auto cu_bits = static_cast<int32_t>(bits);
    statistics.cu_bits += cu_bits;
    if (context->cu_is_intra) {
        statistics.intra_cu_bits += cu_bits;
        statistics.intra_area += area;
        statistics.intra_area_by_size[size_index(context)] += area;
        (context->intra_split_flag ? statistics.intra_NxN_area : statistics.intra_2Nx2N_area) += area;
        // The motion grid still holds what an earlier picture wrote, so an intra unit has to wipe
        // its blocks. Inter units need no such step here, as collect_pu_statistics fills theirs.
        for (int y = context->cu_y / 4; y < (context->cu_y + size) / 4; ++y) {
            const int first = y * statistics.direction_columns + context->cu_x / 4;
            std::memset(statistics.motion_grid + first, 0, sizeof(STATISTICS_MOTION) * size / 4);
            std::memset(statistics.direction_grid + first, 0, size / 4);
        }
    } else {
        (context->cu_skip_flag ? statistics.skip_cu_bits : statistics.inter_cu_bits) += cu_bits;
        statistics.inter_area += area;
        (context->cu_skip_flag ? statistics.skip_area_by_size
                               : statistics.inter_area_by_size)[size_index(context)] += area;
        if (context->cu_skip_flag) statistics.skip_area += area;
        // The asymmetric modes start at PART_2NxnU and share the last entry.
        statistics.part_mode_area[std::min<int>(context->part_mode, PART_2NxnU)] += area;
    }
    // Coding units are at least 8 wide and aligned to their size, so whole 8x8 blocks are filled.
    // A unit of 16 at (32, 8) sets columns 4 and 5 of rows 1 and 2.
    for (int y = context->cu_y / 8; y < (context->cu_y + size) / 8; ++y)
        std::memset(statistics.qp_grid + y * statistics.qp_columns + context->cu_x / 8, context->qp_y_prime,
                    size / 8);
}

void collect_pu_statistics(const HEVRIX_CONTEXT* context, const PU_MOTION& motion, int x, int y, int width,
                           int height, int64_t bits) {
    const DPB_PICTURE& picture = *context->cur_pic;
    PICTURE_STATISTICS& statistics = *picture.statistics;
    statistics.pu_bits += static_cast<int32_t>(bits);
    const double area = width * height / 16;
    // Merged units of a skipped coding unit are left out, since collect_cu_statistics already
    // counts that unit's area in skip_area.
    if (!context->merge_flag)
        statistics.amvp_area += area;
    else if (!context->cu_skip_flag)
        statistics.merge_area += area;

    const auto poc = [&](int list) {
        return motion.ref_idx[list] < 0 ? -1 : picture.ref_poc[list][motion.ref_idx[list]];
    };
    const STATISTICS_MOTION entry = {
        {motion.mv[0].x, motion.mv[0].y}, {motion.mv[1].x, motion.mv[1].y}, poc(0), poc(1)};
    // The same code as the defaults in clear_statistics: 1 for list 0, 2 for list 1, 3 for both.
    const int direction = (motion.ref_idx[0] >= 0 ? 1 : 0) | (motion.ref_idx[1] >= 0 ? 2 : 0);
    for (int row = y / 4; row < (y + height) / 4; ++row) {
        const int first = row * statistics.direction_columns + x / 4;
        std::fill_n(statistics.motion_grid + first, width / 4, entry);
        std::memset(statistics.direction_grid + first, direction, width / 4);
    }
}

void collect_residual_statistics(const HEVRIX_CONTEXT* context, int64_t bits) {
    PICTURE_STATISTICS& statistics = *context->cur_pic->statistics;
    const auto residual_bits = static_cast<int32_t>(bits);
    // PCM samples aren't transform data, so they stay out of tu_bits but still count as residual
    // of their coding unit. The two residual sums together can thus exceed tu_bits.
    if (!context->pcm_flag) statistics.tu_bits += residual_bits;
    (context->cu_is_intra ? statistics.intra_residual_bits : statistics.inter_residual_bits) += residual_bits;
}
