// Takes packets and gives pictures in output order, one call at a time. A packet's headers are read at once;
// its CTUs are decoded on the caller's thread, or by workers while further packets come in. Its result and
// the picture that was due with it come out when it has become the oldest in flight and is finished.
#pragma once

#include <memory>
#include <vector>

#include "codec/vvc/decode/stream.h"
#include "codec/vvc/decode/thread_manager.h"

class vvrix_decoder {
public:
    // The parameters are normalised, here and in configure.
    vvrix_decoder(const vvrixdec_param& param, const vvrix_cpu_info& cpu);
    ~vvrix_decoder() { reset(); }

    bool start_threads(vvrix_held_log* log);
    // False, and nothing changes, when the parameters need another decoder.
    bool configure(const vvrixdec_param& param);
    const vvrixdec_param& param() const { return mParam; }

    // Returns result bits. A call that fails delivers nothing and keeps its picture for the next.
    int decode(const vvrixdec_packet& packet, vvrix_picture_ref* delivered);
    // Without waiting, and without a packet: for callers that take more than one picture at a time.
    int retire_finished();
    vvrix_picture_ref take_due();  // null when the next picture is not finished
    // Discards all pictures.
    void reset();

    vvrix_stream& stream() { return mStream; }
    // Appends all pictures that have arrived and are still to be delivered.
    void list_pictures(std::vector<const vvrix_picture*>* pictures) const;

private:
    struct flight {
        std::unique_ptr<vvrix_picture_job> job;
        vvrix_picture_ref output;
    };

    void submit(const vvrixdec_packet& packet);
    int choose_lanes(const vvrix_frame_context& frame, int* result);
    int retire_oldest();
    int drain();
    void limit_backlog();

    vvrixdec_param mParam;
    vvrix_stream mStream;
    std::vector<flight> mFlights;  // first those in flight, oldest first, then the idle ones
    int mInFlight = 0;
    std::vector<vvrix_picture_ref> mDue;             // for delivery, in this order
    std::unique_ptr<vvrix_thread_manager> mThreads;  // null when the caller's thread decodes
};
