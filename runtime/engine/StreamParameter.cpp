#include "runtime/engine/StreamParameter.h"

#include <cstring>

namespace com::zq::qxm::player {

namespace {

// The answers of copyFrom for sources from which nothing is copied.
constexpr int kNoSource = 1, kSelf = 0;

}  // namespace

int32_t* StreamParameter::intField(uint32_t id) {
    switch (id) {
        case 2: return &mMediaType;
        case 3: return &mIndex;
        case 5: return &mCodecId;
        case 30: return &mFlags;
        case 33: return &mKey33;
        case 40: return &mLevel;
        case 71: return &mKey71;
        case 95: return &mKey95;
        case 137: return &mBitsPerRawSample;
        case 138: return &mBitsPerCodedSample;
        case 139: return &mKey139;
        case 260: return &mKey260;
        default: return RefParameter::intField(id);
    }
}

int64_t* StreamParameter::int64Field(uint32_t id) {
    switch (id) {
        case 41: return &mKey41;
        case 45: return &mKey45;
        case 48: return &mKey48;
        case 73: return &mFrameDurationMs;
        default: return nullptr;
    }
}

StreamParameter::Pair* StreamParameter::pairField(uint32_t id) {
    switch (id) {
        case 36: return &mFrameRate;
        case 38: return &mKey38;
        case 39: return &mKey39;
        default: return nullptr;
    }
}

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

int32_t StreamParameter::getIntValue(uint32_t key, int32_t defaultValue) {
    const uint32_t id = keyId(key);
    return RefParameter::getIntValue(id == 34 || id == 35 ? 33 : key, defaultValue);
}

int StreamParameter::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (keyId(key) != 1045) return RefParameter::getStringValue(key, out);
    if (!out) return -1;
    *out = mCodecName;
    return 0;
}

int StreamParameter::setStringValue(uint32_t key, const Strong<RefStr>& value) {
    if (keyId(key) != 1045) return -1;
    mCodecName = value;
    return 0;
}

AVBuffer* StreamParameter::clone() {
    auto* copy = new StreamParameter(kind(), mMediaType);
    copy->copyFrom(this);
    return copy;
}

int StreamParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    RefParameter::copyFrom(source);
    pullInts(source, {2, 3, 5, 30, 33, 40, 71, 95, 137, 138, 139, 260});
    pullInt64s(source, {41, 45, 48, 73});
    for (const uint32_t key : {36, 38, 39}) source->getFloatValue(key, pairField(key), sizeof(Pair));
    mCodecName.reset();
    source->getStringValue(1045, &mCodecName);
    return 0;
}

AudioParameter::AudioParameter() : StreamParameter(0, 1) {
    mFrameRate[0] = 44100;
    mFrameRate[1] = 1;
}

int32_t* AudioParameter::intField(uint32_t id) {
    switch (id) {
        case 49: return &mSampleFormat;
        case 50: return &mKey50;
        case 51: return &mChannels;
        case 52: return &mChannelLayout;
        case 62: return &mSampleRate;
        case 230: return &mDecodeMode;
        case 246: return &mKey246;
        default: return StreamParameter::intField(id);
    }
}

int AudioParameter::setIntValue(uint32_t key, int32_t value) {
    return keyId(key) == 246 ? -1 : StreamParameter::setIntValue(key, value);  // changes by copying only
}

AVBuffer* AudioParameter::clone() {
    auto* copy = new AudioParameter;
    copy->copyFrom(this);
    return copy;
}

int AudioParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    StreamParameter::copyFrom(source);
    pullInts(source, {49, 50, 51, 52, 62, 230, 246});
    return 0;
}

VideoParameter::VideoParameter() : StreamParameter(0, 0) {
    mFrameRate[0] = 25;
    mFrameRate[1] = 1;
}

int32_t* VideoParameter::intField(uint32_t id) {
    switch (id) {
        case 14: return &mWidth;
        case 15: return &mHeight;
        case 20: return &mDisplayWidth;
        case 21: return &mDisplayHeight;
        case 24: return &mMaxCodecWidth;
        case 25: return &mMaxCodecHeight;
        case 31: return &mPixelFormat;
        case 32: return &mRotation;
        case 67: return &mKey67;
        case 68: return &mKey68;
        case 69: return &mKey69;
        case 70: return &mKey70;
        case 122: return &mSpherical;
        case 142: return &mKey142;
        case 172: return &mSampleAspectRatio[1];
        case 173: return &mSampleAspectRatio[0];
        case 200: return &mColorSpace;
        case 201: return &mColorPrimaries;
        case 202: return &mColorTransfer;
        case 230: return &mDecodeMode;
        case 879: return &mKey879;
        case 1098: return &mPackedColor;
        case 25270: return &mNotProgressive;
        default: return StreamParameter::intField(id);
    }
}

StreamParameter::Pair* VideoParameter::pairField(uint32_t id) {
    return id == 236 ? &mSampleAspectRatio : StreamParameter::pairField(id);
}

void** VideoParameter::ptrField(uint32_t id) {
    return id == 220 ? &mKey220 : id == 779 ? &mSideData : nullptr;
}

int VideoParameter::setPtrValue(uint32_t key, void* value) {
    void** field = ptrField(keyId(key));
    // Callers also hand over the 64-bit values this way.
    if (!field) return setInt64Value(key, reinterpret_cast<int64_t>(value));
    *field = value;
    return 0;
}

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
    pullInts(source, {14,  15,  20,  21,  24,  25,  31,  32,  67,  68,   69,   70,
                      122, 142, 172, 173, 200, 201, 202, 230, 879, 1098, 25270});
    mKey220 = source->getPtrValue(220);
    mSideData = source->getPtrValue(779);
    return 0;
}

int32_t* PlayerParameter::intField(uint32_t id) {
    switch (id) {
        case 20: return &mDisplayWidth;
        case 21: return &mDisplayHeight;
        case 49: return &mSampleFormat;
        case 50: return &mKey50;
        case 51: return &mChannels;
        case 62: return &mSampleRate;
        case 122: return &mSpherical;
        case 142: return &mKey142;
        default: return nullptr;
    }
}

int PlayerParameter::copyFrom(AVBuffer* source) {
    if (!source) return kNoSource;
    if (source == this) return kSelf;
    AVFieldBuffer::copyFrom(source);
    pullInts(source, {20, 21, 49, 50, 51, 62, 122, 142});
    return 0;
}

}  // namespace com::zq::qxm::player
