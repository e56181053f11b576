#include "api/PlayerProperties.h"

#include <algorithm>
#include <numeric>

#include "api/HostTexts.h"
#include "module/net/TesselFerrio.h"
#include "module/stream/TesselSecrets.h"

namespace tesselplayer::orvane {

using namespace module;
using base::TesselJSONObject;
using Player = PlayerContext;
using Text = const std::string&;

bool isKey(std::string_view key, std::string_view name) { return key.ends_with(name); }

namespace {

template <class Row, size_t N>
const Row* findRow(const Row (&table)[N], std::string_view key) {
    const Row* row = std::ranges::find_if(table, [&](const Row& row) { return isKey(key, row.name); });
    return row != std::end(table) ? row : nullptr;
}

void toggleTextureRender(Player& p, int32_t value) {
    if (value == p.properties().getInt("SarnexKeySetOpenTextureRender", 0)) return;
    const bool isOn = value == 1;
    TESSEL_LOGD(p.id, "%s video after processor", isOn ? "enable" : "disable");
    p.properties().getters.setInt("SarnexKeyGetEnableTextureRender", value);
    p.lockReport()->player.dynamicOpenTextureRender = isOn;
    p.mediaPlayer->setHostOption(MEDIA_PLAYER_OPTION_ENABLE_VIDEO_AF_PROC_INT, isOn);
}

void setAudioSoftGain(Player& p, int32_t gain) {
    const auto settings = p.settings();
    int32_t enable = p.properties().getInt("SarnexKeySetAudioSoftGainEnable", 0);
    if (settings->AudioSoftGainEnable.hasValue()) {
        enable = settings->AudioSoftGainEnable;
        TESSEL_LOGD(p.id, "[live_audio] sdk param audio soft gain enable: %d", enable);
    }
    if (enable != 1) return p.mediaPlayer->forgetHostOption(MEDIA_PLAYER_OPTION_AUDIO_SOFT_GAIN);
    TESSEL_LOGD(p.id, "[live_audio] audio soft gain enable: %d, gain: %d", enable, gain);
    p.mediaPlayer->setHostOption(MEDIA_PLAYER_OPTION_AUDIO_SOFT_GAIN, gain);
}

// For the running engine, the next preparation and the reports.
void setFrameDropping(Player& p, const char* member, const TesselOptionKey& option,
                      int32_t TesselLoggerPropertyBundle::Player::*reported, int32_t value) {
    p.properties().setJSON("SarnexKeySetDropFrameConfig", TesselJSONObject().put(member, value).toString());
    p.mediaPlayer->setHostOption(option, value);
    p.lockReport()->player.*reported = value;
}

using Reported = TesselLoggerPropertyBundle::Player;
enum Registry { kStored, kNotStored };

constexpr struct {
    const char* name;
    Registry registry;
    void (*act)(Player&, int32_t);
} kIntSetters[] = {
    {"SarnexKeySetRoomState", kNotStored, [](Player& p, int32_t value) { p.logger().setRoomState(value); }},
    {"SarnexKeySetOpenTextureRender", kStored, toggleTextureRender},
    {"SarnexKeySetAudioSoftGain", kStored, setAudioSoftGain},
    {"SarnexKeySetVoice", kNotStored, [](Player& p, int32_t value) { p.state.voiceType = value; }},
    {"SarnexKeySetDummyAudioSleep", kStored,
     [](Player& p, int32_t value) {
         p.onceConfig.setIntOption(MEDIA_PLAYER_OPTION_DUMMY_VOICE_SLEEP, value,
                                   TesselPlayerOnceConfig::kPriority);
     }},
    {"SarnexKeySetTimeShift", kNotStored,
     [](Player& p, int32_t value) { p.config->setTimeShift(value, false); }},
    {"SarnexKeySetBackgroundStatus", kStored,
     [](Player& p, int32_t value) {
         p.lockReport()->player.isBackground = value;
         p.mediaPlayer->setHostOption(MEDIA_PLAYER_OPTION_BACKGROUND_STATUS, value);
     }},
    {"SarnexKeySetEnableDropFrameByUser", kStored,
     [](Player& p, int32_t value) {
         setFrameDropping(p, "enable", MEDIA_PLAYER_OPTION_DROP_FRAME_BY_USER, &Reported::enableDropFrame,
                          value == 1);
     }},
    {"SarnexKeySetDropFrameRate", kStored,
     [](Player& p, int32_t value) {
         setFrameDropping(p, "dropFrameRate", MEDIA_PLAYER_OPTION_DROP_FRAME_RATE, &Reported::dropFrameRate,
                          value);
     }},
    {"SarnexKeySetDropFrameMinFps", kStored,
     [](Player& p, int32_t value) {
         setFrameDropping(p, "dropFrameMinFps", MEDIA_PLAYER_OPTION_DROP_FRAME_MIN_FPS,
                          &Reported::dropFrameMinFps, value);
     }},
    {"SarnexKeySetPreplayShow", kStored,
     [](Player& p, int32_t value) { p.lockReport()->setPreplayShow(value); }},
    {"SarnexKeySetDynamicThreadPriorityValue", kStored,
     [](Player& p, int32_t value) {
         p.mediaPlayer->setHostOption(MEDIA_PLAYER_OPTION_DYNAMIC_THREAD_PRIORITY_VALUE, value);
     }},
    {"SarnexKeySetPreviewStatus", kStored,
     [](Player& p, int32_t value) {
         p.ferrio().setPreviewStatus(value == 1);
         p.logger().onPreviewStatusChanged(value);
     }},
};

// None of these is stored.
constexpr struct {
    const char* name;
    void (*act)(Player&, Text);
} kTextSetters[] = {
    {"SarnexKeySetCommonTag", [](Player& p, Text value) { p.lockReport()->setCommonTag(value); }},
    {"SarnexKeySetMetricsFromBrix", [](Player& p, Text value) { p.lockReport()->setMetricsFromBrix(value); }},
    {"SarnexKeySetEnterMethod", [](Player& p, Text value) { p.lockReport()->player.enterMethod = value; }},
    {"SarnexKeySetEnterAction", [](Player& p, Text value) { p.lockReport()->player.enterAction = value; }},
    {"SarnexKeySetEnterMethodSubTag",
     [](Player& p, Text value) { p.lockReport()->player.enterMethodSubtag = value; }},
    {"SarnexKeySetStreamDisplayModel", [](Player& p, Text value) { p.logger().setDisplayModel(value); }},
    {"SarnexKeySetUpdateAudioStereo",
     [](Player& p, Text value) {
         p.mediaPlayer->setHostOption(MEDIA_PLAYER_OPTION_AUDIO_STEREO_PLAYBACK_PARAMETER_UPDATED, value);
     }},
    {"SarnexKeySetCrossTalkInfo",
     [](Player& p, Text value) {
         p.lockReport()->play.host.crossTalkInfo =
             summarizeCrossTalk(value, base::TesselTime::currentTimeMs());
     }},
};

template <const TesselOptionKey& option>
int32_t askEngine(Player& p) {
    return p.mediaPlayerForAnyThread.get()->getIntOption(option, 0);
}

enum Match { kByEnd, kExactly };

constexpr struct {
    const char* name;
    Match match;
    int32_t (*answer)(Player&);
} kIntGetters[] = {
    {"SarnexKeyGetOrvaneId", kByEnd, [](Player& p) { return p.id; }},
    {"SarnexKeyGetVideoWidth", kByEnd, [](Player& p) { return p.facts.answers.videoWidth.load(); }},
    {"SarnexKeyGetVideoHeight", kExactly, [](Player& p) { return p.facts.answers.videoHeight.load(); }},
    {"SarnexKeyHasCalledPrepare", kByEnd, [](Player& p) { return int32_t{p.facts.prepareState.load()}; }},
    {"SarnexKeyGetVoiceDB", kByEnd, askEngine<MEDIA_PLAYER_OPTION_STREAM_VOICE_DB_VALUE>},
    {"SarnexKeyGetHasAudioDevice", kExactly,
     [](Player& p) {
         const auto engine = p.mediaPlayerForAnyThread.get();
         return int32_t{engine->getLongOption(MEDIA_PLAYER_OPTION_GET_AUDIO_DEVICE_OPENED_TIME, 0) > 0};
     }},
    {"SarnexKeyGetIsBufferingQueueFull", kByEnd, askEngine<MEDIA_PLAYER_OPTION_QUEUE_MAX_FULL>},
    {"OrvaneKeyGetQxmPlayerDebugState", kByEnd, askEngine<MEDIA_PLAYER_OPTION_PLAYER_DBEUG_STATE>},
    {"SarnexKeyGetSupportTimeShift", kExactly,
     [](Player& p) { return int32_t{p.facts.answers.supportsTimeShift}; }},
    {"SarnexKeyGetSourceType", kExactly, [](Player& p) { return int32_t{p.level() == TesselLevel::BACKUP}; }},
    {"SarnexKeyGetIsVRModeAvailable", kExactly,
     [](Player& p) { return int32_t{p.settings()->vr.isValid()}; }},
    {"SarnexKeyGetVRVideoFovType", kExactly,
     [](Player& p) {
         const auto settings = p.settings();
         return settings->vr.isValid() ? settings->vr.FOV.value() : 0;
     }},
};

std::string getStreamBaseInfo(Player& p, Text) {
    const std::string known = p.facts.answers.streamBaseInfo.get();
    TesselJSONObject info = known.empty() ? TesselJSONObject() : TesselJSONObject(known);
    const auto report = p.lockReport();
    const auto& samples = report->play.series.downloadBitrate;
    const int64_t sum = std::accumulate(samples.begin(), samples.end(), int64_t{0});
    return info.put("pull_stream_bitrate", samples.empty() ? 0 : sum / std::ssize(samples)).toString(4);
}

// Tells of each error once.
std::string getHardwareBufferReport(Player& p, Text) {
    const auto engine = p.mediaPlayerForAnyThread.get();
    const auto property = [&](const char* key) { return p.properties().getInt(key, 0); };
    const int32_t error = p.facts.answers.videoHwErrReason.exchange(0);

    std::string decoder =
        codecImplToString(engine->getIntOption(MEDIA_PLAYER_OPTION_GET_VIDEO_CODEC_NAME, -1));
    if (decoder == "hardware_codec") {
        const std::string ownName = engine->getStringOption(MEDIA_PLAYER_OPTION_PRIV_CODEC_NAME, "");
        if (!ownName.empty()) decoder = ownName;
    }

    TesselJSONObject report;
    report.put("enable_c2_codec", property("SarnexKeySetMediaCodecUseCodec2"));
    report.put("actual_set_c2_codec",
               p.onceConfig.getIntOption(MEDIA_PLAYER_OPTION_MEDIA_CODEC_USE_CODEC2, 0));
    report.put("enable_block_mode", property("SarnexKeySetMediaCodecBlockMode"));
    report.put("enable_mediacodec_async_output", p.settings()->EnableMediaCodecAsync.value());
    report.put("enable_hardwarebuffer_callback",
               property("SarnexKeySetEnableMediaCodecHardwareBufferCallback"));
    report.put("actual_codec_name", decoder);
    report.put("media_codec_error", error)
        .put("media_codec_error_timestamp", p.facts.answers.videoHwErrTimeMs.exchange(0));
    if (error != 0) {
        const std::string message = engine->getStringOption(MEDIA_PLAYER_OPTION_PLAY_LOG_INFO, "");
        if (!message.empty()) report.put("media_codec_error_msg", message);
    }
    return report.toString();
}

std::string getDebugInfo(Player& p, Text key) {
    TesselJSONObject items;
    p.logger().getDebugInfoItems(key, items);
    return items.toString();
}

enum Logging { kLogged, kNotLogged };  // a host asks for the long ones again and again

constexpr struct {
    const char* name;
    std::string (*answer)(Player&, Text key);
    Logging logging = kLogged;
} kTextGetters[] = {
    {"SarnexKeyGetCurPlayResolution",
     [](Player& p, Text) -> std::string { return resolutionToString(p.facts.answers.resolution); }},
    {"SarnexKeyGetStreamFormat",
     [](Player& p, Text) -> std::string { return formatToString(p.facts.answers.format); }},
    {"SarnexKeyGetFirstFrameBlockInfo",
     [](Player& p, Text) { return p.facts.answers.firstFrameTimingInfo.get(); }},
    {"SarnexKeyGetStreamLog", [](Player& p, Text) { return p.facts.answers.streamLogInfo.get(); }},
    {"SarnexKeyGetMetricsForBrix", [](Player& p, Text) { return p.facts.answers.prepareErrorInfo.get(); }},
    {"SarnexKeyGetStreamBaseInfo", getStreamBaseInfo, kNotLogged},
    {"SarnexKeyGetHardwareBufferOptInfo", getHardwareBufferReport},
    {"SarnexKeyGetDebugInfoItems", getDebugInfo, kNotLogged},
    {"SarnexKeyGetDebugInfoRoutinePlaying", getDebugInfo, kNotLogged},
    {"SarnexKeyGetDebugInfoRealTimeStall", getDebugInfo, kNotLogged},
    {"SarnexKeyGetDebugInfoRealTimeFirstFrame", getDebugInfo, kNotLogged},
};

}  // namespace

void setProperty(Player& player, const std::string& key, int32_t value) {
    const auto* row = findRow(kIntSetters, key);
    if (row) row->act(player, value);
    if (!row || row->registry == kStored) player.properties().setInt(key, value);
}

void setProperty(Player& player, const std::string& key, const std::string& value) {
    if (const auto* row = findRow(kTextSetters, key)) return row->act(player, value);
    player.properties().setString(key, value);
}

int32_t getIntProperty(Player& player, std::string_view key, int32_t defaultValue) {
    const auto* row = findRow(kIntGetters, key);
    if (row && (row->match == kByEnd || key == row->name)) return row->answer(player);
    return player.properties().getters.getInt(key, defaultValue);
}

std::string getStringProperty(Player& player, const std::string& key, const std::string& defaultValue) {
    const auto* row = findRow(kTextGetters, key);
    std::string answer =
        row ? row->answer(player, key) : player.properties().getters.getString(key, defaultValue);
    if (answer.empty()) answer = defaultValue;
    if (!row || row->logging == kLogged)
        TESSEL_LOGI(player.id, "key: %s, dValue: %s, resValue: %s", key.c_str(),
                    textForLog(defaultValue).c_str(), textForLog(answer).c_str());
    return answer;
}

}  // namespace tesselplayer::orvane
