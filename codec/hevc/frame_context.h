// One picture on its way through the decoder, with the buffers that decoding it needs.
#pragma once

#include <memory>
#include <vector>

#include "codec/common/bit_reader.h"
#include "codec/common/memory.h"
#include "codec/hevc/nal.h"
#include "codec/hevc/picture.h"
#include "codec/hevc/ref_manager.h"
#include "codec/hevc/row_pool.h"
#include "codec/hevc/slice_header.h"

struct DEBLOCK_PARAM;
struct HEVRIX_CONTEXT;
struct PRED_INFO_UNIT;
struct SAO_PARAM;

// A slice segment whose header has been parsed.
struct SLICE_SEGMENT {
    SLICE_HEADER header;
    RBSP_READER reader;  // at the first byte of the slice data
    // Bytes of slice data before each substream but the first, without emulation prevention.
    std::vector<int> entry_points;
};

struct FRAME_CONTEXT {
    const HEVRIX_LOG_CONTEXT* log;
    bool frame_parallel;  // other pictures are decoded at the same time
    bool stats_mode;

    // Of the access unit.
    NAL_TABLE nals;
    std::vector<uint32_t> coded_entry_points;  // scratch of the header step

    // The picture, set by the header step; none when the access unit holds none or it is skipped.
    PICTURE_REF picture;
    REF_PIC_SET rps;
    std::shared_ptr<const SPS> active_sps;
    std::shared_ptr<const PPS> active_pps;
    std::vector<SLICE_SEGMENT> slices;  // keeps its records from picture to picture
    int num_slices;

    // Sized for the active SPS by hevrix_frame_context_init.
    PICTURE_GEOMETRY geometry;
    PICTURE_LAYOUT layout;
    QX_ARRAY<PRED_INFO_UNIT> pred_info_grid;
    QX_ARRAY<SAO_PARAM> sao_params;          // per CTU
    QX_ARRAY<DEBLOCK_PARAM> deblock_params;  // per CTU

    std::unique_ptr<HEVRIX_CONTEXT> context;  // decodes the slices

    // Wavefront decoding, when it is on: the threads, and contexts for all CTU rows but the first.
    std::unique_ptr<ROW_POOL> row_pool;
    std::vector<std::unique_ptr<HEVRIX_CONTEXT>> row_contexts;
};

// Prepares the buffers for the next picture, from the active parameter sets. 0, or 1 after logging why.
int hevrix_frame_context_init(FRAME_CONTEXT* frame);

// Decodes the slices of the frame's picture. 0, or 1 when one is damaged, which is logged, or missing. The
// caller publishes the remaining progress.
int hevrix_decode_frame_data(FRAME_CONTEXT* frame);

// Whether the CTU rows of the picture can be decoded in parallel, and the function that does so.
bool is_wavefront_picture(const FRAME_CONTEXT& frame);
int hevrix_thread_decode_wpp_slice_data(FRAME_CONTEXT* frame);
