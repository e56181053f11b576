/*
 * Moves a play to another resolution or line by reopening it. check tells whether the host's wish
 * can be met, and switchResolution carries it out or keeps it for resumeWithSwitch; the player's
 * own moves pick a target with findLower and share doReplaySwitchResolution. These automatic moves
 * first ask leavesStream, since a stream that the host has set to come next takes precedence. The
 * old address and quality are reported before mControl.reopen is called with the step that sets
 * the new ones. doAbrDegradeResolution is the exception: it at most asks the engine for a lower
 * bitrate and reopens nothing.
 */
#include "api/StreamSwitcher.h"

#include <algorithm>
#include <utility>

#include "api/PublicChoices.h"
#include "api/ReportCodes.h"
#include "core/base/TesselDeviceInfo.h"

namespace tesselplayer::orvane {

using namespace module;

namespace {

const char* reportedKindOf(OrvaneSessionReason reason) {
    if (reason == kReasonResolutionSwitch) return "switch_res_";
    return reason == kReasonHdrDegrade ? "hdr_degrade_" : "degrade_";
}

}  // namespace

// Names what degradeResolution and vvrixDegradeHevrix may land on. The host can still ask for the
// two left out, as check doesn't look here.
bool isFallbackResolution(TesselResolution resolution) {
    return resolution != TesselResolution::MD && resolution != TesselResolution::AO;
}

bool StreamSwitcher::has(TesselResolution resolution) const {
    return mPlayer.streamInfo().hasResolution(resolution, TesselLevel::NONE);
}

OrvaneSupportResolutionSwitchError StreamSwitcher::check(OrvaneResolution resolution,
                                                         OrvaneResolutionSwitchMethod method) const {
    const TesselResolution target = toInternal(resolution);
    const char* name = resolutionToString(target);
    // Judges by the stream that will be opened next, which need not be the one that plays now.
    const TesselStreamInfoWrapper stream = mPlayer.streamToOpenNext();
    if (target == mPlayer.resolution()) {
        TESSEL_LOGW(mPlayer.id, "resolution: '%s' is current resolution.", name);
        return OrvaneSupportResolutionSwitchErrorSameRes;
    }
    if (!stream.hasResolution(target, TesselLevel::NONE)) {
        TESSEL_LOGW(mPlayer.id, "resolution: '%s' is not in streamInfo.", name);
        return OrvaneSupportResolutionSwitchErrorResNotFound;
    }
    // vvrixDegradeHevrix sets this flag when the play has given up vvrix, so the host can't lead
    // it back into that codec.
    if (mPlayer.facts.play.vvrixDegraded && stream.getVCodec(target, mPlayer.level()) == "vvrix") {
        TESSEL_LOGW(mPlayer.id, "resolution: '%s' is not support switch.", name);
        return OrvaneSupportResolutionSwitchErrorVvrixNotSupport;
    }
    // SmoothFirst passes because switchResolutionInternal falls back to a replay; a method that
    // insists on a smooth switch is refused.
    if (method != OrvaneResolutionSwitchMethodReplay && method != OrvaneResolutionSwitchMethodSmoothFirst) {
        TESSEL_LOGD(nullptr, "os: %s, don not support smooth switch on this platform",
                    base::TesselDeviceInfo::getOsName().c_str());
        TESSEL_LOGW(mPlayer.id, "switch resolution to '%s', method: smooth, but not support.", name);
        return OrvaneSupportResolutionSwitchErrorFormatNotSupport;
    }
    return OrvaneSupportResolutionSwitchErrorNoError;
}

void StreamSwitcher::switchResolution(const PlayState::ResolutionSwitch& request) {
    if (mPlayer.facts.status == OrvaneStatusStopped) {
        TESSEL_LOGW(mPlayer.id, "already stopped");
    } else if (mPlayer.play.paused && mPlayer.settings()->FixPauseSwitchResolution != 0) {
        TESSEL_LOGI(mPlayer.id, "already paused, delay switch action until resume");
        mPlayer.play.switchOnResume = request;
    } else {
        switchResolutionInternal(request);
    }
}

bool StreamSwitcher::resumeWithSwitch() {
    // A copy, since switchResolutionInternal clears switchOnResume while it still uses the
    // request.
    const auto request = mPlayer.play.switchOnResume;
    if (!request) return false;
    TESSEL_LOGI(mPlayer.id, "4/7 > doPlay, resume with switch, callByUser: 1, sessionReason: %d",
                kReasonHostPlay);
    mControl.endFailedPlay();
    switchResolutionInternal(*request);
    return mPlayer.play.userPlayed;
}

void StreamSwitcher::switchResolutionInternal(const PlayState::ResolutionSwitch& request) {
    const TesselResolution target = toInternal(request.resolution);
    const char* name = resolutionToString(target);
    TESSEL_LOGD(mPlayer.id, "switch resolution from '%s' to '%s'.", mPlayer.resolutionName(), name);
    if (request.method == OrvaneResolutionSwitchMethodSmoothFirst)
        TESSEL_LOGD(mPlayer.id,
                    "switch resolution to '%s', method: 'smooth', but not support, back to 'replay'.", name);
    mPlayer.play.switchOnResume.reset();
    mPlayer.play.paused = false;  // the host's switch ends a pause
    mPlayer.play.pendingResolutionSwitchReport = true;

    // The format in use before audio only is set aside on the way in, and restored and forgotten
    // on the way out: from FLV to AO stores FLV, and the next switch to another resolution sets
    // FLV again. NONE means that there is nothing to restore.
    TesselFormat& formatBefore = mPlayer.stream.formatBeforeAudioOnly;
    if (target == TesselResolution::AO) {
        // That of a time shift holds no longer than the shift.
        formatBefore = mPlayer.stream.timeShiftSec > 0 ? TesselFormat::NONE : mPlayer.format();
    } else if (formatBefore != TesselFormat::NONE) {
        mPlayer.config->setFormat(std::exchange(formatBefore, TesselFormat::NONE), false);
    }
    mPlayer.state.resolution = target;
    mPlayer.next.resolution.reset();  // this is the later wish
    mPlayer.retry->beginChoice();
    doReplaySwitchResolution(target, kReasonResolutionSwitch);
}

// The host has set another stream, which begins as the host wants it, whatever this one calls for.
bool StreamSwitcher::leavesStream() {
    // True means that a reopen has been asked for and the caller must do no more.
    if (!mPlayer.opensOtherStreamNext()) return false;
    mControl.reopen("leavesStream", kReasonNextUrl);
    return true;
}

void StreamSwitcher::doReplaySwitchResolution(TesselResolution to, OrvaneSessionReason reason) {
    // A switch that the host asked for goes on, as it is the host's own wish; a degrade was meant
    // for the stream now being left.
    if (reason != kReasonResolutionSwitch && leavesStream()) return;
    const std::string from = mPlayer.resolutionName();
    // resolutionBeforeOrigin reads this name later to find the way back.
    mPlayer.lockReport()->play.abr.lastRes = from;
    if (reason == kReasonDegrade) mPlayer.observer->onResolutionDegrade(mPlayer.owner, toPublic(to));
    reportSwitchUrl(to, mPlayer.level(), reportedKindOf(reason) + from + "_to_" + resolutionToString(to),
                    reason);
    // The step refers to this method's own argument, so reopen must run it before it returns.
    mControl.reopen("doReplaySwitchResolution", reason, [&] { mPlayer.config->setResolution(to, false); });
}

void StreamSwitcher::reportSwitchUrl(TesselResolution resolution, TesselLevel level,
                                     const std::string& reason, int32_t code) {
    if (!mPlayer.play.userPlayed) return;
    const TesselStreamInfoWrapper& stream = mPlayer.streamInfo();
    mPlayer.logger().onSwitchUrl(mPlayer.playUrl(), stream.getUrl(resolution, level, mPlayer.format()),
                                 reason, code, stream.getVBitrate(resolution, level));
}

std::optional<TesselResolution> StreamSwitcher::findLower(const Filter& isSuitable) const {
    const auto end = kResolutionQualityOrder.end();
    const auto current = std::ranges::find(kResolutionQualityOrder, mPlayer.resolution());
    // The order runs from best to worst, so the first match after the current one is the nearest
    // lower. A current resolution that isn't in the order finds none; the test also keeps current
    // + 1 from passing the end.
    const auto found = current == end ? end : std::find_if(current + 1, end, isSuitable);
    TESSEL_LOGD(mPlayer.id, "new resolution is %s", found == end ? "none" : resolutionToString(*found));
    if (found == end) return std::nullopt;
    return *found;
}

// True means that a reopen was asked for, even if it went to the host's next stream instead of a
// lower resolution.
bool StreamSwitcher::degradeResolution() {
    const auto target =
        findLower([&](TesselResolution lower) { return isFallbackResolution(lower) && has(lower); });
    if (!target) {
        TESSEL_LOGW(mPlayer.id, "already in the lowest resolution");
        return false;
    }
    mPlayer.lockReport()->play.startUp.prepareErrorCode = kPrepareDegraded;
    doReplaySwitchResolution(*target, kReasonDegrade);
    return true;
}

bool StreamSwitcher::hdrDegradeResolution() {
    const auto target = findLower([&](TesselResolution lower) {
        return lower != TesselResolution::AO && has(lower) &&
               !mPlayer.streamInfo().isSDKParamFlagSet(lower, mPlayer.level());
    });
    // LD is the floor here: from it the search counts as failed, even if a resolution further down
    // the order would fit.
    if (!target || mPlayer.resolution() == TesselResolution::LD) {
        TESSEL_LOGW(mPlayer.id, "already in the lowest resolution");
        return false;
    }
    doReplaySwitchResolution(*target, kReasonHdrDegrade);
    return true;
}

bool StreamSwitcher::vvrixDegradeHevrix() {
    if (const std::string ability = mPlayer.lockReport()->play.address.urlAbility; ability != "vvrix") {
        TESSEL_LOGD(mPlayer.id, "current url ability %s is not vvrix, skip", ability.c_str());
        return false;
    }
    const auto isHevc = [&](TesselResolution resolution) {
        return isFallbackResolution(resolution) && has(resolution) &&
               mPlayer.streamInfo().getVCodec(resolution, mPlayer.level()) == "hevrix";
    };
    auto target = findLower(isHevc);
    // With nothing lower in hevrix the search goes up, to the best that has it: if only the first
    // of five resolutions is in hevrix, a play in the third moves to the first. The current one is
    // left out, since it would be no change.
    if (const auto best = std::ranges::find_if(kResolutionQualityOrder, isHevc);
        !target && best != kResolutionQualityOrder.end() && *best != mPlayer.resolution()) {
        target = *best;
    }
    if (!target) {
        TESSEL_LOGD(mPlayer.id, "can not find hevrix resolution to degrade");
        return false;
    }
    mPlayer.facts.play.vvrixDegraded = true;
    doReplaySwitchResolution(*target, kReasonDegrade);
    return true;
}

void StreamSwitcher::doAbrDegradeResolution() {
    if (mPlayer.properties().getInt("SarnexKeySetEnableRealAutoResolution", 0) != 1) {
        TESSEL_LOGI(mPlayer.id, "enableRealAutoResolution is not enable");
        return;
    }
    const auto settings = mPlayer.settings();
    TESSEL_LOGD(
        mPlayer.id,
        "isRetrying: %d, enableDegrade: %d, enableExternalSmoothSwitch: %d, enableUseDummyFlvAbr: %d, "
        "abrDisablePlayerDecisionConfig: %d",
        mPlayer.play.isRetrying, settings->EnablePlovikResolutionDegrade.value(),
        settings->EnableExternalSmoothSwitch.value(), settings->EnableFLVDummyABR.value(),
        settings->disable_algorithm.value());

    // With these settings, and outside a retry, the decision is left to the bitrate switcher. The
    // search below then only tells the log what comes next, and whether there is a lower level at
    // all.
    const bool isLeftToSwitcher = !mPlayer.play.isRetrying && settings->EnablePlovikResolutionDegrade == 1 &&
                                  settings->EnableExternalSmoothSwitch == 1 &&
                                  settings->EnableFLVDummyABR == 1 && settings->disable_algorithm != 1;
    if (!isLeftToSwitcher) {
        TESSEL_LOGI(mPlayer.id, "player resolution downgrade bitrate");
        mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_SET_LIVE_ABR_SWITCH_ACTION, 1);
    } else if (const auto target = findLower([&](TesselResolution lower) {
                   return mPlayer.streamInfo().hasLevel(lower, mPlayer.level());
               })) {
        TESSEL_LOGI(mPlayer.id, "plovik abr resolution downgrade resolution: %s",
                    resolutionToString(*target));
    } else {
        TESSEL_LOGE(mPlayer.id, "plovik abr resolution downgrade failed");
        return;
    }
    // From 0 the next step needs the full number of stalls again: with a limit of 3, the third
    // stall from here. Otherwise each further stall would already be at the limit.
    if (settings->EnableABRDegradeResResetStallCount == 1) mPlayer.session.stalls.count = 0;
}

bool StreamSwitcher::isSupportSwitchMainAndBackup() const {
    // In the mode "Forward" the retry processor may have rules of its own for the lines.
    const std::string mode = mPlayer.streamInfo().getStreamMode();
    const base::TesselJSONObject rules = mPlayer.settings()->lineSwitch.object();
    // Lines are switched here in each mode but "Forward", and in "Forward" too as long as those
    // rules aren't enabled.
    if (mPlayer.stream.enableMainBackupSwitch && (mode != "Forward" || !rules.optBool("enable", false)))
        return true;
    TESSEL_LOGD(mPlayer.id, "switchMainBackup, not enable, streamMode: %s, lineSwitchConfig: %s",
                mode.c_str(), rules.toString().c_str());
    return false;
}

bool StreamSwitcher::hasOtherLine() const {
    // The other line must have the resolution now playing; a different one there isn't enough.
    if (mPlayer.streamInfo().hasLevel(mPlayer.resolution(), mPlayer.otherLevel())) return true;
    TESSEL_LOGW(mPlayer.id, "no %s level", levelToString(mPlayer.otherLevel()));
    return false;
}

std::optional<TesselResolution> StreamSwitcher::resolutionBeforeOrigin() const {
    if (!mPlayer.stream.backupToOrigin || mPlayer.resolution() != TesselResolution::ORIGIN)
        return std::nullopt;
    // lastRes holds the quality that the last resolution switch left. For a play that fell back to
    // ORIGIN it is the one to return to when the line changes.
    const TesselResolution before = resolutionFromString(mPlayer.lockReport()->play.abr.lastRes);
    if (before == TesselResolution::NONE) return std::nullopt;
    return before;
}

bool StreamSwitcher::switchMainBackup(const char* callApi, OrvaneErrorCode reason) {
    // A withdrawn line may be left even when switching is turned off.
    if (reason != OrvaneErrorCodeLineWithdrawn && !mPlayer.stream.enableMainBackupSwitch) {
        TESSEL_LOGW(mPlayer.id, "switchMainBackup, not enable, sessionReason: %d", reason);
        return false;
    }
    const TesselLevel target = mPlayer.otherLevel();
    const bool toBackup = target == TesselLevel::BACKUP;
    TESSEL_LOGD(mPlayer.id, "switch from %s to %s, sessionReason: %d, callApi: %s", mPlayer.levelName(),
                levelToString(target), reason, callApi);
    if (!hasOtherLine()) return false;
    if (leavesStream()) return true;

    const TesselStreamInfoWrapper& stream = mPlayer.streamInfo();
    TesselResolution resolution = mPlayer.resolution();
    reportSwitchUrl(resolution, target, toBackup ? "main_to_backup" : "backup_to_main", reason);
    mPlayer.logger().setCurrentPlayUrl(stream.getUrl(resolution, target, mPlayer.format()));
    // Tested on the other line, since hasOtherLine has only checked the current resolution.
    if (const auto before = resolutionBeforeOrigin(); before && stream.hasResolution(*before, target))
        resolution = *before;

    mPlayer.retry->takeFreshStart();
    ++mPlayer.stream.mainBackupSwitchCount;
    mPlayer.observer->onMainBackupSwitch(
        mPlayer.owner, toBackup ? OrvaneStreamTypeBackup : OrvaneStreamTypeMain, OrvaneError(reason));
    const int32_t direction = toBackup ? kReasonMainToBackup : kReasonBackupToMain;
    // With the general code the new session carries the direction as its reason, otherwise the
    // error that led here. Line and resolution are set in one step, so that the new line isn't
    // opened with a quality chosen for the old one.
    mControl.reopen("switchMainBackup", reason == OrvaneErrorCodeGeneral ? direction : reason, [&] {
        mPlayer.config->setLevel(target, false);
        mPlayer.config->setResolution(resolution, false);
    });
    return true;
}

}  // namespace tesselplayer::orvane
