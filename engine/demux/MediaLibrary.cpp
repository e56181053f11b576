/*
 * Starts the media library once per process and finds its decoders, demuxers and filters. The
 * lookups go through one cache object, which reads its setting and fills its maps while it is
 * built. Afterwards the maps don't change, so the finders read them without a lock.
 */
#include "engine/demux/MediaLibrary.h"

#include <mutex>

#include "platform/library_call.h"
#include "runtime/engine/AVMemoryPool.h"
#include "runtime/engine/QxGlobalConfig.h"

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavformat/avformat.h>
}

namespace com::zq::qxm {

void player::registerWithMediaLibrary() {
    static std::once_flag done;
    std::call_once(done, [] {
        // It starts a TLS library, which frees at exit what this allocates.
        if (const platform::LibraryCall call; call) avformat_network_init();
        MemoryPool::instance().initialize();
    });
}

namespace ffmpeg {

namespace {

constexpr AVCodecID kDecoders[] = {
    AV_CODEC_ID_AMR_NB, AV_CODEC_ID_AMR_WB, AV_CODEC_ID_MP3,      AV_CODEC_ID_AAC,  AV_CODEC_ID_FLAC,
    AV_CODEC_ID_APE,    AV_CODEC_ID_OPUS,   AV_CODEC_ID_AAC_LATM, AV_CODEC_ID_H264, AV_CODEC_ID_HEVC};
constexpr const char* kDemuxers[] = {"flv", "mov", "mpegts", "mp4", "mp3", "hls", "webvtt"};
constexpr const char* kFilters[] = {"buffer",      "yadif",  "buffersink", "abuffer",
                                    "abuffersink", "atempo", "aformat"};

}  // namespace

const FFRegisterCache& FFRegisterCache::instance() {
    // Not deleted, so the reference stays good for code that still runs while the process exits.
    static const auto* cache = new FFRegisterCache;
    return *cache;
}

FFRegisterCache::FFRegisterCache() {
    // Read once: with a value other than 1 the maps stay empty for good, and the finders go to the
    // library each time.
    if (getGlobalIntValue(QxGlobalConfig::kEnableRegisterCache, 0) != 1) return;
    for (const AVCodecID id : kDecoders) mDecoders[id] = avcodec_find_decoder(id);
    for (const char* name : kDemuxers) mDemuxers[name] = av_find_input_format(name);
    for (const char* name : kFilters) mFilters[name] = avfilter_get_by_name(name);
}

const AVCodec* FFRegisterCache::findDecoder(AVCodecID id) const {
    // The key decides, not the pointer: a null stored for a decoder that the library lacks is
    // returned without asking again.
    return mDecoders.contains(id) ? mDecoders.at(id) : avcodec_find_decoder(id);
}

const AVInputFormat* FFRegisterCache::findDemuxer(const std::string& name) const {
    return mDemuxers.contains(name) ? mDemuxers.at(name) : av_find_input_format(name.c_str());
}

const AVFilter* FFRegisterCache::findFilter(const std::string& name) const {
    return mFilters.contains(name) ? mFilters.at(name) : avfilter_get_by_name(name.c_str());
}

}  // namespace ffmpeg

}  // namespace com::zq::qxm
