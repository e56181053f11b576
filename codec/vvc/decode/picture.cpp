/*
 * Hands out pictures from a pool and brings them to their finished state. One buffer holds the
 * three planes and the motion field, and a spare picture is reused only for the same geometry.
 * Since reuse leaves old motion behind, begun_ctb_rows remembers how many CTU rows may hold any,
 * and finishing clears those that the current picture didn't complete.
 */
#include "codec/vvc/decode/picture.h"

#include <algorithm>
#include <new>

#include "codec/vvc/api/log.h"

namespace {

constexpr int kCacheLine = 64;

// Lines that lie a multiple of 512 bytes apart would compete for a few sets of the cache.
int stride_for(int width, int margin) {
    // Rounds up to whole cache lines. A luma width of 1920 needs 2016 bytes with margins and
    // slack, which gives 2048; as a multiple of 512, that grows to 2112.
    const int stride = (width + 2 * margin + VVRIX_LINE_SLACK + kCacheLine - 1) & -kCacheLine;
    return stride % 512 == 0 ? stride + kCacheLine : stride;
}

int motion_rows(const vvrix_geometry& geometry, int ctb_rows) { return ctb_rows * geometry.ctb_size / 8; }

// The planes with their margins, then the motion field.
std::unique_ptr<vvrix_picture> allocate_picture(const vvrix_geometry& geometry) {
    std::unique_ptr<vvrix_picture> picture(new (std::nothrow) vvrix_picture());
    if (!picture || !picture->progress.allocate(1)) return nullptr;
    picture->geometry = geometry;

    size_t size = 0, origin[3];
    for (int c = 0; c < 3; ++c) {
        const int shift = c > 0, margin = c > 0 ? VVRIX_CHROMA_MARGIN : VVRIX_LUMA_MARGIN;
        const size_t stride = picture->stride[c] = stride_for(geometry.pic_width >> shift, margin);
        // Skips the top margin and then a whole cache line, which is wide enough for either left
        // margin and keeps sample (0, 0) aligned.
        origin[c] = size + margin * stride + kCacheLine;
        // Of the two extra lines, one is the spare line; the other leaves room for the cache
        // line's offset, which can push the end of a line into the next stride.
        size += ((geometry.pic_height >> shift) + 2 * margin + 2) * stride;
    }
    picture->temporal_motion_stride = geometry.pic_width_in_ctbs * geometry.ctb_size / 8;
    const size_t entries =
        picture->temporal_motion_stride * motion_rows(geometry, geometry.pic_height_in_ctbs);
    if (!picture->frame_buffer.reserve(size + entries * sizeof(vvrix_temporal_motion), "frame")) {
        vvrix_log("vvrix_frame", VVRIX_LOG_ERROR, "malloc frame buffer error\n");
        return nullptr;
    }
    uint8_t* const start = picture->frame_buffer.data();
    for (int c = 0; c < 3; ++c) picture->plane[c] = start + origin[c];
    picture->sample_memory = {start, size};
    // Every stride is a multiple of 64 and so is size, so the motion field starts as well aligned
    // as the buffer itself, up to 64 bytes.
    picture->motion_memory = reinterpret_cast<vvrix_temporal_motion*>(start + size);
    return picture;
}

}  // namespace

vvrix_picture_ref vvrix_new_picture(vvrix_frame_pool* pool, const vvrix_geometry& geometry,
                                    bool is_reference) {
    vvrix_picture_ref picture =
        pool->take([&](const vvrix_picture& spare) { return spare.geometry == geometry; },
                   [&] { return allocate_picture(geometry); });
    if (!picture) {
        vvrix_log("vvrix_frame", VVRIX_LOG_ERROR, "alloc frame failed\n");
        return {};
    }
    // A spare picture still carries its last use. begun_ctb_rows must not be reset here, or
    // finishing would miss old motion; poc and simp are left for the caller to set.
    picture->is_reference = is_reference;
    picture->temporal_motion_field = is_reference ? picture->motion_memory : nullptr;
    picture->progress.restart();
    picture->decode_time_us = 0;
    picture->is_damaged = false;
    picture->desc = {};
    return picture;
}

vvrix_picture_ref vvrix_new_grey_picture(vvrix_frame_pool* pool, const vvrix_geometry& geometry) {
    vvrix_picture_ref picture = vvrix_new_picture(pool, geometry, true);
    if (!picture) return {};
    std::ranges::fill(picture->sample_memory, VVRIX_MID_GREY);
    vvrix_finish_picture(picture.get(), 0);
    return picture;
}

void vvrix_finish_picture(vvrix_picture* picture, int decoded_ctb_rows) {
    // If an earlier use began 10 CTU rows and this one completes 4, rows 4 to 9 are zeroed.
    if (picture->is_reference && decoded_ctb_rows < picture->begun_ctb_rows) {
        const auto start_of = [&](int ctb_row) {
            return picture->temporal_motion_field +
                   motion_rows(picture->geometry, ctb_row) * picture->temporal_motion_stride;
        };
        std::fill(start_of(decoded_ctb_rows), start_of(picture->begun_ctb_rows), vvrix_temporal_motion{});
        picture->begun_ctb_rows = decoded_ctb_rows;
    }
    // This comes last because waiting threads may read the motion field as soon as they are
    // released.
    picture->progress.finish();
}
