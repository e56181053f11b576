/*
 * Translates the ids by which a host reads a running player. An id is looked up in two constant
 * tables that give the engine's key for it, and an id without a row may still have a constant
 * answer. Callers have to ask engineKeyOf() first and fixedAnswerOf() only when it gives nothing,
 * because the ranges of the second also cover ids that have a row. When both give nothing, the
 * caller's own default counts. Nothing here changes at run time, so calls need no lock and no
 * order among threads.
 */
#include "engine/front/DynamicKeys.h"

#include <algorithm>

#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

namespace nimbrel::qxplayer {

namespace {

using namespace com::zq::qxm;

// Makes the audio stream's variant of a key that both streams share. The plain key serves the
// video row: kVideoTrackEnableOption leads to key::kHasTrack, kAudioTrackEnableOption to
// audio(key::kHasTrack). Leaving the call out of an audio row would silently answer with the other
// stream's value. It has to be constexpr because the table below is built from it at compile time.
constexpr uint32_t audio(uint32_t key) { return streamKey(key, AVSource::kAudio); }

// One translation. The order of rows has no meaning as long as each id occurs once; if an id
// occurred twice, the earlier row would win and the later one would be dead. A new id that the
// engine can answer needs only a row here, even when it lies in one of the ranges further down,
// since the tables are asked before the ranges.
struct Row {
    // What the host passes. It has to be unique across both tables, as the search stops at the
    // first match.
    uint32_t id;
    // What the engine is asked instead. Several ids may share one key: kGetAudioGraphProcessMs and
    // kAudioProcessTime both lead to key::kAudioGraphProcessMs. It may also be another option id,
    // as for kStartBufferCost, which leads to option::kStartBufferMs. That id is handed to the
    // engine as it is and isn't looked up here again.
    uint32_t key;
};

// clang-format off
constexpr Row kRows[] = {
    {option::kAudioTrackEnableOption, audio(key::kHasTrack)},
    {option::kAudioCodecId, key::kAudioCodecId},
    {option::kAudioCodecProfile, key::kAudioProfile},
    {option::kAudioDecoderDbValue, key::kAudioDecoderRms},
    {option::kAudioHitCdnCache, key::kAudioHitCdnCache},
    {option::kAudioOutletDbValue, key::kAudioOutletRms},
    {option::kAudioTimeForCdn, key::kAudioTimeForCdn},
    {option::kAudioTimeToSource, key::kAudioTimeToSource},
    {option::kCertVerifyFailed, key::kCertVerifyFailed},
    {option::kChannels, key::kChannels},
    {option::kGetAudioSegmentFlag, key::kAudioSegmentFlag},
    {option::kGetManifestRetries, key::kManifestRetries},
    {option::kGetVideoSegmentFlag, key::kVideoSegmentFlag},
    {option::kGetColorPrimaries, key::kColorPrimaries},
    {option::kGetColorSpace, key::kColorSpace},
    {option::kGetColorTransfer, key::kColorTransfer},
    {option::kDataspace, key::kPackedColor},
    {option::kGetAudioCodecName, key::kAudioDecoderKind},
    {option::kGetAudioGraphOutputMs, key::kAudioGraphOutputMs},
    {option::kGetAudioGraphProcessMs, key::kAudioGraphProcessMs},
    {option::kGetDropCount, key::kDroppedPictures},
    {option::kGetRestartCount, key::kRestartCount},
    {option::kGetVoiceSessionId, key::kVoiceSessionId},
    {option::kGetVoiceError, key::kVoiceError},
    {option::kGetVideoCodecName, key::kVideoDecoderKind},
    {option::kHttp2ContextStartCost, key::kHttp2StartCost},
    {option::kGetAudioHttpVersion, key::kAudioHttpVersion},
    {option::kGetVideoHttpVersion, key::kVideoHttpVersion},
    {option::kIsTooLargeAvDiff, key::kTooFarOutOfSync},
    {option::kGetAudioLatency, key::kAudioLatency},
    {option::kQueueMaxFull, key::kIsCacheFull},
    {option::kGetAudioQuicHelloCount, key::kAudioQuicHelloCount},
    {option::kGetAudioQuicConfigCached, key::kAudioQuicConfigCached},
    {option::kGetVideoQuicHelloCount, key::kVideoQuicHelloCount},
    {option::kGetVideoQuicConfigCached, key::kVideoQuicConfigCached},
    {option::kGetQuicReceiveBuffer, key::kQuicReceiveBuffer},
    {option::kGetQuicOpenResult, key::kQuicOpenResult},
    {option::kGetTransportErrorCode, key::kTransportErrorCode},
    {option::kSocketRecvBufferSize, key::kSocketBufferSize},
    {option::kVideoHitCdnCache, key::kVideoHitCdnCache},
    {option::kVideoTimeForCdn, key::kVideoTimeForCdn},
    {option::kVideoTimeToSource, key::kVideoTimeToSource},
    {option::kSampleRate, key::kSampleRate},
    {option::kVideoTrackEnableOption, key::kHasTrack},
    {option::kVideoCodecId, key::kVideoCodecId},
    {option::kStallMetricsAudioDemuxStackEmpty, option::kAudioCacheIsEmpty},
    {option::kStallMetricsVideoDemuxStackEmpty, option::kVideoCacheIsEmpty},
    {option::kStartBufferCost, option::kStartBufferMs},
    {option::kStreamVoiceDbValue, key::kVoiceDb},
    {option::kGlobalMuteState, option::kAllPlayersSilent},
    {option::kGetHostEvent1, option::kHostEvent1},
    {option::kAudioWaterMarkWorking, option::kAudioGraphMetric1},
    {option::kAudioWaterMarkErrorCode, option::kAudioGraphMetric2},
    {option::kAudioWaterMarkInitOk, option::kAudioGraphMetric3},
    {option::kAudioOutputDeviceType, key::kVoiceMode},
    {option::kQxapAudioEffectType, key::kAudioGraphUnanswered},
    {option::kGetHostEvent2, option::kHostEvent2},
    {option::kGetHostEvent3, option::kHostEvent3},
    {option::kGetDenoiseFirstValue, key::kDenoiseFirstValue},
    {option::kGetDenoiseSecondValue, key::kDenoiseSecondValue},
    {option::kGetDenoiseThirdValue, key::kDenoiseThirdValue},
    {option::kGetHostFloat1, key::kHostFloat1},
    {option::kGetHostFloat2, key::kHostFloat2},
    {option::kBandwidthEstimationSamplesStandardDeviation, key::kNetworkSpeedFilteredDeviation},
    {option::kEstimatedBandwidthAverage, key::kNetworkSpeedMean},
    {option::kEstimatedBandwidthInBitsPerSecond, key::kNetworkSpeed},
    {option::kEstimatedBandwidthStandardDeviation, key::kNetworkSpeedDeviation},
    {option::kFlvTagBasedSpeed, key::kFlvTagSpeed},
    {option::kGetVideoOutputFps, key::kRenderFps},
    {option::kGetContainerFps, key::kContainerFps},
    {option::k3xxHappenTime, key::kRedirectTime},
    {option::kAudioBufferLength, key::kCachedAudioMs},
    {option::kAudioCachedNum, key::kAudioCachedCount},
    {option::kAudioDecoderBuflen, key::kDecodedAudioMs},
    {option::kGetAudioDnsStartTime, key::kAudioDnsStartTime},
    {option::kAudioFirstLivePacketReadTime, key::kFirstAudioPacketTime},  // no start comes from a cache
    {option::kAudioFirstPacketTime, audio(key::kFirstByteTime)},
    {option::kGetAudioTransportTime, audio(key::kTransportTime)},
    {option::kGetAudioHttpOpenStartTime, audio(key::kHttpOpenStartTime)},
    {option::kAudioHttpReqFinsihTime, audio(key::kRequestSentTime)},
    {option::kAudioHttpResFinsihTime, audio(key::kResponseReadTime)},
    {option::kAudioLiveConnectTime, key::kAudioLiveConnectTime},
    {option::kAudioLiveOpenTime, key::kAudioLiveOpenTime},
    {option::kAudioRendFirstFrameTime, key::kAudioFirstRenderTime},
    {option::kGetAudioSocketCreatedTime, audio(key::kSocketCreatedTime)},
    {option::kGetAudioDurationMs, audio(key::kDurationMs)},
    {option::kGetAudioTransportOpenStartTime, audio(key::kTransportOpenStartTime)},
    {option::kAudioTranConnectTime, audio(key::kConnectedTime)},
    {option::kAvformatOpenTime, key::kInputOpenedTime},
    {option::kBaseplayerAudioBuflen, key::kQueuedAudioMs},
    {option::kGetQueuedVideoMs, key::kQueuedVideoMs},
    {option::kGetBitrate, key::kBitrate},
    {option::kCacheOpenEndTime, key::kCacheOpenEndTime},
    {option::kCacheOpenStartTime, key::kCacheOpenStartTime},
    {option::kCacheReadEofTime, key::kCacheReadEndTime},
    {option::kGetManifestOpenedTime, key::kManifestOpenedTime},
    {option::kGetAudioSegmentConnectTime, key::kAudioSegmentConnectTime},
    {option::kGetAudioSegmentOpenTime, key::kAudioSegmentOpenTime},
    {option::kGetAudioSegmentReadTime, key::kAudioSegmentReadTime},
    {option::kGetManifestOpenTime, key::kManifestOpenTime},
    {option::kGetAllRequestSentTime, key::kAllRequestSentTime},
    {option::kGetAllResponseReadTime, key::kAllResponseReadTime},
    {option::kGetAllTracksTransportTime, key::kAllTracksTransportTime},
    {option::kGetAllFirstByteTime, key::kAllFirstByteTime},
    {option::kGetAllConnectedTime, key::kAllConnectedTime},
    {option::kGetManifestReadTime, key::kManifestReadTime},
    {option::kGetVideoSegmentConnectTime, key::kVideoSegmentConnectTime},
    {option::kGetVideoSegmentOpenTime, key::kVideoSegmentOpenTime},
    {option::kGetVideoSegmentReadTime, key::kVideoSegmentReadTime},
    {option::kDecodeFirstAudioFrameTime, key::kFirstAudioDecodedTime},
    {option::kDecodeFirstVideoFrameTime, key::kFirstVideoDecodedTime},
    {option::kDemuxerVideoStackSize, key::kVideoCacheRoom},
    {option::kDnsStartTime, key::kDnsStartTime},
    {option::kDropAudioCostTime, key::kDroppedStartAudioCostMs},
    {option::kDropAudioPts, key::kDroppedStartAudioMs},
    {option::kFirstVideoSendOutletTime, key::kFirstPictureSentTime},
    {option::kFormaterAudioQueueSize, key::kQueuedAudioPackets},
    {option::kGetAudioDeviceOpenedTime, key::kAudioDeviceOpenedTime},
    {option::kGetAudioDeviceOpenTime, key::kAudioDeviceOpenTime},
    {option::kGetFirstAudioPos, key::kFirstAudioPosition},
    {option::kGetFirstAudioPts, key::kFirstAudioPts},
    {option::kGetFirstVideoPos, key::kFirstVideoPosition},
    {option::kGetFirstVideoPts, key::kFirstVideoPts},
    {option::kGetPreRenderEndTime, key::kPreRenderEndTime},
    {option::kGetPlayerStartTime, key::kPlayerStartTime},
    {option::kGetStreamInfoFindEndTime, key::kTracksKnownTime},
    {option::kGetVideoDeviceOpenedTime, key::kVideoDeviceOpenedTime},
    {option::kGetVideoDeviceOpenTime, key::kVideoDeviceOpenTime},
    {option::kGetVideoDeviceWaitEndTime, key::kWindowWaitEndTime},
    {option::kGetVideoDeviceWaitStartTime, key::kWindowWaitStartTime},
    {option::kHttpOpenStartTime, key::kHttpOpenStartTime},
    {option::kHttpReqFinsihTime, key::kRequestSentTime},
    {option::kHttpResFinsihTime, key::kResponseReadTime},
    {option::kLastAudioRenderTime, key::kAudioLastRenderTime},
    {option::kLiveOpenEndTime, key::kLiveOpenEndTime},
    {option::kLiveOpenStartTime, key::kLiveOpenStartTime},
    {option::kLiveReadFirstPktTime, key::kLiveFirstPacketTime},
    {option::kMediaDownloadBytes, key::kBytesLoaded},
    {option::kMediaPlayBytes, key::kBytesPlayed},
    {option::kOpenInputTime, key::kInputOpenBeginTime},
    {option::kReceiveFirstAudioFrameTime, key::kFirstAudioPacketTime},
    {option::kReceiveFirstAudioPacketTime, key::kFirstAudioPacketReadTime},
    {option::kReceiveFirstVideoFrameTime, key::kFirstVideoPacketTime},
    {option::kReceiveFirstVideoPacketTime, key::kFirstVideoPacketReadTime},
    {option::kRendFirstFrameTime, key::kFirstPictureTime},
    {option::kSocketCreateSuccessTime, key::kSocketCreatedTime},
    {option::kGetSubtitleBytes, key::kSubtitleBytes},
    {option::kGetSubtitleLoadedTime, key::kSubtitleLoadedTime},
    {option::kToDecodeFirstAudioFrameTime, key::kFirstAudioToDecodeTime},
    {option::kToDecodeFirstVideoFrameTime, key::kFirstVideoToDecodeTime},
    {option::kTransOpenStartTime, key::kTransportOpenStartTime},
    {option::kTranConnectTime, key::kConnectedTime},
    {option::kVideoBufferLength, key::kCachedVideoMs},
    {option::kVideoCachedNum, key::kVideoCachedCount},
    {option::kGetDecodedVideoMs, key::kDecodedVideoMs},
    {option::kVideoFirstLiveFrameRenderTime, key::kFirstPictureTime},  // no start comes from a cache
    {option::kVideoFirstLivePacketReadTime, key::kFirstVideoPacketTime},  // likewise
    {option::kFirstPacketTime, key::kFirstByteTime},
    {option::kGetTransportTime, key::kTransportTime},
    {option::kVideoLiveConnectTime, key::kVideoLiveConnectTime},
    {option::kVideoLiveOpenTime, key::kVideoLiveOpenTime},
    {option::kVideoParamSendOutletTime, key::kVideoParameterSentTime},
    {option::kGetDurationMs, key::kDurationMs},
    {option::kWaitTimeAfterFirstFrame, key::kWaitAfterFirstPictureMs},
    {option::kStallMetricsDownloadUpdateTime, option::kDownloadMarkTime},
    {option::kStallMetricsAudioDemuxUpdateTime, option::kLastAudioDemuxTime},
    {option::kStallMetricsVideoDemuxUpdateTime, option::kLastVideoDemuxTime},
    {option::kStallMetricsAudioDecodeUpdateTime, option::kLastAudioDecodeTime},
    {option::kStallMetricsVideoDecodeUpdateTime, option::kLastVideoDecodeTime},
    {option::kStallMetricsAudioBufferControlUpdateTime, option::kAudioBufferMarkTime},
    {option::kStallMetricsVideoBufferControlUpdateTime, option::kVideoBufferMarkTime},
    {option::kStallMetricsVideoSyncUpdateTime, option::kVideoSyncMarkTime},
    {option::kStallMetricsAudioEffectProcessUpdateTime, option::kLastAudioEffectMark},
    {option::kStallMetricsAudioRenderStallUpdateTime, option::kLastAudioRenderMark},
    {option::kStallMetricsVideoRenderStallUpdateTime, option::kVideoRenderMarkTime},
    {option::kAudioProcessTime, key::kAudioGraphProcessMs},
    {option::kAudioProcessCount, option::kAudioGraphProcessCount},
    {option::kLiveAbrSwitchPrevVideoBuffer, option::kVideoBufferBeforeSwitch},
    {option::kLiveAbrSwitchPrevAudioBuffer, option::kAudioBufferBeforeSwitch},
    {option::kGetNewestPts, key::kNewestPts},
    {option::kGetAudioPts, key::kAudioPts},
    {option::kRedirectUrl, key::kRedirectUrl},
    {option::kGetBuffersContext, key::kBuffersContext},
    {option::kGetSeekTimingText, key::kSeekTimingText},
    {option::kGetExternalProtocolName, key::kExternalProtocolName},
    {option::kAvptsDiffList, key::kAVPtsDiffList},
    {option::kGetErrorContext, key::kErrorContext},
    {option::kCertVerifyDetail, key::kCertVerifyDetail},
    {option::kGetVideoHistory, key::kVideoHistory},
    {option::kGetAudioHistory, key::kAudioHistory},
    {option::kGetResHeaders, key::kResponseHeaders},
    {option::kGetServerInfo, key::kServerInfo},
    {option::kMetaDataInfo, key::kMetaData},
    {option::kGetTransportErrorText, key::kTransportErrorText},
    {option::kAudioMetricGetResultAfterAe, key::kAudioMetricAfterEffect},
    {option::kAudioMetricGetResultBeforeAe, key::kAudioMetricBeforeEffect},
    {option::kAudioOutletDbListStr, key::kAudioOutletRmsList},
    {option::kAudioDecoderDbListStr, key::kAudioDecoderRmsList},
    {option::kGetAdaptiveDropReport, key::kAdaptiveDropReport},
};

// What other transports report is handed through from NetworkStatistics. Neither side means anything to the
// engine, so neither has a name.
constexpr Row kForeignReports[] = {
    {18820, 743}, {18847, 735}, {21003, 972}, {21004, 973}, {21005, 970}, {21006, 971}, {21014, 687},
    {21031, 733}, {21032, 734}, {21039, 1048}, {21041, 695},
};

// Ids that are reserved for features which this engine doesn't have.
constexpr KeyRange kReservedCounters[] = {{18002, 18003}, {18005, 18006}, {18816, 18817}, {18831}, {20089}, {20180}};
// Answered with 0, like the reserved ids above. The second range includes both of its ends, so it
// covers 13 ids, from 19009 to 19021.
constexpr KeyRange kSideDataConsumer[] = {{option::kDataConsumerState}, {19009, 19021}};
// These too are answered with 0, the value of a time that has not been taken. The ranges are
// bounded by named ids but cover every number in between, so an id that is later given a number
// inside them is answered with 0 as well, unless it gets a row in the tables. The first name of
// each pair must be the smaller number, or the range matches nothing.
constexpr KeyRange kRealTimeTransportTimes[] = {{option::kRtcAnswerRecvTime, option::kRtcOfferSendTime},
                                                {option::kRtcStartTime, option::kTavroTlsHandshakeTime}};
// Ids that are answered with -1 if nothing better is known. The ranges are wide on purpose of the
// lookup order: their own ends, such as kAudioTrackEnableOption and kGetDenoiseThirdValue, have
// rows in the table and get here only if a caller skips engineKeyOf(). An id that lies in one of
// the ranges above as well gets 0, because those are asked first. An id outside both ranges gets
// no fixed answer.
constexpr KeyRange kAllInts[] = {{option::kAudioTrackEnableOption, 18009},
                                 {option::kAudioDecoderDbValue, option::kGetDenoiseThirdValue}};
// clang-format on

constexpr int32_t kInterfaceLevel = 4, kEngineGeneration = 6;

}  // namespace

// Searches the named rows first and the foreign reports after them, and answers with the key of
// the first match. An id of 18820, for example, passes the whole first table without a match, then
// meets the first row of the second and gives 743. The search is linear, so an id without a row
// costs a pass over both tables. The key says only where to ask; whether the player has a value
// for it yet is not known here.
std::optional<uint32_t> engineKeyOf(uint32_t dynamicId) {
    // The tables are arrays of different lengths and therefore of different types. As spans they
    // have one type, and a single loop can go through both. The spans only point to the constants
    // and copy no rows.
    for (const std::span<const Row> rows :
         {std::span<const Row>(kRows), std::span<const Row>(kForeignReports)}) {
        // Compares the id alone, through the projection, and returns a copy of the key, so that
        // callers keep no pointer into the table.
        if (const auto row = std::ranges::find(rows, dynamicId, &Row::id); row != rows.end()) return row->key;
    }
    // No key is not an error. It tells the caller to go on with fixedAnswerOf().
    return std::nullopt;
}

// Goes from the narrowest rule to the widest: two single ids with a value of their own, then the
// ranges that mean 0, then the wide ranges that mean -1. The order matters, since an id may
// satisfy more than one rule and the first one decides. An empty result differs from both numbers:
// 0 and -1 replace the default that the host has passed, while an empty result leaves it in force.
std::optional<int32_t> fixedAnswerOf(uint32_t dynamicId) {
    // The id comes from option, the answer from the constant of the same name in this file. With
    // the id option::kInterfaceLevel the result is 4, not the id.
    if (dynamicId == option::kInterfaceLevel) return kInterfaceLevel;
    // Likewise, this id gives 6.
    if (dynamicId == option::kEngineGeneration) return kEngineGeneration;
    // An id of 19015 lies between 19009 and 19021 and so gets 0, and 20089 gets it from a range of
    // its own. Moving this test below the last one would turn the answer into -1 for ids that the
    // wide ranges contain too.
    if (isIn(kReservedCounters, dynamicId) || isIn(kSideDataConsumer, dynamicId) ||
        isIn(kRealTimeTransportTimes, dynamicId)) {
        // A definite 0, so that a host doesn't see its own default for a feature that isn't there.
        return 0;
    }
    // As an int that no node has at the moment.
    return isIn(kAllInts, dynamicId) ? std::optional(-1) : std::nullopt;
}

// Both ends of a range belong to it. The ranges need no order and may overlap, as one match is
// enough. Without ranges the answer is false, and a range whose first id is greater than its last
// matches nothing.
bool isIn(std::span<const KeyRange> ranges, uint32_t id) {
    // With the range from 18816 to 18817, both of these ids match and 18818 doesn't. The test
    // stops at the first range that fits.
    return std::ranges::any_of(ranges,
                               [id](const KeyRange& range) { return id >= range.first && id <= range.last; });
}

}  // namespace nimbrel::qxplayer
