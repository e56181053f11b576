/*
 * Keeps open voices between two uses and hands out the one that suits a request best.
 * pushVoiceBack() appends a voice to the queue; getReuseVoice() takes one out and sets it up for
 * its new outlet. A voice that is pushed out of a full pool, idle for too long or unable to change
 * its frame size ends in stopVoice().
 */
#include "engine/audio/voice/AVVoicePool.h"

#include <algorithm>
#include <vector>

#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/QxGlobalConfig.h"
#include "runtime/kit/MsgLoop.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_voice_pool";
constexpr int32_t kExpireIdleVoices = 0x10;  // a bit of QxGlobalConfig::kOptimizeMemory
constexpr int32_t kSizeWhenUnset = 2;

// The order is the ranking: getReuseVoice() takes the greatest value, so a new entry must go where
// it belongs in preference.
enum class Fit { kNone, kOtherFrameSize, kSameParameters, kStillRunning };

Fit fitOf(AVVoice& voice, const AVVoicePool::Request& request) {
    const AudioFormat format = AudioFormat::of(voice);
    if (voice.sourceId() != request.kind || format.sampleFormat != request.format.sampleFormat ||
        format.sampleRate != request.format.sampleRate || format.channels != request.format.channels) {
        return Fit::kNone;
    }
    if (voice.getIntValue(key::kSamplesPerFrame, -1) != request.frameSamples) return Fit::kOtherFrameSize;
    return voice.getIntValue(key::kVoiceRunning, -1) == 1 ? Fit::kStillRunning : Fit::kSameParameters;
}

}  // namespace

AVVoicePool& AVVoicePool::instance() {
    static AVVoicePool* const pool = [] {
        const QxGlobalConfig& config = QxGlobalConfig::instance();
        const int32_t size = config.getIntValue(QxGlobalConfig::kVoicePoolSize, 0);
        // A size of zero or less becomes 2. The limit must be above zero, because pushVoiceBack()
        // takes the front of a queue that has reached it.
        auto* made = new AVVoicePool(size > 0 ? size : kSizeWhenUnset, config.expireIntervalMs());
        if (config.getIntValue(QxGlobalConfig::kOptimizeMemory, 0) & kExpireIdleVoices)
            made->checkExpireVoicePeriod();
        return made;
    }();
    return *pool;
}

Strong<AVVoice> AVVoicePool::getReuseVoice(const Request& request) {
    std::unique_lock lock(mMutex);
    const auto fit = [&](const Idle& idle) { return fitOf(*idle.voice, request); };
    // Among equals the first one wins, which is the voice that has waited longest.
    const auto best = std::ranges::max_element(mVoices, {}, fit);
    const Fit bestFit = best == mVoices.end() ? Fit::kNone : fit(*best);
    if (bestFit == Fit::kNone) return nullptr;
    Strong<AVVoice> voice = std::move(best->voice);
    mVoices.erase(best);
    // The voice has left the queue, so no other caller of the pool can get it and the rest needs
    // no lock.
    lock.unlock();

    voice->setNotifyer(request.outlet);
    // AVVoice itself refuses this key with -1, while SDL2Voice takes any size above zero. A voice
    // that refuses is closed, and the caller gets null as if none had fitted.
    if (bestFit == Fit::kOtherFrameSize &&
        voice->setIntValue(key::kSamplesPerFrame, request.frameSamples) != 0) {
        stopVoice(*voice);
        return nullptr;
    }
    voice->setIntValue(key::kVoiceInUse, 1);
    // If the serial differs from the last one, SDL2Voice now drops what the previous user left in
    // its queue.
    voice->setIntValue(key::kSerial, request.serial);
    return voice;
}

void AVVoicePool::pushVoiceBack(Strong<AVVoice> voice, int64_t nowMs) {
    voice->setIntValue(key::kVoiceInUse, 0);
    voice->setNotifyer(nullptr);
    // The voice is muted but not stopped, so one that runs goes on running while it waits.
    voice->setIsMute(1);

    Strong<AVVoice> evicted;
    {
        std::lock_guard lock(mMutex);
        if (mVoices.size() >= mMaximumSize) {
            evicted = std::move(mVoices.front().voice);
            mVoices.pop_front();
        }
        // Logged before the push, since the move leaves the pointer empty; hence the 1 that is
        // added.
        AV_LOGI(this, "voice pool log. push AVVoice: %p, queueSize: %zu", voice.get(), mVoices.size() + 1);
        mVoices.push_back({std::move(voice), nowMs});
    }
    if (evicted) stopVoice(*evicted);
}

void AVVoicePool::closeExpired(int64_t nowMs) {
    std::vector<Strong<AVVoice>> expired;
    {
        std::lock_guard lock(mMutex);
        // Stops at the first voice that is young enough, which is right only while callers pass
        // times from one clock that doesn't go back.
        for (; !mVoices.empty() && nowMs - mVoices.front().sinceMs > mMaxIdleMs; mVoices.pop_front()) {
            expired.push_back(std::move(mVoices.front().voice));
        }
        AV_LOGI(this, "voice pool log: exist voice after check expire: %zu", mVoices.size());
    }
    for (const Strong<AVVoice>& voice : expired) stopVoice(*voice);
}

// Checks now and then again after each idle limit. With a limit of 1000 ms, a voice that comes 1
// ms after a check is 999 ms old at the next one and stays, so it is closed only at 1999 ms.
void AVVoicePool::checkExpireVoicePeriod() {
    closeExpired(av_gettime_ms());
    plinthkit::Daemon::instance().postTask([this] { checkExpireVoicePeriod(); },
                                           plinthkit::TimeDelta::fromMilliseconds(mMaxIdleMs));
}

void AVVoicePool::stopVoice(AVVoice& voice) {
    voice.stop();
    voice.close();
    AV_LOGI(this, "voice pool log. av_voice_pool: voice stop: %p", &voice);
}

}  // namespace com::zq::qxm::player
