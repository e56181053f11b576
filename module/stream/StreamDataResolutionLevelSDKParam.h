// The settings that the stream data carries for one line of one resolution.
#pragma once

#include <cfloat>
#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/json/TesselJSONClass.h"
#include "module/stream/TesselVantelConfig.h"

namespace tesselplayer::module {

// Values are called like their keys, groups start with a small letter. What a setting does is up to the code
// that reads it; where it matters whether the host gave a value at all, that code asks hasValue(). "No
// effect" marks what is accepted, kept and written out again, and changes nothing.
class StreamDataResolutionLevelSDKParam : public base::TesselJSONRecord<StreamDataResolutionLevelSDKParam> {
public:
    using TesselJSONRecord::TesselJSONRecord;

    // Stream description, start-up and buffering
    TESSEL_VALUE(int32_t, DurationOfStartAutoSpeed, 0);            // no effect
    TESSEL_VALUE(int32_t, EnableChangeStartPlayBufferAdvance, 0);  // no effect
    TESSEL_VALUE(int32_t, vbitrate, -1);
    TESSEL_VALUE(std::string, VCodec);
    TESSEL_VALUE(std::string, resolution);
    TESSEL_VALUE(int32_t, EnableSkipFindUnnecessaryStream, 0);  // no effect
    TESSEL_VALUE(int32_t, fps, -1);                             // no effect
    TESSEL_VALUE(int32_t, gop, 4);
    TESSEL_VALUE(int32_t, EnableBrevanFastOpen, 0);  // no effect
    TESSEL_VALUE(int32_t, MaxCacheSeconds, -1);
    TESSEL_VALUE(int32_t, MinTimeShift, 60);
    TESSEL_VALUE(int64_t, StartPlayAudioBufferThreshold, -1);
    TESSEL_VALUE(int64_t, StartPlayAudioBufferWaitTime, 2000);
    TESSEL_VALUE(int32_t, FastOpenDuration, -1);
    TESSEL_VALUE(int32_t, CmafFastOpenDuration, -1);
    TESSEL_VALUE(int32_t, HlsLiveStartIndex, -3);
    TESSEL_VALUE(int32_t, SkipBufferingBeforeFirstFrame, 0);
    TESSEL_VALUE(int32_t, NotifyCompletedImmediately, 1);
    TESSEL_VALUE(int32_t, EnableFastOpen, 1);      // no effect
    TESSEL_VALUE(int32_t, EnableBufferDataMs, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableLowLatencyFLV, 0);
    TESSEL_VALUE(int32_t, BufferDataMs, -1);
    TESSEL_VALUE(int32_t, EnableAdaptiveBufferingEndThreshold, -1);  // no effect
    TESSEL_VALUE(int32_t, EnableChangeSpeedByNetworkStatus, 0);
    TESSEL_VALUE(int32_t, RefreshStartPlayAudioBufferThreshold, -1);  // no effect
    TESSEL_VALUE(int32_t, ProbeStreamAnalyzeDuration, 0);

    // Network, transport, protocol and retry
    TESSEL_VALUE(int32_t, EnableUseLSSocketBuffer, 0);
    TESSEL_VALUE(int32_t, SocketReceiveBufferSize, -1);
    TESSEL_VALUE(int32_t, EnableAdaptOfP2pAndLowLatency, 0);
    TESSEL_VALUE(int32_t, DefaultP2PFastOpenDuration, -1500);
    TESSEL_VALUE(int32_t, QXMPDnsParseEnable, 0);  // no effect
    TESSEL_VALUE(int32_t, QXMPDnsParseTimeout, 5000000);
    TESSEL_VALUE(int32_t, EnableSaveSCFG, 0);            // no effect
    TESSEL_VALUE(int32_t, EnableNetworkClass, 0);        // no effect
    TESSEL_VALUE(int32_t, EnableSuggestSendingRate, 0);  // no effect
    TESSEL_VALUE(int32_t, EnablePreNodeSelection, 0);
    TESSEL_VALUE(int32_t, EnableCertVerify, 1);  // 0 accepts any TLS peer
    TESSEL_VALUE(int32_t, EnableHttpKeepOriginHost, 0);
    TESSEL_VALUE(int32_t, PreNodeSelectionTTL, -1);
    TESSEL_VALUE(int32_t, ProtocolDowngrade, 0);              // no effect
    TESSEL_VALUE(int32_t, ProtocolRetryTimes, 3);             // no effect
    TESSEL_VALUE(int32_t, EnableClosePlayRetry, 0);           // no effect
    TESSEL_VALUE(int32_t, EnableDnsOptimizer, 1);             // no effect
    TESSEL_VALUE(int32_t, UdpRealSpeed, 1);                   // no effect
    TESSEL_VALUE(int64_t, StallRetryTimeIntervalManager, 0);  // counts only when given
    TESSEL_VALUE(int32_t, RetryCountLimit, 50);               // no effect
    TESSEL_VALUE(int32_t, RetryTimeInterval, 5000);           // no effect
    TESSEL_VALUE(std::string, SuggestFormat);
    TESSEL_VALUE(std::string, SuggestProtocol);
    TESSEL_VALUE(int32_t, EnableLatencyNetworkAdaptOnRetry, 1);
    TESSEL_VALUE(int32_t, P2PFastOpenDuration, -1);
    TESSEL_VALUE(std::string, TavroScheduleStatus);
    TESSEL_VALUE(int32_t, CmafEnableDowngrade, 0);          // no effect
    TESSEL_VALUE(int32_t, NetWorkTimeoutMs, -1);            // no effect
    TESSEL_VALUE(int32_t, EnableTcpFastOpen, 0);            // no effect
    TESSEL_VALUE(int32_t, CmafOptimizeRetry, 0);            // no effect
    TESSEL_VALUE(int32_t, EnableNodeOptimizeByDefault, 0);  // no effect
    TESSEL_VALUE(int32_t, AlwaysActiveCellularOn, 0);
    TESSEL_VALUE(int32_t, EnableSocketBindInFfmpeg, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableBlackIP, 0);             // no effect
    TESSEL_VALUE(bool, PCDNDownloadEnabled, false);
    TESSEL_VALUE(bool, PCDNUploadEnabled, false);
    TESSEL_VALUE(int32_t, DisableIpv6InWiFi, 0);           // no effect
    TESSEL_VALUE(int32_t, PreferIPType, -1);               // no effect
    TESSEL_VALUE(int32_t, EnableKelvoSuggestProtocol, 0);  // no effect
    TESSEL_VALUE(int32_t, DrmRequestMaxCount, 5);          // no effect
    TESSEL_VALUE(int32_t, GetCellularIP, 0);               // no effect
    TESSEL_VALUE(std::string, strivo);
    TESSEL_VALUE(int32_t, strivoRedirectIP, 0);
    TESSEL_VALUE(int32_t, EnableUsePreconnResult, 0);  // no effect
    TESSEL_VALUE(int32_t, UseRedirected, 0);
    TESSEL_VALUE(int32_t, EnableSetInfoToFerrio, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableIPv6, 0);             // no effect
    TESSEL_VALUE(int32_t, UseNodeOptimizer, 0);
    TESSEL_VALUE(int32_t, WatchThresholdInFlvAdapt, 0);  // no effect
    TESSEL_VALUE(int32_t, H2pCacheInFlvAdapt, 0);        // no effect
    TESSEL_VALUE(int32_t, GiveUpRetryWhenAuthFail, 0);
    TESSEL_VALUE(int32_t, EnableP2PUseStrategyAbrPts, 0);   // no effect
    TESSEL_VALUE(int32_t, EnableTavroFallbackToBrevan, 1);  // no effect
    TESSEL_VALUE(int32_t, LocalDNSWaitTimeoutMs, 0);
    TESSEL_VALUE(int32_t, LocalDNSFailRetryCount, 0);
    TESSEL_VALUE(int32_t, LocalDNSFailSwitchBackup, 0);

    // Adaptive bitrate, resolution and smooth switching
    TESSEL_VALUE(int32_t, EnableBrevanSwitchController, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableForcedAutomaticSwitch, 0);   // no effect
    TESSEL_VALUE(int32_t, EnableVideoMpdRefresh, 1);         // no effect
    TESSEL_VALUE(int32_t, EnableABRCheckEnhance, 0);         // no effect
    TESSEL_VALUE(int32_t, ABRCheckInterval, 1000);           // no effect
    TESSEL_VALUE(int32_t, ABRMethod, -1);
    TESSEL_VALUE(int32_t, ReplaceABRSwitchReportingWithBrevanSwitch, 0);
    TESSEL_VALUE(int32_t, ABRBufferThreshold, -1);         // no effect
    TESSEL_VALUE(int32_t, ABRBitrate4UpCeiling, 1000000);  // no effect
    TESSEL_VALUE(float, ABRLowThreshold, 0.0f);            // no effect
    TESSEL_VALUE(float, ABRHighThreshold, 0.0f);           // no effect
    TESSEL_VALUE(int32_t, ABROptimumStartupBiterateEnabled, 0);
    TESSEL_VALUE(float, ABRRebufferPenalty, 0.0f);                         // no effect
    TESSEL_VALUE(float, ABRTargetBuffer, 0.0f);                            // no effect
    TESSEL_VALUE(float, ABRSafeBuffer, 0.0f);                              // no effect
    TESSEL_VALUE(float, ABRKpForPID, 0.0f);                                // no effect
    TESSEL_VALUE(float, ABRKiForPID, 0.0f);                                // no effect
    TESSEL_VALUE(float, ABRKdForPID, 0.0f);                                // no effect
    TESSEL_VALUE(float, ABRBandwidthDownParameter, 0.0f);                  // no effect
    TESSEL_VALUE(int32_t, ABRCounterThreshold, -1);                        // no effect
    TESSEL_VALUE(int32_t, ABRShouldUsePenalized, -1);                      // no effect
    TESSEL_VALUE(int32_t, ABRUpgradeTimeThresholdInMilliseconds, -1);      // no effect
    TESSEL_VALUE(int32_t, ABRSwitchNumberThreshold, -1);                   // no effect
    TESSEL_VALUE(int32_t, ABRSwitchDownBufferThreshold, -1);               // no effect
    TESSEL_VALUE(int32_t, ABREnableDegradeWhenStallTimeOut, 0);            // no effect
    TESSEL_VALUE(std::string, HASSessionPath);                             // no effect
    TESSEL_VALUE(int32_t, MpdAdaptDelay, 0);                               // no effect
    TESSEL_VALUE(int32_t, EnableSwitchResolutionIgnorePreparedStatus, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableConfigBeforeSwitch, 0);                    // no effect
    TESSEL_VALUE(int32_t, enable_smooth_switch, 0);                        // no effect
    TESSEL_VALUE(int32_t, use_external_resolution_as_default, 0);          // no effect
    TESSEL_VALUE(int64_t, smooth_switch_interval, 0);                      // no effect
    TESSEL_VALUE(std::string, target_resolution);                          // no effect
    TESSEL_VALUE(int32_t, disable_algorithm, 0);
    TESSEL_VALUE(int32_t, TargetOriginBitRate, 0);
    TESSEL_VALUE(int32_t, EnableAbrCodecCheck, 0);                        // no effect
    TESSEL_VALUE(std::vector<std::string>, LowNetTypeDisableSwitchList);  // no effect
    TESSEL_VALUE(int64_t, SmoothSwitchBufferThreshold, 0);                // no effect
    TESSEL_VALUE(std::string, preplay_default);                           // no effect
    TESSEL_VALUE(int32_t, enable_preplay_lowres_startplay, 0);
    TESSEL_VALUE(int32_t, EnableABRUsePredictBandwidth, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableResSwitchCheckType, 0);      // no effect
    TESSEL_VALUE(int32_t, AbrStrategyDelaySwitchTime, -1);
    TESSEL_VALUE(int32_t, EnableExternalSmoothSwitch, 0);
    TESSEL_VALUE(int32_t, TavroSmoothSwitchAvailable, 0);       // no effect
    TESSEL_VALUE(int32_t, EnableFixLiveStreamStrategyLeak, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableKeyFrameGetPredictBitrate, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableCloseIOImmediately, 0);         // no effect
    TESSEL_VALUE(int32_t, EnableABRStrategySingleThread, 0);    // no effect
    TESSEL_VALUE(std::string, StartupResList);                  // no effect
    TESSEL_VALUE(int32_t, EnableFLVDummyABR, 0);
    TESSEL_VALUE(int32_t, EnablePlovikResolutionDegrade, 0);
    TESSEL_VALUE(int32_t, EnableABRDegradeResResetStallCount, 0);
    TESSEL_VALUE(int32_t, EnableUpdateABRSwitchRequestSessionid, 0);  // no effect
    TESSEL_VALUE(int32_t, SVCEnabled, 0);
    TESSEL_VALUE(int32_t, SVCOverP2P, 0);
    TESSEL_VALUE(int32_t, FixPauseSwitchResolution, 0);

    // Stall detection, frame dropping, A/V sync and SEI
    TESSEL_VALUE(int32_t, DisableAlgoSei, 0);  // no effect
    TESSEL_VALUE(int32_t, FramesDrop, 15);     // no effect
    TESSEL_VALUE(int32_t, EnableRenderStall, 1);
    TESSEL_VALUE(int32_t, EnableTextureRenderRenderStall, 0);
    TESSEL_VALUE(int32_t, VideoRenderStallThreshold, 500);
    TESSEL_VALUE(int32_t, AudioRenderStallThreshold, 200);
    TESSEL_VALUE(int32_t, EnableDemuxerStall, 1);
    TESSEL_VALUE(int32_t, EnableDecoderStall, 1);
    TESSEL_VALUE(int32_t, DemuxerStallThreshold, 900);
    TESSEL_VALUE(int32_t, DecoderStallThreshold, 600);
    TESSEL_VALUE(int32_t, DropFrameThresholdMs, 0);
    TESSEL_VALUE(int32_t, DTSCheckEnabled, 0);  // no effect
    TESSEL_VALUE(int32_t, DroppingRepeatingDataEnabled, 0);
    TESSEL_VALUE(int32_t, DroppingRepeatingDataDTSMaxDiff, 10000);
    TESSEL_VALUE(int32_t, EnableCacheSei, 1);
    TESSEL_VALUE(int32_t, EnableNotifySeiBeforeFirstFrame, 1);
    TESSEL_VALUE(int32_t, EnableReceiveBinarySei, 0);
    TESSEL_VALUE(int32_t, DecodeSEIEnabled, 1);     // counts only when given
    TESSEL_VALUE(int32_t, EnableUpdateAlgoSei, 1);  // no effect
    TESSEL_VALUE(int32_t, CheckSeiSource, 0);
    TESSEL_VALUE(std::vector<std::string>, SeiSource);
    TESSEL_VALUE(int32_t, EnableCheckDropAudio, 0);  // no effect
    TESSEL_VALUE(int32_t, AVNoSyncThreshold, 10000);
    TESSEL_VALUE(int32_t, AlwaysDoAVSync, 0);
    TESSEL_VALUE(int32_t, EnableCheckPacketCorrupt, 0);
    TESSEL_VALUE(int32_t, NetworkBehaviorStallTimeThreshlod, 3000);
    TESSEL_VALUE(int32_t, NetworkBehaviorStallCountThreshlod, 2);  // no effect
    TESSEL_VALUE(int32_t, EnableSkipFlvNullTag, 0);                // no effect
    TESSEL_VALUE(int32_t, NoSyncReportMinDuration, 5000);
    TESSEL_VALUE(int32_t, NoSyncReportReportThres, 200);
    TESSEL_VALUE(int32_t, EnableOptimizeLivePtsRollback, 1);
    TESSEL_VALUE(int32_t, RadioNodeDisableAVSync, 1);

    // Audio processing and loudness
    TESSEL_VALUE(int32_t, AudioTimescaleEnable, -1);  // no effect
    TESSEL_VALUE(int32_t, EnableAudioBalanceBySei, 0);
    TESSEL_VALUE(int32_t, EnableUseMixLoudnessInfo, 0);
    TESSEL_VALUE(float, AudioBalanceTargetLuft, -1.0f);
    TESSEL_VALUE(int32_t, EnableOnlyAudioBalanceBySei, 0);
    TESSEL_VALUE(int32_t, AudioBalanceEffectType, -1);
    TESSEL_VALUE(int32_t, PreprocessAudioEffectType, -1);
    TESSEL_VALUE(int32_t, EnableSkipAudioBalanceInLink, 0);
    TESSEL_VALUE(int32_t, EnableUseNewSeiTypeInLoudness, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableOnlyAudioInAoRes, 0);
    TESSEL_VALUE(int32_t, EnableExternalAETargetLufs, 0);
    TESSEL_VALUE(int32_t, StreamVoiceDBEnable, 0);
    TESSEL_VALUE(int32_t, EnableAudioGraphRefactor, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableAudioDirectBuffer, 0);   // no effect
    TESSEL_VALUE(int32_t, EnableAudioCaliPts, 0);
    TESSEL_VALUE(int32_t, AudioCaliPtsType, 0);
    TESSEL_VALUE(int32_t, AudioRMSMonitorEnable, 1);
    TESSEL_VALUE(int32_t, AudioOutputDeviceTypeReportEnable, 1);
    TESSEL_VALUE(int32_t, ThirdPubAudioBalanceEnable, 0);
    TESSEL_VALUE(int32_t, EnableAudioLoudnessStrategy3, 0);
    TESSEL_VALUE(float, AudioLoudnessStrategy3NoiseGateCompressRatio, 0.67f);   // no effect
    TESSEL_VALUE(float, AudioLoudnessStrategy3DrcCompressorRatio, 2.5f);        // no effect
    TESSEL_VALUE(int32_t, AudioLoudnessStrategy3IsFixedDrcCompressorRatio, 0);  // no effect
    TESSEL_VALUE(float, AudioLoudnessStrategy3GainSmoothingInSeconds, 0.5f);    // no effect
    TESSEL_VALUE(float, AudioLoudnessStrategy3LimiterMakeupGain, 1.0f);         // no effect
    TESSEL_VALUE(float, AudioLoudnessStrategy3MaxGain, 32.0f);                  // no effect
    TESSEL_VALUE(int32_t, EnableTonalkitProcess, 0);
    TESSEL_VALUE(int32_t, EnableRenderCallbackOpt, 0);
    TESSEL_VALUE(int32_t, EnableAudioLiveBalance3Fallback, 0);
    TESSEL_VALUE(int32_t, EnableAudioLiveBalance3FallbackToCompressor, -1);
    TESSEL_VALUE(float, AudioLiveBalance3FallbackSrcLufs, -1.0f);
    TESSEL_VALUE(int32_t, AudioLiveBalance3ConfigEnable, 0);  // no effect
    TESSEL_VALUE(std::string, AudioLiveBalance3Config);
    TESSEL_VALUE(int32_t, PlayIfOldAudioUnavailable, 1);
    TESSEL_VALUE(int32_t, AudioSoftGainEnable, 0);
    TESSEL_VALUE(int32_t, EnableQXAPAudioEffect, 0);
    TESSEL_VALUE(int32_t, AudioWaterMarkEnable, 0);  // no effect
    TESSEL_VALUE(int32_t, CheckSilenceInterval, -1);
    TESSEL_VALUE(int32_t, AudioDecoderMaxCacheSize, -1);
    TESSEL_VALUE(int32_t, ResetAudioGraphCacheSize, -1);
    TESSEL_VALUE(int32_t, EnableAudioDecoderMonitor, -1);   // no effect
    TESSEL_VALUE(int32_t, AudioDecoderQueueThresh, -1);     // no effect
    TESSEL_VALUE(int32_t, AudioDecoderRenderedThresh, -1);  // no effect
    TESSEL_VALUE(int32_t, EnableEarlyVoice, 0);

    // Decoding, rendering and threads
    TESSEL_VALUE(int32_t, EnableAsyncSetSurface, 0);             // no effect
    TESSEL_VALUE(int32_t, WaitSetSurfaceTimeout, 80);            // no effect
    TESSEL_VALUE(int32_t, HDRDisableTextureRender, 1);           // no effect
    TESSEL_VALUE(int32_t, EnableForceDrawWhenSurfaceChange, 0);  // no effect
    TESSEL_VALUE(int32_t, ForbidHandleSurface, 0);               // no effect
    TESSEL_VALUE(int32_t, EnableSetDrawableSize, 0);             // no effect
    TESSEL_VALUE(int32_t, EnableCompareDrawableWithWindow, 0);   // no effect
    TESSEL_VALUE(int32_t, EnableBackupOriginInDecodeError, 0);
    TESSEL_VALUE(int32_t, EnableBackupResOnDecodeError, 0);
    TESSEL_VALUE(int32_t, EnableMediaCodecAsync, 0);
    TESSEL_VALUE(int32_t, FixMcAsyncMemcpyCrash, 0);       // no effect
    TESSEL_VALUE(int32_t, FixMcAsyncMemcpyCrashV2, 0);     // no effect
    TESSEL_VALUE(int32_t, EnableSoftwareDecoderFirst, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableSoftwareDecoderLowLatency, 0);
    TESSEL_VALUE(int32_t, EnableDirectSetDefaultCodecId, 1);
    TESSEL_VALUE(int32_t, EnableMediaCodecLowLatency, 0);      // no effect
    TESSEL_VALUE(int32_t, EnableThreadPool, 0);                // no effect
    TESSEL_VALUE(int32_t, EnableFallbackSwDec, 1);             // no effect
    TESSEL_VALUE(int32_t, EnableCheckMediaCodecStatus, 0);     // no effect
    TESSEL_VALUE(int32_t, MediaCodecCheckInterval, -1);        // no effect
    TESSEL_VALUE(int32_t, MediaCodecDeadTimeThresh, -1);       // no effect
    TESSEL_VALUE(int32_t, EnableSplitStream, 0);               // no effect
    TESSEL_VALUE(int32_t, EnablePixelFormatFullRange, 0);      // no effect
    TESSEL_VALUE(int32_t, CodecFallbackErrorSolverEnable, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableInitZentraAsync, 0);           // no effect
    TESSEL_VALUE(int32_t, EnableSoftSrGetRuntimeConfig, 0);    // no effect
    TESSEL_VALUE(int32_t, EnableYUV420PVideoProcessor, 0);     // no effect
    TESSEL_VALUE(int32_t, EnableCPPVVRIXCodecOpt, 0);          // no effect
    TESSEL_VALUE(int32_t, VVCMaxFps, -1);
    TESSEL_VALUE(int32_t, VVCLowLatency, 0);
    TESSEL_VALUE(int32_t, VVCNalsizeCheck, 0);  // no effect
    TESSEL_VALUE(int32_t, VVCWppMode, 0);
    TESSEL_VALUE(int32_t, VVCThreadNum, 0);
    TESSEL_VALUE(int32_t, VVCParallelFrames, 0);
    TESSEL_VALUE(int32_t, VVCAdvancedSimd, 0);            // no effect
    TESSEL_VALUE(int32_t, EnableTextureRenderUseGL3, 0);  // no effect
    TESSEL_VALUE(int32_t, SetLooperTimeoutMs, 0);
    TESSEL_VALUE(int32_t, FormaterSleepDurationMs, -1);          // no effect
    TESSEL_VALUE(int32_t, FormaterEnableDemuxNonBlockRead, -1);  // no effect
    TESSEL_VALUE(int32_t, FormaterMaxCacheSleepDurationMs, -1);  // no effect
    TESSEL_VALUE(int32_t, EnableMediaCodecFairMutex, -1);        // no effect
    TESSEL_VALUE(int32_t, EnableMediaCodecPipeline, -1);         // no effect
    TESSEL_VALUE(int32_t, FrameNumsInMediaCodec, 7);             // no effect
    TESSEL_VALUE(int32_t, EnableMediaCodecMonitor, -1);          // no effect
    TESSEL_VALUE(int32_t, EnableMediaCodecDeathCheck, -1);       // no effect
    TESSEL_VALUE(int32_t, MediaCodecDeathCheckIntervalMs, -1);   // no effect
    TESSEL_VALUE(int32_t, MediaCodecDeathCheckTimeoutMs, -1);    // no effect
    TESSEL_VALUE(int32_t, EnableCheckFFRetCode, 1);              // no effect
    TESSEL_VALUE(int32_t, ForceDisableTextureRender, 0);         // no effect
    TESSEL_VALUE(int32_t, EnableFrameNotifyOpt, 1);
    TESSEL_VALUE(std::string, drType);
    TESSEL_VALUE(int32_t, RenderType, 4);
    TESSEL_VALUE(int32_t, EnableOpenOtherCodec, 1);  // no effect
    TESSEL_VALUE(int32_t, EnableVRR, 0);
    TESSEL_VALUE(int32_t, EnableSoftwareDecode, 0);
    TESSEL_VALUE(int32_t, EnableFixIsStreamReceivedOnTextureRender, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableRenderDeviceChangeCallback, 0);          // no effect
    TESSEL_VALUE(int32_t, EnableThreadPriority, 0);
    TESSEL_VALUE(int32_t, ThreadPriorityValue, -1);
    TESSEL_VALUE(int32_t, EnableRestoreEffectWhenResumeDraw, 0);  // no effect
    TESSEL_VALUE(int32_t, RestoreEffectMaxRenderErrorCount, 3);   // no effect
    TESSEL_VALUE(int32_t, OpenVideoFrameCallback, 1);             // no effect
    TESSEL_VALUE(bool, EnableVQScore, false);                     // no effect
    TESSEL_VALUE(int32_t, EnableCorrectFpsInVideoProcessing, 0);  // no effect
    TESSEL_VALUE(int32_t, ForceDecodeSwitch, 0);                  // no effect
    TESSEL_VALUE(int32_t, ForceDecodeMsGaps, 0);                  // no effect
    TESSEL_VALUE(int32_t, ForceRenderMsGaps, 0);                  // no effect
    TESSEL_VALUE(int32_t, EnableHevrixCppCodecOpt, 0);            // no effect
    TESSEL_VALUE(int32_t, AllowUnlockedIsVideoEffectUsed, 1);     // no effect

    // Reporting, logging and other switches
    TESSEL_VALUE(int32_t, EnableAsync, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableStrategySDKEnable, 1);
    TESSEL_VALUE(int32_t, EnableReportPullRestartEvent, 1);
    TESSEL_VALUE(int32_t, EnableLogPrintOpt, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableNoReachCrash, 0);
    TESSEL_VALUE(std::string, NoReachCrashStr);
    TESSEL_VALUE(int32_t, PlayingIntervalMs, 20000);
    TESSEL_VALUE(int32_t, EnableFerrioMetrics, 0);
    TESSEL_VALUE(int32_t, UseNewArgs, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableReportSessionStopToStop, 0);
    TESSEL_VALUE(int32_t, MaxSessionStopCount, 10);  // no effect
    TESSEL_VALUE(int32_t, IsVIP, 0);
    TESSEL_VALUE(int32_t, ReduceSampleLevel, 0);
    TESSEL_VALUE(int64_t, PlayStatisticsHandlingInterval, 0);          // no effect
    TESSEL_VALUE(int32_t, ShouldReportKelvoStatisticsInfo, 0);         // no effect
    TESSEL_VALUE(int32_t, ShouldReportABRStatisticsInfo, 0);           // no effect
    TESSEL_VALUE(int32_t, ShouldReportSmoothSwitchStatisticsInfo, 0);  // no effect
    TESSEL_VALUE(int32_t, EnableReportErrorInfo, 1);                   // no effect
    TESSEL_VALUE(int32_t, EnableReportFerrioP2PInfo, 0);
    TESSEL_VALUE(int32_t, EnableReportAllEventOnTallyx, 0);
    TESSEL_VALUE(int32_t, mEnableReduceReport, 0);
    TESSEL_VALUE(int32_t, EnableReduceReportTallyx, 0);
    TESSEL_VALUE(int32_t, EnableMergeStopEvent, 0);
    TESSEL_VALUE(int32_t, ReportingPriority, 0);             // no effect
    TESSEL_VALUE(int32_t, EnableMuteStateReport, 0);         // no effect
    TESSEL_VALUE(int32_t, EnableCalculateDeltaPlaySize, 1);  // no effect
    TESSEL_VALUE(int32_t, EnableReportDataByNorvex, 0);      // no effect
    TESSEL_VALUE(std::string, DirectlyKeyList);
    TESSEL_VALUE(int32_t, AllowAllCallbackInDestructor, 1);  // no effect

    // Objects that their readers walk themselves. The first holds engine options by "key" and "value".
    base::TesselJSONClass directlyKeyJson{this, "DirectlyKeyJson"};
    base::TesselJSONClass lineSwitch{this, "lineSwitch"};
    base::TesselJSONClass lineSwitchInStall{this, "lineSwitchInStall"};

    TesselVantelConfig vantelConfig{this, "VantelConfig"};

    // Checks and synchronisation
    // No effect.
    struct TransInfoCheck : TesselJSONRecord<TransInfoCheck> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
    };
    TransInfoCheck transInfoCheck{this, "TransInfoCheck"};

    struct SEICheck : TesselJSONRecord<SEICheck> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(bool, Enabled, false);
    };
    SEICheck seiCheck{this, "SEICheck"};

    struct AVSyncCheck : TesselJSONRecord<AVSyncCheck> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(bool, Enabled, false);
        TESSEL_VALUE(int32_t, Threshold, 200);
    };
    AVSyncCheck avSyncCheck{this, "AVSyncCheck"};

    struct AVSyncConfig : TesselJSONRecord<AVSyncConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, DropFrameCount, 0);
        TESSEL_VALUE(int32_t, FramesDropChangeDiffTime, 0);
    };
    AVSyncConfig avSyncConfig{this, "AVSyncConfig"};

    struct ABRSeriesInfo : TesselJSONRecord<ABRSeriesInfo> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, MaxRecordCount, -1);
    };
    ABRSeriesInfo abrSeriesInfo{this, "ABRSeriesInfo"};

    // Lines, nodes and time-outs
    struct MainBackupSwitch : TesselJSONRecord<MainBackupSwitch> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
    };
    MainBackupSwitch mainBackupSwitch{this, "MainBackupSwitch"};

    // No effect.
    struct AvLines : TesselJSONRecord<AvLines> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, IsEnable, 0);
        TESSEL_VALUE(std::string, VideoOnly);
        TESSEL_VALUE(std::string, AudioOnly);
    };
    AvLines avLines{this, "AvLines"};

    // No effect.
    struct IpSwitchConfig : TesselJSONRecord<IpSwitchConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, EnableV6BackupV4, 0);
        TESSEL_VALUE(int32_t, BackupLocalDNSRetryCount, 3);
    };
    IpSwitchConfig ipSwitchConfig{this, "IpSwitchConfig"};

    struct NetTypeStrategy : TesselJSONRecord<NetTypeStrategy> {
        struct TimeOutParams : TesselJSONRecord<TimeOutParams> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, Enable, 0);
            TESSEL_VALUE(std::vector<int32_t>, ExcludeNetTypes);       // no effect
            TESSEL_VALUE(int32_t, OnlyFerrioAdjustNetworkTimeout, 0);  // no effect
            TESSEL_VALUE(int32_t, NetworkTimeout, 10000);              // no effect
            TESSEL_VALUE(int32_t, ClosePlayerInternalRetryOpen, 0);    // no effect
            TESSEL_VALUE(int32_t, BufferingTimeout, 10000);
            TESSEL_VALUE(int32_t, FerrioRWTimeout, 10000);  // no effect
        };

        using TesselJSONRecord::TesselJSONRecord;
        // By the network status that the host reports.
        TimeOutParams status0{this, "0"};
        TimeOutParams status1{this, "1"};
    };
    NetTypeStrategy netTypeStrategy{this, "NetTypeStrategy"};

    // The addresses to use for a host instead of resolving it.
    struct DesignatedNodeInfo : TesselJSONRecord<DesignatedNodeInfo> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, ip);
        TESSEL_VALUE(std::vector<std::string>, ips);
    };
    struct DesignatedNodeInfoMap : TesselJSONRecord<DesignatedNodeInfoMap> {
        using TesselJSONRecord::TesselJSONRecord;
        int64_t fromJSON(const base::TesselJSONObject& object) override;  // adds to the hosts that are there
        void clear() override;
        std::unordered_map<std::string, DesignatedNodeInfo> hosts;
    };
    DesignatedNodeInfoMap designatedNodeInfoMap{this, "DesignatedNodeInfoMap"};

    // Audio
    struct TonalkitProcessConfig : TesselJSONRecord<TonalkitProcessConfig> {
        struct TonalkitAlgoPosition : TesselJSONRecord<TonalkitAlgoPosition> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(bool, enable, false);
        };
        struct Ans : TesselJSONRecord<Ans> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(bool, sw, false);
        };

        using TesselJSONRecord::TesselJSONRecord;
        TonalkitAlgoPosition tonalkitAlgoPosition1{this, "tonalkit_algo_position_1"};
        TonalkitAlgoPosition tonalkitAlgoPosition2{this, "tonalkit_algo_position_2"};
        TonalkitAlgoPosition tonalkitAlgoPosition3{this, "tonalkit_algo_position_3"};
        TonalkitAlgoPosition tonalkitAlgoPosition4{this, "tonalkit_algo_position_4"};
        Ans ans{this, "ans"};
    };
    TonalkitProcessConfig tonalkitProcessConfig{this, "tonalkit_player_process_config"};

    struct AudioEffectCompressor : TesselJSONRecord<AudioEffectCompressor> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, Type, -1);
        TESSEL_VALUE(float, Predelay, -1.0f);  // no effect
        TESSEL_VALUE(float, Pregain, -1.0f);   // no effect
        TESSEL_VALUE(int32_t, Ratio, -1);      // no effect
        TESSEL_VALUE(int32_t, Threshold, -1);  // no effect
    };
    AudioEffectCompressor audioEffectCompressor{this, "AudioEffectCompressor"};

    struct LumetCoreAudioEffect : TesselJSONRecord<LumetCoreAudioEffect> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(std::string, ModelName);
        TESSEL_VALUE(int32_t, EnableGetResInStop, 0);
        TESSEL_VALUE(int32_t, Interval, 60000);
        TESSEL_VALUE(int32_t, DelayTime, 10000);
        TESSEL_VALUE(int32_t, UsePoolHandle, 0);  // no effect
        TESSEL_VALUE(int32_t, EnableDetectBeforeAE, 0);
        TESSEL_VALUE(int32_t, EnableDetectAfterAE, 0);
        TESSEL_VALUE(int32_t, DetectBufferTime, 0);  // no effect
    };
    LumetCoreAudioEffect lumetLiveBalanceConfig{this, "LumetLiveBalanceConfig"};
    LumetCoreAudioEffect audioMetric{this, "AudioMetric"};  // Interval and DelayTime in milliseconds

    struct LogSilentVoice : TesselJSONRecord<LogSilentVoice> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, CheckInterval, -1);
        TESSEL_VALUE(int32_t, SilenceVoiceThreshold, 0);
    };
    LogSilentVoice logSilentVoice{this, "LogSilentVoice"};

    struct TolerantAudioDecodeError : TesselJSONRecord<TolerantAudioDecodeError> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, Count, 3);
        TESSEL_VALUE(int32_t, Time, 1000);
    };
    TolerantAudioDecodeError tolerantAudioDecodeError{this, "TolerantAudioDecodeError"};

    // Playback
    struct NetworkAdapt : TesselJSONRecord<NetworkAdapt> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
        TESSEL_VALUE(int32_t, HurryType, -1);
        TESSEL_VALUE(int32_t, HurryTime, 0);
        TESSEL_VALUE(int32_t, HurryMillisecond, 0);
        TESSEL_VALUE(int32_t, HurryInterval, 1000);
        TESSEL_VALUE(int32_t, HurryOnceMax, 5000);
        TESSEL_VALUE(int32_t, HurryCacheType, 0);  // no effect
        TESSEL_VALUE(int32_t, HurryLogEnable, 0);
        TESSEL_VALUE(int32_t, HurryStartMs, -1);
        TESSEL_VALUE(int32_t, EnableHurryStartMs, 1);
        TESSEL_VALUE(float, HurrySpeed, -1.0f);
        TESSEL_VALUE(int32_t, SlowTime, -1);
        TESSEL_VALUE(int32_t, SlowMillisecond, -1);
        TESSEL_VALUE(float, SlowSpeed, -1.0f);
        TESSEL_VALUE(int32_t, HurryStopType, 0);  // no effect
        TESSEL_VALUE(int32_t, MinBufferStopDrop, 0);
        TESSEL_VALUE(int32_t, MaxDropFrameCost, 0);
        TESSEL_VALUE(int32_t, EnableFixPtsShift, 0);       // no effect
        TESSEL_VALUE(int32_t, HurryDelayIncThreshold, 0);  // no effect
        TESSEL_VALUE(int32_t, EnableSkipOnBufferingEnd, 0);
        TESSEL_VALUE(int32_t, EnableCheckDropTimeCost, 0);  // no effect
        TESSEL_VALUE(int32_t, BufferingStartIDLTime, 0);
    };
    NetworkAdapt networkAdapt{this, "NetworkAdapt"};

    struct ResolutionDegrade : TesselJSONRecord<ResolutionDegrade> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
        TESSEL_VALUE(int32_t, StartUpResolutionDegradeTimeThresh, -1);
        TESSEL_VALUE(int32_t, StartUpResolutionDegradeShortEdge, -1);
    };
    ResolutionDegrade resolutionDegrade{this, "ResolutionDegrade"};

    struct DropFrameConfig : TesselJSONRecord<DropFrameConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);                            // no effect
        TESSEL_VALUE(int32_t, EnableDropFrameRetry, 0);              // no effect
        TESSEL_VALUE(float, DropFrameRateLimit, -1.0f);              // no effect
        TESSEL_VALUE(int32_t, MinDurationToRetry, -1);               // no effect
        TESSEL_VALUE(int32_t, EnableDynamicFrameDropping, 0);        // no effect
        TESSEL_VALUE(int32_t, DynamicFrameDroppingMultiple, -1);     // no effect
        TESSEL_VALUE(int32_t, DynamicFrameDroppingCheckPeriod, -1);  // no effect
        TESSEL_VALUE(int32_t, DynamicDroppingCheckCount, -1);        // no effect
    };
    DropFrameConfig dropFrameConfig{this, "DropFrameConfig"};

    struct FLVTagBaseSpeed : TesselJSONRecord<FLVTagBaseSpeed> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, EnableAudioTag, 0);   // no effect
        TESSEL_VALUE(int32_t, UpdateInterval, -1);  // no effect
        TESSEL_VALUE(int32_t, UpperBound, -1);
        TESSEL_VALUE(int32_t, LowerBound, -1);
        TESSEL_VALUE(int32_t, WindowLength, -1);
    };
    FLVTagBaseSpeed flvTagBaseSpeed{this, "FLVTagBaseSpeed"};

    struct StallMetrics : TesselJSONRecord<StallMetrics> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, EnableSessionGapTime, 0);
        TESSEL_VALUE(int32_t, EnableDownloadStall, 0);
        TESSEL_VALUE(int32_t, DownloadStallThreshold, 200);
        TESSEL_VALUE(int32_t, EnableDemuxStall, 0);
        TESSEL_VALUE(int32_t, VideoDemuxThreshold, 200);
        TESSEL_VALUE(int32_t, AudioDemuxThreshold, 200);
        TESSEL_VALUE(int32_t, EnableDecodeStall, 0);
        TESSEL_VALUE(int32_t, VideoDecodeThreshold, 200);
        TESSEL_VALUE(int32_t, AudioDecodeThreshold, 200);
        TESSEL_VALUE(int32_t, EnableBufferControlStall, 0);
        TESSEL_VALUE(int32_t, VideoBufferControlThreshold, 200);
        TESSEL_VALUE(int32_t, AudioBufferControlThreshold, 200);
        TESSEL_VALUE(int32_t, EnableSyncStall, 0);
        TESSEL_VALUE(int32_t, VideoSyncStallThreshold, 200);
        TESSEL_VALUE(int32_t, EnableEffectProcessStall, 0);
        TESSEL_VALUE(int32_t, VideoEffectProcessStallThreshold, 200);  // no effect
        TESSEL_VALUE(int32_t, AudioEffectProcessStallThreshold, 200);
        TESSEL_VALUE(int32_t, EnableRenderStall, 0);
        TESSEL_VALUE(int32_t, VideoRenderStallThreshold, 200);
        TESSEL_VALUE(int32_t, AudioRenderStallThreshold, 80);
    };
    StallMetrics stallMetrics{this, "StallMetrics"};

    struct StallDelayRecovery : TesselJSONRecord<StallDelayRecovery> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, TotalStallDelayMs, 5000);
        TESSEL_VALUE(int32_t, RetryIntervalMs, 1000);
    };
    StallDelayRecovery stallDelayRecovery{this, "StallDelayRecovery"};

    // No effect.
    struct LivePreloadConfig : TesselJSONRecord<LivePreloadConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, SkipPreloadIfCacheMiss, 0);
        TESSEL_VALUE(int32_t, FastOpenDuration, -1);
        TESSEL_VALUE(int32_t, UsePreloadResolution, 0);
        TESSEL_VALUE(int32_t, EnableLiveFormat, 0);
    };
    LivePreloadConfig livePreloadConfig{this, "LivePreloadConfig"};

    struct Auto : TesselJSONRecord<Auto> {
        struct Demotion : TesselJSONRecord<Demotion> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, StallCount, 4);
        };

        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        Demotion demotion{this, "Demotion"};
    };
    Auto auto_{this, "Auto"};

    struct StrategyInKelvo : TesselJSONRecord<StrategyInKelvo> {
        struct StrategyList : TesselJSONRecord<StrategyList> {
            struct LiveStreamStrategyStartupBitratePredict
                : TesselJSONRecord<LiveStreamStrategyStartupBitratePredict> {
                using TesselJSONRecord::TesselJSONRecord;
                TESSEL_VALUE(int32_t, Enable, 0);
                TESSEL_VALUE(std::string, Name, "live_stream_strategy_startup_bitrate_predict");
            };

            struct LiveStreamStrategySmoothSwitchProbeBitrate
                : TesselJSONRecord<LiveStreamStrategySmoothSwitchProbeBitrate> {
                using TesselJSONRecord::TesselJSONRecord;
                TESSEL_VALUE(int32_t, Enable, 0);
                TESSEL_VALUE(std::string, Name, "live_stream_strategy_smooth_switch_probe_bitrate");
            };

            struct LiveStreamStrategyAbrPredictBitrate
                : TesselJSONRecord<LiveStreamStrategyAbrPredictBitrate> {
                using TesselJSONRecord::TesselJSONRecord;
                TESSEL_VALUE(int32_t, Type, 3);
                TESSEL_VALUE(int32_t, Enable, 0);
                TESSEL_VALUE(int32_t, Time, -1);
                TESSEL_VALUE(int32_t, Repeat, 0);
                TESSEL_VALUE(std::string, TriggerEventTypes);
                TESSEL_VALUE(std::string, SyncTriggerEventTypes);
                TESSEL_VALUE(std::string, Name, "live_stream_strategy_abr_predict_bitrate");
            };

            struct LiveStreamStrategyPerformance : TesselJSONRecord<LiveStreamStrategyPerformance> {
                using TesselJSONRecord::TesselJSONRecord;
                TESSEL_VALUE(int32_t, Enable, 0);
                TESSEL_VALUE(std::string, TriggerEventTypes);
                TESSEL_VALUE(int32_t, ForceTextureRenderDegrade, 0);
                TESSEL_VALUE(int32_t, Time, -1);
                TESSEL_VALUE(std::string, Name, "live_stream_strategy_performance");
            };

            using TesselJSONRecord::TesselJSONRecord;
            LiveStreamStrategyStartupBitratePredict startupBitratePredict{
                this, "live_stream_strategy_startup_bitrate_predict"};
            LiveStreamStrategySmoothSwitchProbeBitrate smoothSwitchProbeBitrate{
                this, "live_stream_strategy_smooth_switch_probe_bitrate"};
            LiveStreamStrategyAbrPredictBitrate abrPredictBitrate{this,
                                                                  "live_stream_strategy_abr_predict_bitrate"};
            LiveStreamStrategyPerformance performance{this, "live_stream_strategy_performance"};
        };

        using TesselJSONRecord::TesselJSONRecord;
        StrategyList strategyList{this, "StrategyList"};
    };
    StrategyInKelvo strategyInKelvo{this, "StrategyInKelvo"};

    struct Log : TesselJSONRecord<Log> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, ConsoleLevel, 2);
        TESSEL_VALUE(int32_t, LogLength, 0);
        TESSEL_VALUE(int32_t, RivlogEnable, 1);
        TESSEL_VALUE(int32_t, RivlogAsync, 0);
        TESSEL_VALUE(int32_t, RivlogLevel, 2);
    };
    Log log{this, "Log"};

    // Transport
    struct FerrioConfig : TesselJSONRecord<FerrioConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, EnableFerrio, 0);
        TESSEL_VALUE(int32_t, EnableP2P, 0);
        TESSEL_VALUE(int32_t, EnableP2PQuic, 0);  // no effect
        TESSEL_VALUE(int32_t, EnableLiveDemuxer, 0);
        TESSEL_VALUE(int32_t, EnableTavroOllen, 0);
        TESSEL_VALUE(int32_t, EnableHttpPrepare, 0);
        TESSEL_VALUE(int32_t, EnableHttpReadBlock, 0);          // no effect
        TESSEL_VALUE(int32_t, EnableHttpKeepOriginAgent, 0);    // no effect
        TESSEL_VALUE(int32_t, EnableHttpIOBwe, 0);              // no effect
        TESSEL_VALUE(int32_t, HttpIOMaxBweKbps, 21000);         // no effect
        TESSEL_VALUE(int32_t, HttpIOMinBweKbps, 500);           // no effect
        TESSEL_VALUE(int32_t, EnableHttpKeepRedirectIP, 0);     // no effect
        TESSEL_VALUE(int32_t, EnableFerrioTimeoutInternal, 0);  // no effect
        TESSEL_VALUE(int32_t, HttpReadBlockDelay, -1);          // no effect
        TESSEL_VALUE(int32_t, FerrioReadBuffer, 1048576);       // no effect
        TESSEL_VALUE(int32_t, EnableFerrioRace, 0);             // no effect
        TESSEL_VALUE(int32_t, EnableFerrioRaceIPV6First, 0);    // no effect
        TESSEL_VALUE(int32_t, RaceMaxNodeSize, 4);              // no effect
        TESSEL_VALUE(int32_t, Ipv6DegradeDelay, 1000);          // no effect
        TESSEL_VALUE(int32_t, EnableP2pUp, 0);
        TESSEL_VALUE(int32_t, EnableFerrioCheckNodeOptimizer, 0);
        TESSEL_VALUE(int32_t, EnableStopPlayerBeforeSwitchUrl, 0);  // no effect
        TESSEL_VALUE(int32_t, FerrioABGroupID, 0);
        TESSEL_VALUE(int32_t, PcdnIOType, 0);
        TESSEL_VALUE(int32_t, EnableTLS, 0);
        TESSEL_VALUE(int32_t, EnableQuic, 0);
        TESSEL_VALUE(std::string, EnableQuicMinVersion, "1.0.105.5");  // no effect
        TESSEL_VALUE(int32_t, EnablePcdnRts, 0);
        TESSEL_VALUE(int32_t, EnableABR, 0);
        TESSEL_VALUE(int32_t, EnablePcdnSchedule, 0);
        TESSEL_VALUE(std::string, FerrioExperimentParam);           // no effect
        TESSEL_VALUE(int32_t, EnableSetPlayCacheToHttpIO, 0);       // no effect
        TESSEL_VALUE(int32_t, EnableNotifyFerrioSwitchNetwork, 0);  // no effect
        TESSEL_VALUE(int32_t, EnableTavroP2pParamOptimize, 0);      // no effect
        TESSEL_VALUE(std::string, FerrioNetLevelFilter);
        TESSEL_VALUE(int32_t, Ipv6Expversion, -1);                  // no effect
        TESSEL_VALUE(int32_t, KeepOriginHostOnlyInFreeFlow, 0);     // no effect
        TESSEL_VALUE(int32_t, EnableHttpKeepOriginHost, 0);         // no effect
        TESSEL_VALUE(int32_t, EnableNotifyFerrioFinishInAsync, 0);  // no effect
        TESSEL_VALUE(int32_t, EnablePcdnGroupIdReport, 0);          // no effect
        TESSEL_VALUE(int32_t, EnableDtlsInTavroP2p, 0);
        TESSEL_VALUE(int32_t, EnableTavroP2pInNewOrvane, 1);
    };
    FerrioConfig ferrioConfig{this, "FerrioConfig"};

    struct GlobalJbParams : TesselJSONRecord<GlobalJbParams> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, jitterbuffer_mode_switching_policy);
        TESSEL_VALUE(std::string, jitterbuffer_mode);
        TESSEL_VALUE(std::string, target_delay_ms_min);
        TESSEL_VALUE(std::string, target_delay_ms_max);
    };
    struct GlobalAVJbParams : TesselJSONRecord<GlobalAVJbParams> {
        using TesselJSONRecord::TesselJSONRecord;
        GlobalJbParams audio{this, "audio"};
        GlobalJbParams video{this, "video"};
    };
    struct GlobalTavroJbParams : TesselJSONRecord<GlobalTavroJbParams> {
        using TesselJSONRecord::TesselJSONRecord;
        GlobalAVJbParams publicParams{this, "public_params"};
    };
    struct GlobalTavroProfileParameter : TesselJSONRecord<GlobalTavroProfileParameter> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(std::string, udp_start_timeout);
        TESSEL_VALUE(std::string, firstframe_timeout);
        TESSEL_VALUE(std::string, tavro_switch);
        TESSEL_VALUE(int32_t, GlobalAudioDelayMax, -1);
        TESSEL_VALUE(std::string, GlobalTavroForbidCodecs);
        TESSEL_VALUE(std::string, GlobalTavroErrorRetry);
        TESSEL_VALUE(int32_t, enable_net_connection_type_check, 0);
        TESSEL_VALUE(std::string, net_effective_connection_type_filter);
        TESSEL_VALUE(int32_t, GlobalTavroEnableIPv6, -1);  // no effect
        GlobalTavroJbParams jitterBuffer{this, "jitter_buffer"};

        // How often to retry after the error, by its magnitude: "499795:2,499796:1" in GlobalTavroErrorRetry.
        int32_t getRetryCount(int32_t errorCode, int32_t defaultCount) const;
    };
    GlobalTavroProfileParameter globalTavroConfig{this, "GlobalTavroConfig"};

    // Picture
    // No effect.
    struct NNSR : TesselJSONRecord<NNSR> {
        struct StrategyConfig : TesselJSONRecord<StrategyConfig> {
            using TesselJSONRecord::TesselJSONRecord;
            TESSEL_VALUE(int32_t, SharpLevel, -1);
            TESSEL_VALUE(std::string, FpsLimit);
            TESSEL_VALUE(std::string, ResolutionLimit);
        };

        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
        TESSEL_VALUE(int32_t, EnableUseZentraConfig, 0);
        TESSEL_VALUE(int32_t, PanoEnabled, 0);
        TESSEL_VALUE(int32_t, EnableIndividualCmdBuf, 0);
        TESSEL_VALUE(int32_t, DirectDraw, 0);
        TESSEL_VALUE(int32_t, EnableAPIConfig, 0);
        TESSEL_VALUE(int32_t, OnlyPreviewSupportSR, 0);
        TESSEL_VALUE(int32_t, FrameRateUpperBound, -1);
        TESSEL_VALUE(int32_t, LongerSideUpperBound, -1);
        TESSEL_VALUE(int32_t, ShorterSideUpperBound, -1);
        TESSEL_VALUE(int32_t, PanoLongerSideUpperBound, 0);
        TESSEL_VALUE(int32_t, PanoShorterSideUpperBound, 0);
        TESSEL_VALUE(float, OverShootThreshold, -1.0f);
        TESSEL_VALUE(float, OverShootWeight, -1.0f);

        int64_t fromJSON(const base::TesselJSONObject& object) override;  // replaces all strategies
        base::TesselJSONObject& toJSON(bool onlyAssigned) override;
        void clear() override;
        std::unordered_map<std::string, StrategyConfig> strategies;  // under "StrategyConfig"
    };
    NNSR nnsr{this, "NNSR"};

    // No effect.
    struct SDR2HDR : TesselJSONRecord<SDR2HDR> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, LongerSideUpperBound, -1);
        TESSEL_VALUE(int32_t, ShorterSideUpperBound, -1);
        TESSEL_VALUE(int32_t, LongerSideLowerBound, -1);
        TESSEL_VALUE(int32_t, ShorterSideLowerBound, -1);
        TESSEL_VALUE(int32_t, FrameRateUpperBound, -1);
        TESSEL_VALUE(int32_t, FrameRateLowerBound, -1);
        TESSEL_VALUE(double, Saturability, 0.0);
        TESSEL_VALUE(double, GradientStep, 0.05);
        TESSEL_VALUE(std::string, AlgorithmName, "hlg33sdr2hdr750");
        TESSEL_VALUE(std::string, AlgorithmName601, "601hlg33sdr2hdr750");
        TESSEL_VALUE(std::string, DownloadHost, "https://effect-models.orvane.example");
        TESSEL_VALUE(std::string, ModelVersion, "1.0.0");
        TESSEL_VALUE(std::string, Status, "1");
        TESSEL_VALUE(std::vector<double>, HDRStrengths);
        TESSEL_VALUE(std::vector<double>, LightSteps);
        TESSEL_VALUE(std::string, AccessKey);

        int64_t fromJSON(const base::TesselJSONObject& object) override;  // replaces all groups
        base::TesselJSONObject& toJSON(bool onlyAssigned) override;
        void clear() override;
        std::map<std::string, std::string> algorithmGroups;  // under "AlgorithmGroups"
    };
    SDR2HDR sdr2hdr{this, "SDR2HDR"};

    // No effect.
    struct ZentraASF : TesselJSONRecord<ZentraASF> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enabled, 0);
        TESSEL_VALUE(int32_t, EnableZentraAdaptive, 0);
        TESSEL_VALUE(int32_t, DirectDraw, 0);
        TESSEL_VALUE(int32_t, EnableAPIConfig, 0);
        TESSEL_VALUE(int32_t, LongerSideLowerBound, 0);
        TESSEL_VALUE(int32_t, LongerSideUpperBound, 0);
        TESSEL_VALUE(int32_t, ShorterSideLowerBound, 0);
        TESSEL_VALUE(int32_t, ShorterSideUpperBound, 0);
        TESSEL_VALUE(int32_t, FrameRateLowerBound, -1);
        TESSEL_VALUE(int32_t, FrameRateUpperBound, -1);
        TESSEL_VALUE(int32_t, PanoLongerSideUpperBound, 0);
        TESSEL_VALUE(int32_t, PanoShorterSideUpperBound, 0);
        TESSEL_VALUE(int32_t, ZentraPoolSize, 2);
        TESSEL_VALUE(int32_t, SupportSharpenScene, -1);
        TESSEL_VALUE(float, ZentraGlobalThres, 0.0f);
        TESSEL_VALUE(float, ZentraInitialWeight, 0.0f);
        TESSEL_VALUE(float, ZentraOverflowRatio, 0.0f);
        TESSEL_VALUE(float, ZentraWeightThres, 0.0f);
        TESSEL_VALUE(float, LowWeightThres, 0.0f);
    };
    ZentraASF zentraASF{this, "ZentraASF"};

    // No effect.
    struct ZentraAesBoost : TesselJSONRecord<ZentraAesBoost> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, EnableZentra, 1);
        TESSEL_VALUE(int32_t, EnableAPIConfig, 1);
        TESSEL_VALUE(int32_t, AlgorithmType, 0);
        TESSEL_VALUE(int32_t, DownSampleScale, 2);
        TESSEL_VALUE(int32_t, FrameRateUpperBound, 60);
        TESSEL_VALUE(int32_t, LongerSideUpperBound, 1920);
        TESSEL_VALUE(int32_t, ShorterSideUpperBound, 1080);
        TESSEL_VALUE(int32_t, Interval, -1);
        TESSEL_VALUE(int32_t, ProcessGroupId, -1);
        TESSEL_VALUE(int32_t, Mode, -1);
        TESSEL_VALUE(float, BrightnessLimit, -1.0f);
        TESSEL_VALUE(float, EnhanceLimit, -1.0f);
        TESSEL_VALUE(float, EnhancePow, -1.0f);
        TESSEL_VALUE(float, ThreshRange, -1.0f);
        TESSEL_VALUE(std::string, Host);
        TESSEL_VALUE(std::string, AccessKey);
        TESSEL_VALUE(std::string, ModelName);
        TESSEL_VALUE(std::vector<int32_t>, InitGroupIds);
        TESSEL_VALUE(int32_t, IdentityNormalize, -1);
        TESSEL_VALUE(int32_t, SrgbToLinear, -1);
        TESSEL_VALUE(float, ContrastCT, FLT_MIN);
        TESSEL_VALUE(float, ContrastM, FLT_MIN);
        TESSEL_VALUE(float, ContrastB, FLT_MIN);
        TESSEL_VALUE(float, ShadowStrength, FLT_MIN);
        TESSEL_VALUE(float, ShadowThresh, FLT_MIN);
        TESSEL_VALUE(float, HighlightStrength, FLT_MIN);
        TESSEL_VALUE(float, HighlightThresh, FLT_MIN);
        TESSEL_VALUE(float, Gamma, FLT_MIN);
        TESSEL_VALUE(float, Hue, FLT_MIN);
        TESSEL_VALUE(float, Saturation, FLT_MIN);
    };
    ZentraAesBoost zentraAesBoost{this, "ZentraAesBoost"};

    struct VR : TesselJSONRecord<VR> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, EnablePano, 0);
        TESSEL_VALUE(int32_t, ScopicType, 0);
        TESSEL_VALUE(int32_t, ContentType, 0);
        TESSEL_VALUE(int32_t, FOV, 1);
        TESSEL_VALUE(float, CMPFaceInnerPadding, 0.015625f);
        TESSEL_VALUE(float, ExpandCoef, 1.006289f);  // no effect
        TESSEL_VALUE(int32_t, BackgroundStickerEnable, 0);
        TESSEL_VALUE(int32_t, DesireFov, -1);
        TESSEL_VALUE(int32_t, BackgroundTexSize, 0);
        TESSEL_VALUE(int32_t, DOF, 0);
        TESSEL_VALUE(int32_t, EnableTile, 0);
        TESSEL_VALUE(int32_t, ProjectionModel, 0);
        TESSEL_VALUE(int32_t, SensorEnableSmoother, 1);
        TESSEL_VALUE(float, SensorSmoothFactor, 1.0f);
        TESSEL_VALUE(float, PanoOutTextureScale, 1.1f);
        TESSEL_VALUE(float, VsyncFps, -1.0f);
        TESSEL_VALUE(float, PerspecView, 100.0f);
        TESSEL_VALUE(float, ViewPortRatio, 0.7f);
    };
    VR vr{this, "VR"};

    // No effect.
    struct VQScoreConfig : TesselJSONRecord<VQScoreConfig> {
        using TesselJSONRecord::TesselJSONRecord;
        TESSEL_VALUE(int32_t, Enable, 0);
        TESSEL_VALUE(int32_t, EnableVideoEffectScore, 0);
        TESSEL_VALUE(int32_t, EnableRepeat, 0);
        TESSEL_VALUE(int32_t, DisableOriginVQScore, 0);
        TESSEL_VALUE(std::string, Host);
        TESSEL_VALUE(std::vector<int32_t>, Interval);
        TESSEL_VALUE(std::string, AlgorithmName);
    };
    VQScoreConfig vqScoreConfig{this, "VQScoreConfig"};
};

}  // namespace tesselplayer::module
