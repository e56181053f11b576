// The audio outlet's voice: which one it is, where it comes from and goes to, and the volume that it is to
// have.
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "engine/audio/voice/AVDummyVoice.h"
#include "engine/player/AVNode.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// Only the outlet's thread opens and closes. Any thread may use the voice and change mute and volume, which
// hold for the voices to come too. No lock is held while a device opens or closes.
class VoiceHolder {
public:
    explicit VoiceHolder(AVNode& outlet);

    Strong<AVVoice> voice() const;  // null while there is none

    // One attempt to open and start the voice that the options and traits ask for, in the outlet's format. It
    // replaces the present one, which a failure leaves in place.
    bool open();
    // Likewise, while the present voice plays what it has, until `endMs`. The new one starts in time to go on
    // without a gap: `waitUntil` waits for that moment.
    bool openForTheNext(int64_t endMs, const std::function<void(int64_t)>& waitUntil);
    void closeFinished(int64_t nowMs);  // the voice that has played to its end
    // A silent voice that keeps the time while the wanted one can't be had; the next frame is due then.
    void openStandIn(int64_t dueNs);
    // Forced, the voice is closed even when the pool would take it.
    void close(bool force = false);

    bool isOtherVoiceWanted() const;  // than at the last attempt
    bool isStandIn() const { return static_cast<bool>(mStandIn); }
    bool isPooled() const;  // whether close() would leave the voice open, in the pool

    bool usesPool() const { return mUsesPool; }
    bool isFirstVoiceReused() const { return mFirstVoiceReused; }
    int32_t openedKind() const { return mOpenedKind; }  // -1 before the first voice

    void setIsMute(int32_t mute);
    void setVolume(float left, float right);
    void applyGlobalMute();  // the process-wide switch tells nobody when it changes

private:
    struct Wanted {
        int32_t kind = -1;
        plinthkit::RefPtr<AudioVoiceInterface> host;  // goes before the kind
        bool operator==(const Wanted&) const = default;
    };

    Wanted wanted() const;
    Strong<AVVoice> procureVoice();
    bool start(Strong<AVVoice>& voice);
    Strong<AVVoice> install(Strong<AVVoice> voice);  // answers the one before
    void giveUp(Strong<AVVoice> voice, bool force);
    bool fitsPool(const AVVoice& voice) const;
    void applyMute_l();

    AVNode& mOutlet;
    const int32_t mPoolFlags;
    const bool mUsesPool, mEnableGlobalMute;

    Wanted mAskedFor;
    Strong<AVDummyVoice> mStandIn;
    Strong<AVVoice> mFinishing;
    int64_t mFinishedAtMs = 0;
    std::atomic<bool> mFirstVoiceReused{false};
    std::atomic<int32_t> mOpenedKind{-1};

    mutable platform::Mutex mMutex;  // guards the members below
    Strong<AVVoice> mVoice;
    bool mIsGloballyMute = false;
    // Until they are set the panel's hold: the player can't reach an outlet that is still being made.
    std::optional<bool> mIsMute;
    std::optional<std::pair<float, float>> mVolume;
};

}  // namespace com::zq::qxm::player
