// The operations for the whole process.
#include "api/include/Orvane.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <string_view>
#include <utility>

#include "api/HostTexts.h"
#include "api/OrvaneImpl.h"
#include "api/common/OrvaneNames.h"
#include "api/common/ValueText.h"
#include "core/base/Quillon.h"
#include "core/base/TesselBuildInfo.h"
#include "module/config/TesselAppInfo.h"
#include "module/config/TesselGlobalConfig.h"
#include "module/net/FerrioCallbackImpl.h"
#include "module/net/TesselFerrio.h"
#include "module/net/TesselNodeOptimize.h"
#include "module/stream/TesselSecrets.h"
#include "platform/library_call.h"
#include "platform/private_file.h"
#include "platform/shared_wait.h"
#include "platform/thread.h"
#include "report/Tallyx.h"
#include "runtime/kit/LogSink.h"

namespace tesselplayer::orvane {

using namespace module;
using namespace base;
using depend::Quillon;
using depend::Tallyx;

namespace {

template <size_t N>
std::string textOr(const char (&field)[N], const char* name, const char* fallback) {
    if (*field) return std::string(fieldValue(field));
    TESSEL_LOGW(nullptr, "%s is empty, use default value.", name);
    return fallback;
}

// A path that stands for the default lies in the library's data directory.
template <size_t N>
std::string pathOf(const char (&field)[N], const char* name, const char* defaultEnd) {
    const std::string path = textOr(field, name, OrvaneDesktopConfig::DEFAULT_ROOT_DIRECTORY);
    return path == OrvaneDesktopConfig::DEFAULT_ROOT_DIRECTORY ? TesselUtils::dataPath() + defaultEnd : path;
}

void startAnalytics(const OrvaneDesktopConfig& config, const std::string& directory) {
    Tallyx analytics;
    analytics.appid = std::to_string(config.aid);
    analytics.app_version = fieldValue(config.appVersion);
    analytics.uid = fieldValue(config.uid);
    analytics.channel = fieldValue(config.channel);
    analytics.db_dir = directory + "/tallyx";
    analytics.auto_device_id = config.autoRegisterDeviceId;
    analytics.device_id = config.deviceId;
    analytics.log_enabled = config.enableAnalyticsLog;
    analytics.init();
}

void startCrashReports(const OrvaneDesktopConfig& config, const std::string& directory) {
    Quillon::QuillonConfig reports;
    reports.rootPathName = directory;
    reports.crashHandlerPath =
        pathOf(config.quillonCrashHandlerPath, "quillonCrashHandlerPath", "/quillon_crash_handler");
    if (!TesselUtils::isRegularFile(reports.crashHandlerPath)) {
        TESSEL_LOGW(nullptr, "quillonCrashHandlerPath is not a file, quillonCrashHandlerPath: %s",
                    reports.crashHandlerPath.c_str());
        reports.crashHandlerPath.clear();
    }
    reports.processName = textOr(config.appName, "appName", OrvaneDesktopConfig().appName);
    reports.aid = config.aid;
    reports.did = std::to_string(Tallyx::getDeviceId());
    reports.uid = fieldValue(config.uid);
    reports.appVersion = Orvane::getVersion();
    reports.appMinorVersion = "Beta";
    reports.channel = fieldValue(config.channel);
    reports.rivlogUpdateIntervalMs = config.rivlogUpdateIntervalMs;
    reports.buildId = common::TesselBuildInfo::gitRev();
    reports.sessionId = "Session_ID";

    Quillon& quillon = Quillon::getInstance();
    quillon.init(reports);
    quillon.openCloudMessage();
    quillon.launchReport();
}

// The two logs number their levels alike. What is too long for a line goes on in the next.
void logEngineLine(int level, const char* tag, const char* message) {
    constexpr int kPrefixLength = 16, kShortestPiece = 64;
    const auto fatal = static_cast<int>(TesselLog::LogLevel::Fatal);
    const auto lineLevel = static_cast<TesselLog::LogLevel>(std::clamp(level, 0, fatal));
    const size_t room = std::max(TesselLog::getMaxLogLength() - kPrefixLength, kShortestPiece);
    std::string_view rest = message;
    do {
        size_t length = com::zq::plinthkit::lineLength(rest, room);
        if (length == 0) length = std::min(rest.size(), room);
        TesselLog::printf(lineLevel, tag, "%.*s", static_cast<int>(length), rest.data());
        rest.remove_prefix(length);
    } while (!rest.empty());
}

// The way from the transport proxy to the host's global observer.
struct FerrioEvents {
    std::mutex mutex;  // guards observer
    std::shared_ptr<OrvaneGlobalObserver> observer;
    FerrioCallbackImpl toHost;

    bool hasObserver() {
        std::lock_guard lock(mutex);
        return observer != nullptr;
    }
};

FerrioEvents& ferrioEvents() {
    static auto& events = *new FerrioEvents;  // the proxy may call while the process exits
    return events;
}

void ferrioCallBack(void* context, const char* text, int32_t level, FerrioWrapper::MessageKind kind) {
    if (!*orEmpty(text)) return;
    if (!ferrioEvents().hasObserver()) {
        TESSEL_LOGD(nullptr, "[Ferrio][%d] %s", level, text);
    } else if (kind == FerrioWrapper::kLogLine) {
        TesselLog::printf(static_cast<TesselLog::LogLevel>(level), TESSEL_LOG_INFO(nullptr), "ferrio: %s",
                          text);
    } else if (kind == FerrioWrapper::kEvent && context) {
        ferrioEvents().toHost.onEvent(
            context, TesselJSONObject().put("category", TesselJSONObject(text)).toString(4).c_str());
    }
}

struct Released {
    Orvane* const player;
    platform::HostRelease release;  // until the observer has been deleted
};

// Without a thread of its own the main looper works on those that post to it. If that is inside a notice, the
// player stays until a later post finds a thread.
void deletePlayer(Released* released) {
    constexpr int64_t kNotAtOnceMs = 1;
    if (platform::LibraryCall::isThreadInside())
        return TesselHandler::getCppMain()->postDelayed(kNotAtOnceMs, [released] { deletePlayer(released); });
    const std::unique_ptr<Released> owned(released);
    released->release.endHere();
    Orvane* const player = released->player;
    TESSEL_LOGI(player->getPlayerId(), "release Orvane: %p", static_cast<void*>(player));
    delete player;
}

}  // namespace

Orvane* Orvane::create() {
    com::zq::plinthkit::setLogSink(logEngineLine);
    platform::prepareExit();
    // Starts the thread that releases when the system refuses another one, and hands it what is left to do.
    TesselHandler::getCppMain()->post([] {});
    return new OrvaneImpl;
}

void Orvane::release(Orvane*& player) {
    if (!player) return;
    auto* const released = new Released{std::exchange(player, nullptr), {}};
    // Each on a thread of its own: a request or the host may hold one up for seconds.
    const auto runThread = [](void* released) -> void* {
        platform::setCurrentThreadName("Vq.Release");
        deletePlayer(static_cast<Released*>(released));
        return nullptr;
    };
    if (platform::startDetachedThread(0, runThread, released) == 0) return;
    TesselHandler::getCppMain()->post([released] { deletePlayer(released); });
}

const char* Orvane::getVersion() { return common::TesselBuildInfo::version(); }

void Orvane::setLogLevel(const OrvaneLogLevel& level) {
    TESSEL_LOGI(nullptr, "API > setLogLevel, logLevel: %s", logLevelName(level));
    // The numbers agree, so "none" still shows what is fatal. Verbose lines are never shown.
    const bool isKnown = level >= OrvaneLogLevelVerbose && level <= OrvaneLogLevelNone;
    TesselLog::setLogLevel(isKnown ? static_cast<TesselLog::LogLevel>(std::max(level, OrvaneLogLevelDebug))
                                   : TesselLog::LogLevel::Off);
}

void Orvane::setLogConfig(const OrvaneLogConfig&) {}

void Orvane::setDesktopConfig(const OrvaneDesktopConfig& config) {
    if (config.aid <= 0 || !*config.uid) {
        TESSEL_LOGE(nullptr, "%s, config: %s", config.aid <= 0 ? "aid is invalid" : "uid is empty",
                    config.toString());
        return;
    }
    const std::string directory = pathOf(config.temporaryDirectory, "temporaryDirectory", "/orvane");
    platform::makePrivateDirectories(directory);
    if (!TesselUtils::isDirectory(directory)) {
        TESSEL_LOGE(nullptr, "temporaryDirectory is not a directory.");
        return;
    }
    startAnalytics(config, directory);
    startCrashReports(config, directory);
}

void Orvane::cleanDesktopConfig() {
    const platform::SharedWait together;
    Tallyx::uninit();
    Quillon::getInstance().uninit();
}

void Orvane::setNodeOptimizeService(const char* host, const char* appId) {
    TESSEL_LOGI(nullptr, "API > setNodeOptimizeService, host: %s, appId: %s", orEmpty(host), orEmpty(appId));
    TesselNodeOptimize::getInstance().setService(orEmpty(host), orEmpty(appId));
}

void Orvane::startNodeOptimize(OrvaneNetworkClient* networkClient, bool onlyHotDomains) {
    TESSEL_LOGI(nullptr, "API > startNodeOptimize, networkClient: %p, onlyHotDomains: %d",
                static_cast<void*>(networkClient), onlyHotDomains);
    platform::prepareExit();
    TesselNodeOptimize::getInstance().setOnlyHotDomains(onlyHotDomains);
    TesselNodeOptimize::getInstance().start(networkClient);
}

void Orvane::stopNodeOptimize() {
    TESSEL_LOGI(nullptr, "API > stopNodeOptimize");
    TesselNodeOptimize::getInstance().stop();
}

bool Orvane::updateGlobalConfig(OrvaneGlobalConfigType type, const char* json) {
    TESSEL_LOGI(nullptr, "API > updateGlobalConfig, type: %d, globalConfig: %s", type,
                jsonForLog(orEmpty(json)).c_str());
    return TesselGlobalConfig::update(type, orEmpty(json));
}

void Orvane::setGlobalObserver(OrvaneGlobalObserver* observer) {
    FerrioEvents& events = ferrioEvents();
    std::lock_guard lock(events.mutex);
    events.observer = {observer, [](OrvaneGlobalObserver*) {}};  // it stays the host's
    events.toHost.setGlobalObserver(events.observer);
}

int32_t Orvane::startFerrio() {
    TESSEL_LOGI(nullptr, "API > startFerrio");
    const int32_t result = TesselFerrio::open(&TesselMediaPlayer::registerFerrio);
    if (result == 0) FerrioWrapper::getInstance().setMessageCallback(ferrioCallBack);
    TESSEL_LOGD(nullptr, "ret:%d", result);
    return result;
}

void Orvane::stopFerrio() {
    TESSEL_LOGI(nullptr, "API > stopFerrio");
    TesselFerrio::close();
    FerrioWrapper::getInstance().setMessageCallback(nullptr);
}

void Orvane::setGlobalSettingsBundle(ILiveSettingBundle* bundle) {
    const std::unique_ptr<ILiveSettingBundle> owned(bundle);
    TesselConfig::setGlobalSettingsBundle(bundle);
}

void Orvane::setAppChannel(const std::string& channel) { TesselAppInfo::setAppChannel(channel); }

void Orvane::setGlobalMute(bool mute) { PlayerContext::globalMute = mute; }

void Orvane::setHttpDNSHostIP(const char* json) {
    TESSEL_LOGI(nullptr, "API > setHttpDNSHostIP, hostIpMapJsonString: %s",
                jsonForLog(orEmpty(json)).c_str());
    TesselConfig::setGlobalHostIpMap(parseHostIpMap(0, orEmpty(json)));
}

}  // namespace tesselplayer::orvane
