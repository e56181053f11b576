// Converts format, rate and channels, and changes the tempo without the pitch, through the media library's
// filters: "in" -> atempo -> aformat -> "out".
#pragma once

#include <string>

#include "engine/audio/filter/FFSampleBase.h"

struct AVFilterContext;
struct AVFilterGraph;

namespace com::zq::qxm::ffmpeg {

class FFSampleFilter final : public FFSampleBase {
public:
    using FFSampleBase::FFSampleBase;

private:
    int32_t openConversion() override;
    int32_t convert(AVFrame* in) override;

    // Links a new filter behind `last`, which may be null, and makes it the last.
    bool createFilter(const char* name, const std::string& arguments, AVFilterContext*& last);

    struct GraphDeleter {
        void operator()(AVFilterGraph* graph) const;
    };
    std::unique_ptr<AVFilterGraph, GraphDeleter> mFilterGraph;
    AVFilterContext* mBufferSrc = nullptr;
    AVFilterContext* mBufferSink = nullptr;
};

}  // namespace com::zq::qxm::ffmpeg
