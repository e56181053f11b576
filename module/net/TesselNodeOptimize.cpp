#include "module/net/TesselNodeOptimize.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <random>
#include <vector>

#include "core/base/TesselAnalyticsIds.h"
#include "core/base/TesselCppLooper.h"
#include "core/base/TesselDeviceInfo.h"
#include "core/base/TesselHandler.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselNetwork.h"
#include "core/base/TesselRandomEngine.h"
#include "core/base/TesselScopeTimer.h"
#include "core/base/TesselURL.h"
#include "core/base/TesselUtils.h"
#include "core/json/TesselJSON.h"
#include "module/net/TesselLocalDNSHelp.h"
#include "module/stream/TesselSecrets.h"
#include "platform/library_call.h"
#include "platform/mutex.h"
#include "platform/per_process.h"

namespace tesselplayer::module {

namespace {

using base::TesselJSONObject;
using base::TesselScopeTimer;
using NodeInfo = TesselNodeOptimize::NodeInfo;

constexpr int32_t kCycleMessage = 1;
constexpr int32_t kMaxErrorCount = 4;
constexpr int32_t kDefaultIntervalMs = 300000;

const char* boolText(bool value) { return value ? "true" : "false"; }

bool isIpFamily(NetFamily family) { return family == NetFamily::IPV4 || family == NetFamily::IPV6; }

TesselJSONObject enabledSection() { return TesselJSONObject().put("Enabled", true); }

TesselJSONObject makeBody() {
    const auto business = TesselJSONObject().put("ProjectKeys", std::vector<std::string>{"tessel_player"});
    return TesselJSONObject().put("RecommendSettingsRequest", enabledSection().put("BusinessInfo", business));
}

std::string makeRequestUrl(const std::string& host, const std::string& appId) {
    auto deviceId = static_cast<uint64_t>(base::TesselAnalyticsIds::deviceId);
    if (deviceId == 0)
        deviceId = std::uniform_int_distribution<uint64_t>()(base::TesselUtils::randomEngine());
    return "https://" + host + "/api/halvard/v3/sdk/PackPlovik?aid=" + base::TesselURL::escape(appId) +
           "&device_id=" + std::to_string(deviceId) +
           "&version_code=99.99&device_platform=" + base::TesselDeviceInfo::getOsName();
}

// The reply's node lists by domain; empty when it has none.
TesselJSONObject parseNodeLists(const void* logId, const std::string& response) {
    const TesselJSONObject reply(response);
    TesselJSONObject lists = reply.optJSONObject("Result").optJSONObject("NodeInfos");
    if (reply.empty())
        TESSEL_LOGE(logId, "parse response failed, response: %s",
                    TesselJSONObject::describeFault(response).c_str());
    else if (lists.empty())
        TESSEL_LOGE(logId, "parse response failed, 'NodeInfos' is empty, response: %s",
                    textForLog(response).c_str());
    return lists;
}

// Whoever looks up a name or finds none logs it, so those that would make lines of their own are left out.
std::vector<std::string> domainsOf(const TesselJSONObject& lists) {
    std::vector<std::string> domains = lists.keys();
    std::erase_if(domains, base::TesselUtils::hasControlBytes);
    return domains;
}

std::vector<NodeInfo> parseNodeInfo(const void* logId, const TesselJSONObject& lists,
                                    const std::string& domain, NodeInfo::ParseType source) {
    std::vector<NodeInfo> result;
    const base::TesselJSONArray nodes = lists.optJSONArray(domain);
    for (size_t i = 0; i < nodes.size(); ++i) {
        const TesselJSONObject node = nodes.optJSONObject(i);
        if (node.empty()) continue;
        const std::string ip = base::TesselUtils::removeSpaces(node.optString("IP", ""));
        const auto named = static_cast<NetFamily>(node.optInt("ProtocolType", 0));
        const NetFamily family = isIpFamily(named) ? named : NetFamily::OTHER;
        if (ip.empty())
            TESSEL_LOGW(logId, "ip is empty");
        else if (!base::TesselUtils::isIP(ip))  // it becomes the host of an address
            TESSEL_LOGW(logId, "'%s' is no ip", textForLog(ip).c_str());
        else
            result.push_back({ip, source, family, NodeInfo::kFound});
    }
    if (result.empty()) TESSEL_LOGW(logId, "host %s has no node info", domain.c_str());
    return result;
}

bool isAmong(const std::vector<std::string>& ips, const std::string& ip) {
    return std::ranges::find(ips, ip) != ips.end();
}

const NodeInfo* findNode(const std::map<std::string, std::vector<NodeInfo>>& cache, const std::string& domain,
                         NetFamily family, const std::vector<std::string>& avoided) {
    const auto nodes = cache.find(domain);
    if (nodes == cache.end()) return nullptr;
    const auto node = std::ranges::find_if(nodes->second, [&](const NodeInfo& candidate) {
        return candidate.family == family && !isAmong(avoided, candidate.ip);
    });
    return node == nodes->second.end() ? nullptr : &*node;
}

class Service final : public TesselNodeOptimize,
                      public TesselNetwork::Callback,
                      private base::TesselHandler::Callback,
                      private orvane::OrvaneNetworkClient::Callback {
public:
    void setService(const std::string& host, const std::string& appId) override;
    void setInterval(int32_t intervalMs) override;
    void setOnlyHotDomains(bool onlyHotDomains) override;
    bool start(orvane::OrvaneNetworkClient* networkClient) override;
    void stop() override;
    NodeInfo getOptimizeIp(const std::string& domain, NetFamily family,
                           const std::vector<std::string>& avoided) override;

private:
    using Nodes = std::map<std::string, std::vector<NodeInfo>>;  // by domain

    // Travels with a request as its user data.
    struct Request {
        bool isHttpDns;
        uint64_t run;
    };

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

    platform::Mutex mMutex;  // guards the members below; never held across a request or a name resolution
    std::shared_ptr<base::TesselLooper> mLooper;  // this and the handler exist from the first start on
    std::shared_ptr<base::TesselHandler> mHandler;
    std::shared_ptr<orvane::OrvaneNetworkClient> mNetworkClient;  // null while stopped
    uint64_t mRun = 0;                                            // counts the starts
    std::string mServiceHost;
    std::string mAppId;
    int32_t mIntervalMs = kDefaultIntervalMs;
    bool mOnlyHotDomains = false;
    int32_t mErrorCount = 0;
    Nodes mHttpDnsCache;
    std::map<int32_t, Nodes> mOptimizeCache;  // by network type
};

void Service::setService(const std::string& host, const std::string& appId) {
    std::lock_guard lock(mMutex);
    mServiceHost = host;
    mAppId = appId;
}

void Service::setInterval(int32_t intervalMs) {
    std::lock_guard lock(mMutex);
    mIntervalMs = intervalMs;
}

void Service::setOnlyHotDomains(bool onlyHotDomains) {
    std::lock_guard lock(mMutex);
    mOnlyHotDomains = onlyHotDomains;
}

bool Service::start(orvane::OrvaneNetworkClient* networkClient) {
    if (!networkClient) {
        TESSEL_LOGW(this, "network client is null");
        return false;
    }
    std::lock_guard lock(mMutex);
    if (mNetworkClient) return false;
    if (!mHandler) {
        mLooper = std::make_shared<base::TesselCppLooper>("Vq.NodeOptimize");
        mHandler = std::make_shared<base::TesselHandler>(
            mLooper, static_cast<base::TesselHandler::Callback*>(this), "TesselNodeOptimizeHandle");
    }
    mNetworkClient.reset(networkClient);
    ++mRun;
    mErrorCount = 0;
    mHttpDnsCache.clear();
    mOptimizeCache.clear();
    scheduleCycle_l(0);
    // Not under our lock: the network's callbacks take it while they hold their list's.
    mHandler->post([this] { TesselNetwork::getInstance()->addCallback(mNetworkBinder); });
    return true;
}

void Service::stop() {
    std::shared_ptr<orvane::OrvaneNetworkClient> client;  // goes after the lock: its destructor may call back
    std::lock_guard lock(mMutex);
    if (!mNetworkClient) return;
    client.swap(mNetworkClient);
    mHandler->removeMessages(kCycleMessage);
    mHandler->post([this] { TesselNetwork::getInstance()->removeCallback(mNetworkBinder); });
}

void Service::onNetworkAvailable(TesselNetwork*) {
    std::lock_guard lock(mMutex);
    if (mNetworkClient) scheduleCycle_l(0);
}

void Service::onNetLost(TesselNetwork*) {
    std::lock_guard lock(mMutex);
    if (mNetworkClient) mHandler->removeMessages(kCycleMessage);
}

void Service::scheduleCycle_l(int64_t delayMs) {
    mHandler->removeMessages(kCycleMessage);
    mHandler->postEmptyMessageDelayed(kCycleMessage, delayMs);
}

void Service::handleMessage(const base::TesselMessage&) {
    std::unique_lock lock(mMutex);
    const uint64_t run = mRun;
    const bool onlyHotDomains = mOnlyHotDomains;
    lock.unlock();
    requestHttpDns(run, onlyHotDomains);
    lock.lock();
    if (!isCurrent_l(run)) return;
    if (mErrorCount > kMaxErrorCount)
        TESSEL_LOGW(this, "request error count is %d, stop request", mErrorCount);
    else if (!mHandler->hasMessages(kCycleMessage))  // else the network came back meanwhile
        scheduleCycle_l(mIntervalMs);
}

void Service::requestHttpDns(uint64_t run, bool onlyHotDomains) {
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Ms, TESSEL_LOG_INFO(this));
    TesselJSONObject body = makeBody();
    body.put("QueryUIDFeatureRequest", enabledSection());
    body.put("GetDomainInfosRequest",
             enabledSection().put("HTTPDNSEnabled", true).put("OnlyHotDomains", onlyHotDomains));
    send({.isHttpDns = true, .run = run}, body.toString(4));
}

void Service::send(const Request& request, const std::string& body) {
    std::unique_lock lock(mMutex);
    if (!isCurrent_l(request.run)) return;
    const auto client = mNetworkClient;
    const std::string host = mServiceHost;
    const std::string appId = mAppId;
    lock.unlock();
    if (host.empty()) {
        TESSEL_LOGW(this, "service host is empty, nothing is sent");
        return;
    }
    platform::callHost([&] {
        client->doPost(makeRequestUrl(host, appId).c_str(), nullptr, body.c_str(), this,
                       new Request(request));
    });
}

void Service::onNetworkClientSuccess(int32_t, const char*, const char* body, void* userData) {
    const std::unique_ptr<Request> request(static_cast<Request*>(userData));
    const auto parse = [this, request = *request, response = std::string(body ? body : "")] {
        if (request.isHttpDns)
            parseHttpDnsResponse(request.run, response);
        else
            parseOptimizeResponse(request.run, response);
    };
    // A request proves that the two exist, and they never change.
    if (mLooper->isCurrentThread())
        parse();
    else
        mHandler->post(parse);
}

void Service::onNetworkClientError(int32_t status, const char* message, void* userData) {
    const std::unique_ptr<Request> request(static_cast<Request*>(userData));
    TESSEL_LOGE(this, "'%s' onNetworkClientError errorCode %d, errorMsg %s",
                request->isHttpDns ? "http" : "optimize", status, textForLog(message ? message : "").c_str());
    std::lock_guard lock(mMutex);
    if (isCurrent_l(request->run)) ++mErrorCount;
}

void Service::parseHttpDnsResponse(uint64_t run, const std::string& response) {
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Ms, TESSEL_LOG_INFO(this));
    const TesselJSONObject lists = parseNodeLists(this, response);
    std::unique_lock lock(mMutex);
    if (lists.empty() || !isCurrent_l(run)) return;
    const bool onlyHotDomains = mOnlyHotDomains;
    lock.unlock();
    TESSEL_LOGD(this, "isHotDomain %s, node size %zu", boolText(onlyHotDomains), lists.size());

    TesselJSONObject localIps;
    std::vector<std::string> domains;
    for (const std::string& domain : domainsOf(lists)) {
        lock.lock();
        const bool isCurrent = isCurrent_l(run);
        lock.unlock();
        if (!isCurrent) return;
        TesselLocalDNSHelp::getInstance().getIp(domain, true);
        const auto ips = TesselLocalDNSHelp::getInstance().gets(domain, NetFamily::IPV4, 0);
        if (ips.empty()) {
            TESSEL_LOGW(this, "host %s has no ip", domain.c_str());
            continue;
        }
        localIps.put(domain, ips);
        domains.push_back(domain);
        auto nodes = parseNodeInfo(this, lists, domain, NodeInfo::kHttpDns);
        std::lock_guard cacheLock(mMutex);
        if (!isCurrent_l(run)) return;
        if (!nodes.empty()) mHttpDnsCache[domain] = std::move(nodes);
    }

    TesselJSONObject body = makeBody();
    body.put("SelectNodeRequest", enabledSection().put("IsNeedIPV6", false).put("IPs", localIps));
    body.put("HTTPDNSRequest", enabledSection().put("IsNeedIPV6", false).put("DomainNames", domains));
    send({.isHttpDns = false, .run = run}, body.toString(4));
}

void Service::parseOptimizeResponse(uint64_t run, const std::string& response) {
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Ms, TESSEL_LOG_INFO(this));
    const TesselJSONObject lists = parseNodeLists(this, response);
    const int32_t networkType = TesselNetwork::getInstance()->getNetworkType();
    for (const std::string& domain : domainsOf(lists)) {
        auto nodes = parseNodeInfo(this, lists, domain, NodeInfo::kOptimized);
        std::lock_guard lock(mMutex);
        if (!nodes.empty() && isCurrent_l(run)) mOptimizeCache[networkType][domain] = std::move(nodes);
    }
}

NodeInfo Service::getOptimizeIp(const std::string& domain, NetFamily family,
                                const std::vector<std::string>& avoided) {
    const auto refuse = [this](NodeInfo::Result result, const char* reason) {
        TESSEL_LOGW(this, "%s", reason);
        return NodeInfo{.ip = {}, .result = result};
    };
    const int32_t networkType = TesselNetwork::getInstance()->getNetworkType();
    if (domain.empty()) return refuse(NodeInfo::kEmptyDomain, "domain is empty");
    if (!isIpFamily(family)) return refuse(NodeInfo::kBadFamily, "family is invalid");
    if (networkType == TesselNetwork::None) return refuse(NodeInfo::kNoNetwork, "network type is none");

    NodeInfo info{.ip = {}, .family = family, .result = NodeInfo::kNotFound};
    std::unique_lock lock(mMutex);
    const bool isRunning = mNetworkClient != nullptr;
    if (isRunning) {
        const NodeInfo* node = findNode(mOptimizeCache[networkType], domain, family, avoided);
        if (!node) node = findNode(mHttpDnsCache, domain, family, avoided);
        if (node) info = *node;
    }
    lock.unlock();
    TESSEL_LOGD(this, "getOptimizeIp domain: %s, family: %s, mIsRunning: %s", domain.c_str(),
                family == NetFamily::IPV4 ? "IPV4" : "IPV6", boolText(isRunning));

    const char* source = info.domainParseType == NodeInfo::kOptimized ? "Optimize" : "HTTP DNS";
    if (info.ip.empty()) {
        const auto ips = TesselLocalDNSHelp::getInstance().gets(domain, family, 0);
        const auto ip = std::ranges::find_if_not(ips, [&](const auto& ip) { return isAmong(avoided, ip); });
        if (ip != ips.end()) info.ip = *ip;
        if (!info.ip.empty()) info.result = NodeInfo::kFound;
        source = info.ip.empty() ? "NOT FOUND LOCAL DNS" : "LOCAL DNS";
    }
    TESSEL_LOGI(this, "getOptimizeIp %s IP %s", source, info.toString().c_str());
    return info;
}

}  // namespace

std::string NodeInfo::toString() const {
    return "{ip='" + ip + "', domainParseType=" + std::to_string(domainParseType) +
           ", family=" + std::to_string(static_cast<int32_t>(family)) + ", result=" + std::to_string(result) +
           "}";
}

TesselNodeOptimize& TesselNodeOptimize::getInstance() {
    return platform::onePerProcess<[] { return new Service; }>();
}

}  // namespace tesselplayer::module
