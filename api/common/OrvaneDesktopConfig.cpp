#include "api/include/OrvaneDesktopConfig.h"

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kComparedDesktopFields = [](auto visit) {
    using Value = OrvaneDesktopConfig;
    VISIT_FIELD(temporaryDirectory);
    VISIT_FIELD(quillonCrashHandlerPath);
    VISIT_FIELD(appName);
    VISIT_FIELD(appVersion);
    VISIT_FIELD(aid);
    VISIT_FIELD(uid);
    VISIT_FIELD(channel);
};

constexpr auto kLogFields = [](auto visit) {
    using Value = OrvaneLogConfig;
    VISIT_FIELD(deviceID);
    VISIT_FIELD(logPath);
    VISIT_FIELD(maxLogSizeM);
    VISIT_FIELD(singleLogSizeM);
    VISIT_FIELD(logExpireTimeS);
    VISIT_FIELD(enableConsole);
    VISIT_FIELD(enableLogFile);
    VISIT_FIELD(queryUrl);
    VISIT_FIELD(enableThreadLoop);
    VISIT_FIELD(intervalMS);
    VISIT_FIELD(logLevel);
};

}  // namespace

OrvaneDesktopConfig::OrvaneDesktopConfig(const char* temporaryDirectory, const char* quillonCrashHandlerPath,
                                         const char* appName, const char* appVersion, const char* uid,
                                         const char* channel)
    : aid(-1) {
    setTemporaryDirectory(temporaryDirectory).setQuillonCrashHandlerPath(quillonCrashHandlerPath);
    setAppName(appName).setAppVersion(appVersion).setUniqueid(uid).setChannel(channel);
}

bool OrvaneDesktopConfig::operator==(const OrvaneDesktopConfig& other) const {
    return sameFields(*this, other, kComparedDesktopFields);
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setTemporaryDirectory(const char* path) {
    storeText(temporaryDirectory, path);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setQuillonCrashHandlerPath(const char* path) {
    storeText(quillonCrashHandlerPath, path);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setAppName(const char* text) {
    storeText(appName, text);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setAppVersion(const char* text) {
    storeText(appVersion, text);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setUniqueid(const char* text) {
    storeText(uid, text);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setChannel(const char* text) {
    storeText(channel, text);
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setAid(int64_t id) {
    aid = id;
    return *this;
}

OrvaneDesktopConfig& OrvaneDesktopConfig::setRivlogUpdateIntervalMs(int64_t intervalMs) {
    rivlogUpdateIntervalMs = intervalMs;
    return *this;
}

const char* OrvaneDesktopConfig::toString() const {
    return ValueText("SarnexDesktopConfig{ ")
        .field("temporaryDirectory", temporaryDirectory)
        .field("quillonCrashHandlerPath", quillonCrashHandlerPath)
        .field("appName", appName)
        .field("aid", aid)
        .field("uid", uid)
        .field("channel", channel)
        .field("rivlogUpdateIntervalMs", rivlogUpdateIntervalMs)
        .keptFor(this);
}

OrvaneLogConfig::OrvaneLogConfig(const char* deviceID, const char* logPath, const char* queryUrl) {
    setDeviceID(deviceID).setLogPath(logPath).setQueryUrl(queryUrl);
}

bool OrvaneLogConfig::operator==(const OrvaneLogConfig& other) const {
    return sameFields(*this, other, kLogFields);
}

OrvaneLogConfig& OrvaneLogConfig::setDeviceID(const char* text) {
    storeText(deviceID, text);
    return *this;
}

OrvaneLogConfig& OrvaneLogConfig::setLogPath(const char* text) {
    storeText(logPath, text);
    return *this;
}

OrvaneLogConfig& OrvaneLogConfig::setQueryUrl(const char* text) {
    storeText(queryUrl, text);
    return *this;
}

const char* OrvaneLogConfig::toString() const {
    ValueText text("SarnexLogConfig{ ");
    kLogFields([&](const char* name, auto member) {
        if constexpr (requires { text.quotedField(name, this->*member); }) {
            text.quotedField(name, this->*member);
        } else {
            text.field(name, this->*member);
        }
    });
    return text.keptFor(this);
}

}  // namespace tesselplayer::orvane
