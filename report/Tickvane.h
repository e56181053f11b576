// The process's front over the event transport, which posts events to the server that the host named.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::depend {

struct TickvaneConfig {
    int32_t channel = 2;
    int32_t client = 0;
    std::string host;  // there is no default: without one the transport doesn't start
    std::string backupIps;
    std::string clientIpUrl;
    std::string appID;
    std::string appVersion;
    std::string userID;
    std::string deviceID;
    std::string os_name;
    std::string os_version;
    std::string device_model;
    std::string device_brand;
    std::string instanceID;
    std::string rootPath;

    std::string toString() const;
};

// Any thread; none waits for the network. Before a successful init the other calls do nothing.
struct Tickvane {
    static bool init(const TickvaneConfig& config);  // the first complete one holds for the process
    static bool isInited();

    static void reportEvent(const std::string& json);
    static void updateUserId(const std::string& userId);
    static void updateNetworkAccess(const std::string& access);
};

}  // namespace tesselplayer::depend
