// What an adaptive-bitrate algorithm may ask of its player and tell it. Any thread may call; no call waits.
#pragma once

#include <string>
#include <string_view>

#include "engine/player/QxNativeTrait.h"
#include "runtime/engine/AVOsWrapper.h"

namespace com::zq::qxm::player {

struct AbrSwitchReport {
    int32_t identifier = 0;
    int32_t switchCount = 0;
    std::string sourceResolution;
    int32_t sourceBitrate = 0;
    std::string targetResolution;
    int32_t targetBitrate = 0;
    int32_t result = 0;
    int64_t switchCostMs = 0;
    int64_t closeIoCostMs = 0;
    int64_t findStreamInfoCostMs = 0;
    int64_t videoPtsGapMs = 0;
    int32_t videoStreamAvailable = -1;  // negative: not reported
    std::string requestParameters;
};

class AVAbrHooks {
public:
    virtual void reportAbrSwitch(const AbrSwitchReport& report) = 0;
    virtual void reportAbrRecord(std::string_view text) = 0;
    virtual std::string queryAbrText(const void* input) = 0;

    virtual plinthkit::RefPtr<nimbrel::qxplayer::TraitObject> getTrait(int32_t type) = 0;
    virtual plinthkit::RefPtr<AVOsWrapper> osWrapper() = 0;
    virtual int64_t downloadSpeed() = 0;  // bytes per second

    // Null, the default or -1 while the pipeline is taken down.
    virtual void* getPtrValueLocked(uint32_t key) = 0;
    virtual int64_t getInt64ValueLocked(uint32_t key, int64_t defaultValue) = 0;
    virtual int getFloatValueLocked(uint32_t key, void* out, size_t size) = 0;

protected:
    ~AVAbrHooks() = default;
};

}  // namespace com::zq::qxm::player
