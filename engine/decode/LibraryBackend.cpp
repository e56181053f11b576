/*
 * Decodes sound and video with libavcodec behind the CodecBackend interface. openLibraryBackend()
 * finds the codec, copies the stream's parameters and opens a context with one thread. Packets
 * pass through send(), which hands out what is ready in one reused frame. For a first key frame,
 * decodeFirst() drains the picture at once, learns its size from the context and may replace that
 * context by one with more threads.
 */
#include <algorithm>
#include <cstring>
#include <thread>

#include "engine/decode/CodecBackend.h"
#include "engine/decode/MappedPictures.h"
#include "engine/demux/MediaLibrary.h"
#include "engine/demux/TrackFormat.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVOsWrapper.h"
#include "runtime/engine/FFAVFrameBufferPool.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMaxPixels = 8192 * 4352;  // level 6.2
constexpr int kMaxThreads = 8;
// Each frame thread costs a picture of delay and of memory, so there are only as many as the size needs.
constexpr int64_t kPixelsPerThread = 1920 * 1088 / 2;

using ContextPtr = std::unique_ptr<AVCodecContext, LibraryDeleter<avcodec_free_context>>;
using ParametersPtr = std::unique_ptr<AVCodecParameters, LibraryDeleter<avcodec_parameters_free>>;

class LibraryBackend final : public CodecBackend {
public:
    LibraryBackend(const AVCodec& codec, AVBuffer& parameter);

    bool open(int threads);

    DecoderKind kind() const override;
    // The library marks an unknown profile with a negative number; that becomes 0, the answer of
    // the base class.
    int32_t profile() const override { return std::max(mContext->profile, 0); }

    bool decode(const AVPacket& packet, const FrameHandler& onFrame) override {
        return send(&packet, onFrame);
    }
    bool decodeFirst(const AVPacket& packet, const FrameHandler& onFrame) override;
    void drain(const FrameHandler& onFrame) override { send(nullptr, onFrame); }
    void flush() override { avcodec_flush_buffers(mContext.get()); }
    void showUnfinished(bool shows) override {
        mContext->flags &= ~AV_CODEC_FLAG_OUTPUT_CORRUPT;
        if (shows) mContext->flags |= AV_CODEC_FLAG_OUTPUT_CORRUPT;
    }

private:
    bool send(const AVPacket* packet, const FrameHandler& onFrame);

    const AVCodec& mCodec;
    const ParametersPtr mParameters{avcodec_parameters_alloc()};
    const FramePtr mFrame = makeFrame();
    // Which of the two serves; they outlive mContext, which points to it.
    const bool mUsesEnginePool = getGlobalIntValue(QxGlobalConfig::kEnableMemoryPool, 0) != 0;
    ffmpeg::FFGetBufferContext mEnginePool;
    MappedPictures mPictures;
    ContextPtr mContext;
    int mThreads = 0;
};

LibraryBackend::LibraryBackend(const AVCodec& codec, AVBuffer& parameter) : mCodec(codec) {
    AVCodecParameters& own = *mParameters;
    // The size isn't among the values copied, so the context learns it from the extra data or the
    // stream itself.
    own.codec_type = codec.type;
    own.codec_id = codec.id;
    own.sample_rate = parameter.getIntValue(key::kSampleRate, 0);
    own.bits_per_coded_sample = parameter.getIntValue(key::kBitsPerCodedSample, 0);
    own.block_align = parameter.getIntValue(key::kBlockAlign, 0);
    if (const int32_t channels = parameter.getIntValue(key::kChannels, 0); channels > 0)
        av_channel_layout_default(&own.ch_layout, channels);

    const Bytes extradata = extradataOf(parameter);
    if (extradata.empty()) return;
    // The library's bit readers may read past the end, so it demands zeroed padding there. The
    // memory must come from its own allocator, because avcodec_parameters_free() releases it.
    own.extradata = static_cast<uint8_t*>(av_mallocz(extradata.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!own.extradata) return;
    std::ranges::copy(extradata, own.extradata);
    own.extradata_size = static_cast<int>(extradata.size());
}

bool LibraryBackend::open(int threads) {
    ContextPtr context(avcodec_alloc_context3(&mCodec));
    if (!context || avcodec_parameters_to_context(context.get(), mParameters.get()) < 0) return false;
    // Keeps what showUnfinished() has set when a second context takes over.
    if (mContext) context->flags = mContext->flags;
    context->pkt_timebase = {1, 1000};
    context->max_pixels = kMaxPixels;
    context->thread_count = threads;
    attachCodecLog(context.get());
    mEnginePool.install(context.get(), &mCodec, mUsesEnginePool);
    if (!mUsesEnginePool) mPictures.install(*context, mCodec);
    if (avcodec_open2(context.get(), &mCodec, nullptr) < 0) return false;
    // Only now does the old context go. Any failure above leaves it and mThreads as they were, and
    // decodeFirst() counts on that to carry on with it.
    mContext = std::move(context);
    mThreads = threads;
    return true;
}

DecoderKind LibraryBackend::kind() const {
    switch (mCodec.id) {
        case AV_CODEC_ID_HEVC:
            return DecoderKind::kLibraryHevc;
        case AV_CODEC_ID_AAC:
            return DecoderKind::kLibraryAac;
        case AV_CODEC_ID_AAC_LATM:
            return DecoderKind::kLibraryAacLatm;
        default:
            // Other sound codecs have no kind of their own: MP3, for one, answers kNone.
            return mCodec.type == AVMEDIA_TYPE_VIDEO ? DecoderKind::kLibraryH264 : DecoderKind::kNone;
    }
}

bool LibraryBackend::send(const AVPacket* packet, const FrameHandler& onFrame) {
    // A null packet starts draining. Otherwise there is room for the packet, since the call before
    // normally read until EAGAIN.
    const bool isAccepted = avcodec_send_packet(mContext.get(), packet) >= 0;
    // An error doesn't end what the decoder has to give, but it could go on for ever.
    for (int errors = 0; errors <= kMaxThreads;) {
        const int result = avcodec_receive_frame(mContext.get(), mFrame.get());
        if (result == AVERROR(EAGAIN) || result == AVERROR_EOF) return isAccepted && errors == 0;
        if (result < 0) {
            // With frame threads, several earlier packets may each report an error here. Up to 8
            // are passed over to reach the pictures behind them; the ninth ends the loop.
            ++errors;
            continue;
        }
        onFrame(mFrame.get());
        av_frame_unref(mFrame.get());
    }
    return false;
}

// Draining forgets the picture as a reference, so it is decoded again: now that its size is known, with
// threads.
bool LibraryBackend::decodeFirst(const AVPacket& packet, const FrameHandler& onFrame) {
    send(&packet, onFrame);
    drain(onFrame);
    // Each thread would make its tables for a picture that is too large, and then refuse it.
    const bool isTooLarge = int64_t{mContext->width} * mContext->height > kMaxPixels;
    // 1920x1080 has 2073600 pixels, just under two shares of 1044480, so it gets 2 threads if
    // there are two cores. 1280x720 gets 1, and so does a size still unknown, which counts as 0
    // pixels.
    const int threads = isTooLarge ? 1 : threadsFor(mContext->width, mContext->height);
    // After draining, a context takes no packets until it is flushed. A newly opened one needs no
    // flush; the old one does, whether it was kept by choice or because open() failed.
    if (threads <= mThreads || !open(threads)) flush();
    return send(&packet, onFrame);
}

}  // namespace

std::unique_ptr<CodecBackend> openLibraryBackend(AVBuffer& parameter) {
    const AVCodecID id = toLibraryCodecId(parameter.getIntValue(key::kCodecId, CodecId::kUnknown));
    const AVCodec* codec = ffmpeg::FFRegisterCache::instance().findDecoder(id);
    if (!codec) return nullptr;
    auto backend = std::make_unique<LibraryBackend>(*codec, parameter);
    return backend->open(1) ? std::move(backend) : nullptr;
}

int threadsFor(int64_t width, int64_t height) {
    return usableThreads((width * height + kPixelsPerThread - 1) / kPixelsPerThread);
}

int usableThreads(int64_t wanted) {
    // hardware_concurrency() may return 0 when it can't tell, which counts as one core here.
    const int64_t cores = std::clamp<int64_t>(std::thread::hardware_concurrency(), 1, kMaxThreads);
    return static_cast<int>(std::clamp<int64_t>(wanted, 1, cores));
}

}  // namespace com::zq::qxm::player
