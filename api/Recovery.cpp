#include "api/Recovery.h"

#include <algorithm>
#include <cinttypes>
#include <initializer_list>
#include <utility>

#include "api/PublicChoices.h"
#include "api/ReportCodes.h"
#include "module/net/TesselFerrio.h"
#include "runtime/engine/numbers/Error.h"

namespace tesselplayer::orvane {

using namespace module;
using namespace base;
namespace error = com::zq::qxm::error;

namespace {

bool isAmong(int64_t code, std::initializer_list<int32_t> codes) {
    return std::ranges::find(codes, code) != codes.end();
}

}  // namespace

// False when nothing is to be done now: an engine fails once, and a paused player waits for the host.
bool Recovery::takeFailure(int32_t code) {
    if (std::exchange(mPlayer.session.failed, true)) return false;
    for (const Task task : {Task::kPlaysOn, Task::kStallDelayRecovery}) mPlayer.thread.cancel(task);
    mPlayer.facts.play.renderStarted = false;
    mPlayer.lockReport()->session.code = code;
    if (mPlayer.play.paused && !mPlayer.play.reopenOnResume) mPlayer.play.reopenOnResume = kReasonRetryReset;
    return !mPlayer.play.paused;
}

void Recovery::onCompleted() {
    TESSEL_LOGI(mPlayer.id, "onCompleted player: %p", mPlayer.mediaPlayerId());
    if (!takeFailure(TesselErrorRecord::kStreamDryUp)) return;
    mPlayer.reportPlayerError(OrvaneError(OrvaneErrorCodeStream));
    const TesselErrorRecord error(TesselErrorRecord::kStreamDryUp,
                                  "live stream dry up, push stream may occur error");
    if (!mPlayer.retry->reportError(error, mPlayer.play.showedFirstFrame)) return;
    if (mSwitcher.isSupportSwitchMainAndBackup() && tryOtherLine("onCompleted")) return;
    mPlayer.retry->onError(error);
}

void Recovery::onError(int64_t code, int64_t detail) {
    TESSEL_LOGE(mPlayer.id,
                "level: %s, resolution: %s, format: %s, what: %" PRId64 ", extra: %" PRId64 ", url: %s",
                mPlayer.levelName(), mPlayer.resolutionName(), mPlayer.formatName(), code, detail,
                TesselURL::withoutCredentials(mPlayer.lockReport()->play.address.requestUrl).c_str());
    const auto subCode = static_cast<int32_t>(code);
    const bool hasNextAddress = judgeServer(code);
    if (!takeFailure(subCode)) return;
    mPlayer.lockReport()->play.startUp.prepareErrorCode = kPrepareEngineFailed;
    if (mPlayer.format() == TesselFormat::VANTEL) noteRealTimeError(code);
    const std::string refusal =
        mPlayer.mediaPlayer->getStringOption(MEDIA_PLAYER_OPTION_CERT_VERIFY_DETAIL, "");
    mPlayer.reportPlayerError(
        {subCode == OrvaneError::kNoSubCode ? OrvaneErrorCodeGeneral : classifyPlayerError(code), subCode,
         refusal.c_str()});

    const auto extra =
        TesselJSONObject().put("internalCode", code).put("internalExtra", detail).put("playerType", 0);
    const TesselErrorRecord error(TesselErrorRecord::kPlayerError, "player on error", extra);
    if (!mPlayer.retry->reportError(error, mPlayer.play.showedFirstFrame)) return;

    // The host has left this stream, so no way around its trouble is worth taking. They don't count as
    // retries either: with another bad stream at each error there would be no end.
    if (mPlayer.opensOtherStreamNext()) return mPlayer.retry->onError(error);
    if (avoidCodec(code)) return;
    considerOrigin(code);
    if (mayLeaveLine() && tryOtherLine("onError")) return;
    if (hasNextAddress) return onRetryNextPlayURL();
    mPlayer.retry->onError(error);
}

void Recovery::noteRealTimeError(int64_t code) {
    if (code == error::kRtcFatal) TesselConfig::setRTSFatalErrorHappens(true);
    if (code == error::kRtcHardwareDecodeFailed) mPlayer.noteHardwareDecodeError();
    mPlayer.ferrio().onRtsError(code);
}

// Whether the address led to a server of the stream's, whatever that did then. Another's certificate tells
// that it didn't.
bool Recovery::hasReachedServer() const {
    const TesselMediaPlayer& engine = *mPlayer.mediaPlayer;
    return engine.getLongOption(MEDIA_PLAYER_OPTION_TRAN_CONNECT_TIME, 0) > 0 &&
           engine.getStringOption(MEDIA_PLAYER_OPTION_CERT_VERIFY_DETAIL, "").empty();
}

// Answers whether another address is to follow at once.
bool Recovery::judgeServer(int64_t code) {
    TesselDNS& dns = mPlayer.config->getDNS();
    // A server that has redirected is alive.
    const bool hasRedirected = mPlayer.mediaPlayer->getLongOption(MEDIA_PLAYER_OPTION_3XX_HAPPEN_TIME, 0) > 0;
    if (!hasRedirected && isAmong(code, {error::kSendFailed, error::kNameNotResolved}))
        return dns.onConnectFailed(hasReachedServer());

    // What a server says about the stream, such as a 404, the others of its name would say too. But where the
    // stream's own server has sent the player to this one, it may still have the stream itself.
    const bool mayOtherPlay =
        dns.isRedirected() || (!hasRedirected && isAmong(code, {error::kHttpServerError,
                                                                error::kReceiveFailed, error::kReadTimeout}));
    if (mayOtherPlay && !mPlayer.session.hasBegun)
        dns.passOverServer(hasReachedServer());
    else if (dns.isRedirected())
        dns.forgetRedirect();
    return false;
}

bool Recovery::avoidCodec(int64_t code) {
    if (code == error::kVideoDecodeFailed && mSwitcher.vvrixDegradeHevrix()) {
        TESSEL_LOGI(mPlayer.id, "vvrix degrade hevrix");
        mPlayer.lockReport()->play.video.vvrixDegradeHevrix = 1;
        return true;
    }
    if (isAmong(code, {error::kStartFailed, error::kAudioDecoderOpenFailed, error::kVideoDecodeFailed,
                       error::kDecoderFailed}) &&
        mPlayer.streamInfo().isSDKParamFlagSet(mPlayer.resolution(), mPlayer.level()) &&
        mSwitcher.hdrDegradeResolution()) {
        TESSEL_LOGI(mPlayer.id, "hdr degrade");
        mPlayer.lockReport()->play.video.fallbackFromHdrToSdr = 1;
        return true;
    }
    return false;
}

// A transcoded stream that is damaged or missing may still be whole as it was published.
void Recovery::considerOrigin(int64_t code) {
    const auto settings = mPlayer.settings();
    if (code == error::kAudioDecodeFailed && settings->EnableBackupResOnDecodeError == 1 &&
        mPlayer.stream.mainBackupSwitchCount == 0 && mSwitcher.isSupportSwitchMainAndBackup()) {
        TESSEL_LOGI(mPlayer.id, "try backup first because of decode error, code: %" PRId64, code);
        return;
    }
    if (settings->EnableBackupOriginInDecodeError == 1 && mPlayer.resolution() != TesselResolution::ORIGIN &&
        isAmong(code, {error::kAudioDecodeFailed, error::kHttpBadRequest, error::kHttpUnauthorized,
                       error::kHttpForbidden, error::kHttpNotFound, error::kHttpOtherClientError,
                       error::kHttpServerError, error::kHttpContentTypeInvalid})) {
        TESSEL_LOGI(mPlayer.id, "switch to origin because of decode error, code: %" PRId64, code);
        mPlayer.lockReport()->play.address.backupToOrigin = 1;
        mPlayer.stream.backupToOrigin = true;
    }
}

// A real-time stream gets one switch at most; after that it falls back to FLV.
bool Recovery::maySwitchLineInThisFormat() {
    const bool isEnabled = mPlayer.format() != TesselFormat::VANTEL ||
                           (mPlayer.settings()->vantelConfig.EnableMainBackup == 1 &&
                            !std::exchange(mPlayer.stream.vantelMainBackupSwitched, true));
    TESSEL_LOGD(mPlayer.id, "format: %s, %s switch main and backup stream", mPlayer.formatName(),
                isEnabled ? "enable" : "disable");
    return isEnabled;
}

bool Recovery::mayLeaveLine() {
    return !mPlayer.stream.backupToOrigin && mSwitcher.isSupportSwitchMainAndBackup() &&
           maySwitchLineInThisFormat();
}

// The first failure takes the other line at once. If that one fails too before it has played for a while, the
// retry processor sets the pace and the limit, and its retries take the lines in turn.
bool Recovery::tryOtherLine(const char* callApi) {
    if (!mSwitcher.hasOtherLine()) return false;
    if (!mPlayer.retry->takeFreshStart()) {
        mPlayer.session.retryOnOtherLine = true;
        return false;
    }
    return mSwitcher.switchMainBackup(callApi, OrvaneErrorCodeGeneral);
}

void Recovery::retry(const char* callApi, OrvaneSessionReason reason) {
    if (std::exchange(mPlayer.session.retryOnOtherLine, false) &&
        mSwitcher.switchMainBackup(callApi, OrvaneErrorCodeGeneral)) {
        return;
    }
    mControl.reopen(callApi, reason, [this] {
        if (mPlayer.stream.backupToOrigin) mPlayer.config->setResolution(TesselResolution::ORIGIN, false);
    });
}

void Recovery::onRetryResetPlayer(bool rightNow) {
    // A stall in which the server has brought nothing for as long as an open may take. A playlist may stand
    // still on this line alone. But it may also go on, and a line that is only live is no time shift.
    if (!rightNow && !mPlayer.session.failed && !mPlayer.session.hasBegun) {
        mPlayer.config->getDNS().passOverServer(hasReachedServer());
        const std::string other =
            mPlayer.streamInfo().getUrl(mPlayer.resolution(), mPlayer.otherLevel(), mPlayer.format());
        if (!other.empty() && mayLeaveLine() && tryOtherLine("onRetryResetPlayer")) return;
    }
    retry("onRetryResetPlayer", kReasonRetryReset);
}

void Recovery::onRetryNextPlayURL() { retry("onRetryNextPlayURL", kReasonNextUrl); }

void Recovery::onSwitchNetwork() { mControl.reopen("onSwitchNetwork", kReasonNetworkSwitch); }

// The open that a degrade leads to sets the timer for the next one.
void Recovery::onRetryResolutionDegrade(bool alreadyDegraded) {
    if (mPlayer.play.paused || (mPlayer.play.isRetrying && !alreadyDegraded)) {
        mPlayer.retry->startResolutionDegrade();
    } else {
        mSwitcher.degradeResolution();
    }
}

void Recovery::onRetryReportOutside(const TesselErrorRecord&) {
    // What the host has set since the last attempt began gets its own.
    if (mPlayer.opensOtherStreamNext() && mPlayer.retry->beginOtherStream()) return onRetryNextPlayURL();
    mControl.giveUp(OrvaneError(OrvaneErrorCodeGivenUp));
}

void Recovery::onTavroFallBack() {
    enum FallbackType : int32_t { kNone, kBeforeFirstFrame, kAfterFirstFrame };
    {
        const auto report = mPlayer.lockReport();
        auto& rtc = report->play.rtc;
        rtc.playFallback = 1;
        rtc.fallbackBeginTime = TesselTime::currentTimeMs();
        if (rtc.fallbackEndTime < 1) rtc.fallbackEndTime = rtc.fallbackBeginTime;
        if (rtc.fallbackType == kNone)
            rtc.fallbackType = mPlayer.play.showedFirstFrame ? kAfterFirstFrame : kBeforeFirstFrame;
        if (!mPlayer.play.showedFirstFrame) rtc.enableMiniSdp = rtc.enableRtsQuic = 0;
        report->play.ferrio.demuxer = report->play.ferrio.tavroOllen = 0;
    }
    mControl.reopen("onTavroFallBack", kReasonTavroFallback,
                    [this] { mPlayer.config->setFormat(TesselFormat::FLV, false); });
}

void Recovery::onRetryStarted() { mPlayer.reportStallStart(); }

void Recovery::onToMuchRetry() {
    mPlayer.lockReport()->addNetworkQualityBehavior(OrvaneErrorCodeTooManyRetries);
    mPlayer.observer->onRetryExhausted(mPlayer.owner, OrvaneErrorCodeTooManyRetries, "to_much_retry");
}

void Recovery::onSwitchLine(const TesselErrorRecord& error) {
    if (mSwitcher.switchMainBackup("onSwitchLine", OrvaneErrorCodeLineRetried)) {
        TESSEL_LOGI(mPlayer.id, "switch MainBackup success");
        return;
    }
    TESSEL_LOGW(mPlayer.id, "switch MainBackup failed");
    mPlayer.retry->setLineSwitchConfig({});
    mPlayer.thread.postTask([this, error] { mPlayer.retry->onError(error); });
}

}  // namespace tesselplayer::orvane
