// Traits: tables of plain functions through which the engine calls its host from the pipeline's threads.
//
// The host derives from QxNativeTrait, points it at the table that belongs to its type, and hands it to
// QxFlexPlayer::setTraitObject. Every function gets the trait as its first argument, may be null, and may be
// called from several threads at once. Texts and samples are valid during the call only. The table must stay
// valid until releaseNativeObj, after which no call comes.
#pragma once

#include <cstdint>

#include "platform/export.h"
#include "runtime/kit/RefPtr.h"
#include "runtime/kit/String.h"

namespace nimbrel::qxplayer {

enum TraitType : int32_t {
    kVoiceTrait = 1,        // VoiceFunctions: the host plays the sound
    kVideoTrait = 2,        // has no table
    kAudioProxyTrait = 3,   // AudioProxyFunctions: the host sees the sound and may change it
    kLiveTrait = 4,         // LiveFunctions
    kLoadControlTrait = 5,  // only as a ready TraitObject
    kLiveAbrTrait = 9,      // LiveAbrFunctions
    kRenderTrait = 1001,    // has no table
};

class ORVANE_EXPORT QxNativeTrait {
public:
    QxNativeTrait(int32_t type, int32_t subType, const void* table)
        : mType(type), mSubType(subType), mTable(table) {}
    QxNativeTrait(const QxNativeTrait&) = default;

    virtual void releaseNativeObj() { delete this; }
    virtual bool equals(const QxNativeTrait* other) const { return other == this; }

    int32_t type() const { return mType; }
    int32_t subType() const { return mSubType; }
    const void* table() const { return mTable; }

protected:
    virtual ~QxNativeTrait() = default;

private:
    const int32_t mType;
    const int32_t mSubType;
    const void* const mTable;
};

struct AudioFormatRecord {
    int32_t sampleRate = 0;
    int32_t samplesPerFrame = 0;
    int32_t reserved = 0;
    int32_t channels = 0;
    int32_t sampleFormat = 0;  // FFmpeg's AVSampleFormat
    int64_t duration = 0;
};

struct AudioFrameRecord {
    static constexpr int kMaxPlanes = 8;

    uint8_t** planes = nullptr;  // kMaxPlanes entries, the unused ones null
    int32_t planeBytes = 0;
    int32_t samples = 0;  // per channel
    int64_t pts = 0;      // ms
};

struct VoiceFunctions {
    int32_t (*open)(QxNativeTrait*, const AudioFormatRecord*);  // 0: success
    int32_t (*write)(QxNativeTrait*, AudioFrameRecord*);
    void (*pause)(QxNativeTrait*);
    void (*resume)(QxNativeTrait*);
    void (*flush)(QxNativeTrait*);
    void (*close)(QxNativeTrait*);
    int32_t (*query)(QxNativeTrait*);
};

struct AudioProxyFunctions {
    void (*open)(QxNativeTrait*, const AudioFormatRecord*);
    void (*process)(QxNativeTrait*, AudioFrameRecord*);  // planar floats, which it may change in place
    void (*close)(QxNativeTrait*);
};

// Times are milliseconds; stream 0 is video, 1 audio.
struct LiveFunctions {
    using String = com::zq::plinthkit::String;

    void (*seiImmediately)(QxNativeTrait*, int32_t size, const uint8_t* data);
    // The JSON text of a video packet has the member "keyframe".
    void (*packetInfo)(QxNativeTrait*, int32_t stream, int64_t dts, int64_t pts, const String& json);
    // A frame is about to be rendered.
    void (*streamText)(QxNativeTrait*, int32_t stream, int64_t dts, int64_t pts, const String& text);
    void (*rawData)(QxNativeTrait*, const uint8_t* data, int32_t size);
    void (*taggedText)(QxNativeTrait*, int64_t pts, int64_t seiType, const String& text);
};

struct LiveAbrFunctions {
    void (*record)(QxNativeTrait*, int64_t elapsedMs, const com::zq::plinthkit::String& text);
};

// A trait as the engine holds it.
class ORVANE_EXPORT TraitObject : public com::zq::plinthkit::BaseRef {
public:
    // Owns the native trait, which may be null.
    explicit TraitObject(QxNativeTrait* native = nullptr) : mNative(native) {}
    ~TraitObject() override {
        if (mNative) mNative->releaseNativeObj();
    }
    TraitObject(const TraitObject&) = delete;
    TraitObject& operator=(const TraitObject&) = delete;

    QxNativeTrait* native() const { return mNative; }

private:
    QxNativeTrait* const mNative;
};

}  // namespace nimbrel::qxplayer
