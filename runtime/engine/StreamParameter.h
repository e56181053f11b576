// What nodes tell each other about an elementary stream. A parameter is filled by one node and then only
// read; nodes that keep one clone it. The data block carries the codec's extra data.
#pragma once

#include "runtime/engine/AVFieldBuffer.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

// Held through Strong, or owned as a plain buffer.
class RefParameter : public AVFieldBuffer, public BaseRef {
public:
    using AVFieldBuffer::AVFieldBuffer;

protected:
    int32_t* intField(uint32_t id) override { return id == key::kPassedOnClone ? &mPassedOnClone : nullptr; }

private:
    int32_t mPassedOnClone = 0;  // marks a clone that the formater passed on; never copied
};

class StreamParameter : public RefParameter {
public:
    StreamParameter(int32_t kind, int32_t mediaType) : RefParameter(kind), mMediaType(mediaType) {}

    // Pairs of int32 are read and written as 8 bytes, or read through their address.
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int setFloatValue(uint32_t key, const void* data, size_t size) override;
    void* getPtrValue(uint32_t key) override { return pairField(keyId(key)); }
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;
    int setStringValue(uint32_t key, const Strong<RefStr>& value) override;

    AVBuffer* clone() override;
    int copyFrom(AVBuffer* source) override;  // all that the source answers, whatever its class

protected:
    using Pair = int32_t[2];

    int32_t* intField(uint32_t id) override;
    int64_t* int64Field(uint32_t id) override;
    virtual Pair* pairField(uint32_t id);

    Pair mFrameRate = {};  // for audio: sample rate over samples per frame

private:
    int32_t mMediaType;
    int32_t mIndex = 0;
    int32_t mCodecId = -1;
    int32_t mFlags = 0;
    int32_t mLevel = 0;
    int32_t mBitsPerRawSample = 0;
    int32_t mBitsPerCodedSample = 0;
    int64_t mFrameDurationMs = 0;
    Strong<RefStr> mCodecName;
    // Values that this layer only carries.
    int32_t mProfile = 0, mDataSize = 0, mPackCode = pack::kParameter, mBlockAlign = 0, mStreamTag = 0;
    int64_t mBitrate = 0, mStartTimeMs = 0, mDurationMs = 0;
    Pair mAverageFrameRate = {}, mTimeBase = {};
};

class AudioParameter : public StreamParameter {
public:
    AudioParameter();

    int setIntValue(uint32_t key, int32_t value) override;
    AVBuffer* clone() override;
    int copyFrom(AVBuffer* source) override;

protected:
    int32_t* intField(uint32_t id) override;

private:
    int32_t mSampleFormat = 0;
    int32_t mChannels = 0;
    int32_t mChannelLayout = 0;
    int32_t mSampleRate = 0;
    int32_t mDecodeMode = 1;
    int32_t mSamplesPerFrame = 0, mContentTag = 0;
};

class VideoParameter : public StreamParameter {
public:
    VideoParameter();

    int setPtrValue(uint32_t key, void* value) override;  // the pointers stay their owners'
    void* getPtrValue(uint32_t key) override;
    AVBuffer* clone() override;
    int copyFrom(AVBuffer* source) override;

protected:
    int32_t* intField(uint32_t id) override;
    Pair* pairField(uint32_t id) override;

private:
    void** ptrField(uint32_t id);

    int32_t mWidth = 0, mHeight = 0;
    int32_t mDisplayWidth = 0, mDisplayHeight = 0;
    int32_t mMaxCodecWidth = 0, mMaxCodecHeight = 0;
    int32_t mPixelFormat = 0;
    int32_t mRotation = 0;  // degrees
    int32_t mSpherical = 0;
    Pair mSampleAspectRatio = {};
    int32_t mColorSpace = 0, mColorPrimaries = 0, mColorTransfer = 0, mPackedColor = 0;
    int32_t mDecodeMode = 1;  // 1 hardware, 0 software
    int32_t mNotProgressive = 0;
    void* mSideData = nullptr;
    int32_t mLineSize0 = 0, mLineSize1 = 0, mLineSize2 = 0, mLineSize3 = 0, mStereoLayout = 0, mVideoTag = 0;
    void* mDecoderContext = nullptr;
};

// The few values that the base player keeps for itself.
class PlayerParameter : public AVFieldBuffer {
public:
    PlayerParameter() : AVFieldBuffer(kControl) {}
    int copyFrom(AVBuffer* source) override;

protected:
    int32_t* intField(uint32_t id) override;

private:
    int32_t mDisplayWidth = -1, mDisplayHeight = -1;
    int32_t mSampleFormat = -1, mChannels = 0, mSampleRate = 0;
    int32_t mSpherical = 0;
    int32_t mSamplesPerFrame = 0, mStereoLayout = 0;
};

}  // namespace com::zq::qxm::player
