/*
 * Finds the values of a stream by key id: intField, int64Field and pairField turn an id into a
 * field's address, or null when the class doesn't know it. The audio and video classes look among
 * their own ids first and ask the base for the rest, and their copyFrom likewise runs the base's
 * before pulling their own ids. A clone is filled by copyFrom, so a new int field needs both a
 * case in intField and an entry in copyFrom's list, or clones lose it.
 */
#include "runtime/engine/StreamParameter.h"

#include <cstring>

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

namespace {

// The answers of copyFrom for sources from which nothing is copied.
constexpr int kNoSource = 1, kSelf = 0;

}  // namespace

int32_t* StreamParameter::intField(uint32_t id) {
    switch (id) {
        case key::kMediaType: return &mMediaType;
        case key::kStreamIndex: return &mIndex;
        case key::kCodecId: return &mCodecId;
        case key::kFlags: return &mFlags;
        case key::kProfile: return &mProfile;
        case key::kLevel: return &mLevel;
        case key::kDataSize: return &mDataSize;
        case key::kPackCode: return &mPackCode;
        case key::kBitsPerRawSample: return &mBitsPerRawSample;
        case key::kBitsPerCodedSample: return &mBitsPerCodedSample;
        case key::kBlockAlign: return &mBlockAlign;
        case key::kStreamTag: return &mStreamTag;
        default: return RefParameter::intField(id);
    }
}

int64_t* StreamParameter::int64Field(uint32_t id) {
    switch (id) {
        case key::kBitrate: return &mBitrate;
        case key::kStartTimeMs: return &mStartTimeMs;
        case key::kDurationMs: return &mDurationMs;
        case key::kFrameDurationMs: return &mFrameDurationMs;
        default: return nullptr;
    }
}

// Virtual, so that getFloatValue, setFloatValue and getPtrValue also reach the sample aspect ratio
// that VideoParameter adds.
StreamParameter::Pair* StreamParameter::pairField(uint32_t id) {
    switch (id) {
        case key::kFrameRate: return &mFrameRate;
        case key::kAverageFrameRate: return &mAverageFrameRate;
        case key::kTimeBase: return &mTimeBase;
        default: return nullptr;
    }
}

// Despite the name it moves two int32, so `size` must be exactly 8: a caller with a single 4-byte
// float gets -1 and an untouched buffer. Copying bytes spares `out` from having to be aligned for
// int32.
int StreamParameter::getFloatValue(uint32_t key, void* out, size_t size) {
    const Pair* pair = pairField(keyId(key));
    if (!pair || !out || size != sizeof(Pair)) return -1;
    memcpy(out, pair, sizeof(Pair));
    return 0;
}

int StreamParameter::setFloatValue(uint32_t key, const void* data, size_t size) {
    Pair* pair = pairField(keyId(key));
    if (!pair || !data || size != sizeof(Pair)) return -1;
    memcpy(pair, data, sizeof(Pair));
    return 0;
}

// One field answers for three ids: those of the video and the audio profile are turned into
// kProfile for the lookup. Other keys go on unchanged.
int32_t StreamParameter::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    return RefParameter::getIntValue(
        id == key::kVideoProfile || id == key::kAudioProfile ? key::kProfile : key, defaultValue);
}

// With no codec name set this still answers 0 and stores null, so callers must test the holder as
// well as the result.
int StreamParameter::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (keyId(key) != key::kCodecName) return RefParameter::getStringValue(key, out);
    if (!out) return -1;
    *out = mCodecName;
    return 0;
}

int StreamParameter::setStringValue(uint32_t key, const Strong<RefStr>& value) {
    if (keyId(key) != key::kCodecName) return -1;
    mCodecName = value;
    return 0;
}

// The copy has a reference count of 0 and belongs to the caller. Kind and media type are passed on
// because this constructor, unlike those of the audio and video classes, has no fixed values for
// them.
AVBuffer* StreamParameter::clone() {
    auto* copy = new StreamParameter(kind(), mMediaType);
    copy->copyFrom(this);
    return copy;
}

// Null answers 1 and changes nothing. Copying from itself must stop here, because the code below
// empties the codec name before it asks the source for it.
int StreamParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    RefParameter::copyFrom(source);
    // The media type is in the list, so an object takes over its source's even where its
    // constructor had fixed one. kPassedOnClone must stay out, or clones would inherit the mark.
    pullInts(source, {key::kMediaType, key::kStreamIndex, key::kCodecId, key::kFlags, key::kProfile,
                      key::kLevel, key::kDataSize, key::kPackCode, key::kBitsPerRawSample,
                      key::kBitsPerCodedSample, key::kBlockAlign, key::kStreamTag});
    pullInt64s(source, {key::kBitrate, key::kStartTimeMs, key::kDurationMs, key::kFrameDurationMs});
    for (const uint32_t id : {key::kFrameRate, key::kAverageFrameRate, key::kTimeBase})
        source->getFloatValue(id, pairField(id), sizeof(Pair));
    // Emptied first, because a source that doesn't know the key may leave the holder alone, and
    // the previous codec's name would then stay beside the new id.
    mCodecName.reset();
    source->getStringValue(key::kCodecName, &mCodecName);
    return 0;
}

// 44100 over 1 stands for one sample per frame until a real pair arrives. mSampleRate isn't
// touched and stays 0.
AudioParameter::AudioParameter() : StreamParameter(kControl, AVSource::kAudio) {
    mFrameRate[0] = 44100;
    mFrameRate[1] = 1;
}

int32_t* AudioParameter::intField(uint32_t id) {
    switch (id) {
        case key::kSampleFormat: return &mSampleFormat;
        case key::kSamplesPerFrame: return &mSamplesPerFrame;
        case key::kChannels: return &mChannels;
        case key::kChannelLayout: return &mChannelLayout;
        case key::kSampleRate: return &mSampleRate;
        case key::kHardwareDecoding: return &mDecodeMode;
        case key::kContentTag: return &mContentTag;
        default: return StreamParameter::intField(id);
    }
}

int AudioParameter::setIntValue(uint32_t key, int32_t value) {
    if (keyId(key) == key::kContentTag) return -1;  // changes by copying only
    return StreamParameter::setIntValue(key, value);
}

AVBuffer* AudioParameter::clone() {
    auto* copy = new AudioParameter;
    copy->copyFrom(this);
    return copy;
}

// The base makes the same checks, but its answer isn't looked at: without these, pullInts would be
// handed a null source.
int AudioParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    StreamParameter::copyFrom(source);
    pullInts(source, {key::kSampleFormat, key::kSamplesPerFrame, key::kChannels, key::kChannelLayout,
                      key::kSampleRate, key::kHardwareDecoding, key::kContentTag});
    return 0;
}

VideoParameter::VideoParameter() : StreamParameter(kControl, AVSource::kVideo) {
    mFrameRate[0] = 25;
    mFrameRate[1] = 1;
}

// Each half of the sample aspect ratio has an int id besides the pair's own id, and both ways
// reach the same memory: after setFloatValue stores {4, 3}, the numerator reads 4 and the
// denominator 3.
int32_t* VideoParameter::intField(uint32_t id) {
    switch (id) {
        case key::kWidth: return &mWidth;
        case key::kHeight: return &mHeight;
        case key::kDisplayWidth: return &mDisplayWidth;
        case key::kDisplayHeight: return &mDisplayHeight;
        case key::kMaxCodecWidth: return &mMaxCodecWidth;
        case key::kMaxCodecHeight: return &mMaxCodecHeight;
        case key::kPixelFormat: return &mPixelFormat;
        case key::kRotation: return &mRotation;
        case key::kLineSize0: return &mLineSize0;
        case key::kLineSize1: return &mLineSize1;
        case key::kLineSize2: return &mLineSize2;
        case key::kLineSize3: return &mLineSize3;
        case key::kSpherical: return &mSpherical;
        case key::kStereoLayout: return &mStereoLayout;
        case key::kSampleAspectDenominator: return &mSampleAspectRatio[1];
        case key::kSampleAspectNumerator: return &mSampleAspectRatio[0];
        case key::kColorSpace: return &mColorSpace;
        case key::kColorPrimaries: return &mColorPrimaries;
        case key::kColorTransfer: return &mColorTransfer;
        case key::kHardwareDecoding: return &mDecodeMode;
        case key::kVideoTag: return &mVideoTag;
        case key::kPackedColor: return &mPackedColor;
        case option::kNotProgressive: return &mNotProgressive;
        default: return StreamParameter::intField(id);
    }
}

StreamParameter::Pair* VideoParameter::pairField(uint32_t id) {
    return id == key::kSampleAspectRatio ? &mSampleAspectRatio : StreamParameter::pairField(id);
}

void** VideoParameter::ptrField(uint32_t id) {
    return id == key::kDecoderContext ? &mDecoderContext : id == key::kStreamSideData ? &mSideData : nullptr;
}

// An id that ptrField doesn't know is taken to carry a number: for kDurationMs a `value` of 5000
// goes to setInt64Value as 5000, whose answer is returned.
int VideoParameter::setPtrValue(uint32_t key, void* value) {
    void** field = ptrField(keyId(key));
    // Callers also hand over the 64-bit values this way.
    if (!field) return setInt64Value(key, reinterpret_cast<int64_t>(value));
    *field = value;
    return 0;
}

// The two pointer ids give the pointer that was stored, a pair id gives the address of the pair
// inside this object, which ends with the object. The 64-bit values that setPtrValue accepts can't
// be read back here: they give null.
void* VideoParameter::getPtrValue(uint32_t key) {
    void** field = ptrField(keyId(key));
    return field ? *field : StreamParameter::getPtrValue(key);
}

AVBuffer* VideoParameter::clone() {
    auto* copy = new VideoParameter;
    copy->copyFrom(this);
    return copy;
}

int VideoParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    StreamParameter::copyFrom(source);
    // The aspect ratio travels as its two int ids, since the base's loop over pairs leaves it out.
    pullInts(source, {key::kWidth,
                      key::kHeight,
                      key::kDisplayWidth,
                      key::kDisplayHeight,
                      key::kMaxCodecWidth,
                      key::kMaxCodecHeight,
                      key::kPixelFormat,
                      key::kRotation,
                      key::kLineSize0,
                      key::kLineSize1,
                      key::kLineSize2,
                      key::kLineSize3,
                      key::kSpherical,
                      key::kStereoLayout,
                      key::kSampleAspectDenominator,
                      key::kSampleAspectNumerator,
                      key::kColorSpace,
                      key::kColorPrimaries,
                      key::kColorTransfer,
                      key::kHardwareDecoding,
                      key::kVideoTag,
                      key::kPackedColor,
                      option::kNotProgressive});
    // Only the addresses are copied, so a clone shares what its source points to. A source without
    // these ids, such as an AudioParameter, answers null and clears both.
    mDecoderContext = source->getPtrValue(key::kDecoderContext);
    mSideData = source->getPtrValue(key::kStreamSideData);
    return 0;
}

// No base is asked: ids that only the stream classes answer, such as the codec id, give null here.
int32_t* PlayerParameter::intField(uint32_t id) {
    switch (id) {
        case key::kDisplayWidth: return &mDisplayWidth;
        case key::kDisplayHeight: return &mDisplayHeight;
        case key::kSampleFormat: return &mSampleFormat;
        case key::kSamplesPerFrame: return &mSamplesPerFrame;
        case key::kChannels: return &mChannels;
        case key::kSampleRate: return &mSampleRate;
        case key::kSpherical: return &mSpherical;
        case key::kStereoLayout: return &mStereoLayout;
        default: return nullptr;
    }
}

int PlayerParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    AVFieldBuffer::copyFrom(source);
    pullInts(source, {key::kDisplayWidth, key::kDisplayHeight, key::kSampleFormat, key::kSamplesPerFrame,
                      key::kChannels, key::kSampleRate, key::kSpherical, key::kStereoLayout});
    return 0;
}

}  // namespace com::zq::qxm::player
