// One run of the engine, as the player sees it: a small status machine that turns the engine's numbered
// notifications into callbacks.
//
// A media player plays once. After stop() its owner makes the next one from it, which takes over the window,
// the traits, the dynamic options, mute, volume and radio mode, while the stop manager keeps the old one
// until its engine is gone.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "core/base/TesselCallbackBinder.h"
#include "player/TesselPlayer.h"
#include "player/TesselTraitCallbacks.h"
#include "report/TesselMetricSource.h"

namespace tesselplayer::module {

class TesselMediaPlayerStopManager;

// The end of a stream and errors are told through callbacks only; they change no status.
enum class TesselMediaPlayerStatus : int32_t { kIdle, kPreparing, kPrepared, kPlaying };

// Owned through a shared pointer. Belongs to the player's thread; the const operations are for any thread.
class TesselMediaPlayer final : public TesselPlayer::Callback,
                                public TesselMetricSource,
                                public std::enable_shared_from_this<TesselMediaPlayer> {
public:
    // On the player's thread with no lock held; a callback may stop the media player and drop it. A stopped
    // one reports nothing but onInfo with notice::kPlayerStopped.
    struct Callback {
        virtual ~Callback() = default;
        virtual void onPrepared(TesselMediaPlayer* player) = 0;
        virtual void onCompleted(TesselMediaPlayer* player) = 0;
        virtual void onAudioInterrupted(TesselMediaPlayer* player, int32_t type, int32_t action) = 0;
        virtual void onVideoSizeChanged(TesselMediaPlayer* player, int32_t width, int32_t height) = 0;
        virtual void onInfo(TesselMediaPlayer* player, int32_t what, int64_t value) = 0;
        virtual void onExternInfo(TesselMediaPlayer* player, int32_t what, int64_t value,
                                  const std::string& info) = 0;
        virtual void onError(TesselMediaPlayer* player, int64_t code, int64_t detail) = 0;
    };
    using CallbackList = base::TesselCallbackList<Callback>;

    struct StopCallback {
        virtual ~StopCallback() = default;
        virtual void onMediaPlayerRelease(TesselMediaPlayer* player) = 0;  // its engine is gone
    };

    static constexpr int32_t kNothingToStop = -2;

    explicit TesselMediaPlayer(TesselMediaPlayer* previous = nullptr);
    ~TesselMediaPlayer() override;

    static std::string getEngineVersion();
    static bool registerFerrio(int64_t protocolHandle) {
        return TesselPlayer::registerFerrio(protocolHandle);
    }

    int32_t getInstanceId() const override { return mInstanceId; }
    void addCallback(const CallbackList::Binder& binder) { mCallbacks.add(binder); }
    void removeCallback(const CallbackList::Binder& binder) { mCallbacks.remove(binder); }
    void setStopCallback(const std::shared_ptr<TesselMediaPlayerStopManager>& manager);  // any thread

    void setDataSource(const std::string& url, const TesselPlayer::Headers& headers);
    int32_t setWindow(const nimbrel::qxplayer::QxWindowClient& window) { return mPlayer.setWindow(window); }

    // Opens the stream; 0 or -1. No callback follows a refusal. The notifications travel through the handler,
    // which has to run on the player's thread. enginePlayer, if given, gets an address for the log.
    int32_t start(const std::shared_ptr<base::TesselHandler>& handler,
                  const TesselPlayerOnceConfig* onceConfig, const void** enginePlayer = nullptr);
    int32_t stop();  // doesn't wait for the engine; 0 or kNothingToStop
    void pause();
    void resume();

    bool isIdle() const { return mStatus == TesselMediaPlayerStatus::kIdle; }
    bool isPreparing() const { return mStatus == TesselMediaPlayerStatus::kPreparing; }
    bool isPrepared() const { return mStatus == TesselMediaPlayerStatus::kPrepared; }
    bool isPlaying() const { return mStatus == TesselMediaPlayerStatus::kPlaying; }
    bool isReleased() const { return mReleased; }  // no engine of this media player is alive
    bool expectsRelease() const override { return !mReleased && getStopManager(); }
    int32_t getVideoWidth() const { return mVideoWidth; }
    int32_t getVideoHeight() const { return mVideoHeight; }

    // These may come before the start.
    void setMute(bool mute) { mPlayer.setMute(mute); }
    void setVolume(float volume) { mPlayer.setVolume(volume); }
    float getVolume() const override { return mPlayer.getVolume(); }
    void setRadioMode(bool enable) { mPlayer.setRadioMode(enable); }
    bool isRadioMode() const { return mPlayer.isRadioMode(); }

    // A trait is remembered for every later start. The callback has to live until the trait is closed; once
    // that returns, no call runs or comes. Close one voice trait before opening the other.
    bool openTrait(TesselTraitType type, TraitCallback* callback);
    void closeTrait(TesselTraitType type);
    void closeAllTraits(bool forget);
    bool isTraitOpened(TesselTraitType type) const;  // whether it is remembered

    // Options that the engine takes while it plays. What it accepts is remembered for every later start: what
    // the host wishes for good, what comes from the stream until that is forgotten.
    bool setHostOption(const TesselOptionKey& key, TesselPlayer::Value value);
    void forgetHostOption(const TesselOptionKey& key);
    void forgetStreamOptions() { mStreamOptions.clear(); }
    bool setIntOption(const TesselOptionKey& key, int32_t value) { return setOption(key, value); }
    bool setLongOption(const TesselOptionKey& key, int64_t value) { return setOption(key, value); }
    bool setFloatOption(const TesselOptionKey& key, float value) { return setOption(key, value); }
    bool setStringOption(const TesselOptionKey& key, const std::string& value) {
        return setOption(key, value);
    }

    int32_t getIntOption(const TesselOptionKey& key, int32_t defaultValue) const override;
    int64_t getLongOption(const TesselOptionKey& key, int64_t defaultValue) const override;
    float getFloatOption(const TesselOptionKey& key, float defaultValue) const override;
    std::string getStringOption(const TesselOptionKey& key, const std::string& defaultValue) const override;

    // From the engine, on the player's thread.
    void onNotify(int32_t what, int64_t code, const std::string& info) override;
    void onReleased() override;

private:
    void copySettingsFrom(TesselMediaPlayer& previous);
    void reopenTraits();
    bool setOption(const TesselOptionKey& key, TesselPlayer::Value value);
    void onEndWithError(int64_t code);
    template <class... Parameters, class... Arguments>
    void tell(void (Callback::*operation)(TesselMediaPlayer*, Parameters...), const Arguments&... arguments);
    std::shared_ptr<TesselMediaPlayerStopManager> getStopManager() const;
    const char* statusName() const;

    const int32_t mInstanceId;
    CallbackList mCallbacks;
    TesselPlayer mPlayer;
    std::map<TesselOptionKey, TesselPlayer::Value> mHostOptions;
    std::map<TesselOptionKey, TesselPlayer::Value> mStreamOptions;

    mutable std::mutex mMutex;  // guards these two; nothing is called while it is held
    std::weak_ptr<TesselMediaPlayerStopManager> mStopManager;
    std::map<TesselTraitType, TraitCallback*> mTraits;

    std::atomic<TesselMediaPlayerStatus> mStatus = TesselMediaPlayerStatus::kIdle;
    std::atomic<bool> mReleased = true;
    std::atomic<int32_t> mVideoWidth = 0;
    std::atomic<int32_t> mVideoHeight = 0;
    bool mPaused = false;
    bool mEndErrorReported = false;
};

}  // namespace tesselplayer::module
