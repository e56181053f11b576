// The audio decoder node.
#pragma once

#include <deque>

#include "engine/audio/AVRmsCalculator.h"
#include "engine/decode/AVDecoder.h"
#include "engine/demux/BufferRecycler.h"

namespace com::zq::qxm::player {

// Fills in the audio side of AVDecoder: the private overrides receive a run's packets, decoded
// frames and failures, and the public ones are write() and the value getters. The atomics can be
// read on another thread without a lock; the plain members at the end can't.
class AudioDecoder final : public AVDecoder {
public:
    explicit AudioDecoder(const NodeContext& context);

    int32_t write(AVBuffer* buffer) override;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override;
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override;
    int getStringValue(uint32_t key, Strong<RefStr>* out) override;

private:
    // A default one has rate 0, which no playable sound has, so it differs from the format of a
    // first frame.
    struct SoundFormat {
        int32_t sampleFormat = -1, sampleRate = 0, channels = 0, layout = 0;
        bool operator==(const SoundFormat&) const = default;
    };

    int32_t maxQueuedFrames() const override;
    void onRunBegun() override;
    void onPacket(const AVPacket& packet) override;
    bool toleratesFailure(int32_t failuresInARow) override;
    void onFrame(AVFrame* frame) override;

    void announce(const SoundFormat& format, const AVFrame& frame);

    const Strong<BufferRecycler<ffmpeg::FFAudioBuffer>> mFrames =
        makeStrong<BufferRecycler<ffmpeg::FFAudioBuffer>>();
    AVRmsCalculator mLevel;
    std::atomic<int32_t> mProfile = 0;
    std::atomic<int64_t> mSeekFirstPacketTime = -1, mSeekFirstFrameTime = -1;  // 0 while they are awaited

    // The thread's own.
    SoundFormat mFormat;
    std::deque<int64_t> mFailureTimes;
};

}  // namespace com::zq::qxm::player
