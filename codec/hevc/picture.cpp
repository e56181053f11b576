/*
 * Supplies the pictures that the decoder writes into and tracks how far each has got, so that
 * other threads can wait for the parts they refer to. A picture comes from the cache if a spare
 * has the same geometry and layout; otherwise its sample, motion and optional statistics buffers
 * are allocated together. Taking one restarts its progress counters; the decoder then publishes
 * lines per CTB column, readers check or wait on them, and finishing closes the picture. The
 * counters form one array, split by kind.
 */
#include "codec/hevc/picture.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "codec/hevc/context.h"

namespace {

// Rounds up to a multiple of 64: 1 gives 64, 64 stays 64 and 65 gives 128.
constexpr size_t aligned(size_t size) { return (size + 63) & ~size_t{63}; }

// Puts the record and its three grids into one block that the picture owns. QP has a cell per 8x8
// samples, motion and direction one per 4x4, with partial cells at the edges counted: 1080 rows
// make 135 and 270.
bool allocate_statistics(DPB_PICTURE* picture, const PICTURE_GEOMETRY& geometry) {
    const int columns8 = (geometry.pic_width + 7) >> 3, rows8 = (geometry.pic_height + 7) >> 3;
    const int columns4 = (geometry.pic_width + 3) >> 2, rows4 = (geometry.pic_height + 3) >> 2;
    const size_t count8 = size_t(columns8) * rows8, count4 = size_t(columns4) * rows4;
    // Units of the last CTB row and column may lie outside the picture, but the grids end with it.
    const size_t size = aligned(sizeof(PICTURE_STATISTICS)) + aligned(count4 * sizeof(STATISTICS_MOTION)) +
                        aligned(count8) + count4;
    picture->statistics_buffer.reset(static_cast<uint8_t*>(qx_mallocz(size, "FRAME_INFO_BUFFER")));
    uint8_t* memory = picture->statistics_buffer.get();
    if (!memory) return false;
    // Built inside statistics_buffer, so it goes with that buffer and must not be deleted by
    // itself.
    picture->statistics = new (memory) PICTURE_STATISTICS();
    PICTURE_STATISTICS* statistics = picture->statistics;
    // From here memory steps through the parts in the order and with the rounding of the sum in
    // size; change both together. Only the last grid is left unrounded, as nothing follows it.
    memory += aligned(sizeof(PICTURE_STATISTICS));
    statistics->motion_grid = reinterpret_cast<STATISTICS_MOTION*>(memory);
    statistics->motion_size = static_cast<int32_t>(count4 * sizeof(STATISTICS_MOTION));
    memory += aligned(count4 * sizeof(STATISTICS_MOTION));
    statistics->qp_grid = memory;
    statistics->qp_count = static_cast<int32_t>(count8);
    statistics->qp_columns = columns8;
    statistics->qp_rows = rows8;
    statistics->direction_grid = memory + aligned(count8);
    statistics->direction_count = static_cast<int32_t>(count4);
    statistics->direction_columns = columns4;
    statistics->direction_rows = rows4;
    return true;
}

// A picture of its own buffers; null when memory is short.
std::unique_ptr<DPB_PICTURE> allocate_picture(const HEVRIX_LOG_CONTEXT* log, const PICTURE_GEOMETRY& geometry,
                                              const PICTURE_LAYOUT& layout, bool with_statistics) {
    const size_t ctbs = geometry.PicSizeInCtbsY;
    // One row is kept for every four of the grid, rounded up: 270 rows need 68. The stride is used
    // as it stands.
    const size_t grid_size =
        aligned(size_t(geometry.col_grid_stride) * ((geometry.grid_rows + 3) / 4) * sizeof(PRED_INFO_UNIT));
    // sizeof doesn't evaluate its operand, so the member needs no object here. Its element is all
    // that one CTB stores.
    const size_t poc_size = aligned(ctbs * sizeof(*DPB_PICTURE::ctb_ref_poc));
    std::unique_ptr<DPB_PICTURE> picture(new (std::nothrow) DPB_PICTURE());
    if (!picture) return nullptr;
    // Zeroed: where a damaged picture is referred to, its unwritten samples are shown.
    picture->frame_buffer.reset(static_cast<uint8_t*>(qx_mallocz(layout.frame_buffer_size, "FRAME_BUFFER")));
    picture->info_buffer.reset(static_cast<uint8_t*>(
        qx_mallocz(grid_size + poc_size + ctbs * sizeof(*DPB_PICTURE::ctb_ref_is_lt), "FRAME_INFO_BUFFER")));
    picture->progress_columns = geometry.PicWidthInCtbsY;
    // The progress counters are twice the CTB columns because there are two kinds. The tests stop
    // at the first failure, and returning then frees whatever was already allocated, since the
    // picture owns it.
    if (!picture->frame_buffer || !picture->info_buffer ||
        !picture->progress.allocate(2 * geometry.PicWidthInCtbsY) ||
        (with_statistics && !allocate_statistics(picture.get(), geometry))) {
        hevrix_log(
            "hevrix_frame", HEVRIX_LOG_ERROR, log,
            picture->frame_buffer ? "qx_malloc frame info buffer error\n" : "qx_malloc frame buffer error\n");
        return nullptr;
    }

    uint8_t* info = picture->info_buffer.get();
    picture->col_info_grid = reinterpret_cast<PRED_INFO_UNIT*>(info);
    // The same offsets as in the allocation above: the grid, the order counts, then the long-term
    // flags.
    picture->ctb_ref_poc = reinterpret_cast<decltype(picture->ctb_ref_poc)>(info + grid_size);
    picture->ctb_ref_is_lt = reinterpret_cast<decltype(picture->ctb_ref_is_lt)>(info + grid_size + poc_size);
    // Kept for take_picture, which compares them to decide whether a spare fits.
    picture->geometry = geometry;
    picture->layout = layout;
    for (int i = 0; i < 3; ++i) {
        picture->plane[i] = picture->frame_buffer.get() + layout.plane_offset[i];
        picture->linesize[i] = layout.linesize[i];
    }
    // Nothing ever writes the chroma planes of a 4:0:0 picture, but callers may show them.
    if (geometry.chroma_format_idc == 0) {
        // The middle of the sample range, 128 for 8 bits and 512 for 10, which shows as grey. One
        // fill at allocation is enough, as reuse leaves it in place.
        const int neutral = 1 << (geometry.bit_depth - 1);
        for (int i = 1; i < 3; ++i) {
            uint8_t* const row = picture->plane[i];
            // In bytes and over whole lines, so 16-bit samples number half of it. memset can't
            // serve those, as it repeats a single byte.
            const size_t size = size_t(geometry.pic_height >> geometry.shift_y[i]) * layout.linesize[i];
            if (geometry.bytes_per_sample == 1)
                memset(row, neutral, size);
            else
                std::fill_n(reinterpret_cast<uint16_t*>(row), size / 2, neutral);
        }
    }
    return picture;
}

}  // namespace

PICTURE_REF take_picture(const HEVRIX_LOG_CONTEXT* log, FRAME_CACHE* cache, const PICTURE_GEOMETRY& geometry,
                         const PICTURE_LAYOUT& layout, bool with_statistics) {
    PICTURE_REF picture = cache->take(
        [&](const DPB_PICTURE& spare) { return spare.geometry == geometry && spare.layout == layout; },
        [&] { return allocate_picture(log, geometry, layout, with_statistics); });
    // The cache had no fitting spare and the allocation failed; the caller gets an empty
    // reference.
    if (!picture) return {};
    // A spare still has the counters and the failed flag of its last use. Without the reset,
    // readers could take the new picture for one already decoded.
    picture->progress.restart();
    picture->failed = false;
    return picture;
}

// The counters of one kind follow each other.
int progress_check(DPB_PICTURE* picture, int column, int line, int kind) {
    // A column past the end counts as not reached. Unchecked, it would hit the other kind: with 30
    // columns, column 30 of kind 0 is the first counter of kind 1.
    if (column >= picture->progress_columns) return 1;
    return !picture->progress.reached(kind * picture->progress_columns + column, line);
}

int progress_wait(DPB_PICTURE* picture, int column, int line, int kind) {
    // Returns 1 at once instead of blocking on a column that has no counter; 0 means that the wait
    // is over.
    if (column >= picture->progress_columns) return 1;
    picture->progress.wait(kind * picture->progress_columns + column, line);
    return 0;
}

void progress_publish(DPB_PICTURE* picture, int first_column, int end_column, int line, int kind) {
    // Both ends move by the same offset, so the range stays within its kind as long as the caller
    // keeps end_column within progress_columns.
    const int first = kind * picture->progress_columns;
    picture->progress.publish(first + first_column, first + end_column, line);
}

// Takes no column, line or kind, as it applies to the counters of both kinds together.
void progress_finish(DPB_PICTURE* picture) { picture->progress.finish(); }
