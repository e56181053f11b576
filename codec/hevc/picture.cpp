#include "codec/hevc/picture.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "codec/hevc/context.h"

namespace {

constexpr size_t kMostFree = 10;

constexpr size_t aligned(size_t size) { return (size + 63) & ~size_t{63}; }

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
    picture->statistics = new (memory) PICTURE_STATISTICS();
    PICTURE_STATISTICS* statistics = picture->statistics;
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
std::unique_ptr<DPB_PICTURE> allocate_picture(const PICTURE_GEOMETRY& geometry, const PICTURE_LAYOUT& layout,
                                              bool with_statistics) {
    const size_t ctbs = geometry.PicSizeInCtbsY;
    const size_t grid_size = aligned(size_t((geometry.grid_stride + 3) / 4) * ((geometry.grid_rows + 3) / 4) *
                                     sizeof(PRED_INFO_UNIT));
    const size_t poc_size = aligned(ctbs * sizeof(*DPB_PICTURE::ctb_ref_poc));
    std::unique_ptr<DPB_PICTURE> picture(new (std::nothrow) DPB_PICTURE());
    if (!picture) return nullptr;
    // Zeroed: where a damaged picture is referred to, its unwritten samples are shown.
    picture->frame_buffer.reset(static_cast<uint8_t*>(qx_mallocz(layout.frame_buffer_size, "FRAME_BUFFER")));
    picture->info_buffer.reset(static_cast<uint8_t*>(
        qx_mallocz(grid_size + poc_size + ctbs * sizeof(*DPB_PICTURE::ctb_ref_is_lt), "FRAME_INFO_BUFFER")));
    picture->progress_columns = geometry.PicWidthInCtbsY;
    picture->progress.reset(new (std::nothrow) std::atomic<int>[2 * geometry.PicWidthInCtbsY]);
    if (!picture->frame_buffer || !picture->info_buffer || !picture->progress ||
        (with_statistics && !allocate_statistics(picture.get(), geometry)))
        return nullptr;

    uint8_t* info = picture->info_buffer.get();
    picture->col_info_grid = reinterpret_cast<PRED_INFO_UNIT*>(info);
    picture->ctb_ref_poc = reinterpret_cast<int32_t(*)[32]>(info + grid_size);
    picture->ctb_ref_is_lt = reinterpret_cast<uint8_t(*)[32]>(info + grid_size + poc_size);
    picture->geometry = geometry;
    picture->layout = layout;
    for (int i = 0; i < 3; ++i) {
        picture->plane[i] = picture->frame_buffer.get() + layout.plane_offset[i];
        picture->linesize[i] = layout.linesize[i];
    }
    // Nothing ever writes the chroma planes of a 4:0:0 picture, but callers may show them.
    if (geometry.chroma_format_idc == 0) {
        const int neutral = 1 << (geometry.bit_depth - 1);
        for (int i = 1; i < 3; ++i) {
            uint8_t* const row = picture->plane[i];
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

void clear_statistics(PICTURE_STATISTICS* statistics, int slice_type) {
    constexpr uint8_t kDirections[3] = {3, 1, 0};  // of B, P and I slices
    memset(static_cast<void*>(statistics), 0, offsetof(PICTURE_STATISTICS, qp_grid));
    memset(statistics->direction_grid, kDirections[slice_type], statistics->direction_count);
}

void PICTURE_REF::release() {
    if (!mPicture || mPicture->use_count.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
    const std::shared_ptr<FRAME_CACHE> cache = std::move(mPicture->cache);
    cache->give_back(mPicture);
}

FRAME_CACHE::~FRAME_CACHE() = default;

PICTURE_REF FRAME_CACHE::take(const PICTURE_GEOMETRY& geometry, const PICTURE_LAYOUT& layout,
                              bool with_statistics) {
    std::unique_ptr<DPB_PICTURE> picture;
    {
        std::lock_guard lock(mLock);
        if (!mFree.empty() && mFree.back()->geometry == geometry && mFree.back()->layout == layout) {
            picture = std::move(mFree.back());
            mFree.pop_back();
        }
    }
    if (!picture) picture = allocate_picture(geometry, layout, with_statistics);
    if (!picture) return {};
    for (int i = 0; i < 2 * picture->progress_columns; ++i)
        picture->progress[i].store(-1, std::memory_order_relaxed);
    picture->failed = false;
    picture->cache = shared_from_this();
    return PICTURE_REF(picture.release());
}

void FRAME_CACHE::give_back(DPB_PICTURE* returned) {
    std::unique_ptr<DPB_PICTURE> picture(returned);
    std::vector<std::unique_ptr<DPB_PICTURE>> outdated;  // freed without the lock
    std::lock_guard lock(mLock);
    if (!mFree.empty() &&
        (mFree.back()->geometry != picture->geometry || mFree.back()->layout != picture->layout))
        outdated.swap(mFree);
    if (mFree.size() < kMostFree) mFree.push_back(std::move(picture));
}

int progress_check(DPB_PICTURE* picture, int column, int line, int kind) {
    if (column >= picture->progress_columns) return 1;
    return picture->progress[2 * column + kind].load(std::memory_order_acquire) < line;
}

int progress_wait(DPB_PICTURE* picture, int column, int line, int kind) {
    if (column >= picture->progress_columns) return 1;
    const std::atomic<int>& counter = picture->progress[2 * column + kind];
    if (counter.load(std::memory_order_acquire) >= line) return 0;
    std::unique_lock lock(picture->progress_lock);
    picture->progress_changed.wait(lock, [&] { return counter.load(std::memory_order_acquire) >= line; });
    return 0;
}

void progress_publish(DPB_PICTURE* picture, int first_column, int end_column, int line, int kind) {
    {
        std::lock_guard lock(picture->progress_lock);
        for (int i = first_column; i < end_column; ++i) {
            std::atomic<int>& counter = picture->progress[2 * i + kind];
            if (counter.load(std::memory_order_relaxed) < line)
                counter.store(line, std::memory_order_release);
        }
    }
    picture->progress_changed.notify_all();
}

void progress_finish(DPB_PICTURE* picture) {
    progress_publish(picture, 0, picture->progress_columns, INT_MAX, PROGRESS_DECODED);
    progress_publish(picture, 0, picture->progress_columns, INT_MAX, PROGRESS_FINAL);
}
