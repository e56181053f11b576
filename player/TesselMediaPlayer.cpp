/*
 * Wraps one TesselPlayer in a status that goes from idle through preparing and prepared to
 * playing, and back to idle with stop(). Options and traits are remembered here and given to the
 * player again at each start(), so they outlast a stop. The engine's notices come in through
 * onNotify(), which moves the status on and passes them to the callbacks with tell(). mMutex
 * guards the traits and the stop manager, and is never held during a call to mPlayer; the
 * remembered options are used without it.
 */
#include "player/TesselMediaPlayer.h"

#include <algorithm>
#include <cinttypes>

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselURL.h"
#include "core/base/TesselUtils.h"
#include "player/TesselMediaPlayerStopManager.h"
#include "runtime/engine/NoticeText.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::module {

namespace {

namespace notice = com::zq::qxm::notice;
using enum TesselMediaPlayerStatus;

// Of seeking, looping and the engine's inner steps: nothing that a live player acts on.
constexpr int32_t kUnusedNotices[] = {
    notice::kSeekComplete, notice::kOutletsAcknowledged, notice::kParameterChanged, notice::kSeekStart,
    notice::kPlayerReset,  notice::kBufferLevel,         notice::kPlayerReleased,   notice::kVolumeChanged,
};
constexpr int32_t kLastUsedNotice = notice::kVideoRenderStallMetric;
constexpr int64_t kBufferFullPercent = 100;

// Some codes hold two numbers.
constexpr int kHalfBits = 16;
// A video size of 1920 x 1080 comes as 1080 * 65536 + 1920 = 70780800: the low half gives 1920,
// the high half 1080. The high half isn't masked, so it keeps the sign of a negative code.
int32_t lowHalf(int64_t code) { return static_cast<int32_t>(code & UINT16_MAX); }
int32_t highHalf(int64_t code) { return static_cast<int32_t>(code >> kHalfBits); }

}  // namespace

TesselMediaPlayer::TesselMediaPlayer(TesselMediaPlayer* previous)
    : mInstanceId(base::nextInstanceId()), mPlayer(mInstanceId) {
    TESSEL_LOGD(mInstanceId, "TesselMediaPlayer(%p, %p)", base::logId(previous ? previous->mInstanceId : 0),
                base::logId(mInstanceId));
    if (previous) copySettingsFrom(*previous);
}

TesselMediaPlayer::~TesselMediaPlayer() { TESSEL_LOGD(mInstanceId, "~TesselMediaPlayer(%s)", statusName()); }

std::string TesselMediaPlayer::getEngineVersion() { return TesselPlayer::getEngineVersion(); }

const char* TesselMediaPlayer::statusName() const {
    // Indexed by the status, so the names have to follow the order of the enum's values.
    constexpr const char* kNames[] = {"idle", "preparing", "prepared", "playing"};
    return kNames[static_cast<size_t>(mStatus.load())];
}

// Takes the remembered options away from the previous player but only copies its traits. It runs
// in the constructor, when no other thread can know this object yet, so only the other one's mutex
// is needed.
void TesselMediaPlayer::copySettingsFrom(TesselMediaPlayer& previous) {
    mPlayer.copySettingsFrom(previous.mPlayer);
    mHostOptions = std::exchange(previous.mHostOptions, {});
    mStreamOptions = std::exchange(previous.mStreamOptions, {});
    std::lock_guard lock(previous.mMutex);
    mTraits = previous.mTraits;
}

void TesselMediaPlayer::setStopCallback(const std::shared_ptr<TesselMediaPlayerStopManager>& manager) {
    std::lock_guard lock(mMutex);
    mStopManager = manager;
}

// Null when no manager was set or it no longer exists, as it is held weakly. Callers have to
// check.
std::shared_ptr<TesselMediaPlayerStopManager> TesselMediaPlayer::getStopManager() const {
    std::lock_guard lock(mMutex);
    return mStopManager.lock();
}

void TesselMediaPlayer::setDataSource(const std::string& url, const TesselPlayer::Headers& headers) {
    std::vector<std::string> names;  // the values may be cookies and tokens
    for (const auto& [name, value] : headers) names.push_back(name);
    TESSEL_LOGD(mInstanceId, "url: %s, headers: {%s}", base::TesselURL::withoutCredentials(url).c_str(),
                base::TesselUtils::join(names, ", ").c_str());
    mPlayer.setDataSource(url, headers);
}

// Works only from idle, with a onceConfig that isn't null and an object owned by a shared_ptr.
// After a failed prepare the status is still idle, so another start may follow. enginePlayer may
// be null.
int32_t TesselMediaPlayer::start(const std::shared_ptr<base::TesselHandler>& handler,
                                 const TesselPlayerOnceConfig* onceConfig, const void** enginePlayer) {
    TESSEL_LOGD(mInstanceId, "current status: %s", statusName());
    if (!isIdle()) {
        TESSEL_LOGE(mInstanceId, "start fail, current status: %s", statusName());
        return -1;
    }
    if (!mPlayer.prepare(handler, *onceConfig)) {
        TESSEL_LOGE(mInstanceId, "prepare fail, current status: %s", statusName());
        return -1;
    }
    if (enginePlayer) *enginePlayer = mPlayer.getEnginePlayer();
    mReleased = false;
    mPaused = false;
    // Set before the player starts, because onNotify() drops nearly everything while idle.
    mStatus = kPreparing;
    if (const auto manager = getStopManager()) manager->addMediaPlayer(shared_from_this());
    reopenTraits();
    // The stream's options go last, so for a key in both maps the player gets the stream's value
    // after the host's.
    for (const auto* options : {&mHostOptions, &mStreamOptions})
        for (const auto& [key, value] : *options) mPlayer.setOption(key, value);
    return mPlayer.start(shared_from_this());
}

int32_t TesselMediaPlayer::stop() {
    TESSEL_LOGD(mInstanceId, "current status: %s", statusName());
    // Reset even when there is nothing to stop, so the next play can report its end error again.
    mVideoWidth = 0;
    mVideoHeight = 0;
    mEndErrorReported = false;
    if (isIdle()) {
        TESSEL_LOGI(mInstanceId, "don't need stop, current status: %s", statusName());
        return kNothingToStop;
    }
    mPlayer.stop();
    mStatus = kIdle;
    TESSEL_LOGD(mInstanceId, "stop success, current status: %s", statusName());
    return 0;
}

void TesselMediaPlayer::pause() {
    TESSEL_LOGD(mInstanceId, "current status: %s", statusName());
    // The exchange passes only the first of several pauses on, and resume() likewise needs a pause
    // before it. While idle, mPaused isn't touched.
    if (!isIdle() && !std::exchange(mPaused, true)) mPlayer.pause();
}

void TesselMediaPlayer::resume() {
    TESSEL_LOGD(mInstanceId, "current status: %s", statusName());
    if (!isIdle() && std::exchange(mPaused, false)) mPlayer.resume();
}

bool TesselMediaPlayer::openTrait(TesselTraitType type, TraitCallback* callback) {
    // While idle the trait is only remembered, and reopenTraits() opens it at the next start.
    // Otherwise the player has to accept it first; a refusal leaves the map as it was.
    if (!isIdle() && !mPlayer.openTrait(type, callback)) return false;
    std::lock_guard lock(mMutex);
    mTraits[type] = callback;
    return true;
}

void TesselMediaPlayer::reopenTraits() {
    std::unique_lock lock(mMutex);
    // Works on a copy, so that the mutex is free while the player opens traits; a call from there
    // into isTraitOpened() would otherwise block. Traits that the player refuses are forgotten.
    auto traits = mTraits;
    lock.unlock();
    std::erase_if(traits,
                  [this](const auto& trait) { return !mPlayer.openTrait(trait.first, trait.second); });
    lock.lock();
    mTraits = std::move(traits);
}

void TesselMediaPlayer::closeTrait(TesselTraitType type) {
    mPlayer.closeTrait(type);
    std::lock_guard lock(mMutex);
    mTraits.erase(type);
}

void TesselMediaPlayer::closeAllTraits(bool forget) {
    mPlayer.closeAllTraits();
    std::lock_guard lock(mMutex);
    // Without forget the traits stay in the map: isTraitOpened() still says yes, and the next
    // start opens them again.
    if (forget) mTraits.clear();
}

bool TesselMediaPlayer::isTraitOpened(TesselTraitType type) const {
    std::lock_guard lock(mMutex);
    return mTraits.contains(type);
}

bool TesselMediaPlayer::setOption(const TesselOptionKey& key, TesselPlayer::Value value) {
    // An option that the player refuses isn't remembered, so it won't come back at the next start.
    if (!mPlayer.setOption(key, value)) return false;
    mStreamOptions.insert_or_assign(key, std::move(value));
    return true;
}

bool TesselMediaPlayer::setHostOption(const TesselOptionKey& key, TesselPlayer::Value value) {
    if (!mPlayer.setOption(key, value)) return false;
    mHostOptions.insert_or_assign(key, std::move(value));
    return true;
}

void TesselMediaPlayer::forgetHostOption(const TesselOptionKey& key) {
    mPlayer.forgetPendingOption(key);
    // A stream option with the same key stays and is still sent at the next start.
    mHostOptions.erase(key);
}

int32_t TesselMediaPlayer::getIntOption(const TesselOptionKey& key, int32_t defaultValue) const {
    // The player has to answer with the default's type, here and in the three getters below;
    // std::get throws on another.
    return std::get<int32_t>(mPlayer.getOption(key, defaultValue));
}

int64_t TesselMediaPlayer::getLongOption(const TesselOptionKey& key, int64_t defaultValue) const {
    return std::get<int64_t>(mPlayer.getOption(key, defaultValue));
}

float TesselMediaPlayer::getFloatOption(const TesselOptionKey& key, float defaultValue) const {
    return std::get<float>(mPlayer.getOption(key, defaultValue));
}

std::string TesselMediaPlayer::getStringOption(const TesselOptionKey& key,
                                               const std::string& defaultValue) const {
    return std::get<std::string>(mPlayer.getOption(key, defaultValue));
}

// Calls one operation on the callbacks with this player as its first argument. The others are
// passed by const reference and not moved, as several callbacks may need them.
template <class... Parameters, class... Arguments>
void TesselMediaPlayer::tell(void (Callback::*operation)(TesselMediaPlayer*, Parameters...),
                             const Arguments&... arguments) {
    mCallbacks.notifyUnlocked([&](Callback& callback) { (callback.*operation)(this, arguments...); });
}

void TesselMediaPlayer::onNotify(int32_t what, int64_t code, const std::string& info) {
    // What was queued before the stop would bring the play back to life.
    if (isIdle() && what != notice::kPlayerStopped) return;

    const auto log = [&](const char* name) {
        TESSEL_LOGD(mInstanceId, "%s, what:%d, parameter:%" PRId64, name, what, code);
    };
    switch (what) {
        case notice::kError:
        case notice::kUrgentError:
            log("Error");
            return tell(&Callback::onError, code, 0);
        case notice::kPrepared:
            log("Prepared");
            // A notice that comes when playing has already begun mustn't set the status back to
            // prepared.
            if (!isPreparing()) return;
            mStatus = kPrepared;
            return tell(&Callback::onPrepared);
        case notice::kBufferingUpdate:
            if (code == kBufferFullPercent) log("update buffer");
            return;
        case notice::kVideoSizeChanged:
            mVideoWidth = lowHalf(code);
            mVideoHeight = highHalf(code);
            return tell(&Callback::onVideoSizeChanged, lowHalf(code), highHalf(code));
        case notice::kVideoRenderStart:
        case notice::kAudioRenderStart:
            // Whichever of picture and sound comes first starts the playing status; the other sets
            // it again without effect.
            mStatus = kPlaying;
            return tell(&Callback::onInfo, what, code);
        case notice::kPlayCompleted:
            log("Completed");
            return tell(&Callback::onCompleted);
        case notice::kCompletedWithError:
            log("Completed");
            return onEndWithError(code);
        case notice::kSarChanged:
            return log("IsSARChange");
        case notice::kVoiceEvent:
            return tell(&Callback::onAudioInterrupted, lowHalf(code), highHalf(code));
    }
    // Text notices are told whatever their number. Of the rest, those from 0 to kLastUsedNotice go
    // to onInfo(), except the ones in kUnusedNotices, which end in the warning below like numbers
    // out of range.
    if (notice::carriesText(what))
        tell(&Callback::onExternInfo, what, code, info);
    else if (what >= 0 && what <= kLastUsedNotice && std::ranges::count(kUnusedNotices, what) == 0)
        tell(&Callback::onInfo, what, code);
    else
        TESSEL_LOGW(mInstanceId, "unknown notify what: %d, parameter %" PRId64, what, code);
}

void TesselMediaPlayer::onEndWithError(int64_t code) {
    // One end error is reported per play; stop() clears the mark.
    if (std::exchange(mEndErrorReported, true)) return;
    tell(&Callback::onError, code, 0);
    // A callback may have called stop() on the error, and then no completion follows.
    if (!isIdle()) tell(&Callback::onCompleted);
}

void TesselMediaPlayer::onReleased() {
    // Set first, so that the manager already finds the player released when it is told.
    mReleased = true;
    if (const auto manager = getStopManager()) manager->onMediaPlayerRelease(this);
}

}  // namespace tesselplayer::module
