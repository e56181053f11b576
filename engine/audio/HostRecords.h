// Formats and frames in the form in which the host's audio traits get them.
#pragma once

#include <algorithm>

#include "engine/audio/AudioFormat.h"
#include "engine/player/PlayerTraits.h"

namespace com::zq::qxm::player {

inline AudioFormatRecord formatRecord(const AudioFormat& format, int32_t samplesPerFrame,
                                      int64_t durationMs) {
    return {.sampleRate = format.sampleRate,
            .samplesPerFrame = samplesPerFrame,
            .channels = std::min(format.channels, AudioFrameRecord::kMaxPlanes),
            .sampleFormat = format.sampleFormat,
            .duration = durationMs};
}

// Points into the frame. The table of planes is a copy, so that the host can't change the frame's own.
class HostFrame : public AudioFrameRecord {
public:
    explicit HostFrame(const AVFrame& frame) {
        const auto format = static_cast<AVSampleFormat>(frame.format);
        const int32_t channelsPerPlane = av_sample_fmt_is_planar(format) ? 1 : frame.ch_layout.nb_channels;
        std::copy_n(frame.data, kMaxPlanes, mPlanes);
        planes = mPlanes;
        planeBytes = frame.nb_samples * channelsPerPlane * av_get_bytes_per_sample(format);
        samples = frame.nb_samples;
        pts = frame.pts;
    }
    HostFrame(const HostFrame&) = delete;

private:
    uint8_t* mPlanes[kMaxPlanes];
};

}  // namespace com::zq::qxm::player
