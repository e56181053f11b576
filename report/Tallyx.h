// The process's front over the analytics library: which application this is, on which device, and the events
// that it keeps.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "api/include/OrvaneAnalytics.h"

namespace tesselplayer::depend {

// A record holds what the library is started with. Any thread may call anything.
class Tallyx {
public:
    std::string host;  // only shown in the log
    std::string app_version;
    std::string appid;  // a decimal number
    std::string uid;
    std::string channel;
    bool auto_device_id = true;  // the library finds out the device id and reports it
    int64_t device_id = 0;       // otherwise this is the id
    bool log_enabled = false;
    std::string db_dir;
    std::map<std::string, std::string> custom_header;

    // Starts the library unless it runs; false when application id, user, channel or directory is missing.
    bool init() const;
    std::string buildConfig() const;  // for the log
    static void uninit();             // returns when all events are written; a later init starts anew

    // The parameters are a JSON object. Dropped while the library doesn't run. Doesn't wait for the disk.
    static void onEvent(const std::string& name, const std::string& parameters);
    static void onDeviceIDUpdate(int64_t deviceId);  // called by the library when it knows the id

    static int64_t getAppId();     // 0 before the start and for an id that is no number
    static int64_t getDeviceId();  // 0 before the start; the library reports it while it is launched
};

}  // namespace tesselplayer::depend
