/*
 * Picks the IP address for the next open, writes it into the player's URL record and notes its
 * source in the quality report. The three use...Address() methods ask their sources in turn and
 * stop at the first address that is not in mDead. A failed open comes back through
 * onConnectFailed() or passOverServer(), which enter the address in mDead, so the next choice
 * moves on to another. The entries are kept by IP and port together, so the port in the URL record
 * has a say in which addresses count as failed.
 */
#include "module/net/TesselDNS.h"

#include <algorithm>
#include <cinttypes>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/net/TesselLocalDNSHelp.h"
#include "module/net/TesselNodeOptimize.h"
#include "module/net/TesselNodeRedirect.h"
#include "module/quality/TesselQualityLogger.h"
#include "module/stream/TesselSecrets.h"
#include "platform/host_connection.h"

namespace tesselplayer::module {

using base::TesselTime;
using base::TesselURL;
using base::TesselUtils;

namespace {

std::vector<std::string> ipsIn(const TesselConfig::HostIpMap& map, const std::string& host) {
    const auto ips = map.find(host);
    return ips == map.end() ? std::vector<std::string>() : ips->second;
}

// The preferred address goes to the front without appearing twice: ip B with ips A, B, C gives B,
// A, C. An empty ip would be put in front as well, and ipsAmong() drops it later.
std::vector<std::string> designatedIps(const TesselConfig& config, const std::string& host) {
    const auto params = config.getCurrentSDKParam();
    const auto node = params->designatedNodeInfoMap.hosts.find(host);
    if (node == params->designatedNodeInfoMap.hosts.end()) return {};
    std::vector<std::string> ips = node->second.ips;
    std::erase(ips, node->second.ip.value());
    ips.insert(ips.begin(), node->second.ip);
    return ips;
}

// Lists from outside may hold anything, and the choice becomes the host of an address.
std::vector<std::string> ipsAmong(const std::vector<std::string>& texts) {
    // The order is kept, as firstAlive() takes the first address that has not failed.
    std::vector<std::string> ips;
    for (const std::string& text : texts)
        if (!text.empty() && TesselUtils::isIP(text)) ips.push_back(TesselUtils::removeSpaces(text));
    return ips;
}

}  // namespace

bool TesselDNS::useFixedAddress() {
    const std::string host = mConfig->getURLInfo().getHost();
    // The first list that yields an address ends the chain, and useFixed() has then already
    // written it to the URL. The result is kept for onConnectFailed(), which treats fixed
    // addresses differently.
    mIsFixed = useFixed(ipsIn(TesselConfig::getGlobalHostIpMap(), host), "global_app_dns") ||
               useFixed(ipsIn(mConfig->getUrlHostIpMap(), host), "player_app_dns") ||
               useFixed(designatedIps(*mConfig, host), "designated_dns");
    return mIsFixed;
}

bool TesselDNS::useFixed(const std::vector<std::string>& texts, const char* symbol) {
    // Having no list is the normal case and passes quietly. A list without one valid IP is worth a
    // warning, and the next source is asked.
    if (texts.empty()) return false;
    const std::vector<std::string> ips = ipsAmong(texts);
    if (ips.empty()) TESSEL_LOGW(mInstanceId, "ip list is empty");
    TesselURLInfo& url = mConfig->getURLInfo();
    // No others are wanted, so one that can be reached brings them all another attempt.
    const auto wasReached = [&](const std::string& ip) { return mDead.at({ip, url.getPort()}); };
    // The order of the two conditions matters: at() throws for an unknown address, and only when
    // firstAlive() finds none does each of them have an entry. If A was reached and B was not, and
    // both have failed, both entries go and the first in the list is tried again. If neither was
    // reached, the entries stay and the answer is false.
    if (firstAlive(ips).empty() && std::ranges::any_of(ips, wasReached))
        for (const std::string& ip : ips) mDead.erase({ip, url.getPort()});
    const std::string ip = firstAlive(ips);
    if (ip.empty()) return false;
    TESSEL_LOGD(mInstanceId, "host: %s, symbol: %s, ipList: [%s]", url.getHost().c_str(), symbol,
                TesselUtils::join(ips, ", ").c_str());
    url.setIp(ip);

    mConfig->getLoggerService().onSdkDnsAnalysisEnd(0, false);
    const auto lockedReport = mConfig->getLoggerService().getPropertyBundle();
    lockedReport->play.dns.sdkLocalDnsResult = ips;
    lockedReport->setServerIp(ip, false);
    lockedReport->setDnsSymbol(symbol);
    return true;
}

bool TesselDNS::useFoundAddress() {
    TesselURLInfo& url = mConfig->getURLInfo();
    const std::string host = url.getHost();
    // The whole URL goes along because redirects are looked up by it, while the node optimizer
    // goes by the host alone. A hit here may change port and query too, whereas getRealtimeIP()
    // yields just an address.
    if (const Result node = requestNodeOptimizer(url.buildUrl(true, true, true), host); !node.ip.empty()) {
        url.setPort(node.port);
        url.setIp(node.ip);
        url.appendQuery(node.newArgs, false);
        return true;
    }
    const std::string ip = getRealtimeIP(host);
    if (!ip.empty()) url.setIp(ip);
    return !ip.empty();
}

// The answer concerns the name, not the address: false means that nothing has resolved.
bool TesselDNS::useResolvedAddress(int64_t waitMs, const std::function<bool()>& isWanted) {
    constexpr const char* kSymbol = "sdk_local_dns";
    TesselURLInfo& url = mConfig->getURLInfo();
    std::vector<std::string> ips =
        TesselLocalDNSHelp::getInstance().gets(url.getHost(), NetFamily::IPV4, waitMs, isWanted);
    if (ips.empty()) return false;
    // This changes the order before firstAlive() picks from the front, and the report shows the
    // list in the changed order.
    platform::putFailedLast(ips, url.getPort());
    TESSEL_LOGD(mInstanceId, "symbol: %s, host: %s, ipList: [%s]", kSymbol, url.getHost().c_str(),
                TesselUtils::join(ips, ", ").c_str());
    const std::string ip = firstAlive(ips);
    // The name did resolve, but each of its addresses has failed in this play. None is set, and
    // the open can still go by the host's name.
    if (ip.empty()) return true;
    url.setIp(ip);
    mConfig->getLoggerService().onSdkDnsAnalysisEnd(0, false);
    const auto lockedReport = mConfig->getLoggerService().getPropertyBundle();
    lockedReport->play.dns.sdkLocalDnsResult = ips;
    // The true sets the system's resolver apart: useFixed() and reportChoice() pass false.
    lockedReport->setServerIp(ip, true);
    lockedReport->setDnsSymbol(kSymbol);
    return true;
}

// False means that the failure is to be handled as an ordinary retry. The address is marked first,
// then the cached look-up is dropped, so that the next open neither picks the same address nor
// works from the old list.
bool TesselDNS::onConnectFailed(bool wasReached) {
    if (!passOverServer(wasReached)) return false;
    forgetServer(mConfig->getURLInfo().getHost());
    // useFixed() revives addresses that were reached once all have failed. With a single fixed
    // address a free attempt would go straight back to it, so it has to count as a retry.
    if (wasReached && mIsFixed) return false;  // the next may be the same
    // A play gets 16 free attempts. The 17th finds 0 and answers false, and the count then stays
    // below zero until forgetFailures() restores it.
    return mUncountedAttempts-- > 0;
}

// There are three situations. With an address in the URL, that one is marked as failed. With none
// but with earlier failures, the host's name itself has just failed, so the list is cleared and
// all addresses are eligible again. With neither there is nothing to pass over.
bool TesselDNS::passOverServer(bool wasReached) {
    const TesselURLInfo& url = mConfig->getURLInfo();
    if (url.getIp().empty() && mDead.empty()) return false;  // no address was ever chosen
    if (url.getIp().empty()) {
        mDead.clear();
        mUncountedAttempts = 0;  // all have had theirs
    } else {
        // A later failure of the same address replaces the earlier verdict, so useFixed() goes by
        // the latest attempt.
        mDead[{url.getIp(), url.getPort()}] = wasReached;
        forgetRedirect();
    }
    mConfig->setChanged(true);
    return true;
}

bool TesselDNS::isRedirected() const {
    // The check for an empty text is needed: without it a URL that has no IP would equal a
    // redirect that never happened.
    return !mRedirectedIp.empty() && mConfig->getURLInfo().getIp() == mRedirectedIp;
}

void TesselDNS::forgetRedirect() {
    const TesselURLInfo& url = mConfig->getURLInfo();
    TesselNodeRedirect::getInstance().removeRedirectInfo(url.getOriginUrl(), url.getHost());
}

// The cached look-up goes in any case. The redirect is dropped and the configuration marked as
// changed only if an address was chosen, as otherwise the play does not depend on one.
void TesselDNS::forgetServer(const std::string& host) {
    TesselLocalDNSHelp::getInstance().remove(host);
    if (mConfig->getURLInfo().getIp().empty()) return;
    forgetRedirect();
    mConfig->setChanged(true);
}

std::string TesselDNS::firstAlive(const std::vector<std::string>& ips) const {
    // The port is the one that the URL has at this moment, so the answer may differ before and
    // after a setPort().
    const std::string port = mConfig->getURLInfo().getPort();
    const auto ip = std::ranges::find_if_not(ips, [&](const auto& ip) { return isDead(ip, port); });
    return ip == ips.end() ? "" : *ip;
}

std::vector<std::string> TesselDNS::deadIps() const {
    std::vector<std::string> ips;
    // The node optimizer gets bare IPs without ports, so an address that failed on another port
    // must not be ruled out here.
    for (const auto& [address, wasReached] : mDead)
        if (address.second == mConfig->getURLInfo().getPort()) ips.push_back(address.first);
    return ips;
}

TesselDNS::Result TesselDNS::requestNodeOptimizer(const std::string& url, const std::string& host) {
    const int64_t startMs = TesselTime::nowMs();
    Result result;
    result.host = host;
    // The node optimizer is asked only when the redirect gives nothing usable. Both leave their
    // address in result, and the symbol is of use only if that is not empty.
    const char* symbol = usePreRedirect(url, result) ? "http_dns" : useNodeOptimizer(result);
    if (!result.ip.empty()) {
        reportChoice(result.ip, symbol);
        TESSEL_LOGD(mInstanceId, "use optimizeInfo, ip: %s, symbol: %s for host: %s", result.ip.c_str(),
                    symbol, host.c_str());
    }
    const auto lockedReport = mConfig->getLoggerService().getPropertyBundle();
    if (!result.ip.empty()) lockedReport->play.dns.hitStrategyOpt = 1;
    // The time is reported whether or not an address was found.
    lockedReport->play.dns.sdkDnsResolverCost = TesselTime::elapsedSince(TesselTime::nowMs(), startMs);
    return result;
}

bool TesselDNS::usePreRedirect(const std::string& url, Result& result) {
    TesselNodeRedirect::RedirectInfo info;
    // An answer that names no port has HTTP's, where nobody speaks TLS.
    const auto ownPort = [&] {
        // Without a port in the answer this gives "80" for TCP and an empty text for TLS, which
        // leaves the URL's port in place. Port 8080 gives "8080" for both. The lambda reads info
        // by reference, so it must be called after the answer is in.
        const bool isUnnamed = info.port == 0 || info.port == TesselNodeRedirect::kDefaultPort;
        if (isUnnamed && mConfig->getProtocol() == TesselProtocol::TLS) return std::string();
        return std::to_string(info.port != 0 ? info.port : TesselNodeRedirect::kDefaultPort);
    };
    if (mConfig->getCurrentSDKParam()->UseRedirected == 1 && mConfig->getFormat() != TesselFormat::VANTEL) {
        const std::string shownUrl = TesselURL::withoutCredentials(url);
        TESSEL_LOGI(mInstanceId, "use pre 302, url: %s, host: %s", shownUrl.c_str(), result.host.c_str());
        info = TesselNodeRedirect::getInstance().getRedirectInfo(url, result.host, false, false);
        // An empty port means the URL's own, and the look-up in mDead needs the port that the open
        // would really use.
        const std::string port = ownPort().empty() ? mConfig->getURLInfo().getPort() : ownPort();
        // A name in place of an IPv4 address and an address that has already failed in this play
        // are turned down alike, with the same code in the report.
        if (!TesselUtils::isIPv4(info.ip) || isDead(TesselUtils::removeSpaces(info.ip), port))
            info.useRedirectedIp = TesselNodeRedirect::kBadIp;
        if (info.useRedirectedIp == TesselNodeRedirect::kUsable)
            TESSEL_LOGI(mInstanceId, "use pre 302 success, url: %s", shownUrl.c_str());
        else
            TESSEL_LOGI(mInstanceId, "use pre 302 failed, redirectInfo: %s",
                        textForLog(info.toString()).c_str());
    }
    const bool isUsable = info.useRedirectedIp == TesselNodeRedirect::kUsable;
    const int32_t port = info.port != 0 ? info.port : TesselNodeRedirect::kDefaultPort;
    mConfig->getLoggerService().getPropertyBundle()->setRedirectInfo(
        info.useRedirectedIp, info.ip, isUsable ? std::to_string(port) : kNoText);
    // Cleared before the answer is judged, so that isRedirected() cannot match the address of an
    // earlier redirect after this one has failed.
    mRedirectedIp.clear();
    if (!isUsable) return false;

    result.ip = mRedirectedIp = TesselUtils::removeSpaces(info.ip);
    result.newArgs = info.newArgs;
    result.port = ownPort();
    return true;
}

const char* TesselDNS::useNodeOptimizer(Result& result) {
    using NodeInfo = TesselNodeOptimize::NodeInfo;
    const bool isAsked = mConfig->getCurrentSDKParam()->UseNodeOptimizer == 1;
    NodeInfo node;
    if (isAsked) {
        TESSEL_LOGI(mInstanceId, "use node optimizer, host: %s", result.host.c_str());
        node = TesselNodeOptimize::getInstance().getOptimizeIp(result.host, NetFamily::IPV4, deadIps());
        TESSEL_LOGI(mInstanceId, "use node optimizer %s, optimizeInfo: %s",
                    node.result == NodeInfo::kFound ? "success" : "failed", node.toString().c_str());
    }
    // This is reported even if the optimizer was not asked, with the values of an untouched
    // NodeInfo.
    mConfig->getLoggerService().getPropertyBundle()->setNodeOptimizeResult(
        isAsked, node.result == NodeInfo::kFound, node.domainParseType, node.toString());
    result.ip = node.ip;
    if (node.domainParseType == NodeInfo::kLocalDns) return "local_dns";
    return node.domainParseType == NodeInfo::kHttpDns ? "http_dns" : "remote_dns";
}

std::string TesselDNS::getRealtimeIP(const std::string& host) {
    TesselQualityLogger& logger = mConfig->getLoggerService();
    const base::TesselJSONObject wish = mConfig->getPropertyConfig()->getJSON("SarnexKeySetRealtimeIP");
    const std::string flvIp = TesselUtils::removeSpaces(wish.optString("cdn_ip_flv", ""));
    const std::string tavroIp = TesselUtils::removeSpaces(wish.optString("cdn_ip_tavro", ""));
    if (!wish.empty()) {
        const auto lockedReport = logger.getPropertyBundle();
        lockedReport->play.dns.realTimeFlvIp = flvIp;
        lockedReport->play.dns.realTimeTavroIp = tavroIp;
    }

    // A check_validity of 1 rules the wished address out altogether. Otherwise it has to be an IP,
    // not a name, and must not have failed in this play.
    const auto isUsable = [&](const std::string& ip) {
        return wish.optInt("check_validity", 0) != 1 && !firstAlive(ipsAmong({ip})).empty();
    };
    const TesselFormat format = mConfig->getFormat();
    std::string candidate;
    const char* reason = "";
    // Each address is for its own formats, and with a format named in neither branch the wish has
    // no effect.
    if ((format == TesselFormat::FLV || format == TesselFormat::BREVAN) && isUsable(flvIp)) {
        candidate = flvIp;
        reason = "real_time_ip_flv";
    } else if (format == TesselFormat::VANTEL && isUsable(tavroIp)) {
        candidate = tavroIp;
        reason = "real_time_ip_tavro";
    }

    std::string ip;
    // The stream's nodes come first by default. They are skipped only if the wish has a usable
    // address and sets use_real_time_firstly to 1.
    if (candidate.empty() || wish.optInt("use_real_time_firstly", 0) != 1) {
        ip = processPreNodeSelection(host);
        TESSEL_LOGD(mInstanceId, "use pre node selection ip: %s for host: %s, reason: %s", ip.c_str(),
                    host.c_str(), reason);
    }
    if (ip.empty() && !candidate.empty()) {
        ip = candidate;
        // This replaces the reason that processPreNodeSelection() has just reported, for example
        // "no_result" by "real_time_ip_flv".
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
    // Each way out goes through here, so the report gets a reason whether or not there is an
    // address.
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
    // A limit of -1 and a resolve time that is not positive both mean that the nodes do not
    // expire. With a limit of 60 and a resolve time of 1000, they are still used at second 1060
    // and refused at 1061.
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
    // The reason is "used" even if all the nodes have failed or are no IPs and the address is
    // empty.
    return answer("used", firstAlive(ipsAmong(nodes->second)));
}

void TesselDNS::reportChoice(const std::string& ip, const char* symbol) {
    TesselQualityLogger& logger = mConfig->getLoggerService();
    // Each bundle is a temporary that goes at the end of its statement, so none is held here when
    // the logger is called.
    logger.getPropertyBundle()->setServerIp(ip, false);
    logger.getPropertyBundle()->setDnsSymbol(symbol);
    logger.onSdkDnsAnalysisEnd(0, true);
}

}  // namespace tesselplayer::module
