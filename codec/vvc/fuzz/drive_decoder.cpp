/*
 * Runs a decoder over one stream in a way that the stream's own bytes select. The constructor
 * picks options and interface, run() sends the access units one by one with at most one
 * disturbance on the way, and receive() takes pictures and reads their samples. In the
 * asynchronous interface a few pictures are held back, to be read again once the decoder is gone.
 */
#include "codec/vvc/fuzz/drive_decoder.h"

#include <deque>

#include "codec/common/fuzz/choices.h"
#include "codec/vvc/decode_stream.h"

namespace {

class driver {
public:
    explicit driver(CHOICES choices) : mChoices(choices) {
        constexpr int kThreads[] = {1, 1, 2, 5}, kMethods[] = {1, 0, 3, 6};
        // Chosen in a statement of its own, because the order in which function arguments are
        // evaluated isn't fixed. Within the braces below it is, so the same bytes give the same
        // options.
        const bool simd = choose(4) != 1;
        mDecoder = vvrix_make_decoder({{"threads", kThreads[choose(4)]},
                                       {"output_method", kMethods[choose(4)]},
                                       {"parallel_frames", choose(4) == 1 ? 2 : 8},
                                       {"md5_check", choose(8) == 1},
                                       {"only_first_frame", choose(8) == 1}},
                                      simd);
        mIsAsync = choose(2);
        if (choose(4) == 1) {
            vvrixdec_set_packet_float_info(mPacket.get(), "drop_rate", 0.3);
            vvrixdec_set_packet_integer_info(mPacket.get(), "simp", choose(64) | choose(16) << 12);
        }
    }

    // The decoder goes first, so that the held pictures have to outlive it.
    ~driver() {
        mDecoder.reset();
        for (const vvrix_frame_ptr& frame : mHeld) look_at(frame.get());
    }

    void run(std::span<const uint8_t> stream) {
        enum { kNothing, kReset, kDrain, kEnd };
        const int event = choose(4), event_at = choose(16);
        int index = 0;
        for (const std::span<const uint8_t> unit : vvrix_access_units(stream)) {
            if (index == event_at && event == kReset) vvrixdec_flush(mDecoder.get(), 1);
            if (index == event_at && event == kDrain) drain();
            // Leaves without draining, so the decoder is destroyed with whatever it still has in
            // progress.
            if (index == event_at && event == kEnd) return;
            // In memory of its own, so that reading beyond it shows.
            const std::vector<uint8_t> copy(unit.begin(), unit.end());
            vvrix_fill_packet(mPacket.get(), copy, index++);
            if (mIsAsync) vvrixdec_send_packet(mDecoder.get(), mPacket.get());
            receive();
        }
        drain();
    }

private:
    int choose(int count) { return static_cast<int>(mChoices.choose(count)); }

    void drain() {
        vvrixdec_flush(mDecoder.get(), 0);
        // The empty packet replaces the last unit, so that further calls of vvrixdec_decode bring
        // no new data.
        vvrix_fill_packet(mPacket.get(), {}, 0);
        while (receive()) {
        }
        if (mIsAsync) vvrixdec_flush_keep_buffer(mDecoder.get());  // nothing can be sent while it drains
    }

    // False when another call would bring nothing.
    bool receive() {
        vvrix_frame_ptr frame(vvrixdec_alloc_frame());
        vvrixdec_dump_decoding_status(mDecoder.get(), frame.get());
        const int result = mIsAsync ? vvrixdec_get_frame(mDecoder.get(), frame.get())
                                    : vvrixdec_decode(mDecoder.get(), mPacket.get(), frame.get());
        // An error without a picture still counts as progress, so drain() goes on until a call
        // gives neither.
        if (!vvrixdec_get_frame_integer_info(frame.get(), "got_frame", 0)) return result == VVRIXDEC_ERROR;
        look_at(frame.get());
        if (mIsAsync) mHeld.push_back(std::move(frame));
        // Keeps the last three pictures and frees older ones while the decoder is running.
        if (mHeld.size() > 3) mHeld.pop_front();
        return true;
    }

    // Packing reads the planes' samples, which is all that is wanted; nobody looks at the result.
    void look_at(const vvrixdec_frame* frame) { vvrix_pack_planes(frame, &mSamples); }

    CHOICES mChoices;
    vvrix_handle_ptr mDecoder;
    const vvrix_packet_ptr mPacket{vvrixdec_alloc_packet()};
    bool mIsAsync;
    std::deque<vvrix_frame_ptr> mHeld;
    std::string mSamples;
};

}  // namespace

void vvrix_drive_decoder(std::span<const uint8_t> stream) {
    vvrix_set_log_callback(nullptr, nullptr, VVRIX_LOG_NONE);
    driver(CHOICES(stream)).run(stream);
}
