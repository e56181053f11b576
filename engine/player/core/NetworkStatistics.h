// Takes what input code reports about the network and keeps it under the player's keys.
#pragma once

#include <map>
#include <mutex>
#include <optional>

#include "engine/player/AVAbrHooks.h"
#include "engine/player/AVLibraryCallbacks.h"
#include "engine/player/StallCounter.h"
#include "engine/player/core/PlayerLoop.h"
#include "platform/mutex.h"
#include "runtime/engine/AVRateMeter.h"

namespace com::zq::qxm::player {

class QxPlayer;

// What a host may set with setPtrValue under key::kDownloadCallback, kAbrRecordCallback and
// kAbrQueryCallback.
using DownloadCallback = void (*)(int64_t, int64_t, int64_t bytes, int64_t);
using AbrRecordCallback = void (*)(const plinthkit::RefPtr<AVOsWrapper>*, int64_t elapsedMs,
                                   const char* text);
using AbrQueryCallback = std::string (*)(const plinthkit::RefPtr<AVOsWrapper>*, const void* input);

// A member of its player. Any thread may call.
class NetworkStatistics final : public AVLibraryCallbacks, public AVAbrHooks {
public:
    NetworkStatistics(QxPlayer& player, AVInteractionPanel& panel, PlayerLoop& loop);

    void beginPlay();  // before the input opens
    void reset();

    // The times that are kept for each track. False, or nothing, for other keys.
    bool setTrackTime(uint32_t key, int64_t timeMs);
    std::optional<int64_t> trackTime(uint32_t key) const;

    int64_t downloadedBytes() const { return mDownloadedBytes; }
    int64_t lastDownloadTime() const { return mDownloadStall.currentMark(); }
    float speedStatistic(uint32_t key) const;  // key::kNetworkSpeed and the three after it

    void networkInfoCallBack(int32_t type, int64_t value, const char* info) override;
    void infoTextCallback(const char* address, int32_t index) override;
    void socketLogCallback(SocketEvent event, int32_t index) override;
    void dataCallback(int32_t kind, int64_t bytes) override;
    void seiNotifyCallback(AVBuffer* pack, int32_t seiType) override;

    void reportAbrSwitch(const AbrSwitchReport& report) override;
    void reportAbrRecord(std::string_view text) override;
    std::string queryAbrText(const void* input) override;
    plinthkit::RefPtr<TraitObject> getTrait(int32_t type) override { return mPanel.traits().getTrait(type); }
    plinthkit::RefPtr<AVOsWrapper> osWrapper() override { return mPanel.osWrapper(); }
    int64_t downloadSpeed() override;
    void* getPtrValueLocked(uint32_t key) override;
    int64_t getInt64ValueLocked(uint32_t key, int64_t defaultValue) override;
    int getFloatValueLocked(uint32_t key, void* out, size_t size) override;

private:
    void storeReport(int32_t type, int64_t value, const char* info);
    void storeTrackReport(int32_t type, int64_t value, const char* info);
    void storeMoment(uint32_t trackKey, uint32_t allTracksKey, int32_t track, int64_t timeMs);
    void storeResolvedTime(int32_t track, int64_t timeMs);
    void updateAndNotifyDownloadStall();

    QxPlayer& mPlayer;
    AVInteractionPanel& mPanel;
    PlayerLoop& mLoop;
    std::atomic<int64_t> mDownloadedBytes{0};
    std::atomic<int32_t> mAbrRecordCount{0};

    mutable platform::Mutex mMutex;  // guards the members below
    utils::AVByteRateMeter mByteRate;
    StallCounter mDownloadStall;
    std::map<uint32_t, int64_t> mTrackTimes;  // by stream key
};

}  // namespace com::zq::qxm::player
