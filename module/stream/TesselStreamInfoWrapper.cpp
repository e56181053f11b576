#include "module/stream/TesselStreamInfoWrapper.h"

#include <algorithm>
#include <vector>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "core/base/TesselURL.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

using base::TesselJSONArray;
using base::TesselJSONObject;
using base::TesselURL;
using base::TesselUtils;
using SDKParam = StreamDataResolutionLevelSDKParam;

namespace {

int32_t vbitrateOf(const SDKParam& settings, TesselResolution resolution) {
    const int32_t bitrate = settings.vbitrate;
    return resolution == TesselResolution::ORIGIN && bitrate <= 0 ? settings.TargetOriginBitRate : bitrate;
}

// The address of another resolution with what the player added to the one it chose.
std::string representationUrl(const std::string& address, const TesselURLInfo& player, bool useLocalProxy) {
    // These belong to the one address that the player opens.
    constexpr const char* kOwnQueries[] = {"t_id", "abr_pts", "_session_id", "discard_max_temporal_id_offset",
                                           "discard_interval"};
    TesselURLInfo url = player;
    url.clearQueries();
    url.setUrl(address);
    url.setPort(player.getPort());
    url.setIp(player.getIp());
    TesselURLInfo::Values added = player.getQueries();
    for (const char* key : kOwnQueries) added.erase(key);
    url.appendQuery(added, false);
    return useLocalProxy ? proxyUrlOf(url.buildUrl(false, true, true)) : url.buildUrl(true, true, true);
}

// By server and path: a query may hold a token.
std::vector<std::string> addressesIn(const TesselStreamInfo& info) {
    std::vector<std::string> addresses;
    for (const StreamDataResolution& resolution : info.data.resolutions) {
        for (const StreamDataResolutionLevel* line : {&resolution.main, &resolution.backup}) {
            if (const TesselURL url(line->flv); url.isValid())
                addresses.push_back(url.host + ':' + url.port + url.path);
        }
    }
    return addresses;
}

}  // namespace

TesselStreamInfoWrapper::TesselStreamInfoWrapper() : mInfo(std::make_shared<TesselStreamInfo>()) {}

bool TesselStreamInfoWrapper::change(const std::function<bool(TesselStreamInfo&)>& apply) {
    auto next = std::make_shared<TesselStreamInfo>(*getStreamInfo());
    if (!apply(*next)) return false;
    mInfo.set(std::move(next));
    return true;
}

bool TesselStreamInfoWrapper::setStreamData(std::string text) {
    return change([&](TesselStreamInfo& info) { return info.setStreamData(std::move(text)); });
}

void TesselStreamInfoWrapper::reset() {
    const base::TesselScopeTimer timer(base::TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(this));
    change([](TesselStreamInfo& info) {
        info.forgetStreamData();
        return true;
    });
}

bool TesselStreamInfoWrapper::disableResolution(TesselResolution resolution) {
    return change([&](TesselStreamInfo& info) {
        StreamDataResolution& record = info.data.at(resolution);
        if (record.getResolution() != resolution || !record.isValid()) return false;
        record.fromJSON(TesselJSONObject::EMPTY());
        return true;
    });
}

void TesselStreamInfoWrapper::setSDKParam(TesselResolution resolution, TesselLevel level,
                                          std::shared_ptr<const SDKParam> settings) {
    change([&](TesselStreamInfo& info) {
        info.data.at(resolution).at(level).setSDKParam(std::move(settings));
        return true;
    });
}

std::string TesselStreamInfoWrapper::getUrl(TesselResolution resolution, TesselLevel level,
                                            TesselFormat format) const {
    if (resolution == TesselResolution::NONE) {
        TESSEL_LOGW(this, "resolution is NONE");
        return {};
    }
    if (level == TesselLevel::NONE) {
        TESSEL_LOGW(this, "level is NONE");
        return {};
    }
    if (resolution == TesselResolution::AO) format = TesselFormat::FLV;
    if (format == TesselFormat::NONE) {
        TESSEL_LOGW(this, "format is NONE");
        return {};
    }
    return getStreamInfo()->data.at(resolution).at(level).getAddress(format);
}

bool TesselStreamInfoWrapper::hasLevel(TesselResolution resolution, TesselLevel level) const {
    if (level != TesselLevel::MAIN && level != TesselLevel::BACKUP) return false;
    const auto info = getStreamInfo();
    const StreamDataResolution& record = info->data.at(resolution);
    const StreamDataResolutionLevel& line = record.at(level);
    if (!record.isValid() || !line.isValid()) return false;
    for (const std::string* address : {&line.flv.value(), &line.hls.value(), &line.vantel.value()}) {
        if (!address->empty()) return TesselURL(*address).isValid();
    }
    return false;
}

bool TesselStreamInfoWrapper::hasResolution(TesselResolution resolution, TesselLevel level) const {
    if (resolution == TesselResolution::NONE) return false;
    if (level != TesselLevel::NONE) return hasLevel(resolution, level);
    return hasLevel(resolution, TesselLevel::MAIN) || hasLevel(resolution, TesselLevel::BACKUP);
}

bool TesselStreamInfoWrapper::hasAnyStream() const {
    return std::ranges::any_of(kResolutionQualityOrder, [this](TesselResolution resolution) {
        return hasResolution(resolution, TesselLevel::NONE);
    });
}

bool TesselStreamInfoWrapper::isSameStream(const TesselStreamInfoWrapper& other) const {
    const auto own = addressesIn(*getStreamInfo()), others = addressesIn(*other.getStreamInfo());
    return getStream() == other.getStream() && std::ranges::find_first_of(own, others) != own.end();
}

std::shared_ptr<const SDKParam> TesselStreamInfoWrapper::getSDKParam(TesselResolution resolution,
                                                                     TesselLevel level) const {
    return getStreamInfo()->data.at(resolution).at(level).getSDKParam();
}

int32_t TesselStreamInfoWrapper::getGop(TesselResolution resolution, TesselLevel level) const {
    const auto settings = getSDKParam(resolution, level);
    return settings->isValid() ? settings->gop.value() : 0;
}

std::string TesselStreamInfoWrapper::getVCodec(TesselResolution resolution, TesselLevel level) const {
    return getSDKParam(resolution, level)->VCodec;
}

bool TesselStreamInfoWrapper::isSDKParamFlagSet(TesselResolution resolution, TesselLevel level) const {
    return getSDKParam(resolution, level)->drType.value() == "hdr";
}

int32_t TesselStreamInfoWrapper::getVBitrate(TesselResolution resolution, TesselLevel level) const {
    return vbitrateOf(*getSDKParam(resolution, level), resolution);
}

std::string TesselStreamInfoWrapper::getResolutionText(TesselResolution resolution, TesselLevel level) const {
    return getSDKParam(resolution, level)->resolution;
}

std::string TesselStreamInfoWrapper::getQuery() const {
    const TesselJSONObject query = getQueryObject();
    std::string text;
    for (const std::string& key : query.keys()) {
        if (!text.empty()) text += "&";
        text.append(key).append("=").append(query.optString(key, ""));
    }
    return text;
}

std::string TesselStreamInfoWrapper::getLine(TesselLevel level) const {
    const auto info = getStreamInfo();
    if (level == TesselLevel::MAIN) return info->common.lines.main;
    if (level == TesselLevel::BACKUP) return info->common.lines.backup;
    return {};
}

int32_t TesselStreamInfoWrapper::getPushId(TesselLevel level) const {
    const auto info = getStreamInfo();
    return level == TesselLevel::BACKUP ? info->common.backup_push_id : info->common.main_push_id;
}

int32_t TesselStreamInfoWrapper::getPort(TesselFormat format, TesselLevel level,
                                         TesselProtocol protocol) const {
    const auto info = getStreamInfo();
    const StreamCommon::Port& ports =
        format == TesselFormat::RTMP ? info->common.rtmp_ports : info->common.http_ports;
    if (level != TesselLevel::MAIN && level != TesselLevel::BACKUP) return -1;
    const StreamCommon::Port::Level& line = level == TesselLevel::MAIN ? ports.main : ports.backup;
    return line.object().optInt(protocolToString(protocol), -1);
}

TesselResolution TesselStreamInfoWrapper::getResolutionTypeFromTemplate(
    const std::string& templateName) const {
    const auto info = getStreamInfo();
    const std::string& stream = info->common.stream;
    TESSEL_LOGD(this, "streamId: %s, templates: %s", stream.c_str(), templateName.c_str());
    const std::string name = "stream-" + stream + "_" + templateName;
    TESSEL_LOGD(this, "stream: %s", name.c_str());

    for (const StreamDataResolution& resolution : info->data.resolutions) {
        if (!resolution.isValid()) continue;
        for (const StreamDataResolutionLevel* line : {&resolution.main, &resolution.backup}) {
            if (!line->isValid()) continue;
            for (const std::string* address :
                 {&line->flv.value(), &line->hls.value(), &line->vantel.value()}) {
                if (address->find(name) == std::string::npos) continue;
                TESSEL_LOGD(this, "match resolution: %s, level: %s, url: %s", resolution.name().c_str(),
                            line->name().c_str(), TesselURL::withoutCredentials(*address).c_str());
                return resolution.getResolution();
            }
        }
    }
    TESSEL_LOGW(this, "can't match resolution");
    return TesselResolution::NONE;
}

int32_t TesselStreamInfoWrapper::getShortEdgeForResolution(TesselResolution resolution) const {
    const auto settings = getSDKParam(resolution, TesselLevel::MAIN);
    const std::string& size = settings->resolution;
    if (size.empty()) {
        TESSEL_LOGW(this, "resolution is empty");
        return -1;
    }
    const auto edges = TesselUtils::split(size, "x");
    if (edges.size() != 2) {
        TESSEL_LOGW(this, "invalid resolution: %s", size.c_str());
        return -1;
    }
    return std::min(TesselUtils::toInt(edges[0], 0), TesselUtils::toInt(edges[1], 0));
}

std::string TesselStreamInfoWrapper::getFirstPathSegment(TesselFormat format, TesselLevel level) const {
    for (const TesselResolution resolution : kResolutionQualityOrder) {
        const TesselURL url(getUrl(resolution, level, format));
        if (!url.isValid()) continue;
        const auto segments = TesselUtils::split(url.path, "/");  // the path begins with one
        if (segments.size() >= 2 && !segments[1].empty()) return segments[1];
    }
    return {};
}

TesselJSONObject TesselStreamInfoWrapper::getPushClientInfo(TesselLevel level) const {
    TesselJSONObject client;
    if (!hasLevel(TesselResolution::ORIGIN, level)) return client;
    const auto settings = getSDKParam(TesselResolution::ORIGIN, level);
    std::string size = settings->resolution;
    std::ranges::replace(size, 'x', '*');
    client.put("push_client_resolution", size);
    client.put("push_client_codec_type", settings->VCodec.value());
    return client;
}

std::string TesselStreamInfoWrapper::getBrevanMPD(TesselResolution resolution, TesselLevel level,
                                                  const TesselURLInfo& urlInfo, std::string& defaultUrl,
                                                  bool useLocalProxy, int32_t altAbrPts) const {
    std::vector<TesselJSONObject> representations;
    int32_t defaultIndex = 0;
    int32_t gopDuration = 0;
    for (const TesselResolution candidate : kResolutionQualityOrder) {
        if (candidate == TesselResolution::MD || candidate == TesselResolution::AO) continue;
        if (!hasLevel(candidate, level)) continue;
        const std::string address = getUrl(candidate, level, TesselFormat::FLV);
        const auto settings = getSDKParam(candidate, level);
        if (!TesselURL(address).isValid() || !settings->isValid()) continue;

        const std::string url = representationUrl(address, urlInfo, useLocalProxy);
        TESSEL_LOGD(this, "brevan resolution: %s url: %s", resolutionToString(candidate),
                    TesselURL::withoutCredentials(url).c_str());
        const auto id = static_cast<int32_t>(representations.size());
        if (candidate == resolution) {
            defaultIndex = id;
            defaultUrl = url;
        }
        if (gopDuration == 0 && settings->gop.hasValue() && settings->gop > 0) gopDuration = settings->gop;
        representations.emplace_back()
            .put("id", id)
            .put("qualityType", resolutionToString(candidate))
            .put("url", url)
            .put("format", "flv")
            .put("hidden", 0)
            .put("enableAdaptive", 0)
            .put("codec", settings->VCodec.value())
            .put("bitrate", vbitrateOf(*settings, candidate));
    }
    for (size_t id = 0; id < representations.size(); ++id)
        representations[id].put("defaultSelect", static_cast<int32_t>(id) == defaultIndex ? 1 : 0);

    TesselJSONObject adaptationSet;
    adaptationSet.put("defaultIndex", defaultIndex)
        .put("gopDuration", gopDuration)
        .put("representation", TesselJSONArray().add(std::move(representations)));
    if (altAbrPts != -1) adaptationSet.put("defaultAbrPts", altAbrPts);
    TesselJSONObject manifest;
    manifest.put("version", "1.0").put("adaptationSet", std::move(adaptationSet));
    return manifest.toString();
}

const std::pair<std::string, std::string>& TesselStreamInfoWrapper::getDefaultURLInfo() {
    static const auto* const kEmpty = new std::pair<std::string, std::string>;
    return *kEmpty;
}

}  // namespace tesselplayer::module
