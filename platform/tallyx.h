// The analytics library. On this system it keeps the events in a file and uses no network: "events.jsonl" in
// its directory gets a line {"time", "event", "header", "params"} for each, and becomes "events.1.jsonl" at
// 16 MB.
#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace tallyx {

struct Settings {
    std::string dbDir;
    std::map<std::string, std::string> header;  // of every line, with the device id added
    // With 0 the library takes the random number that it keeps in "device_id", and tells the observer.
    int64_t deviceId = 0;
    void (*didObserver)(int64_t deviceId) = nullptr;
    void (*log)(const std::string& line) = nullptr;  // on the library's thread
};

// Any thread. Nothing waits for the disk but the launch, and for up to two seconds flush and terminate.
void Tallyx_launch(const Settings& settings);
void Tallyx_onEvent(const std::string& name, const std::string& jsonParameters);  // dropped unless launched
void Tallyx_flush();
void Tallyx_terminate();  // also runs when the process exits

}  // namespace tallyx
