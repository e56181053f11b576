// The node between the base player and the audio outlet. It turns decoded frames into what every voice can
// play, 16-bit interleaved samples, at the tempo of the playback:
//
//     to planar float -> effects -> the host's processor -> gains and effects -> tempo, to 16 bits
//
// A stage exists only while it has something to do, so usually there is one conversion and nothing else.
#pragma once

#include <optional>

#include "engine/audio/SyncMonitor.h"
#include "engine/audio/graph/AVGraph.h"
#include "engine/audio/graph/AudioEffectChain.h"
#include "engine/audio/graph/ConverterSlot.h"
#include "engine/audio/graph/HostAudioProcessor.h"
#include "engine/player/StallCounter.h"

namespace com::zq::qxm::player {

// Packs and values may come from any thread, and take effect with the next frame.
class AudioGraph final : public AVGraph {
public:
    explicit AudioGraph(const NodeContext& context);

    int32_t open() override;
    int32_t start() override;
    int32_t read(AVBuffer** out, uint32_t key) override;
    int32_t write(AVBuffer* buffer) override;

    int setIntValue(uint32_t key, int32_t value) override;
    int setFloatValue(uint32_t key, const void* data, size_t size) override;
    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    int getFloatValue(uint32_t key, void* out, size_t size) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;

private:
    // What the two converters are built for.
    struct Conversion {
        AudioFormat in;
        bool needsFloat = false;
        float tempo = 1;
        bool operator==(const Conversion&) const = default;
    };
    struct Side {
        AudioFormat format;
        int32_t frameSamples = 0;
    };

    void interrupt() override;
    bool isNodeRemovalSupported() override;
    int32_t maxQueued() const override;
    void checkBuffer(AVBuffer* buffer) override;
    bool dataProcessing(AVBuffer* frame) override;
    void stopModule() override;

    void checkParameterBuffer(AVBuffer& parameter);
    void setInput(const AudioFormat& format, int32_t frameSamples);
    bool settingFilters(const Conversion& wanted);
    void drainFilters();

    // The way of a frame. Each step takes it and passes on what comes of it.
    bool preprocess(AVBuffer* frame);
    bool processFrame(AVBuffer* frame);
    void pushOutFrame(AVBuffer* frame);
    bool takePreprocessed();
    void takeFiltered();
    bool writeInto(ffmpeg::FFSampleBase& converter, AVBuffer* frame);
    bool readFrom(ffmpeg::FFSampleBase& converter, AVBuffer** frame);

    void updateOutParameter(const AudioFormat& format, int32_t frameSamples);
    void setSpeed(float speed);
    void updateAndNotifyStall();
    Side input();
    Side output();

    // The graph's thread.
    ConverterSlot mPreprocessFilter, mFilter;
    std::optional<Conversion> mConversion;
    int64_t mStreamDurationMs = 0;

    AudioEffectChain mEffects;
    HostAudioProcessor mHostProcessor;
    StallCounter mEffectStallCounter;
    SyncMonitor mSyncMonitor;  // the reader's

    std::atomic<float> mSpeed{1};
    std::atomic<bool> mChangesFrames{false};
    std::atomic<int64_t> mOutSamples{0};

    std::mutex mFormatMutex;  // held to change the two, and by other threads to read them
    Side mInput, mOutput;     // the second as announced to the outlet
};

}  // namespace com::zq::qxm::player
