/*
 * Sets the engine's loudness options from the measurements in SEI messages, and tells the reports
 * and the host what was set. Messages that come while the player prepares wait in
 * session.loudness.early until onPrepared replays them through onSei. From there one message may
 * feed the source route, strategy 3 and balance 2, in that order; a configured effect model shuts
 * out only balance 2 and the skip decision. What has been applied is kept in session.loudness, so
 * that balance 2 acts once for each publisher while strategy 3 sends on larger changes.
 */
#include "api/SeiLoudness.h"

#include <cmath>
#include <utility>

namespace tesselplayer::orvane {

using namespace module;
using base::TesselJSONObject;

namespace {

// Compared exactly, so a measured -1.0 counts as absent too.
constexpr float kAbsent = -1.0f;

// How the reports name the method in use, and its effect.
enum StrategyType : int32_t { kBySettings = 1, kBalance2BySei, kStrategy3BySei };
enum ReportedEffect : int32_t {
    kReportedPeakLoudness = 2,
    kReportedTargetLoudness = 4,
    kReportedStrategy3 = 8
};
// The values of the setting "AudioBalanceEffectType".
enum EffectType : int32_t { kNoEffectGiven = -1, kPeakLoudness = 1, kTargetLoudness };

// Turns decibels into a linear amplitude, where 20 dB are a factor of ten: 0 dB gives 1.0, -20 dB
// gives 0.1 and -6 dB about 0.5.
float amplitudeOf(float db) {
    constexpr double kDbPerDecade = 20;
    return static_cast<float>(std::pow(10.0, db / kDbPerDecade));
}

// The place of each entry is also its index in session.loudness.strategy3Values, so both must keep
// the same length and order.
constexpr std::pair<const char*, const TesselOptionKey*> kStrategy3Values[] = {
    {"shorttermLoudness", &MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_SHORTTERM_LOUDNESS},
    {"momentaryLoudness", &MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_MOMENTARY_LOUDNESS},
    {"windowLoudness", &MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_WINDOW_LOUDNESS},
    {"windowPeak", &MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_WINDOW_PEAK},
};

}  // namespace

void SeiLoudness::onSei(const TesselJSONObject& sei) {
    // The engine has no sound yet that it could balance.
    if (mPlayer.facts.status == OrvaneStatusPreparing) return mPlayer.session.loudness.early.push_back(sei);

    const auto settings = mPlayer.settings();
    if (settings->EnableTonalkitProcess == 1) setTonalkitProcessBySEI(sei);
    if (isStrategy3Wanted()) setAudioLiveBalance3BySEI(sei);

    // With a model the engine measures for itself.
    if (!mPlayer.onceConfig.getStringOption(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_MODEL_PATH, "").empty()) return;
    decideSkip(sei);
    if (settings->EnableAudioBalanceBySei == 1) {
        const char* key =
            settings->EnableUseMixLoudnessInfo == 1 && sei.has("mixloudness") ? "mixloudness" : "loudness";
        setAudioLiveBalance2BySEI(sei.optJSONObject(key), "sourceLuft", "sourcePeak", Publisher::kOwn);
    }
    // Both publishers may apply in one message. They write the same engine options, so a value
    // from the third publisher, set last, is the one that stays.
    if (settings->ThirdPubAudioBalanceEnable == 1) {
        setAudioLiveBalance2BySEI(sei.optJSONObject("audio_loudness"), "integrated_source_loudness",
                                  "integrated_source_peak", Publisher::kThird);
    }
}

// To be called once the status is no longer Preparing, or onSei would only queue the messages
// again. The list is emptied before the loop, so that onSei can't add to the list being walked.
void SeiLoudness::onPrepared() {
    for (const TesselJSONObject& sei : std::exchange(mPlayer.session.loudness.early, {})) onSei(sei);
}

// Route and scene go to the engine together or not at all: without a route, or with a scene other
// than "default" (0) and "music" (1), the former options stay.
void SeiLoudness::setTonalkitProcessBySEI(const TesselJSONObject& sei) {
    enum Scene : int32_t { kUnknown = -1, kDefault, kMusic };
    const TesselJSONObject info = sei.optJSONObject("audioCommonInfo");
    const int32_t route = info.optInt("audioRouter", -1);
    if (route == -1) return;

    const std::string name = info.optString("denoiseAedScene", "");
    const Scene scene = name == "default" ? kDefault : name == "music" ? kMusic : kUnknown;
    TESSEL_LOGD(mPlayer.id, "set sourceRoute: %d, sourceAedScene: %d", route, scene);
    if (scene == kUnknown) return;
    mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_AUDIO_SOURCE_ROUTE, route);
    mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_AUDIO_SOURCE_AED_SCENE, scene);
    mPlayer.lockReport()->interval.aedScenes.add(scene);
}

bool SeiLoudness::isStrategy3Wanted() const {
    const TesselJSONObject external =
        mPlayer.properties().getJSON("SarnexKeySetAudioLoudnessStrategy3ExternalConfig");
    // The host's config wins as soon as it has "enable", whatever its value: {"enable": false}
    // turns strategy 3 off although the setting is 1.
    const bool hostDecides = external.has("enable");
    const bool isWanted = hostDecides ? external.optBool("enable", false)
                                      : mPlayer.settings()->EnableAudioLoudnessStrategy3 == 1;
    if (isWanted || hostDecides)
        TESSEL_LOGD(mPlayer.id, "[live_audio] %s live balance strategy3", isWanted ? "enable" : "disable");
    return isWanted;
}

void SeiLoudness::setAudioLiveBalance3BySEI(const TesselJSONObject& sei) {
    constexpr float kLeastChangeDb = 1.0f;
    const TesselJSONObject measured = sei.optJSONObject(sei.has("loudness") ? "loudness" : "audio_loudness");
    if (measured.empty()) return;

    SessionState::Loudness& state = mPlayer.session.loudness;
    for (size_t i = 0; i < std::size(kStrategy3Values); ++i) {
        const auto [name, option] = kStrategy3Values[i];
        const float value = measured.optFloat(name, kAbsent);
        // The comparison is with the value last sent, not last seen, so a slow drift gets through
        // in the end: after -20.0 a reading of -20.8 is dropped, and -21.2 is sent and becomes the
        // new base.
        if (value == kAbsent || std::abs(value - state.strategy3Values[i]) <= kLeastChangeDb) continue;
        TESSEL_LOGD(mPlayer.id, "[live_audio] set %s: %0.5f", name, value);
        state.strategy3Values[i] = value;
        mPlayer.mediaPlayer->setFloatOption(*option, value);
    }

    const float loudness = measured.optFloat("windowLoudness", kAbsent);
    const float peak = measured.optFloat("windowPeak", kAbsent);
    // Only the first measurement switches the strategy on, after its values and the target are
    // set, so the engine has them when it starts.
    if (!std::exchange(state.strategy3Started, true)) {
        applyTarget();
        mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_ENABLE_AUDIO_LOUDNESS_STRATEGY_3, 1);
        // Taken after applyTarget, which locks the report itself and leaves there the target that
        // the log prints.
        const auto report = mPlayer.lockReport();
        report->play.loudness.volumeBalanceStrategyType = kStrategy3BySei;
        report->play.loudness.volumeBalanceEffectType = kReportedStrategy3;
        TESSEL_LOGI(mPlayer.id,
                    "[live_audio] from sei success, targetLufs: %0.5f, sourceLuft: %0.5f, sourcePeak: %0.5f",
                    report->play.loudness.volumeBalanceTargetLufs, loudness, peak);
    }
    const float target = mPlayer.lockReport()->play.loudness.volumeBalanceTargetLufs;
    if (loudness != kAbsent && peak != kAbsent) reportLoudness(loudness, peak, target);
}

void SeiLoudness::setAudioLiveBalance2BySEI(const TesselJSONObject& measured, const char* loudnessKey,
                                            const char* peakKey, Publisher publisher) {
    const bool isThird = publisher == Publisher::kThird;
    SessionState::Loudness& state = mPlayer.session.loudness;
    if (!measured.has(loudnessKey) || !measured.has(peakKey)) return;
    // The flag is taken only after both keys were found, so a message without a measurement
    // doesn't use up the publisher's one turn.
    if (std::exchange(isThird ? state.thirdPublishBalanceApplied : state.balance2Applied, true)) return;

    const float loudness = measured.optFloat(loudnessKey, kAbsent);
    const float peakDb = measured.optFloat(peakKey, kAbsent);
    TESSEL_LOGD(mPlayer.id,
                "[live_audio] set %saudio balance2 by sei, sourceLuft: %0.5f, sourcePeakDB: %0.5f",
                isThird ? "third publish " : "", loudness, peakDb);
    if (loudness != kAbsent) mPlayer.mediaPlayer->setFloatOption(MEDIA_PLAYER_OPTION_AE_SRC_LUFS, loudness);
    // The peak goes to the engine as an amplitude, while the reports and the host get it in dB.
    if (peakDb != kAbsent)
        mPlayer.mediaPlayer->setFloatOption(MEDIA_PLAYER_OPTION_AE_SRC_PEAK, amplitudeOf(peakDb));
    applyTarget();
    chooseBalanceEffect();
    {
        // The inner scope gives the lock back before reportLoudness takes it again.
        const auto report = mPlayer.lockReport();
        auto& reported = report->play.loudness;
        (isThird ? reported.hasOpenThirdPubAudioBalanceBySei : reported.hasOpenAudioBalanceBySei) = 1;
        // Strategy 3 runs earlier in onSei; if it has entered itself here, its entry stays.
        if (reported.volumeBalanceStrategyType == kBySettings)
            reported.volumeBalanceStrategyType = kBalance2BySei;
    }
    const float target = mPlayer.settings()->AudioBalanceTargetLuft;
    reportLoudness(loudness, peakDb, target);
}

// Without EnableOnlyAudioBalanceBySei, or with type -1, the engine's volume option is switched on
// in place of a chosen effect. The reports number the effects differently: type 1 is reported as 2
// and type 2 as 4. Another type still reaches the engine but leaves the reported effect as it was.
void SeiLoudness::chooseBalanceEffect() {
    const auto settings = mPlayer.settings();
    const int32_t type = settings->AudioBalanceEffectType;
    if (settings->EnableOnlyAudioBalanceBySei != 1 || type == kNoEffectGiven) {
        TESSEL_LOGD(mPlayer.id, "[live_audio] set enable optimize volume2");
        mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_ENABLE_OPTIMIZE_VOLUME2, 1);
        return;
    }
    TESSEL_LOGD(mPlayer.id, "[live_audio] set audio balance effect type: %d", type);
    mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_TYPE, type);
    if (type == kPeakLoudness)
        mPlayer.lockReport()->play.loudness.volumeBalanceEffectType = kReportedPeakLoudness;
    if (type == kTargetLoudness)
        mPlayer.lockReport()->play.loudness.volumeBalanceEffectType = kReportedTargetLoudness;
}

void SeiLoudness::applyTarget() {
    const auto settings = mPlayer.settings();
    float target = settings->AudioBalanceTargetLuft;
    if (settings->EnableExternalAETargetLufs == 1) {
        target = mPlayer.properties().getFloat("SarnexKeySetVolumeBalanceTargetLUFS", 0);
        TESSEL_LOGD(mPlayer.id, "[live_audio] external audio effect target lufs: %0.5f", target);
    }
    if (target == kAbsent) return;
    TESSEL_LOGD(mPlayer.id, "[live_audio] audio effect target lufs: %0.5f", target);
    mPlayer.lockReport()->play.loudness.volumeBalanceTargetLufs = target;
    mPlayer.mediaPlayer->setFloatOption(MEDIA_PLAYER_OPTION_AE_TAR_LUFS, target);
}

void SeiLoudness::decideSkip(const TesselJSONObject& sei) {
    const std::string source = sei.optString("source", "");
    // A message that names no source leaves the last decision standing, which is kept with the
    // stream. One from a source that isn't a call resumes the balance.
    if (mPlayer.settings()->EnableSkipAudioBalanceInLink == 1 && !source.empty()) {
        const bool isCall = source == "QxPlovik" && sei.has("app_data");
        if (std::exchange(mPlayer.stream.skipsLoudnessBalance, isCall) != isCall)
            TESSEL_LOGD(mPlayer.id, "[live_audio] %s audio balance by sei", isCall ? "skip" : "resume");
    }
    // The host must set this property to something other than 0, or the effect is skipped.
    const bool skip = mPlayer.stream.skipsLoudnessBalance ||
                      mPlayer.properties().getInt("SarnexKeySetEnableVolumeBalancePhase2", 0) == 0;
    mPlayer.mediaPlayer->setIntOption(MEDIA_PLAYER_OPTION_ENABLE_SKIP_AUDIO_EFFECT, skip);
    if (skip) mPlayer.lockReport()->play.loudness.hasSkipAudioBalanceBySei = 1;
}

void SeiLoudness::reportLoudness(float sourceLufs, float sourcePeakDb, float targetLufs) {
    mPlayer.lockReport()->play.loudness.sourceStreamLuft = sourceLufs;
    mPlayer.lockReport()->play.loudness.sourceStreamLuftPeak = sourcePeakDb;
    // Both locks above ended with their statements, so neither is held while the host's callback
    // runs.
    const OrvaneAudioLoudnessInfo info{sourceLufs, sourcePeakDb, targetLufs,
                                       mPlayer.settings()->EnableExternalAETargetLufs != 0};
    mPlayer.observer->onAudioLoudnessInfo(mPlayer.owner, info);
}

}  // namespace tesselplayer::orvane
