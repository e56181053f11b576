/*
 * Runs audio frames through a filter graph that changes their tempo and format. openConversion()
 * builds the chain anew from source to sink, each filter linked behind the one before, and rounds
 * the tempo to whole percents. convert() then puts one frame in and takes out all that is ready,
 * which may be nothing or several frames. The source and sink pointers belong to the graph and
 * last as long as it does.
 */
#include "engine/audio/filter/FFSampleFilter.h"

#include <algorithm>
#include <cmath>

#include "engine/player/AVNode.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

namespace com::zq::qxm::ffmpeg {

namespace {

constexpr char kLogFile[] = "ff_sample_filter";

// The source takes one of each setting, the format filter lists of them: `plural` is "" or "s".
std::string formatArguments(const AudioFormat& format, const std::string& plural) {
    const char* name = av_get_sample_fmt_name(format.avFormat());
    char layout[32];
    if (format.layout) {
        snprintf(layout, sizeof layout, "0x%" PRIx64, format.layout);
    } else {
        // Without a channel mask the count has to do: two channels become "2C".
        snprintf(layout, sizeof layout, "%dC", format.channels);
    }
    return "sample_rate" + plural + "=" + std::to_string(format.sampleRate) + ":channel_layout" + plural +
           "=" + layout + ":sample_fmt" + plural + "=" + (name ? name : "none");
}

// One stage does from half to twice the speed well. Fractions: decimals are read by the host's locale.
std::vector<std::string> tempoStages(int32_t numerator, int32_t denominator) {
    // The numerator must be above 0, or the first loop would not end. 30/100 becomes 1/2 and
    // 60/100; 500/100 becomes 2, 2 and 500/400, which is 1.25. A speed of 1 needs no stage.
    std::vector<std::string> stages;
    for (; 2 * numerator < denominator; numerator *= 2) stages.emplace_back("tempo=1/2");
    for (; numerator > 2 * denominator; denominator *= 2) stages.emplace_back("tempo=2");
    if (numerator != denominator) {
        stages.push_back("tempo=" + std::to_string(numerator) + "/" + std::to_string(denominator));
    }
    return stages;
}

}  // namespace

void FFSampleFilter::GraphDeleter::operator()(AVFilterGraph* graph) const { avfilter_graph_free(&graph); }

int32_t FFSampleFilter::openConversion() {
    mFilterGraph.reset(avfilter_graph_alloc());
    if (!mFilterGraph) {
        AV_NODE_ERROR("Unable to create filter graph.");
        return AVERROR(ENOMEM);
    }
    mFilterGraph->nb_threads = 1;

    AVFilterContext* last = nullptr;
    if (!createFilter("abuffer", formatArguments(mIn, ""), last)) return -1;
    mBufferSrc = last;

    constexpr float kSlowest = 0.01f, kFastest = 100;
    const auto percent = static_cast<int32_t>(std::lround(std::clamp(mTempo, kSlowest, kFastest) * 100));
    // Tells the base class which tempo is really applied: 1.234 becomes 123 percent, and so 1.23.
    mTempo = static_cast<float>(percent) / 100;
    for (const std::string& stage : tempoStages(percent, 100)) {
        if (!createFilter("atempo", stage, last)) return -1;
    }

    if (!createFilter("aformat", formatArguments(mOut, "s"), last) ||
        !createFilter("abuffersink", "", last)) {
        return -1;
    }
    mBufferSink = last;

    const int result = avfilter_graph_config(mFilterGraph.get(), nullptr);
    if (result < 0) AV_NODE_ERROR("Error configuring the filter graph");
    return std::min(result, 0);
}

bool FFSampleFilter::createFilter(const char* name, const std::string& arguments, AVFilterContext*& last) {
    // The graph owns the filter from its creation on, so the failed returns below leak nothing.
    AVFilterContext* filter = nullptr;
    int result = avfilter_graph_create_filter(&filter, avfilter_get_by_name(name), name,
                                              arguments.empty() ? nullptr : arguments.c_str(), nullptr,
                                              mFilterGraph.get());
    if (result < 0) {
        AV_NODE_ERROR("Cannot create %s filter.ret:%d", name, result);
        return false;
    }
    if (last && (result = avfilter_link(last, 0, filter, 0)) < 0) {
        AV_NODE_ERROR("Error connecting filters.error:%d", result);
        return false;
    }
    last = filter;
    return true;
}

int32_t FFSampleFilter::convert(AVFrame* in) {
    // The flag leaves the caller its frame; without it the source would take over the contents. A
    // null frame ends the stream, and the graph accepts nothing more until openConversion() builds
    // a new one.
    if (av_buffersrc_add_frame_flags(mBufferSrc, in, AV_BUFFERSRC_FLAG_KEEP_REF) < 0) {
        AV_LOGI(this, "add frame fail");
        return -1;
    }
    while (FramePtr frame = emptyFrame()) {
        const int result = av_buffersink_get_frame(mBufferSink, frame.get());
        if (result < 0) {
            keepSpare(std::move(frame));
            // The sink asks for more input, or is empty after the end of the stream; neither is a
            // failure.
            return result == AVERROR(EAGAIN) || result == AVERROR_EOF ? 0 : -1;
        }
        queueConverted(std::move(frame));
    }
    return -1;
}

}  // namespace com::zq::qxm::ffmpeg
