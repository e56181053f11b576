// What the engine does to the sound on its way to the device.
#include <cstdlib>

#include "api/include/IAppInfoFetcher.h"
#include "core/base/TesselLogLine.h"
#include "module/process/TesselOptions.h"
#include "platform/library_call.h"

namespace tesselplayer::module {

using enum TesselOptionWriter::When;

namespace {

using base::TesselJSONObject;
using Params = StreamDataResolutionLevelSDKParam;

// Goes out as the effect type once a balance model's path is written. configCompressor writes the
// same option later and may replace it.
constexpr int32_t kModelBalanceEffect = 8;
constexpr int32_t kModelIsReady = 1;  // the "status" of the host's answer

// The numbers that IAppInfoFetcher::fetchInfo takes.
enum ModelKind : int32_t { kLiveBalance = 1, kAudioMetric };

// Asks the host for the file of the model that the stream names. Empty when there is none.
std::string fetchModelPath(const TesselOptionWriter& writer, ModelKind kind,
                           const Params::LumetCoreAudioEffect& model) {
    const char* name = kind == kLiveBalance ? "LiveBalance" : "AudioMetric";
    // Logs the reason and yields the empty path, so that each check below can give up in a single
    // return.
    const auto fail = [&](const std::string& reason) {
        TESSEL_LOGW(writer.id, "[live_audio]configLumetCoreAudioEffect, %s %s", name, reason.c_str());
        return "";
    };
    // A model that the stream doesn't ask for is no failure, so this way out leaves no warning in
    // the log.
    if (!model.isValid() || model.Enable != 1) return "";
    if (model.ModelName.value().empty()) return fail("modelName is empty");
    const auto fetcher = writer.config.getAppInfoFetcher();
    if (!fetcher) return fail("appInfoFetcher is null");

    // The host hands over a C string that this side must release with free, not delete. The
    // unique_ptr does so on every return below. The kind reaches the host as its number, 1 or 2.
    const std::unique_ptr<char, decltype(&std::free)> text(
        platform::callHost([&] { return fetcher->fetchInfo(kind, model.ModelName); }), std::free);
    // Null and an empty text are treated alike, and both must be caught before the text goes to
    // the parser.
    if (!text || *text == '\0') return fail("fetchInfo is empty");
    const TesselJSONObject info(text.get());
    if (info.empty()) return fail("fetchInfo is not json");
    // The type is checked before the value, so a status written as the string "1" is refused and
    // not converted.
    if (!info.isInteger("status")) return fail("fetchInfo status is not integer");
    // Read and compared as 64 bits: 4294967297 cut down to 32 bits would be 1 and pass for ready.
    if (const int64_t status = info.getLong("status"); status != kModelIsReady)
        return fail("fetchInfo status error, status: " + std::to_string(status));
    if (!info.isString("path")) return fail("fetchInfo path is not string");
    if (info.getString("path").empty()) return fail("fetchInfo path is empty");
    return info.getString("path");
}

// Handles two models that don't depend on each other: a missing balance model doesn't keep the
// metric model from being set up, nor the other way round.
void configLumetCoreAudioEffect(const TesselOptionWriter& writer) {
    const auto& balance = writer.sdk.lumetLiveBalanceConfig;
    // The path decides about the rest. When fetchModelPath gives an empty one, kIfNotZero holds
    // the write back, and the effect type and pool options aren't written either. The source is
    // "host", because the path comes from there even though the stream names the model.
    if (writer.write(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_MODEL_PATH,
                     {"host", fetchModelPath(writer, kLiveBalance, balance)}, kIfNotZero))
        writer.write({{MEDIA_PLAYER_OPTION_AUDIO_EFFECT_TYPE, kModelBalanceEffect},
                      {MEDIA_PLAYER_OPTION_LIVE_BALANCE_USE_HANDLE_POOL, balance.UsePoolHandle}});

    const auto& metric = writer.sdk.audioMetric;
    // The same pattern as above: the detection settings are of use only with a model, so they
    // follow a path that was really written.
    if (writer.write(MEDIA_PLAYER_OPTION_AUDIO_METRIC_MODEL_PATH,
                     {"host", fetchModelPath(writer, kAudioMetric, metric)}, kIfNotZero))
        writer.write({
            {MEDIA_PLAYER_OPTION_AUDIO_METRIC_BEFORE_AE, metric.EnableDetectBeforeAE},
            {MEDIA_PLAYER_OPTION_AUDIO_METRIC_AFTER_AE, metric.EnableDetectAfterAE},
            {MEDIA_PLAYER_OPTION_AUDIO_METRIC_DETECT_DURATION, metric.DetectBufferTime},
            {MEDIA_PLAYER_OPTION_AUDIO_METRIC_USE_HANDLE_POOL, metric.UsePoolHandle},
        });
}

// Needs the host's permission and a request from the stream or the remote settings. It then takes
// the effect type from the stream alone, but looks for each of the four parameters in up to three
// places.
void configCompressor(const TesselOptionWriter& writer) {
    const auto& stream = writer.sdk.audioEffectCompressor;
    const auto& remote = writer.remote;
    const bool hostAllows = writer.intProperty("SarnexKeySetGlobalEnableAudioVolumeBalance") == 1;
    const bool streamAsks = stream.Enable == 1;
    const bool remoteAsks = remote.mAudioEffectEnable.value == 1;
    // With the host at 1, the stream at 0 and the remote at 1 the compressor is set up; with the
    // host at 0 it isn't, whatever the other two say. The log lines name each of the three that
    // said no, so several may appear.
    if (!hostAllows || (!streamAsks && !remoteAsks)) {
        if (!hostAllows) TESSEL_LOGD(writer.id, "[live_audio] audio effect compressor disabled");
        if (!streamAsks) TESSEL_LOGD(writer.id, "[live_audio] sdk param audio effect compressor disabled");
        if (!remoteAsks) TESSEL_LOGD(writer.id, "[live_audio] corvel audio effect compressor disabled");
        return;
    }
    // Kept in a variable to the end of the function, since report refers into it and the write
    // below gets pointers to two of its fields. A temporary would end with its own statement and
    // leave them without the lock.
    const auto lockedReport = writer.lockReport();
    auto& report = lockedReport->play.loudness;
    report.volumeBalanceStrategyType = 1;
    // Adds to the number already there instead of setting it, so running this twice on one report
    // would count twice. configLoudness, which comes later, may put a fixed number in its place.
    ++report.volumeBalanceEffectType;
    // The type is written only when the stream sets one. If the remote settings alone ask for the
    // compressor and the stream has no type, the option keeps what configLumetCoreAudioEffect
    // wrote, if anything.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_EFFECT, 1, kAlways, &report.enableGlobalVolumeBalance},
        {MEDIA_PLAYER_OPTION_AUDIO_EFFECT_TYPE, stream.Type, kIfSet, &report.volumeBalanceType},
    });

    // Once the host has switched its own value on, the others don't count, even while that one is unset.
    const auto parameter = [&](const TesselOptionKey& key, const char* hostSwitch, const char* hostValue,
                               const TesselSetting& remoteValue, const TesselSetting& streamValue) {
        // The default -1 means unset, and kIfSet keeps it from the player. So with the switch at 1
        // and no value beside it, nothing is written for this key, even if the remote settings or
        // the stream have a value. With the switch off, the remote value is tried before the
        // stream's.
        if (writer.intProperty(hostSwitch) == 1)
            writer.write(key, fromProperty(writer.properties.getFloat(hostValue, -1)), kIfSet);
        else
            writer.writeFirst(key, {{remoteValue, kIfSet}, {streamValue, kIfSet}});
    };
    // Each call pairs an option with its own host switch, so the host may take over the pre-gain,
    // say, and leave the threshold to the remote settings and the stream.
    parameter(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_PREGAIN, "SarnexKeySetEnableVolumeBalancePreGainExternal",
              "SarnexKeySetVolumeBalancePreGainExternal", remote.mAudioEffectPregain, stream.Pregain);
    parameter(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_THRESHOLD, "SarnexKeySetEnableVolumeBalanceThresholdExternal",
              "SarnexKeySetVolumeBalanceThresholdExternal", remote.mAudioEffectThreshold, stream.Threshold);
    parameter(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_RATIO, "SarnexKeySetEnableVolumeBalanceRatioExternal",
              "SarnexKeySetVolumeBalanceRatioExternal", remote.mAudioEffectRatio, stream.Ratio);
    parameter(MEDIA_PLAYER_OPTION_AUDIO_EFFECT_PREDELAY, "SarnexKeySetEnableVolumeBalancePreDelayExternal",
              "SarnexKeySetVolumeBalancePreDelayExternal", remote.mAudioEffectPredelay, stream.Predelay);
}

void configLoudness(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    // Type 1 is reported as 2 and type 3 as 4. With other types the field keeps what
    // configCompressor left in it.
    const int32_t preprocessType = sdk.PreprocessAudioEffectType;
    // The reports count the two kinds that they know one higher, to tell them from the compressor.
    if (preprocessType == 1 || preprocessType == 3)
        writer.lockReport()->play.loudness.volumeBalanceEffectType = preprocessType + 1;
    // Only the stream's values are written here. A kIfNotZero entry leaves out a 0 that a kIfSet
    // entry may pass on, so the two aren't interchangeable. AudioLiveBalance3FallbackSrcLufs is a
    // single number that feeds three options: the window, momentary and short-term loudness.
    writer.write({
        {MEDIA_PLAYER_OPTION_PREPROCESS_AUDIO_EFFECT_TYPE, sdk.PreprocessAudioEffectType, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_NOISE_GATE_COMPRESSRATIO,
         sdk.AudioLoudnessStrategy3NoiseGateCompressRatio, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_DRC_COMPRESSOR_RATIO,
         sdk.AudioLoudnessStrategy3DrcCompressorRatio, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_IS_FIXED_DRC_COMPRESSOR_RATIO_SI,
         sdk.AudioLoudnessStrategy3IsFixedDrcCompressorRatio, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_GAIN_SMOOTHING_IN_SECONDS,
         sdk.AudioLoudnessStrategy3GainSmoothingInSeconds, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_LIMITER_MAKEUP_GAIN,
         sdk.AudioLoudnessStrategy3LimiterMakeupGain, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_MAX_GAIN, sdk.AudioLoudnessStrategy3MaxGain, kIfSet},
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_LIVE_BALANCE3_FALLBACK, sdk.EnableAudioLiveBalance3Fallback,
         kIfNotZero},
        {MEDIA_PLAYER_OPTION_AUDIO_LIVE_BALANCE3_FALLBACK_TO_COMPRESSOR,
         sdk.EnableAudioLiveBalance3FallbackToCompressor, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_WINDOW_LOUDNESS, sdk.AudioLiveBalance3FallbackSrcLufs,
         kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_MOMENTARY_LOUDNESS,
         sdk.AudioLiveBalance3FallbackSrcLufs, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_SHORTTERM_LOUDNESS,
         sdk.AudioLiveBalance3FallbackSrcLufs, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_LIVE_BALANCE3_CONFIG_ENABLE, sdk.AudioLiveBalance3ConfigEnable,
         kIfNotZero},
        {MEDIA_PLAYER_OPTION_AUDIO_LIVE_BALANCE3_CONFIG, sdk.AudioLiveBalance3Config, kIfNotZero},
    });
}

// A member counts only when it is written as its option's kind of number: 3.0 for a float, 3 for an int.
void configHostLoudness(const TesselOptionWriter& writer) {
    // Pairs a member of the host's JSON with its option, so that a further member takes just a row
    // here. Six of the ten options are also written by configLoudness from the stream; the lower
    // limit level, the lookahead window, the meta smoothing count and the compressor threshold
    // come from the host alone.
    constexpr std::pair<const char*, TesselOptionKey> kMembers[] = {
        {"drc_compressor_ratio", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_DRC_COMPRESSOR_RATIO},
        {"gain_smoothing_in_seconds",
         MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_GAIN_SMOOTHING_IN_SECONDS},
        {"is_fixed_drc_compressor_ratio",
         MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_IS_FIXED_DRC_COMPRESSOR_RATIO_SI},
        {"limiter_makeup_gain", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_LIMITER_MAKEUP_GAIN},
        {"lower_limit_level", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_LOWER_LIMIT_LEVEL},
        {"loudness_lookahead_window",
         MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_LOUDNESS_LOOKAHEAD_WINDOW},
        {"noise_gate_compress_ratio", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_NOISE_GATE_COMPRESSRATIO},
        {"meta_smoothing_count", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_META_SMOOTHING_COUNT},
        {"drc_compressor_threshold", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_DRC_COMPRESSOR_THRESHOLD},
        {"max_gain", MEDIA_PLAYER_OPTION_AUDIO_LOUDNESS_STRATEGY_3_MAX_GAIN},
    };
    // This runs after configLoudness, so a member found here replaces the stream's value. A member
    // that is absent passes neither type test below, and its option stays as it was.
    const TesselJSONObject wish =
        writer.properties.getJSON("SarnexKeySetAudioLoudnessStrategy3ExternalConfig");
    for (const auto& [name, key] : kMembers) {
        // The option decides which kind of number is accepted, so the two tests below exclude each
        // other and a member is written at most once. A new row needs no code of its own for its
        // type.
        const bool isFloat = key.valueType() == TesselOptionKey::ValueType::kFloat;
        if (isFloat && wish.isFloat(name)) writer.write(key, fromProperty(wish.getFloat(name)));
        if (!isFloat && wish.isInteger(name)) writer.write(key, fromProperty(wish.getLong(name)));
    }
}

// Has three outcomes: no text switches the expansion off, a JSON object with members switches it
// on, and anything else writes nothing.
void configAudioChannelExpand(const TesselOptionWriter& writer) {
    const std::string text = writer.textProperty("SarnexKeySetEnableAudioChannelExpand");
    // The form of write that takes a list returns nothing, which is why it can stand in the return
    // of a void function.
    if (text.empty()) return writer.write({{MEDIA_PLAYER_OPTION_ENABLE_AUDIO_CHANNEL_EXPAND, 0}});
    const TesselJSONObject wish(text);
    // Text without usable members writes neither 1 nor 0, so the option keeps its earlier state.
    // That differs from the explicit 0 for a missing text.
    if (wish.empty()) return;
    // The object has no member for off: having any member at all is enough to switch the expansion
    // on. What it leaves out gets the default given here, so {"position": 2} writes position 2,
    // left_rms_bigger 1 and 0 for the other settings.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_CHANNEL_EXPAND, fromProperty(1)},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_POSITION, fromProperty(wish.optInt("position", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_LEFT_RMS_BIGGER, fromProperty(wish.optInt("left_rms_bigger", 1))},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_MIX_RATIO, fromProperty(wish.optFloat("mix_ratio", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_PROCESS_TYPE, fromProperty(wish.optInt("process_type", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_OPEN_ANALYZE_AUDIO_FRAME,
         fromProperty(wish.optInt("open_analyze_audio_frame", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_CALCULATE_TIME,
         fromProperty(wish.optFloat("calculate_time", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_CHANNEL_EXPAND_LEFT_RIGHT_DIFF,
         fromProperty(wish.optFloat("left_right_diff", 0))},
    });
}

void configAudioStereoPlayback(const TesselOptionWriter& writer) {
    const std::string text = writer.textProperty("SarnexKeySetStereoPlayback");
    // The property that disables wins over a complete text. It is compared with 0 and not with 1,
    // so a 2 or a -1 disables as well.
    if (text.empty() || writer.intProperty("SarnexKeySetDisableAudioStereo") != 0)
        return writer.write({{MEDIA_PLAYER_OPTION_ENABLE_AUDIO_STEREO_PLAYBACK, 0}});
    const TesselJSONObject wish(text);
    // As with the channel expansion, text without usable members leaves the option untouched.
    if (wish.empty()) return;
    // The "parameter" member is passed on as text without being looked into, and is empty where
    // the object lacks it.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_STEREO_PLAYBACK, fromProperty(1)},
        {MEDIA_PLAYER_OPTION_AUDIO_STEREO_PLAYBACK_POSITION, fromProperty(wish.optInt("position", 0))},
        {MEDIA_PLAYER_OPTION_AUDIO_STEREO_PLAYBACK_PARAMETER_UPDATED,
         fromProperty(wish.optString("parameter", ""))},
    });
}

// Writes 1 or 0 and answers which. Where the stream says anything, it overrules the host.
bool writeSwitch(const TesselOptionWriter& writer, const TesselOptionKey& key, const TesselSetting& stream,
                 const char* property) {
    // What counts is whether the stream gave a value, not which: a 0 from the stream beats a 1
    // from the host. The property is looked up only when the stream is silent.
    const TesselSetting wish = stream.isGiven ? stream : writer.property(property);
    // Narrows the wish to 1 or 0 but keeps its source. Only 1 means on, so a 2 is written as 0 and
    // the answer is false, which also holds back the settings that depend on the switch.
    writer.write(key, {wish.source, wish.number() == 1});
    return wish.number() == 1;
}

// Each half writes its switch first and its values only if the switch came out as 1. With the
// switch off, the values stay unwritten even when the host has set them.
void configGainAndWatermark(const TesselOptionWriter& writer) {
    // The property's default, 0, would be silence.
    if (writeSwitch(writer, MEDIA_PLAYER_OPTION_AUDIO_SOFT_GAIN_ENABLE, writer.sdk.AudioSoftGainEnable,
                    "SarnexKeySetAudioSoftGainEnable"))
        writer.write(MEDIA_PLAYER_OPTION_AUDIO_SOFT_GAIN, writer.property("SarnexKeySetAudioSoftGain"),
                     kIfGiven);
    // Unlike the gain, the content and the app id have no condition of their own here; the switch
    // is the only one.
    if (writeSwitch(writer, MEDIA_PLAYER_OPTION_ENABLE_AUDIO_WATER_MARK, writer.sdk.AudioWaterMarkEnable,
                    "SarnexKeySetAudioWatermarkEnable"))
        writer.write({
            {MEDIA_PLAYER_OPTION_AUDIO_WATER_MARK_CONTENT,
             fromProperty(writer.textProperty("SarnexKeySetAudioWatermarkContent"))},
            {MEDIA_PLAYER_OPTION_AUDIO_WATER_MARK_APP_ID, writer.property("SarnexKeySetAudioWatermarkAppid")},
        });
}

void configQxAPVolumeGain(const TesselOptionWriter& writer) {
    // The stream can only veto. A given 0 ends the function before anything is written, not even
    // an explicit off; a missing value or another number leaves the decision to the host's text
    // below.
    if (writer.sdk.EnableQXAPAudioEffect.hasValue() && writer.sdk.EnableQXAPAudioEffect == 0) return;
    const std::string text = writer.textProperty("SarnexKeySetAudioQxAPEffect");
    // An empty text isn't parsed. The empty object in its place makes the reads below return their
    // defaults: not enabled, and type -1.
    const TesselJSONObject wish = text.empty() ? TesselJSONObject() : TesselJSONObject(text);
    const bool isEnabled = wish.optBool("enable_volume_gain", false);
    writer.write(MEDIA_PLAYER_OPTION_ENABLE_QXAP_AUDIO_EFFECT, fromProperty(isEnabled));
    // Written as 0 when there is no text or when the gain is enabled. A text that is there but
    // doesn't enable it leaves this option alone, and only the effect option above gets its 0.
    if (text.empty() || isEnabled) writer.write(MEDIA_PLAYER_OPTION_ENABLE_QXAP_GAIN_VOLUME, 0);
    const int32_t type = wish.optInt("effect_type", -1);
    // The order of the two conditions matters: while the effect is off, the type isn't written at
    // all. A missing type is -1, which kIfSet holds back, so the log line appears only for a type
    // that was written.
    if (isEnabled && writer.write(MEDIA_PLAYER_OPTION_QXAP_AUDIO_EFFECT_TYPE, fromProperty(type), kIfSet))
        TESSEL_LOGD(writer.id, "[live_audio]qxapVolumeGain effectType: %s(%d)",
                    audioEffectTypeToString(type).c_str(), type);
}

void configTonalkitProcess(const TesselOptionWriter& writer) {
    // The second entry has no condition, so the option is written either way: with the stream's
    // value if that is on, and otherwise with 0.
    writer.writeFirst(MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_PROCESS,
                      {{writer.sdk.EnableTonalkitProcess, kIfOn}, {0}});
    if (writer.sdk.EnableTonalkitProcess != 1) return;

    // A copy, so that the stream's own parameters stay as they are for whoever reads them next.
    Params::TonalkitProcessConfig kit = writer.sdk.tonalkitProcessConfig;  // toJSON changes it
    const auto textOf = [](base::TesselJSONClass& record) {
        return fromStream(record.toJSON(false).toString(4));
    };
    // Switches and configurations go out for all four positions, including the ones that are
    // switched off.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_ALGO_POSITION1, kit.tonalkitAlgoPosition1.enable},
        {MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_ALGO_POSITION2, kit.tonalkitAlgoPosition2.enable},
        {MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_ALGO_POSITION3, kit.tonalkitAlgoPosition3.enable},
        {MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_ALGO_POSITION4, kit.tonalkitAlgoPosition4.enable},
        {MEDIA_PLAYER_OPTION_TONALKIT_ALGO_POSITION1_CONFIG, textOf(kit.tonalkitAlgoPosition1)},
        {MEDIA_PLAYER_OPTION_TONALKIT_ALGO_POSITION2_CONFIG, textOf(kit.tonalkitAlgoPosition2)},
        {MEDIA_PLAYER_OPTION_TONALKIT_ALGO_POSITION3_CONFIG, textOf(kit.tonalkitAlgoPosition3)},
        {MEDIA_PLAYER_OPTION_TONALKIT_ALGO_POSITION4_CONFIG, textOf(kit.tonalkitAlgoPosition4)},
        {MEDIA_PLAYER_OPTION_ENABLE_TONALKIT_DENOISE, kit.ans.sw},
    });
    // The denoise switch has been written by now, also when it is off; only its configuration
    // depends on it.
    if (!kit.ans.sw) return;
    // The denoise option gets the whole record under one key, positions included, and not just the
    // ans part.
    const auto whole = TesselJSONObject().put("tonalkit_player_process_config", kit.toJSON(false));
    writer.write(MEDIA_PLAYER_OPTION_TONALKIT_DENOISE_CONFIG, fromStream(whole.toString(4)));
}

void configAudioDecoder(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    // With kIfSet, a setting that the stream leaves unset isn't written, so the player keeps its
    // own value.
    writer.write({
        {MEDIA_PLAYER_OPTION_AUDIO_DECODER_MAX_CACHE_SIZE, sdk.AudioDecoderMaxCacheSize, kIfSet},
        {MEDIA_PLAYER_OPTION_RESET_AUDIO_GRAPH_CACHE_SIZE, sdk.ResetAudioGraphCacheSize, kIfSet},
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_DECODER_MONITOR, sdk.EnableAudioDecoderMonitor, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_DECODER_QUEUE_THRESH, sdk.AudioDecoderQueueThresh, kIfSet},
        {MEDIA_PLAYER_OPTION_AUDIO_DECODER_RENDERED_THRESH, sdk.AudioDecoderRenderedThresh, kIfSet},
    });
    const auto& tolerance = sdk.tolerantAudioDecodeError;
    // isValid comes first so that Enable is looked at only in a valid record. The count and the
    // time follow only if the switch was written as on.
    if (tolerance.isValid() &&
        writer.write(MEDIA_PLAYER_OPTION_ENABLE_TOLERANT_AUDIO_DECODE_ERROR, tolerance.Enable, kIfOn))
        writer.write({
            {MEDIA_PLAYER_OPTION_TOLERANT_AUDIO_DECODE_ERROR_COUNT, tolerance.Count},
            {MEDIA_PLAYER_OPTION_TOLERANT_AUDIO_DECODE_ERROR_TIME, tolerance.Time},
        });
}

}  // namespace

// The order counts where two steps touch the same thing. The compressor comes after the models
// because of the shared effect type, configLoudness after the compressor because it replaces the
// report's volumeBalanceEffectType, and configHostLoudness after configLoudness so that the host
// overrules the stream. The other steps write options of their own.
void configAudioProcessing(const TesselOptionWriter& writer) {
    configAudioDecoder(writer);
    configLumetCoreAudioEffect(writer);
    configCompressor(writer);  // its effect type replaces the model's
    configLoudness(writer);
    configHostLoudness(writer);
    configAudioChannelExpand(writer);
    configAudioStereoPlayback(writer);
    configGainAndWatermark(writer);
    configQxAPVolumeGain(writer);
    configTonalkitProcess(writer);
}

// Mixes fixed values with settings that are passed on. An entry with kIfOn is written only to
// switch something on, so a stream that says 0 doesn't write that 0 to the player.
void configAudioOutput(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    writer.write({
        {MEDIA_PLAYER_OPTION_EMBELLISH_VOLUME_TIME, 0},
        {MEDIA_PLAYER_OPTION_SET_TRACK_VOLUME, 1},
        {MEDIA_PLAYER_OPTION_ENABLE_CHECK_UNBIND_AUDIO_PROCESSOR, 1},
        {MEDIA_PLAYER_OPTION_ENABLE_SET_AUDIO_PROCESSOR_AFTER_PLAY,
         writer.property("SarnexKeyEnableSetAudioProcessorAfterPlay"), kIfOn},
        {MEDIA_PLAYER_OPTION_DUMMY_VOICE_SLEEP, writer.property("SarnexKeySetDummyAudioSleep")},
        {MEDIA_PLAYER_OPTION_ENABLE_AUDIO_RENDER_CALLBACK_OPT, sdk.EnableRenderCallbackOpt, kIfOn},
        {MEDIA_PLAYER_OPTION_OPEN_VOICE_IN_PREPARE, sdk.EnableEarlyVoice, kIfOn},
        {MEDIA_PLAYER_OPTION_STREAM_VOICE_DB_ENABLE, sdk.StreamVoiceDBEnable, kIfOn},
        {MEDIA_PLAYER_OPTION_AUDIO_RMS_MONITOR_ENABLE, sdk.AudioRMSMonitorEnable, kIfOn},
        {MEDIA_PLAYER_OPTION_AUDIO_GRAPH_REFACTOR, sdk.EnableAudioGraphRefactor},
        {MEDIA_PLAYER_OPTION_AUDIO_USE_DIRECT_BUFFER, sdk.EnableAudioDirectBuffer},
        {MEDIA_PLAYER_OPTION_SET_CHECK_SILENCE_INTERVAL, sdk.CheckSilenceInterval, kIfPositive},
    });
    // The stream is tried before the remote settings. There is no last entry without a condition,
    // so if neither is on, nothing is written.
    writer.writeFirst(MEDIA_PLAYER_OPTION_NEED_CHECK_DROP_AUDIO,
                      {{sdk.EnableCheckDropAudio, kIfOn}, {writer.remote.mEnableCheckDropAudio, kIfOn}});
    // The report gets the interval even when it isn't positive and the player was therefore not
    // given it.
    writer.lockReport()->setSilenceCheck(sdk.CheckSilenceInterval);
}

}  // namespace tesselplayer::module
