/*
 * Reads the shape of PCM audio from values or from a media library frame, and gives access to
 * planar float samples. Channel layouts are carried as native bit masks, with 0 for a layout that
 * has none.
 */
#include "engine/audio/AudioFormat.h"

#include <bit>

#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/FFFrameBuffer.h"

namespace com::zq::qxm {

namespace {

uint64_t maskOf(const AVChannelLayout& layout) {
    return layout.order == AV_CHANNEL_ORDER_NATIVE ? layout.u.mask : 0;
}

}  // namespace

AudioFormat AudioFormat::of(AVValue& source) {
    // The cast to unsigned keeps a set top bit from spreading into the upper half of the 64-bit
    // layout. A frame's own layout replaces this value.
    AudioFormat format{source.getIntValue(key::kSampleFormat, AV_SAMPLE_FMT_NONE),
                       source.getIntValue(key::kSampleRate, 0), source.getIntValue(key::kChannels, 0),
                       static_cast<uint32_t>(source.getIntValue(key::kChannelLayout, 0))};
    auto* buffer = dynamic_cast<AVBuffer*>(&source);
    if (const AVFrame* frame = buffer ? audioFrameOf(*buffer) : nullptr)
        format.layout = maskOf(frame->ch_layout);
    return format.withKnownLayout();
}

AudioFormat AudioFormat::withKnownLayout() const {
    // A mono stream that claims a stereo mask has two bits for one channel and gets the mono
    // layout instead.
    if (std::popcount(layout) == channels) return *this;
    AVChannelLayout usual{};
    av_channel_layout_default(&usual, channels);
    return {sampleFormat, sampleRate, channels, maskOf(usual)};
}

AVChannelLayout AudioFormat::channelLayout() const {
    AVChannelLayout result{};
    result.order = layout ? AV_CHANNEL_ORDER_NATIVE : AV_CHANNEL_ORDER_UNSPEC;
    result.nb_channels = channels;
    result.u.mask = layout;
    return result;
}

// The data pointer is untyped, so the buffer's class has to be checked before the cast.
AVFrame* audioFrameOf(AVBuffer& buffer) {
    return dynamic_cast<ffmpeg::FFAudioBuffer*>(&buffer) ? static_cast<AVFrame*>(buffer.data()) : nullptr;
}

FloatPlanes::FloatPlanes(AVBuffer* buffer) {
    const AVFrame* frame = buffer ? audioFrameOf(*buffer) : nullptr;
    if (!frame || frame->format != AV_SAMPLE_FMT_FLTP || frame->nb_samples <= 0) return;
    const int32_t count = frame->ch_layout.nb_channels;
    if (count > kMaxChannels) return;
    for (int32_t channel = 0; channel < count; ++channel) {
        data[channel] = reinterpret_cast<float*>(frame->data[channel]);
        if (!data[channel]) return;
    }
    // Set only after all checks have passed, so an early return leaves the object false.
    channels = count;
    samples = frame->nb_samples;
    sampleRate = frame->sample_rate;
}

}  // namespace com::zq::qxm
