#include "module/config/TesselConfig.h"

#include <mutex>
#include <utility>

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "module/config/TesselPlayerOnceConfig.h"

namespace tesselplayer::module {

namespace {

using base::TesselLog;
using base::TesselLogInfo;
using CorvelSnapshot = base::TesselSnapshot<TesselCorvelConfig>;

// Players share the defaults until the host gives them settings of their own.
const std::shared_ptr<const TesselCorvelConfig>& defaultCorvelConfig() {
    static const auto& config =
        *new std::shared_ptr<const TesselCorvelConfig>(std::make_shared<TesselCorvelConfig>());
    return config;
}

struct Process {
    base::TesselSnapshot<TesselConfig::HostIpMap> hostIpMap;  // null until the host sets one
    CorvelSnapshot corvelConfig{defaultCorvelConfig()};
    std::mutex corvelChange;  // held while the settings are replaced, so that none get lost
    enum class Giver { kNobody, kFirstPlayer, kHost } corvelGiver = Giver::kNobody;  // guarded by it
    std::atomic<bool> rtsFatalErrorHappens = false;
    std::atomic<int32_t> networkType = 0;
};

Process& process() {
    static auto& process = *new Process;  // threads may ask while the process exits
    return process;
}

std::shared_ptr<TesselCorvelConfig> copyOf(const TesselCorvelConfig& settings) {
    auto copy = std::make_shared<TesselCorvelConfig>();
    *copy = settings;
    return copy;
}

// Publishes the settings with what the bundle holds. Answers those that differ from their defaults, as text.
std::string load(CorvelSnapshot& settings, orvane::ILiveSettingBundle& bundle) {
    const auto next = copyOf(*settings.get());
    std::string changed = next->update(&bundle, false);
    settings.set(next);
    return changed;
}

// The host is asked without a lock, since it may take its time or set others meanwhile.
void loadForProcess(orvane::ILiveSettingBundle& bundle, Process::Giver giver) {
    CorvelSnapshot& settings = process().corvelConfig;
    const auto before = settings.get();
    const auto answered = copyOf(*before);
    answered->update(&bundle, giver == Process::Giver::kHost);
    std::lock_guard lock(process().corvelChange);
    if (process().corvelGiver != giver) return;
    const auto next = copyOf(*settings.get());
    next->applyChanges(*before, *answered);
    settings.set(next);
}

template <class T>
void replace(T& stored, T value, const char* name, const TesselLogInfo& place) {
    if (stored == value) return;
    TesselLog::printf(TesselLog::LogLevel::Debug, place, "set %s from %d to %d", name, int{stored},
                      int{value});
    stored = value;
}

}  // namespace

TesselConfig::TesselConfig(TesselPlayerOnceConfig* onceConfig)
    : mInstanceId(base::nextInstanceId()), mOnceConfig(onceConfig), mCorvelConfig(defaultCorvelConfig()) {
    const base::TesselScopeTimer timer(base::TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(mInstanceId));
    TESSEL_LOGD(mInstanceId, "TesselConfig()");
    reset();
}

TesselConfig::~TesselConfig() { TESSEL_LOGD(mInstanceId, "~TesselConfig()"); }

void TesselConfig::reset() {
    TESSEL_LOGD(mInstanceId, "call api reset");
    mOnceConfig->clear();
    mStreamInfo.reset();
    mURLInfo.reset();
    chooseAnew(TesselResolution::NONE);
    mChanged = false;
}

void TesselConfig::chooseAnew(TesselResolution resolution) {
    mResolution = resolution;
    mLevel = TesselLevel::MAIN;
    mProtocol = TesselProtocol::TCP;
    mFormat = TesselFormat::NONE;
    mProbeResult = {};
    markChanged();
}

bool TesselConfig::setConfiguration(const orvane::OrvaneConfiguration& configuration) {
    if (mConfiguration == configuration) return false;
    mConfiguration = configuration;
    markChanged();
    return true;
}

bool TesselConfig::setStreamData(std::string text) {
    if (!mStreamInfo.setStreamData(std::move(text))) return false;
    TESSEL_LOGD(mInstanceId, "set stream data success");
    mChanged = true;
    return true;
}

void TesselConfig::setStreamData(const TesselStreamInfoWrapper& read) {
    mStreamInfo = read;
    mChanged = true;
}

void TesselConfig::setTimeShift(int32_t seconds, bool quiet) {
    static constexpr const char* kKey = "SarnexKeySetTimeShift";
    if (mPropertyConfig.getInt(kKey, 0) == seconds) return;
    if (!quiet) markChanged();
    mPropertyConfig.setInt(kKey, seconds);
    if (seconds <= 0) mFormat = TesselFormat::NONE;  // back to live: the format is chosen anew
}

bool TesselConfig::setSettingsBundle(orvane::ILiveSettingBundle* bundle) {
    if (!bundle) {
        mCorvelConfig.set(defaultCorvelConfig());
        return true;
    }
    onSettingsChanged(load(mCorvelConfig, *bundle));

    // Hosts that give no settings for the whole process want those of the first player there.
    {
        std::lock_guard lock(process().corvelChange);
        if (process().corvelGiver != Process::Giver::kNobody) return true;
        process().corvelGiver = Process::Giver::kFirstPlayer;
    }
    loadForProcess(*bundle, Process::Giver::kFirstPlayer);
    return true;
}

void TesselConfig::setProbeResult(const base::TesselJSONArray& results) {
    const base::TesselJSONObject first = results.optJSONObject(0);
    mProbeResult.result = first.optInt("result", mProbeResult.result);
    mProbeResult.ip = first.optString("ip", mProbeResult.ip);
    mProbeResult.lossrate = first.optFloat("lossrate", mProbeResult.lossrate);
    mProbeResult.rtt_min = first.optInt("rtt_min", mProbeResult.rtt_min);
}

void TesselConfig::setEnableResolutionAutoDegrade(bool enable) {
    replace(mEnableResolutionAutoDegrade, enable, "enableResolutionAutoDegrade",
            TESSEL_LOG_INFO(mInstanceId));
}

void TesselConfig::setStallCountThresOfResolutionDegrade(int32_t count) {
    replace(mStallCountThresOfResolutionDegrade, count, "stallCountThresOfResolutionDegrade",
            TESSEL_LOG_INFO(mInstanceId));
}

void TesselConfig::setIsPrepare(bool isPrepare) {
    replace(mIsPrepare, isPrepare, "isPrepare", TESSEL_LOG_INFO(mInstanceId));
}

void TesselConfig::setRetryCount(int32_t count) {
    replace(mRetryCount, count, "retryCount", TESSEL_LOG_INFO(mInstanceId));
}

void TesselConfig::setGlobalHostIpMap(HostIpMap map) {
    TESSEL_LOGD(nullptr, "size: %zu", map.size());
    process().hostIpMap.set(std::make_shared<const HostIpMap>(std::move(map)));
}

TesselConfig::HostIpMap TesselConfig::getGlobalHostIpMap() {
    const auto map = process().hostIpMap.get();
    return map ? *map : HostIpMap();
}

void TesselConfig::setGlobalSettingsBundle(orvane::ILiveSettingBundle* bundle) {
    {
        std::lock_guard lock(process().corvelChange);
        const bool isFirst =
            std::exchange(process().corvelGiver, Process::Giver::kHost) != Process::Giver::kHost;
        if (isFirst || !bundle) process().corvelConfig.set(defaultCorvelConfig());
    }
    if (bundle) loadForProcess(*bundle, Process::Giver::kHost);
}

std::shared_ptr<const TesselCorvelConfig> TesselConfig::getGlobalCorvelConfig() {
    return process().corvelConfig.get();
}

void TesselConfig::setRTSFatalErrorHappens(bool happens) {
    const bool before = process().rtsFatalErrorHappens.exchange(happens);
    if (before != happens) TESSEL_LOGD(nullptr, "set rtsFatalErrorHappens from %d to %d", before, happens);
}

bool TesselConfig::isRTSFatalErrorHappens() { return process().rtsFatalErrorHappens; }

void TesselConfig::setNetworkType(int32_t type) { process().networkType = type; }

int32_t TesselConfig::getNetworkType() { return process().networkType; }

}  // namespace tesselplayer::module
