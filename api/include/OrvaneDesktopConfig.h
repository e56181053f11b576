// What a host sets once for the whole process.
//
// A text is cut to fit its field, and a null text empties it. What toString() answers is valid until the next
// call for the same class on the same thread.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

// Where logs and quality reports are kept, and whose they are. See Orvane::setDesktopConfig.
class ORVANE_EXPORT OrvaneDesktopConfig {
public:
    // In place of a path: a place in the user's data directory.
    static constexpr char DEFAULT_ROOT_DIRECTORY[] = "pwd";

    OrvaneDesktopConfig() = default;
    // Leaves aid at -1, and a field empty whose text is null.
    OrvaneDesktopConfig(const char* temporaryDirectory, const char* quillonCrashHandlerPath,
                        const char* appName, const char* appVersion, const char* uid, const char* channel);
    bool operator==(const OrvaneDesktopConfig& other) const;  // the texts and aid

    OrvaneDesktopConfig& setTemporaryDirectory(const char* path);
    OrvaneDesktopConfig& setQuillonCrashHandlerPath(const char* path);
    OrvaneDesktopConfig& setAppName(const char* text);
    OrvaneDesktopConfig& setAppVersion(const char* text);
    OrvaneDesktopConfig& setAid(int64_t id);
    OrvaneDesktopConfig& setUniqueid(const char* text);
    OrvaneDesktopConfig& setChannel(const char* text);
    OrvaneDesktopConfig& setRivlogUpdateIntervalMs(int64_t intervalMs);
    const char* toString() const;

    char temporaryDirectory[512] = "pwd";
    char quillonCrashHandlerPath[512] = "pwd";
    char appName[128] = "OrvaneSDK";
    char appVersion[32] = "0.0.1";
    int64_t aid = 0;     // the application's id; must be above 0
    char uid[256] = "";  // of the user or the installation; must be given
    char channel[64] = "cn";
    bool autoRegisterDeviceId = true;  // else deviceId is used
    int64_t deviceId = 0;
    bool enableAnalyticsLog = false;
    int64_t rivlogUpdateIntervalMs = 0;
};

// Orvane::setLogConfig takes it, but it has no effect on this platform.
class ORVANE_EXPORT OrvaneLogConfig {
public:
    OrvaneLogConfig() = default;
    OrvaneLogConfig(const char* deviceID, const char* logPath, const char* queryUrl);
    bool operator==(const OrvaneLogConfig& other) const;

    OrvaneLogConfig& setDeviceID(const char* text);
    OrvaneLogConfig& setLogPath(const char* text);
    OrvaneLogConfig& setQueryUrl(const char* text);
    const char* toString() const;

    char deviceID[128] = "";
    char logPath[512] = "";
    int32_t maxLogSizeM = 100;
    int32_t singleLogSizeM = 2;
    int32_t logExpireTimeS = 7 * 24 * 60 * 60;
    bool enableConsole = true;
    bool enableLogFile = true;
    char queryUrl[512] = "";
    bool enableThreadLoop = true;
    int32_t intervalMS = 120000;
    int32_t logLevel = 0;
};

}  // namespace tesselplayer::orvane
