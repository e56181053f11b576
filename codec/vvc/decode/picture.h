// Decoded pictures: their planes, what later pictures read of them, and how far their decoding has come.
#pragma once

#include <atomic>
#include <compare>
#include <cstdint>
#include <span>

#include "codec/common/memory.h"
#include "codec/common/pool.h"
#include "codec/common/progress.h"
#include "codec/vvc/ctu/temporal_motion.h"
#include "codec/vvc/syntax/parameter_sets.h"

enum {
    // A reference picture repeats its edge samples this far on all four sides.
    VVRIX_LUMA_MARGIN = 32,
    VVRIX_CHROMA_MARGIN = 16,
    // Behind the right margin, every line has this many bytes that nobody writes, for kernels that load whole
    // vectors. A spare line follows the bottom margin.
    VVRIX_LINE_SLACK = 32,
};

// The packet's "simp": shortcuts that trade quality for speed.
struct vvrix_simp {
    // Two levels, and a bit for each tool that can be left out.
    static constexpr int kLastLevel = 7, kDeblockShift = 3;
    static constexpr int kNoLumaAlf = 1 << 12, kNoChromaAlf = 1 << 13, kNoBdof = 1 << 14, kNoDmvr = 1 << 15;
    // Of motion_level.
    static constexpr int kQuarterSamples = 1, kFourTaps = 2, kWholeSamples = 3, kWholeChromaSamples = 4;
    // Of deblock_level.
    static constexpr int kCuEdgesOnly = 1, kShortFiltersOnly = 2, kWeakLumaFilter = 3, kNoDeblocking = 6;

    int motion_level() const { return bits & kLastLevel; }
    int deblock_level() const { return bits >> kDeblockShift & kLastLevel; }
    bool filters_luma_weakly() const { return deblock_level() >= kWeakLumaFilter; }
    bool skips_deblocking() const { return deblock_level() >= kNoDeblocking; }
    bool skips_luma_alf() const { return bits & kNoLumaAlf; }
    bool skips_chroma_alf() const { return bits & kNoChromaAlf; }
    bool skips_bdof() const { return bits & kNoBdof; }
    bool skips_dmvr() const { return bits & kNoDmvr; }

    int64_t bits;
};

// What only the decoder's caller gets to see of a picture.
struct vvrix_frame_desc {
    int64_t pts, opt;
    int sequence_index;  // counts the coded video sequences since the last flush
    vvrix_window conf_win;
    vvrix_vui vui;
    bool key_frame;
    int slice_type;   // of the first slice
    int md5_planes;   // how many of the digests the stream has given
    char md5[3][33];  // in hexadecimal
};

struct vvrix_output_position {
    int sequence;
    int64_t poc;

    auto operator<=>(const vvrix_output_position&) const = default;
};

struct vvrix_picture : POOLED<vvrix_picture> {
    // Blocks until the luma line is final: filtered, with its margins and its chroma line, and the motion of
    // its CTU row stored. Any line may be asked for; the top margin comes with line 0, the bottom one with
    // the last line.
    void wait_for_line(int line) const { progress.wait(0, line < 0 ? 0 : line); }
    bool has_line(int line) const { return progress.reached(0, line); }
    bool is_finished() const { return has_line(INT32_MAX); }
    vvrix_output_position output_position() const { return {desc.sequence_index, poc}; }

    uint8_t* plane[3];  // sample (0, 0), 64-byte aligned like every line
    int stride[3];      // Cb and Cr have the same
    vvrix_geometry geometry;
    int poc;
    bool is_reference;  // else it has neither margins nor a motion field
    vvrix_simp simp;

    // One entry per 8x8 luma block, covering whole CTUs; null unless is_reference. All zero where decoding
    // never came.
    vvrix_temporal_motion* temporal_motion_field;
    int temporal_motion_stride;
    int begun_ctb_rows = 0;  // behind them the motion field is zero, and its memory perhaps never touched

    PROGRESS progress;  // one counter, the last final luma line
    std::atomic<int64_t> decode_time_us;
    std::atomic<bool> is_damaged;
    vvrix_frame_desc desc;

    QX_ARRAY<uint8_t> frame_buffer;
    std::span<uint8_t> sample_memory;  // in frame_buffer, like the next
    vvrix_temporal_motion* motion_memory;
};

using vvrix_picture_ref = POOL_REF<vvrix_picture>;
using vvrix_frame_pool = POOL<vvrix_picture>;

// A picture without progress whose samples and motion are left over from another; null, with a message, when
// memory is short.
vvrix_picture_ref vvrix_new_picture(vvrix_frame_pool* pool, const vvrix_geometry& geometry,
                                    bool is_reference);
// A finished reference picture of intra blocks (H.266 8.3.4.2).
vvrix_picture_ref vvrix_new_grey_picture(vvrix_frame_pool* pool, const vvrix_geometry& geometry);

// Releases all that wait for the picture. The CTU rows that weren't decoded count as intra.
void vvrix_finish_picture(vvrix_picture* picture, int decoded_ctb_rows);
