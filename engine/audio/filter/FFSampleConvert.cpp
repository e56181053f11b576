/*
 * Converts frames between two audio formats with a resampler, or passes them on by reference when
 * the formats are equal, and then applies a tempo by reading the samples at another pace. The base
 * class has openConversion() set things up and convert() take each frame, or null for what is held
 * back; results return through queueConverted(). The pool keeps converters for reuse and tells
 * idle ones by their reference count.
 */
#include "engine/audio/filter/FFSampleConvert.h"

#include <algorithm>
#include <limits>

#include "engine/player/AVNode.h"

extern "C" {
#include <libavutil/error.h>
#include <libswresample/swresample.h>
}

namespace com::zq::qxm::ffmpeg {

namespace {

constexpr char kLogFile[] = "ff_sample_convert";

// Reads one channel at `tempo` times its pace, by cubic interpolation. The frame's first and last sample
// stand in for those around it.
template <class Sample>
void stretchChannel(const AVFrame& in, AVFrame& out, int32_t channel, float tempo) {
    constexpr bool kIsInteger = std::is_integral_v<Sample>;
    constexpr double kLowest = kIsInteger ? std::numeric_limits<Sample>::min() : -1;
    constexpr double kHighest = kIsInteger ? std::numeric_limits<Sample>::max() : 1;
    const bool planar = av_sample_fmt_is_planar(static_cast<AVSampleFormat>(in.format));
    const int32_t plane = planar ? channel : 0, first = planar ? 0 : channel;
    const int32_t stride = planar ? 1 : in.ch_layout.nb_channels;
    const auto* source = reinterpret_cast<const Sample*>(in.extended_data[plane]) + first;
    auto* target = reinterpret_cast<Sample*>(out.extended_data[plane]) + first;
    const auto at = [&](int32_t i) -> double { return source[std::clamp(i, 0, in.nb_samples - 1) * stride]; };

    for (int32_t i = 0; i < out.nb_samples; ++i) {
        // At tempo 1.5, output sample 3 reads position 4.5: d is 4 and t is 0.5, halfway between
        // samples 4 and 5. The cubic meets sample d at t = 0 and would meet d + 1 at t = 1, so
        // neighbouring pieces join without a jump.
        const double position = i * double{tempo};
        const auto d = static_cast<int32_t>(position);
        const double t = position - d;
        const double a0 = at(d + 2) - at(d + 1) - at(d - 1) + at(d);
        const double a1 = at(d - 1) - at(d) - a0;
        const double a2 = at(d + 1) - at(d - 1);
        // The curve can overshoot the samples around it; without the clamp an integer type could
        // overflow in the cast.
        target[i * stride] =
            static_cast<Sample>(std::clamp(((a0 * t + a1) * t + a2) * t + at(d), kLowest, kHighest));
    }
}

// Packed and planar formats of one sample type share an instance, since stretchChannel() takes the
// memory layout from the frame.
auto stretcherFor(AVSampleFormat format) {
    switch (av_get_packed_sample_fmt(format)) {
        case AV_SAMPLE_FMT_U8:
            return stretchChannel<uint8_t>;
        case AV_SAMPLE_FMT_S16:
            return stretchChannel<int16_t>;
        case AV_SAMPLE_FMT_S32:
            return stretchChannel<int32_t>;
        case AV_SAMPLE_FMT_FLT:
            return stretchChannel<float>;
        default:
            return stretchChannel<double>;
    }
}

}  // namespace

void FFSampleConvert::ResamplerDeleter::operator()(SwrContext* resampler) const { swr_free(&resampler); }

int32_t FFSampleConvert::openConversion() {
    // Goes first, so that equal formats leave no resampler behind: convert() takes null to mean
    // that there is nothing to resample.
    mResampler.reset();
    if (mIn == mOut) return 0;

    AVChannelLayout inLayout = mIn.channelLayout(), outLayout = mOut.channelLayout();
    SwrContext* resampler = nullptr;
    if (swr_alloc_set_opts2(&resampler, &outLayout, mOut.avFormat(), mOut.sampleRate, &inLayout,
                            mIn.avFormat(), mIn.sampleRate, 0, nullptr) < 0) {
        AV_NODE_ERROR("swr_alloc_set_opts failed");
        return AVERROR(ENOMEM);
    }
    mResampler.reset(resampler);
    const int result = swr_init(resampler);
    if (result >= 0) return 0;
    char text[AV_ERROR_MAX_STRING_SIZE];
    av_strerror(result, text, sizeof text);
    AV_NODE_ERROR("swr_init failed: %s (%d)", text, result);
    return result;
}

int32_t FFSampleConvert::convert(AVFrame* in) {
    FramePtr out;
    if (mResampler) {
        const int32_t inSamples = in ? in->nb_samples : 0;
        // An upper bound that includes samples still inside the resampler, so it can be above 0
        // for a null frame too. swr_convert() then gives the true number.
        const int room = swr_get_out_samples(mResampler.get(), inSamples);
        if (room <= 0) return 0;
        if (!(out = frameWithRoom(mOut, room))) return -1;
        out->nb_samples =
            swr_convert(mResampler.get(), out->extended_data, room,
                        in ? const_cast<const uint8_t**>(in->extended_data) : nullptr, inSamples);
        if (out->nb_samples < 0) {
            AV_NODE_ERROR("swr_convert failed: %d", out->nb_samples);
            return -1;
        }
    } else {
        if (!in) return 0;
        if (!(out = emptyFrame()) || av_frame_ref(out.get(), in) < 0) {
            AV_LOGI(this, "Failed to reference frame");
            return -1;
        }
    }
    if (mTempo != 1) out = stretch(std::move(out));
    if (out) queueConverted(std::move(out));
    return 0;
}

FFSampleBase::FramePtr FFSampleConvert::stretch(FramePtr frame) {
    // Rounds down: 1024 samples at tempo 1.5 give 682, which use up 1023 of the input. The one
    // left over can't appear in a result, so it is taken off mHeldSeconds, or it would count as
    // held for good. A frame too short for a single result is taken off whole and gives null.
    const auto samples = static_cast<int32_t>(static_cast<float>(frame->nb_samples) / mTempo);
    const double lostByRounding = frame->nb_samples - samples * double{mTempo};
    mHeldSeconds -= lostByRounding / mOut.sampleRate;
    FramePtr result = samples > 0 ? frameWithRoom(mOut, samples) : nullptr;
    for (int32_t channel = 0; result && channel < mOut.channels; ++channel) {
        stretcherFor(mOut.avFormat())(*frame, *result, channel, mTempo);
    }
    keepSpare(std::move(frame));
    return result;
}

FFSampleFilterPool& FFSampleFilterPool::instance() {
    static auto* const pool = new FFSampleFilterPool;
    return *pool;
}

Strong<FFSampleConvert> FFSampleFilterPool::acquire(AVValue* graph, int32_t bufferCount, int32_t inRate,
                                                    int32_t outRate) {
    std::lock_guard lock(mMutex);
    for (const Strong<FFSampleConvert>& converter : mConverters) {
        // A count of 1 is the pool's own reference; a player or a buffer still lent out adds
        // another. An idle converter is handed out under the lock, so it can't become busy between
        // this test and reconfigure().
        if (converter->refCount() == 1 && converter->reconfigure(graph, bufferCount, inRate, outRate)) {
            return converter;
        }
    }
    return mConverters.emplace_back(makeStrong<FFSampleConvert>(graph, bufferCount));
}

}  // namespace com::zq::qxm::ffmpeg
