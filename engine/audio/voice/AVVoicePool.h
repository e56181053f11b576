// Open voices that no player uses at the moment, so that the next one needn't open a device.
#pragma once

#include <deque>
#include <mutex>

#include "engine/audio/voice/AVVoice.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// Any thread may call. Voices are stopped and closed outside the lock: that can take long.
class AVVoicePool {
public:
    struct Request {
        int32_t kind;
        AudioFormat format;
        int32_t frameSamples;
        int32_t serial;
        AVValue* outlet;
    };

    static AVVoicePool& instance();  // set up by the global configuration, and never destroyed

    AVVoicePool(size_t maximumSize, int64_t maxIdleMs) : mMaximumSize(maximumSize), mMaxIdleMs(maxIdleMs) {}

    // The voice that fits best, still muted, now owned by the request's outlet; null when none fits.
    Strong<AVVoice> getReuseVoice(const Request& request);
    // Mutes the voice and takes it from its outlet. In a full pool the oldest one is closed.
    void pushVoiceBack(Strong<AVVoice> voice, int64_t nowMs);
    void closeExpired(int64_t nowMs);

private:
    struct Idle {
        Strong<AVVoice> voice;
        int64_t sinceMs;
    };

    void checkExpireVoicePeriod();
    void stopVoice(AVVoice& voice);

    const size_t mMaximumSize;
    const int64_t mMaxIdleMs;

    platform::Mutex mMutex;
    std::deque<Idle> mVoices;  // guarded by mMutex; oldest first
};

}  // namespace com::zq::qxm::player
