// The player as the one place where hosts and nodes ask for values. The panel comes first, then the tables of
// ValueRoutes; the code here is for the keys that have a rule of their own.
#include <algorithm>
#include <cstring>

#include "engine/player/AVBasePlayer.h"
#include "engine/player/JsonText.h"
#include "engine/player/TextValues.h"
#include "engine/player/core/QxPlayer.h"
#include "engine/player/core/SdkParams.h"
#include "engine/player/core/ValueRoutes.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";

constexpr int32_t kUnspecifiedColor = 2;
constexpr int32_t kMinPositionIntervalMs = 200;
constexpr int64_t kRatePeriodMs = 1000;
constexpr int32_t kRealTimePlayer = 2;
constexpr int32_t kOldestEglVersion = 2, kNewestEglVersion = 3;
// The values of key::kHostFrameSink that the audio outlet need not acknowledge.
constexpr int32_t kPictureOnlyCommands[] = {1, 3};
constexpr size_t kMaxHistoryBytes = 1024;
constexpr size_t kMaxCodecNameBytes = 127;
// The media library takes no protocols from outside, so the name stays.
constexpr char kExternalProtocolName[] = "thirdparty";

// Without the marks that a key collects on its way through the pads.
uint32_t plain(uint32_t key) { return streamKey(keyId(key), keyStream(key)); }

void appendToHistory(std::string& history, int64_t value) {
    if (history.size() > kMaxHistoryBytes) history.clear();
    if (!history.empty()) history += ',';
    history += std::to_string(value);
}

void consumeHistory(std::string& history, size_t length) {
    history.erase(0, length < history.size() && history[length] == ',' ? length + 1 : length);
}

}  // namespace

int32_t QxPlayer::getIntValueLocked(uint32_t key, int32_t defaultValue) {
    return isPlayerConfigKey(key) ? configInt(key, defaultValue) : getIntValue(key, -1);
}

int QxPlayer::setIntValueLocked(uint32_t key, int32_t value) {
    return isPlayerConfigKey(key) ? mPanel->config().setIntValue(key, value) : setIntValue(key, value);
}

int QxPlayer::setInt64Value_l(uint32_t key, int64_t value) {
    AV_LOGI(this, "setInt64Value_l, k:%d, v:%lu", key, value);
    return setInt64Value(key, value);
}

void QxPlayer::setString_l(uint32_t key, const plinthkit::String& text) {
    AV_LOGI(this, "setString_l, k:%d, %d bytes", key, static_cast<int>(text.length()));  // it may be a secret
    mPanel->setStrConfigValue(key, text);
}

std::string QxPlayer::copyPtrTextLocked(uint32_t key) {
    const Strong<AVNode> pinned = mNodes.find(route::ofPointerQuery(key));  // the text may be the node's
    const auto* text = static_cast<const char*>(getPtrValue(key));
    return text ? text : "";
}

int32_t QxPlayer::getIntValue(uint32_t key, int32_t defaultValue) {
    if (const int32_t value = mPanel->getIntValue(key, defaultValue); value != defaultValue) return value;
    const int32_t owner = route::ofIntQuery(key);
    return owner == route::kNowhere ? playerInt(key, defaultValue)
                                    : mNodes.getInt(owner, plain(key), defaultValue);
}

int32_t QxPlayer::playerInt(uint32_t key, int32_t defaultValue) {
    const uint32_t stream = keyStream(key);
    switch (keyId(key)) {
        case key::kPlayerId:
            return mLoop.handler()->id();
        case key::kNodeState:
            return getState();
        case key::kSerial:
            return mSeekSerial;
        case key::kDataSourceKind:
            return mDataSourceKind;
        case key::kPlayState:
            return mPaused;
        case key::kLooping:
            return mLooping;
        case key::kCloseRequested:
            return mCloseRequested;
        case key::kEndCode:
            return mPanel->osWrapper() ? mPanel->osWrapper()->lastErrorCode.load() : defaultValue;
        case key::kSampleRateCount:
            return std::size(kSupportedSampleRates);
        case option::kSupportedSampleFormatCount:
            return kIntegerSampleFormats;
        case key::kStereoLayout:
            return mNodes.getInt(node::kVideoOutlet, key::kSpherical, defaultValue);
        case key::kColorSpace:
        case key::kColorPrimaries:
        case key::kColorTransfer:
            return mNodes.getInt(node::kVideoDecoder, keyId(key), kUnspecifiedColor);
        case key::kRadioMode:
            return mPanel->intField(key::kRadioModeWanted) &&
                   getIntValue(streamKey(key::kHasTrack, AVSource::kAudio), 0);
        case key::kSwitchInfoId:
            return stream < mSwitchInfoIds.size() ? mSwitchInfoIds[stream].load() : defaultValue;
        case key::kRenderStarted:
            return stream < mRenderStarted.size() && mRenderStarted[stream];
        case key::kPosition:
            return mNodes.getInt(node::kBasePlayer, key::kPosition, -1);
        case key::kOutletChangesTempo:
        case key::kThreadPriorityEnabled:
        case key::kThreadPriorities:
        case key::kThreadPriorityLite:
            return 0;
        case key::kAlwaysUnknown:
            return -1;
        case option::kDuration:
            return mPanel->metrics().getIntValue(key, defaultValue);
        case option::kMaxCacheSeconds:
            return mPanel->intField(key) == -1 ? kDefaultMaxCacheSeconds : mPanel->intField(key);
        case option::kAllPlayersSilent:
            return PlayerRegistry::instance().allSilent();
        default:
            return defaultValue;
    }
}

int QxPlayer::setIntValue(uint32_t key, int32_t value) {
    if (mPanel->setIntValue(key, value) == 0) return 0;
    const auto [isKept, route] = route::ofIntSetting(key);
    if (route == route::kNowhere) return setPlayerInt(key, value);
    if (isKept) mPanel->setIntField(key, value);
    const int result = mNodes.setInt(route, plain(key), value);
    return isKept ? 0 : result;
}

int QxPlayer::setPlayerInt(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kEnableNotice: {
            std::lock_guard lock(mMutex);
            if (value >= 0 && value < std::ssize(mNoticeMask)) mNoticeMask.set(value);
            break;
        }
        case key::kHostFrameSink:
            commandOutlets(value);
            break;
        case key::kFeatureBits: {  // the second byte names a bit, the first one gives its value
            const uint32_t bits = mPanel->intField(key), bit = 1u << (value >> 8 & 31);
            mPanel->setIntField(key, value & 0xFF ? bits | bit : bits & ~bit);
            break;
        }
        case key::kEglVersion:
            if (value < kOldestEglVersion || value > kNewestEglVersion) {
                AV_LOGW(this, "egl version only 2.0 & 3.0");
                return -1;
            }
            mPanel->setIntField(key, value);
            break;
        case key::kSubtitleId:
            mPanel->setIntField(key, value);
            mLoop.post(Operation::kSwitchSubtitle, value);
            break;
        case key::kSwitchInfoId:
            if (keyStream(key) < mSwitchInfoIds.size()) mSwitchInfoIds[keyStream(key)] = value;
            break;
        case key::kUseMachTime:
            AV_LOGI(this, "setUseMachTime === %d", value);
            break;
        case key::kEditAudioGraph:
            dynamicAudioGraphEditing(value == 1);
            break;
        case option::kEnableVideoAfProcInt:
            break;
        case option::kBufferingDataOfMilliseconds:
        case option::kBufferingEndMs:
            mPanel->setIntField(option::kBufferingEndMs, value);
            if (isSwitchedOn(mPanel->config(), kSendBufferingTarget)) {
                AVCtlPack1 target(pack::kBufferingTarget, option::kBufferingDataOfMilliseconds, value);
                mNodes.write(node::kFormater, target);
            }
            break;
        case option::kAudioGraphOption:
            keepAndWrite(key, value, pack::kAudioGraphOption, {node::kAudioGraph});
            break;
        case option::kCalituneType:
            keepAndWrite(key, value, pack::kCalituneType, {node::kAudioGraph});
            break;
        case option::kEnableOptimizeLivePtsRollback:
            AV_LOGI(this, "setOptimizeLivePtsRollback:%d", value);
            mPanel->setIntField(key, value);
            for (const int32_t id : {node::kFormater, node::kVideoOutlet})
                mNodes.setInt(id, keyId(key), value);
            break;
        case option::kConsumeVideoHistory:
        case option::kConsumeAudioHistory:
            if (value < 0) break;
            mPanel->editText(
                keyId(key) == option::kConsumeVideoHistory ? key::kVideoHistory : key::kAudioHistory,
                [value](std::string& history) { consumeHistory(history, value); });
            break;
        case option::kPositionUpdateInterval:
            AV_LOGI(this, "positionUpdateInterval:%d", value);
            mPanel->setIntField(key, value > 0 ? std::max(value, kMinPositionIntervalMs) : value);
            mNodes.setInt(node::kBasePlayer, keyId(key), mPanel->intField(key));
            break;
        case option::kPreStart:
            if (!isStaged()) mPanel->setIntField(key, value != 0);
            break;
        default:
            return setThreadInt(key, value);
    }
    return 0;
}

// The settings that concern the player's threads: their priorities, their cores and their names.
int QxPlayer::setThreadInt(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case option::kThreadPriority:
            if (isSwitchedOn(mPanel->config(), kPostThreadPriority)) {
                mLoop.post(Operation::kSetThreadPriority, value);
            } else {
                applyThreadPriority(value);
            }
            break;
        case option::kThreadBindTypes:
            keepAndWrite(key, value, pack::kThreadBinding,
                         {node::kBasePlayer, node::kFormater, node::kVideoDecoder, node::kAudioDecoder,
                          node::kAudioGraph, node::kVideoOutlet, node::kAudioOutlet});
            if (configInt(option::kLooperThreadBindType)) mLoop.looper().setThreadBindType(value);
            break;
        case option::kThreadNameTag:
            mLoop.handler()->setTag(static_cast<char>(value >> 8), static_cast<char>(value));
            if (const auto& wrapper = mPanel->osWrapper()) wrapper->tag = static_cast<uint16_t>(value);
            break;
        case option::kVodPlayer:
            mPanel->setIntField(key, value);
            if (mPanel->intField(option::kEnableRtcPlay) == 0) setPlayerType(value);
            break;
        case option::kEnableRtcPlay:
            mPanel->setIntField(key, value);
            if (value > 0) setPlayerType(kRealTimePlayer);
            break;
        default:
            return -1;
    }
    return 0;
}

void QxPlayer::keepAndWrite(uint32_t key, int32_t value, int32_t packCode,
                            std::initializer_list<int32_t> ids) {
    mPanel->setIntField(key, value);
    AVCtlPack1 pack(packCode, keyId(key), value);
    for (const int32_t id : ids) mNodes.write(id, pack);
}

// It shows in the names of the player's threads.
void QxPlayer::setPlayerType(int32_t type) {
    mLoop.handler()->setLoopKind(type);
    if (const auto& wrapper = mPanel->osWrapper()) wrapper->playerType = type;
}

// The host is told when the outlets have acknowledged.
void QxPlayer::commandOutlets(int32_t value) {
    {
        std::lock_guard lock(mMutex);
        mOutletCommand = value;
        mOutletsAcknowledged[kVideo] = !mNodes.has(node::kVideoOutlet);
        mOutletsAcknowledged[kAudio] =
            !mNodes.has(node::kAudioOutlet) || std::ranges::count(kPictureOnlyCommands, value) > 0;
    }
    for (const int32_t id : {node::kVideoOutlet, node::kAudioOutlet})
        mNodes.setInt(id, key::kHostFrameSink, value);
}

int64_t QxPlayer::getInt64Value(uint32_t key, int64_t defaultValue) {
    if (const int64_t value = mPanel->getInt64Value(key, defaultValue); value != defaultValue) return value;
    const int32_t owner = route::ofInt64Query(key);
    return owner == route::kNowhere ? playerInt64(key, defaultValue)
                                    : mNodes.getInt64(owner, plain(key), defaultValue);
}

int64_t QxPlayer::playerInt64(uint32_t key, int64_t defaultValue) {
    switch (const uint32_t id = keyId(key)) {
        case key::kBytesLoaded: {
            const int64_t bytes = mNodes.getInt64(node::kFormater, id);
            return bytes != 0 ? bytes : mNetwork.downloadedBytes();
        }
        case key::kFirstVideoPacketReadTime:
        case key::kFirstAudioPacketReadTime:
        case key::kFirstVideoPacketTime:
        case key::kFirstAudioPacketTime:
        case key::kCachedVideoMs:
        case key::kCachedAudioMs:
        case key::kNewestPts:
        case key::kFirstVideoPts:
        case key::kFirstAudioPts:
            return mNodes.getInt64(node::kFormater, id);
        case key::kFirstVideoDecodedTime:
            return mNodes.getInt64(node::kVideoDecoder, id);
        case key::kFirstAudioDecodedTime:
            return mNodes.getInt64(node::kAudioDecoder, id);
        case option::kDownloadMarkTime:
            return mNetwork.lastDownloadTime();
        default:
            return mNetwork.trackTime(key).value_or(defaultValue);
    }
}

int QxPlayer::setInt64Value(uint32_t key, int64_t value) {
    if (mPanel->setInt64Value(key, value) == 0 || mNetwork.setTrackTime(key, value)) return 0;
    const uint32_t id = keyId(key);
    if (id != key::kVideoHistory && id != key::kAudioHistory) return -1;
    mPanel->editText(id, [value](std::string& history) { appendToHistory(history, value); });
    return 0;
}

int QxPlayer::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (mPanel->setFloatValue(key, data, size) == 0) return 0;
    if (!data) return -1;
    if (float value; size == sizeof(value)) {
        memcpy(&value, data, size);
        if (setPlayerFloat(keyId(key), value) == 0) return 0;
    }
    return setPlayerBytes(keyId(key), {static_cast<const char*>(data), size});
}

int QxPlayer::setPlayerFloat(uint32_t key, float value) {
    const auto keepAndPass = [&](int32_t id) {
        mPanel->setFloatField(key, value);
        mNodes.setFloat(id, key, &value, sizeof(value));
        return 0;
    };
    switch (key) {
        case key::kSpeed:
        case key::kCatchUpPlaySpeed:
            return setPlaySpeed(key, value);
        case option::kAudioLoudnessStrategy3ShorttermLoudness:
        case option::kAudioLoudnessStrategy3MomentaryLoudness:
        case option::kAudioLoudnessStrategy3WindowLoudness:
            return keepAndPass(node::kAudioGraph);
        case option::kCatchupSpeed:
        case option::kSlowPlaySpeed:
            return keepAndPass(node::kBasePlayer);
        default:
            return -1;
    }
}

int QxPlayer::setPlayerBytes(uint32_t key, std::string_view bytes) {
    const auto pass = [&](int32_t id) { return mNodes.setFloat(id, key, bytes.data(), bytes.size()); };
    switch (key) {
        case key::kFormaterData1:
        case key::kFormaterData2:
        case option::kTavroAbrFunctionCall:
            return pass(node::kFormater);
        case option::kAudioStereoPlaybackParameterUpdated:
            mPanel->setStrConfigValue(key, {bytes.data(), bytes.size()});
            return pass(node::kAudioGraph);
        case option::kAudioEffectParameters:
            return pass(node::kAudioGraph);
        case key::kQuicParams:
        case key::kMirvParams:
        case key::kHttpParams:
        case key::kCmafParams:
            return parseSDKParams(*this, *mPanel, key, bytes);
        case key::kSubtitlePath:
            return setSubtitlePath(bytes);
        case key::kAdditionalSubtitle:
            return setAddtionSubtitleInfo(bytes);
        case key::kMediaId:
            return setMediaId(bytes);
        case option::kPrivCodecName:
            return setPrivateCodecName(bytes);
        default:
            return -1;
    }
}

// A digit that picks one of two names, a separator, and the name. The first one given stays.
int QxPlayer::setPrivateCodecName(std::string_view text) {
    constexpr size_t kPrefixBytes = 2;
    if (text.size() < kPrefixBytes || (text[0] != '0' && text[0] != '1')) return -1;
    const std::string_view given = text.substr(kPrefixBytes);
    if (given.size() > kMaxCodecNameBytes) return -1;
    mPanel->editText(text[0] == '0' ? key::kPrivateCodecName : key::kPrivateCodecName2,
                     [&](std::string& name) {
                         if (name.empty()) name = given;
                     });
    return 0;
}

int QxPlayer::getFloatValue(uint32_t key, void* out, size_t size) {
    if (mPanel->getFloatValue(key, out, size) == 0) return 0;
    if (!out || size != sizeof(float)) return -1;
    const uint32_t id = keyId(key);
    const auto ask = [&](int32_t nodeId, float otherwise) {
        const Strong<AVNode> node = mNodes.find(nodeId);
        return node ? floatValue(*node, id | kKeyLocalOnly, otherwise) : otherwise;
    };
    float value;
    switch (id) {
        case key::kVolume:
            value = ask(node::kAudioOutlet, 0);
            break;
        case key::kRenderFps:
            value = ask(node::kVideoOutlet, -1);
            // An outlet that has been stopped keeps its last rate.
            if (value > 0 &&
                av_gettime_wallclock_ms() - mPanel->metrics().getInt64Value(option::kLastVideoRenderTime, 0) >
                    kRatePeriodMs)
                value = 0;
            break;
        case key::kContainerFps:
            value = ask(node::kVideoOutlet, 0);
            break;
        case key::kNetworkSpeed:
        case key::kNetworkSpeedMean:
        case key::kNetworkSpeedDeviation:
        case key::kNetworkSpeedFilteredDeviation:
            value = mNetwork.speedStatistic(id);
            break;
        default:
            return -1;
    }
    memcpy(out, &value, size);
    return 0;
}

void* QxPlayer::getPtrValue(uint32_t key) {
    if (void* value = mPanel->getPtrValue(key)) return value;
    if (keyId(key) == key::kExternalProtocolName) return const_cast<char*>(kExternalProtocolName);
    if (keyId(key) == key::kSeekTimingText) return lendText(seekTimingText());
    const Strong<AVNode> node = mNodes.find(route::ofPointerQuery(key));
    return node ? node->getPtrValue(plain(key) | kKeyLocalOnly) : nullptr;
}

int QxPlayer::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (mPanel->getStringValue(key, out) == 0) return 0;
    if (keyId(key) == key::kStatisticsText) {
        *out = makeStrong<RefStr>(writeJson(mExternInfo.statistics()));
        return 0;
    }
    const Strong<AVNode> node = mNodes.find(route::ofStringQuery(key));
    return node ? node->getStringValue(plain(key) | kKeyLocalOnly, out) : -1;
}

int QxPlayer::getRefValue(uint32_t key, RefDyn* out) {
    switch (keyId(key)) {
        case key::kWindow:
            out->assign(mWindows.window().get());
            return 0;
        case key::kWindowOrSet:
            out->assign(mWindows.windowOrSet().get());
            return 0;
        case key::kWindowSet:
            out->assign(mWindows.set().get());
            return 0;
        case key::kThreadFactory:
            out->assign(mThreadFactory.get());
            return 0;
        case key::kHandler:
            out->assign(mLoop.handler().get());
            return 0;
        default:
            return mPanel->getRefValue(key, out);
    }
}

}  // namespace com::zq::qxm::player
