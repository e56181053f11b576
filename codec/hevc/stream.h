// What a stream's headers build up from access unit to access unit, and the step that reads them. Runs on the
// caller's thread, in decoding order.
#pragma once

#include "codec/hevc/frame_context.h"
#include "codec/hevc/hevrix.h"
#include "codec/hevc/ref_manager.h"

using ACCESS_UNIT = INTERFACE_HEVRIX_QXPACKET;

struct STREAM_CONTEXT {
    const HEVRIX_LOG_CONTEXT* log = nullptr;
    const std::shared_ptr<FRAME_CACHE> frame_cache = std::make_shared<FRAME_CACHE>();

    PARAMETER_SETS sets;
    REF_MANAGER dpb;
    int prev_tid0_poc = 0;
    int seq_id = 0;    // counts coded video sequences
    int irap_poc = 0;  // of the picture that began the sequence
    int started_pictures = 0;
    bool after_end_of_sequence = true;  // the next CRA picture begins a sequence

    float drop_rate = 0;
    int dropped_pictures = 0, kept_pictures = 0;  // since the rate last changed
};

// Reads the access unit's headers into the frame context: parameter sets, SEI messages, and the slices of one
// picture, which is started. 0, or 1 after logging what was refused; a picture may have been started even
// then. output gets the picture that is due for output, if any; it may be the new one.
int hevrix_decode_frame_header(STREAM_CONTEXT* stream, FRAME_CONTEXT* frame, const ACCESS_UNIT& unit,
                               PICTURE_REF* output);
