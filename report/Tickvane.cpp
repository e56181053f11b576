#include "report/Tickvane.h"

#include <atomic>
#include <mutex>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselURL.h"
#include "platform/beaconry.h"
#include "platform/mutex.h"
#include "report/EventDefine.h"

namespace tesselplayer::depend {

namespace {

platform::Mutex initMutex;
// Never destroyed: threads may report while the process exits.
std::atomic<rtcora::EventDefine*> sharedEventDefine;

void writeLocalLogMessage(const std::string& message) {
    TESSEL_LOGW(nullptr, "[Tickvane]level:%s, message:%s", "warning", message.c_str());
}

}  // namespace

std::string TickvaneConfig::toString() const {
    return "instanceID: " + instanceID + ",rootPath: " + rootPath + ",client: " + std::to_string(client) +
           ",channel: " + std::to_string(channel) + ",host: " + base::TesselURL::withoutCredentials(host) +
           ",backupIps: " + backupIps + ",clientIpUrl: " + clientIpUrl + ",appID: " + appID +
           ",appVersion: " + appVersion + ",userID: " + userID + ",deviceID: " + deviceID +
           ",os_name: " + os_name + ",os_version: " + os_version + ",device_model: " + device_model +
           ",device_brand: " + device_brand;
}

bool Tickvane::init(const TickvaneConfig& config) {
    std::lock_guard lock(initMutex);
    if (isInited()) return true;
    for (const std::string* required :
         {&config.appVersion, &config.appID, &config.deviceID, &config.os_name, &config.os_version,
          &config.device_model, &config.host, &config.instanceID}) {
        if (!required->empty()) continue;
        TESSEL_LOGW(nullptr, "config wrong, init failed!");
        return false;
    }

    rtcora::Header header;
    header.client = config.client;
    header.appId = config.appID;
    header.appVersion = config.appVersion;
    header.userId = config.userID;
    header.deviceId = config.deviceID;
    header.osName = config.os_name;
    header.osVersion = config.os_version;
    header.deviceModel = config.device_model;
    header.deviceBrand = config.device_brand;
    header.instanceId = config.instanceID;

    beaconry::BeaconryInit(config.host, &writeLocalLogMessage, &rtcora::onNtpTime);
    auto* define = new rtcora::EventDefine(std::move(header));
    define->start();
    sharedEventDefine = define;
    return true;
}

bool Tickvane::isInited() { return sharedEventDefine != nullptr; }

void Tickvane::reportEvent(const std::string& json) {
    if (auto* define = sharedEventDefine.load()) define->sendEvent(json);
}

void Tickvane::updateUserId(const std::string& userId) {
    if (auto* define = sharedEventDefine.load()) define->setUserId(userId);
}

void Tickvane::updateNetworkAccess(const std::string& access) {
    if (auto* define = sharedEventDefine.load()) define->setNetworkAccess(access);
}

}  // namespace tesselplayer::depend
