// Decoded pictures: their planes, what later pictures read of them, and how far their decoding has come.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "codec/common/memory.h"
#include "codec/common/pool.h"
#include "codec/common/progress.h"
#include "codec/hevc/decode_flags.h"
#include "codec/hevc/parameter_sets.h"
#include "codec/hevc/statistics.h"

struct PRED_INFO_UNIT;

// Sizes that follow from the SPS. Every decoding context carries a copy.
struct PICTURE_GEOMETRY {
    int bit_depth;         // 8 or 10, all planes
    int bytes_per_sample;  // 1 or 2
    int chroma_format_idc;
    int pic_width, pic_height;   // luma samples
    int shift_x[3], shift_y[3];  // per plane: 0 for luma, 1 for the chroma planes of 4:2:0
    int CtbLog2SizeY, CtbSizeY;
    int MinCbLog2SizeY;
    int PicWidthInCtbsY, PicHeightInCtbsY, PicSizeInCtbsY;
    int grid_stride, grid_rows;  // the prediction-info grid, in 4x4 units; covers whole CTBs
    int col_grid_stride;         // the collocated grid, in 16x16 cells
    int QpBdOffsetY, QpBdOffsetC;

    bool operator==(const PICTURE_GEOMETRY&) const = default;
};

// Every plane has a margin that repeats its edge samples: so many for luma, half of that for chroma.
constexpr int kMarginX = 64, kMarginY = 34;

// Where the planes lie in a picture's buffer.
struct PICTURE_LAYOUT {
    int linesize[3];         // bytes
    size_t plane_offset[3];  // of sample (0, 0), in bytes
    size_t frame_buffer_size;

    bool operator==(const PICTURE_LAYOUT&) const = default;
};

// How the decoder's caller sees a picture.
struct PICTURE_OUTPUT_INFO {
    int left, top, width, height;  // the conformance window, in luma samples
    VUI_PARAMETERS vui;
    int slice_type;  // of the first slice segment
    int packet_size;
    int64_t pts, timestamp2;
};

// A picture and its buffers; pooled, so a running stream allocates nothing. Held through PICTURE_REF.
struct DPB_PICTURE : POOLED<DPB_PICTURE> {
    uint8_t* plane[3];  // sample (0, 0)
    int linesize[3];    // bytes
    int poc;
    int seq_id;  // counts coded video sequences; pictures of different ones never refer to each other
    uint8_t decode_flags;  // HEVRIX_SKIP_...

    // The reference lists of the slice being decoded, written by the thread that decodes this picture.
    DPB_PICTURE* ref_list[2][kMaxRefs];
    int ref_poc[2][kMaxRefs];
    uint8_t ref_is_lt[2][kMaxRefs];

    // What deblocking and the motion derivation of later pictures read.
    PRED_INFO_UNIT* col_info_grid;          // one unit per 16x16 luma block, col_grid_stride per row
    int32_t (*ctb_ref_poc)[2][kMaxRefs];    // per CTB
    uint8_t (*ctb_ref_is_lt)[2][kMaxRefs];  // per CTB

    PICTURE_STATISTICS* statistics;  // null unless the decoder gathers statistics

    // Progress, see progress_wait: two counters per CTU column.
    int progress_columns;
    PROGRESS progress;

    std::atomic<bool> failed;  // some of its samples are missing or wrong
    PICTURE_GEOMETRY geometry;
    PICTURE_LAYOUT layout;
    PICTURE_OUTPUT_INFO output;

    // Private to picture.cpp.
    std::unique_ptr<uint8_t, QX_FREE> frame_buffer;
    std::unique_ptr<uint8_t, QX_FREE> info_buffer;
    std::unique_ptr<uint8_t, QX_FREE> statistics_buffer;
};

using PICTURE_REF = POOL_REF<DPB_PICTURE>;
using FRAME_CACHE = POOL<DPB_PICTURE>;

// A picture with its buffers, no progress made and its planes' contents undefined; null when memory is short.
PICTURE_REF take_picture(const HEVRIX_LOG_CONTEXT* log, FRAME_CACHE* cache, const PICTURE_GEOMETRY& geometry,
                         const PICTURE_LAYOUT& layout, bool with_statistics);

// Prepares the statistics of a new picture, whose blocks count as predicted like its first slice until
// decoded.
void clear_statistics(PICTURE_STATISTICS* statistics, int slice_type, bool is_low_delay);
// Completes them for the caller, once: the areas become shares of the picture.
void finish_statistics(const DPB_PICTURE& picture);

// Progress of a picture, per CTU column and of two kinds. A counter holds the last finished luma line: -1 at
// the start, INT_MAX when the picture is complete or has failed, so that nobody waits for ever.
enum {
    PROGRESS_DECODED = 0,  // decoded, not filtered: for the next CTU row of the same picture
    PROGRESS_FINAL = 1,    // filtered, with its margins: for other pictures
};

// Blocks until the line is finished. 0, or 1 for a column beyond the picture.
int progress_wait(DPB_PICTURE* picture, int column, int line, int kind);
// Doesn't block: 0 when the line is finished, else 1.
int progress_check(DPB_PICTURE* picture, int column, int line, int kind);
void progress_publish(DPB_PICTURE* picture, int first_column, int end_column, int line, int kind);
// Opens both kinds for all columns.
void progress_finish(DPB_PICTURE* picture);
