// What the parts of a player leave for its reports. A member is called like the key that reports it; the
// tables in report/events have the exceptions.
//
// An unknown text is "none" and an unknown number -1. Times are wall-clock milliseconds, 0 until they have
// come; durations are milliseconds and sizes bytes. What is marked "steers the play" is read back by the
// player.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/json/TesselJSON.h"
#include "module/quality/TesselSeries.h"
#include "module/quality/TesselStallMetrics.h"
#include "module/stream/TesselStreamChoice.h"

namespace tesselplayer::module {

class StreamCommon;
class StreamDataResolutionLevelSDKParam;
class TesselCorvelConfig;
class TesselStrategySDKConfig;

inline constexpr const char* kNoText = "none";

struct TesselStalls {
    int64_t count = 0;
    int64_t time = 0;

    void add(int64_t durationMs) {
        ++count;
        time += durationMs;
    }
};

// The stalls that the viewer waits through (buffering), and those of each stage.
struct TesselStallTotals {
    struct Stage {
        TesselStalls audio;
        TesselStalls video;

        TesselStalls& of(bool isVideo) { return isVideo ? video : audio; }
    };

    TesselStalls buffering;
    Stage demux;
    Stage decode;
    Stage render;
};

struct TesselTimeSpan {
    int64_t start = 0;
    int64_t end = 0;
};

// What was played and downloaded between two updates of the flow information.
struct TesselFlowRecord {
    int64_t index = 0;
    int64_t interval = 0;
    int64_t playSizeDelta = 0;
    int64_t downloadSizeDelta = 0;
    int32_t svcPlay = 0;
    std::string resolution;
    std::string codecType;
    std::string format;
    std::string flowInfo;  // JSON
};

// The members are grouped by how long they live. The logger owns the bundle and hands it out locked:
//   logger.getPropertyBundle()->play.address.cdnIp = ip;
struct TesselLoggerPropertyBundle {
    // What the host set and what the player's start-up found; never reset.
    struct Player {
        int32_t orvaneHashCode = 0;  // the player's id
        std::string playerSdkVersion = kNoText;
        int32_t threadPoolSize = 0;
        int32_t isReuseThread = -1;

        std::string projectKey = kNoText;
        std::string commonTag = kNoText;
        std::string enterMethod = kNoText;
        std::string enterAction = kNoText;
        std::string enterMethodSubtag = kNoText;
        std::string streamData = kNoText;    // without its secrets
        std::string settingsInfo = kNoText;  // the remote settings that differ from their defaults
        base::TesselJSONObject metricsFromBrix;
        std::string vvSessionId = kNoText;  // of the latest play; session ids begin with it

        int32_t muteAudio = -1;
        float playerVolumeSetting = -1;
        int32_t isBackground = 0;
        int32_t radioMode = 0;  // 1 while the host has video rendering off
        bool isInPreview = false;
        int64_t setSurfaceTime = 0;
        int64_t setSurfaceCost = 0;
        int32_t dynamicOpenTextureRender = 0;
        int32_t enableDropFrame = 0;
        int32_t dropFrameRate = -1;
        int32_t dropFrameMinFps = 0;

        struct Svc {
            bool enable = false;
            int32_t discardOffset = 0;
            int32_t discardInterval = 0;
        } svc;

        enum class DisplayModel { kInitial, kSmallWindow, kOther } displayModel = DisplayModel::kInitial;
        bool isInRoom = false;
        bool isFirstPlay = false;  // some session has shown a frame
    } player;

    // From the preparation of a play to the host's stop.
    struct Play {
        std::string liveVvSessionId = kNoText;  // the id of the play, and of its first session
        std::string sessionId = kNoText;        // of the current session; goes into the address
        std::string firstPlaySessionId;         // of the first session that showed a frame
        std::string sdkParams = kNoText;        // without its secrets
        std::string ruleIds = kNoText;
        std::string commonTrace = kNoText;
        std::string businessType = kNoText;
        std::string sceneTags;
        std::string nqeInfo = kNoText;  // the network's quality, as JSON
        std::string transportType = kNoText;
        std::string serverExprTag;
        std::string serverExprId;
        int32_t isFreeFlow = 0;
        int32_t svcPlay = -99;
        int32_t usedDrm = -1;
        int32_t dravikTimeshift = -1;
        int32_t networkTimeout = -1;
        int32_t reportSessionStopToStop = 0;  // above 0: play_stop sums up the sessions
        bool uploadSessionSeries = false;
        base::TesselJSONObject h2Info;  // merged into events when the protocol is HTTP/2

        // What the host says of the play, whatever stream it prepares for it.
        struct Host {
            std::string crossTalkInfo = kNoText;
            int64_t preplayEnterRoomTimestamp = -1;
            int64_t preplayShowTime = 0;

            struct NetworkSwitch {
                int32_t tryTimes = 0;
                int32_t cellularReason = -1;
                std::string cellularDetail;
                int32_t cellularResult = 1;
                int32_t defaultReason = -1;
                std::string defaultDetail;
                int32_t defaultResult = 1;
                int64_t cellularTotalDownloadSize = 0;
                int64_t cellularPlayTime = 0;

                void askForCellular(int32_t reason, const std::string& detail) {
                    ++tryTimes;
                    cellularReason = reason;
                    cellularDetail = detail;
                }
            } networkSwitch;
        } host;

        struct Address {
            TesselFormat playFormat = TesselFormat::FLV;
            TesselFormat suggestFormat = TesselFormat::NONE;
            TesselProtocol playProtocol = TesselProtocol::TCP;
            TesselProtocol suggestProtocol = TesselProtocol::NONE;
            std::string originUrl = kNoText;
            std::string cdnPlayUrl = kNoText;
            std::string currentPlayUrl = kNoText;
            std::string requestUrl = kNoText;
            std::string urlAbility = kNoText;  // the codec; steers the play: H.266 may give way to H.265
            std::string domain = kNoText;
            std::string headersHost = kNoText;
            std::string cdnIp = kNoText;
            bool ipFromPlayerCore = false;
            std::string redirectIp = kNoText;  // where the engine was redirected to
            // A redirect that was known in advance.
            int32_t useRedirectedIp = 0;
            std::string preRedirectIp = kNoText;
            std::string redirectedPort = kNoText;
            int32_t strivoRedirectIp = 0;
            int32_t protocolDowngraded = 0;
            std::string protocolDegradeReason = kNoText;
            int32_t backupToOrigin = 0;

            bool isBrevan() const { return playFormat == TesselFormat::BREVAN; }
        } address;

        struct Dns {
            std::string evaluatorSymbol = "default";  // who chose the address
            std::string sdkDnsIp = kNoText;
            std::vector<std::string> sdkLocalDnsResult;
            bool openDnsOptimizer = false;
            bool hitNodeOptimize = false;
            bool hitCache = false;
            std::string nodeOptimizeInfo = kNoText;
            int32_t hitStrategyOpt = 0;
            int64_t sdkDnsResolverCost = 99999;
            std::string preNodeSelection = kNoText;
            std::string optMissedDomain = kNoText;
            std::string realTimeFlvIp = kNoText;
            std::string realTimeTavroIp = kNoText;
        } dns;

        // The player's own steps before the engine opens the stream, and the first frame.
        struct StartUp {
            int64_t prepareStartTs = 0;
            int64_t prepareEndTs = 0;
            int64_t playStartTs = 0;  // when the host called play
            int64_t playEndTs = 0;
            int64_t playLatency = 0;  // from that call to the player's thread
            int64_t processCost = 0;
            int64_t processStreamDataCost = 0;
            int32_t prepareErrorCode = -1;
            int32_t preIoErrorCode = -1;
            int32_t preBackErrorCode = -1;
            int64_t firstFramePreplayWaitCost = 0;
            int32_t triggerType = -1;
            int32_t firstFrameRetryCount = 0;
            int64_t firstFrameRetryDuration = 0;
            int32_t isStreamReceivedLive = 0;
        } startUp;
        bool hasFirstFrame = false;
        int64_t firstFrameTimestamp = 0;  // retries leave it alone; steers the play: bitrates stay at first

        struct PullRestart {
            std::string cmd;
            std::string mode;
            int32_t code = 0;
            std::string reason;
        } pullRestart;

        // How long the picture was shown in which way.
        struct DisplayTimes {
            int64_t countedUntil = 0;
            int64_t initial = 0;
            int64_t smallWindow = 0;
            std::optional<int64_t> other;
        } displayTimes;

        // What the encoder says about itself in the stream's metadata.
        struct PushClient {
            std::string sdkVersion = kNoText;
            std::string platform = kNoText;
            std::string osVersion = kNoText;
            std::string model = kNoText;
            std::string startTime = kNoText;
            std::string pushProtocol = kNoText;
            std::string qid = kNoText;
            std::string linkInfo;
            int32_t isHardwareEncode = -1;
            int32_t minBitrate = -1;
            int32_t maxBitrate = -1;
            int32_t defaultBitrate = -1;
            int32_t hitNodeOptimize = -1;
            int32_t fcdnResType = -1;
            int32_t fcdnTransStrategy = -1;
        } pushClient;

        struct Video {
            std::string codecType = kNoText;
            std::string codecName = kNoText;
            int32_t width = 0;
            int32_t height = 0;
            float containerFps = -1;
            int32_t dataSpace = -1;
            bool hardwareDecode = false;  // steers the play: the decoder's options
            int32_t defaultCodecId = -1;
            int32_t forbidHevrix = 0;
            int32_t fallbackSwDec = 1;
            int32_t enableMediaCodecAsync = 0;
            int32_t mediaCodecAsyncOutput = 0;
            int32_t dynamicFrameDrop = 0;
            int32_t vvrixDegradeHevrix = 0;
            int32_t fallbackFromHdrToSdr = 0;
            std::string spsPpsInfo;  // the decoder's configuration record in hexadecimal
            TesselSeries<std::string> receiveSpsPpsList;
        } video;

        struct Audio {
            int32_t sampleRate = 0;
            int32_t channels = 0;
            std::string codecType = kNoText;
            std::string codecName = kNoText;
            float volumeSetting = -1;
            bool isSilenceChecked = false;
            int32_t silenceCount = 0;  // numbers the silent stretches
            int64_t silenceStartTime = -1;
            TesselSeries<std::pair<int32_t, base::TesselJSONObject>> silentVoiceEvents;  // by their number
            std::string metricInfoBefore = kNoText;
            std::string metricInfoAfter = kNoText;
        } audio;

        struct Loudness {
            int32_t enableGlobalVolumeBalance = 0;
            int32_t volumeBalanceType = -1;
            int32_t volumeBalanceEffectType = 0;
            int32_t volumeBalanceStrategyType = 0;  // 1 by the settings, 2 and 3 by the stream's SEI
            float volumeBalanceTargetLufs = -1;
            float sourceStreamLuft = -1;
            float sourceStreamLuftPeak = -1;
            int32_t hasOpenAudioBalanceBySei = 0;
            int32_t hasOpenThirdPubAudioBalanceBySei = 0;
            int32_t hasSkipAudioBalanceBySei = 0;
        } loudness;

        // The settings with which the engine fills its buffers.
        struct Buffering {
            int64_t startPlayBufferThreshold = 0;
            int64_t startPlayBufferWaitTime = 2000;
            int32_t enableChangeStartPlayBufferAdvance = 0;
            int32_t checkBufferingEndAdvance = 0;
            int32_t bufferingEndMilliseconds = -1;
            int32_t bufferingEndIgnoreVideo = 0;
            int32_t bufferingStartIdlTime = -1;
            int32_t durationOfStartAutoSpeed = 0;
            int32_t maxCacheSeconds = -1;
            int32_t enableFastOpen = 0;
            int32_t fastOpenGopCache = -1;  // also the address's "abr_pts"
            int32_t enableLowLatencyFlv = 0;
            int32_t playSplitStream = 0;
            int64_t stallRetryTimeInterval = 10000;
        } buffering;

        // The settings with which the engine catches up with the live edge, and what it skipped for that.
        struct Hurry {
            bool enabled = false;
            int32_t enableLatencyNetworkAdapt = 1;  // also after a retry
            int32_t type = -1;
            int32_t time = -1;
            int32_t interval = -1;
            int32_t onceMax = -1;
            int32_t skipStart = -1;
            int32_t cacheType = 0;
            int32_t logEnable = 0;
            float stopType = 0;
            float catchSpeed = -1;
            int32_t slowPlayTime = -1;
            float slowSpeed = -1;
            int32_t minBufferStopDrop = 0;
            int32_t maxDropFrameTimeCost = 0;
            int32_t enableFixPtsShift = 0;
            int32_t delayIncThreshold = 0;
            int32_t enableSkipOnBufferingEnd = 0;

            int64_t skipCount = 0;
            int64_t skipDuration = 0;
            int64_t skipAudioTime = 0;
            int64_t skipVideoTime = 0;
        } hurry;

        // Resolutions, bitrates and the switches between them.
        struct Abr {
            std::string settingsRes = "origin";
            // Steers the play: a change of line leads back there from the origin.
            std::string lastRes = kNoText;
            int32_t defaultResBitrate = -1;
            int64_t resBitrate = -1;
            TesselSeries<int32_t> bitrateSamples;  // of each address that was opened
            bool hasAbrInfo = false;
            bool enableResolutionAutoDegrade = false;
            bool enablePreplaySmoothSwitch = false;
            std::string strategy = "rad";
            int32_t stallCountRad = 4;
            int32_t checkEnhance = 0;
            int32_t startupType = 0;
            std::string startupBitratePredict = kNoText;

            int32_t currentResolution = 1;
            int32_t previousResolution = 0;
            int32_t currentBitrate = -1;
            int64_t previousBitrate = -1;
            int32_t switchCount = 0;
            int64_t switchCost = -1;
            int32_t useExpectBitrate = 0;
            int32_t externalSmoothSwitch = 0;
            struct PendingSwitch {
                int64_t startTime = 0;
                int64_t stallTime = 0;
            } pendingSwitch;
            int64_t sessionStart = 0;  // of the stretch that the next abr_session sums up
            TesselStalls sessionStalls;

            struct Decisions {
                TesselSeries<int64_t> timeOffset;
                TesselSeries<int64_t> curBitrate;
                TesselSeries<int64_t> predictBitrate;
                TesselSeries<int64_t> curBandwidth;
                TesselSeries<int64_t> predictBandwidth;
                TesselSeries<double> playerBuffer;
                TesselSeries<int32_t> stallStatus;
            } decisions;
        } abr;

        struct Strategy {
            int32_t openStrategySdk = 0;
            int32_t enableNodeOpt = 0;
            int32_t enableHttpDns = 0;
            int32_t enableHttpDnsByLocalDnsTimeout = 0;
            int32_t enableIpv6 = 0;
            int32_t enableTransParams = 0;
            int32_t enableUsePty = 0;
            int32_t enableStartInitPty = 0;
            int32_t enablePerformanceOptimization = 0;
        } strategy;

        // Real-time play.
        struct Rtc {
            static constexpr int32_t kModeOverProxy = 3;

            int32_t playMode = 0;
            int32_t maxRetryCount = -1;
            int32_t retryInterval = 500;
            int32_t fallbackThreshold = 5000;
            int32_t enableMiniSdp = 0;
            int32_t enableRtsQuic = 0;
            int32_t playFallback = 0;
            int32_t fallbackType = 0;
            int64_t fallbackBeginTime = 0;
            int64_t fallbackEndTime = 0;
            int32_t useSdkDns = -1;
            int64_t dnsTimeStamp = 0;
            int64_t tcpConnectTimeStamp = 0;
            int64_t tlsHandshakedTimeStamp = 0;
            int64_t tcpFirstPackageTimeStamp = 0;
            std::string playStopInfo = kNoText;

            bool isRtcPlay() const { return playMode > 0 && playMode != kModeOverProxy; }
        } rtc;

        // The transport proxy and its peers.
        struct Ferrio {
            int32_t enablePlay = 0;
            int32_t play = 0;
            int32_t p2p = 0;
            int32_t p2pUpload = 0;
            int32_t p2pDnUsed = 0;
            int32_t p2pUpUsed = 0;
            int32_t demuxer = 0;
            int32_t tavroOllen = 0;
            std::string errorMsg = kNoText;
            std::string version = kNoText;
            std::string sessionId = kNoText;  // under which the proxy keeps its statistics
            std::string pcdnIsolationName;
            std::vector<int32_t> abGroupIds;
            int32_t enablePcdnRts = 0;
            int32_t pcdnRtsPlay = 0;
            int32_t pcdnRtsSdkAvailable = 0;
            int32_t enableP2pAndLowLatencyAdapt = 0;
            int32_t pcdnWatchThreshold = 0;
            int32_t pcdnH2pCache = 0;
            int64_t httpPatchDtsSize = 0;
            int64_t httpSubstreamSize = 0;
            TesselSeries<std::string, 10> p2pFlvDetailList;  // each has half a kilobyte
        } ferrio;

        // What the encoder says in the stream's SEI.
        struct Sei {
            bool enableCheck = false;  // of the messages' numbers
            int32_t checkSource = 0;  // 1: once one of the sources was seen, others don't count for the delay
            std::vector<std::string> sources;
            int32_t hitCheckSource = -1;
            bool hasTransInfo = false;
            int32_t ntpDiff = 0;
            int32_t caeCategory = -1;
            int32_t causedEvents = 0;

            // This player's stalls since the last message, and those that the encoder's own stalls explain.
            int64_t stallTimeSince = 0;
            bool hadRenderStallSince = false;
            int64_t pushAudioStallTime0 = 0;
            int64_t pushAudioStallTime2 = 0;
            int64_t pushVideoStallTime0 = 0;
            int64_t pushVideoStallTime1 = 0;
            int64_t pushVideoStallTime2 = 0;
            int64_t pushRetryStall = 0;
        } sei;

        struct Errors {
            int32_t code = 0;      // 0 again at each first frame
            int32_t lastCode = 0;  // the last one that the retry policy handled
            int32_t retryCount = 0;
            int32_t renderFailType = 0;
            bool isRecovering = false;
            int64_t recoverStartTime = 0;
            TesselStalls recoveries;
        } errors;

        // Nobody waits for the stream while the host has paused it, or once the player has given up.
        int64_t idleSince = 0;                                    // 0: it plays, or tries to
        std::vector<TesselTimeSpan> idleTimes;                    // that are over
        int64_t withoutIdle(int64_t moment) const;                // on a clock that stands still then
        int64_t waitedBetween(int64_t start, int64_t end) const;  // by that clock; 0 unless both have come
        TesselTimeSpan givenUp;                                   // the last time; it may be open

        // The last buffering stall.
        struct Stall {
            bool isOpen = false;
            int64_t start = 0;
            int64_t accountedUntil = 0;  // by the playing reports
            int64_t reason = -1;
            int32_t startVer = 0;
            int32_t startSubScene = -1;
        } stall;
        TesselStallTotals stalls;
        TesselStallTotals previewStalls;
        TesselTimeSpan firstStall;
        int64_t tooMuchStallThreshold = 2;
        std::array<TesselStallMetrics, static_cast<size_t>(TesselStallMetric::kCount)> stallMetrics;
        TesselSeries<std::string> networkQualityBehavior;

        // The periods in which sound and picture were out of step.
        struct AvOutSync {
            static constexpr size_t kInfoLimit = 4096;  // bytes

            int64_t startPts = 0;  // of the open period
            int64_t startTime = 0;
            int32_t count = 0;
            int64_t duration = 0;
            std::string info;
        } avOutSync;

        struct Series {
            TesselSeries<int64_t> renderFps;
            TesselSeries<int64_t> downloadBitrate;
            TesselSeries<int64_t> playBuffer;
            TesselSeries<int64_t> pushBitrate;
            TesselSeries<int64_t> pushFps;
            TesselSeries<int64_t> stalls;  // pairs of start and negated end, since the start of the play
            TesselSeries<int64_t> stallBuffer;
            TesselSeries<int64_t> pushStalls;
            TesselSeries<std::string> videoStalls;
            TesselSeries<std::string> audioStalls;
            TesselSeries<std::string> pushVideoStalls;
            TesselSeries<std::string> pushAudioStalls;
            TesselSeries<std::pair<int64_t, int32_t>> errors;  // time since the start of the play, code
        } series;

        struct Preview {
            int64_t playStartTime = 0;
            int64_t firstFrameTime = 0;
            int64_t exitTime = 0;
        } preview;
        int64_t roomPlayTime = 0;
        int64_t roomPlayStartTime = 0;

        // Of the sessions that have ended.
        struct Sessions {
            int32_t count = 0;
            int32_t reportCount = 0;
            int32_t firstFrameCount = 0;
            int64_t playTime = 0;  // less what was idle
            int64_t endTime = -1;  // of the last one that showed a frame
            int64_t downloadSize = 0;
            int64_t playSize = 0;
            std::vector<base::TesselJSONObject> summaries;
        } sessions;

        int64_t logTotalCount = 0;  // events
        int64_t playingIndex = 0;   // playing reports

        // Where the last playing report ended.
        struct Reported {
            int64_t time = 0;
            int64_t previewTime = 0;
            int64_t downloadSize = 0;
        } reported;
    } play;

    // One attempt to play, with one engine.
    struct Session {
        int64_t start = 0;
        bool isStreamReceived = false;  // it has shown a frame
        int64_t firstFrameRenderEnd = 0;
        int64_t firstAudioFrameEnd = 0;
        int64_t succElapse = 0;
        int32_t code = 0;
        std::string errorMsg = kNoText;
        int32_t renderFailType = -1;
        TesselStallTotals stalls;
        TesselTimeSpan firstStall;
        int64_t roomPlayTime = 0;
        int64_t roomPlayStartTime = 0;
        int64_t playingReportCount = 0;

        // The engine's counters at the last playing report.
        struct Reported {
            int64_t playSize = 0;
            int64_t position = 0;
            int64_t dropCount = 0;
            int64_t audioProcessTime = 0;
            int64_t audioProcessCount = 0;
            int64_t videoProcessTime = 0;
            int64_t videoProcessCount = 0;
        } reported;

        std::string p2pFlvDetail;  // the last flow information
        TesselSeries<TesselFlowRecord> flowRecords;
        int64_t flowRecordCount = 0;
        int64_t lastFlowUpdateTime = 0;
        int64_t lastFlowPlaySize = 0;
        int64_t lastFlowDownloadSize = 0;
    } session;

    // From one playing report to the next.
    struct Interval {
        TesselStallTotals stalls;
        TesselStallTotals previewStalls;
        int64_t downloadStallTime = 0;  // this and the next: what the real-time transport measured
        int64_t demuxStallTime = 0;
        int32_t retryCount = 0;
        int32_t silenceDetectedCount = 0;  // -1: nobody listens
        int32_t speedSwitchCount = 0;
        std::string speedSwitchInfo = kNoText;
        bool playSpeedChange = false;
        TesselSeries<int32_t> aedScenes;
    } interval;

    void reset();  // at the end of a play

    // Decisions that change several members, or one by a rule. Empty texts for symbol, tag and trace are
    // ignored.
    void setStreamData(const std::string& text);
    void setSdkParams(const StreamDataResolutionLevelSDKParam& params);
    void setAbrStrategy(const StreamCommon& common);
    void setStrategySdkValues(const TesselStrategySDKConfig& strategy);
    void setStrategyPerformance(const TesselCorvelConfig& settings);
    void setNetworkAdaptConfig(const StreamDataResolutionLevelSDKParam& params);  // its group NetworkAdapt
    void setSilenceCheck(int32_t intervalMs);
    void setPlayUrl(const std::string& url, int32_t bitrate);
    void setPlayFormat(TesselFormat suggested, TesselFormat used);
    void setPlayProtocol(TesselProtocol suggested, TesselProtocol used);
    void setServerIp(const std::string& ip, bool isFromPlayerCore);
    void forgetServer();  // the next session may have another one
    void setDnsSymbol(const std::string& symbol);
    void setRedirectInfo(int32_t use, const std::string& ip, const std::string& port);
    // nodeType: 0 the local resolver, 1 and 2 one over HTTP.
    void setNodeOptimizeResult(bool asked, bool hit, int32_t nodeType, const std::string& nodeInfo);
    void setCommonTag(const std::string& tag);
    void setCommonTrace(const std::string& trace);
    void setMetricsFromBrix(const std::string& json);
    void setPreplayShow(int32_t value);  // the first 1 of a play is stamped
    void setAudioInfo(int32_t sampleRate, int32_t channels, const std::string& codecType,
                      const std::string& decoderName);
    void setVideoInfo(float containerFps, const std::string& codecType, const std::string& decoderName,
                      int32_t dataSpace);
    void onUpdateMetaData(const std::string& metaDataInfo);  // the first of a play counts

    void markStreamReceived(int64_t timeMs);       // the session shows its first frame
    void markRetryError(int32_t code);             // the retry policy handles an error
    void addNetworkQualityBehavior(int32_t code);  // the host is told that the network is too poor

    void resetStallMetrics(const StreamDataResolutionLevelSDKParam& params);
    void onStallMetricsNotify(int32_t kind, int32_t stallMs);  // the engine's notification, 99 to 110
    TesselStallMetrics& stallMetrics(TesselStallMetric which) {
        return play.stallMetrics[static_cast<size_t>(which)];
    }
    const TesselStallMetrics& stallMetrics(TesselStallMetric which) const {
        return play.stallMetrics[static_cast<size_t>(which)];
    }
};

}  // namespace tesselplayer::module
