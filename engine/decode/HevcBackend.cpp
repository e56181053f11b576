/*
 * Decodes H.265 with the hevrix decoder behind the CodecBackend interface. openHevcBackend()
 * parses the extra data, creates the decoder and wraps both in a HevcBackend. Each packet is
 * turned into Annex B form and sent; receive() then takes out the pictures that are ready,
 * describes each in the shared mFrame and lends it to the handler without copying its planes.
 */
#include <algorithm>
#include <cstdarg>

#include "codec/hevc/hevrix.h"
#include "engine/decode/OwnBackend.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "hevc_backend";
// A container may not tell the size, and it may grow later.
constexpr int kThreadsForUnknownSize = 3, kMinThreads = 2;

int logLine(void* /*user*/, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    AV_LOG(level == HEVRIX_LOG_ERROR ? plinthkit::kLogError : plinthkit::kLogWarning, nullptr, "%s",
           va_arg(arguments, const char*));
    va_end(arguments);
    return 0;
}

struct LentPicture {
    // The body runs before the members are destroyed, so the decoder still exists when the picture
    // goes back to it. The last picture out may be what destroys the decoder, on whichever thread
    // drops it.
    ~LentPicture() { Hevrix_dec_return_frame(decoder.get(), &frame); }

    std::shared_ptr<DEC_CONTEXT> decoder;
    INTERFACE_QXFRAME frame;
};

class HevcBackend final : public OwnBackend {
public:
    HevcBackend(NalFraming framing, DEC_CONTEXT* decoder)
        : OwnBackend(std::move(framing)), mDecoder(decoder, Hevrix_dec_destroy) {}

    DecoderKind kind() const override { return DecoderKind::kOwnHevc; }

    bool decode(const AVPacket& packet, const FrameHandler& onFrame) override {
        return send(toAnnexB(packet, false), packet.pts) && receive(onFrame);
    }
    // The picture stays a reference when it is drained.
    bool decodeFirst(const AVPacket& packet, const FrameHandler& onFrame) override {
        if (!send(toAnnexB(packet, true), packet.pts)) return false;
        const INTERFACE_HEVRIX_QXPACKET nothing = {};
        // The empty packet makes the decoder give out the picture just sent. Unlike drain(), this
        // doesn't set the end of the stream, so more packets may follow without a flush.
        return Hevrix_dec_send_packet(mDecoder.get(), &nothing) == HEVRIX_OK && receive(onFrame);
    }
    void drain(const FrameHandler& onFrame) override {
        Hevrix_dec_set_eos(mDecoder.get());
        receive(onFrame);
    }
    void flush() override { Hevrix_dec_flush(mDecoder.get(), 1); }

private:
    bool send(Bytes accessUnit, int64_t pts) {
        INTERFACE_HEVRIX_QXPACKET packet = {};
        Hevrix_dec_packet_fill(&packet, accessUnit.data(), static_cast<int>(accessUnit.size()), 0, 0, pts, 0);
        // An empty access unit must not get through: to the decoder it would be the draining
        // packet of decodeFirst().
        return !accessUnit.empty() && Hevrix_dec_send_packet(mDecoder.get(), &packet) == HEVRIX_OK;
    }

    bool receive(const FrameHandler& onFrame) {
        INTERFACE_QXFRAME picture = {};
        int result = HEVRIX_OK;
        while ((result = Hevrix_dec_receive_frame(mDecoder.get(), &picture)) == HEVRIX_OK) {
            // This comes before lend(), which makes the frame's buffer reference from the plane
            // pointers set here.
            describe(picture);
            lend(std::unique_ptr<LentPicture>(new LentPicture{mDecoder, picture}), onFrame);
        }
        // The loop also ends when the decoder merely has no picture ready, which is no failure.
        return result != HEVRIX_FAILED;
    }

    void describe(const INTERFACE_QXFRAME& picture) {
        mFrame->format = picture.bit_depth > 8 ? AV_PIX_FMT_YUV420P10LE : AV_PIX_FMT_YUV420P;
        mFrame->width = picture.width;
        mFrame->height = picture.height;
        mFrame->sample_aspect_ratio = {picture.sar_width, picture.sar_height};
        mFrame->pts = picture.pts;
        for (int plane = 0; plane < 3; ++plane) {
            mFrame->data[plane] = picture.plane[plane];
            mFrame->linesize[plane] = picture.linesize[plane];
        }
        setColours(picture.colour_primaries, picture.transfer_characteristics, picture.matrix_coeffs,
                   picture.video_full_range_flag);
        setPictureType(picture.slice_type);
    }

    const std::shared_ptr<DEC_CONTEXT> mDecoder;
};

}  // namespace

std::unique_ptr<CodecBackend> openHevcBackend(AVBuffer& parameter, AVValue& options) {
    std::optional<NalFraming> framing = NalFraming::parse(CodecId::kHevc, extradataOf(parameter));
    if (!framing) return nullptr;
    INTERFACE_HEVRIX_PARAM settings;
    const int32_t width = parameter.getIntValue(key::kWidth, 0),
                  height = parameter.getIntValue(key::kHeight, 0);
    // 1280x720 needs one thread by its size and is raised to 2; 3840x2160 needs 8. Neither the
    // minimum nor the number for an unknown size heeds the cores, so usableThreads() limits the
    // result again: a single core still gets 1.
    const int threads = width > 0 ? std::max(threadsFor(width, height), kMinThreads) : kThreadsForUnknownSize;
    Hevrix_dec_param_set_frame_threads(&settings, usableThreads(threads));
    Hevrix_dec_param_set_output_method(&settings, options.getIntValue(option::kRjCodecLowLatency, 0) > 0);
    Hevrix_dec_param_set_log_level(&settings, HEVRIX_LOG_WARNING);
    DEC_CONTEXT* decoder = Hevrix_dec_create(&settings);
    if (!decoder) return nullptr;
    Hevrix_dec_set_log_callback(decoder, logLine);
    return std::make_unique<HevcBackend>(std::move(*framing), decoder);
}

}  // namespace com::zq::qxm::player
