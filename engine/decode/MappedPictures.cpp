/*
 * Gives libavcodec's video decoders picture memory from a pool of mapped buffers. install() hooks
 * getBuffer() into the context; for each picture it works out aligned strides, takes one buffer
 * for all planes and points the frame into it. The pool serves a single size at a time.
 */
#include "engine/decode/MappedPictures.h"

#include <algorithm>
#include <span>

#include "runtime/engine/MappedBuffer.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libavutil/pixdesc.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr size_t kReadPastEnd = 128;  // the library's kernels take whole vectors

}  // namespace

void MappedPictures::install(AVCodecContext& context, const AVCodec& codec) {
    if (codec.type != AVMEDIA_TYPE_VIDEO || !(codec.capabilities & AV_CODEC_CAP_DR1)) return;
    context.opaque = this;
    context.get_buffer2 = getBuffer;
#if FF_API_THREAD_SAFE_CALLBACKS
    // Libraries that have this field otherwise make frame threads ask through the caller's thread.
    AV_NOWARN_DEPRECATED(context.thread_safe_callbacks = 1;)
#endif
}

AVBufferRef* MappedPictures::take(size_t size) {
    std::lock_guard lock(mMutex);
    // Releasing the old pool doesn't disturb pictures still in use: its memory goes when the last
    // of them is returned. If the new pool can't be made, mSize becomes 0 and the next call tries
    // again.
    if (size != mSize) mPool.reset(av_buffer_pool_init2(size, nullptr, allocateMappedBuffer, nullptr));
    mSize = mPool ? size : 0;
    return mPool ? av_buffer_pool_get(mPool.get()) : nullptr;
}

int MappedPictures::getBuffer(AVCodecContext* context, AVFrame* frame, int flags) {
    const auto format = static_cast<AVPixelFormat>(frame->format);
    const AVPixFmtDescriptor* description = av_pix_fmt_desc_get(format);
    if (!description || description->flags & (AV_PIX_FMT_FLAG_HWACCEL | AV_PIX_FMT_FLAG_PAL))
        return avcodec_default_get_buffer2(context, frame, flags);

    int width = frame->width, height = frame->height, alignments[AV_NUM_DATA_POINTERS];
    avcodec_align_dimensions2(context, &width, &height, alignments);
    const auto isAligned = [&] {
        return std::ranges::equal(std::span(frame->linesize, 4), std::span(alignments, 4),
                                  [](int stride, int alignment) { return stride % alignment == 0; });
    };
    // The strides keep their proportions, so the width grows until the narrowest plane is aligned.
    do {
        if (const int error = av_image_fill_linesizes(frame->linesize, format, width); error < 0)
            return error;
        // Adds the lowest set bit, so the width gains a factor of two each round. For 4:2:0 with 8
        // bits and an alignment of 32, 1928 becomes 1936, 1952, then 1984, whose chroma stride of
        // 992 fits too.
        width += width & -width;
    } while (!isAligned());

    uint8_t* planes[4];
    const int size = av_image_fill_pointers(planes, format, height, nullptr, frame->linesize);
    if (size < 0) return size;
    frame->buf[0] = static_cast<MappedPictures*>(context->opaque)->take(size + kReadPastEnd);
    if (!frame->buf[0]) return AVERROR(ENOMEM);
    av_image_fill_pointers(frame->data, format, height, frame->buf[0]->data, frame->linesize);
    frame->extended_data = frame->data;
    return 0;
}

}  // namespace com::zq::qxm::player
