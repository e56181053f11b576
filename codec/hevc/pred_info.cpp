// The prediction-info grid: what later blocks, deblocking and later pictures need to know of a block.
#include <algorithm>
#include <bit>

#include "codec/hevc/ctu.h"

namespace {

constexpr uint32_t motion_info(const PU_MOTION& motion) {
    return (motion.ref_idx[0] >= 0 ? PRED_INFO_PRED_L0 : 0) |
           (motion.ref_idx[1] >= 0 ? PRED_INFO_PRED_L1 : 0) |
           static_cast<uint32_t>(motion.ref_idx[0] & 15) << PRED_INFO_REF_IDX_L0_SHIFT |
           static_cast<uint32_t>(motion.ref_idx[1] & 15) << PRED_INFO_REF_IDX_L1_SHIFT;
}

constexpr uint32_t shape_info(int width, int height) {
    const int size_class =
        std::max(static_cast<int>(std::bit_width(static_cast<unsigned>(std::max(width, height)))) - 4, 0);
    return static_cast<uint32_t>(size_class) << PRED_INFO_CLASS_SHIFT |
           (height < 8 << size_class ? PRED_INFO_HALF_HEIGHT : 0) |
           (width < 8 << size_class ? PRED_INFO_HALF_WIDTH : 0);
}

// Writes the units that others look at, see PRED_INFO_UNIT.
void fill(PRED_INFO_UNIT* first, int stride, int width, int height, const PRED_INFO_UNIT& unit) {
    const int columns = width >> 2, rows = height >> 2;
    for (int y = 0; y < rows; y += 4)
        for (int x = 0; x < columns; x += 4) first[y * stride + x] = unit;
    for (int y = 0; y < rows - 1; ++y) first[y * stride + columns - 1] = unit;
    PRED_INFO_UNIT* const bottom = first + (rows - 1) * stride;
    for (int x = 0; x < columns; ++x) bottom[x] = unit;
}

// A part of a transform unit of the given size. Where a partition boundary crosses the part it is divided, so
// that every block has one motion and is at most twice as long as wide.
void store_part(HEVRIX_CONTEXT* context, int x, int y, int width, int height, int size, uint32_t info) {
    const bool split_x = context->pu_split_x > x && context->pu_split_x < x + width;
    const bool split_y = context->pu_split_y > y && context->pu_split_y < y + height;
    if (!split_x && !split_y) {
        const PU_MOTION& motion =
            context->pu_motion[(x >= context->pu_split_x) + 2 * (y >= context->pu_split_y)];
        info |= motion_info(motion) | shape_info(width, height);
        if (std::max(width, height) < size) info |= PRED_INFO_PIECE;
        fill(context->pred_info_grid + (y >> 2) * context->grid_stride + (x >> 2), context->grid_stride,
             width, height, {info, static_cast<int8_t>(context->qp_y), motion.mv[0], motion.mv[1]});
        return;
    }
    const int part_width = width > height || (width == height && split_x) ? width / 2 : width;
    const int part_height = height > width || (width == height && split_y) ? height / 2 : height;
    for (int part_y = y; part_y < y + height; part_y += part_height)
        for (int part_x = x; part_x < x + width; part_x += part_width)
            store_part(context, part_x, part_y, part_width, part_height, size, info);
}

}  // namespace

void store_pred_info(HEVRIX_CONTEXT* context, int x, int y, int log2_size, bool cbf, int intra_mode) {
    const uint32_t info =
        static_cast<uint32_t>(context->ct_depth) << PRED_INFO_CT_DEPTH_SHIFT |
        (context->cu_skip_flag ? PRED_INFO_SKIP : 0) | (context->deblock_bypass ? PRED_INFO_NO_FILTER : 0) |
        static_cast<uint32_t>(intra_mode) << PRED_INFO_INTRA_MODE_SHIFT | (cbf ? PRED_INFO_CBF : 0);
    store_part(context, x, y, 1 << log2_size, 1 << log2_size, 1 << log2_size, info);
}

void store_cu_qp(HEVRIX_CONTEXT* context) {
    const int units = 1 << (context->log2_cb_size - 2);
    PRED_INFO_UNIT* row =
        context->pred_info_grid + (context->cu_y >> 2) * context->grid_stride + (context->cu_x >> 2);
    for (int y = 0; y < units; ++y, row += context->grid_stride)
        for (int x = 0; x < units; ++x) row[x].qp_y = static_cast<int8_t>(context->qp_y);
}

void store_collocated_info(HEVRIX_CONTEXT* context) {
    // With 8x8 CTBs four CTUs share a 16x16 cell; the cell's first unit is the one that counts.
    const int x0 = context->ctb_x << context->CtbLog2SizeY, y0 = context->ctb_y << context->CtbLog2SizeY;
    if ((x0 | y0) & 15) return;
    for (int y = y0; y < y0 + context->CtbSizeY; y += 16)
        for (int x = x0; x < x0 + context->CtbSizeY; x += 16)
            context->cur_pic->col_info_grid[(y >> 4) * context->col_grid_stride + (x >> 4)] =
                context->pred_info_grid[(y >> 2) * context->grid_stride + (x >> 2)];
}
