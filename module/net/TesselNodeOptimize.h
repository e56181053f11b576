// Asks a node-selection service at intervals which servers to use for the domains that it knows.
//
// A cycle has two requests: the first fetches the service's own addresses for each domain (HTTP DNS), the
// second tells it what the system's resolver says and fetches its choice among those.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "api/include/OrvaneNetworkClient.h"
#include "module/net/NetFamily.h"
#include "platform/export.h"

namespace tesselplayer::module {

// Any thread. The requests are made on a thread of its own, and nobody else waits for them.
class ORVANE_EXPORT TesselNodeOptimize {
public:
    struct NodeInfo {
        enum ParseType : int32_t { kLocalDns, kHttpDns, kOptimized };
        enum Result : int32_t { kNotAsked, kFound, kEmptyDomain, kBadFamily, kNoNetwork, kNotFound };

        std::string ip;
        ParseType domainParseType = kLocalDns;
        NetFamily family = NetFamily::IPV4;
        Result result = kNotAsked;

        std::string toString() const;
    };

    static TesselNodeOptimize& getInstance();  // never destroyed, so a client may answer at any time

    // The library knows no service of its own: while the host is empty, a cycle sends nothing.
    virtual void setService(const std::string& host, const std::string& appId) = 0;
    virtual void setInterval(int32_t intervalMs) = 0;
    virtual void setOnlyHotDomains(bool onlyHotDomains) = 0;

    // Takes the client over, unless the service runs already: the answer says which. The client is deleted
    // by stop(), or when a request that is running then has ended. Cycles end after the fifth failed request.
    virtual bool start(orvane::OrvaneNetworkClient* networkClient) = 0;
    virtual void stop() = 0;

    // The service's choice, else its own address, else what the library has cached from the system.
    // Passes over the addresses to avoid.
    virtual NodeInfo getOptimizeIp(const std::string& domain, NetFamily family,
                                   const std::vector<std::string>& avoided = {}) = 0;

protected:
    ~TesselNodeOptimize() = default;
};

}  // namespace tesselplayer::module
