// Keys that stand here as plain numbers are reserved for their node: hosts may ask for them, and no node of
// this engine has a value for them.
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
    explicit Routes(std::initializer_list<std::pair<int32_t, std::vector<uint32_t>>> rows) {
        for (const auto& [route, keys] : rows) {
            for (const uint32_t key : keys) mRoutes.emplace(key, route);
        }
    }
    int32_t of(uint32_t key) const {
        const auto found = mRoutes.find(keyId(key));
        return found == mRoutes.end() ? kNowhere : found->second;
    }

private:
    std::unordered_map<uint32_t, int32_t> mRoutes;
};

// clang-format off
const Routes& intQueries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {
            key::kAudioCodecId, key::kVideoCodecId, key::kDisplayWidth, key::kDisplayHeight,
            key::kPixelFormat, key::kRotation, key::kChannels, key::kSampleRate, key::kSpherical,
            key::kIsCacheFull, key::kQueuedCount, key::kSocketBufferSize, key::kHasTrack, key::kVideoTag,
            key::kPackedColor, 156, 238, 369, 516, 526, 538,
            option::kStallMetricsAudioDemuxStackEmpty, option::kStallMetricsVideoDemuxStackEmpty,
        }},
        {node::kVideoDecoder, {
            key::kVideoProfile, key::kLineSize0, key::kFreeBuffers, key::kHardwareDecoding,
            key::kVideoDecoderKind, 377, 528, 535, 589, 961, 1023, 1044, 1052, 1055, 1110,
        }},
        {node::kAudioDecoder, {key::kAudioProfile, key::kAudioDecoderKind, key::kAudioDecoderRms, 590}},
        {node::kAudioGraph, {
            key::kAudioGraphProcessMs, key::kAudioGraphOutputMs, key::kAudioGraphUnanswered,
            key::kAudioEffectOk, key::kDenoiseThirdValue, key::kDenoiseSecondValue, key::kDenoiseFirstValue,
            option::kAudioEffectTypeInUse, option::kAudioEffectActive, option::kAudioGraphMetric1,
            option::kAudioGraphMetric2, option::kAudioGraphMetric3,
        }},
        {node::kVideoOutlet, {
            key::kDroppedPictures, key::kTooFarOutOfSync, 124, 332, 356, 532, 533, 591, 599, 600, 766, 767,
            797, 928, 929, 1159, 1160, 1161, 1162, 1163, 1164,
        }},
        {node::kAudioOutlet, {
            key::kAudioLatency, key::kAudioDropCount, key::kVoiceError, key::kVoiceSessionId,
            key::kOpenedVoiceType, key::kVoiceDb, key::kVoiceReused, key::kAudioWriteFailCount,
            key::kAudioOutletRms, key::kVoiceMode,
        }},
        {node::kBasePlayer, {key::kQueuedBuffers, key::kWaitAfterFirstPictureMs, 1043}},
        {kStored, {
            key::kViewWidth, key::kViewHeight, key::kHostInt1, key::kHostInt2, key::kPacketMark,
            option::kAbrExpectBitrate, option::kSeekToEndAllowed, option::kThreadResetBindTypes,
            key::kStoppedSinceSource, key::kRestartCount, key::kFormaterOption, option::kPreStart,
            option::kThreadBindTypes, 323, 325, 326, 327, 331, 333, 339, 424, 506, 22018, 1133, 1135, 1175,
            1176, 1177, 1178, 1182, 1183, 1184,
        }},
    });
    return routes;
}

const Routes& int64Queries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {
            key::kBitrate, key::kDurationMs, key::kBytesPlayed, key::kInputOpenedTime,
            key::kCachedVideoSpanMs, key::kCachedAudioSpanMs, key::kInputOpenBeginTime, key::kNewestAudioPts,
            key::kAbrStartTime, key::kTracksKnownTime, key::kFirstVideoPosition, key::kFirstAudioPosition,
            key::kVideoCacheRoom, key::kQueuedAudioPackets, key::kPreviousGopBitrate,
            key::kFirstVideoPacketReadTime, key::kFirstAudioPacketReadTime, option::kLastAudioDemuxTime,
            option::kLastVideoDemuxTime, 158, 159, 161, 162, 164, 166, 249, 270, 401, 402, 403, 463, 467, 479,
            485, 486, 487, 517, 520, 637, 655, 656, 817, 818, 919, 920, 952, 1031, 1059,
        }},
        {node::kVideoDecoder, {
            key::kDecodedVideoMs, key::kPlayStartTime, option::kLastVideoDecodeTime,
            43, 527, 819, 1053, 1054,
        }},
        {node::kAudioDecoder, {key::kDecodedAudioMs, option::kLastAudioDecodeTime, 44}},
        {node::kAudioGraph, {
            key::kAudioGraphProcessMs, option::kLastAudioEffectMark, option::kAudioGraphProcessCount,
        }},
        {node::kVideoOutlet, {
            key::kVideoDeviceOpenTime, key::kVideoDeviceOpenedTime, key::kVideoPts, key::kFirstPictureTime,
            option::kVideoSyncMarkTime, option::kVideoRenderMarkTime, 311, 357, 429, 658, 763, 781, 782, 813,
            814, 815, 816, 901, 25379, 25386, 25387,
        }},
        {node::kAudioOutlet, {
            key::kAudioDeviceOpenTime, key::kAudioDeviceOpenedTime, key::kAudioPts,
            key::kAudioFirstRenderTime, key::kAudioLastRenderTime, key::kAudioFirstPts,
            option::kLastAudioRenderMark,
        }},
        {node::kBasePlayer, {
            key::kQueuedVideoMs, key::kQueuedAudioMs, key::kWaitAfterFirstPictureMs,
            key::kVideoParameterSentTime, key::kFirstPictureSentTime,
            option::kAudioBufferMarkTime, option::kVideoBufferMarkTime, 462, 468, 469,
        }},
        {kDecoderOfStream, {471, 472, 473}},
        {node::kSubtitleSource, {key::kSubtitleLoadedTime, key::kSubtitleBytes}},
        {kStored, {
            key::kRedirectTime,
            key::kFirstVideoToDecodeTime, key::kFirstAudioToDecodeTime, key::kPreRenderEndTime,
            key::kPlayerStartTime, key::kAllConnectedTime, key::kAllFirstByteTime, key::kAllRequestSentTime,
            key::kAllResponseReadTime, key::kManifestOpenTime, key::kManifestOpenedTime,
            key::kManifestReadTime, key::kAudioLiveOpenTime, key::kVideoLiveOpenTime,
            key::kAudioLiveConnectTime, key::kVideoLiveConnectTime, key::kAudioCachedCount,
            key::kVideoCachedCount, key::kBufferingEndTime, key::kPtsBufferBeforeSwitch, key::kCurrentVideoPts,
            option::kVideoBufferBeforeSwitch, option::kAudioBufferBeforeSwitch, 801, 802, 821, 822, 823, 824,
            825, 826, 827, 828, 829, 830, 867, 878, 1012,
        }},
    });
    return routes;
}

const Routes& pointerQueries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {key::kMetaData, 513, 521, 541, 542, 633, 634, 635, 1029}},
        {node::kVideoDecoder, {option::kPrivCodecName, 507, 508, 509, 510, 511, 529, 534}},
        {node::kVideoOutlet, {530, 531}},
        {node::kAudioOutlet, {key::kVoiceHandle}},
        {node::kBasePlayer, {841}},
    });
    return routes;
}

const Routes& stringQueries() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {514, 515, 953, 1046, 1047, 1049, 1158}},
        {node::kAudioOutlet, {key::kAudioOutletRmsList, key::kAdaptiveDropReport}},
        {node::kAudioDecoder, {key::kAudioDecoderRmsList}},
        {node::kAudioGraph, {key::kAudioMetricBeforeEffect, key::kAudioMetricAfterEffect}},
    });
    return routes;
}

const Routes& passedSettings() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {key::kHasTrack}},
        {node::kVideoOutlet, {key::kWindowChanged}},
        {node::kAudioOutlet, {key::kDeviceChanged, key::kVolumeFadeMode}},
        {node::kAudioGraph, {
            key::kUnbindNativeProcessor, option::kEnableAudioLoudnessStrategy3, option::kOpenAudioMetric,
            option::kEnableOptimizeVolume2, option::kEnableSkipAudioEffect, option::kAudioSourceRoute,
            option::kAudioSourceAedScene,
        }},
        {kDecoderOfStream, {key::kDecoderCommand}},
    });
    return routes;
}

const Routes& keptSettings() {
    static const Routes& routes = *new Routes({
        {node::kFormater, {key::kFormaterOption}},
        {node::kVideoDecoder, {1133, 1135, 1175, 1176, 1177, 1178, 1182, 1183, 1184}},
        {node::kAudioGraph, {option::kDynamicMixVoiceRate, option::kDynamicMixBackgroundRate}},
        {node::kVideoOutlet, {key::kViewRotation, key::kImageLayout}},
        {node::kAudioOutlet, {key::kSessionId, key::kSmoothClock, option::kAudioStreamType}},
        {node::kBasePlayer, {
            option::kSlowPlayTime, option::kHurryMillisecond, option::kSlowPlayMillisecond,
            option::kHurryTime,
        }},
        {node::kSubtitleSource, {key::kSubtitleEnabled}},
        {kStored, {
            key::kViewWidth, key::kViewHeight, key::kHostInt1, key::kHostInt2, key::kPacketMark,
            option::kAbrExpectBitrate, option::kSeekToEndAllowed, option::kThreadResetBindTypes,
            key::kMaskEnabled, key::kExtraSourceEnabled, key::kPlayerNodeFlags, option::kWindowOption,
            option::kSetDefaultCodecId, 323, 325, 326, 327, 331, 333, 339, 424, 506, 22018, 959, 960, 25293,
        }},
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
    const int32_t kept = keptSettings().of(key);
    return kept != kNowhere ? Setting{true, kept} : Setting{false, passedSettings().of(key)};
}

}  // namespace com::zq::qxm::player::route
