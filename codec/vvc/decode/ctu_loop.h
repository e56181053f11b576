// Decodes the CTUs of slice data in the order of the stream (H.266 7.3.11.1), up to where deblocking begins.
#pragma once

#include <span>

#include "codec/vvc/ctu/cabac.h"
#include "codec/vvc/ctu/ctu_decoder.h"
#include "codec/vvc/decode/frame_context.h"
#include "codec/vvc/dsp/cpu.h"

// What the CTU loops of one picture hand on to each other.
struct vvrix_ctu_exchange {
    vvrix_ctu_borders borders;
    QX_ARRAY<vvrix_cabac_contexts> wpp_saved_contexts;  // by CTU row: as its first CTU in the tile left them
};

// It goes on where it stopped, so any thread may take the next turn. A picture has one, or several that share
// out the rows of a wavefront.
class vvrix_ctu_loop {
public:
    explicit vvrix_ctu_loop(const vvrix_cpu_info& cpu) : mDecoder(cpu.has_avx2) {}

    // With seeks_rows it finds each row by the frame's entry points, else behind the one before.
    void start_picture(const vvrix_frame_context* frame, vvrix_ctu_exchange* exchange, bool seeks_rows);

    // Decodes CTUs of one run whose neighbours above are decoded. Returns result bits.
    int decode(std::span<vvrix_ctu> ctus);

private:
    void begin_run(const vvrix_ctu& first);
    bool decode_ctu(vvrix_ctu* ctu);
    int end_run(const vvrix_ctu& last);

    vvrix_ctu_decoder mDecoder;
    vvrix_cabac_decoder mCabac;
    const vvrix_frame_context* mFrame = nullptr;
    vvrix_ctu_exchange* mExchange = nullptr;
    bool mSeeksRows = false;
    const vvrix_slice* mSlice = nullptr;
    int64_t mSubstream = 0;  // where it begins in the slice's data
};
