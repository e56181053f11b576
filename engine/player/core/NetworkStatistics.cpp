#include "engine/player/core/NetworkStatistics.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "engine/player/JsonText.h"
#include "engine/player/core/QxPlayer.h"
#include "engine/player/core/SampleWindow.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";
constexpr int32_t kTracks = 3;
constexpr int32_t kRateWindowMs = 2000;
constexpr int32_t kDefaultMaxBitsPerSecond = 1 << 30, kDefaultSampleSpanMs = 30000;
constexpr size_t kMaxAddressBytes = 132;
constexpr uint32_t kNoKey = 0;

// The values of option::kEnableFlvTagBasedSpeed.
enum SpeedSource : int32_t { kFromFlvTags = 1, kFromSampleWindow = 2, kFromTransport = 3 };
// The values of the metric option::kPlayerDbeugState.
enum ConnectionState : int32_t { kSame = 0, kResolving = 1, kConnecting = 2, kConnected = 3, kReceiving = 4 };

constexpr uint32_t kTrackTimeKeys[] = {
    key::kHttpOpenStartTime, key::kTransportOpenStartTime, key::kSocketCreatedTime,
    key::kConnectedTime,     key::kFirstByteTime,          key::kDnsStartTime,
    key::kRequestSentTime,   key::kResponseReadTime,       key::kTransportTime};

// Reports of networkInfoCallBack that are stored as they come: a type and its key.
enum Condition { kAlways, kNotNegative };
struct NumberReport {
    int32_t type;
    uint32_t key;
    Condition condition = kNotNegative;
};
constexpr NumberReport kIntReports[] = {
    {NetworkInfo::kCertVerifyResult, key::kCertVerifyFailed, kAlways},
    {NetworkInfo::kQuicOpenResult, key::kQuicOpenResult, kAlways},
    // Figures of other transports, which mean nothing to the engine and so have no names.
    {2012, 966},
    {2013, 968},
    {2014, 969},
    {2019, 967},
    {4017, 735},
    {5001, 743},
};
constexpr NumberReport kInt64Reports[] = {
    {NetworkInfo::kAudioLiveOpenTime, key::kAudioLiveOpenTime},
    {NetworkInfo::kVideoLiveOpenTime, key::kVideoLiveOpenTime},
    {NetworkInfo::kAudioLiveConnectTime, key::kAudioLiveConnectTime},
    {NetworkInfo::kVideoLiveConnectTime, key::kVideoLiveConnectTime},
    {NetworkInfo::kAudioCachedCount, key::kAudioCachedCount},
    {NetworkInfo::kVideoCachedCount, key::kVideoCachedCount},
    {NetworkInfo::kVideoHistory, key::kVideoHistory, kAlways},
    {NetworkInfo::kAudioHistory, key::kAudioHistory, kAlways},
    {NetworkInfo::kCacheOpenStartTime, key::kCacheOpenStartTime},
    {NetworkInfo::kCacheOpenEndTime, key::kCacheOpenEndTime},
    {NetworkInfo::kCacheReadEndTime, key::kCacheReadEndTime},
    {NetworkInfo::kLiveOpenStartTime, key::kLiveOpenStartTime},
    {NetworkInfo::kLiveOpenEndTime, key::kLiveOpenEndTime},
    {NetworkInfo::kLiveFirstPacketTime, key::kLiveFirstPacketTime},
};
constexpr NumberReport kTextReports[] = {
    {NetworkInfo::kServerInfo, key::kServerInfo},
    {NetworkInfo::kRedirectUrl, key::kRedirectUrl},
    {NetworkInfo::kResponseHeaders, key::kResponseHeaders},
    // Texts of other transports, likewise.
    {2006, 687},
    {2011, 695},
    {2015, 970},
    {2016, 971},
    {2017, 972},
    {2018, 973},
    {2020, 1048},
    {4013, 733},
    {4016, 734},
};

// Reports whose text names the track.
struct PairReport {
    int32_t type;
    uint32_t videoKey, audioKey;
    bool takesAllTracks;
};
constexpr PairReport kPairReports[] = {
    {NetworkInfo::kSegmentOpenTime, key::kVideoSegmentOpenTime, key::kAudioSegmentOpenTime, false},
    {NetworkInfo::kSegmentConnectTime, key::kVideoSegmentConnectTime, key::kAudioSegmentConnectTime, false},
    {NetworkInfo::kSegmentReadTime, key::kVideoSegmentReadTime, key::kAudioSegmentReadTime, false},
    {NetworkInfo::kSegmentFlag, key::kVideoSegmentFlag, key::kAudioSegmentFlag, false},
    {NetworkInfo::kQuicConfigCached, key::kVideoQuicConfigCached, key::kAudioQuicConfigCached, true},
    {NetworkInfo::kQuicHelloCount, key::kVideoQuicHelloCount, key::kAudioQuicHelloCount, true},
    {NetworkInfo::kHttpVersion, key::kVideoHttpVersion, key::kAudioHttpVersion, true},
};

// The steps of a connection, as socket events and as reports.
struct Moment {
    SocketEvent event;
    int32_t reportType;
    uint32_t trackKey, allTracksKey;
    ConnectionState state;
};
constexpr int32_t kNoReport = -1;
constexpr Moment kMoments[] = {
    {SocketEvent::kOpenBegun, kNoReport, key::kHttpOpenStartTime, kNoKey, kSame},
    {SocketEvent::kTransportBegun, kNoReport, key::kTransportOpenStartTime, kNoKey, kSame},
    {SocketEvent::kResolveBegun, NetworkInfo::kResolveBegunTime, key::kDnsStartTime, kNoKey, kResolving},
    {SocketEvent::kSocketCreated, kNoReport, key::kSocketCreatedTime, kNoKey, kConnecting},
    {SocketEvent::kConnected, NetworkInfo::kConnectedTime, key::kConnectedTime, key::kAllConnectedTime,
     kConnected},
    {SocketEvent::kFirstByte, NetworkInfo::kFirstByteTime, key::kFirstByteTime, key::kAllFirstByteTime,
     kReceiving},
    {SocketEvent::kRequestSent, NetworkInfo::kRequestSentTime, key::kRequestSentTime,
     key::kAllRequestSentTime, kSame},
    {SocketEvent::kResponseRead, NetworkInfo::kResponseReadTime, key::kResponseReadTime,
     key::kAllResponseReadTime, kSame},
    {SocketEvent::kRedirected, kNoReport, key::kRedirectTime, kNoKey, kSame},
};

template <class Row, size_t N, class Field>
const Row* findRow(const Row (&rows)[N], Field Row::*field, Field value) {
    const Row* row = std::ranges::find(rows, value, field);
    return row == rows + N ? nullptr : row;
}

bool isTrack(int32_t index) { return index >= 0 && index < kTracks; }

int32_t trackIn(std::string_view info) {
    int32_t track = 0;
    std::from_chars(info.data(), info.data() + info.size(), track);
    return track;
}

int64_t costMs(int64_t beginMs, int64_t endMs) {
    return beginMs > 0 && endMs >= beginMs ? endMs - beginMs : -1;
}

}  // namespace

NetworkStatistics::NetworkStatistics(QxPlayer& player, AVInteractionPanel& panel, PlayerLoop& loop)
    : mPlayer(player), mPanel(panel), mLoop(loop) {}

void NetworkStatistics::beginPlay() {
    if (mPanel.intField(option::kEnableFlvTagBasedSpeed) == kFromSampleWindow) {
        const AVConfig& config = mPanel.config();
        SampleWindow::instance().configure(
            config.getIntValue(option::kBandwidthEstimationLowerBoundInBitsPerSecond, 0),
            config.getIntValue(option::kBandwidthEstimationUpperBoundInBitsPerSecond,
                               kDefaultMaxBitsPerSecond),
            config.getIntValue(option::kBandwidthEstimationWindowLengthInMilliseconds, kDefaultSampleSpanMs));
    }
    std::lock_guard lock(mMutex);
    mByteRate.reset(kRateWindowMs);
    if (mPanel.intField(option::kStallMetricsEnableDownloadStall) == 1)
        mDownloadStall.init(mPanel.intField(option::kStallMetricsDownloadStallThreshold));
}

void NetworkStatistics::reset() {
    for (const uint32_t key :
         {key::kRedirectTime, key::kAllConnectedTime, key::kAllFirstByteTime, key::kAllRequestSentTime,
          key::kAllResponseReadTime, key::kManifestOpenTime, key::kManifestOpenedTime, key::kManifestReadTime,
          key::kAudioLiveOpenTime, key::kVideoLiveOpenTime, key::kAudioLiveConnectTime,
          key::kVideoLiveConnectTime, key::kAudioCachedCount, key::kVideoCachedCount}) {
        mPanel.setInt64Field(key, 0);
    }
    mPanel.setText(key::kVideoHistory, "");
    mPanel.setText(key::kAudioHistory, "");
    mDownloadedBytes = 0;
    mAbrRecordCount = 0;
    std::lock_guard lock(mMutex);
    mTrackTimes.clear();
}

bool NetworkStatistics::setTrackTime(uint32_t key, int64_t timeMs) {
    if (std::ranges::count(kTrackTimeKeys, keyId(key)) == 0 || !isTrack(keyStream(key))) return false;
    std::lock_guard lock(mMutex);
    mTrackTimes[streamKey(keyId(key), keyStream(key))] = timeMs;
    return true;
}

std::optional<int64_t> NetworkStatistics::trackTime(uint32_t key) const {
    // The start of name resolution has a key for each track, whatever track the caller adds to it.
    if (keyId(key) == key::kDnsStartTime) key = streamKey(key::kDnsStartTime, AVSource::kVideo);
    if (keyId(key) == key::kAudioDnsStartTime) key = streamKey(key::kDnsStartTime, AVSource::kAudio);
    if (std::ranges::count(kTrackTimeKeys, keyId(key)) == 0 || !isTrack(keyStream(key))) return std::nullopt;
    std::lock_guard lock(mMutex);
    const auto found = mTrackTimes.find(streamKey(keyId(key), keyStream(key)));
    return found == mTrackTimes.end() ? 0 : found->second;
}

float NetworkStatistics::speedStatistic(uint32_t key) const {
    const int32_t source = mPanel.intField(option::kEnableFlvTagBasedSpeed);
    if (key == key::kNetworkSpeed && source == kFromFlvTags)
        return mPanel.floatField(key::kFlvTagSpeed) * 1000;
    if (key == key::kNetworkSpeed && source == kFromTransport) return mPanel.floatField(key::kTransportSpeed);
    if (source != kFromSampleWindow) return SampleWindow::kUnknown;

    const SampleWindow& samples = SampleWindow::instance();
    switch (const int64_t nowMs = av_gettime_ms(); key) {
        case key::kNetworkSpeed:
            return samples.latest(nowMs);
        case key::kNetworkSpeedMean:
            return samples.mean(nowMs);
        case key::kNetworkSpeedDeviation:
            return samples.deviation(nowMs);
        default:
            return samples.filteredDeviation(nowMs);
    }
}

void NetworkStatistics::networkInfoCallBack(int32_t type, int64_t value, const char* info) {
    if (!mPlayer.isActive()) return;
    storeReport(type, value, info);
    if (type == NetworkInfo::kTransportSpeed) mPanel.setFloatField(key::kTransportSpeed, value / 1000.0f);
    if (!info) return;

    switch (type) {
        case NetworkInfo::kCertVerifyResult:
            mPanel.setText(key::kCertVerifyDetail, info);
            break;
        case NetworkInfo::kTransportReport:
            mLoop.notifyText(notice::kTransportReport, info);
            break;
        case NetworkInfo::kTransportEvent:
            mLoop.notifyText(notice::kTransportEvent, info);
            break;
        case NetworkInfo::kTransportError:
            if (value < 0) break;
            mPanel.setIntField(key::kTransportErrorCode, value);
            mPanel.setText(key::kTransportErrorText, info);
            break;
        case NetworkInfo::kBufferLevelQuery: {
            const int64_t levels[] = {mPlayer.getInt64Value(key::kCachedAudioMs, -1),
                                      mPlayer.getInt64Value(key::kCachedVideoMs, -1),
                                      mPlayer.getInt64Value(key::kDecodedAudioMs, -1),
                                      mPlayer.getInt64Value(key::kDecodedVideoMs, -1)};
            memcpy(const_cast<char*>(info), levels, sizeof(levels));
            break;
        }
        default:
            storeTrackReport(type, value, info);
    }
}

void NetworkStatistics::storeReport(int32_t type, int64_t value, const char* info) {
    const auto accepts = [value](const NumberReport* row) {
        return row && (value >= 0 || row->condition == kAlways);
    };
    if (const auto* row = findRow(kIntReports, &NumberReport::type, type); accepts(row)) {
        mPlayer.setIntValue(row->key, value);
    }
    if (const auto* row = findRow(kInt64Reports, &NumberReport::type, type); accepts(row)) {
        mPlayer.setInt64Value_l(row->key, value);
    }
    if (const auto* row = findRow(kTextReports, &NumberReport::type, type); row && info && *info) {
        mPanel.setText(row->key, info);
    }
}

void NetworkStatistics::storeTrackReport(int32_t type, int64_t value, const char* info) {
    if (const Moment* moment = findRow(kMoments, &Moment::reportType, type); moment && type != kNoReport) {
        storeMoment(moment->trackKey, moment->allTracksKey, trackIn(info), value);
    } else if (type == NetworkInfo::kResolvedTime) {
        storeResolvedTime(trackIn(info), value);
    } else if (type == NetworkInfo::kTransportTime) {
        storeMoment(key::kTransportTime, key::kAllTracksTransportTime, trackIn(info), value);
    } else if (type == NetworkInfo::kConnectionReused && value >= 0) {
        const int32_t track = trackIn(info);
        if (track == AVSource::kVideo || track == kAllTracks)
            mPanel.metrics().setIntValue(option::kHttp2Reused, value);
        if (track == AVSource::kAudio || track == kAllTracks)
            mPanel.metrics().setIntValue(option::kPerPlayState, value);
    } else if (const PairReport* pair = findRow(kPairReports, &PairReport::type, type); pair && value >= 0) {
        if (type == NetworkInfo::kSegmentFlag && value > 1) return;
        const auto store = [&](uint32_t key) {
            if (mPanel.setInt64Value(key, value) != 0) mPanel.setIntValue(key, value);
        };
        const int32_t track = trackIn(info);
        const bool both = pair->takesAllTracks && track == kAllTracks;
        if (both || track == AVSource::kVideo) store(pair->videoKey);
        if (both || track == AVSource::kAudio) store(pair->audioKey);
    }
}

void NetworkStatistics::storeMoment(uint32_t trackKey, uint32_t allTracksKey, int32_t track, int64_t timeMs) {
    if (isTrack(track)) {
        mPlayer.setInt64Value_l(streamKey(trackKey, track), timeMs);
    } else if (track == kAllTracks) {
        if (allTracksKey != kNoKey) mPlayer.setInt64Value_l(allTracksKey, timeMs);
    } else if (track != kNoTrack) {
        AV_LOGW(&mPlayer, "error user_flag: %d", track);
    }
}

void NetworkStatistics::storeResolvedTime(int32_t track, int64_t timeMs) {
    if (isTrack(track)) {
        mPanel.metrics().setInt64Value(streamKey(option::kHostResolvedTime, track), timeMs);
    } else if (track == kAllTracks) {
        mPanel.metrics().setInt64Value(option::kAllHostsResolvedTime, timeMs);
    } else if (track != kNoTrack) {
        AV_LOGW(&mPlayer, "error user_flag: %d", track);
    }
}

void NetworkStatistics::infoTextCallback(const char* address, int32_t index) {
    if (!mPlayer.isActive() || index == kNoTrack || !address || !*address) return;
    std::string_view text = address;
    if (text.size() > kMaxAddressBytes) text = text.substr(0, kMaxAddressBytes - 1);
    mPanel.metrics().setTextOnce(option::kHostIpAddr, text);
    storeResolvedTime(index, av_gettime_wallclock_ms());
}

void NetworkStatistics::socketLogCallback(SocketEvent event, int32_t index) {
    if (!mPlayer.isActive() || index == kNoTrack) return;
    const int64_t nowMs = av_gettime_wallclock_ms();
    AVMetrics& metrics = mPanel.metrics();
    if (const Moment* moment = findRow(kMoments, &Moment::event, event)) {
        storeMoment(moment->trackKey, moment->allTracksKey, index, nowMs);
        if (moment->state != kSame && isTrack(index))
            metrics.setIntValue(option::kPlayerDbeugState, moment->state);
        return;
    }
    using enum SocketEvent;
    switch (event) {
        case kResolved:
            storeResolvedTime(index, nowMs);
            break;
        case kTcpFastOpened:
            metrics.setIntValue(option::kTcpFastOpenSuccess, 1);
            break;
        case kConnectError:
        case kSendError:
        case kReceiveError:
            metrics.setIntValue(option::kSocketErrType,
                                static_cast<int32_t>(event) - static_cast<int32_t>(kConnectError));
            metrics.setIntValue(option::kSocketErrCode, index);
            break;
        case kManifestOpenBegun:
            mPanel.setInt64Field(key::kManifestOpenTime, nowMs);
            break;
        case kManifestOpened:
            mPanel.setInt64Field(key::kManifestOpenedTime, nowMs);
            break;
        case kManifestRead:
            mPanel.setInt64Field(key::kManifestReadTime, nowMs);
            break;
        case kManifestRetries:
            mPanel.setIntField(key::kManifestRetries, index);
            break;
        case kQuicConfigCached:
        case kQuicConfigNotCached:
            mPanel.setIntField(key::kVideoQuicConfigCached, event == kQuicConfigCached);
            break;
        case kQuicHelloCount:
            mPanel.setIntField(key::kVideoQuicHelloCount, index);
            break;
        case kQuicOpenResult:
            mPanel.setIntField(key::kQuicOpenResult, index);
            break;
        case kQuicReceiveBuffer:
            mPanel.setIntField(key::kQuicReceiveBuffer, index);
            break;
        case kHttp2StartCost:
            mPanel.setIntField(key::kHttp2StartCost, index);
            break;
        case kHttp2Reused:
            metrics.setIntValue(option::kHttp2Reused, index);
            break;
        default:
            break;
    }
}

void NetworkStatistics::dataCallback(int32_t kind, int64_t bytes) {
    if (kind != kDownloadedData || !mPlayer.isActive()) return;
    {
        std::lock_guard lock(mMutex);
        mByteRate.add(static_cast<int>(std::min<int64_t>(bytes, INT32_MAX)));
    }
    mDownloadedBytes += bytes;
    if (const auto callback =
            reinterpret_cast<DownloadCallback>(mPanel.getPtrValue(key::kDownloadCallback))) {
        callback(0, 0, bytes, 0);
    }
    updateAndNotifyDownloadStall();
}

void NetworkStatistics::updateAndNotifyDownloadStall() {
    if (mPanel.intField(option::kStallMetricsEnableDownloadStall) != 1) return;
    std::unique_lock lock(mMutex);
    mDownloadStall.restart();
    if (!mDownloadStall.hasStalled()) return;
    const int64_t gapMs = mDownloadStall.gap();
    AV_LOGI(&mPlayer, "stall metrics, download stall, time %ld, threshold: %d", gapMs,
            mDownloadStall.threshold());
    lock.unlock();
    mLoop.notify(notice::kDownloadStallMetric, static_cast<int32_t>(gapMs));
}

int64_t NetworkStatistics::downloadSpeed() {
    std::lock_guard lock(mMutex);
    return mByteRate.currentRate();
}

void NetworkStatistics::seiNotifyCallback(AVBuffer* pack, int32_t seiType) {
    if (packCode(*pack) != pack::kLibrarySei) {
        pack->release();
        return;
    }
    mLoop.postMessage(MessageKind::kNotify, notice::kLibrarySei, seiType & 0xFF, pack);
}

void NetworkStatistics::reportAbrSwitch(const AbrSwitchReport& report) {
    const int32_t wasAvailable = mPanel.intField(key::kVideoStreamAvailable);
    if (report.videoStreamAvailable >= 0 && report.videoStreamAvailable != wasAvailable) {
        if (wasAvailable == 0) mPanel.setIntField(option::kVideoUnavailableMode, 0);
        mPanel.setIntField(key::kVideoStreamAvailable, report.videoStreamAvailable);
    }

    const auto value = [this](uint32_t key) { return mPlayer.getInt64Value(key, 0); };
    Json::Value json;
    json["identifier"] = report.identifier;
    json["result"] = report.result;
    json["switch_count"] = report.switchCount;
    json["source_resolution"] = report.sourceResolution;
    json["target_resolution"] = report.targetResolution;
    json["req_params"] = report.requestParameters;
    json["source_bitrate"] = report.sourceBitrate;
    json["target_bitrate"] = report.targetBitrate;
    json["switch_cost"] = report.switchCostMs;
    json["close_io_cost"] = report.closeIoCostMs;
    json["tran_connect_cost"] =
        costMs(mPanel.metrics().getInt64Value(option::kHostResolvedTime, 0), value(key::kConnectedTime));
    json["tran_first_packet_cost"] = costMs(value(key::kConnectedTime), value(key::kFirstByteTime));
    json["find_stream_info_cost"] = report.findStreamInfoCostMs;
    json["prev_audio_buffer_time"] = value(option::kAudioBufferBeforeSwitch);
    json["prev_video_buffer_time"] = value(option::kVideoBufferBeforeSwitch);
    json["cur_audio_buffer_time"] = value(key::kCachedAudioSpanMs);
    json["cur_video_buffer_time"] = value(key::kCachedVideoSpanMs);
    json["request_cdn_cached"] = mPanel.intField(key::kVideoHitCdnCache);
    json["request_time_to_source"] = mPanel.intField(key::kVideoTimeToSource);
    json["request_time_for_cdn"] = mPanel.intField(key::kVideoTimeForCdn);
    json["cur_download_speed"] = downloadSpeed() * 8 / 1000;  // kbit/s
    json["video_pts_gap"] = report.videoPtsGapMs;
    json["prev_pts_based_buffer"] = value(key::kPtsBufferBeforeSwitch);
    json["cur_pts_based_buffer"] = value(key::kNewestPts) - value(key::kAudioPts);
    mLoop.notifyText(notice::kAbrSwitchReport, writeJson(json));
}

void NetworkStatistics::reportAbrRecord(std::string_view text) {
    const auto callback = reinterpret_cast<AbrRecordCallback>(mPanel.getPtrValue(key::kAbrRecordCallback));
    const auto trait = mPanel.traits().get<AVLiveAbrCallback>();
    if ((!callback && !trait) || mAbrRecordCount >= mPanel.intField(option::kAbrDecisionInfoRecordMaxCount))
        return;
    ++mAbrRecordCount;
    const int64_t elapsedMs = av_gettime_wallclock_ms() - mPlayer.getInt64Value(key::kAbrStartTime, 0);
    if (callback) {
        callback(&mPanel.osWrapper(), elapsedMs, std::string(text).c_str());
    } else {
        trait->onAbrRecord(elapsedMs, text);
    }
}

std::string NetworkStatistics::queryAbrText(const void* input) {
    const auto callback = reinterpret_cast<AbrQueryCallback>(mPanel.getPtrValue(key::kAbrQueryCallback));
    return callback ? callback(&mPanel.osWrapper(), input) : "";
}

void* NetworkStatistics::getPtrValueLocked(uint32_t key) { return mPlayer.getPtrValue(key); }

int64_t NetworkStatistics::getInt64ValueLocked(uint32_t key, int64_t defaultValue) {
    return mPlayer.getInt64Value(key, defaultValue);
}

int NetworkStatistics::getFloatValueLocked(uint32_t key, void* out, size_t size) {
    return mPlayer.getFloatValue(key, out, size);
}

}  // namespace com::zq::qxm::player
