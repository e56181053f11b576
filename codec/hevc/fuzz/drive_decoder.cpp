/*
 * Feeds a stream to a decoder whose settings, interface and mid-stream event are drawn from a
 * CHOICES. run() cuts the stream into access units and gives each to decode(), which uses either
 * the one-step call or send and receive. Received frames wait in mHeld and are read again before
 * they are returned, the last of them after the decoder is gone.
 */
#include "codec/hevc/fuzz/drive_decoder.h"

#include <string>
#include <vector>

#include "codec/common/fuzz/choices.h"
#include "codec/hevc/decode_stream.h"
#include "codec/hevc/dsp/dsp.h"

namespace {

class DRIVER {
public:
    explicit DRIVER(CHOICES choices) : mChoices(choices) {
        // A draw of 0 gives one frame thread and no wavefront threads; options tested with == 1
        // stay off for it too.
        constexpr int kFrameThreads[] = {1, 1, 2, 8}, kWppThreads[] = {0, 0, 1, 4};
        INTERFACE_HEVRIX_PARAM param;
        Hevrix_dec_param_set_frame_threads(&param, kFrameThreads[choose(4)]);
        param.wpp_threads = kWppThreads[choose(4)];
        param.wpp_enable = param.wpp_threads > 0;
        param.error_resync = choose(2);
        param.output_method = choose(2);
        param.frame_statistics = choose(8) == 1;
        param.log_level = 0;
        mDecoder = Hevrix_dec_create(&param);
        if (choose(4) == 1) hevrix_cpu_sse42 = hevrix_cpu_avx2 = 0;
        mIsAsync = choose(2);
        mDropsFrames = choose(4) == 1;
    }

    ~DRIVER() {
        // The decoder goes first, so that the frames still held are read and returned after its
        // end.
        Hevrix_dec_destroy(mDecoder);
        while (!mHeld.empty()) return_oldest(nullptr);
    }

    void run(std::span<const uint8_t> stream) {
        enum { NOTHING, RESET, DRAIN, END };
        const uint32_t event = choose(4), event_at = choose(16);
        for (uint32_t i = 0; !stream.empty(); ++i) {
            if (i == event_at && event == RESET) Hevrix_dec_flush(mDecoder, 1);
            if (i == event_at && event == DRAIN) drain();
            // Leaves without draining, so that the destructor meets pictures in flight.
            if (i == event_at && event == END) return;
            int length = 0;
            const int offset =
                Hevrix_get_next_access_unit(stream.data(), static_cast<int>(stream.size()), &length);
            // No access unit begins in what is left; pictures still in the decoder are drained
            // below.
            if (length == 0) break;
            // In memory of its own, so that reading beyond it shows.
            const std::vector<uint8_t> unit(stream.begin() + offset, stream.begin() + offset + length);
            decode(unit, i);
            stream = stream.subspan(offset + length);
        }
        drain();
    }

private:
    uint32_t choose(uint32_t count) { return mChoices.choose(count); }

    void decode(const std::vector<uint8_t>& unit, uint32_t index) {
        INTERFACE_HEVRIX_QXPACKET packet = {};
        // With dropping on, units 1, 3, 5 and so on may be skipped, at a rate of one half.
        Hevrix_dec_packet_fill(&packet, unit.data(), static_cast<int>(unit.size()), mDropsFrames && index % 2,
                               mDropsFrames ? 0.5f : 0, index, 0);
        packet.timestamp3 = mDropsFrames ? ~0 : 0;
        if (mIsAsync) {
            Hevrix_dec_send_packet(mDecoder, &packet);
            receive();
        } else {
            INTERFACE_QXFRAME frame = {};
            Hevrix_dec_decode(mDecoder, &packet, &frame);
            look_at(frame);
        }
    }

    void drain() {
        Hevrix_dec_flush(mDecoder, 0);
        if (mIsAsync) return receive();
        const INTERFACE_HEVRIX_QXPACKET nothing = {};
        INTERFACE_QXFRAME frame = {};
        // An empty packet brings at most one picture, so it is repeated until none comes.
        do {
            Hevrix_dec_decode(mDecoder, &nothing, &frame);
            look_at(frame);
        } while (frame.got_frame);
    }

    void receive() {
        for (;;) {
            INTERFACE_QXFRAME frame = {};
            if (Hevrix_dec_receive_frame(mDecoder, &frame) != HEVRIX_OK) return;
            look_at(frame);
            mHeld.push_back(frame);
            // At most three frames stay held between calls, well below the 30 at which sending is
            // refused.
            if (mHeld.size() > 3) return_oldest(mDecoder);
        }
    }

    void return_oldest(DEC_CONTEXT* decoder) {
        look_at(mHeld.front());
        Hevrix_dec_return_frame(decoder, &mHeld.front());
        mHeld.erase(mHeld.begin());
    }

    void look_at(const INTERFACE_QXFRAME& frame) {
        // Packing reads the visible samples, which shows a sanitizer memory that was freed too
        // early.
        if (frame.got_frame) pack_planes(frame, &mSamples);
    }

    CHOICES mChoices;
    DEC_CONTEXT* mDecoder;
    bool mIsAsync, mDropsFrames;
    std::vector<INTERFACE_QXFRAME> mHeld;
    std::string mSamples;
};

}  // namespace

void drive_decoder(std::span<const uint8_t> stream) { DRIVER(CHOICES(stream)).run(stream); }
