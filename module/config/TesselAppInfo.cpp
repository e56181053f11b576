/*
 * Holds the identity of the app for the whole process. Setters and getters go through one mutex
 * and hand values over as copies, so threads can use them at the same time. complete fills in what
 * the host has left open.
 */
#include "module/config/TesselAppInfo.h"

#include <mutex>

#include "core/base/TesselAnalyticsIds.h"

namespace tesselplayer::module {

namespace {

struct State {
    std::mutex mutex;  // guards the members below
    int64_t appId = 0;
    std::string deviceId;
    std::string channel;
};

State& state() {
    static auto& state = *new State;  // threads may ask while the process exits
    return state;
}

// The copy is made before the lock is released, so the caller holds no reference into the shared
// state.
template <class T>
T get(T State::*member) {
    std::lock_guard lock(state().mutex);
    return state().*member;
}

template <class T>
void set(T State::*member, const T& value) {
    std::lock_guard lock(state().mutex);
    state().*member = value;
}

}  // namespace

int64_t TesselAppInfo::getAppId() { return get(&State::appId); }
void TesselAppInfo::setAppId(int64_t appId) { set(&State::appId, appId); }
std::string TesselAppInfo::getDeviceIdText() { return get(&State::deviceId); }
void TesselAppInfo::setDeviceIdText(const std::string& deviceId) { set(&State::deviceId, deviceId); }
std::string TesselAppInfo::getAppChannel() { return get(&State::channel); }
void TesselAppInfo::setAppChannel(const std::string& channel) { set(&State::channel, channel); }

// Keeps what the host has set: an app ID of 0 and an empty device ID count as not set.
void TesselAppInfo::complete() {
    if (getAppId() == 0) setAppId(base::TesselAnalyticsIds::appId);
    if (!getDeviceIdText().empty()) return;
    // While this is 0 the text stays empty, and a later call can still fill it.
    if (const int64_t deviceId = base::TesselAnalyticsIds::deviceId)
        setDeviceIdText(std::to_string(deviceId));
}

}  // namespace tesselplayer::module
