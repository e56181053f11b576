// The buffers that carry decoded frames. They hand the media library's frame on as it is: nothing is copied.
#pragma once

#include "runtime/engine/AVFieldBuffer.h"

struct AVFrame;

namespace com::zq::qxm {

// The values of key::kPixelFormat.
struct PixelFormat {
    enum : int32_t {
        kYuv420 = 0,
        kYuva420 = 1,
        kRgb24 = 2,
        kNv12 = 3,
        kYuv444 = 18,
        kYuv420TenBits = 19,
        kD3d11 = 21,
        kYuv420FullRange = 22,
        kDxva2 = 23,
    };
};

namespace ffmpeg {

// The engine's number of a pixel format of the media library.
int32_t toEnginePixelFormat(int32_t format, int32_t defaultValue);

// Owns a frame. release() drops the frame's content and keeps its shell for the next use.
class FFFrameBuffer : public AVFieldBuffer {
public:
    explicit FFFrameBuffer(int32_t kind);
    ~FFFrameBuffer() override;

    // The AVFrame.
    void* data() override { return mFrame; }
    const void* data() const override { return mFrame; }
    // Takes over another frame. Its caller has taken the present one out with data() and owns it now.
    int setData(void* frame, uint64_t size) override;
    int release() override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;

protected:
    int32_t* intField(uint32_t id) override;
    int64_t* int64Field(uint32_t id) override;

    AVFrame* mFrame;  // null only when its owner has taken it

private:
    int32_t mMediaType = 0;
    int32_t mStreamIndex = 0;
    int32_t mDataSize = 0;
    int32_t mSerial = 0;
    int32_t mFrameCounter = 0;
    // Values that this layer only carries.
    int32_t mFrameTag = 0, mFrameMark = 0, mSourceTag = -1;
    int64_t mFrameTimeTag = 0, mSourceTimeTag = -1;
};

class FFVideoBuffer final : public FFFrameBuffer {
public:
    using FFFrameBuffer::FFFrameBuffer;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    void* getPtrValue(uint32_t key) override;
    int setPtrValue(uint32_t key, void* value) override;

private:
    void* mExtra = nullptr;  // not owned
};

class FFAudioBuffer final : public FFFrameBuffer {
public:
    using FFFrameBuffer::FFFrameBuffer;
    ~FFAudioBuffer() override;

    int release() override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int setIntValue(uint32_t key, int32_t value) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int setFloatValue(uint32_t key, const void* data, size_t size) override;

protected:
    int32_t* intField(uint32_t id) override;

private:
    // What becomes of the first two channels.
    enum ChannelOperation : int32_t { kMuteRight = 1, kMuteLeft = 2, kLeftToBoth = 3, kRightToBoth = 4 };

    int applyChannels(int32_t operation);
    int handlePlanarAudio(int32_t operation);
    int handlePackedAudio(int32_t operation);
    void freeOwnedData();

    bool mOwnsData = false;  // the frame's first plane came from malloc and is this buffer's to free
    float mSpeed = 1;
    int32_t mSpeedChangeMark = 0, mSpeedChangeTime = 0;
};

}  // namespace ffmpeg

// A raw picture in the buffer's own block.
class YUVBuffer final : public AVFieldBuffer {
public:
    YUVBuffer() : AVFieldBuffer(kVideoFrame) {}
    int copyFrom(AVBuffer* source) override;

protected:
    int32_t* intField(uint32_t id) override;
    int64_t* int64Field(uint32_t id) override;

private:
    int32_t mLineSizes[4] = {};
    int32_t mWidth = 0, mHeight = 0;
    int32_t mRotation = 0;
    int32_t mPixelFormat = 0;
    int32_t mMediaType = 0;
    int32_t mStreamIndex = 0;
    int32_t mSerial = 0;
    int64_t mPtsMs = 0, mDurationMs = 0;
    int32_t mContentTag = 0, mPictureMark = 0, mFrameTimeTag = 0, mSourceTag = -1;
    int64_t mSourceTimeTag = -1;
};

}  // namespace com::zq::qxm
