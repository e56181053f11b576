/*
 * Maps a player's key to the id of the pipeline node that answers or takes it. There is one table
 * for each type of query and two for integer settings, written as rows of a node with its keys and
 * inverted into a hash map from key to node. The public functions choose the table and look the
 * key up; a key that the table lacks gives kNowhere. Tables are built on first use and not changed
 * afterwards, so lookups need no lock.
 */
#include "engine/player/core/ValueRoutes.h"

#include <unordered_map>
#include <vector>

#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVValue.h"

namespace com::zq::qxm::player::route {

namespace {

// Never destroyed: a player may still run while the process ends.
class Routes {
public:
    // The rows group keys by node, and the map is their inverse. emplace keeps an existing entry,
    // so if a key stood in two rows of one table, the earlier row would win silently.
    explicit Routes(std::initializer_list<std::pair<int32_t, std::vector<uint32_t>>> rows) {
        for (const auto& [route, keys] : rows) {
            for (const uint32_t key : keys) mRoutes.emplace(key, route);
        }
    }
    int32_t of(uint32_t key) const {
        // Keys enter the map as the rows give them but are looked up through keyId. A row must
        // therefore hold a key in the form that keyId returns, or it is never found.
        const auto found = mRoutes.find(keyId(key));
        return found == mRoutes.end() ? kNowhere : found->second;
    }

private:
    std::unordered_map<uint32_t, int32_t> mRoutes;
};

// clang-format off
const Routes& intQueries() {
    // A local static is initialised once even if several threads arrive together. Holding a
    // reference to an object from new means that no destructor runs at exit. The other tables are
    // built the same way.
    static const Routes& routes = *new Routes({
        {node::kFormater, {
            key::kAudioCodecId, key::kVideoCodecId, key::kDisplayWidth, key::kDisplayHeight, key::kRotation,
            key::kChannels, key::kSampleRate, key::kIsCacheFull, key::kQueuedCount, key::kSocketBufferSize,
            key::kHasTrack, option::kVideoCacheIsEmpty, option::kAudioCacheIsEmpty,
        }},
        {node::kVideoDecoder, {key::kHardwareDecoding, key::kVideoDecoderKind, key::kPackedColor}},
        {node::kAudioDecoder, {key::kAudioProfile, key::kAudioDecoderKind, key::kAudioDecoderRms}},
        {node::kAudioGraph, {
            key::kAudioGraphProcessMs, key::kAudioGraphOutputMs, key::kAudioGraphUnanswered,
            key::kAudioEffectOk, key::kDenoiseThirdValue, key::kDenoiseSecondValue, key::kDenoiseFirstValue,
            option::kAudioEffectTypeInUse, option::kAudioEffectActive, option::kAudioGraphMetric1,
            option::kAudioGraphMetric2, option::kAudioGraphMetric3,
        }},
        {node::kVideoOutlet, {key::kDroppedPictures, key::kTooFarOutOfSync}},
        {node::kAudioOutlet, {
            key::kAudioLatency, key::kAudioDropCount, key::kVoiceError, key::kVoiceSessionId,
            key::kOpenedVoiceType, key::kVoiceDb, key::kVoiceReused, key::kAudioWriteFailCount,
            key::kAudioOutletRms, key::kVoiceMode,
        }},
        {node::kBasePlayer, {key::kQueuedBuffers, option::kStartBufferMs}},
    });
    return routes;
}

// A key is found only under the type it is listed for. kAudioGraphProcessMs stands both here and
// in intQueries, each time for kAudioGraph, so either query reaches that node. kDurationMs is
// listed here but not there, so ofIntQuery gives kNowhere for it.
const Routes& int64Queries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {
            key::kBitrate, key::kDurationMs, key::kBytesPlayed, key::kInputOpenedTime,
            key::kCachedVideoSpanMs, key::kCachedAudioSpanMs, key::kInputOpenBeginTime, key::kNewestAudioPts,
            key::kTracksKnownTime, key::kFirstVideoPosition, key::kFirstAudioPosition, key::kVideoCacheRoom,
            key::kQueuedAudioPackets, key::kPreviousGopBitrate, option::kLastAudioDemuxTime,
            option::kLastVideoDemuxTime,
        }},
        {node::kVideoDecoder, {key::kDecodedVideoMs, key::kPlayStartTime, option::kLastVideoDecodeTime}},
        {node::kAudioDecoder, {key::kDecodedAudioMs, option::kLastAudioDecodeTime}},
        {node::kAudioGraph, {
            key::kAudioGraphProcessMs, option::kLastAudioEffectMark, option::kAudioGraphProcessCount,
        }},
        {node::kVideoOutlet, {
            key::kVideoDeviceOpenTime, key::kVideoDeviceOpenedTime, key::kWindowWaitStartTime,
            key::kWindowWaitEndTime, key::kVideoPts, key::kCurrentVideoPts, key::kFirstPictureTime,
            option::kVideoSyncMarkTime, option::kVideoRenderMarkTime,
        }},
        {node::kAudioOutlet, {
            key::kAudioDeviceOpenTime, key::kAudioDeviceOpenedTime, key::kAudioPts,
            key::kAudioFirstRenderTime, key::kAudioLastRenderTime, key::kAudioFirstPts,
            option::kLastAudioRenderMark,
        }},
        {node::kBasePlayer, {
            key::kQueuedVideoMs, key::kQueuedAudioMs, key::kWaitAfterFirstPictureMs,
            key::kVideoParameterSentTime, key::kFirstPictureSentTime, option::kAudioBufferMarkTime,
            option::kVideoBufferMarkTime,
        }},
        {node::kSubtitleSource, {key::kSubtitleLoadedTime, key::kSubtitleBytes}},
    });
    return routes;
}

// A new pointer key needs a row here, as ofPointerQuery looks at no other table.
const Routes& pointerQueries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {key::kMetaData}},
        {node::kVideoOutlet, {key::kAVPtsDiffList}},
        {node::kAudioOutlet, {key::kVoiceHandle}},
    });
    return routes;
}

const Routes& stringQueries() {
    static const Routes& routes = *new Routes({
        {node::kAudioOutlet, {key::kAudioOutletRmsList, key::kAdaptiveDropReport}},
        {node::kAudioDecoder, {key::kAudioDecoderRmsList}},
        {node::kAudioGraph, {key::kAudioMetricBeforeEffect, key::kAudioMetricAfterEffect}},
    });
    return routes;
}

// ofIntSetting falls back to this table for keys that keptSettings lacks, so a key added to both
// would count as kept.
const Routes& passedSettings() {
    static const Routes& routes = *new Routes({
        {node::kVideoOutlet, {key::kWindowChanged}},
        {node::kAudioOutlet, {key::kDeviceChanged, key::kVolumeFadeMode}},
        {node::kAudioGraph, {
            key::kUnbindNativeProcessor, option::kEnableAudioLoudnessStrategy3, option::kOpenAudioMetric,
            option::kEnableOptimizeVolume2, option::kEnableSkipAudioEffect, option::kAudioSourceRoute,
            option::kAudioSourceAedScene,
        }},
    });
    return routes;
}

// A row here makes ofIntSetting report isKept along with the node. One node can have both sorts:
// for kAudioGraph, kDynamicMixVoiceRate is kept while kOpenAudioMetric is only passed on.
const Routes& keptSettings() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {key::kFormaterOption}},
        {node::kAudioGraph, {option::kDynamicMixVoiceRate, option::kDynamicMixBackgroundRate}},
        {node::kVideoOutlet, {key::kViewRotation, key::kImageLayout}},
        {node::kAudioOutlet, {key::kSessionId, key::kSmoothClock, option::kAudioStreamType}},
        {node::kBasePlayer, {
            option::kSlowPlayTime, option::kHurryMillisecond, option::kSlowPlayMillisecond,
            option::kHurryTime,
        }},
        {node::kSubtitleSource, {key::kSubtitleEnabled}},
    });
    return routes;
}
// clang-format on

}  // namespace

int32_t ofIntQuery(uint32_t key) { return intQueries().of(key); }
int32_t ofInt64Query(uint32_t key) { return int64Queries().of(key); }
int32_t ofPointerQuery(uint32_t key) { return pointerQueries().of(key); }
int32_t ofStringQuery(uint32_t key) { return stringQueries().of(key); }

Setting ofIntSetting(uint32_t key) {
    // The kept table is asked first. kViewRotation gives true with kVideoOutlet, kWindowChanged
    // gives false with kVideoOutlet, and a key in neither table gives false with kNowhere.
    const int32_t kept = keptSettings().of(key);
    return kept != kNowhere ? Setting{true, kept} : Setting{false, passedSettings().of(key)};
}

}  // namespace com::zq::qxm::player::route
