/*
 * Feeds FFmpeg decoders with frame memory that is used again. install hooks
 * getPooledOrDefaultBuffer into a codec context; from there ffGetBuffer2 serves video frames from
 * the context's own pool and audio frames from the shared one. attach ties a buffer to its frame
 * through reference counted planes, and when the library frees the plane that owns the buffer,
 * ffFreeBufferHandle offers it to its pool again. A mutex guards the pool's list, and a weak
 * pointer lets frames outlive their pool.
 */
#include "runtime/engine/FFAVFrameBufferPool.h"

#include <algorithm>
#include <cstring>

#include "platform/mutex.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVMemoryPool.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
#include <libavutil/samplefmt.h>
}

namespace com::zq::qxm::ffmpeg {

namespace {

constexpr char kLogFile[] = "ff_av_frame_buffer_pool";
constexpr size_t kAlignment = 64;
// Vectors may reach beyond the last row: 16 bytes, and what an aligned access of 64 adds.
constexpr size_t kTailPadding = 16 + kAlignment - 1;
constexpr int32_t kMinAudioPlane = 8192;

FFAVFrameBuffer::Type layoutOf(AVPixelFormat format) {
    switch (format) {
        case AV_PIX_FMT_YUV420P:
        case AV_PIX_FMT_YUVJ420P: return FFAVFrameBuffer::kYuv420;
        case AV_PIX_FMT_YUV422P:
        case AV_PIX_FMT_YUVJ422P: return FFAVFrameBuffer::kYuv422;
        case AV_PIX_FMT_YUV444P:
        case AV_PIX_FMT_YUVJ444P: return FFAVFrameBuffer::kYuv444;
        case AV_PIX_FMT_YUV420P10LE: return FFAVFrameBuffer::kYuv420High;
        case AV_PIX_FMT_YUV422P10LE: return FFAVFrameBuffer::kYuv422High;
        case AV_PIX_FMT_YUV444P10LE: return FFAVFrameBuffer::kYuv444High;
        // The empty type equals 0, by which callers recognize a format that the pools don't serve.
        default: return {};
    }
}

// Travels with the reference to a frame's last plane, which the library releases last.
struct FFBufferHandleRef {
    FFAVFrameBufferPool::Handle buffer;
    std::weak_ptr<FFAVFrameBufferPool> pool;  // gone when the frame has outlived its decoder
};

void ffFreeBufferHandle(void* opaque, uint8_t* /*data*/) {
    const std::unique_ptr<FFBufferHandleRef> ref(static_cast<FFBufferHandleRef*>(opaque));
    // Null for the planes that don't own the buffer; attach gives the reference to one plane only.
    if (!ref) return;
    // The pool takes the buffer by moving it out of the handle. If it refuses or is gone, the
    // buffer is freed together with ref.
    if (const auto pool = ref->pool.lock()) pool->returnFrameBuffer(ref->buffer);
}

// Makes the buffer's planes the frame's own.
template <class Buffer>
bool attach(AVFrame* frame, std::unique_ptr<Buffer> buffer, int planes,
            const std::shared_ptr<FFAVFrameBufferPool>& pool) {
    // Stays valid after the move below, since the owning pointer moves and not the buffer.
    const Buffer& layout = *buffer;
    auto ref = std::make_unique<FFBufferHandleRef>(FFBufferHandleRef{std::move(buffer), pool});
    // The last plane first: from then on releasing the frame gives the buffer back.
    for (int i = planes - 1; i >= 0; --i) {
        // With 10 planes, plane 9 goes to extended_buf[1], plane 8 to extended_buf[0] and plane 7
        // to buf[7].
        AVBufferRef*& slot =
            i < AV_NUM_DATA_POINTERS ? frame->buf[i] : frame->extended_buf[i - AV_NUM_DATA_POINTERS];
        slot = av_buffer_create(layout.plane(i), layout.planeSize(i), ffFreeBufferHandle, ref.get(), 0);
        if (!slot) return false;
        // The plane just made owns the reference now, and ref.get() is null for the rest. Had the
        // first creation failed, ref would still free the buffer on return.
        static_cast<void>(ref.release());
        frame->extended_data[i] = layout.plane(i);
        if (i < AV_NUM_DATA_POINTERS) frame->data[i] = layout.plane(i);
    }
    return true;
}

int getVideoBuffer(AVCodecContext* context, AVFrame* frame, const FFGetBufferContext& holder) {
    if (!av_pix_fmt_desc_get(static_cast<AVPixelFormat>(frame->format))) return AVERROR(EINVAL);
    const FFAVFrameBuffer::Type type = layoutOf(context->pix_fmt);
    if (type == 0 || context->lowres != 0) return -1;
    int width = frame->width, height = frame->height;
    // Only the memory gets the larger size that the codec may need; the frame keeps its own width
    // and height.
    avcodec_align_dimensions(context, &width, &height);
    // Rejects sizes too large to address before configure multiplies them.
    if (const int result = av_image_check_size(width, height, 0, nullptr); result < 0) return result;

    auto buffer = holder.ownPool->createVideoBuffer(width, height, type);
    if (!buffer) return -1;
    frame->format = context->pix_fmt;
    frame->extended_data = frame->data;
    for (int i = 0; i < 3; ++i) frame->linesize[i] = buffer->lineSize(i);
    if (attach(frame, std::move(buffer), 3, holder.ownPool)) return 0;
    // Releases the planes attached before the failure, and the buffer with them.
    av_frame_unref(frame);
    return -1;
}

int getAudioBuffer(AVFrame* frame, const FFGetBufferContext& holder) {
    const int channels = frame->ch_layout.nb_channels;
    const auto format = static_cast<AVSampleFormat>(frame->format);
    // Stores the size of one plane in linesize[0], or of the whole block for interleaved samples.
    // 1024 stereo float samples give 4096 and two planes when planar, 8192 and one plane when
    // interleaved.
    const int size = av_samples_get_buffer_size(&frame->linesize[0], channels, frame->nb_samples, format, 0);
    if (size < 0) return size;

    const int planes = av_sample_fmt_is_planar(format) ? channels : 1;
    frame->extended_data = frame->data;
    if (planes > AV_NUM_DATA_POINTERS) {
        // extended_data lists all planes, extended_buf just those beyond the first 8: 10 and 2
        // entries for 10 planar channels. The count is set only if the array exists, because
        // av_frame_unref walks that many entries.
        const int extended = planes - AV_NUM_DATA_POINTERS;
        frame->extended_data = static_cast<uint8_t**>(av_calloc(planes, sizeof(uint8_t*)));
        frame->extended_buf = static_cast<AVBufferRef**>(av_calloc(extended, sizeof(AVBufferRef*)));
        if (frame->extended_buf) frame->nb_extended_buf = extended;
    }
    if (frame->extended_data && (planes <= AV_NUM_DATA_POINTERS || frame->extended_buf)) {
        auto buffer = holder.sharedPool->createAudioBuffer(planes, frame->linesize[0]);
        if (buffer && attach(frame, std::move(buffer), planes, holder.sharedPool)) return 0;
    }
    av_frame_unref(frame);
    return AVERROR(ENOMEM);
}

int getPooledOrDefaultBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
    // Video in a format that layoutOf doesn't know goes to the library's own allocator.
    const bool isServed = context->codec_type != AVMEDIA_TYPE_VIDEO || layoutOf(context->pix_fmt) != 0;
    return (isServed ? ffGetBuffer2 : avcodec_default_get_buffer2)(context, frame, flags);
}

}  // namespace

void FFAVFrameBuffer::Deleter::operator()(uint8_t* memory) const { MemoryPool::instance().ffMemFree(memory); }

// Memory only grows, and growing loses the content. The old block is freed first, so that the two
// never exist at once.
void FFAVFrameBuffer::reserve(size_t size) {
    if (size + kTailPadding <= mReserved) return;
    mMemory.reset();
    mReserved = size + kTailPadding;
    mMemory.reset(static_cast<uint8_t*>(MemoryPool::instance().ffMemAlloc(mReserved, kAlignment)));
}

void FFAVFrameBuffer::clear() { memset(mMemory.get(), 0, mReserved); }

void FFVideoFrameBuffer::configure(int32_t width, int32_t height, Type type) {
    const bool halfWidth = type != kYuv444 && type != kYuv444High;
    const bool halfHeight = type == kYuv420 || type == kYuv420High;
    mType = type;
    mWidth = width;
    mHeight = height;
    mChromaWidth = halfWidth ? (width + 1) / 2 : width;
    mChromaHeight = halfHeight ? (height + 1) / 2 : height;
    // The comparison needs the high layouts to be numbered after those with 8 bits.
    mBytesPerSample = type >= kYuv420High ? 2 : 1;

    const size_t luma = size_t{1} * width * height;
    const size_t chroma = size_t{1} * mChromaWidth * mChromaHeight;
    mOffsets[1] = mBytesPerSample * luma;
    mOffsets[2] = mBytesPerSample * (luma + chroma);
    // Half of an odd number of chroma rows is kept free behind the planes.
    const size_t chromaRoom = halfHeight ? size_t{1} * mChromaWidth * (height + 1) / 2 : chroma;
    // For 1920x1088 in kYuv420 the chroma planes start at 2088960 and 2611200 and end at 3133440.
    // chromaRoom is 522720 instead of 522240, which makes the capacity 3134400.
    mCapacity = mBytesPerSample * (luma + 2 * chromaRoom);
    reserve(mCapacity);
}

void FFAudioFrameBuffer::configure(int32_t planes, int32_t planeSize) {
    mPlanes = planes;
    mPlaneSize = planeSize;
    // Small planes reserve 8192 bytes each, while mPlaneSize keeps the size asked for. Two planes
    // of 4096 reserve 16384 plus the tail, so a later change to 6000 needs no new memory.
    reserve(size_t{1} * planes * std::max(planeSize, kMinAudioPlane));
}

FFAVFrameBufferPool::FFAVFrameBufferPool(bool zeroFill, uint64_t limit) : mZeroFill(zeroFill), mLimit(limit) {
    AV_LOGI(this, "%p FFAVFrameBufferPool create", static_cast<void*>(this));
}

FFAVFrameBufferPool::~FFAVFrameBufferPool() {
    release();
    AV_LOGI(this, "%p FFAVFrameBufferPool release", static_cast<void*>(this));
}

// The first call's arguments make the pool; those of later calls have no effect. The shared
// pointer is never deleted, so frames released late still find the pool.
const std::shared_ptr<FFAVFrameBufferPool>& FFAVFrameBufferPool::instance(bool zeroFill, uint64_t limit) {
    const platform::HostWaits untilItIsThere;
    static const auto& pool =
        *new std::shared_ptr<FFAVFrameBufferPool>(std::make_shared<FFAVFrameBufferPool>(zeroFill, limit));
    return pool;
}

int32_t FFAVFrameBufferPool::getFrameBuffer(Handle& out) {
    {
        std::lock_guard lock(mMutex);
        if (!mHandles.empty()) {
            out = std::move(mHandles.front());
            mHandles.pop_front();
        }
    }
    AV_LOGI(this, "%p get buffer handle is %p", static_cast<void*>(this), static_cast<void*>(out.get()));
    return out ? 0 : -1;
}

// On -1 the handle still owns the buffer, and its holder frees it.
int32_t FFAVFrameBufferPool::returnFrameBuffer(Handle& handle) {
    AV_LOGI(this, "%p return buffer handle is %p", static_cast<void*>(this),
            static_cast<void*>(handle.get()));
    std::lock_guard lock(mMutex);
    if (mHandles.size() > mLimit) return -1;
    mHandles.push_back(std::move(handle));
    return 0;
}

void FFAVFrameBufferPool::release() {
    std::deque<Handle> removed;
    {
        std::lock_guard lock(mMutex);
        // Swapping keeps the lock short: the buffers are freed after it, when removed goes out of
        // scope. Buffers still attached to frames aren't touched.
        removed.swap(mHandles);
    }
    for (const Handle& handle : removed) {
        AV_LOGI(this, "%p delete buffer handle is %p", static_cast<void*>(this),
                static_cast<void*>(handle.get()));
    }
}

template <class Buffer, class... Layout>
std::unique_ptr<Buffer> FFAVFrameBufferPool::create(Layout... layout) {
    Handle handle;
    getFrameBuffer(handle);
    // Null for an empty pool and for a buffer of another class. In the second case handle keeps
    // that buffer and frees it on return, while a new one is made below.
    if (auto* reused = dynamic_cast<Buffer*>(handle.get())) {
        static_cast<void>(handle.release());
        std::unique_ptr<Buffer> buffer(reused);
        // A new layout takes over the reused buffer, which allocates only if it needs more room.
        if (!buffer->matches(layout...)) buffer->configure(layout...);
        return buffer->isUsable() ? std::move(buffer) : nullptr;
    }
    auto buffer = std::make_unique<Buffer>(layout...);
    if (!buffer->isUsable()) return nullptr;
    AV_LOGI(this, "%p create buffer handle is %p", static_cast<void*>(this),
            static_cast<void*>(buffer.get()));
    // Applies to newly made buffers; the path for reuse has returned above.
    if (mZeroFill) buffer->clear();
    return buffer;
}

void FFGetBufferContext::install(AVCodecContext* context, const AVCodec* codec, bool enable) {
    if (!enable || !(codec->capabilities & AV_CODEC_CAP_DR1)) {
        AV_LOGI(this, "AVGetBuffer2 disable");
        return;
    }
    // ffGetBuffer2 casts this back without a check, so nothing else may use the field, and this
    // object must stay in place as long as the context asks for buffers.
    context->opaque = this;
    context->get_buffer2 = getPooledOrDefaultBuffer;
#if FF_API_THREAD_SAFE_CALLBACKS
    // Libraries that have this field otherwise warn, and make frame threads ask through the caller's thread.
    AV_NOWARN_DEPRECATED(context->thread_safe_callbacks = 1;)
#endif
    AV_LOGI(this, "AVGetBuffer2 enable");
}

int ffGetBuffer2(AVCodecContext* context, AVFrame* frame, int /*flags*/) {
    const auto* holder = static_cast<const FFGetBufferContext*>(context->opaque);
    if (!holder || !context->codec || !(context->codec->capabilities & AV_CODEC_CAP_DR1)) return -1;
    switch (context->codec_type) {
        case AVMEDIA_TYPE_VIDEO: return getVideoBuffer(context, frame, *holder);
        case AVMEDIA_TYPE_AUDIO: return getAudioBuffer(frame, *holder);
        default: return -1;
    }
}

}  // namespace com::zq::qxm::ffmpeg
