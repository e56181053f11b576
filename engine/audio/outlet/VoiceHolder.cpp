/*
 * Obtains the outlet's voice from the host, the pool or the factory, starts it, and puts it in
 * place of the old one, which then goes back to the pool or is closed. The outlet's thread does
 * this through open(), openForTheNext(), openStandIn() and close(). The mutex is held just to
 * exchange the voice and to apply mute and volume, so other threads don't wait for a device. Mute
 * and volume are remembered here and passed on to later voices.
 */
#include "engine/audio/outlet/VoiceHolder.h"

#include <cassert>

#include "engine/audio/voice/AVHostVoice.h"
#include "engine/audio/voice/AVVoicePool.h"
#include "engine/player/AVFactory.h"
#include "platform/lock_check.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";

// The bits of option::kVoicePoolFlags.
constexpr int32_t kPoolReusableVoices = 2, kUsePool = 4;

}  // namespace

VoiceHolder::VoiceHolder(AVNode& outlet)
    : mOutlet(outlet),
      mPoolFlags(outlet.configInt(option::kVoicePoolFlags)),
      mUsesPool(outlet.panelInt(key::kVoicePool) != 0 || (mPoolFlags & kUsePool)),
      mEnableGlobalMute(getGlobalIntValue(QxGlobalConfig::kEnableGlobalMute, 0) != 0) {}

Strong<AVVoice> VoiceHolder::voice() const {
    std::lock_guard lock(mMutex);
    return mVoice;
}

VoiceHolder::Wanted VoiceHolder::wanted() const {
    return {mOutlet.panelInt(option::kTargetVoiceType, -1),
            mOutlet.panel().traits().get<AudioVoiceInterface>()};
}

bool VoiceHolder::isOtherVoiceWanted() const { return wanted() != mAskedFor; }

bool VoiceHolder::open() {
    // Noted before the attempt, so that after a failure isOtherVoiceWanted() stays false until the
    // options or traits change.
    mAskedFor = wanted();
    if (mStandIn) mStandIn->excuseDelay();
    Strong<AVVoice> voice = procureVoice();
    if (!voice || !start(voice)) return false;
    mStandIn.reset();
    if (Strong<AVVoice> old = install(std::move(voice))) giveUp(std::move(old), false);
    return true;
}

bool VoiceHolder::openForTheNext(int64_t endMs, const std::function<void(int64_t)>& waitUntil) {
    mAskedFor = wanted();
    if (mAskedFor.host || mStandIn) return false;  // there is only one of these
    Strong<AVVoice> voice = procureVoice();
    if (!voice) return false;
    // The new voice needs its latency to become audible, so it starts that much early: for an end
    // at 5000 and a latency of 80, at 4920. A negative latency counts as zero.
    waitUntil(endMs - std::max(voice->getLatency(), 0));
    if (!start(voice)) return false;
    // There is room for one finishing voice, so an earlier one is given up now, whatever its end
    // time.
    closeFinished(INT64_MAX);
    mFinishing = install(std::move(voice));
    mFinishedAtMs = endMs;
    return true;
}

void VoiceHolder::closeFinished(int64_t nowMs) {
    if (mFinishing && nowMs >= mFinishedAtMs) giveUp(std::exchange(mFinishing, nullptr), false);
}

bool VoiceHolder::start(Strong<AVVoice>& voice) {
    // A voice from the pool may still be running; it is trusted unless its device has stopped calling.
    const bool runs = voice->getIntValue(key::kVoiceRunning | kKeyLocalOnly, 0) == 1 &&
                      (!mOutlet.configInt(option::kStartVoiceOpt) ||
                       voice->getIntValue(key::kVoiceCallbackActive | kKeyLocalOnly, 1) != 0);
    // A voice that fails to start is closed by force, so it can't return to the pool and be handed
    // out again. The caller's reference has been moved away by then.
    if (const int32_t result = runs ? 0 : voice->start(); result != 0) {
        AV_ERROR_OF(&mOutlet, "start voice failed: %d", result);
        giveUp(std::move(voice), true);
        return false;
    }
    return true;
}

Strong<AVVoice> VoiceHolder::procureVoice() {
    Strong<AVVoice> voice;
    if (mAskedFor.host) {
        voice = makeStrong<AVHostVoice>(&mOutlet, mAskedFor.host);
    } else if (mUsesPool) {
        voice = AVVoicePool::instance().getReuseVoice({mAskedFor.kind, AudioFormat::of(mOutlet),
                                                       mOutlet.getIntValue(key::kSamplesPerFrame, 0),
                                                       mOutlet.getIntValue(key::kSerial, -1), &mOutlet});
        // A pooled voice is returned without open(), since it was left open when it was given
        // back. If the pool has none, the factory is asked below.
        if (voice) {
            if (mOpenedKind == -1) mFirstVoiceReused = true;
            return voice;
        }
    }
    const auto factory = mOutlet.panel().ref<AVFactory>(key::kModuleFactory);
    if (!voice && (!factory || factory->createVoicer(mAskedFor.kind, &mOutlet, voice) != 0)) {
        AV_ERROR_OF(&mOutlet, "create audio device fail : %d", mAskedFor.kind);
        return nullptr;
    }
    AV_LOGI(&mOutlet, "create AVVoice:%p", voice.get());
    if (voice->open() == 0) return voice;
    AV_ERROR_OF(&mOutlet, "open voice failed: %d", mAskedFor.kind);
    return nullptr;
}

void VoiceHolder::openStandIn(int64_t dueNs) {
    auto voice = makeStrong<AVDummyVoice>(&mOutlet, AVDummyVoice::Pacing::kAlways);
    if (voice->open() != 0) return;
    voice->start();
    // Clears the interrupted mark that a new dummy voice carries; otherwise the first write would
    // replace the due time with the present.
    voice->beginAt(dueNs);
    mStandIn = voice;
    if (Strong<AVVoice> old = install(std::move(voice))) giveUp(std::move(old), false);
}

Strong<AVVoice> VoiceHolder::install(Strong<AVVoice> voice) {
    mOpenedKind = voice->sourceId();
    {
        std::lock_guard lock(mMutex);
        mVoice.swap(voice);
        // Applied under the same lock as the swap, so a concurrent setVolume() or setIsMute()
        // can't be lost between the old voice and the new one.
        if (mVolume) mVoice->setVolume(mVolume->first, mVolume->second);
        applyMute_l();
    }
    return voice;
}

void VoiceHolder::close(bool force) {
    closeFinished(INT64_MAX);
    std::unique_lock lock(mMutex);
    // Taken out under the lock but given up after it is released, because closing a device may
    // take long.
    Strong<AVVoice> voice = std::move(mVoice);
    lock.unlock();
    mStandIn.reset();
    if (voice) giveUp(std::move(voice), force);
}

void VoiceHolder::giveUp(Strong<AVVoice> voice, bool force) {
    if (force || !fitsPool(*voice)) {
        voice->close();
        return;
    }
    if (mOutlet.configInt(option::kStopIdleVoice)) voice->stop();
    AVVoicePool::instance().pushVoiceBack(std::move(voice), av_gettime_ms());
}

bool VoiceHolder::isPooled() const {
    const Strong<AVVoice> current = voice();
    return current && fitsPool(*current);
}

bool VoiceHolder::fitsPool(const AVVoice& voice) const {
    // With flags of 4 only the poolable kind is kept; with 6, which adds the bit 2, the reusable
    // kind is too.
    return mUsesPool && (voice.sourceId() == node::kPoolableVoice ||
                         (voice.sourceId() == node::kReusableVoice && (mPoolFlags & kPoolReusableVoices)));
}

void VoiceHolder::setIsMute(int32_t mute) {
    AV_LOGI(this, "isMute:%d", mute);
    std::lock_guard lock(mMutex);
    mIsMute = mute != 0;
    applyMute_l();
}

void VoiceHolder::setVolume(float left, float right) {
    AV_LOGI(this, "set volume: %f, %f", left, right);
    std::lock_guard lock(mMutex);
    mVolume = {left, right};
    if (mVoice) mVoice->setVolume(left, right);
}

void VoiceHolder::applyGlobalMute() {
    if (!mEnableGlobalMute) return;
    std::lock_guard lock(mMutex);
    applyMute_l();
}

void VoiceHolder::applyMute_l() {
    assert(platform::isHeld(mMutex));
    const bool global = mEnableGlobalMute && getGlobalIntValue(QxGlobalConfig::kGlobalMute, 0) != 0;
    // The state is updated even when there is no voice, so a global mute that ends in the meantime
    // causes no fade-in on the next voice.
    const bool globalEnded = std::exchange(mIsGloballyMute, global) && !global;
    if (!mVoice) return;
    // An explicit setIsMute() wins over the panel, even when it says false.
    const bool isMute = mIsMute ? *mIsMute : mOutlet.panelInt(key::kMute) > 0;
    mVoice->setIsMute(global || isMute);
    if (globalEnded && !isMute && mOutlet.configInt(option::kGlobalMuteFadeIn)) {
        mVoice->updateVolumeFadeMode(AVVoice::kFadeIn);
    }
}

}  // namespace com::zq::qxm::player
