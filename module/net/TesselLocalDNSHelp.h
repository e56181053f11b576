// The process's cache of the system's name resolution, filled on threads of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/base/TesselHandler.h"
#include "core/base/TesselInetAddress.h"
#include "module/net/NetFamily.h"
#include "platform/mutex.h"

namespace tesselplayer::module {

// Any thread. An answer is good for ten minutes; asking for an older one has it renewed.
class TesselLocalDNSHelp final : private base::TesselHandler::Callback {
public:
    static constexpr int64_t kWaitForever = -1;

    static TesselLocalDNSHelp& getInstance();  // never destroyed

    // What a cache works with; the process's own uses the system's resolver and the steady clock.
    struct System {
        std::function<std::vector<base::TesselInetAddress>(const std::string& host)> resolve;
        std::function<int64_t()> nowMs;
        int64_t updateEveryMs;  // of real time, between automatic renewals
    };
    explicit TesselLocalDNSHelp(System system);
    ~TesselLocalDNSHelp() override;

    // Waits up to timeoutMs for a resolution that is under way, and starts none for an unknown host. After a
    // failed renewal the answer is the old addresses, at once, while the next one is under way. The wait ends
    // soon after it is no longer wanted.
    std::vector<std::string> gets(
        const std::string& host, NetFamily family, int64_t timeoutMs,
        const std::function<bool()>& isWanted = [] { return true; });
    std::string get(const std::string& host, NetFamily family, int64_t timeoutMs);  // the first, or empty

    // An IPv4 address; resolves on the calling thread when there is none. With autoUpdate the host is renewed
    // in the background until nobody has asked for it for half an hour.
    std::string getIp(const std::string& host, bool autoUpdate);
    void preResolve(const std::string& host, bool autoUpdate);  // in the background, unless it is known

    bool contains(const std::string& host) const;
    bool isResolving(const std::string& host) const;  // tells "not yet" from "failed" after an empty answer
    void remove(const std::string& host);

private:
    struct Entry {
        std::vector<base::TesselInetAddress> addresses;
        int64_t updatedMs = 0;
        int64_t lastUsedMs = 0;
        bool renewalHasFailed = false;
    };

    void handleMessage(const base::TesselMessage& message) override;  // an automatic renewal is due
    void resolveNow(const std::string& host, bool autoUpdate);
    void resolveLater_l(const std::string& host, bool autoUpdate);
    void scheduleUpdate(const std::string& host);
    std::vector<std::string> read_l(const std::string& host, NetFamily family);

    const System mSystem;
    const std::shared_ptr<base::TesselLooper> mLooper;
    const std::shared_ptr<base::TesselHandler> mHandler;

    mutable platform::Mutex mMutex;  // guards the maps
    platform::Condition mResolved;
    std::unordered_map<std::string, Entry> mCache;
    std::unordered_map<std::string, int32_t> mUnderWay;  // resolutions that are queued or running, by host
};

}  // namespace tesselplayer::module
