// The host's traits as the nodes call them, and the container from which they take them (key::kTraits).
//
// The host may set and remove a trait while the player runs, so a node asks the container at each use:
//     if (const auto live = traits->get<AVLiveCallback>()) live->onPacketInfo(packet);
#pragma once

#include <map>
#include <mutex>
#include <string_view>

#include "engine/player/QxNativeTrait.h"
#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm::player {

using nimbrel::qxplayer::AudioFormatRecord;
using nimbrel::qxplayer::AudioFrameRecord;
using nimbrel::qxplayer::TraitObject;

// The operations answer -1 when the host doesn't provide them; audioQuery answers 0.
class AudioVoiceInterface : public TraitObject {
public:
    static constexpr int32_t kType = nimbrel::qxplayer::kVoiceTrait;
    using TraitObject::TraitObject;

    virtual int32_t audioOpen(const AudioFormatRecord& format) = 0;  // 0: success
    virtual int32_t audioWrite(AudioFrameRecord& frame) = 0;
    virtual int32_t audioPause() = 0;
    virtual int32_t audioResume() = 0;
    virtual int32_t audioFlush() = 0;
    virtual int32_t audioClose() = 0;
    virtual int32_t audioQuery() = 0;
};

class AudioProxyInterface : public TraitObject {
public:
    static constexpr int32_t kType = nimbrel::qxplayer::kAudioProxyTrait;
    using TraitObject::TraitObject;

    virtual void audioOpen(const AudioFormatRecord& format) = 0;
    virtual void audioProcess(AudioFrameRecord& frame) = 0;
    virtual void audioClose() = 0;
};

// The buffers stay the caller's.
class AVLiveCallback : public TraitObject {
public:
    static constexpr int32_t kType = nimbrel::qxplayer::kLiveTrait;
    using TraitObject::TraitObject;

    virtual void onRawData(AVBuffer* buffer) = 0;  // an SEI payload that is no text
    virtual void onSeiImmediately(const uint8_t* data, int32_t size) = 0;
    virtual void onTaggedText(AVBuffer* pack) = 0;    // its bytes, key::kPts and key::kSeiType
    virtual void onPacketInfo(AVBuffer* packet) = 0;  // key::kStreamIndex, kDts, kPts and kPacketFlags
    virtual void onStreamText(AVBuffer* frame, std::string_view text) = 0;  // key::kMediaType, kDts and kPts
};

class AVLiveAbrCallback : public TraitObject {
public:
    static constexpr int32_t kType = nimbrel::qxplayer::kLiveAbrTrait;
    using TraitObject::TraitObject;

    virtual void onAbrRecord(int64_t elapsedMs, std::string_view text) = 0;
};

// At most one trait of each type. Any thread; a trait is never released under the lock.
class PlayerTraits : public plinthkit::BaseRef {
public:
    int setTrait(int32_t type, plinthkit::RefPtr<TraitObject> trait);  // null removes it
    plinthkit::RefPtr<TraitObject> getTrait(int32_t type) const;
    void clearTraits();

    // Null also when the object under the type is of another class.
    template <class Trait>
    plinthkit::RefPtr<Trait> get() const {
        return plinthkit::RefPtr<Trait>(dynamic_cast<Trait*>(getTrait(Trait::kType).get()));
    }

private:
    mutable std::mutex mMutex;
    std::map<int32_t, plinthkit::RefPtr<TraitObject>> mTraits;
};

using TraitContainer = PlayerTraits;

}  // namespace com::zq::qxm::player
