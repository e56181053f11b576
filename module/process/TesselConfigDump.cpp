#include "module/process/TesselConfigDump.h"

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/stream/TesselSecrets.h"

namespace tesselplayer::module {

namespace {

using base::TesselUtils;

// The values may be cookies and tokens. The text is a JSON object or header lines.
std::string headerNames(const std::string& headers) {
    if (headers.starts_with('{')) return TesselUtils::join(base::TesselJSONObject(headers).keys(), ", ");
    std::vector<std::string> names;
    for (const std::string& line : TesselUtils::split(headers, "\n")) {
        const std::string name = line.substr(0, line.find(':'));
        const bool isName = name.size() < line.size() && name.find_first_of(" \"={}") == name.npos;
        if (isName) names.push_back(name);
    }
    return TesselUtils::join(names, ", ");
}

void dumpCommon(const TesselStreamInfoWrapper& stream, int32_t logId) {
    const base::TesselJSONObject common = stream.getStreamInfo()->common.object();
    const std::pair<const char*, std::string> values[] = {
        {"app_id", stream.getAppId()},
        {"session_id", stream.getSessionId()},
        {"stream", stream.getStream()},
        {"stream_mode", stream.getStreamMode()},
        {"ts", std::to_string(stream.getTs())},
        {"common_trace", stream.getCommonTrace().object().toString()},
        {"common_sdk_params", stream.getCommonSDKParams()},
        {"rule_ids", stream.getRuleIds()},
        {"header", headerNames(stream.getHeader())},
        {"query", stream.getQuery()},
        {"http_ports", common.optString("http_ports", "")},
        {"auto", common.optString("auto", "")},
        {"lines", common.optString("lines", "")},
        {"version", common.optString("version", "")},
    };
    for (const auto& [name, value] : values)
        TESSEL_LOGD(logId, "common.%s: %s", name, textForLog(value).c_str());
}

void dumpLine(const TesselStreamInfoWrapper& stream, TesselResolution resolution, TesselLevel level,
              int32_t logId) {
    const auto url = [&](TesselFormat format) { return stream.getUrl(resolution, level, format); };
    const std::pair<const char*, std::string> values[] = {
        {"flv", url(TesselFormat::FLV)},
        {"vantel", url(TesselFormat::VANTEL)},
        {"dravik", url(TesselFormat::DRAVIK)},
        {"gop", std::to_string(stream.getGop(resolution, level))},
        {"VCodec", stream.getVCodec(resolution, level)},
        {"vbitrate", TesselUtils::groupDigits(stream.getVBitrate(resolution, level), '\'')},
        {"resolution", stream.getResolutionText(resolution, level)},
    };
    for (const auto& [name, value] : values)
        TESSEL_LOGD(logId, "data.%s.%s %s: %s", resolutionToString(resolution), levelToString(level), name,
                    textForLog(value).c_str());
}

}  // namespace

void dumpConfig(const TesselConfig& config, int32_t logId) {
    if (!base::TesselLog::isWanted(base::TesselLog::LogLevel::Debug)) return;
    TESSEL_LOGD(logId, "========== SarnexConfig ==========");
    TESSEL_LOGD(logId, "sarnex_config: %s", config.getConfiguration().toString());
    TESSEL_LOGD(logId, "========== TesselStreamInfo ==========");
    const TesselStreamInfoWrapper& stream = config.getStreamInfo();
    dumpCommon(stream, logId);
    for (const TesselLevel level : {TesselLevel::MAIN, TesselLevel::BACKUP})
        if (stream.hasResolution(config.getResolution(), level))
            dumpLine(stream, config.getResolution(), level, logId);
    TESSEL_LOGD(logId, "====================");
}

}  // namespace tesselplayer::module
