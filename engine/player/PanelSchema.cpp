// Hosts may set far more options than the engine reads, and read them back. So the id space is given as
// ranges of numbers; those ids that the engine itself uses have their names in runtime/engine/numbers.
#include "engine/player/PanelSchema.h"

#include "runtime/engine/AVNumbers.h"
#include "runtime/kit/Singleton.h"

namespace com::zq::qxm::player {

namespace {

// clang-format off
constexpr KeyRange kInts[] = {
    {28}, {29}, {53}, {55}, {58}, {59}, {132, 135}, {148}, {151}, {187}, {210}, {227, 229}, {233}, {237},
    {244}, {248}, {254}, {258}, {282}, {286}, {290}, {313}, {320, 322}, {324}, {337}, {341, 344}, {349},
    {370}, {372, 375}, {385}, {387}, {389, 399}, {404}, {406, 410}, {415}, {417, 420}, {436, 438}, {443},
    {490}, {523}, {524}, {539}, {546, 548}, {551}, {552}, {556, 566}, {584}, {587}, {593}, {594}, {596},
    {598}, {602, 614}, {621, 624}, {627, 632}, {636}, {647}, {648}, {666}, {669, 682}, {688, 691}, {693},
    {694}, {698, 732}, {735, 738}, {743}, {751, 754}, {760, 762}, {768}, {788}, {796}, {798}, {812},
    {860, 862}, {885, 887}, {889, 895}, {898}, {902, 905}, {922}, {923}, {927}, {930}, {931}, {935, 941},
    {946}, {947}, {949}, {956}, {957}, {962, 969}, {974}, {981}, {982}, {1003, 1009}, {1013}, {1017, 1019},
    {1024, 1028}, {1036, 1038}, {1058}, {1060, 1066}, {1073, 1075}, {1079, 1081}, {1094}, {1096},
    {1115, 1118}, {1125}, {1131}, {1132}, {1134}, {1139}, {1141}, {1142}, {1147}, {1190}, {1191}, {1205},
    {1211, 1213}, {1216}, {1217}, {22006}, {22009}, {22011, 22014}, {22026}, {22028, 22031}, {25001, 25023},
    {25025, 25027}, {25029, 25032}, {25034, 25083}, {25086, 25095}, {25097, 25100}, {25102}, {25105, 25135},
    {25137, 25140}, {25142, 25154}, {25156, 25162}, {25164, 25175}, {25178, 25199}, {25203, 25232}, {25235},
    {25236}, {25238, 25276}, {25278, 25289}, {25291}, {25292}, {25294, 25303}, {25306, 25328}, {25330},
    {25332, 25347}, {25349, 25369}, {25388, 25395}, {25397, 25408}, {25411}, {25412}, {25415}, {25418, 25421},
    {25423, 25427}, {25429}, {25430}, {43206}, {46525},
};
constexpr KeyRange kBools[] = {{388}, {400}, {880}, {25141}, {25201}};
// The player writes these, by setters with a rule of their own.
constexpr KeyRange kReadOnlyInts[] = {
    {143}, {182}, {198}, {275}, {347}, {353}, {355}, {405}, {439}, {773, 778}, {807}, {808}, {1030}, {1174},
    {1207}, {22025}, {24010}, {24011}, {25101}, {25155}, {25163}, {25202}, {25233}, {25234}, {25237}, {25290},
    {25329}, {25396}, {25416}, {25422},
};
constexpr KeyRange kWriteOnlyInts[] = {
    {253}, {384}, {411}, {948}, {959, 960}, {986}, {25136}, {25293}, {25304, 25305}, {25331},
};
// What the player keeps for its host without passing it to a node.
constexpr KeyRange kHostInts[] = {
    {18, 19}, {323}, {325, 327}, {329, 331}, {333}, {336}, {339}, {424}, {506}, {784}, {790}, {1133}, {1135},
    {1175, 1178}, {1182, 1184}, {22005}, {22018}, {22024}, {25033}, {25348}, {25417},
};
// The player hands these to each new audio outlet, which answers for them.
constexpr KeyRange kAudioOutletInts[] = {{key::kSessionId}, {key::kSmoothClock}, {option::kAudioStreamType}};
// Those that releasePlayValues puts back.
constexpr KeyRange kPerPlayInts[] = {
    {148}, {151}, {275}, {404}, {602, 612}, {614}, {621, 622}, {624}, {627, 632}, {648}, {666}, {669, 675},
    {678, 682}, {688, 691}, {693, 694}, {698, 706}, {710, 732}, {735, 736}, {738}, {743}, {760}, {762},
    {965, 969}, {982}, {1080, 1081}, {1205}, {25005, 25016}, {25047, 25049}, {25113}, {25128}, {25137},
    {25153, 25154}, {25178}, {25209, 25232}, {25400},
};
constexpr FieldTable<int32_t>::Value kIntDefaults[] = {
    {key::kVoiceLowMs, 100}, {key::kImageLayout, 1}, {key::kFeatureBits, 0xFFFFFFF}, {key::kHostInt1, -1},
    {key::kHostInt2, -1}, {key::kVideoStreamAvailable, 1}, {key::kStoppedSinceSource, 1},
    {key::kEglVersion, 2}, {key::kMaxExpiredSkips, 3}, {key::kMaxTimeoutDrops, 30}, {key::kSeekFlag, -1},
    {key::kEnableExternalProtocol, 1}, {key::kVideoHitCdnCache, -1}, {key::kVideoTimeToSource, -1},
    {key::kVideoTimeForCdn, -1}, {key::kAudioHitCdnCache, -1}, {key::kAudioTimeToSource, -1},
    {key::kAudioTimeForCdn, -1}, {key::kVideoQuicConfigCached, -1}, {key::kAudioQuicConfigCached, -1},
    {key::kVideoQuicHelloCount, -1}, {key::kAudioQuicHelloCount, -1}, {key::kQuicOpenResult, -1},
    {key::kQuicReceiveBuffer, 8388608}, {key::kTransportErrorCode, -1}, {key::kHttp2StartCost, -1},
    {key::kVideoHttpVersion, -1}, {key::kAudioHttpVersion, -1}, {key::kSubtitleId, -1},
    {key::kAskVoiceIfEmpty, 1}, {key::kRetryVoiceStart, 1}, {option::kAbrExpectBitrate, -1},
    {option::kDropFrameRate, -1}, {option::kEnableFrameCallback, 1}, {option::kDynamicMixVoiceRate, 50},
    {option::kDynamicMixBackgroundRate, 50}, {option::kNetworkTimeoutMicroseconds, 5000000},
    {option::kBufferingTimeout, 30000}, {option::kHurryInterval, 1000}, {option::kHurryOnceMax, 5000},
    {option::kBufferingStartIdlTime, 300}, {option::kSettingRenderType, 3}, {option::kSetMaxFps, -1},
    {option::kSetDefaultCodecId, -1}, {option::kVideoUnavailableMode, -1}, {option::kSetFramesDrop, 2},
    {option::kSetLiveAbrCheckInterval, -1}, {option::kSetLiveAbrNonKeyFrameSwitchBufferThreshold, -1},
    {option::kSetLiveAbrBitrate4upCeiling, 1000000}, {option::kSetLiveAbrCounterThreshold, 4},
    {option::kDummyVoiceSleep, 1}, {option::kAudioRenderStallThreshold, 200},
    {option::kVideoRenderStallThreshold, 500}, {option::kDemuxerStallThreshold, 1000},
    {option::kDecoderStallThreshold, 1000}, {option::kDynamicFrameDroppingMultiple, 10},
    {option::kDynamicFrameDroppingCheckPeriod, 300}, {option::kDynamicDroppingCheckCount, 3},
    {option::kAvNoSyncThreshold, 10000}, {option::kNotifyAllSeiThreshold, 1000}, {option::kRtcVendorType, -1},
    {option::kRtcMaxReconnectCount, -1}, {option::kRtcReconnectInterval, -1},
    {option::kRtcStatsReportInterval, 5}, {option::kRtcFallbackThreshlod, 5000},
    {option::kRtcMinJitterBuffer, 300}, {option::kSetCheckSilenceInterval, -1},
    {option::kEglNeedWorkaround, 1}, {option::kSetOriginalRetry, 1}, {option::kOpenFailTryAgine, 1},
    {option::kHurryType, -1}, {option::kMaxBufferingDataOfMilliseconds, 3000},
    {option::kMediaCodecSideData, 1}, {option::kAbrDecisionInfoRecordMaxCount, 100},
    {option::kFlvSpeedUpdateIntMs, -1}, {option::kLiveStartIndex, -3}, {option::kAvnosyncReportThres, 200},
    {option::kVodPlayer, 1}, {option::kProtocolRetryTimes, 3}, {option::kEnableCertVerify, 1},
    {option::kQuicVersion, 39}, {option::kUdpRealSpeed, 1}, {option::kMediaCodecDeathCheckIntervalMs, 100},
    {option::kMediaCodecDeathTimeoutMs, 500}, {option::kFrameNumsInMediaCodec, 20},
    {option::kEnableFallbackSwDec, 1}, {option::kMaxCacheSeconds, -1},
    {option::kLiveStreamMaxCacheSeconds, 10}, {option::kAudioSoftGain, -1}, {option::kEldruneInterval, 150},
    {option::kEldrunePeriod, 1800}, {option::kEldruneOffset, 30},
    {option::kStallMetricsDownloadStallThreshold, -1}, {option::kStallMetricsAudioDemuxStallThreshold, -1},
    {option::kStallMetricsVideoDemuxStallThreshold, -1}, {option::kStallMetricsAudioDecodeStallThreshold, -1},
    {option::kStallMetricsVideoDecodeStallThreshold, -1},
    {option::kStallMetricsAudioBufferControlStallThreshold, -1},
    {option::kStallMetricsVideoBufferControlStallThreshold, -1},
    {option::kStallMetricsVideoSyncStallThreshold, -1},
    {option::kStallMetricsAudioEffectProcessStallThreshold, -1},
    {option::kStallMetricsVideoEffectProcessStallThreshold, -1},
    {option::kStallMetricsAudioRenderStallThreshold, -1},
    {option::kStallMetricsVideoRenderStallThreshold, -1},
    {option::kAudioLoudnessStrategy3MetaSmoothingCount, 10},
    {option::kAudioLoudnessStrategy3DrcCompressorThreshold, -12}, {option::kRjCodecLowLatency, 1},
    {option::kQxmpDnsParseTimeout, 5000000}, {option::kQxmpDnsParseEnable, 1}, {option::kClockType, 1},
    {option::kAudioSoftGainLevel, -1}, {option::kRtcMaxJitterBufferDelay, 2000}, {option::kMonoAudio, -1},
    // Kept for the host:
    {132, 1}, {133, 1}, {134, 9}, {135, -1}, {187, 1}, {210, 1}, {237, 1}, {248, 16}, {282, 4}, {286, 1},
    {343, -1}, {372, 1}, {374, 1280}, {375, 3}, {394, 6000}, {418, -1}, {438, 1}, {506, 1}, {523, -1},
    {524, -1}, {539, 1}, {560, 1048576}, {561, 409600}, {562, 5000}, {563, 10000}, {565, 1}, {566, 1},
    {594, 1}, {603, 2}, {604, 300}, {605, INT32_MAX}, {608, INT32_MAX}, {609, 1}, {612, 1}, {613, 1},
    {623, 1}, {647, 10}, {675, 65535}, {682, 2}, {689, 5}, {710, 2},
    {712, 43}, {713, 1}, {719, 2}, {722, 3}, {725, 5}, {727, 33554432}, {728, 16777216}, {729, 8388608},
    {730, 1200}, {752, 1}, {760, -1}, {768, 60}, {773, 1}, {774, 1}, {775, 6}, {776, -14}, {777, 65535},
    {778, -32}, {886, -1}, {904, 200}, {1003, 1}, {1006, -1}, {1028, 1}, {1038, 16}, {1061, 8}, {1064, 10},
    {1065, 300}, {1066, 3}, {1094, -1}, {1115, -1}, {1131, -16}, {1132, -16}, {1134, -1}, {1141, -1},
    {1147, -1}, {25030, 10000}, {25031, -1}, {25040, 4096}, {25041, 100000}, {25042, 4096}, {25043, 100000},
    {25044, 1}, {25045, 10000}, {25050, 1}, {25051, 15000}, {25052, 100}, {25053, 1}, {25056, 2000000},
    {25073, 5000000}, {25090, -1}, {25131, 1}, {25143, 1}, {25162, 1}, {25164, 1}, {25170, 1}, {25172, 1},
    {25175, -1}, {25186, 1000}, {25195, -1}, {25212, 1200}, {25221, 1}, {25223, 1}, {25224, 1}, {25225, 50},
    {25228, 1}, {25229, 1}, {25230, 33554432}, {25231, 16777216}, {25243, -1}, {25258, 1048576}, {25262, 1},
    {25284, 1000}, {25291, 1}, {25305, 3}, {25314, 5}, {25315, 100}, {25325, 4}, {25389, 32}, {25407, 1},
    {25412, 2}, {25419, 3}, {25420, 1},
};
// Where a release leaves another value than the default.
constexpr FieldTable<int32_t>::Value kIntsAfterRelease[] = {{option::kQuicVersion, 43}};

constexpr KeyRange kInt64s[] = {
    {297, 298}, {449}, {491, 494}, {585, 586}, {615, 620}, {640, 646}, {651, 654}, {659, 660}, {742},
    {744, 749}, {755}, {801, 802}, {897}, {924}, {954}, {1012}, {22016, 22017}, {34001, 34010},
};
constexpr KeyRange kReadOnlyInt64s[] = {{457, 458}, {834}, {836}, {850, 851}, {1078}};
constexpr KeyRange kPerPlayInt64s[] = {{615, 620}, {742}, {744, 749}, {755}, {1078}, {34003, 34005}, {34009}};
constexpr FieldTable<int64_t>::Value kInt64Defaults[] = {
    {key::kVideoSegmentOpenTime, -1}, {key::kAudioSegmentOpenTime, -1}, {key::kVideoSegmentConnectTime, -1},
    {key::kAudioSegmentConnectTime, -1}, {key::kVideoSegmentReadTime, -1}, {key::kAudioSegmentReadTime, -1},
    {key::kBufferingEndTime, -1}, {option::kCellulatNetId, -1},
    {option::kFrameDroppingTerminatedDts, INT64_MIN}, {option::kStartPlayBufferWaitTime, 2000},
    {option::kLiveAbrSwitchBufferThreshold, -1},
    // Kept for the host:
    {491, -1}, {492, -1}, {493, -1}, {494, -1}, {755, -1}, {1078, -1}, {34004, -1}, {34010, 1000},
};

constexpr KeyRange kFloats[] = {
    {328}, {335}, {595}, {664, 665}, {942, 945}, {1128, 1129}, {1140}, {1143, 1146}, {1209, 1210},
    {37001, 37007}, {37009, 37023}, {37025, 37033}, {37037, 37038}, {42186, 42187}, {46524},
};
constexpr KeyRange kReadOnlyFloats[] = {{145, 146}, {257}, {22000, 22002}, {37008}, {37024}};
constexpr KeyRange kPerPlayFloats[] = {{key::kSpeed}, {key::kTransportSpeed}};
constexpr FieldTable<float>::Value kFloatDefaults[] = {
    {key::kLeftVolume, -1}, {key::kRightVolume, -1}, {option::kAudioEffectPregain, 0.25f},
    {option::kAudioEffectThreshold, -18}, {option::kAudioEffectRatio, 8},
    {option::kAudioEffectPredelay, 0.007f}, {option::kCatchupSpeed, 1.2f},
    {option::kSetLiveAbrRebuffPenalty, 8.6f}, {option::kSetLiveAbrTargetBuffer, 2.5f},
    {option::kSetLiveAbrSafeBuffer, 0.75f}, {option::kSetLiveAbrPidKp, 0.5f},
    {option::kSetLiveAbrPidKi, 0.4f}, {option::kSetLiveAbrPidKd, 0.1f},
    {option::kSetLiveAbrBandwidthDownParameter, 0.75f}, {option::kSlowPlaySpeed, 0.8f},
    {option::kAbrHighThreshold, 0.75f}, {option::kAbrLowThreshold, 0.4f},
    {option::kAudioLoudnessStrategy3NoiseGateCompressratio, 0.67f},
    {option::kAudioLoudnessStrategy3DrcCompressorRatio, 2.5f},
    {option::kAudioLoudnessStrategy3GainSmoothingInSeconds, 0.5f},
    {option::kAudioLoudnessStrategy3LimiterMakeupGain, 1}, {option::kAudioLoudnessStrategy3MaxGain, 32},
    {option::kAudioLoudnessStrategy3LowerLimitLevel, -20},
    {option::kAudioLoudnessStrategy3LoudnessLookaheadWindow, -1},
    // Kept for the host:
    {1128, 1}, {1129, 1}, {37016, 200}, {37017, 3}, {37023, 10}, {37025, 50}, {37028, 0.2f},
};

// Borrowed from whoever sets them.
constexpr KeyRange kPointers[] = {
    {184}, {363}, {371}, {495}, {497, 499}, {503, 505}, {555}, {785}, {791}, {806}, {852, 856}, {864}, {877},
    {921}, {951}, {1010}, {1021},
};

constexpr KeyRange kReportedTexts[] = {
    {183}, {450}, {687}, {692}, {695, 697}, {733, 734}, {772}, {970, 973}, {1048},
};
constexpr KeyRange kPlayerTexts[] = {
    {key::kErrorContext}, {key::kPrivateCodecName, key::kPrivateCodecName2},
    {key::kVideoHistory, key::kAudioHistory}, {key::kSubtitlePath}, {key::kBuffersContext},
};
// clang-format on

}  // namespace

const PanelSchema& PanelSchema::instance() { return plinthkit::Singleton<PanelSchema>::GetInstance(); }

PanelSchema::PanelSchema() {
    ints.add(kInts, kRead | kWrite);
    ints.add(kBools, kRead | kWrite | kBool);
    ints.add(kReadOnlyInts, kRead);
    ints.add(kWriteOnlyInts, kWrite);
    ints.add(kHostInts, kRead | kWrite);
    ints.add(kAudioOutletInts, 0);
    ints.add(kPerPlayInts, kPerPlay);
    ints.setDefaults(kIntDefaults);
    ints.setReleaseValues(kIntsAfterRelease);

    int64s.add(kInt64s, kRead | kWrite);
    int64s.add(kReadOnlyInt64s, kRead);
    int64s.add(kPerPlayInt64s, kPerPlay);
    int64s.setDefaults(kInt64Defaults);

    floats.add(kFloats, kRead | kWrite);
    floats.add(kReadOnlyFloats, kRead);
    floats.add(kPerPlayFloats, kPerPlay);
    floats.setDefaults(kFloatDefaults);

    pointers.add(kPointers, kRead | kWrite);

    texts.add(kReportedTexts, kRead | kWrite | kPerPlay);
    texts.add(kPlayerTexts, kRead);
}

}  // namespace com::zq::qxm::player
