// The optional stages of the audio graph, which change or measure planar float frames in place.
#pragma once

#include <array>
#include <mutex>
#include <optional>

#include "engine/audio/filter/AudioChannelFilters.h"
#include "engine/player/AVNode.h"
#include "platform/mutex.h"

namespace com::zq::qxm::player {

// Makes the denoise and algorithm processors of the Tonalkit library, which isn't part of the engine: without
// it the chain goes on without these stages.
struct TonalkitProcessorFactory {
    Strong<AVSource> createDenoiseProcessor() const { return nullptr; }
    Strong<AVSource> createAlgoProcessor(AVNode& /*graph*/, const plinthkit::String& /*config*/) const {
        return nullptr;
    }
};

// The values may be set and asked on any thread and take effect at a frame's start. The rest belongs to the
// graph's thread.
class AudioEffectChain {
public:
    explicit AudioEffectChain(AVNode& graph);
    ~AudioEffectChain();

    // Makes the stages that the options ask for.
    void rebuild(const AudioFormat& format, int64_t streamDurationMs);
    // A pack with the source's loudness, for which the effect is made anew once the frames reach its time.
    void checkAudioEffectParamBuffer(AVBuffer& pack);
    bool isEmpty();

    // For each frame, in this order. The host's processor has its turn between the two runs.
    void prepareFor(AVBuffer& frame);
    void runBeforeHost(AVBuffer& frame);
    void runAfterHost(AVBuffer& frame);

    // The keys of the stages; -1 or nothing for all others.
    int setIntValue(uint32_t key, int32_t value);
    int setFloatValue(uint32_t key, const void* data, size_t size);
    std::optional<int32_t> answerInt(uint32_t key) const;
    int getStringValue(uint32_t key, Strong<RefStr>* out);

private:
    // In the order in which a frame passes them.
    enum Slot {
        kMetricBefore,
        kAlgo1,  // the dynamic mix comes before it
        kEarlyChannelExpand,
        kEarlyStereoPlayback,
        kPreprocessEffect,
        kDetectBeforeEffect,
        kAudioEffect,
        kAlgo2,  // this and the next get mono, when that is on
        kDenoise,
        kAlgo3,
        kLateStereoPlayback,
        kLateChannelExpand,
        kDetectAfterEffect,
        kSoftGain,  // the first behind the host's processor
        kSoftGainOptimize,
        kAlgo4,
        kEldrune,
        kCalitune,
        kMetricAfter,
        kDetectAfterHost,
        kSlotCount
    };
    enum EffectType : int32_t {
        kCompressor = 0,
        kPeakLoudness = 1,
        kTargetLoudness = 2,
        kOptimizeVolume = 3,
        kPeakLoudness2 = 5,
        kLoudnessStrategy = 6,
        kVolumeInfoLoudness = 7,
        kLoudnessStrategy3 = 9,
        kMetric = 10,
        kStereoPlayback = 11,
    };
    struct Detector;
    static const Detector kDetectors[];

    // These expect mMutex to be held.
    void put(Slot slot, Strong<AVSource> stage);
    AVSource* putEffect(Slot slot, int32_t type);  // from the player's factory; null when it has none
    void run(AVBuffer& frame, Slot first, Slot end);
    void settingAudioEffect();
    void settingOwnFilters();
    void settingFactoryEffects();
    void settingTonalkitProcessor();
    void settingSonexaFilters(int64_t streamDurationMs);
    void openRequestedEffects();
    void updateProcessorParameters();
    void checkSonexaDectionResult();

    int32_t chooseEffectType();
    int32_t preprocessEffectType() const;
    bool isOn(uint32_t option) const { return mGraph.configInt(option) == 1; }

    AVNode& mGraph;
    const TonalkitProcessorFactory mTonalkitFactory{};
    const Slot mChannelExpandSlot, mStereoPlaybackSlot;
    const bool mEnableDynamicMix, mCountsProcessedAudio;

    // What answerInt reads needs no lock: the stages ask the graph for their options while they run.
    std::atomic<int32_t> mEffectType{0};
    std::atomic<bool> mEffectActive{false}, mEffectProcessOk{true};
    std::array<std::atomic<int32_t>, 3> mDenoiseInfo{-1, -1, -1};

    platform::Mutex mMutex;  // guards the members below
    AudioFormat mFormat;
    std::array<Strong<AVSource>, kSlotCount> mStages;
    std::optional<AudioMonoEffectConverter> mMonoConverter;
    int64_t mLastAEParamPts = -1;

    int64_t mSonexaDetectionThresMs;
    double mDetectedMs = 0;
    bool mDetectionDone = false;

    int32_t mDynamicMixVoiceRate, mDynamicMixBackgroundRate;
    bool mOpenLoudnessStrategy3 = false, mOpenOptimizeVolume2 = false;
    int32_t mSkipAudioEffect = 0;
    std::array<float, 3> mLoudness{};  // short-term, momentary, of the window
    int32_t mAudioSourceRoute = -1, mAudioSourceAedScene = -1;
};

}  // namespace com::zq::qxm::player
