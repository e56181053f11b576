// The process's front over the analytics library: which application this is, and on which device.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::depend {

// A record holds what the library is started with.
class Tallyx {
public:
    std::string appid;           // a decimal number
    bool auto_device_id = true;  // the library finds out the device id and reports it
    int64_t device_id = 0;       // otherwise this is the id

    // Starts the library once for the process; false when the application id is missing. Any thread, as all
    // below.
    bool init() const;

    static void onDeviceIDUpdate(int64_t deviceId);  // called by the library when it knows the id

    static int64_t getAppId();  // 0 before the start and for an id that is no number
    // 0 before the start. The library gets a second after the start to find out the id, and callers wait for
    // it that long. Those who get 0 then have to ask again later.
    static int64_t getDeviceId();
};

}  // namespace tesselplayer::depend
