/*
 * Runs audio frames through a row of optional stages, each in a slot whose number sets its turn.
 * rebuild() fills the slots for a format according to the options. prepareFor() applies what has
 * changed since the last frame; runBeforeHost() and runAfterHost() then send the frame through the
 * first and the second part of the row, with room for other work between them. Many setters just
 * note a value that the next prepareFor() acts on. One mutex keeps stages from being replaced
 * while a frame is in them.
 */
#include "engine/audio/graph/AudioEffectChain.h"

#include <algorithm>
#include <cassert>
#include <cstring>

#include "engine/audio/filter/AudioEffectSonexaFilter.h"
#include "engine/audio/filter/AudioGainFilters.h"
#include "engine/player/AVFactory.h"
#include "engine/player/JsonText.h"
#include "platform/lock_check.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_graph";

// The order is that of mLoudness: setFloatValue() stores a value at its key's position, and
// updateProcessorParameters() passes it on under the key at that position. The two must be changed
// together.
constexpr uint32_t kLoudnessKeys[] = {option::kAudioLoudnessStrategy3ShorttermLoudness,
                                      option::kAudioLoudnessStrategy3MomentaryLoudness,
                                      option::kAudioLoudnessStrategy3WindowLoudness};
constexpr uint32_t kDenoiseKeys[] = {key::kDenoiseFirstValue, key::kDenoiseSecondValue,
                                     key::kDenoiseThirdValue};
constexpr int32_t kEvenMixPercent = 50;
constexpr int64_t kDefaultDetectionMs = 10000, kMinDetectionMs = 1000, kDetectionMarginMs = 100;

void tellFormat(AVValue& stage, const AudioFormat& format) {
    stage.setIntValue(key::kSampleRate, format.sampleRate);
    stage.setIntValue(key::kChannels, format.channels);
}

}  // namespace

struct AudioEffectChain::Detector {
    Slot slot;
    uint32_t configOption;
    const char* resultName;
};

// Walked both to create the detectors and to collect their results, so a row added here takes part
// in the two.
const AudioEffectChain::Detector AudioEffectChain::kDetectors[] = {
    {kDetectBeforeEffect, option::kSonexaDetectBeforeEffect, "before_audioEffect"},
    {kDetectAfterEffect, option::kSonexaDetectAfterEffect, "after_audioEffect"},
    {kDetectAfterHost, option::kSonexaDetectAfterProcessor, "after_sonexa_process"},
};

// The places of the two movable stages are chosen here; the slot not chosen stays empty. Code that
// deals with these stages has to go through the two members and not name a slot.
AudioEffectChain::AudioEffectChain(AVNode& graph)
    : mGraph(graph),
      mChannelExpandSlot(isOn(option::kAudioChannelExpandPosition) ? kLateChannelExpand
                                                                   : kEarlyChannelExpand),
      mStereoPlaybackSlot(isOn(option::kAudioStereoPlaybackPosition) ? kLateStereoPlayback
                                                                     : kEarlyStereoPlayback),
      mEnableDynamicMix(isOn(option::kEnableDynamicMix)),
      mCountsProcessedAudio(isOn(option::kCountProcessedAudio)),
      mSonexaDetectionThresMs(graph.configInt(option::kSonexaDetectionTime, kDefaultDetectionMs)),
      mDynamicMixVoiceRate(graph.panelInt(option::kDynamicMixVoiceRate, kEvenMixPercent)),
      mDynamicMixBackgroundRate(graph.panelInt(option::kDynamicMixBackgroundRate, kEvenMixPercent)) {}

// No lock is taken, so no other thread may use the chain by now.
AudioEffectChain::~AudioEffectChain() {
    for (int slot = 0; slot < kSlotCount; ++slot) put(static_cast<Slot>(slot), nullptr);
}

// Called with mMutex held, except from the destructor. Letting go of a stage doesn't amount to
// closing it, so the old one is closed first. Null just empties the slot.
void AudioEffectChain::put(Slot slot, Strong<AVSource> stage) {
    if (mStages[slot]) mStages[slot]->close();
    mStages[slot] = std::move(stage);
}

AVSource* AudioEffectChain::putEffect(Slot slot, int32_t type) {
    AV_LOGI(this, "factory create audioEffect by effectType:%d", type);
    // Emptied first: the old effect is closed before its successor is made, and without a factory,
    // or if it makes nothing, the slot stays empty and the caller gets null.
    put(slot, nullptr);
    if (const auto factory = mGraph.panel().ref<AVFactory>(key::kModuleFactory)) {
        factory->createNoAudioEffect(type, &mGraph, mStages[slot]);
    }
    AVSource* effect = mStages[slot].get();
    if (effect) {
        effect->setNotifyer(&mGraph);
        tellFormat(*effect, mFormat);
    }
    return effect;
}

// Goes through the options anew, but leaves a slot alone when its option is off, so an effect that
// was opened on request outlives a change of format. mFormat is set first because the new stages
// are told of it.
void AudioEffectChain::rebuild(const AudioFormat& format, int64_t streamDurationMs) {
    std::lock_guard lock(mMutex);
    mFormat = format;
    settingAudioEffect();
    settingFactoryEffects();
    settingOwnFilters();
    settingTonalkitProcessor();
    settingSonexaFilters(streamDurationMs);
}

void AudioEffectChain::settingAudioEffect() {
    // An explicit 0 switches the effect off; a panel without the option gives -1, and the work
    // goes on.
    if (mGraph.panelInt(option::kEnableAudioEffect, -1) == 0) return;
    const int32_t type = chooseEffectType();
    if (AVSource* effect = putEffect(kAudioEffect, type)) {
        mEffectActive = true;
        mEffectType = type;
        AV_LOGI(this, "get effectType:%d,sampleRate:%d,AVAudioEffect:%p", type, mFormat.sampleRate, effect);
        if (mGraph.configInt(option::kAudioEffectBlockSizeOpt) > 0) {
            effect->setIntValue(option::kAudioEffectBlockSizeOpt, 1);
        }
    }
    if (mStages[kPreprocessEffect]) {
        mEffectType = preprocessEffectType();
        AV_LOGI(this, "preprocess audio effect.effectType:%d,sampleRate:%d", mEffectType.load(),
                mFormat.sampleRate);
    }
}

// A type falls back on a simpler one when the figures that it works with are missing.
int32_t AudioEffectChain::chooseEffectType() {
    constexpr int32_t kMinVolumeInfoVersion = 2;
    AVInteractionPanel& panel = mGraph.panel();
    int32_t type = mGraph.panelInt(option::kAudioEffectType, -1);

    const int32_t version = mGraph.panelInt(option::kVolumeInfoVersion);
    if (type == kVolumeInfoLoudness &&
        (version < kMinVolumeInfoVersion || panel.getStrConfigValue(option::kVolumeInfo).size() == 0)) {
        const bool skipStrategy = mGraph.configInt(option::kSkipLoudnessStrategy) != 0;
        type = skipStrategy ? kPeakLoudness : kLoudnessStrategy;
        if (mGraph.configInt(option::kVolumeInfoFallbackToCompressor)) type = kCompressor;
        AV_LOGI(
            this,
            "fallback to loundnessStrategy by invalid volumeInfoVer:%d,effectType:%d skipLoudnessStrategy:%d",
            version, type, skipStrategy);
    }
    // Tests the outcome of the first fallback too: kVolumeInfoLoudness with version 1 can become
    // kLoudnessStrategy, and then kCompressor if the panel has no source peak. A value of 0 counts
    // as missing.
    const bool needsPeak = type == kPeakLoudness || type == kPeakLoudness2 || type == kLoudnessStrategy;
    if (needsPeak && floatValue(panel, option::kAeSrcPeak, 0) == 0) {
        AV_LOGI(this, "fallback to IsCompressor by invalid peak,effectType:%d", type);
        return kCompressor;
    }
    if (type == kTargetLoudness && floatValue(panel, option::kAeTarLufs, 0) == 0) {
        AV_LOGI(this, "fallback to IsCompressor by invalid targetLufs, type:%d", type);
        return kCompressor;
    }
    return type;
}

int32_t AudioEffectChain::preprocessEffectType() const {
    const int32_t type = mGraph.configInt(option::kPreprocessAudioEffectType, -1);
    return type == -1 ? kOptimizeVolume : type;
}

void AudioEffectChain::settingFactoryEffects() {
    // With the fallback option the slot is filled at once. Otherwise it keeps whatever was opened
    // on request, which just needs to hear of the new format.
    if (isOn(option::kEnableAudioLiveBalance3Fallback)) {
        if (putEffect(kPreprocessEffect, isOn(option::kAudioLiveBalance3FallbackToCompressor)
                                             ? kCompressor
                                             : kLoudnessStrategy3))
            AV_LOGI(this, "settingAudioLoudnessStrategy3WithFallback create success");
    } else if (mStages[kPreprocessEffect]) {
        tellFormat(*mStages[kPreprocessEffect], mFormat);
    }
    if (isOn(option::kEnableAudioStereoPlayback) && putEffect(mStereoPlaybackSlot, kStereoPlayback))
        AV_LOGI(this, "settingAudioPlaybackStereo success");
    for (const Slot slot : {kMetricBefore, kMetricAfter}) {
        const bool after = slot == kMetricAfter;
        if (!isOn(after ? option::kAudioMetricAfterAe : option::kAudioMetricBeforeAe)) continue;
        AVSource* metric = putEffect(slot, kMetric);
        if (!metric) continue;
        metric->setIntValue(key::kAfterEffect, after);
        AV_LOGI(this, "gen %s AE audio metric processor, samplaRate:%d", after ? "after" : "before",
                mFormat.sampleRate);
    }
}

void AudioEffectChain::settingOwnFilters() {
    if (isOn(option::kAudioSoftGainEnable)) {
        put(kSoftGain, makeStrong<AVAudioSoftGain>(&mGraph));
        AV_LOGI(this, "settingAudioSoftGain success");
    }
    if (isOn(option::kEnableAudioSoftGainRamp)) {
        put(kSoftGainOptimize, makeStrong<AVAudioSoftGainOptimize>(&mGraph));
        AV_LOGI(this, "settingAudioSoftGainOptimize success");
    }
    if (isOn(option::kEnableMonoConverter)) mMonoConverter.emplace();
    if (isOn(option::kEnableAudioChannelExpand)) {
        const AVAudioChannelExpand::Settings settings{
            .weakSide = mGraph.configInt(option::kChannelExpandSide),
            .process = mGraph.configInt(option::kAudioChannelExpandProcessType),
            .mixRatio = floatValue(mGraph, option::kChannelExpandRatio, 0),
            .levelDifferenceDb = floatValue(mGraph, key::kChannelExpandLevelDiff, 0),
            .analyse = isOn(option::kAudioChannelExpandOpenAnalyzeAudioFrame),
            .analysisSeconds = floatValue(mGraph, key::kChannelExpandAnalysisTime, 0)};
        put(mChannelExpandSlot, makeStrong<AVAudioChannelExpand>(&mGraph, settings));
        AV_LOGI(this, "settingAudioChannelExpand success");
    }
}

void AudioEffectChain::settingTonalkitProcessor() {
    constexpr struct {
        Slot slot;
        uint32_t enable, config;
    } kPositions[] = {
        {kAlgo1, option::kEnableTonalkitAlgoPosition1, option::kTonalkitAlgoPosition1Config},
        {kAlgo2, option::kEnableTonalkitAlgoPosition2, option::kTonalkitAlgoPosition2Config},
        {kAlgo3, option::kEnableTonalkitAlgoPosition3, option::kTonalkitAlgoPosition3Config},
        {kAlgo4, option::kEnableTonalkitAlgoPosition4, option::kTonalkitAlgoPosition4Config},
    };
    if (!isOn(option::kEnableTonalkitProcess)) return;
    if (isOn(option::kEnableTonalkitDenoise)) {
        put(kDenoise, mTonalkitFactory.createDenoiseProcessor());
        AV_LOGI(this, "settingAudioDenoiseProcessor %s", mStages[kDenoise] ? "success" : "failed");
    }
    for (const auto& [slot, enable, config] : kPositions) {
        if (!isOn(enable)) continue;
        put(slot, mTonalkitFactory.createAlgoProcessor(mGraph, mGraph.getStrConfigValue(config)));
        // Creation may fail and leave the slot empty. Position 1 counts as before the effect and
        // the others as after it, which agrees with the slots that getStringValue() asks.
        if (mStages[slot]) mStages[slot]->setIntValue(key::kAfterEffect, slot != kAlgo1);
    }
}

void AudioEffectChain::settingSonexaFilters(int64_t streamDurationMs) {
    using Filter = AudioEffectSonexaFilter;
    if (mGraph.panelInt(option::kEnableSonexaEldrune))
        put(kEldrune, makeStrong<Filter>(mGraph, Filter::kEldrune));
    if (mGraph.panelInt(option::kEnableSonexaCalitune))
        put(kCalitune, makeStrong<Filter>(mGraph, Filter::kCalitune));

    // Results are taken once: after that, a rebuild brings no detectors back.
    if (!mGraph.configInt(option::kEnableSonexaDetection) || mDetectionDone) return;
    // With the default threshold of 10000 ms, a stream of 800 ms gets no detectors. One of 5000 ms
    // lowers the threshold to 4900 if option::kAdaptSonexaDetectionTime is on, so that it can be
    // reached before the stream ends. The minimum isn't looked at when the stream is at least as
    // long as the threshold.
    if (streamDurationMs < mSonexaDetectionThresMs) {
        if (streamDurationMs < kMinDetectionMs) {
            AV_LOGI(this, "dur(%" PRId64 ") is too short, skip sonexa detect", streamDurationMs);
            return;
        }
        if (isOn(option::kAdaptSonexaDetectionTime))
            mSonexaDetectionThresMs = streamDurationMs - kDetectionMarginMs;
    }
    for (const Detector& detector : kDetectors) {
        const int32_t config = mGraph.configInt(detector.configOption);
        if (config == 0) continue;
        put(detector.slot, makeStrong<Filter>(mGraph, Filter::kDetection));
        AV_LOGI(this, "init dectionFilter:%p config:%d", mStages[detector.slot].get(), config);
        mStages[detector.slot]->setIntValue(option::kSonexaDetectionConfig, config);
    }
}

void AudioEffectChain::checkAudioEffectParamBuffer(AVBuffer& pack) {
    const float loudness = floatValue(pack, option::kAeSrcLufs, 0),
                peak = floatValue(pack, option::kAeSrcPeak, 0);
    // The figures are in the panel before the time is noted, so when prepareFor() finds that time
    // reached, chooseEffectType() reads the new ones.
    mGraph.panel().setFloatField(option::kAeSrcLufs, loudness);
    mGraph.panel().setFloatField(option::kAeSrcPeak, peak);
    std::lock_guard lock(mMutex);
    mLastAEParamPts = -1;
    pack.getFloatValue(key::kPts, &mLastAEParamPts, sizeof mLastAEParamPts);  // as such a pack holds it
    AV_LOGI(this, "set ae params, loudness:%f, peak:%f, pts:%" PRId64, loudness, peak, mLastAEParamPts);
}

bool AudioEffectChain::isEmpty() {
    std::lock_guard lock(mMutex);
    return !mEnableDynamicMix && !mMonoConverter &&
           std::ranges::count(mStages, Strong<AVSource>()) == kSlotCount;
}

void AudioEffectChain::prepareFor(AVBuffer& frame) {
    std::lock_guard lock(mMutex);
    const int64_t pts = frame.getInt64Value(key::kPts, -1);
    // Figures noted for time 2000 leave a frame at 1980 alone and remake the effect before one at
    // 2001. A frame without a time counts as late enough. Going back to -1 makes this happen once
    // per pack.
    if (mLastAEParamPts >= 0 && (pts < 0 || pts >= mLastAEParamPts)) {
        settingAudioEffect();
        mLastAEParamPts = -1;
    }
    // Requested effects are opened after the main one is remade, and the parameters come last, so
    // that a stage made just now has its values before its first frame.
    openRequestedEffects();
    updateProcessorParameters();
}

void AudioEffectChain::openRequestedEffects() {
    // setIntValue() merely notes a request. It is used up here, even when the slot is taken.
    if (std::exchange(mOpenLoudnessStrategy3, false)) {
        const bool hasStandIn = isOn(option::kEnableAudioLiveBalance3Fallback) &&
                                isOn(option::kAudioLiveBalance3FallbackToCompressor);
        AV_LOGI(this, "openAudioLoudnessStrategy3WithFallback value:1, type %d", !hasStandIn);
        if (hasStandIn || !mStages[kPreprocessEffect]) putEffect(kPreprocessEffect, kLoudnessStrategy3);
    }
    // Comes second and wants an empty slot, so loudness strategy 3 wins when both are requested
    // and it could be created.
    if (std::exchange(mOpenOptimizeVolume2, false) && !mStages[kPreprocessEffect]) {
        putEffect(kPreprocessEffect, preprocessEffectType());
    }
}

void AudioEffectChain::updateProcessorParameters() {
    if (AVSource* effect = mStages[kPreprocessEffect].get()) {
        effect->setFloatValue(option::kEnableSkipAudioEffect, &mSkipAudioEffect, sizeof mSkipAudioEffect);
        for (size_t i = 0; i < mLoudness.size(); ++i)
            effect->setFloatValue(kLoudnessKeys[i], &mLoudness[i], sizeof(float));
    }
    // The denoiser hears of route and scene once both are known, that is, not -1. Its answers are
    // kept for answerInt(), which then needn't reach into the stage.
    if (AVSource* denoise = mStages[kDenoise].get();
        denoise && mAudioSourceRoute != -1 && mAudioSourceAedScene != -1) {
        denoise->setIntValue(option::kAudioSourceRoute, mAudioSourceRoute);
        denoise->setIntValue(option::kAudioSourceAedScene, mAudioSourceAedScene);
        for (size_t i = 0; i < mDenoiseInfo.size(); ++i)
            mDenoiseInfo[i] = denoise->getIntValue(kDenoiseKeys[i], -1);
    }
    if (mMonoConverter) {
        // Asked again for each frame, so the switch takes effect during playback. Other channel
        // counts than stereo are left as they are.
        const bool wantsMono = mGraph.getIntValue(option::kMonoAudio, 0) == 1;
        mMonoConverter->update(wantsMono && mFormat.channels == kStereoChannels);
    }
}

// Covers the slots from first up to, but not including, end. The stages get the same frame one
// after another, and one that fails doesn't hold up the rest; the result of kAudioEffect alone is
// kept, for key::kAudioEffectOk.
void AudioEffectChain::run(AVBuffer& frame, Slot first, Slot end) {
    assert(platform::isHeld(mMutex));
    for (int slot = first; slot < end; ++slot) {
        if (!mStages[slot] || (slot == mStereoPlaybackSlot && mMonoConverter && mMonoConverter->isMono()))
            continue;
        const int32_t result = mStages[slot]->write(&frame);
        if (slot == kAudioEffect) mEffectProcessOk = result == 0;
    }
}

// The ranges join without a gap, and between them comes work that has no slot. The mono mix lasts
// for the slots from kAlgo2 up to kAlgo3, and the stereo form is restored for those after it.
// Moving a boundary changes which stages see mono.
void AudioEffectChain::runBeforeHost(AVBuffer& frame) {
    std::lock_guard lock(mMutex);
    run(frame, kMetricBefore, kAlgo1);
    if (mEnableDynamicMix) dynamicMix(frame, mDynamicMixVoiceRate, mDynamicMixBackgroundRate);
    run(frame, kAlgo1, kAlgo2);
    if (mMonoConverter) mMonoConverter->mixDown(frame);
    run(frame, kAlgo2, kAlgo3);
    if (mMonoConverter) mMonoConverter->restoreStereo(frame);
    run(frame, kAlgo3, kSoftGain);
}

void AudioEffectChain::runAfterHost(AVBuffer& frame) {
    std::lock_guard lock(mMutex);
    run(frame, kSoftGain, kSlotCount);
    // 1024 samples at 48000 Hz add 21.33 ms, so 10000 ms are reached with the 469th such frame.
    // Floating point keeps the fractions, which would otherwise be lost on each frame. The rate
    // comes from rebuild(), which must have run before.
    if (mCountsProcessedAudio)
        mDetectedMs += 1000.0 * frame.getIntValue(key::kSamplesPerFrame, 0) / mFormat.sampleRate;
    if (mDetectedMs >= static_cast<double>(mSonexaDetectionThresMs)) checkSonexaDectionResult();
}

void AudioEffectChain::checkSonexaDectionResult() {
    Json::Value results;
    for (const Detector& detector : kDetectors) {
        if (!mStages[detector.slot]) continue;
        const plinthkit::String text =
            mStages[detector.slot]->getStrConfigValue(option::kSonexaDetectionResult);
        if (Json::Value result = parseJson(text.c_str()); result.isObject()) {
            results[detector.resultName] = std::move(result);
        } else {
            AV_LOGI(this, "get Soenxa %s fail, str:%s", detector.resultName, text.c_str());
        }
        // The detector is closed whether or not its text could be read, so it isn't asked a second
        // time. Later calls find the slot empty and pass over it.
        put(detector.slot, nullptr);
        mDetectionDone = true;
    }
    if (results.empty()) return;
    const std::string text = writeJson(results);
    mGraph.panel().metrics().setTextOnce(option::kSonexaDetectionResult, text);
    AV_LOGI(this, "Sonexa dection result:%s", text.c_str());
}

int AudioEffectChain::setIntValue(uint32_t key, int32_t value) {
    std::lock_guard lock(mMutex);
    // An empty slot ignores the value, and the answer is still 0; -1 means that the chain doesn't
    // know the key.
    const auto passTo = [&](Slot slot) {
        if (mStages[slot]) mStages[slot]->setIntValue(key, value);
    };
    switch (keyId(key)) {
        case option::kEnableAudioLoudnessStrategy3:
            mOpenLoudnessStrategy3 = value != 0;
            break;
        case option::kEnableOptimizeVolume2:
            mOpenOptimizeVolume2 = value != 0;
            break;
        case option::kEnableSkipAudioEffect:
            mSkipAudioEffect = value;
            break;
        case option::kDynamicMixVoiceRate:
            mDynamicMixVoiceRate = value;
            break;
        case option::kDynamicMixBackgroundRate:
            mDynamicMixBackgroundRate = value;
            break;
        case option::kAudioSourceRoute:
            mAudioSourceRoute = value;
            break;
        case option::kAudioSourceAedScene:
            mAudioSourceAedScene = value;
            break;
        case option::kCalituneType:
            passTo(kCalitune);
            break;
        case option::kOpenAudioMetric:
            passTo(kMetricBefore);
            passTo(kMetricAfter);
            break;
        default:
            return -1;
    }
    return 0;
}

int AudioEffectChain::setFloatValue(uint32_t key, const void* data, size_t size) {
    std::lock_guard lock(mMutex);
    if (const auto* found = std::ranges::find(kLoudnessKeys, keyId(key)); found != std::end(kLoudnessKeys)) {
        if (!data || size != sizeof(float)) return -1;
        memcpy(&mLoudness[found - kLoudnessKeys], data, size);
        return 0;
    }
    const auto passTo = [&](Slot slot) {
        // Without a stage the value is dropped, but the key is known, so the answer is 0 and not
        // -1.
        return mStages[slot] ? mStages[slot]->setFloatValue(key, data, size) : 0;
    };
    switch (keyId(key)) {
        case option::kAudioStereoPlaybackParameterUpdated:
            return passTo(mStereoPlaybackSlot);
        case option::kAudioEffectParameters:
            return passTo(kAudioEffect);
        case option::kChannelExpandRatio:
            return passTo(mChannelExpandSlot);
        default:
            return -1;
    }
}

// Takes no lock, so a query doesn't wait for a frame in work. An empty result means that the key
// isn't known here, which no number could say.
std::optional<int32_t> AudioEffectChain::answerInt(uint32_t key) const {
    if (const auto* found = std::ranges::find(kDenoiseKeys, keyId(key)); found != std::end(kDenoiseKeys)) {
        return mDenoiseInfo[found - kDenoiseKeys];
    }
    switch (keyId(key)) {
        case key::kAudioEffectOk:
            return mEffectProcessOk;
        case option::kAudioEffectTypeInUse:
            return mEffectType;
        case option::kAudioEffectActive:
            return mEffectActive;
        default:
            return std::nullopt;
    }
}

int AudioEffectChain::getStringValue(uint32_t key, Strong<RefStr>* out) {
    const bool after = keyId(key) == key::kAudioMetricAfterEffect;
    if (!after && keyId(key) != key::kAudioMetricBeforeEffect) return -1;
    std::lock_guard lock(mMutex);
    // The metric stage is asked before the algorithm on the same side of the effect, and the first
    // slot in use answers, even if with a failure. With both empty, out is left as it was and the
    // result is 0.
    for (const Slot slot : {after ? kMetricAfter : kMetricBefore, after ? kAlgo4 : kAlgo1}) {
        if (mStages[slot]) return mStages[slot]->getStringValue(key | kKeyLocalOnly, out);
    }
    return 0;
}

}  // namespace com::zq::qxm::player
