// What the engine does once for the media library, and what it looks up in it.
#pragma once

#include <map>
#include <string>

#include "engine/demux/LibraryObjects.h"

struct AVFilter;
struct AVInputFormat;

namespace com::zq::qxm {

namespace player {

// Any thread; only the first call does anything.
void registerWithMediaLibrary();

}  // namespace player

namespace ffmpeg {

// With QxGlobalConfig::kEnableRegisterCache, the parts of the library that a play usually needs are looked up
// once. Any other is looked up when it is asked for. Null: the library has none.
class FFRegisterCache {
public:
    static const FFRegisterCache& instance();

    const AVCodec* findDecoder(AVCodecID id) const;
    const AVInputFormat* findDemuxer(const std::string& name) const;
    const AVFilter* findFilter(const std::string& name) const;

private:
    FFRegisterCache();

    std::map<AVCodecID, const AVCodec*> mDecoders;
    std::map<std::string, const AVInputFormat*> mDemuxers;
    std::map<std::string, const AVFilter*> mFilters;
};

}  // namespace ffmpeg

}  // namespace com::zq::qxm
