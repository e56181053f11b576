#include "platform/tallyx.h"

#include <chrono>
#include <cstdio>
#include <limits>
#include <memory>
#include <random>

#include "platform/private_file.h"
#include "platform/process_service.h"
#include "platform/record_queue.h"

namespace tallyx {

namespace {

using platform::RecordQueue;
using platform::RollingFile;

std::string jsonText(const std::string& text) {
    std::string json = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\' || static_cast<unsigned char>(c) < ' ') {
            char escape[sizeof "\\u0000"];
            std::snprintf(escape, sizeof escape, "\\u%04x", static_cast<unsigned char>(c));
            json += escape;
        } else {
            json += c;
        }
    }
    return json + '"';
}

std::string withoutBlanks(const std::string& json) {
    std::string compact;
    compact.reserve(json.size());
    bool isInText = false;
    bool isEscaped = false;
    for (const char c : json) {
        if (isInText || static_cast<unsigned char>(c) > ' ') compact += c;
        if (c == '"' && !isEscaped) isInText = !isInText;
        isEscaped = c == '\\' && !isEscaped;
    }
    return compact;
}

// Derives from nothing of the machine. Where it can't be kept, it holds for this process.
int64_t findDeviceId(const std::string& path) {
    int64_t id = std::atoll(platform::readSmallFile(path).c_str());
    if (id > 0) return id;
    std::random_device random;
    id = std::uniform_int_distribution<int64_t>(1, std::numeric_limits<int64_t>::max())(random);
    platform::writeSmallFile(path, std::to_string(id) + "\n");
    return id;
}

class EventFile {
public:
    EventFile(const Settings& settings, int64_t deviceId)
        : mFile(std::make_shared<RollingFile>(settings.dbDir + "/events.jsonl",
                                              settings.dbDir + "/events.1.jsonl")),
          mQueue(
              "Tallyx",
              [file = mFile](RecordQueue::Records& events, const auto&) { return file->appendAll(events); },
              settings.log) {
        mFile->open();  // the process may change its user or its root before the first event
        mHeader = "{\"device_id\":" + jsonText(std::to_string(deviceId));
        for (const auto& [key, value] : settings.header)
            mHeader.append(",").append(jsonText(key)).append(":").append(jsonText(value));
        mHeader += "}";
    }

    void add(const std::string& name, const std::string& parameters) {
        using namespace std::chrono;
        const auto time = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
        mQueue.push(withoutBlanks("{\"time\":" + std::to_string(time) + ",\"event\":" + jsonText(name) +
                                  ",\"header\":" + mHeader + ",\"params\":" + parameters + "}") +
                    "\n");
    }
    void flush() { mQueue.flush(); }

private:
    const std::shared_ptr<RollingFile> mFile;
    std::string mHeader;
    RecordQueue mQueue;
};

using Library = platform::ProcessService<EventFile>;

}  // namespace

void Tallyx_launch(const Settings& settings) {
    const int64_t deviceId =
        settings.deviceId != 0 ? settings.deviceId : findDeviceId(settings.dbDir + "/device_id");
    Library::start(std::make_shared<EventFile>(settings, deviceId));
    if (settings.deviceId == 0 && settings.didObserver) settings.didObserver(deviceId);
}

void Tallyx_onEvent(const std::string& name, const std::string& jsonParameters) {
    if (const auto file = Library::get()) file->add(name, jsonParameters);
}

void Tallyx_flush() {
    if (const auto file = Library::get()) file->flush();
}

void Tallyx_terminate() { Library::stop(); }

}  // namespace tallyx
