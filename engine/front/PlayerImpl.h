// What stands behind the facade: it owns the engine's player until the release.
#pragma once

#include <atomic>
#include <mutex>

#include "engine/front/ConfigImpl.h"
#include "engine/front/CppClient.h"
#include "engine/front/QueryImpl.h"
#include "platform/mutex.h"

namespace nimbrel::qxplayer {

// Any thread may call. A call pins the engine's player and holds no lock meanwhile, so a release on another
// thread can't end the player under it.
class PlayerImpl final : public com::zq::plinthkit::BaseRef {
public:
    PlayerImpl(RefPtr<OnceConfigImpl> config, RefPtr<CppClientWeak> client, QxUserData* userData);
    ~PlayerImpl() override;

    EnginePlayer player() const { return mPlayer.get(); }              // null after the release
    RefPtr<CppClientWeak> getClient() const { return mClient.get(); }  // likewise
    QueryImpl& query() const { return *mQuery; }
    QxUserData* userData() const { return mUserData; }
    int32_t playerId() const { return mPlayerId; }

    void setDataSource(const String& url);
    void prepare();
    void play();
    void setLoop(bool loop);
    void setTraitObject(int32_t type, QxTraitObject& trait);
    void release(bool tellsListener);

    void markOpened() { mOpened = true; }
    // Sees a notification before the listener does. It may send others ahead of it, and change its code.
    void handleNotify(int32_t what, int32_t& code);
    void onMetricsUpdate(int kind, int value, const char* text);

private:
    void applyConfig(com::zq::qxm::player::QxPlayer& player);
    void prepareEngine(com::zq::qxm::player::QxPlayer& player);
    void announceRendering(int32_t code);

    QxUserData* const mUserData;
    const RefPtr<OnceConfigImpl> mConfig;
    LockedRef<RefPtr<CppClientWeak>> mClient;
    LockedRef<EnginePlayer> mPlayer;
    RefPtr<QueryImpl> mQuery;
    int32_t mPlayerId = 0;

    platform::Mutex mPrepareMutex;  // held until the prepare has been posted

    std::atomic<bool> mOpened{false};
    std::atomic<bool> mPreStart{true};  // until the host asks to play
    std::atomic<bool> mFirstFrameNotified{false};
    std::atomic<bool> mStopSeen{false};
};

}  // namespace nimbrel::qxplayer
