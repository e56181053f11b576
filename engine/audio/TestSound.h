// Tones to put into the audio path in tests, and ways to judge what comes out.
#pragma once

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "engine/audio/AudioFormat.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/FFFrameBuffer.h"

namespace com::zq::qxm::test {

constexpr AudioFormat kAacStereo{AV_SAMPLE_FMT_FLTP, 44100, 2, AV_CH_LAYOUT_STEREO};
constexpr AudioFormat kPcmStereo = {AV_SAMPLE_FMT_S16, 44100, 2, AV_CH_LAYOUT_STEREO};
// At 44100 Hz a frame lasts about 23.2 ms and holds 23.2 periods of the tone, so the next frame
// has to go on in mid-period.
constexpr int32_t kFrameSamples = 1024;
constexpr double kToneHz = 1000, kToneAmplitude = 0.5;

// Makes unique_ptr end a buffer with its own release() instead of delete.
struct Releaser {
    void operator()(AVBuffer* buffer) const { buffer->release(); }
};
using Frame = std::unique_ptr<AVBuffer, Releaser>;

// value(index, channel) gives the samples, between -1 and 1.
template <class Value>
Frame makeFrame(const AudioFormat& format, int32_t samples, Value value) {
    Frame buffer(new ffmpeg::FFAudioBuffer(AVBuffer::kAudioFrame));
    AVFrame* frame = audioFrameOf(*buffer);
    frame->format = format.sampleFormat;
    frame->sample_rate = format.sampleRate;
    frame->ch_layout = format.withKnownLayout().channelLayout();
    frame->nb_samples = samples;
    frame->pts = 0;
    // Allocates from the format, layout and sample count, so these have to be set before.
    av_frame_get_buffer(frame, 0);
    for (int32_t channel = 0; channel < format.channels; ++channel) {
        uint8_t* plane = frame->extended_data[format.isPlanar() ? channel : 0];
        for (int32_t i = 0; i < samples; ++i) {
            // Planar formats have a plane for each channel; interleaved ones put them all in plane
            // 0, where sample 3 of the right stereo channel is at 3 * 2 + 1 = 7.
            const int32_t at = format.isPlanar() ? i : i * format.channels + channel;
            const double v = value(i, channel);
            // The packed twin of a planar format has the same sample type, so one case serves
            // both.
            switch (av_get_packed_sample_fmt(format.avFormat())) {
                case AV_SAMPLE_FMT_U8:
                    // Unsigned samples have their silence at 128: 0.5 becomes 192, -1 becomes 0.
                    plane[at] = static_cast<uint8_t>(std::lround(128 + v * 128));
                    break;
                case AV_SAMPLE_FMT_S16:
                    reinterpret_cast<int16_t*>(plane)[at] = static_cast<int16_t>(v * 32768);
                    break;
                default:
                    reinterpret_cast<float*>(plane)[at] = static_cast<float>(v);
            }
        }
    }
    buffer->setIntValue(key::kDataSize, samples * format.bytesPerSampleFrame());
    return buffer;
}

// The values repeat over the channels, so a single one serves them all; the list must not be
// empty.
inline Frame constantFrame(const AudioFormat& format, std::vector<double> channels,
                           int32_t samples = kFrameSamples) {
    return makeFrame(format, samples,
                     [&](int32_t, int32_t channel) { return channels[channel % channels.size()]; });
}

// One frame after the other of an unbroken sine.
struct Tone {
    // The clock runs on from call to call and sets both phase and time, so frames join without a
    // step. At 44100 Hz the second frame starts at 1024 / 44100 s and is stamped 23 ms after the
    // first.
    Frame next() {
        const double start = seconds;
        seconds += static_cast<double>(frameSamples) / format.sampleRate;
        Frame frame = makeFrame(format, frameSamples, [&](double i, int32_t) {
            return amplitude * std::sin(2 * std::numbers::pi * kToneHz * (start + i / format.sampleRate));
        });
        frame->setInt64Value(key::kPts, firstPtsMs + std::llround(start * 1000));
        frame->setIntValue(key::kSerial, serial);
        return frame;
    }

    AudioFormat format = kAacStereo;
    int32_t frameSamples = kFrameSamples;
    double amplitude = kToneAmplitude;
    int64_t firstPtsMs = 0;
    int32_t serial = 0;
    double seconds = 0;
};

// One channel.
struct Sound {
    // Keeps the first channel only, at indexes 0, 2, 4 for stereo. This overload leaves sampleRate
    // alone; the measurements that divide by it need it set.
    void append(std::span<const int16_t> interleaved, int32_t channels) {
        for (size_t i = 0; i < interleaved.size(); i += channels) samples.push_back(interleaved[i] / 32768.0);
    }
    void append(AVBuffer& buffer) {  // 16-bit, interleaved
        const AVFrame& frame = *audioFrameOf(buffer);
        const int32_t channels = frame.ch_layout.nb_channels;
        sampleRate = frame.sample_rate;
        // The leading size_t makes the whole product a size_t, which the braces need: they allow
        // no narrowing.
        append({reinterpret_cast<const int16_t*>(frame.data[0]), size_t{1} * frame.nb_samples * channels},
               channels);
    }

    double seconds() const { return static_cast<double>(samples.size()) / sampleRate; }
    // Looks at the positive side only: -0.8 and 0.5 give 0.5.
    double peak() const { return samples.empty() ? 0 : std::ranges::max(samples); }
    // Counts the upward passes through zero, one per period of a sine. A sample of exactly 0
    // belongs to the positive side, so a pass that hits it counts once.
    double hertz() const {
        int rises = 0;
        for (size_t i = 1; i < samples.size(); ++i) rises += samples[i - 1] < 0 && samples[i] >= 0;
        return rises / seconds();
    }
    // The largest step between two samples, in steps of the pure tone: about 1 without a click.
    double roughness() const {
        // A sine's steepest step is amplitude * 2 * pi * frequency / rate, here 0.071 for 0.5 at
        // 1000 Hz and 44100 Hz. A jump from 0.5 to -0.5 would then give about 14. As the amplitude
        // is the sound's own peak, a constant gain doesn't change the result.
        double largest = 0;
        for (size_t i = 1; i < samples.size(); ++i)
            largest = std::max(largest, std::abs(samples[i] - samples[i - 1]));
        return largest / (peak() * 2 * std::numbers::pi * kToneHz / sampleRate);
    }

    int32_t sampleRate = 0;
    std::vector<double> samples;
};

}  // namespace com::zq::qxm::test
