/*
 * Decodes VVC packets through the vvrixdec library behind the OwnBackend interface. openVvcBackend
 * reads the NAL framing from the stream's extradata, creates the library's decoder from the
 * options and hands both to a VvcBackend. From there a packet is turned into an Annex B access
 * unit and sent, and the decoder is then asked for pictures until it has none ready. A picture is
 * described in the frame of the base class and lent to the handler together with the record that
 * owns its memory.
 */
#include <cstdarg>
#include <mutex>

#include "codec/vvc/vvrixdec.h"
#include "engine/decode/OwnBackend.h"
#include "engine/player/AVNode.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "vvc_backend";

// The decoder's own defaults hold where the option isn't above 0.
constexpr struct {
    uint32_t option;
    const char* key;
} kSettings[] = {
    {option::kVvcThreadNum, "threads"},
    {option::kVvcWppMode, "wpp_mode"},
    {option::kVvcParallelFrames, "parallel_frames"},
    {option::kVvcAdvancedSimd, "advanced_simd"},
    {option::kVvcLowLatency, "output_method"},
};

// The destroy function is part of the type, so the pointer needs no room for a deleter. The
// unique_ptr calls it through integral_constant's conversion to the function pointer, and not for
// null.
template <class T, void (*destroy)(T*)>
using Owner = std::unique_ptr<T, std::integral_constant<void (*)(T*), destroy>>;

// The format isn't expanded. The first variable argument is read as the finished text, so a call
// has to pass a C string there.
void logLine(void* /*user*/, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    AV_LOG(level == VVRIX_LOG_ERROR ? plinthkit::kLogError : plinthkit::kLogWarning, nullptr, "%s",
           va_arg(arguments, const char*));
    va_end(arguments);
}

// Releasing the record returns the picture, also when the decoder is gone.
struct LentPicture {
    // The last argument is a plane index, as linesize in describe() shows. Values of the whole
    // picture are asked for with 0.
    int64_t operator[](const char* key) const { return vvrixdec_get_frame_integer_info(frame.get(), key, 0); }

    Owner<vvrixdec_frame, vvrixdec_release_frame> frame{vvrixdec_alloc_frame()};
};

class VvcBackend final : public OwnBackend {
public:
    VvcBackend(NalFraming framing, vvrixdec_handle* decoder)
        : OwnBackend(std::move(framing)), mDecoder(decoder) {}

    DecoderKind kind() const override { return DecoderKind::kOwnVvc; }

    bool decode(const AVPacket& packet, const FrameHandler& onFrame) override {
        const bool isSent = send(packet, false);
        // Pictures are fetched first and the result of sending is looked at second. With the
        // operands swapped, a failed send would leave finished pictures in the decoder.
        return receive(onFrame) && isSent;
    }
    // The picture stays a reference when it is drained, but it must not overtake those that lead it.
    bool decodeFirst(const AVPacket& packet, const FrameHandler& onFrame) override {
        bool isSent = send(packet, true);
        // A packet without bytes asks for the pictures held so far. It follows only a successful
        // send, and only a picture that nothing later in the stream has to precede on the screen.
        if (isSent && mFraming.isShownFirst(bytesOf(packet))) isSent = sendBytes({}, 0);
        return receive(onFrame) && isSent;
    }
    void drain(const FrameHandler& onFrame) override {
        vvrixdec_flush(mDecoder.get(), 0);
        receive(onFrame);
    }
    void flush() override { vvrixdec_flush_keep_buffer(mDecoder.get()); }

private:
    bool send(const AVPacket& packet, bool withParameterSets) {
        const Bytes accessUnit = toAnnexB(packet, withParameterSets);
        // An empty unit must not get as far as sendBytes(), where no bytes mean draining, as in
        // decodeFirst().
        if (accessUnit.empty()) return false;
        return sendBytes(accessUnit, packet.pts);
    }

    // mPacket is used again for each send, so all three fields are written every time. It points
    // to the caller's bytes, which have to stay valid during the call.
    bool sendBytes(Bytes accessUnit, int64_t pts) {
        vvrixdec_set_packet_pointer_info(mPacket.get(), "bs", accessUnit.data());
        vvrixdec_set_packet_integer_info(mPacket.get(), "bs_len", static_cast<int64_t>(accessUnit.size()));
        vvrixdec_set_packet_integer_info(mPacket.get(), "pts", pts);
        return vvrixdec_send_packet(mDecoder.get(), mPacket.get()) == VVRIXDEC_OK;
    }

    // Good pictures may follow those that failed.
    bool receive(const FrameHandler& onFrame) {
        constexpr int kMaxErrors = 32;
        // Errors are counted over the whole call and a good picture doesn't reset them. Two
        // errors, three pictures and then nothing more gives false, though the three were handed
        // on. The 32nd error ends the loop, so a decoder that answers with nothing but errors
        // can't hold the thread.
        for (int errors = 0; errors < kMaxErrors;) {
            // The record is gone only after it was lent. One that got no picture stays for the
            // next call.
            if (!mNext) mNext = std::make_unique<LentPicture>();
            const int result = vvrixdec_get_frame(mDecoder.get(), mNext->frame.get());
            if (result == VVRIXDEC_ERROR) {
                ++errors;
            } else if (result == VVRIXDEC_OK) {
                // This has to come before lend(), which takes the record away. The plane pointers
                // put into mFrame point to memory that the record keeps.
                describe(*mNext);
                lend(std::move(mNext), onFrame);
            } else {
                return errors == 0;
            }
        }
        return false;
    }

    void describe(const LentPicture& picture) {
        mFrame->format = AV_PIX_FMT_YUV420P;
        mFrame->width = static_cast<int>(picture["width"]);
        mFrame->height = static_cast<int>(picture["height"]);
        mFrame->sample_aspect_ratio = {static_cast<int>(picture["sar_width"]),
                                       static_cast<int>(picture["sar_height"])};
        mFrame->pts = picture["pts"];
        for (int plane = 0; plane < 3; ++plane) {
            const vvrixdec_frame* frame = picture.frame.get();
            mFrame->data[plane] =
                static_cast<uint8_t*>(vvrixdec_get_frame_pointer_info(frame, "data", plane));
            mFrame->linesize[plane] =
                static_cast<int>(vvrixdec_get_frame_integer_info(frame, "linesize", plane));
        }
        setColours(picture["color_primaries"], picture["color_trc"], picture["color_space"],
                   picture["video_full_range_flag"]);
        setPictureType(picture["slice_type"]);
    }

    // Members are destroyed in reverse order, so the spare record and the packet are released
    // before the decoder.
    const Owner<vvrixdec_handle, vvrixdec_destroy> mDecoder;
    const Owner<vvrixdec_packet, vvrixdec_release_packet> mPacket{vvrixdec_alloc_packet()};
    std::unique_ptr<LentPicture> mNext;
};

}  // namespace

std::unique_ptr<CodecBackend> openVvcBackend(AVBuffer& parameter, AVValue& options) {
    static std::once_flag hasLog;
    std::call_once(hasLog, vvrix_set_log_callback, logLine, nullptr, VVRIX_LOG_WARNING);

    std::optional<NalFraming> framing = NalFraming::parse(CodecId::kVvc, extradataOf(parameter));
    const Owner<vvrixdec_param, vvrixdec_release_param> settings(vvrixdec_get_default_param());
    if (!framing || !settings) return nullptr;
    // The default for threads is set ahead of the loop, so that kVvcThreadNum replaces it when it
    // is above 0.
    vvrixdec_set_param_integer_info(settings.get(), "threads", usableThreads(INT32_MAX));
    const auto config = refValue<AVConfig>(options, key::kConfig);
    for (const auto& setting : kSettings) {
        const int32_t value = config ? config->getIntValue(setting.option, 0) : 0;
        if (value > 0) vvrixdec_set_param_integer_info(settings.get(), setting.key, value);
    }
    vvrixdec_handle* decoder = vvrixdec_create(settings.get());
    return decoder ? std::make_unique<VvcBackend>(std::move(*framing), decoder) : nullptr;
}

}  // namespace com::zq::qxm::player
