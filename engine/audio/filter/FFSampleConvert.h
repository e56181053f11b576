// Converts format, rate and channels through the media library's resampler. It is cheap to keep for the next
// player, but a tempo changes its pitch too.
#pragma once

#include <mutex>

#include "engine/audio/filter/FFSampleBase.h"

struct SwrContext;

namespace com::zq::qxm::ffmpeg {

class FFSampleConvert final : public FFSampleBase {
public:
    using FFSampleBase::FFSampleBase;

private:
    int32_t openConversion() override;
    int32_t convert(AVFrame* in) override;

    FramePtr stretch(FramePtr frame);

    struct ResamplerDeleter {
        void operator()(SwrContext* resampler) const;
    };
    std::unique_ptr<SwrContext, ResamplerDeleter> mResampler;  // null when the formats are the same
};

// Converters that outlive their players. Any thread may call.
class FFSampleFilterPool {
public:
    static FFSampleFilterPool& instance();  // never destroyed

    // An idle converter of these rates, or a new one; the caller sets it up. It is idle again once the caller
    // has called release() and let go of it, and all its buffers are back.
    Strong<FFSampleConvert> acquire(AVValue* graph, int32_t bufferCount, int32_t inRate, int32_t outRate);

private:
    std::mutex mMutex;
    std::vector<Strong<FFSampleConvert>> mConverters;  // guarded by mMutex
};

}  // namespace com::zq::qxm::ffmpeg
