// Takes a picture from decoded CTU rows to finished lines: deblocking, SAO, ALF, margins and progress.
//
// Deblocking the next row still changes a row's last lines, so all that follows it works on bands: from ALF's
// virtual boundary 4 luma lines above a row to that 4 lines above the next.
#pragma once

#include "codec/vvc/decode/frame_context.h"
#include "codec/vvc/dsp/deblock.h"
#include "codec/vvc/stages/band_filter.h"

class vvrix_loop_filter {
public:
    explicit vvrix_loop_filter(const vvrix_cpu_info& cpu);

    bool start_picture(const vvrix_frame_context* frame);  // false when memory is short

    // For each CTU row in turn, once it is decoded. The rows below may be being decoded meanwhile. The last
    // row's progress is left to vvrix_finish_picture.
    void filter_row(int row);

private:
    void deblock(const vvrix_ctu& ctu, vvrix_edge_direction direction) const;
    void finish_band(int row);

    vvrix_dsp_deblock mDeblock;
    vvrix_band_filter mBands;
    const vvrix_frame_context* mFrame = nullptr;
};
