#include "api/HostTexts.h"

#include <span>
#include <utility>

#include "api/PublicChoices.h"
#include "api/common/ValueText.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::orvane {

using namespace module;
using base::TesselJSONArray;
using base::TesselJSONObject;

namespace {

TesselJSONObject nest(std::string_view key, const TesselJSONObject& value) {
    return TesselJSONObject().put(key, value);
}

TesselJSONObject describeLine(int32_t logId, const OrvaneStreamData& data, const OrvaneStream& stream) {
    TesselJSONObject settings;
    settings.put("vbitrate", static_cast<int32_t>(stream.bitrate));
    settings.put("SuggestFormat", formatToString(toInternal(data.defaultFormat)));
    settings.put("SuggestProtocol", protocolToString(toInternal(data.defaultProtocol)));
    if (stream.extraParams) settings.merge(TesselJSONObject(stream.extraParams), true);

    TesselJSONObject line = nest("sdk_params", settings);
    const TesselFormat format = toInternal(stream.format);
    if (toPublic(format) == stream.format) {
        line.put(formatToString(format), fieldValue(stream.url));
    } else {
        TESSEL_LOGW(logId, "unsupport format.");
    }
    return line;
}

}  // namespace

std::string describeStream(const std::string& url) {
    return nest("data", nest("origin", nest("main", TesselJSONObject().put("flv", url)))).toString();
}

std::string describeStream(int32_t logId, const OrvaneStreamData& streamData) {
    TesselJSONObject resolutions;
    const auto addLine = [&](TesselLevel level, const OrvaneStream* streams, uint64_t count) {
        for (const OrvaneStream& stream : std::span(streams, streams ? count : 0)) {
            const TesselJSONObject line = nest(levelToString(level), describeLine(logId, streamData, stream));
            resolutions.merge(nest(resolutionToString(toInternal(stream.resolution)), line), true);
        }
    };
    addLine(TesselLevel::MAIN, streamData.mainStreamList, streamData.mainStreamCount);
    addLine(TesselLevel::BACKUP, streamData.backupStreamList, streamData.backupStreamCount);

    const auto automatic = TesselJSONObject().put("enable", int32_t{streamData.enableABR});
    return nest("common", nest("auto", automatic)).put("data", resolutions).toString(4);
}

TesselConfig::HostIpMap parseHostIpMap(int32_t logId, const std::string& json) {
    const TesselJSONObject hosts(json);
    if (hosts.empty()) TESSEL_LOGW(logId, "hostIpMapJsonString is invalid.");

    TesselConfig::HostIpMap map;
    for (const std::string& host : hosts.keys()) {
        const TesselJSONArray addresses = hosts.isArray(host) ? hosts.optJSONArray(host) : TesselJSONArray();
        if (host.empty()) {
            TESSEL_LOGW(logId, "host is empty.");
        } else if (addresses.empty()) {
            TESSEL_LOGW(logId, "ipList is empty.");
        } else {
            map[host] = addresses.toStringList();
        }
    }
    return map;
}

std::string summarizeCrossTalk(const std::string& json, int64_t nowMs) {
    constexpr std::pair<const char*, const char*> kTexts[] = {
        {"biz_domain", "biz_domain"},
        {"block_name", "block_name"},
        {"page_name", "pageName"},
        {"player_view_tree_info", "playerViewTreeInfo"},
    };
    enum CrossTalkType : int32_t { kUnknown = -1, kBothLive, kNotBothLive };

    const TesselJSONObject account(json);
    TesselJSONObject summary;
    summary.put("happened_time", nowMs).put("is_cross", int32_t{account.has("enginehash")});
    for (const auto& [from, to] : kTexts) {
        if (account.has(from)) summary.put(to, account.optString(from, kNoText));
    }
    if (account.has("crosstalk_info_list")) {
        const TesselJSONArray players = account.optJSONArray("crosstalk_info_list");
        const auto isLive = [&](size_t i) { return players.optJSONObject(i).optBool("islive", false); };
        const CrossTalkType type = isLive(0) && isLive(1) ? kBothLive : kNotBothLive;
        summary.put("cross_talk_type", players.size() < 2 ? kUnknown : type);
    }
    return summary.toString();
}

}  // namespace tesselplayer::orvane
