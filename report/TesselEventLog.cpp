#include "report/TesselEventLog.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "api/include/IAppInfoFetcher.h"
#include "api/include/OrvaneObserver.h"
#include "core/base/TesselDeviceInfo.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselNetwork.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "core/base/TesselUuid.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselVexaHooks.h"
#include "module/quality/TesselQualityLogger.h"
#include "module/stream/TesselSecrets.h"
#include "platform/library_call.h"
#include "report/Tallyx.h"
#include "report/Tickvane.h"

namespace tesselplayer::module {

namespace {

using base::TesselDeviceInfo;
using base::TesselJSONObject;
using depend::Tickvane;

enum ReportSetting : int32_t { kTallyx, kTickvane, kBoth };

constexpr int64_t kParamsRefreshIntervalMs = 10000;  // in reduced reports

// The keys that the remote setting can choose from, by the number of their bit.
constexpr std::string_view kEventKeyList[] = {
    "playing",         "session_start", "play_stop",          "start_play",           "session_first_frame",
    "stream_abnormal", "session_stop",  "pull_restart_recmd", "pull_restart_success", "demux_stall",
    "retry",           "play_error",    "first_frame",        "pull_restart",         "vqscore_report",
};

constexpr const char* kLoadFigures[] = {
    "app_cpu_used_rate", "app_gpu_used_rate", "app_mem_used_mb",     "battery_state",
    "battery_level",     "temperature",       "total_mem_device_mb", "mem_device_available",
    "total_mem_used_mb", "stall_ui_rate",     "room_stay_duration",
};

std::optional<std::string> fetchAppInfo(orvane::IAppInfoFetcher& fetcher) {
    const std::unique_ptr<char, decltype(&std::free)> text(
        platform::callHost([&] { return fetcher.fetchAppInfo(); }), &std::free);
    return text ? std::optional<std::string>(text.get()) : std::nullopt;
}

std::string networkAccess() {
    constexpr int32_t kOldestGeneration = 2;
    constexpr int32_t kNewestGeneration = 5;
    const TesselNetwork& network = *TesselNetwork::getInstance();
    if (network.getNetworkType() == TesselNetwork::Wifi) return "wifi";
    if (network.getNetworkType() != TesselNetwork::Cellular) return "unknow";
    const int32_t generation = network.getMobileSubtype();
    return generation >= kOldestGeneration && generation <= kNewestGeneration
               ? std::to_string(generation) + "g"
               : "mobile";
}

// Under reduced sampling only the summaries of an ordinary viewer are wanted.
bool isSampledOut(const StreamDataResolutionLevelSDKParam& params, const std::string& eventKey) {
    if (params.ReduceSampleLevel != 1) return false;
    return eventKey.empty() || (params.IsVIP == 0 && eventKey != "session_stop" && eventKey != "play_stop");
}

}  // namespace

TesselEventLog::TesselEventLog(TesselConfig* config, orvane::Orvane* owner, int32_t id)
    : mConfig(config), mOwner(owner), mId(id) {
    TESSEL_LOGD(mId, "TesselEventLog()");
    const auto settings = TesselConfig::getGlobalCorvelConfig();
    updateReportSDKSetting(settings->mLoggerEventReportSDK.value, settings->mLoggerTickvaneClientType.value,
                           settings->mLoggerTickvaneHost.value, settings->mLoggerTickvaneClientIpUrl.value);
}

TesselEventLog::~TesselEventLog() { TESSEL_LOGD(mId, "~TesselEventLog()"); }

void TesselEventLog::updateReportSDKSetting(int32_t setting, int32_t clientType, const std::string& host,
                                            const std::string& clientIpUrl) {
    const bool isTallyxOn = setting != kTickvane;
    const bool isTickvaneOn = setting == kTickvane || setting == kBoth;
    TESSEL_LOGI(mId, "mEnableTallyxReport:%d, mEnableTickvaneReport:%d, setting:%d", isTallyxOn, isTickvaneOn,
                setting);
    std::lock_guard lock(mMutex);
    if (setting >= kTallyx && setting <= kBoth) mChannels.setting = setting;
    mChannels.isTallyxOn = isTallyxOn;
    mChannels.isTickvaneOn = isTickvaneOn;
    mChannels.tickvaneClientType = clientType;
    mChannels.tickvaneHost = host;
    mChannels.tickvaneClientIpUrl = clientIpUrl;
}

void TesselEventLog::setObserver(const std::shared_ptr<orvane::OrvaneObserver>& observer) {
    TESSEL_LOGI(mId, "observer: %p", static_cast<void*>(observer.get()));
    std::lock_guard lock(mMutex);
    mObserver = observer;
}

void TesselEventLog::reportMonitorLog(TesselJSONObject event, const std::string& logType) {
    if (event.empty()) {
        TESSEL_LOGW(mId, "event is empty");
        return;
    }
    const std::string eventKey = event.optString("event_key", "");
    const auto params = mConfig->getCurrentSDKParam();
    const Channels channels = openChannels();
    event.put("report_sdk_type", channels.setting).put("is_tickvane_fallback", channels.isTickvaneFallback);

    const int64_t now = base::TesselTime::currentTimeMs();
    if (params->EnableReduceReportTallyx != 1 || now - mLastParamsRefreshMs >= kParamsRefreshIntervalMs) {
        mLastParamsRefreshMs = now;
        updateReportParamsSync(eventKey, channels);
    }
    addAppInfo(event, eventKey);
    const std::string text = hideCredentials(event.toString(4));

    // The channels come first: the observer may change the settings that they go by, or end the process.
    if (enableReportEvent(eventKey) && !(channels.isTallyxOn && isSampledOut(*params, eventKey))) {
        if (channels.isTallyxOn) depend::Tallyx::onEvent(logType, text);
        if (channels.isTickvaneOn) {
            Tickvane::updateNetworkAccess(networkAccess());
            Tickvane::reportEvent(text);
        }
    }
    std::unique_lock lock(mMutex);
    const auto observer = mObserver.lock();
    lock.unlock();
    if (observer) observer->onMonitorLog(mOwner, text.c_str(), "live_client_monitor_log");
}

// A transport that can't start stays off until the setting comes again.
TesselEventLog::Channels TesselEventLog::openChannels() {
    std::unique_lock lock(mMutex);
    const Channels channels = mChannels;
    lock.unlock();
    if (!channels.isTickvaneOn || makeSureTickvaneInited(channels)) return channels;

    if (!channels.isTallyxOn) TESSEL_LOGW(mId, "Tickvane init failed. back to tallyx");
    lock.lock();
    mChannels.isTickvaneOn = false;
    mChannels.isTallyxOn = mChannels.isTickvaneFallback = true;
    return mChannels;
}

bool TesselEventLog::makeSureTickvaneInited(const Channels& channels) {
    if (Tickvane::isInited()) return true;
    const auto fetcher = mConfig->getAppInfoFetcher();
    const std::optional<std::string> text = fetcher ? fetchAppInfo(*fetcher) : std::nullopt;
    const TesselJSONObject appInfo = text ? TesselJSONObject(*text) : TesselJSONObject();
    if (appInfo.empty()) {
        TESSEL_LOGW(mId, "%s, init failed!",
                    !fetcher ? "no appInfoFetcher"
                    : !text  ? "no appInfo"
                             : "empty appInfo");
        return false;
    }

    depend::TickvaneConfig config;
    config.client = channels.tickvaneClientType;
    config.host = channels.tickvaneHost;
    config.clientIpUrl = channels.tickvaneClientIpUrl;
    config.appID = appInfo.optString("app_id", "");
    config.appVersion = appInfo.optString("app_version", "");
    config.userID = appInfo.optString("uid", "");
    config.deviceID = appInfo.optString("did", "");
    config.os_name = TesselDeviceInfo::getOsName();
    config.os_version = TesselDeviceInfo::getOsVersion();
    config.device_model = TesselDeviceInfo::getModel();
    config.device_brand = TesselDeviceInfo::getBrand();
    config.instanceID = base::TesselUuid::generate().toString("");
    TESSEL_LOGD(mId, "init sdk with config:%s", config.toString().c_str());
    return Tickvane::init(config);
}

void TesselEventLog::updateReportParamsSync(const std::string& eventKey, const Channels& channels) {
    const bool wantsFresh = eventKey == "playing" || eventKey == "play_stop" || eventKey == "first_frame" ||
                            eventKey == "render_stall";
    const auto fetcher = mConfig->getAppInfoFetcher();
    if (!fetcher || !(wantsFresh || mAppInfo.empty())) return;
    const std::optional<std::string> text = fetchAppInfo(*fetcher);
    if (!text) {
        TESSEL_LOGD(mId, "%s: appInfo is empty", eventKey.c_str());
        return;
    }
    TesselJSONObject appInfo(*text);
    if (appInfo.empty()) {
        TESSEL_LOGW(mId, "invalid appInfo: %s", TesselJSONObject::describeFault(*text).c_str());
        return;
    }
    if (channels.isTickvaneOn && appInfo.has("uid")) Tickvane::updateUserId(appInfo.optString("uid", ""));
    if (mResolutionStrategyInfo.empty())
        mResolutionStrategyInfo = appInfo.optJSONObject("resolution_strategy_info");
    appInfo.remove("resolution_strategy_info");
    mAppInfo = std::move(appInfo);
}

void TesselEventLog::addAppInfo(TesselJSONObject& event, const std::string& eventKey) {
    if (!mAppInfo.empty()) {
        event.merge(mAppInfo, true);
        if (mConfig->getCorvelConfig()->mPlovikSetLiveBaseNew.value != 0) fillCommonParams();
    }
    if (mResolutionStrategyInfo.empty() || (eventKey != "first_frame" && eventKey != "play_stop")) return;
    constexpr const char* kKey = "approved_abr_switches";
    auto switches =
        eventKey == "play_stop" && event.isArray(kKey) ? event.optJSONArray(kKey) : base::TesselJSONArray();
    event.put(kKey, switches.add(mResolutionStrategyInfo));
}

// Tells the strategy engine, where there is one, how loaded the device is.
void TesselEventLog::fillCommonParams() {
    constexpr int32_t kDeviceLoadEvent = 408;
    TesselJSONObject load;
    load.put("client_timestamp", base::TesselTime::currentTimeMs());
    load.put("live_vv_session_id", mConfig->getLoggerService().getPropertyBundle()->player.vvSessionId);
    for (const std::string_view key : kLoadFigures) load.put(key, mAppInfo, key);
    TesselJSONObject ignored;
    base::TesselVexaHooks::getEventExtras(ignored, 0, kDeviceLoadEvent, 0, &load);
}

bool TesselEventLog::enableReportEvent(const std::string& eventKey) {
    if (mConfig->getCurrentSDKParam()->EnableReportAllEventOnTallyx == 1) return true;
    if (mConfig->getPropertyConfig()->getInt("SarnexKeySetReportTallyxEnable", 0) == 0) {
        TESSEL_LOGD(mId, "failed, tallyx is disable");
        return false;
    }
    const int32_t wantedBits = mConfig->getCorvelConfig()->mEventKeyBits.value;
    if (wantedBits == 0) return true;
    const auto listed = std::ranges::find(kEventKeyList, eventKey);
    if (listed == std::end(kEventKeyList)) {
        TESSEL_LOGI(mId, "failed, event_key '%s' is not in eventKeyList", eventKey.c_str());
        return false;
    }
    const int32_t bit = 1 << (listed - kEventKeyList);
    if (wantedBits & bit) return true;
    TESSEL_LOGD(mId, "failed, eventKeyBits '%d', keyBits: '%d', event_key: %s", wantedBits, bit,
                eventKey.c_str());
    return false;
}

}  // namespace tesselplayer::module
