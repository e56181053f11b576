/*
 * Makes decoded frames and plain pictures readable and writable through numeric keys. A request
 * starts in the most derived class, which answers from its AVFrame or its own members and passes
 * the rest up to FFFrameBuffer and then AVFieldBuffer. intField and int64Field give the place
 * where a key's value is stored, or null for keys they don't have. The frame is shared state that
 * setData can replace or null, so access to it depends on a check of mFrame. FFAudioBuffer also
 * rearranges channels in place and can own a malloc block of samples, which has to be freed before
 * the frame lets go of it.
 */
#include "runtime/engine/FFFrameBuffer.h"

#include <cstdlib>
#include <cstring>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

extern "C" {
#include <libavutil/frame.h>
#include <libavutil/samplefmt.h>
}

namespace com::zq::qxm {

namespace ffmpeg {

namespace {

constexpr char kLogFile[] = "ff_audio_buffer";

}  // namespace

// Formats outside this table give defaultValue, for instance planar 4:2:2. Full-range 4:2:0 has an
// engine value of its own, so the range isn't lost.
int32_t toEnginePixelFormat(int32_t format, int32_t defaultValue) {
    switch (format) {
        case AV_PIX_FMT_YUV420P: return PixelFormat::kYuv420;
        case AV_PIX_FMT_YUVA420P: return PixelFormat::kYuva420;
        case AV_PIX_FMT_RGB24: return PixelFormat::kRgb24;
        case AV_PIX_FMT_NV12: return PixelFormat::kNv12;
        case AV_PIX_FMT_YUV444P: return PixelFormat::kYuv444;
        case AV_PIX_FMT_YUV420P10LE: return PixelFormat::kYuv420TenBits;
        case AV_PIX_FMT_D3D11: return PixelFormat::kD3d11;
        case AV_PIX_FMT_YUVJ420P: return PixelFormat::kYuv420FullRange;
        case AV_PIX_FMT_DXVA2_VLD: return PixelFormat::kDxva2;
        default: return defaultValue;
    }
}

// Allocates only the frame structure, without sample memory. A failed allocation leaves mFrame
// null, which the accessors tolerate.
FFFrameBuffer::FFFrameBuffer(int32_t kind) : AVFieldBuffer(kind), mFrame(av_frame_alloc()) {}

FFFrameBuffer::~FFFrameBuffer() { av_frame_free(&mFrame); }

// Takes ownership of the new frame and doesn't free the old one, so the caller must have fetched
// that pointer first. Null is allowed and leaves the buffer without a frame.
int FFFrameBuffer::setData(void* frame, uint64_t size) {
    mFrame = static_cast<AVFrame*>(frame);
    mSize = static_cast<int64_t>(size);
    return 0;
}

int FFFrameBuffer::release() {
    // Drops the references and resets the frame's fields but keeps the structure, so the buffer
    // can be filled again.
    if (mFrame) av_frame_unref(mFrame);
    return AVFieldBuffer::release();
}

int32_t* FFFrameBuffer::intField(uint32_t id) {
    switch (id) {
        case key::kMediaType: return &mMediaType;
        case key::kStreamIndex: return &mStreamIndex;
        case key::kDataSize: return &mDataSize;
        case key::kSerial: return &mSerial;
        case key::kFrameCounter: return &mFrameCounter;
        case key::kFrameTag: return &mFrameTag;
        case key::kFrameMark: return &mFrameMark;
        case key::kSourceTag: return &mSourceTag;
        default: return nullptr;
    }
}

int64_t* FFFrameBuffer::int64Field(uint32_t id) {
    switch (id) {
        // The timestamp lives in the frame itself, so a write through this pointer changes the
        // AVFrame. The pointer is no longer good once the frame is replaced.
        case key::kPts: return mFrame ? &mFrame->pts : nullptr;
        case key::kFrameTimeTag: return &mFrameTimeTag;
        case key::kSourceTimeTag: return &mSourceTimeTag;
        default: return nullptr;
    }
}

// Colour and picture type are read from the frame at each call. Without a frame these keys go to
// the base class like unknown ones.
int32_t FFFrameBuffer::getIntValue(uint32_t key, int32_t defaultValue) {
    if (mFrame) {
        switch (keyId(key)) {
            case key::kColorSpace: return mFrame->colorspace;
            case key::kColorPrimaries: return mFrame->color_primaries;
            case key::kColorTransfer: return mFrame->color_trc;
            case key::kPictureType: return mFrame->pict_type;
            case key::kColorRange: return mFrame->color_range;
        }
    }
    return AVFieldBuffer::getIntValue(key, defaultValue);
}

int64_t FFFrameBuffer::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (mFrame && keyId(key) == key::kDts) return mFrame->pkt_dts;
    return AVFieldBuffer::getInt64Value(key, defaultValue);
}

void* FFFrameBuffer::getPtrValue(uint32_t key) {
    // The subtraction is unsigned, so a key below kPlane0 wraps to a huge number: one less gives
    // 4294967295. The single comparison below therefore rejects keys on both sides of the range.
    const uint32_t plane = keyId(key) - key::kPlane0;
    return mFrame && plane < AV_NUM_DATA_POINTERS ? mFrame->data[plane] : nullptr;
}

int32_t FFVideoBuffer::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    // Answered before the frame is looked at, so it holds without a frame and hides the stored
    // mMediaType.
    if (id == key::kMediaType) return AVSource::kVideo;
    if (mFrame) {
        switch (id) {
            case key::kWidth: return mFrame->width;
            case key::kHeight: return mFrame->height;
            // A format that the engine doesn't know gives -1 here, not the caller's defaultValue.
            case key::kPixelFormat: return toEnginePixelFormat(mFrame->format, -1);
            case key::kLineSize0:
            case key::kLineSize1:
            case key::kLineSize2:
            // The difference is the plane's index, so the four line size keys must stay
            // consecutive.
            case key::kLineSize3: return mFrame->linesize[id - key::kLineSize0];
        }
    }
    return FFFrameBuffer::getIntValue(key, defaultValue);
}

void* FFVideoBuffer::getPtrValue(uint32_t key) {
    return keyId(key) == key::kFrameExtra ? mExtra : FFFrameBuffer::getPtrValue(key);
}

// Keeps just the pointer, not what it points to. The plane pointers can't be set this way and give
// -1.
int FFVideoBuffer::setPtrValue(uint32_t key, void* value) {
    if (keyId(key) != key::kFrameExtra) return -1;
    mExtra = value;
    return 0;
}

// Has to happen here, because the base destructor frees the frame and with it the pointer to the
// block.
FFAudioBuffer::~FFAudioBuffer() { freeOwnedData(); }

int FFAudioBuffer::release() {
    // Comes before the base call, whose av_frame_unref clears data[0] and would leak the block.
    freeOwnedData();
    return FFFrameBuffer::release();
}

// Frees the one block that holds all planes, so data[0] must still be the address that malloc
// returned. The flag is cleared in any case, and a second call does nothing.
void FFAudioBuffer::freeOwnedData() {
    if (mOwnsData && mFrame) {
        free(mFrame->data[0]);
        mFrame->data[0] = nullptr;
    }
    mOwnsData = false;
}

int32_t* FFAudioBuffer::intField(uint32_t id) {
    switch (id) {
        case key::kSpeedChangeMark: return &mSpeedChangeMark;
        case key::kSpeedChangeTime: return &mSpeedChangeTime;
        default: return FFFrameBuffer::intField(id);
    }
}

int32_t FFAudioBuffer::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    if (id == key::kMediaType) return AVSource::kAudio;
    if (mFrame) {
        switch (id) {
            // The library's own AVSampleFormat number, unlike the pixel format of a picture, which
            // is translated.
            case key::kSampleFormat: return mFrame->format;
            case key::kSamplesPerFrame: return mFrame->nb_samples;
            case key::kChannels: return mFrame->ch_layout.nb_channels;
            case key::kSampleRate: return mFrame->sample_rate;
        }
    }
    return FFFrameBuffer::getIntValue(key, defaultValue);
}

int FFAudioBuffer::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        // Not stored: the samples or plane pointers change at once, so the frame has to be filled
        // before.
        case key::kChannelOperation: return applyChannels(value);
        case key::kAudioFrameTag:
        case key::kAudioFrameMark: return 0;  // accepted, but no operation reads them
        // Must be set before a planar kRightToBoth. Otherwise that operation moves data[0] into
        // the middle of the block, and free() would later get the wrong address.
        case key::kOwnsSamples: mOwnsData = value > 0; return 0;
        default: return FFFrameBuffer::setIntValue(key, value);
    }
}

int FFAudioBuffer::getFloatValue(uint32_t key, void* out, size_t size) {
    // The value travels as raw bytes, so the size has to match exactly. On -1 nothing is written.
    if (keyId(key) != key::kSpeed || !out || size != sizeof(mSpeed)) return -1;
    memcpy(out, &mSpeed, sizeof(mSpeed));
    return 0;
}

int FFAudioBuffer::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (keyId(key) != key::kSpeed || !data || size != sizeof(mSpeed)) return -1;
    memcpy(&mSpeed, data, sizeof(mSpeed));
    return 0;
}

int FFAudioBuffer::applyChannels(int32_t operation) {
    // Checked first, so mono sound gives -1 even for operation 0, which otherwise succeeds without
    // touching anything.
    if (!mFrame || mFrame->ch_layout.nb_channels < 2) return -1;
    if (operation == 0) return 0;
    const bool isPlanar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(mFrame->format));
    return isPlanar ? handlePlanarAudio(operation) : handlePackedAudio(operation);
}

int FFAudioBuffer::handlePlanarAudio(int32_t operation) {
    // References to the frame's own pointers, so assigning to left or right below redirects the
    // plane in the frame.
    uint8_t*& left = mFrame->data[0];
    uint8_t*& right = mFrame->data[1];
    if (!left || !right) {
        AV_LOGI(this, "data0:%p or data1:%p addr is null, type:%d", left, right, operation);
        return -1;
    }
    // For sound, linesize[0] holds the size of each plane in bytes.
    const int planeSize = mFrame->linesize[0];
    // An operation without a case changes nothing and still returns 0, unlike in
    // handlePackedAudio. Channels after the second are left alone.
    switch (operation) {
        case kMuteRight: memset(right, 0, planeSize); break;
        case kMuteLeft: memset(left, 0, planeSize); break;
        // No samples are copied. Both pointers then name the same plane, so a later write to one
        // channel shows in both.
        case kLeftToBoth: right = left; break;
        case kRightToBoth:
            // An owned block is freed through the first plane's pointer, which must not move then.
            if (mOwnsData) {
                memcpy(left, right, planeSize);
            } else {
                left = right;
            }
            break;
    }
    return 0;
}

int FFAudioBuffer::handlePackedAudio(int32_t operation) {
    const size_t sampleSize = av_get_bytes_per_sample(static_cast<AVSampleFormat>(mFrame->format));
    // The distance from one sample of the first channel to its next. Stereo of 16 bits gives 4
    // bytes, six channels give 12, and channels after the second are stepped over.
    const size_t stride = sampleSize * mFrame->ch_layout.nb_channels;
    uint8_t* left = mFrame->data[0];
    // The range check relies on the four operations being numbered in a row from kMuteRight to
    // kRightToBoth.
    if (!left || operation < kMuteRight || operation > kRightToBoth) {
        AV_LOGI(this, "dst:%p or src:%p addr is null, type:%d", left, left, operation);
        return -1;
    }
    // nb_samples counts per channel, so each round handles one left and right pair. kLeftToBoth
    // turns 1 2 3 4 into 1 1 3 3 in two rounds.
    for (int i = 0; i < mFrame->nb_samples; ++i, left += stride) {
        uint8_t* const right = left + sampleSize;
        switch (operation) {
            case kMuteRight: memset(right, 0, sampleSize); break;
            case kMuteLeft: memset(left, 0, sampleSize); break;
            case kLeftToBoth: memcpy(right, left, sampleSize); break;
            case kRightToBoth: memcpy(left, right, sampleSize); break;
        }
    }
    return 0;
}

}  // namespace ffmpeg

int32_t* YUVBuffer::intField(uint32_t id) {
    switch (id) {
        case key::kMediaType: return &mMediaType;
        case key::kStreamIndex: return &mStreamIndex;
        case key::kWidth: return &mWidth;
        case key::kHeight: return &mHeight;
        case key::kPixelFormat: return &mPixelFormat;
        case key::kRotation: return &mRotation;
        case key::kLineSize0:
        case key::kLineSize1:
        case key::kLineSize2:
        // The key's distance from kLineSize0 is the index, as in FFVideoBuffer.
        case key::kLineSize3: return &mLineSizes[id - key::kLineSize0];
        case key::kSerial: return &mSerial;
        case key::kContentTag: return &mContentTag;
        case key::kPictureMark: return &mPictureMark;
        case key::kFrameTimeTag: return &mFrameTimeTag;
        case key::kSourceTag: return &mSourceTag;
        default: return nullptr;
    }
}

int64_t* YUVBuffer::int64Field(uint32_t id) {
    switch (id) {
        case key::kPts: return &mPtsMs;
        case key::kFrameDurationMs: return &mDurationMs;
        case key::kSourceTimeTag: return &mSourceTimeTag;
        default: return nullptr;
    }
}

// Reads the source through its keys, so any kind of AVBuffer will do. The results of intField and
// int64Field are used without a null test, so each key listed here needs a case there.
int YUVBuffer::copyFrom(AVBuffer* source) {
    // Null and the buffer itself count as success and leave everything as it was.
    if (!source || source == this) return 0;
    AVFieldBuffer::copyFrom(source);
    // Here a value that the source doesn't answer becomes -1, all but the pixel format.
    for (const uint32_t id :
         {key::kMediaType, key::kStreamIndex, key::kWidth, key::kHeight, key::kRotation, key::kLineSize0,
          key::kLineSize1, key::kLineSize2, key::kLineSize3, key::kSerial, key::kContentTag,
          key::kPictureMark, key::kFrameTimeTag, key::kSourceTag}) {
        *intField(id) = source->getIntValue(id, -1);
    }
    // The current format is the default, so it stays when the source has no answer. A picture in a
    // format unknown to the engine does answer, with -1, and that is stored.
    mPixelFormat = source->getIntValue(key::kPixelFormat, mPixelFormat);
    for (const uint32_t id : {key::kPts, key::kFrameDurationMs, key::kSourceTimeTag})
        *int64Field(id) = source->getInt64Value(id, -1);
    return 0;
}

}  // namespace com::zq::qxm
