#include "report/Tallyx.h"

#include <atomic>
#include <mutex>

#include "core/base/TesselAnalyticsIds.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "platform/mutex.h"
#include "platform/tallyx.h"

namespace tesselplayer::depend {

namespace {

using Ids = base::TesselAnalyticsIds;

constexpr int64_t kDefaultDeviceId = 1234567890;

struct Process {
    platform::Mutex launchMutex;  // guards isLaunched, and is held while that changes
    bool isLaunched = false;
    std::atomic<bool> logsEvents = false;
};

Process& process() {
    static auto& process = *new Process;  // threads may ask while the process exits
    return process;
}

void logTrouble(const std::string& line) { TESSEL_LOGW(nullptr, "Tallyx: %s", line.c_str()); }

}  // namespace

bool Tallyx::init() const {
    TESSEL_LOGI(nullptr, "Tallyx init, config: %s", buildConfig().c_str());
    std::lock_guard launchLock(process().launchMutex);
    if (process().isLaunched) return true;
    if (uid.empty() || appid.empty() || channel.empty() || db_dir.empty()) {
        TESSEL_LOGW(nullptr, "Tallyx init failed, config is empty");
        return false;
    }

    tallyx::Settings settings{db_dir, custom_header, 0, &Tallyx::onDeviceIDUpdate, &logTrouble};
    settings.header.insert(
        {{"app_id", appid}, {"channel", channel}, {"user_unique_id", uid}, {"pc_uuid", uid}});
    if (!app_version.empty()) settings.header.emplace("app_version", app_version);
    if (!auto_device_id) {
        if (device_id == 0) TESSEL_LOGE(nullptr, "input did illegal, use default deviceID 1234567890");
        Ids::deviceId = settings.deviceId = device_id != 0 ? device_id : kDefaultDeviceId;
    }
    if (const int64_t number = base::TesselUtils::toInt64(appid, 0)) Ids::appId = number;
    process().logsEvents = log_enabled;
    tallyx::Tallyx_launch(settings);
    process().isLaunched = true;
    return true;
}

std::string Tallyx::buildConfig() const {
    std::string text = "host: " + host + ", appid: " + appid + ", channel: " + channel +
                       ", db_dir: " + db_dir + ", custom_header: ";
    for (const auto& [key, value] : custom_header) text += key + ": " + value + ", ";
    return text;
}

void Tallyx::uninit() {
    std::lock_guard lock(process().launchMutex);
    process().isLaunched = false;
    tallyx::Tallyx_terminate();
}

void Tallyx::onEvent(const std::string& name, const std::string& parameters) {
    if (process().logsEvents)
        TESSEL_LOGD(nullptr, "Tallyx onEvent %s, %zu bytes", name.c_str(), parameters.size());
    tallyx::Tallyx_onEvent(name, parameters);
}

void Tallyx::onDeviceIDUpdate(int64_t deviceId) {
    TESSEL_LOGD(nullptr, "Tallyx onDeviceIDUpdate, did: %ld", deviceId);
    Ids::deviceId = deviceId;
}

int64_t Tallyx::getAppId() { return Ids::appId; }

int64_t Tallyx::getDeviceId() { return Ids::deviceId; }

}  // namespace tesselplayer::depend

int64_t getDeviceId() { return tesselplayer::depend::Tallyx::getDeviceId(); }

void Tallyx_Flush() { tallyx::Tallyx_flush(); }
