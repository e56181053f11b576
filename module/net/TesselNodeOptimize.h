// Asks a node-selection service at intervals which servers to use for the domains that it knows.
//
// A cycle has two requests: the first fetches the service's own addresses for each domain (HTTP DNS), the
// second tells it what the system's resolver says and fetches its choice among those.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "api/include/OrvaneNetworkClient.h"
#include "core/base/TesselHandler.h"
#include "core/base/TesselNetwork.h"
#include "module/net/TesselLocalDNSHelp.h"

namespace tesselplayer::module {

// Any thread. The requests are made on a thread of its own, and nobody else waits for them.
class TesselNodeOptimize final : private base::TesselHandler::Callback,
                                 private TesselNetwork::Callback,
                                 private orvane::OrvaneNetworkClient::Callback {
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
    void setService(const std::string& host, const std::string& appId);
    void setInterval(int32_t intervalMs);
    void setOnlyHotDomains(bool onlyHotDomains);

    // Takes the client over, unless the service runs already: the answer says which. The client is deleted
    // by stop(), or when a request that is running then has ended. Cycles end after the fifth failed request.
    bool start(orvane::OrvaneNetworkClient* networkClient);
    void stop();

    // The service's choice, else its own address, else what TesselLocalDNSHelp has at hand.
    NodeInfo getOptimizeIp(const std::string& domain, NetFamily family);

private:
    using Nodes = std::map<std::string, std::vector<NodeInfo>>;  // by domain

    // Travels with a request as its user data.
    struct Request {
        bool isHttpDns;
        uint64_t run;
    };

    TesselNodeOptimize() = default;

    void handleMessage(const base::TesselMessage& message) override;  // one cycle
    void onNetworkAvailable(TesselNetwork*) override;
    void onNetLost(TesselNetwork*) override;
    void onNetUnavailable(TesselNetwork* network) override { onNetLost(network); }
    void onNetworkClientSuccess(int32_t status, const char* headers, const char* body,
                                void* userData) override;
    void onNetworkClientError(int32_t status, const char* message, void* userData) override;

    void scheduleCycle_l(int64_t delayMs);
    void requestHttpDns(uint64_t run, bool onlyHotDomains);
    void send(const Request& request, const std::string& body);
    void parseHttpDnsResponse(uint64_t run, const std::string& response);
    void parseOptimizeResponse(uint64_t run, const std::string& response);
    bool isCurrent_l(uint64_t run) const { return mNetworkClient && run == mRun; }

    const TesselNetwork::CallbackList::Binder mNetworkBinder =
        std::make_shared<base::TesselCallbackBinder<TesselNetwork::Callback>>(
            static_cast<TesselNetwork::Callback*>(this));

    std::mutex mMutex;  // guards the members below; never held across a request or a name resolution
    std::shared_ptr<base::TesselLooper> mLooper;  // this and the handler exist from the first start on
    std::shared_ptr<base::TesselHandler> mHandler;
    std::shared_ptr<orvane::OrvaneNetworkClient> mNetworkClient;  // null while stopped
    uint64_t mRun = 0;                                            // counts the starts
    std::string mServiceHost;
    std::string mAppId;
    int32_t mIntervalMs = 300000;
    bool mOnlyHotDomains = false;
    int32_t mErrorCount = 0;
    Nodes mHttpDnsCache;
    std::map<int32_t, Nodes> mOptimizeCache;  // by network type
};

}  // namespace tesselplayer::module
