// A player's control of the live transport proxy (FerrioWrapper.h). Without a proxy, as in this library, it
// stays off: no session is prepared, and the player opens the address that the preparation chose.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/base/TesselHandler.h"
#include "core/base/TesselUtils.h"
#include "module/net/FerrioWrapper.h"
#include "module/net/TesselFerrioLogInfo.h"

namespace tesselplayer::module {

class TesselConfig;
class TesselOptionSource;
class TesselURLInfo;

// Belongs to the player's thread; the static and the const operations and the log info are for any thread.
class TesselFerrio final : private base::TesselHandler::Callback {
public:
    static constexpr int32_t kUnavailable = -999;

    // The configuration owns its control.
    TesselFerrio(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config,
                 FerrioWrapper& proxy = FerrioWrapper::getInstance());
    ~TesselFerrio() override;

    // For the whole process. open has the engine learn the proxy's protocol through the given function; it
    // answers 0, -1 when the engine refuses, or kUnavailable.
    static int32_t open(bool (*registerProtocol)(int64_t handle),
                        FerrioWrapper& proxy = FerrioWrapper::getInstance());
    static void close(FerrioWrapper& proxy = FerrioWrapper::getInstance());
    static bool isOpened();
    // The address under which the proxy serves the stream on this machine.
    static std::string getLocalPlayUrl(const std::string& url);

    int32_t getInstanceId() const { return mInstanceId; }
    void setPlayerId(int32_t playerId) { mPlayerId = playerId; }
    void setSVCEnabled(bool enabled) { mSVCEnabled = enabled; }
    void setPreviewStatus(bool /*isPreview*/) {}
    void setPrePlayInfo(const std::string& text);
    void updatePlayerInfo(const std::string& text) const;

    // Decides, after every preparation, whether the proxy serves the next open. False when it can't be asked.
    bool process();
    bool isEnabled() const { return mEnabled; }
    bool isP2PEnabled() const { return mP2PEnabled; }

    bool prepare(bool callByUser, const std::string& sessionId, const TesselURLInfo& urlInfo,
                 int64_t networkId, bool transportFlag, int32_t preIOWindowSize);
    bool start(const std::shared_ptr<const TesselOptionSource>& player);
    void stop();
    bool isPrepared() const { return mState == State::kPrepared; }
    bool isStarted() const { return mState == State::kStarted; }
    std::string getSessionId() const { return mSessionId.get(); }

    void onFirstFrame();
    void onBufferingStart(int64_t value);
    void onBufferingEnd(int64_t value);
    void onRtsError(int64_t code);
    void onPushRetryStall();

    // For the reports.
    TesselFerrioLogInfo& getLogInfo() { return mLogInfo; }
    int64_t getStatistic(const std::string& sessionId, int32_t command) const;
    std::string getStatisticText(const std::string& sessionId, int32_t command) const;

private:
    enum class State { kIdle, kPrepared, kStarted };

    // Tells the proxy how full the buffer is.
    void handleMessage(const base::TesselMessage& message) override;
    void collectSessionResults(const std::string& sessionId);

    const int32_t mInstanceId;
    TesselConfig* const mConfig;
    FerrioWrapper& mProxy;
    const std::shared_ptr<base::TesselHandler> mHandler;  // on the player's thread
    TesselFerrioLogInfo mLogInfo;

    int32_t mPlayerId = 0;
    bool mSVCEnabled = false;
    std::weak_ptr<const TesselOptionSource> mPlayer;

    std::atomic<bool> mEnabled = false;
    std::atomic<bool> mP2PEnabled = false;
    std::atomic<State> mState = State::kIdle;
    base::TesselGuardedString mSessionId;
};

}  // namespace tesselplayer::module
