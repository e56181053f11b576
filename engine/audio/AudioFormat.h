// The shape of PCM audio, and access to the samples of a frame buffer.
#pragma once

#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <span>

#include "runtime/engine/AVBuffer.h"

extern "C" {
#include <libavutil/frame.h>
}

namespace com::zq::qxm {

constexpr int32_t kStereoChannels = 2;

inline float gainOfDb(float db) { return std::pow(10.0f, db / 20); }

struct AudioFormat {
    // Of a parameter, a node or a frame.
    static AudioFormat of(AVValue& source);
    // The same samples in another format.
    AudioFormat as(int32_t format) const { return {format, sampleRate, channels, layout}; }
    // A layout that doesn't fit the channel count gives way to the usual one for that count; 0 without one.
    AudioFormat withKnownLayout() const;
    AVChannelLayout channelLayout() const;

    AVSampleFormat avFormat() const { return static_cast<AVSampleFormat>(sampleFormat); }
    int32_t bytesPerSample() const { return av_get_bytes_per_sample(avFormat()); }  // 0 for unknown formats
    int32_t bytesPerSampleFrame() const { return bytesPerSample() * channels; }
    int64_t bytesPerSecond() const { return int64_t{bytesPerSampleFrame()} * sampleRate; }
    bool isPlanar() const { return av_sample_fmt_is_planar(avFormat()); }
    bool operator==(const AudioFormat&) const = default;

    int32_t sampleFormat = AV_SAMPLE_FMT_NONE;
    int32_t sampleRate = 0;
    int32_t channels = 0;
    uint64_t layout = 0;
};

// The media library's frame in a buffer; null when it holds none.
AVFrame* audioFrameOf(AVBuffer& buffer);

// The channels of a frame, for the processors that work in place.
struct FloatPlanes {
    static constexpr int32_t kMaxChannels = AV_NUM_DATA_POINTERS;

    // No channels unless the frame is planar float with samples and at most kMaxChannels.
    explicit FloatPlanes(AVBuffer* frame);

    explicit operator bool() const { return channels > 0; }
    std::span<float> operator[](int32_t channel) const {
        return {data[channel], static_cast<size_t>(samples)};
    }

    int32_t channels = 0;
    int32_t samples = 0;  // of each channel
    int32_t sampleRate = 0;
    std::array<float*, kMaxChannels> data{};
};

}  // namespace com::zq::qxm
