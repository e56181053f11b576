/*
 * Ties one player to the streaming proxy. open() and close() deal with the proxy for the whole
 * process, while the rest follows one session: process() decides whether the proxy is used,
 * prepare() takes the session's id, start() begins the reports and stop() gathers the results and
 * ends it. The calls have to come in that order, since prepare() refuses unless process() has
 * enabled the proxy, and start() refuses unless a session is prepared. While a session runs, a
 * message that queues itself again tells the proxy how much audio is buffered.
 */
#include "module/net/TesselFerrio.h"

#include <cinttypes>
#include <mutex>

#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselOptionKeys.h"
#include "module/config/TesselOptionSource.h"
#include "module/net/TesselFerrioDecision.h"
#include "module/quality/TesselQualityLogger.h"
#include "module/stream/TesselSecrets.h"
#include "platform/mutex.h"

namespace tesselplayer::module {

namespace {

using base::TesselScopeTimer;

constexpr int32_t kBufferReportMessage = 0;
// With 1 to 5000 ms of audio the next report follows after 300 ms, with more or with none at all
// after 500 ms.
constexpr int64_t kLowBufferMs = 5000;
constexpr int64_t kReportLowBufferEveryMs = 300;
constexpr int64_t kReportBufferEveryMs = 500;

// The flags are separate because close() resets isOpened alone: opening the proxy again must not
// register its protocol a second time.
struct Process {
    platform::Mutex mutex;  // guards the flags
    bool isOpened = false;
    bool isRegistered = false;  // the engine knows the proxy's protocol
};

Process& processState() {
    static auto& state = *new Process;  // threads may ask while the process exits
    return state;
}

}  // namespace

TesselFerrio::TesselFerrio(const std::shared_ptr<base::TesselLooper>& looper, TesselConfig* config,
                           FerrioWrapper& proxy)
    : mInstanceId(base::nextInstanceId()),
      mConfig(config),
      mProxy(proxy),
      mHandler(
          std::make_shared<base::TesselHandler>(looper, static_cast<Callback*>(this), "TesselFerrioHandle")),
      mLogInfo(mInstanceId, proxy) {}

TesselFerrio::~TesselFerrio() {
    // handleMessage() queues itself again and uses the members, so the handler is shut and emptied
    // before the session and the object go.
    mHandler->close();
    mHandler->removeCallbacksAndMessages(true);
    stop();
}

int32_t TesselFerrio::open(bool (*registerProtocol)(int64_t), FerrioWrapper& proxy) {
    TESSEL_LOGD(nullptr, "init");
    Process& state = processState();
    // Held to the end, so that two players opening at once cannot both register the protocol.
    std::lock_guard lock(state.mutex);
    if (state.isOpened) return 0;
    if (!proxy.isAvailable()) {
        TESSEL_LOGW(nullptr, "start failed");
        return kUnavailable;
    }
    if (!state.isRegistered) {
        const int64_t handle = proxy.getInteger(FerrioWrapper::kProtocolHandle);
        // A handle of -1 means that there is none, and registerProtocol() is then not called.
        state.isRegistered = handle != -1 && registerProtocol(handle);
        TESSEL_LOGD(nullptr, "init, liveProto: %" PRId64, handle);
    }
    // After a failed registration both flags stay false, so the next call tries again.
    state.isOpened = state.isRegistered;
    return state.isOpened ? 0 : -1;
}

void TesselFerrio::close(FerrioWrapper& proxy) {
    std::lock_guard lock(processState().mutex);
    proxy.close();
    processState().isOpened = false;
}

bool TesselFerrio::isOpened() {
    std::lock_guard lock(processState().mutex);
    return processState().isOpened;
}

std::string TesselFerrio::getLocalPlayUrl(const std::string& url) { return proxyUrlOf(url); }

void TesselFerrio::setPrePlayInfo(const std::string& text) {
    TESSEL_LOGD(mInstanceId, "prePlayInfo: %s", jsonForLog(text).c_str());
    const base::TesselJSONObject info(text);
    if (info.empty()) {
        TESSEL_LOGW(mInstanceId, "setPrePlayInfo failed, info is empty");
        return;
    }
    // A missing key leaves the reported value alone instead of setting it to 0.
    if (info.has("trigger_type"))
        mConfig->getLoggerService().getPropertyBundle()->play.startUp.triggerType =
            info.optInt("trigger_type", 0);
    TESSEL_LOGD(mInstanceId, "is disabled, not setPrePlayInfo");
}

void TesselFerrio::updatePlayerInfo(const std::string& text) const {
    mProxy.send(FerrioWrapper::kPlayerInfo, text);
}

// The result tells whether the proxy could be asked at all, not whether it is used: a decision
// against it also answers true, with mEnabled false.
bool TesselFerrio::process() {
    using Outcome = TesselFerrioDecision::Outcome;
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(mInstanceId), "process");
    TESSEL_LOGD(mInstanceId, "process, disableFerrio: false");
    // This stands if the proxy is not available, and the decision is then not even made.
    Outcome outcome = Outcome::kProxyNotOpen;
    if (mProxy.isAvailable())
        outcome = TesselFerrioDecision(*mConfig, mProxy,
                                       {mInstanceId, isOpened(), mSVCEnabled, !getSessionId().empty()})
                      .decide();
    mP2PEnabled = outcome == Outcome::kOnWithP2P;
    mEnabled = outcome == Outcome::kOn || mP2PEnabled;
    return outcome != Outcome::kProxyNotOpen;
}

bool TesselFerrio::prepare(bool, const std::string& sessionId, const TesselURLInfo&, int64_t, bool, int32_t) {
    TESSEL_LOGD(mInstanceId, "sessionId: %s", sessionId.c_str());
    if (!mEnabled) {
        TESSEL_LOGD(mInstanceId, "is disabled, no need to prepare ferrio");
        return false;
    }
    // Must come before the new id is set, as stop() ends the session whose id is still stored.
    stop();
    mSessionId.set(sessionId);
    mLogInfo.setSessionId(sessionId);
    mState = State::kPrepared;
    return true;
}

bool TesselFerrio::start(const std::shared_ptr<const TesselOptionSource>& player) {
    // A second start answers true without queueing another message, which would double the reports
    // from then on. Without a prepared session the answer is false.
    if (!isPrepared()) {
        TESSEL_LOGD(mInstanceId, "%s", isStarted() ? "already started" : "is disabled, not start");
        return isStarted();
    }
    mPlayer = player;
    mState = State::kStarted;
    mHandler->postEmptyMessage(kBufferReportMessage);
    return true;
}

void TesselFerrio::stop() {
    // This lets the destructor and prepare() call it at any time, even when there is no session.
    if (mState == State::kIdle) return;
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(mInstanceId), "stop");
    // A copy, because the id is needed down to the last call to the proxy.
    const std::string sessionId = getSessionId();
    TESSEL_LOGD(mInstanceId, "sessionId: %s", sessionId.c_str());
    // A session that was prepared but never started has no reports queued and no results to
    // collect, yet the proxy still has to end it.
    if (isStarted()) {
        mHandler->removeCallbacksAndMessages(false);
        // The results are asked for by session id, so this comes before the proxy is told to stop
        // the session.
        collectSessionResults(sessionId);
    }
    mProxy.stopSession(sessionId);
    // The proxy's demuxer holds the session a second time.
    if (mConfig->getCurrentSDKParam()->ferrioConfig.EnableLiveDemuxer == 1) mProxy.stopSession(sessionId);
    mState = State::kIdle;
    mSessionId.set({});
}

void TesselFerrio::collectSessionResults(const std::string& sessionId) {
    const auto params = mConfig->getCurrentSDKParam();
    const auto& settings = params->ferrioConfig;
    TesselQualityLogger& logger = mConfig->getLoggerService();
    const auto lockedReport = logger.getPropertyBundle();
    auto& report = lockedReport->play.ferrio;
    const auto ask = [&](int32_t command) { return mProxy.getSessionInteger(sessionId, command); };

    report.p2pDnUsed = static_cast<int32_t>(ask(FerrioWrapper::kP2pDownloadUsed));
    report.p2pUpUsed = static_cast<int32_t>(ask(FerrioWrapper::kP2pUploadUsed));
    report.pcdnRtsPlay = static_cast<int32_t>(ask(FerrioWrapper::kPcdnRtsPlay));
    mProxy.setSessionInteger(sessionId, FerrioWrapper::kIsPreview, logger.isPreview());
    // The runtime group is asked for only with P2P and its upload both on and the player in the
    // download group.
    if (settings.EnableP2P == 1 && settings.EnableP2pUp == 1 &&
        settings.FerrioABGroupID == FerrioWrapper::kDownloadGroup) {
        const int64_t group = ask(FerrioWrapper::kPcdnRuntimeGroupId);
        TESSEL_LOGI(mInstanceId, "pcdn runtime group id: %" PRId64, group);
        // A group of -1 means none, and the ids already in the report then stay.
        if (group != -1) report.abGroupIds = {static_cast<int32_t>(group)};
    }
    if (params->EnableReportFerrioP2PInfo == 1) {
        logger.updateFlowStatistics(mProxy.getSessionText(sessionId, FerrioWrapper::kP2pInfo), true);
        report.httpPatchDtsSize = ask(FerrioWrapper::kHttpPatchDtsSize);
        report.httpSubstreamSize = ask(FerrioWrapper::kHttpSubstreamSize);
    }
    logger.onProxyStop();
}

void TesselFerrio::handleMessage(const base::TesselMessage&) {
    // The player is held weakly, so the reports do not keep it alive. Once it is gone the message
    // is not queued again and the chain ends here.
    const auto player = mPlayer.lock();
    if (!player) {
        TESSEL_LOGW(mInstanceId, "player is null, no need to handleMessage");
        return;
    }
    // The sum of three buffers. An option without a value gives -1 and counts as 0, so 1200, -1
    // and 300 make 1500 ms.
    int64_t bufferMs = 0;
    for (const auto& key :
         {MEDIA_PLAYER_OPTION_AUDIO_BUFFER_LENGTH, MEDIA_PLAYER_OPTION_BASEPLAYER_AUDIO_BUFLEN,
          MEDIA_PLAYER_OPTION_AUDIO_DECODER_BUFLEN})
        bufferMs += std::max<int64_t>(player->getLongOption(key, -1), 0);
    // A sum of 0 is not sent, so the proxy keeps the last value it was given.
    if (bufferMs > 0) mProxy.setSessionInteger(getSessionId(), FerrioWrapper::kAudioBufferMs, bufferMs);
    const bool isLow = bufferMs > 0 && bufferMs <= kLowBufferMs;
    mHandler->postEmptyMessageDelayed(kBufferReportMessage,
                                      isLow ? kReportLowBufferEveryMs : kReportBufferEveryMs);
}

// This and the four event methods after it write a log line and leave the session as it is.
void TesselFerrio::onFirstFrame() { TESSEL_LOGD(mInstanceId, "TesselFerrio is disabled, not onFirstFrame"); }
void TesselFerrio::onBufferingStart(int64_t) {
    TESSEL_LOGD(mInstanceId, "is disabled, not onBufferingStart");
}
void TesselFerrio::onBufferingEnd(int64_t) { TESSEL_LOGD(mInstanceId, "is disabled, not onBufferingEnd"); }
void TesselFerrio::onRtsError(int64_t) { TESSEL_LOGD(mInstanceId, "is disabled, not onRtsError"); }
void TesselFerrio::onPushRetryStall() { TESSEL_LOGD(mInstanceId, "is disabled, not onPushRetryStall"); }

// The session is named by the caller and need not be the one that this object is running.
int64_t TesselFerrio::getStatistic(const std::string& sessionId, int32_t command) const {
    return mProxy.getSessionInteger(sessionId, command);
}

std::string TesselFerrio::getStatisticText(const std::string& sessionId, int32_t command) const {
    return mProxy.getSessionText(sessionId, command);
}

}  // namespace tesselplayer::module
