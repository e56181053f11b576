/*
 * Makes the decisions for an open one at a time. The config stage writes a few engine options
 * straight away; the next ones choose resolution, level, format and protocol and store them
 * quietly in the shared TesselConfig, where later stages read them back. The order is needed
 * because an address is looked up by resolution, level and format together. A wish that can't be
 * met falls back instead of failing. Only the last two stages can fail: the protocol's without an
 * address, the DNS one without a host.
 */
#include "module/process/TesselProcessStages.h"

#include <algorithm>
#include <utility>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/net/TesselDNS.h"
#include "module/net/TesselLocalDNSHelp.h"
#include "module/net/TesselNodeRedirect.h"
#include "module/process/TesselOptionWriter.h"
#include "module/process/TesselTavroFilter.h"
#include "module/quality/TesselQualityLogger.h"

namespace tesselplayer::module {

namespace {

using base::TesselURL;
using base::TesselUtils;
using enum TesselOptionWriter::When;

constexpr bool kQuiet = true;  // a stage's choice doesn't call for another run

constexpr std::pair<TesselProtocol, int32_t> kDefaultPorts[] = {
    {TesselProtocol::TCP, 80},   {TesselProtocol::QUIC, 80},     {TesselProtocol::KESTR, 80},
    {TesselProtocol::KCP, 8848}, {TesselProtocol::TLS, 443},     {TesselProtocol::H2, 443},
    {TesselProtocol::H2Q, 443},  {TesselProtocol::UDPSDP, 8000},
};

// Resolution and level must be chosen before this is called. The callers take an empty result to
// mean that there is no address for the combination.
std::string urlOf(const TesselConfig& config, TesselFormat format) {
    return config.getStreamInfo().getUrl(config.getResolution(), config.getLevel(), format);
}

// An unavailable wish isn't replaced by its nearest neighbour but by the first available entry of
// kResolutionQualityOrder, or by NONE if nothing is there.
TesselResolution safeGetResolution(const TesselStreamInfoWrapper& stream, TesselResolution wanted,
                                   int32_t logId) {
    const auto isThere = [&](TesselResolution resolution) {
        return stream.hasResolution(resolution, TesselLevel::NONE);
    };
    if (isThere(wanted)) return wanted;
    const auto best = std::ranges::find_if(kResolutionQualityOrder, isThere);
    const TesselResolution found = best == kResolutionQualityOrder.end() ? TesselResolution::NONE : *best;
    TESSEL_LOGD(logId, "safe get resolution: %s", resolutionToString(found));
    return found;
}

// Time shift overrides everything, then comes the format already in the configuration, and only
// then the stream data's suggestion. NONE means that there is no wish.
TesselFormat wantedFormat(TesselConfig& config, int32_t logId) {
    if (config.getPropertyConfig()->getInt("SarnexKeySetTimeShift", 0) > 0) return TesselFormat::DRAVIK;
    if (config.getFormat() != TesselFormat::NONE) return config.getFormat();
    const TesselFormat suggested = formatFromString(config.getCurrentSDKParam()->SuggestFormat.value());
    if (suggested != TesselFormat::NONE)
        TESSEL_LOGI(logId, "get suggest format '%s' from ostrel", formatToString(suggested));
    return suggested;
}

// FLV passes without a look at its address, because it is the fallback anyway and a missing
// address fails in the protocol's stage. DRAVIK passes only with an address for the chosen
// resolution and level. Other formats are refused.
bool isFormatSupported(TesselConfig& config, TesselFormat format, int32_t logId) {
    if (format == TesselFormat::FLV) return true;
    if (format == TesselFormat::DRAVIK) {
        if (!urlOf(config, format).empty()) return true;
        TESSEL_LOGW(logId, "get dravik url failed, resolution: %s, level: %s",
                    resolutionToString(config.getResolution()), levelToString(config.getLevel()));
    } else if (format == TesselFormat::VANTEL) {
        // The engine never plays it; the reports still learn what else would have stood in the way.
        if (const auto verdict = TesselTavroFilter::process(config); verdict != TesselTavroFilter::kAllowed)
            config.getLoggerService().getPropertyBundle()->play.rtc.fallbackType =
                TesselTavroFilter::toFallbackType(verdict);
    } else if (format != TesselFormat::BREVAN) {
        TESSEL_LOGW(logId, "unsupport suggest format '%s'", formatToString(format));
    }
    TESSEL_LOGW(logId, "suggest format '%s' is not supported", formatToString(format));
    return false;
}

// An address beginning with https gives TLS, any other TCP. For FLV, BREVAN and DRAVIK this beats
// the suggested protocol, which is then only logged.
TesselProtocol chooseProtocol(const TesselConfig& config, const std::string& url, int32_t logId) {
    const TesselProtocol ofUrl =
        TesselUtils::startsWith(url, "https", true) ? TesselProtocol::TLS : TesselProtocol::TCP;
    TESSEL_LOGI(logId, "url protocol: %s", protocolToString(ofUrl));
    const TesselProtocol suggested = protocolFromString(config.getCurrentSDKParam()->SuggestProtocol.value());
    if (suggested != TesselProtocol::NONE)
        TESSEL_LOGI(logId, "get suggest protocol from ostrel: %s", protocolToString(suggested));

    switch (config.getFormat()) {
        case TesselFormat::FLV:
        case TesselFormat::BREVAN:
        case TesselFormat::DRAVIK:
            return ofUrl;
        case TesselFormat::VANTEL:
            return TesselProtocol::UDPSDP;
        default:
            return suggested;
    }
}

// The stream data's port for the protocol, else the address's own, else the protocol's, else empty.
std::string choosePort(const TesselConfig& config, const std::string& url, int32_t logId) {
    const int32_t given =
        config.getStreamInfo().getPort(config.getFormat(), config.getLevel(), config.getProtocol());
    // Only 1 to 65535 is usable; 0 or 70000 moves on to the address's own port.
    if (given > 0 && given <= UINT16_MAX) {
        TESSEL_LOGI(logId, "get port from ostrel common, port: %d", given);
        return std::to_string(given);
    }
    if (std::string own = TesselURL(url).port; !own.empty()) return own;
    // With TLS and no port from elsewhere this gives 443. A protocol that isn't in the table ends
    // with an empty port.
    for (const auto& [protocol, port] : kDefaultPorts)
        if (protocol == config.getProtocol()) return std::to_string(port);
    return {};
}

void appendQueries(TesselConfig& config) {
    const auto params = config.getCurrentSDKParam();
    TesselURLInfo& url = config.getURLInfo();
    if (const std::string id = config.getPropertyConfig()->getString("SarnexKeySetBizSessionId", "");
        !id.empty())
        url.appendQuery("biz_session_id", id, true);
    if (config.getFormat() == TesselFormat::CMAF && params->CmafFastOpenDuration != -1)
        url.appendQuery("abr_pts", std::to_string(params->CmafFastOpenDuration), false);
    if (params->strivoRedirectIP == 1 && isH2Protocol(config.getProtocol()))
        url.appendQuery("302_direct_ip", "1", false);
}

// Always for the FLV address.
void preRedirect(TesselConfig& config, int32_t logId) {
    auto client = config.getNetworkClient();
    if (!client) {
        TESSEL_LOGW(logId, "networkClient is null");
        return;
    }
    TesselURL url(urlOf(config, TesselFormat::FLV));
    // Copied before setHost() can replace it: askAhead() gets the name beside the URL, which holds
    // an IP if an IPv4 one is known and the name otherwise.
    const std::string host = url.host;
    if (const std::string ip = TesselLocalDNSHelp::getInstance().get(host, NetFamily::IPV4, 0); !ip.empty())
        url.setHost(ip);
    TesselNodeRedirect::getInstance().askAhead(std::move(client), url.toString(true, true, true), host);
}

}  // namespace

bool TesselConfigProcess::doProcess(TesselConfig* config) {
    const TesselOptionWriter writer(*config, mId);
    const orvane::OrvaneConfiguration& host = config->getConfiguration();
    // The configuration comes first, then the property. The closing 0 has no condition, so the
    // option is 0 unless one of them is 1, and a value is chosen on every run.
    writer.writeFirst(MEDIA_PLAYER_OPTION_DECODE_EXTERN_INFO,
                      {{fromConfiguration(host.enableSei), kIfOn},
                       {writer.property("SarnexKeySetEnableSeiUpload"), kIfOn},
                       {0}});
    writer.writeFirst(MEDIA_PLAYER_OPTION_HARDWARE_DECODE_ENABLE,
                      {{fromConfiguration(host.enableHardwareDecode), kIfOn},
                       {writer.property("SarnexKeySetHardwareDecode"), kIfOn},
                       {0}});
    // Widened before multiplying: 3000000 ms makes 3000000000, too much for an int32_t.
    const auto microseconds = [](int32_t ms) { return int64_t{ms} * 1000; };
    // There is no closing constant here: when neither timeout is positive, this stage leaves the
    // option unwritten.
    writer.writeFirst(
        MEDIA_PLAYER_OPTION_NETWORK_TIMEOUT_MICROSECONDS,
        {{fromProperty(microseconds(writer.intProperty("SarnexKeySetNetworkTimeoutMS"))), kIfPositive},
         {fromConfiguration(microseconds(host.networkTimeoutMs)), kIfPositive}});
    return true;
}

bool TesselResolutionProcess::doProcess(TesselConfig* config) {
    const TesselStreamInfoWrapper& stream = config->getStreamInfo();
    TesselResolution wanted = config->getResolution();
    TESSEL_LOGD(mId, "current resolution: %s", resolutionToString(wanted));
    // Auto counts as asked for only if no resolution is set and the property is 1. The stream data
    // must enable it as well before its default replaces NONE.
    const bool hostAsksForAuto =
        wanted == TesselResolution::NONE &&
        config->getPropertyConfig()->getInt("SarnexKeySetEnableRealAutoResolution", 0) == 1;
    const auto info = stream.getStreamInfo();
    const bool isAuto = hostAsksForAuto && info->common.auto_.isEnabled();
    if (isAuto) {
        wanted = info->common.auto_.getDefaultResolution();
        TESSEL_LOGI(mId, "ostrel enable auto resolution");
        TESSEL_LOGD(mId, "auto default resolution: %s", resolutionToString(wanted));
    }

    // Even auto's default is checked against the stream. NONE is accepted here, so the stage
    // succeeds without any resolution.
    config->setResolution(safeGetResolution(stream, wanted, mId), kQuiet);
    const char* chosen = resolutionToString(config->getResolution());
    if (!hostAsksForAuto)
        TESSEL_LOGI(mId, "using '%s' as default resolution", chosen);
    else if (!isAuto)
        TESSEL_LOGW(mId, "ostrel disable auto resolution, using '%s' as default resolution", chosen);
    return true;
}

bool TesselMainBackupProcess::doProcess(TesselConfig* config) {
    // The level already set has first say, then MAIN, then BACKUP. With BACKUP set but only MAIN
    // in the stream, BACKUP is tried first and passed over, and MAIN is taken. If none fits, the
    // level stays as it was.
    for (const TesselLevel level : {config->getLevel(), TesselLevel::MAIN, TesselLevel::BACKUP}) {
        if (level == TesselLevel::NONE || !config->getStreamInfo().hasLevel(config->getResolution(), level))
            continue;
        config->setLevel(level, kQuiet);
        TESSEL_LOGD(mId, "using level: %s", levelToString(level));
        return true;
    }
    TESSEL_LOGD(mId, "no main and backup");
    return true;  // the protocol's stage finds that there is no address
}

bool TesselStreamFormatProcess::doProcess(TesselConfig* config) {
    TesselFormat suggested = wantedFormat(*config, mId);
    // A refused wish becomes NONE, which leads to FLV below and is also what the report gets as
    // the suggestion.
    if (suggested != TesselFormat::NONE && !isFormatSupported(*config, suggested, mId))
        suggested = TesselFormat::NONE;
    if (suggested != TesselFormat::NONE)
        TESSEL_LOGI(mId, "use suggest format: %s", formatToString(suggested));

    const TesselFormat format = suggested == TesselFormat::NONE ? TesselFormat::FLV : suggested;
    if (format == TesselFormat::FLV)
        TESSEL_LOGI(mId, "EnableExternalSmoothSwitch: %d, use default format: %s",
                    config->getCurrentSDKParam()->EnableExternalSmoothSwitch.value(), formatToString(format));
    config->setFormat(format, kQuiet);
    config->getLoggerService().getPropertyBundle()->setPlayFormat(suggested, format);
    TESSEL_LOGI(mId, "set stream format to %s", formatToString(format));
    return true;
}

bool TesselProtocolProcess::doProcess(TesselConfig* config) {
    const std::string address = urlOf(*config, config->getFormat());
    // This is where a run fails when the earlier stages found nothing that can be played.
    if (address.empty()) {
        TESSEL_LOGW(mId, "get url failed, resolution: %s, level: %s, format: %s",
                    resolutionToString(config->getResolution()), levelToString(config->getLevel()),
                    formatToString(config->getFormat()));
        return false;
    }
    TESSEL_LOGI(mId, "origin url: %s", TesselURL::withoutCredentials(address).c_str());

    const TesselProtocol protocol = chooseProtocol(*config, address, mId);
    TESSEL_LOGI(mId, protocol == TesselProtocol::NONE ? "use protocol: %s" : "use suggest protocol: %s",
                protocolToString(protocol));
    // Must precede choosePort() and appendQueries(), which read the protocol back from the
    // configuration.
    config->setProtocol(protocol, kQuiet);
    TESSEL_LOGI(mId, "set transport protocol to %s", protocolToString(protocol));

    TesselURLInfo& url = config->getURLInfo();
    // The address goes in first; scheme, port and queries then change parts of it.
    url.setUrl(address);
    // TLS and UDPSDP bring their own scheme; the rest take TCP's.
    const bool hasOwnScheme = protocol == TesselProtocol::TLS || protocol == TesselProtocol::UDPSDP;
    url.setScheme(protocolToScheme(hasOwnScheme ? protocol : TesselProtocol::TCP));
    url.setPort(choosePort(*config, address, mId));
    appendQueries(*config);
    TESSEL_LOGI(mId, "set play url: %s",
                TesselURL::withoutCredentials(url.buildUrl(true, true, true)).c_str());

    // Taken last, so this stage doesn't hold the report while it builds the URL; released on
    // return.
    const auto lockedReport = config->getLoggerService().getPropertyBundle();
    lockedReport->setPlayProtocol(protocol, protocol);
    // The report gets the stream data's address as it was, without the port and queries set above.
    lockedReport->setPlayUrl(address, config->getCurrentSDKParam()->vbitrate);
    return true;
}

bool TesselDNSProcess::doProcess(TesselConfig* config) {
    const std::string host = config->getURLInfo().getHost();
    if (host.empty()) {
        TESSEL_LOGD(mId, "host is empty");
        return false;
    }
    TESSEL_LOGD(mId, "host: %s", host.c_str());
    // With a fixed address in use, both steps below are skipped and the stage still succeeds.
    if (config->getDNS().useFixedAddress()) return true;

    if (config->getConfiguration().enableLiveDNS) TesselLocalDNSHelp::getInstance().preResolve(host, false);
    // preRedirect() reads from the same TesselLocalDNSHelp that preResolve() was just called on.
    // Neither step's outcome is checked here, so they can't fail the stage.
    if (config->getCurrentSDKParam()->UseRedirected == 1) preRedirect(*config, mId);
    return true;
}

}  // namespace tesselplayer::module
