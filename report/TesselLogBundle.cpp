/*
 * Copies what the media engine and the transport proxy have measured into the bundle, a chosen set
 * of members at a time. The constexpr tables pair a member with the engine option that fills it,
 * and Reader walks them, so a new measurement mostly needs a new row. getLogInfo makes a Reader
 * for the one call, takes the connection state and then the groups that belong to the snapshot. In
 * the milestones the engine is read first and a running proxy's values are laid over it, so the
 * order of the reads decides which value stays. Members outside a snapshot's groups keep their
 * former values.
 */
#include "report/TesselLogBundle.h"

#include <span>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselUtils.h"
#include "module/config/TesselConfig.h"
#include "module/config/TesselOptionKeys.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/config/TesselVexaHooks.h"
#include "module/net/TesselFerrio.h"
#include "module/quality/TesselReportText.h"
#include "report/TesselEngineTexts.h"
#include "report/TesselMetricSource.h"

namespace tesselplayer::module {

namespace {

using base::TesselUtils;
using Log = TesselLogBundle;

// One row of the tables below: the engine's number for option goes into member, and defaultValue
// is passed along with the question. A constexpr table can hold the key's address only because the
// keys have static storage.
struct Reading {
    int64_t Log::*member;
    const TesselOptionKey* option;
    int32_t defaultValue = 0;
};

// Read for every snapshot except kDownloadSpeed. The redirect time from here lasts only until a
// running proxy's own value replaces it in the same call.
constexpr Reading kConnectionState[] = {
    {&Log::socketErrCode, &MEDIA_PLAYER_OPTION_SOCKET_ERR_CODE},
    {&Log::socketErrType, &MEDIA_PLAYER_OPTION_SOCKET_ERR_TYPE, -1},
    {&Log::certVerifyFailed, &MEDIA_PLAYER_OPTION_CERT_VERIFY_FAILED},
    {&Log::redirectTime, &MEDIA_PLAYER_OPTION_3XX_HAPPEN_TIME},
    {&Log::isTooLargeAvDiff, &MEDIA_PLAYER_OPTION_IS_TOO_LARGE_AV_DIFF},
};

// Read only where the configured protocol is HTTP/2. Otherwise both members are left as they are,
// which is -1 in a fresh bundle.
constexpr Reading kHttp2[] = {
    {&Log::h2ContextStartCost, &MEDIA_PLAYER_OPTION_HTTP2_CONTEXT_START_COST, -1},
    {&Log::h2Reused, &MEDIA_PLAYER_OPTION_HTTP2_REUSED, -1},
};

constexpr Reading kSizes[] = {
    {&Log::totalDownloadSize, &MEDIA_PLAYER_OPTION_MEDIA_DOWNLOAD_BYTES},
    {&Log::videoPlaySize, &MEDIA_PLAYER_OPTION_MEDIA_PLAY_BYTES},
};

// These members change with each playing read. The stall tables below ask the same two options but
// store the answers elsewhere, so that a stall's numbers outlast the next playing read.
constexpr Reading kBuffers[] = {
    {&Log::videoBufferTime, &MEDIA_PLAYER_OPTION_VIDEO_BUFFER_LENGTH},
    {&Log::audioBufferTime, &MEDIA_PLAYER_OPTION_AUDIO_BUFFER_LENGTH},
};

// Only the playing snapshot refreshes these two. After any other one they still show the state at
// the last playing snapshot.
constexpr Reading kProgress[] = {
    {&Log::flvtagBasedSpeed, &MEDIA_PLAYER_OPTION_FLV_TAG_BASED_SPEED},
    {&Log::currentPosition, &MEDIA_PLAYER_OPTION_IS_CURRENT_POSITION},
};

constexpr Reading kStallStart[] = {
    {&Log::videoBufferTimeStallStart, &MEDIA_PLAYER_OPTION_VIDEO_BUFFER_LENGTH},
    {&Log::audioBufferTimeStallStart, &MEDIA_PLAYER_OPTION_AUDIO_BUFFER_LENGTH},
};

// With kStallStart this keeps both ends of a stall side by side: a buffer of 0 at the start and
// 800 at the end stay readable after videoBufferTime has moved on.
constexpr Reading kStallEnd[] = {
    {&Log::videoBufferTimeStallEnd, &MEDIA_PLAYER_OPTION_VIDEO_BUFFER_LENGTH},
    {&Log::audioBufferTimeStallEnd, &MEDIA_PLAYER_OPTION_AUDIO_BUFFER_LENGTH},
};

// Kept apart from kMilestones because a bitrate switch reads these too, without the rest of the
// way to the first frame. kProxyTimes fills the same three members, so it has to come later.
constexpr Reading kConnect[] = {
    {&Log::playerDnsAnalysisEnd, &MEDIA_PLAYER_OPTION_SAVED_HOST_TIME},
    {&Log::tcpConnectEnd, &MEDIA_PLAYER_OPTION_TRAN_CONNECT_TIME},
    {&Log::tcpFirstPackageEnd, &MEDIA_PLAYER_OPTION_FIRST_PACKET_TIME},
};

// Read again at each snapshot that covers the milestones, so one not reached at the first look can
// be filled in at a later one. In real-time play kRealTime follows and replaces
// firstVideoPackageEnd, firstAudioPackageEnd and firstVideoFrameDecodeEnd.
constexpr Reading kMilestones[] = {
    {&Log::httpOpenStart, &MEDIA_PLAYER_OPTION_HTTP_OPEN_START_TIME},
    {&Log::transOpenStart, &MEDIA_PLAYER_OPTION_TRANS_OPEN_START_TIME},
    {&Log::socketCreateEnd, &MEDIA_PLAYER_OPTION_SOCKET_CREATE_SUCCESS_TIME},
    {&Log::tfoFallBackTime, &MEDIA_PLAYER_OPTION_TFO_FALL_BACK_TIME},
    {&Log::httpReqFinishTime, &MEDIA_PLAYER_OPTION_HTTP_REQ_FINSIH_TIME},
    {&Log::httpResFinishTime, &MEDIA_PLAYER_OPTION_HTTP_RES_FINSIH_TIME},
    {&Log::findStreamInfoStart, &MEDIA_PLAYER_OPTION_AVFORMAT_OPEN_TIME},
    {&Log::findStreamInfoEnd, &MEDIA_PLAYER_OPTION_GET_STREAM_INFO_FIND_END_TIME},
    {&Log::firstVideoPackageEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_VIDEO_FRAME_TIME},
    {&Log::firstAudioPackageEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_AUDIO_FRAME_TIME},
    {&Log::videoFirstPktPos, &MEDIA_PLAYER_OPTION_GET_FIRST_VIDEO_POS, -1},
    {&Log::videoFirstPktPts, &MEDIA_PLAYER_OPTION_GET_FIRST_VIDEO_PTS, -1},
    {&Log::audioFirstPktPos, &MEDIA_PLAYER_OPTION_GET_FIRST_AUDIO_POS, -1},
    {&Log::audioFirstPktPts, &MEDIA_PLAYER_OPTION_GET_FIRST_AUDIO_PTS, -1},
    {&Log::dropAudioPtsDiff, &MEDIA_PLAYER_OPTION_DROP_AUDIO_PTS, -1},
    {&Log::dropAudioCost, &MEDIA_PLAYER_OPTION_DROP_AUDIO_COST_TIME},
    {&Log::firstVideoFrameDecodeEnd, &MEDIA_PLAYER_OPTION_DECODE_FIRST_VIDEO_FRAME_TIME},
    {&Log::firstAudioFrameDecodeEnd, &MEDIA_PLAYER_OPTION_DECODE_FIRST_AUDIO_FRAME_TIME},
    {&Log::videoParamSendOutletTime, &MEDIA_PLAYER_OPTION_VIDEO_PARAM_SEND_OUTLET_TIME},
    {&Log::firstVideoFrameSendOutletTime, &MEDIA_PLAYER_OPTION_FIRST_VIDEO_SEND_OUTLET_TIME},
    {&Log::videoRenderType, &MEDIA_PLAYER_OPTION_IS_VIDEO_TYPE},
    {&Log::videoDeviceWaitStart, &MEDIA_PLAYER_OPTION_GET_VIDEO_DEVICE_WAIT_START_TIME},
    {&Log::videoDeviceWaitEnd, &MEDIA_PLAYER_OPTION_GET_VIDEO_DEVICE_WAIT_END_TIME},
    {&Log::videoDeviceOpenStart, &MEDIA_PLAYER_OPTION_GET_VIDEO_DEVICE_OPEN_TIME},
    {&Log::videoDeviceOpenEnd, &MEDIA_PLAYER_OPTION_GET_VIDEO_DEVICE_OPENED_TIME},
    {&Log::audioDeviceOpenStart, &MEDIA_PLAYER_OPTION_GET_AUDIO_DEVICE_OPEN_TIME},
    {&Log::audioDeviceOpenEnd, &MEDIA_PLAYER_OPTION_GET_AUDIO_DEVICE_OPENED_TIME},
    {&Log::waitingTimeAfterFirstFrame, &MEDIA_PLAYER_OPTION_WAIT_TIME_AFTER_FIRST_FRAME},
};

// Read only for the MIRV format, in addition to kConnect. In other formats these members stay
// untouched.
constexpr Reading kTrackConnections[] = {
    {&Log::videoDnsAnalysisEnd, &MEDIA_PLAYER_OPTION_VIDEO_SAVED_HOST_TIME},
    {&Log::audioDnsAnalysisEnd, &MEDIA_PLAYER_OPTION_AUDIO_SAVED_HOST_TIME},
    {&Log::videoTcpConnectTime, &MEDIA_PLAYER_OPTION_VIDEO_TRAN_CONNECT_TIME},
    {&Log::audioTcpConnectTime, &MEDIA_PLAYER_OPTION_AUDIO_TRAN_CONNECT_TIME},
    {&Log::videoTcpFirstPacketTime, &MEDIA_PLAYER_OPTION_VIDEO_FIRST_PACKET_TIME},
    {&Log::audioTcpFirstPacketTime, &MEDIA_PLAYER_OPTION_AUDIO_FIRST_PACKET_TIME},
    {&Log::videoHttpReqFinishTime, &MEDIA_PLAYER_OPTION_VIDEO_HTTP_REQ_FINSIH_TIME},
    {&Log::audioHttpReqFinishTime, &MEDIA_PLAYER_OPTION_AUDIO_HTTP_REQ_FINSIH_TIME},
    {&Log::videoHttpResFinishTime, &MEDIA_PLAYER_OPTION_VIDEO_HTTP_RES_FINSIH_TIME},
    {&Log::audioHttpResFinishTime, &MEDIA_PLAYER_OPTION_AUDIO_HTTP_RES_FINSIH_TIME},
};

// Real-time play tells the first packet from the first whole frame.
constexpr Reading kRealTime[] = {
    {&Log::rtcInitedEnd, &MEDIA_PLAYER_OPTION_RTC_INITED_TIME},
    {&Log::tavroSignalOfferCreated, &MEDIA_PLAYER_OPTION_TAVRO_SIGNAL_OFFER_CREATED_TIME},
    {&Log::tavroSignalDnsAnalysisEnd, &MEDIA_PLAYER_OPTION_TAVRO_DNS_TIME},
    {&Log::tavroSignalTransportConnected, &MEDIA_PLAYER_OPTION_TAVRO_SIGNAL_TRANSPORT_CONNECTED_TIME},
    {&Log::rtcOfferSendEnd, &MEDIA_PLAYER_OPTION_RTC_OFFER_SEND_TIME},
    {&Log::rtcAnswerRecvEnd, &MEDIA_PLAYER_OPTION_RTC_ANSWER_RECV_TIME},
    {&Log::tavroSignalAnswerUpdated, &MEDIA_PLAYER_OPTION_TAVRO_SIGNAL_ANSWER_UPDATED_TIME},
    {&Log::rtcStartEnd, &MEDIA_PLAYER_OPTION_RTC_START_TIME},
    {&Log::tavroDataIceConnectStart, &MEDIA_PLAYER_OPTION_TAVRO_DATA_ICE_CONNECT_START_TIME},
    {&Log::rtcIceConnectedTime, &MEDIA_PLAYER_OPTION_RTC_ICE_CONNECTED_TIME},
    {&Log::firstVideoPackageEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_VIDEO_PACKET_TIME},
    {&Log::firstAudioPackageEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_AUDIO_PACKET_TIME},
    {&Log::firstVideoFrameEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_VIDEO_FRAME_TIME},
    {&Log::firstAudioFrameEnd, &MEDIA_PLAYER_OPTION_RECEIVE_FIRST_AUDIO_FRAME_TIME},
    {&Log::firstVideoFrameDecodeStart, &MEDIA_PLAYER_OPTION_TO_DECODE_FIRST_VIDEO_FRAME_TIME},
    {&Log::firstAudioFrameDecodeStart, &MEDIA_PLAYER_OPTION_TO_DECODE_FIRST_AUDIO_FRAME_TIME},
    {&Log::firstVideoFrameDecodeEnd, &MEDIA_PLAYER_OPTION_DECODE_FIRST_VIDEO_FRAME_TIME},
};

// Read only in the first-frame snapshot. That is what turns the engine's current bitrate into
// abrStartupBitrate: a read at a later moment would store the bitrate after a switch.
constexpr Reading kAtFirstFrame[] = {
    {&Log::playerOpenInputStart, &MEDIA_PLAYER_OPTION_OPEN_INPUT_TIME},
    {&Log::firstFrameFromPlayerCore, &MEDIA_PLAYER_OPTION_REND_FIRST_FRAME_TIME, -1},
    {&Log::tfoSuccess, &MEDIA_PLAYER_OPTION_TCP_FAST_OPEN_SUCCESS, -1},
    {&Log::socketReceiveBufferSizeOnFirstFrame, &MEDIA_PLAYER_OPTION_SOCKET_RECV_BUFFER_SIZE, -1},
    {&Log::abrStartupBitrate, &MEDIA_PLAYER_OPTION_LIVE_ABR_CURRENT_BITRATE},
};

// Read at the first frame and at a bitrate switch. At the first frame a running proxy can replace
// all three through kProxyTimes.
constexpr Reading kCdnAnswers[] = {
    {&Log::requestCdnCached, &MEDIA_PLAYER_OPTION_VIDEO_HIT_CDN_CACHE, -1},
    {&Log::requestTimeToSource, &MEDIA_PLAYER_OPTION_VIDEO_TIME_TO_SOURCE, -1},
    {&Log::requestTimeForCdn, &MEDIA_PLAYER_OPTION_VIDEO_TIME_FOR_CDN, -1},
};

// Read only at a stop with the water mark enabled. Without that the members stay at 0 and not at
// the -1 used here, so a 0 may also mean that the engine was not asked.
constexpr Reading kWaterMark[] = {
    {&Log::audioWaterMarkInitOk, &MEDIA_PLAYER_OPTION_AUDIO_WATER_MARK_INIT_OK, -1},
    {&Log::audioWaterMarkWorking, &MEDIA_PLAYER_OPTION_AUDIO_WATER_MARK_WORKING, -1},
    {&Log::audioWaterMarkErrorCode, &MEDIA_PLAYER_OPTION_AUDIO_WATER_MARK_ERROR_CODE, -1},
};

// Read only at the first live frame, and before logWayToFirstFrame, which needs
// firstLiveVideoFrameRenderEnd for its last cost.
constexpr Reading kCacheToLive[] = {
    {&Log::cacheOpenStartTime, &MEDIA_PLAYER_OPTION_CACHE_OPEN_START_TIME},
    {&Log::cacheOpenEndTime, &MEDIA_PLAYER_OPTION_CACHE_OPEN_END_TIME},
    {&Log::cacheReadEofTime, &MEDIA_PLAYER_OPTION_CACHE_READ_EOF_TIME},
    {&Log::audioCachedNum, &MEDIA_PLAYER_OPTION_AUDIO_CACHED_NUM},
    {&Log::videoCachedNum, &MEDIA_PLAYER_OPTION_VIDEO_CACHED_NUM},
    {&Log::liveOpenStartTime, &MEDIA_PLAYER_OPTION_LIVE_OPEN_START_TIME},
    {&Log::liveOpenEndTime, &MEDIA_PLAYER_OPTION_LIVE_OPEN_END_TIME},
    {&Log::liveReadFirstPktTime, &MEDIA_PLAYER_OPTION_LIVE_READ_FIRST_PKT_TIME},
    {&Log::audioLiveOpen, &MEDIA_PLAYER_OPTION_AUDIO_LIVE_OPEN_TIME},
    {&Log::videoLiveOpen, &MEDIA_PLAYER_OPTION_VIDEO_LIVE_OPEN_TIME},
    {&Log::audioLiveConnectEnd, &MEDIA_PLAYER_OPTION_AUDIO_LIVE_CONNECT_TIME},
    {&Log::videoLiveConnectEnd, &MEDIA_PLAYER_OPTION_VIDEO_LIVE_CONNECT_TIME},
    {&Log::firstLiveAudioPacketEnd, &MEDIA_PLAYER_OPTION_AUDIO_FIRST_LIVE_PACKET_READ_TIME},
    {&Log::firstLiveVideoPacketEnd, &MEDIA_PLAYER_OPTION_VIDEO_FIRST_LIVE_PACKET_READ_TIME},
    {&Log::firstLiveVideoFrameRenderEnd, &MEDIA_PLAYER_OPTION_VIDEO_FIRST_LIVE_FRAME_RENDER_TIME},
};

// The last two rows put the buffers from before the switch into the members that kBuffers also
// fills. They last only until the next read of kBuffers, so an event about the switch must take
// them before that.
constexpr Reading kAbrSwitch[] = {
    {&Log::findStreamInfoCost, &MEDIA_PLAYER_OPTION_LIVE_ABR_SWITCH_FIND_STREAM_INFO_COST},
    {&Log::closeIoCost, &MEDIA_PLAYER_OPTION_LIVE_ABR_SWITCH_CLOSE_IO_COST},
    {&Log::videoBufferTime, &MEDIA_PLAYER_OPTION_LIVE_ABR_SWITCH_PREV_VIDEO_BUFFER},
    {&Log::audioBufferTime, &MEDIA_PLAYER_OPTION_LIVE_ABR_SWITCH_PREV_AUDIO_BUFFER},
};

// Where the transport proxy fetches the stream, it knows these better than the engine.
using ProxyGetter = int64_t (TesselFerrioLogInfo::*)();
// An answer of -1 leaves the engine's number in place; any other, 0 included, replaces it. The
// getters are not const, which is why the readers take the proxy's log info by a plain reference.
constexpr std::pair<int64_t Log::*, ProxyGetter> kProxyTimes[] = {
    {&Log::playerDnsAnalysisEnd, &TesselFerrioLogInfo::getPlayerDnsTimestamp},
    {&Log::tcpConnectEnd, &TesselFerrioLogInfo::getTcpConnectTimestamp},
    {&Log::tcpFirstPackageEnd, &TesselFerrioLogInfo::getTcpFirstPacketTimestamp},
    {&Log::requestCdnCached, &TesselFerrioLogInfo::getHitCDNCache},
    {&Log::requestTimeToSource, &TesselFerrioLogInfo::getCDNBackToSourceRequestTime},
    {&Log::requestTimeForCdn, &TesselFerrioLogInfo::getCDNBackToSourceToTalTime},
    {&Log::ipv6RaceResult, &TesselFerrioLogInfo::getRaceResult},
    {&Log::ipv6RaceConnectCost, &TesselFerrioLogInfo::getRaceConnectCost},
    {&Log::httpNotFoundTime, &TesselFerrioLogInfo::getHttpNotFoundTime},
    {&Log::ferrioDispatchCost, &TesselFerrioLogInfo::getTaskDispatchTime},
};

// The pointers lead into Flows and not into the bundle, so one row serves both sessionFlows and
// playFlows.
constexpr std::pair<int64_t Log::Flows::*, FerrioWrapper::Command> kProxyFlows[] = {
    {&Log::Flows::httpFlowSize, FerrioWrapper::kHttpFlowSize},
    {&Log::Flows::p2pFlowSize, FerrioWrapper::kP2pFlowSize},
    {&Log::Flows::p2pMobileFlowSize, FerrioWrapper::kP2pMobileFlowSize},
    {&Log::Flows::httpioPlayTime, FerrioWrapper::kHttpPlayTime},
    {&Log::Flows::p2pioPlayTime, FerrioWrapper::kP2pPlayTime},
};

// Returns a copy because the view points into the caller's text, often a temporary that is gone
// after the statement.
std::string trimmed(std::string_view text) { return std::string(TesselUtils::trimView(text)); }

// Callers must return on false before they make a Reader, which turns the pointer into a
// reference.
bool isThere(const TesselMetricSource* player) {
    if (!player) TESSEL_LOGW(nullptr, "player is null");
    return player != nullptr;
}

// Writes the raw render times and then the costs counted from start. The caller must have read the
// milestones and kCacheToLive before, or the costs come from older values.
void logWayToFirstFrame(const Log& log) {
    // A milestone still at 0 was not reached and gives -1. With start at 1000, an end of 1350
    // gives 350.
    const auto cost = [&log](int64_t end) { return end > 0 ? end - log.start : -1; };
    TESSEL_LOGD(&log, "startPlayTime : %ld, audioRenderTimestamp : %ld, videoRenderTimestamp : %ld",
                log.start, log.firstAudioFrameRenderEnd, log.firstFrameRenderEnd);
    TESSEL_LOGD(&log,
                "first_frame : %ld,first_video_pkt_cost : %ld,first_video_decode_cost : %ld,"
                "first_live_frame : %ld",
                cost(log.firstFrameRenderEnd), cost(log.firstVideoPackageEnd),
                cost(log.firstVideoFrameDecodeEnd), cost(log.firstLiveVideoFrameRenderEnd));
}

// One look at an engine.
class Reader {
public:
    // Holds references only, so the bundle and the player must outlive it. The functions below
    // make one for each call and drop it at their end.
    Reader(Log& log, const TesselMetricSource& player) : mLog(log), mPlayer(player) {}

    // Goes through the groups in the order given, so where two groups share a member the later one
    // wins. The spans point at the tables without copying them. getNumber picks the getter by the
    // key's type and cuts a float to a whole number, so 2.9 is stored as 2.
    void read(std::initializer_list<std::span<const Reading>> groups) {
        for (const auto group : groups)
            for (const Reading& row : group)
                mLog.*row.member = mPlayer.getNumber(*row.option, row.defaultValue);
    }

    // Asks with an empty default, so callers test for an empty text instead of a missing option.
    std::string text(const TesselOptionKey& key) const { return mPlayer.getStringOption(key, ""); }

    std::string trimmedText(const TesselOptionKey& key) const { return trimmed(text(key)); }

    void readSpeed() {
        constexpr int64_t kBytesPerKbit = 125;
        // One kbit is 1000 bits or 125 bytes, so 250000 bytes a second become 2000 kbit/s. The
        // division drops the rest, and anything below 125 gives 0.
        mLog.downloadSpeed = mPlayer.getNumber(MEDIA_PLAYER_OPTION_DOWNLOAD_SPEED, 0) / kBytesPerKbit;
    }

    // Shared by the playing and series snapshots and by readMilestones. The resolution's name
    // comes from the configuration, not from the engine.
    void readPlaying(const TesselConfig& config) {
        readSpeed();
        read({kBuffers});
        mLog.renderFps = mPlayer.getFloatOption(MEDIA_PLAYER_OPTION_GET_VIDEO_OUTPUT_FPS, 0);
        mLog.resolutionName = resolutionToString(config.getResolution());
    }

    // Takes the engine's view of the connection first and then, while the proxy runs, the proxy's.
    // Moving the proxy's part up would let the engine's redirect overwrite it.
    void readConnectionState(const TesselConfig& config) {
        read({kConnectionState});
        mLog.certVerifyDetail = text(MEDIA_PLAYER_OPTION_CERT_VERIFY_DETAIL);
        mLog.redirectUrl = unlessLong(text(MEDIA_PLAYER_OPTION_REDIRECT_URL));
        if (isH2Protocol(config.getProtocol())) read({kHttp2});
        if (!config.getFerrio()->isStarted()) return;
        TesselFerrioLogInfo& proxy = config.getFerrio()->getLogInfo();
        // These are taken as they come, without the test for -1 that readMilestones makes, so an
        // empty redirect address from the proxy also replaces the engine's.
        mLog.redirectTime = proxy.getRedirectTimestamp();
        mLog.redirectUrl = proxy.getRedirectURL();
        mLog.ferrioMetrics = proxy.getFerrioMetrics();
        mLog.ferrioP2pDnUsing = proxy.getIsUseP2pDownloading();
    }

    // The whole way to the first frame, as far as it has come.
    void readMilestones(const TesselConfig& config) {
        // Refreshes the speed and the buffers, which readFirstFrame copies right after this method
        // returns.
        readPlaying(config);
        read({kSizes, kConnect, kMilestones});
        if (config.getFormat() == TesselFormat::MIRV) read({kTrackConnections});
        // Has to follow kMilestones: for real-time play it stores the first packet's time in
        // firstVideoPackageEnd, where kMilestones has just put that of the first frame.
        if (config.getFormat() == TesselFormat::VANTEL) mLog.getTavroSessionLogInfo(&mPlayer);
        // Asked only with the switch at 1 and the edition active. Otherwise ipv6ProbeResult keeps
        // its value, -1 in a fresh bundle.
        if (config.getCurrentSDKParam()->EnableStrategySDKEnable == 1 &&
            base::TesselVexaHooks::isEditionActive())
            mLog.ipv6ProbeResult = base::TesselVexaHooks::getLogState();
        if (!config.getFerrio()->isStarted()) return;
        TesselFerrioLogInfo& proxy = config.getFerrio()->getLogInfo();
        // If the engine gave 1200 for tcpConnectEnd and the proxy says 1180, then 1180 stays; if
        // the proxy says -1, 1200 does.
        for (const auto& [member, getter] : kProxyTimes)
            if (const int64_t value = (proxy.*getter)(); value != -1) mLog.*member = value;
        mLog.ipv6RaceResultIp = proxy.getRaceResultIP();
    }

    void readFirstFrame(const TesselConfig& config) {
        // kCdnAnswers must come before readMilestones, which lays the proxy's answers over the
        // same members. Read afterwards, the engine's would wipe them out.
        read({kAtFirstFrame, kCdnAnswers});
        readMilestones(config);
        // These copies freeze the state at the first frame, since later snapshots overwrite the
        // three sources. They must come after readMilestones, which has just refreshed them.
        mLog.firstFrameDownloadSpeed = mLog.downloadSpeed;
        mLog.firstFrameVideoBufferTime = mLog.videoBufferTime;
        mLog.firstFrameAudioBufferTime = mLog.audioBufferTime;

        // The colon and the space belong to the text compared, and case counts, so only a header
        // spelled exactly like this is found.
        constexpr std::pair<std::string_view, std::string Log::*> kHeaders[] = {
            {"X-Server-Ip: ", &Log::responseHeaderXServerIp}, {"Via: ", &Log::responseHeaderVia}};
        // A line "Via: cache1" leaves "cache1" in responseHeaderVia. If a header comes twice the
        // last one stays, and a missing one leaves the member as it was, "none" at first.
        for (const std::string& line : TesselUtils::split(text(MEDIA_PLAYER_OPTION_GET_RES_HEADERS), "\r\n"))
            for (const auto& [start, member] : kHeaders)
                if (line.starts_with(start)) mLog.*member = unlessLong(trimmed(line.substr(start.size())));
    }

    void readTracks() {
        // Only 1 counts as an enabled track. The default of -1 makes an unanswered option count as
        // no track.
        const bool hasAudio = mPlayer.getNumber(MEDIA_PLAYER_AUDIO_TRACK_ENABLE_OPTION, -1) == 1;
        const bool hasVideo = mPlayer.getNumber(MEDIA_PLAYER_VIDEO_TRACK_ENABLE_OPTION, -1) == 1;
        // Both tracks give kBothStreams, sound alone kAudioStream and picture alone kVideoStream.
        // With neither, streamType keeps its former value and does not go back to kNoStream.
        if (hasAudio) mLog.streamType = hasVideo ? Log::kBothStreams : Log::kAudioStream;
        if (hasVideo && !hasAudio) mLog.streamType = Log::kVideoStream;
    }

private:
    Log& mLog;
    const TesselMetricSource& mPlayer;
};

}  // namespace

// Reads the connection state and then what the snapshot covers, all into this bundle. A caller may
// rely only on the members of the snapshot it asked for; the others can date from an earlier one.
bool TesselLogBundle::getLogInfo(const TesselConfig& config, const TesselMetricSource* player,
                                 Snapshot type) {
    if (!isThere(player)) return false;
    Reader reader(*this, *player);
    // The download speed is fetched alone, so this snapshot leaves the redirect, certificate and
    // socket values untouched.
    if (type != Snapshot::kDownloadSpeed) reader.readConnectionState(config);
    switch (type) {
        case Snapshot::kFirstFrame:
            reader.readFirstFrame(config);
            break;
        case Snapshot::kPlaying:
            reader.readPlaying(config);
            reader.read({kSizes, kProgress});
            break;
        case Snapshot::kStop:
            // The switch comes from the play's configuration and decides whether the engine is
            // asked at all about the water mark.
            enableAudioWaterMark =
                config.getOnceConfig()->getIntOption(MEDIA_PLAYER_OPTION_ENABLE_AUDIO_WATER_MARK, 0);
            if (enableAudioWaterMark == 1) reader.read({kWaterMark});
            // A stop or an error can come before the first frame, so the milestones are read here
            // too and show how far the play got.
            reader.readMilestones(config);
            break;
        case Snapshot::kSeries:
            reader.readPlaying(config);
            break;
        case Snapshot::kRenderStall:
            reader.read({kBuffers});
            break;
        case Snapshot::kStallStart:
            reader.read({kStallStart});
            break;
        case Snapshot::kStallEnd:
            reader.read({kStallEnd});
            break;
        case Snapshot::kTracks:
            reader.readTracks();
            break;
        case Snapshot::kAbrStreams:
            // An empty text keeps the list from an earlier snapshot instead of replacing it with
            // an empty one.
            if (const std::string info = reader.text(MEDIA_PLAYER_OPTION_LIVE_ABR_STREAM_INFO); !info.empty())
                abrStreamInfo = formatABRStreamInfoToJSONArray(info);
            break;
        case Snapshot::kMirvStreams:
            if (const std::string info = reader.text(MEDIA_PLAYER_OPTION_LIVE_MIRV_STREAM_INFO);
                !info.empty())
                mirvStreamInfo = splitMirvStreamInfo(info);
            break;
        case Snapshot::kFirstLiveFrame:
            reader.readMilestones(config);
            reader.read({kCacheToLive});
            logWayToFirstFrame(*this);
            break;
        case Snapshot::kAbrSwitch:
            // Here kConnect and kCdnAnswers come from the engine alone, as the proxy's values are
            // laid over them only in readMilestones.
            reader.read({kConnect, kCdnAnswers, kAbrSwitch});
            abrRequestUrl = reader.text(MEDIA_PLAYER_OPTION_LIVE_ABR_REQUEST_URL);
            break;
        case Snapshot::kDownloadSpeed:
            reader.readSpeed();
            break;
    }
    // Logged after every kind of snapshot, so the number may be from an earlier read, for instance
    // after kTracks.
    TESSEL_LOGD(this, "downloadSpeed: %ld", downloadSpeed);
    return true;
}

bool TesselLogBundle::getTavroPlayingLogInfo(const TesselMetricSource* player) {
    if (!isThere(player)) return false;
    // Stored even when empty, so the initial "none" lasts only until the first call with a player.
    rtcStatInfo = Reader(*this, *player).trimmedText(MEDIA_PLAYER_OPTION_RTC_STAT_INFO);
    if (!rtcStatInfo.empty()) TESSEL_LOGI(this, "tavro stat info: %s", rtcStatInfo.c_str());
    return true;
}

// readMilestones calls this on the same bundle for the VANTEL format, and it also works by itself.
// Its own Reader writes to the same members, so whatever is read last counts.
bool TesselLogBundle::getTavroSessionLogInfo(const TesselMetricSource* player) {
    if (!isThere(player)) return false;
    Reader reader(*this, *player);
    reader.read({kRealTime});
    tavroFirstFrameTimeInfo = reader.trimmedText(MEDIA_PLAYER_OPTION_RTC_PLAY_TIMEINFO);
    return true;
}

void TesselLogBundle::fillFerrioInfo(const TesselConfig& config, const std::string& proxySession) {
    const TesselFerrio& proxy = *config.getFerrio();
    for (const auto& [member, command] : kProxyFlows) {
        const int64_t value = proxy.getStatistic(proxySession, command);
        // A negative answer changes neither the session's flow nor the play's, so it cannot lower
        // the sum.
        if (value < 0) continue;
        sessionFlows.*member = value;
        // Two sessions with 300 and 200 leave 200 in sessionFlows and 500 in playFlows. A second
        // call for the same session would count its flow twice.
        playFlows.*member += value;
    }
    // The status is stored whatever it is, while the size below keeps its former value when the
    // answer is negative.
    multipathRunningStatus = proxy.getStatistic(proxySession, FerrioWrapper::kMultipathRunningStatus);
    if (const int64_t size = proxy.getStatistic(proxySession, FerrioWrapper::kMultipathCellularFlowSize);
        size >= 0)
        multipathCellularFlowSize = size;
    // The counters above are asked for in any case, but this text only while the proxy runs and
    // with the switch at 1. Otherwise the metrics from readConnectionState stay.
    if (proxy.isStarted() && config.getCurrentSDKParam()->EnableFerrioMetrics == 1)
        ferrioMetrics = proxy.getStatisticText(proxySession, FerrioWrapper::kMetrics);
}

// Puts the redirect and the certificate's result back to their initial values, so that a session
// without a redirect does not report the previous one. Times and flows of the play stay.
void TesselLogBundle::forgetServer() {
    redirectUrl.clear();
    redirectTime = 0;
    certVerifyFailed = 0;
    certVerifyDetail.clear();
}

}  // namespace tesselplayer::module
