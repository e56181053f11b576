/*
 * Turns a track's description into the parameter object the engine takes, and translates codec ids
 * between the engine and the media library. The parameter carries the engine's id, while the
 * codec's name is looked up through the library's.
 */
#include "engine/demux/TrackFormat.h"

#include "runtime/engine/AVSource.h"
#include "runtime/engine/StreamParameter.h"

extern "C" {
#include <libavutil/rational.h>
}

namespace com::zq::qxm::player {

namespace {

// Searched from both sides, so an id may stand only once in each column, or the way back would
// give another codec.
constexpr struct {
    int32_t engine;
    AVCodecID library;
} kCodecs[] = {
    {CodecId::kUnknown, AV_CODEC_ID_NONE}, {CodecId::kH264, AV_CODEC_ID_H264},
    {CodecId::kHevc, AV_CODEC_ID_HEVC},    {CodecId::kAac, AV_CODEC_ID_AAC},
    {CodecId::kVvc, AV_CODEC_ID_VVC},
};

}  // namespace

StreamParameter* TrackFormat::toParameter(int32_t mediaKind) const {
    StreamParameter* parameter = nullptr;
    if (mediaKind == AVSource::kVideo) {
        parameter = new VideoParameter;
        parameter->setIntValue(key::kWidth, width);
        parameter->setIntValue(key::kHeight, height);
        parameter->setIntValue(key::kRotation, rotation);
        // 0 means that the container told no rate, so the key stays unset.
        if (frameRate > 0) {
            // Numerator and denominator stay within 100000; 29.97 becomes 2997/100. The fraction
            // itself is handed over, as bytes with their size.
            const AVRational rate = av_d2q(frameRate, 100000);
            parameter->setFloatValue(key::kFrameRate, &rate, sizeof(rate));
        }
    } else {
        // Any kind but video is described as sound.
        parameter = new AudioParameter;
        parameter->setIntValue(key::kSampleRate, sampleRate);
        parameter->setIntValue(key::kChannels, channels);
        parameter->setIntValue(key::kBitsPerCodedSample, bitsPerSample);
        parameter->setIntValue(key::kBlockAlign, blockAlign);
    }
    parameter->setIntValue(key::kStreamIndex, mediaKind);
    parameter->setIntValue(key::kCodecId, codecId);
    parameter->setStringValue(key::kCodecName,
                              makeStrong<RefStr>(avcodec_get_name(toLibraryCodecId(codecId))));
    parameter->assign(extradata.data(), static_cast<int32_t>(extradata.size()), 0);
    return parameter;
}

// An id outside the table is moved up by kLibraryBase, so that toLibraryCodecId can get it back by
// subtracting the same base.
int32_t toEngineCodecId(AVCodecID id) {
    for (const auto& codec : kCodecs)
        if (codec.library == id) return codec.engine;
    return CodecId::kLibraryBase + static_cast<int32_t>(id);
}

AVCodecID toLibraryCodecId(int32_t codecId) {
    for (const auto& codec : kCodecs)
        if (codec.engine == codecId) return codec.library;
    // The base itself would stand for AV_CODEC_ID_NONE, which the table already covers.
    return codecId > CodecId::kLibraryBase ? static_cast<AVCodecID>(codecId - CodecId::kLibraryBase)
                                           : AV_CODEC_ID_NONE;
}

}  // namespace com::zq::qxm::player
