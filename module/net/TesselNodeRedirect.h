// Asks a stream's server in advance where it would redirect the play, and keeps the answers, so that the open
// can go straight there.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "api/include/OrvaneNetworkClient.h"
#include "core/base/TesselTime.h"
#include "platform/mutex.h"

namespace tesselplayer::module {

// Any thread. An answer serves every address with that host and path, whatever its extension, port and query;
// the host argument counts where the address has an IP in its place.
class TesselNodeRedirect final : private orvane::OrvaneNetworkClient::Callback {
public:
    static constexpr int32_t kDefaultPort = 80;

    // Goes into the reports.
    enum Outcome : int32_t {
        kNoAnswer = 0,
        kUsable = 1,
        kExpired = 2,
        kNoRedirect = 3,
        kNoIp = 4,
        kNotFlv = 5,
        kNotHttp = 6,
        kBadIp = 8,
    };

    struct RedirectInfo {
        std::string url;
        std::string ip = {};
        int32_t port = kDefaultPort;
        int64_t ttlMs = 0;
        std::string newArgs = {};
        Outcome useRedirectedIp = kNoAnswer;

        std::string toString() const;
    };

    static TesselNodeRedirect& getInstance();  // never destroyed, so a client may answer at any time

    // True when the client got the request. It may answer inside this call or later.
    bool doPreRedirect(orvane::OrvaneNetworkClient* networkClient, const std::string& url,
                       const std::string& host);
    // The same on a thread of its own, for which it waits a moment: a late answer serves the next open.
    void askAhead(std::shared_ptr<orvane::OrvaneNetworkClient> client, const std::string& url,
                  const std::string& host);
    RedirectInfo getRedirectInfo(const std::string& url, const std::string& host, bool checkScheme,
                                 bool checkExtension, int64_t nowMs = base::TesselTime::nowMs()) const;
    bool removeRedirectInfo(const std::string& url, const std::string& host);  // false when there was none

private:
    struct CacheEntry {
        std::string key;
        RedirectInfo info;
        int64_t storedAtMs = 0;
        bool redirect = false;
    };

    TesselNodeRedirect() = default;

    void onNetworkClientSuccess(int32_t status, const char* headers, const char* body,
                                void* userData) override;
    void onNetworkClientError(int32_t status, const char* message, void* userData) override;
    void* rememberAskedHost(const std::string& host);  // as the request's user data
    void store(CacheEntry entry);

    mutable platform::Mutex mMutex;     // guards the members below
    std::list<CacheEntry> mCache;       // the oldest answer first
    std::set<std::string> mUnderWay;    // keys of questions on threads of their own
    std::set<std::string> mAskedHosts;  // none is ever removed: a client may answer late, twice or not at all
};

}  // namespace tesselplayer::module
