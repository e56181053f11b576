#include "report/Tallyx.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::depend {

namespace {

using base::TesselTime;
using Clock = std::chrono::steady_clock;

constexpr auto kTimeToFindDeviceId = std::chrono::seconds(1);
constexpr int64_t kDefaultDeviceId = 1234567890;

struct Process {
    std::mutex mutex;  // guards the members below
    std::condition_variable deviceIdChanged;
    std::optional<Clock::time_point> startTime;
    int64_t appId = 0;
    int64_t deviceId = 0;
};

Process& process() {
    static auto& process = *new Process;  // threads may ask while the process exits
    return process;
}

}  // namespace

bool Tallyx::init() const {
    const bool lacksDeviceId = !auto_device_id && device_id == 0;
    {
        std::lock_guard lock(process().mutex);
        if (process().startTime) return true;
        if (!appid.empty()) {
            process().appId = base::TesselUtils::toInt64(appid, 0);
            if (!auto_device_id) process().deviceId = lacksDeviceId ? kDefaultDeviceId : device_id;
            process().startTime = Clock::now();
        }
    }
    if (appid.empty()) {
        TESSEL_LOGW(nullptr, "Tallyx init failed, config is empty");
        return false;
    }
    if (lacksDeviceId) TESSEL_LOGE(nullptr, "input did illegal, use default deviceID 1234567890");
    return true;
}

void Tallyx::onDeviceIDUpdate(int64_t deviceId) {
    TESSEL_LOGD(nullptr, "Tallyx onDeviceIDUpdate, did: %lld", static_cast<long long>(deviceId));
    {
        std::lock_guard lock(process().mutex);
        process().deviceId = deviceId;
    }
    process().deviceIdChanged.notify_all();
}

int64_t Tallyx::getAppId() {
    std::lock_guard lock(process().mutex);
    return process().appId;
}

int64_t Tallyx::getDeviceId() {
    const int64_t askedMs = TesselTime::nowMs();
    int64_t deviceId = 0;
    {
        std::unique_lock lock(process().mutex);
        if (!process().startTime) return 0;
        process().deviceIdChanged.wait_until(lock, *process().startTime + kTimeToFindDeviceId,
                                             [] { return process().deviceId != 0; });
        deviceId = process().deviceId;
    }
    TESSEL_LOGI(nullptr, "getDeviceId cost %lld ms, did = %lld",
                static_cast<long long>(TesselTime::nowMs() - askedMs), static_cast<long long>(deviceId));
    return deviceId;
}

}  // namespace tesselplayer::depend
