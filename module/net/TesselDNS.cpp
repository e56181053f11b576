#include "module/net/TesselDNS.h"

#include <cinttypes>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/net/TesselNodeOptimize.h"
#include "module/net/TesselNodeRedirect.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

using base::TesselTime;
using base::TesselURL;
using base::TesselUtils;

TesselDNS::Result TesselDNS::requestNodeOptimizer(const std::string& url, const std::string& host) {
    const int64_t startMs = TesselTime::nowMs();
    Result result;
    result.host = host;
    const char* symbol = usePreRedirect(url, result) ? "http_dns" : useNodeOptimizer(result);
    if (!result.ip.empty()) {
        reportChoice(result.ip, symbol);
        TESSEL_LOGD(mInstanceId, "use optimizeInfo, ip: %s, symbol: %s for host: %s", result.ip.c_str(),
                    symbol, host.c_str());
    }
    const auto lockedReport = mConfig->getLoggerService().getPropertyBundle();
    if (!result.ip.empty()) lockedReport->play.dns.hitStrategyOpt = 1;
    lockedReport->play.dns.sdkDnsResolverCost = TesselTime::elapsedSince(TesselTime::nowMs(), startMs);
    return result;
}

bool TesselDNS::usePreRedirect(const std::string& url, Result& result) {
    TesselNodeRedirect::RedirectInfo info;
    if (mConfig->getCurrentSDKParam()->UseRedirected == 1 && mConfig->getFormat() != TesselFormat::VANTEL) {
        const std::string shownUrl = TesselURL::withoutCredentials(url);
        TESSEL_LOGI(mInstanceId, "use pre 302, url: %s, host: %s", shownUrl.c_str(), result.host.c_str());
        info = TesselNodeRedirect::getInstance().getRedirectInfo(url, result.host, false, false);
        if (!TesselUtils::isIPv4(info.ip)) info.useRedirectedIp = TesselNodeRedirect::kBadIp;
        if (info.useRedirectedIp == TesselNodeRedirect::kUsable)
            TESSEL_LOGI(mInstanceId, "use pre 302 success, url: %s", shownUrl.c_str());
        else
            TESSEL_LOGI(mInstanceId, "use pre 302 failed, redirectInfo: %s", info.toString().c_str());
    }
    const int32_t port = info.port != 0 ? info.port : TesselNodeRedirect::kDefaultPort;
    mConfig->getLoggerService().getPropertyBundle()->setRedirectInfo(info.useRedirectedIp, info.ip,
                                                                     std::to_string(port));
    if (info.useRedirectedIp != TesselNodeRedirect::kUsable) return false;

    result.ip = TesselUtils::removeSpaces(info.ip);
    result.newArgs = info.newArgs;
    // An answer that names no port has HTTP's, where nobody speaks TLS.
    if (port != TesselNodeRedirect::kDefaultPort || mConfig->getProtocol() != TesselProtocol::TLS)
        result.port = std::to_string(port);
    return true;
}

const char* TesselDNS::useNodeOptimizer(Result& result) {
    using NodeInfo = TesselNodeOptimize::NodeInfo;
    const bool isAsked = mConfig->getCurrentSDKParam()->UseNodeOptimizer == 1;
    NodeInfo node;
    if (isAsked) {
        TESSEL_LOGI(mInstanceId, "use node optimizer, host: %s", result.host.c_str());
        node = TesselNodeOptimize::getInstance().getOptimizeIp(result.host, NetFamily::IPV4);
        TESSEL_LOGI(mInstanceId, "use node optimizer %s, optimizeInfo: %s",
                    node.result == NodeInfo::kFound ? "success" : "failed", node.toString().c_str());
    }
    mConfig->getLoggerService().getPropertyBundle()->setNodeOptimizeResult(
        isAsked, node.result == NodeInfo::kFound, node.domainParseType, node.toString());
    result.ip = node.ip;
    if (node.domainParseType == NodeInfo::kLocalDns) return "local_dns";
    return node.domainParseType == NodeInfo::kHttpDns ? "http_dns" : "remote_dns";
}

std::string TesselDNS::getRealtimeIP(const std::string& host) {
    TesselQualityLogger& logger = mConfig->getLoggerService();
    const base::TesselJSONObject wish = mConfig->getPropertyConfig()->getJSON("SarnexKeySetRealtimeIP");
    const std::string flvIp = wish.optString("cdn_ip_flv", "");
    const std::string tavroIp = wish.optString("cdn_ip_tavro", "");
    if (!wish.empty()) {
        const auto lockedReport = logger.getPropertyBundle();
        lockedReport->play.dns.realTimeFlvIp = flvIp;
        lockedReport->play.dns.realTimeTavroIp = tavroIp;
    }

    const auto isUsable = [&](const std::string& ip) {
        return wish.optInt("check_validity", 0) != 1 && !ip.empty() && TesselUtils::isIP(ip);
    };
    const TesselFormat format = mConfig->getFormat();
    std::string candidate;
    const char* reason = "";
    if ((format == TesselFormat::FLV || format == TesselFormat::BREVAN) && isUsable(flvIp)) {
        candidate = flvIp;
        reason = "real_time_ip_flv";
    } else if (format == TesselFormat::VANTEL && isUsable(tavroIp)) {
        candidate = tavroIp;
        reason = "real_time_ip_tavro";
    }

    std::string ip;
    if (candidate.empty() || wish.optInt("use_real_time_firstly", 0) != 1) {
        ip = processPreNodeSelection(host);
        TESSEL_LOGD(mInstanceId, "use pre node selection ip: %s for host: %s, reason: %s", ip.c_str(),
                    host.c_str(), reason);
    }
    if (ip.empty() && !candidate.empty()) {
        ip = TesselUtils::removeSpaces(candidate);
        logger.getPropertyBundle()->play.dns.preNodeSelection = reason;
        TESSEL_LOGD(mInstanceId, "use real time ip: %s for host: %s, reason: %s", ip.c_str(), host.c_str(),
                    reason);
    }
    if (!ip.empty()) {
        logger.getPropertyBundle()->play.dns.optMissedDomain = ip;
        reportChoice(ip, "http_dns_embed");
    }
    return ip;
}

std::string TesselDNS::processPreNodeSelection(const std::string& host) {
    const auto answer = [this](const char* reason, const std::string& ip = {}) {
        mConfig->getLoggerService().getPropertyBundle()->play.dns.preNodeSelection = reason;
        return ip;
    };
    const auto params = mConfig->getCurrentSDKParam();
    if (params->EnablePreNodeSelection == 0) {
        TESSEL_LOGD(mInstanceId, "pre node selection disabled");
        return answer("toggle_off");
    }
    const auto stream = mConfig->getStreamInfo().getStreamInfo();
    const auto& selection = stream->common.pre_node_selection;
    if (selection.node_infos.hosts.empty()) {
        TESSEL_LOGD(mInstanceId, "pre node selection empty");
        return answer("empty_json");
    }
    if (const int32_t ttlSeconds = params->PreNodeSelectionTTL;
        ttlSeconds != -1 && selection.resolve_time > 0) {
        const int64_t ageSeconds = TesselTime::currentTimeMs() / 1000 - selection.resolve_time;
        if (ageSeconds > ttlSeconds) {
            TESSEL_LOGD(mInstanceId, "pre node selection over ttl timePass: %" PRId64 ", ttl:%d", ageSeconds,
                        ttlSeconds);
            return answer("over_ttl");
        }
    }
    const auto nodes = selection.node_infos.hosts.find(host);
    if (nodes == selection.node_infos.hosts.end()) {
        TESSEL_LOGD(mInstanceId, "pre node selection no result for host:%s", host.c_str());
        return answer("no_result");
    }
    const auto ips = ipsAmong(nodes->second);
    return answer("used", ips.empty() ? "" : ips.front());
}

std::vector<std::string> TesselDNS::ipsAmong(const std::vector<std::string>& texts) {
    std::vector<std::string> ips;
    for (const std::string& text : texts)
        if (!text.empty() && TesselUtils::isIP(text)) ips.push_back(TesselUtils::removeSpaces(text));
    return ips;
}

void TesselDNS::reportChoice(const std::string& ip, const char* symbol) {
    TesselQualityLogger& logger = mConfig->getLoggerService();
    logger.getPropertyBundle()->setServerIp(ip, false);
    logger.getPropertyBundle()->setDnsSymbol(symbol);
    logger.onSdkDnsAnalysisEnd(0, true);
}

}  // namespace tesselplayer::module
