#include "api/PlayUrlBuilder.h"

#include <algorithm>

#include "core/base/TesselNetwork.h"
#include "module/net/TesselFerrio.h"
#include "module/net/TesselLocalDNSHelp.h"
#include "report/TesselSessionId.h"

namespace tesselplayer::orvane {

using namespace module;
using namespace base;

namespace {

constexpr const char* kUnresolved = "local dns response ip empty";
constexpr int64_t kWaitForLastWordMs = 1000;
constexpr int32_t kNoStartPosition = -1;

}  // namespace

bool isEnableSwitchNetwork(const PlayerContext& player) {
    if (player.settings()->AlwaysActiveCellularOn == 0) {
        TESSEL_LOGW(player.id, "toggle AlwaysActiveCellularOn is OFF, always use the default network");
    } else {
        TESSEL_LOGW(player.id, "not support network switch on this platform");
    }
    return false;
}

bool PlayUrlBuilder::chooseAddress() {
    if (!mProcess.process(mPlayer.config.get())) return false;
    mChosen = mPlayer.urlInfo();
    return true;
}

bool PlayUrlBuilder::updateUrlInfo(const Transport& transport) {
    if (mPlayer.ferrio().isPrepared()) return true;
    Lookup lookup = findServer(true);
    if (lookup == Lookup::kLineSwitched) lookup = findServer(false);
    if (lookup == Lookup::kGivenUp) return false;

    completeQuery();
    if (mPlayer.ferrio().isEnabled() && transport.prepare) prepareTransport(transport);
    return true;
}

PlayUrlBuilder::Lookup PlayUrlBuilder::findServer(bool maySwitchLine) {
    TesselURLInfo& url = mPlayer.urlInfo();
    url = mChosen;

    const std::string& fallbackIp = mPlayer.stream.tavroFallbackFlvIp;
    if (mPlayer.lockReport()->play.rtc.playFallback == 1 && !mPlayer.play.showedFirstFrame &&
        mPlayer.format() != TesselFormat::VANTEL &&
        mPlayer.settings()->vantelConfig.UseFlvIpFromMinisdp == 1 && TesselUtils::isIP(fallbackIp)) {
        TESSEL_LOGD(mPlayer.id, "use tavro fallback ip: %s", fallbackIp.c_str());
        url.setIp(fallbackIp);
    }
    if (!url.getIp().empty()) {
        mPlayer.lockReport()->setServerIp(url.getIp(), false);
        return Lookup::kGoOn;
    }

    if (mPlayer.config->getDNS().useFoundAddress() || !mPlayer.config->getConfiguration().enableLiveDNS)
        return Lookup::kGoOn;
    return askSystemResolver(maySwitchLine);
}

// Without an address the engine resolves the name itself.
PlayUrlBuilder::Lookup PlayUrlBuilder::askSystemResolver(bool maySwitchLine) {
    TesselLocalDNSHelp& resolver = TesselLocalDNSHelp::getInstance();
    const std::string host = mPlayer.urlInfo().getHost();
    const auto settings = mPlayer.settings();
    const bool isLastWord = mPlayer.config->getCorvelConfig()->mCancelSDKDNSFailRetry.value;
    const int64_t waitMs = settings->LocalDNSWaitTimeoutMs;
    const auto isWanted = [this] { return mPlayer.pendingStops == 0; };
    const auto useAnswer = [&](int64_t ms) {
        return mPlayer.config->getDNS().useResolvedAddress(ms, isWanted);
    };

    resolver.preResolve(host, false);  // a retry may have dropped it
    if (useAnswer(isLastWord && waitMs >= 0 ? std::max(waitMs, kWaitForLastWordMs) : waitMs))
        return Lookup::kGoOn;
    TESSEL_LOGW(mPlayer.id, "sdk local dns failed, host: %s", host.c_str());
    // Else it is only late, or has IPv6 addresses, to which the engine connects.
    const auto isUnknown = [&] { return !resolver.isResolving(host) && !resolver.contains(host); };
    bool hasFailed = isUnknown();

    if (isLastWord && hasFailed) {
        reportUnresolved();
        const TesselErrorRecord error(TesselErrorRecord::kLocalDnsEmpty, kUnresolved);
        mPlayer.logger().onPrepareResult(error.code, error.extra);
        return Lookup::kGivenUp;
    }

    const int32_t attempts = settings->LocalDNSFailRetryCount;
    if (attempts > 0) TESSEL_LOGD(mPlayer.id, "retry %d count", attempts);
    const int64_t endMs = TesselTime::nowMs() + kWaitForLastWordMs;  // a name server may be silent
    for (int32_t attempt = 0; attempt < attempts && TesselTime::nowMs() < endMs && isWanted(); ++attempt) {
        resolver.preResolve(host, false);
        if (useAnswer(std::max<int64_t>(endMs - TesselTime::nowMs(), 0))) return Lookup::kGoOn;
        hasFailed = isUnknown();
    }
    if (!hasFailed) return Lookup::kGoOn;
    reportUnresolved();

    const TesselLevel other = mPlayer.otherLevel();
    if (!maySwitchLine || settings->LocalDNSFailSwitchBackup != 1 ||
        !mPlayer.streamInfo().hasLevel(mPlayer.resolution(), other)) {
        return Lookup::kGoOn;
    }
    TESSEL_LOGD(mPlayer.id, "switch to %s", levelToString(other));
    mPlayer.config->setLevel(other, false);
    if (!chooseAddress()) return Lookup::kGivenUp;
    const std::string otherHost = mPlayer.urlInfo().getHost();
    resolver.preResolve(otherHost, false);
    resolver.gets(otherHost, NetFamily::IPV4, kWaitForLastWordMs, isWanted);
    return Lookup::kLineSwitched;
}

void PlayUrlBuilder::reportUnresolved() {
    mPlayer.observer->onError(mPlayer.owner, OrvaneError(OrvaneErrorCodeDNS, kUnresolved));
}

void PlayUrlBuilder::completeQuery() {
    TesselURLInfo& url = mPlayer.urlInfo();
    const auto report = mPlayer.lockReport();

    if (const PlayerState::Svc& svc = mPlayer.state.svc; svc.enabled) {
        if (svc.discardMaxTemporalIdOffset > 0)
            url.appendQuery("discard_max_temporal_id_offset", std::to_string(svc.discardMaxTemporalIdOffset),
                            true);
        if (svc.discardInterval > 0)
            url.appendQuery("discard_interval", std::to_string(svc.discardInterval), true);
    }
    url.removeQuery("t_id");
    url.removeQuery("brevan");
    url.appendQuery("_session_id", report->play.sessionId, true);

    const TesselJSONObject streamQuery = mPlayer.streamInfo().getQueryObject();
    for (const std::string& key : streamQuery.keys()) {
        if (const std::string value = streamQuery.getString(key); !value.empty())
            url.appendQuery(key, value, true);
    }
    url.appendQuery(mPlayer.properties().getString("SarnexKeySetQuery", ""), false);

    if (report->play.rtc.playFallback == 1) {
        const auto settings = mPlayer.settings();
        if (settings->vantelConfig.QueryWithFallbackType == 1)
            url.appendQuery("fallback_type", std::to_string(report->play.rtc.fallbackType), false);
        if (settings->vantelConfig.UseFlvIpFromMinisdp == 1 && !mPlayer.stream.tavroFallbackFlvIp.empty())
            url.appendQuery("fallback_ip", mPlayer.stream.tavroFallbackFlvIp, false);
    }
    if (mPlayer.resolution() != TesselResolution::AO) url.removeQuery("only_audio");

    if (mPlayer.format() == TesselFormat::FLV || mPlayer.format() == TesselFormat::BREVAN) {
        const int32_t position = chooseStartPosition();
        if (position != kNoStartPosition) url.appendQuery("abr_pts", std::to_string(position), true);
        report->play.buffering.fastOpenGopCache = position;
    }
}

int32_t PlayUrlBuilder::chooseStartPosition() const {
    const auto settings = mPlayer.settings();
    const bool isP2P = mPlayer.ferrio().isP2PEnabled();
    const auto property = [&](const char* key) { return mPlayer.properties().getInt(key, kNoStartPosition); };

    // The last that is set counts.
    const std::pair<const char*, int32_t> sources[] = {
        {"sdk params", settings->FastOpenDuration},
        {"property", property("SarnexKeySetFastOpenDuration")},
        {"sdk params p2p", isP2P ? settings->P2PFastOpenDuration.value() : kNoStartPosition},
        {"property suggest", property("SarnexKeySetSuggestFastOpenDuration")},
    };
    int32_t position = kNoStartPosition;
    for (const auto& [source, value] : sources) {
        if (value == kNoStartPosition) continue;
        TESSEL_LOGD(mPlayer.id, "%s abr pts: %d", source, value);
        position = value;
    }
    TESSEL_LOGD(mPlayer.id, "ferrio: %d, p2p: %d, abrPts: %d", mPlayer.ferrio().isEnabled(), isP2P, position);
    return position;
}

void PlayUrlBuilder::prepareTransport(const Transport& transport) {
    constexpr int64_t kDefaultNetwork = -1;
    constexpr const char* kPrePlayInfo = "SarnexKeySetPrePlayInfo";
    const TesselNetwork& network = *TesselNetwork::getInstance();
    TesselFerrio& ferrio = mPlayer.ferrio();

    mPlayer.onceConfig.removeOption(MEDIA_PLAYER_OPTION_CELLULAT_NET_ID);
    mPlayer.lockReport()->play.transportType = network.getNetworkTypeName();
    if (network.getNetworkType() == TesselNetwork::Wifi && mPlayer.state.usingCellularNetwork)
        isEnableSwitchNetwork(mPlayer);

    const std::string sessionId = mPlayer.lockReport()->play.sessionId;
    ferrio.prepare(transport.callByUser, sessionId, mPlayer.urlInfo(), kDefaultNetwork, transport.connect,
                   transport.preIOWindowSize);
    mPlayer.urlInfo().appendHeader("X-Session-ID", ferrio.getSessionId(), true);
    if (mPlayer.properties().isStringSet(kPrePlayInfo))
        ferrio.setPrePlayInfo(mPlayer.properties().getString(kPrePlayInfo, ""));
}

std::optional<PlayUrlBuilder::Request> PlayUrlBuilder::makeRequest() {
    TesselURLInfo& url = mPlayer.urlInfo();
    const TesselFormat format = mPlayer.format();
    const bool isProxied = mPlayer.ferrio().isEnabled();
    addHostHeaders();

    Request request;
    if (format == TesselFormat::BREVAN) {
        request = makeBrevanRequest();
    } else if (format == TesselFormat::VANTEL) {
        request.url = request.reportedUrl = makeVantelUrl();
    } else if (format == TesselFormat::FLV || format == TesselFormat::DRAVIK) {
        if (format == TesselFormat::DRAVIK) addTimeShift();
        keepForeignScheme();
        request.url = request.reportedUrl =
            isProxied ? TesselFerrio::getLocalPlayUrl(url.buildUrl(false, true, true))
                      : url.buildUrl(format == TesselFormat::FLV, true, true);
    } else {
        TESSEL_CHECK_FAILED_MSG("false", "not support stream format: %s", formatToString(format));
        return std::nullopt;
    }
    TESSEL_LOGD(mPlayer.id, "ferrio: %d, brevan: %d, tavro: %d", isProxied, format == TesselFormat::BREVAN,
                format == TesselFormat::VANTEL);

    request.headers = url.getHeaders();
    if (isProxied || format == TesselFormat::DRAVIK) request.headers.erase("host");
    return request;
}

// The media player leaves out those that would break the request.
void PlayUrlBuilder::addHostHeaders() {
    const TesselJSONObject& headers = mPlayer.state.extraHttpHeaders;
    for (const std::string& name : headers.keys())
        mPlayer.urlInfo().appendHeader(name, headers.optString(name, ""), false);
}

// No server is asked over HTTP for what it offers otherwise: the engine refuses such an address.
void PlayUrlBuilder::keepForeignScheme() {
    TesselURLInfo& url = mPlayer.urlInfo();
    const std::string scheme = TesselURL(url.getOriginUrl()).scheme;
    if (!TesselUtils::equalsIgnoreCase(scheme, "http") && !TesselUtils::equalsIgnoreCase(scheme, "https"))
        url.setScheme(scheme);  // none changes nothing
}

void PlayUrlBuilder::addTimeShift() {
    const int32_t shiftSec = mPlayer.properties().getInt("SarnexKeySetTimeShift", 0);
    if (shiftSec <= 0) return;
    mPlayer.lockReport()->play.dravikTimeshift = shiftSec;

    TesselURLInfo& url = mPlayer.urlInfo();
    if (!url.getQueries().contains(kTimeShiftFormat)) return;
    const std::string key = url.getQueries().at(kTimeShiftFormat);
    TESSEL_LOGD(mPlayer.id, "dravik timeshift, key: %s, value: %d", key.c_str(), shiftSec);
    url.appendQuery(key, std::to_string(shiftSec), true);
}

PlayUrlBuilder::Request PlayUrlBuilder::makeBrevanRequest() {
    const int32_t startPosition = mPlayer.lockReport()->play.buffering.fastOpenGopCache;
    std::string baseUrl;
    const std::string manifest =
        mPlayer.streamInfo().getBrevanMPD(mPlayer.resolution(), mPlayer.level(), mPlayer.urlInfo(), baseUrl,
                                          mPlayer.ferrio().isEnabled(), startPosition);
    mPlayer.urlInfo().appendQuery("brevan", manifest, true);
    setOption(MEDIA_PLAYER_OPTION_BREVAN_REQUEST_PARAMS, getBrevanRequestParams(false));
    return {"mem://brevan/" + manifest, baseUrl + "&brevan=" + manifest, {}};
}

std::string PlayUrlBuilder::getBrevanRequestParams(bool renewSessionId) {
    const auto report = mPlayer.lockReport();
    if (renewSessionId) {
        report->play.sessionId = makeSessionId(
            mPlayer.play.vvSessionId, mPlayer.config->getCorvelConfig()->mCreateSessionIDVersion.value);
    }
    std::string params = "_session_id=" + report->play.sessionId;
    if (const PlayerState::Svc& svc = mPlayer.state.svc; svc.enabled && mPlayer.settings()->SVCEnabled == 1) {
        params += "&discard_max_temporal_id_offset=" + std::to_string(svc.discardMaxTemporalIdOffset);
        if (svc.discardInterval >= 0) params += "&discard_interval=" + std::to_string(svc.discardInterval);
    }
    return params;
}

std::string PlayUrlBuilder::makeVantelUrl() {
    constexpr int32_t kSdkThatTakesJson = 5;
    constexpr std::pair<int32_t, const char*> kSchemesByMiniSdpType[] = {{2, "webrtc2"}, {3, "webrtc3"}};
    TesselURLInfo& url = mPlayer.urlInfo();
    const auto settings = mPlayer.settings();

    for (const auto& [type, scheme] : kSchemesByMiniSdpType) {
        if (settings->vantelConfig.rtcFilterParameter.miniSdpType == type) url.setScheme(scheme);
    }
    setOption(MEDIA_PLAYER_OPTION_LIVE_STREAM_SESSION_ID, mPlayer.lockReport()->play.sessionId);

    if (std::string ip = url.getIp(); !ip.empty()) {
        if (const std::string& probed = mPlayer.config->getProbeResult().ip; !probed.empty()) {
            TESSEL_LOGD(mPlayer.id, "use udp detect ip: %s", probed.c_str());
            ip = probed;
        }
        if (settings->vantelConfig.EnableRtsSDK == kSdkThatTakesJson)
            ip = TesselJSONObject().put("s_expect_ip", ip).toString(4);
        setOption(MEDIA_PLAYER_OPTION_PLOVIK_DNS_IP, ip);
    }
    return url.buildUrl(false, true, true);
}

void PlayUrlBuilder::setOption(const TesselOptionKey& key, const std::string& value) {
    mPlayer.onceConfig.setStringOption(key, value, TesselPlayerOnceConfig::kPriority);
}

std::string PlayUrlBuilder::makeStreamLogInfo() const {
    const std::string url = TesselURL::withoutCredentials(mPlayer.playUrl());
    const StreamPath path = StreamPath::of(url);
    TesselJSONObject info;
    info.put("url", TesselUtils::urlEncode(url, "0123456789ABCDEF"));
    info.put("scheme", mPlayer.urlInfo().getScheme()).put("domain", mPlayer.urlInfo().getHost());
    info.put("play_format", mPlayer.formatName());
    info.put("app", path.app).put("id", path.id).put("suffix", path.suffix);

    const auto trace = mPlayer.streamInfo().getCommonTrace();
    std::vector<std::string> policies;
    for (const int32_t id : trace.mirelle_device_policy_ids.value()) policies.push_back(std::to_string(id));
    if (!policies.empty()) info.put("mirelle_device_policy_ids", TesselUtils::join(policies, ","));
    return info.toString();
}

StreamPath StreamPath::of(std::string_view url) {
    constexpr std::string_view kMark = "stream-";
    constexpr std::string_view kDigits = "0123456789";
    // Both cut the front off the text: up to and including the mark, and up to the given place.
    const auto skipPast = [&](std::string_view mark) {
        const size_t place = url.find(mark);
        if (place != url.npos) url.remove_prefix(place + mark.size());
        return place != url.npos;
    };
    const auto take = [&](size_t end) {
        const std::string front(url.substr(0, end));
        url.remove_prefix(front.size());
        return front;
    };

    skipPast("://");
    if (!skipPast("/")) return {};
    const std::string app = take(url.find('/'));
    while (skipPast(kMark)) {
        const std::string id = take(url.find_first_not_of(kDigits));
        if (id.empty()) continue;
        return {app, id, url.starts_with('_') ? take(url.find_first_of("/.")).substr(1) : ""};
    }
    return {};
}

}  // namespace tesselplayer::orvane
