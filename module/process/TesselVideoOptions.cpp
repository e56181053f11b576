// Which decoder takes the video, and how its frames get to the screen.
#include <algorithm>

#include "core/base/TesselLogLine.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/process/TesselOptions.h"

namespace tesselplayer::module {

using enum TesselOptionWriter::When;

namespace {

// The lowest value that goes out for the frame drop's time difference, whatever smaller one the
// stream data gives.
constexpr int32_t kMinFramesDropDiffMs = 40;
constexpr int32_t kAllRenderInfo = 7;
constexpr int32_t kRenderForAnyWindow = 9;
// Real-time plays with a lower EnableRtsSDK are decoded in software.
constexpr int32_t kFirstRtsSdkWithHardware = 4;

// The numbers themselves go to the player as the default codec, so the order must stay: h264 is 0,
// h265 is 1 and vvrix is 2.
enum CodecId : int32_t { kUnknownCodec = -1, kH264, kH265, kVvc };

// Ties a codec's spelling in the stream data to the id for the player, the name for the report and
// the property by which the host chooses hardware decoding.
struct Codec {
    std::string_view text;  // as in "VCodec"
    CodecId id;
    const char* name;
    const char* hardwareProperty;
};
// Two spellings can share an id, a name and a property. A new spelling needs just a row here.
constexpr Codec kCodecs[] = {
    {"h264", kH264, "h264", "SarnexKeySetH264HardwareDecode"},
    {"avrix", kH264, "h264", "SarnexKeySetH264HardwareDecode"},
    {"h265", kH265, "h265", "SarnexKeySetHevrixHardwareDecode"},
    {"hevrix", kH265, "h265", "SarnexKeySetHevrixHardwareDecode"},
    {"vvrix", kVvc, "vvrix", "SarnexKeySetVvrixHardwareDecode"},
};

// Null when the stream data names none that we know.
const Codec* recogniseCodec(const TesselOptionWriter& writer, const std::string& text) {
    // The match is exact, so a different case or an added space makes the codec unknown.
    const auto* codec = std::ranges::find(kCodecs, text, &Codec::text);
    const auto lockedReport = writer.lockReport();
    if (codec == std::end(kCodecs)) {
        // An unknown spelling is reported as it came, to show what the stream claimed, and the
        // name is left alone. An empty text changes neither.
        if (!text.empty()) lockedReport->play.video.codecType = text;
        return nullptr;
    }
    // Both fields get the common name, so "avrix" is reported as "h264".
    lockedReport->play.video.codecType = lockedReport->play.video.codecName = codec->name;
    // Points into the constant table above, so nobody has to free it and it stays valid.
    return codec;
}

// The first rule that fits decides, from the strongest to the weakest: VR needs hardware, then the
// stream data may force software, then older real-time settings rule hardware out. After that the
// host's property for the codec counts.
TesselSetting chooseHardwareDecode(const TesselOptionWriter& writer, const Codec* codec) {
    if (writer.sdk.vr.isValid()) return {"VR", 1};
    if (writer.sdk.EnableSoftwareDecode == 1) return fromStream(0);
    // For example, 3 gives software, while 4 and above leave the choice to the rules below.
    if (isRealTimePlay(writer) && writer.sdk.vantelConfig.EnableRtsSDK < kFirstRtsSdkWithHardware)
        return {"vantel", 0};
    // For a known codec the property's setting is the answer, even if the host gave none. The once
    // config below is asked for unknown codecs alone.
    if (codec) return writer.property(codec->hardwareProperty);
    return fromConfiguration(
        writer.config.getOnceConfig()->getIntOption(MEDIA_PLAYER_OPTION_HARDWARE_DECODE_ENABLE, 0));
}

// Runs only after hardware decoding was chosen. It expects the codec found by recogniseCodec,
// which may be null.
void configHardwareDecoder(const TesselOptionWriter& writer, const Codec* codec) {
    const TesselConfig& config = writer.config;
    // Time shift counts for this one format; the flag of the current resolution and line is a
    // reason of its own and works for the others too.
    const bool isTimeShifted =
        config.getFormat() == TesselFormat::DRAVIK && writer.intProperty("SarnexKeySetTimeShift") > 0;
    if (isTimeShifted || config.getStreamInfo().isSDKParamFlagSet(config.getResolution(), config.getLevel()))
        writer.write(MEDIA_PLAYER_OPTION_ENABLE_CLOSE_MEDIA_CODEC_RENDER_WHEN_RESET, 1);

    const auto lockedReport = writer.lockReport();
    auto& report = lockedReport->play.video;
    const TesselSetting hostCodecId = writer.property("SarnexKeySetDefaultCodecId");
    // The host's codec id is a stopgap: it needs an unrecognised codec, the stream data's consent
    // and a value from the host. If one of these is missing, the recognised id goes out, or -1
    // without one.
    const bool takesHostCodecId =
        !codec && writer.sdk.EnableDirectSetDefaultCodecId == 1 && hostCodecId.isGiven;
    // One property feeds two options, so that the block mode and its exception for C2 codecs are
    // switched together.
    const TesselSetting blockMode = writer.property("SarnexKeySetMediaCodecBlockMode");
    // Also turns on the codec's name and the callback for a changed render device.
    const TesselSetting codec2 = writer.property("SarnexKeySetMediaCodecUseCodec2");
    writer.write({
        {MEDIA_PLAYER_OPTION_SET_DEFAULT_CODEC_ID,
         takesHostCodecId ? hostCodecId : TesselSetting(codec ? codec->id : kUnknownCodec), kAlways,
         &report.defaultCodecId},
        {MEDIA_PLAYER_OPTION_ASYNC_INIT_CODEC, writer.property("SarnexKeySetHWAsyncMode"), kIfOn,
         &report.mediaCodecAsyncOutput},
        {MEDIA_PLAYER_OPTION_MEDIA_CODEC_BLOCK_MODE, blockMode, kIfOn},
        {MEDIA_PLAYER_OPTION_MEDIA_CODEC_BLOCK_MODE_IGNORE_C2_CODEC, blockMode, kIfOn},
        {MEDIA_PLAYER_OPTION_MEDIA_CODEC_USE_CODEC2, codec2, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_GET_MEDIA_CODEC_NAME, codec2, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_RENDER_DEVICE_CHANGE_CALLBACK, codec2, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_OPEN_OTHER_CODEC, writer.sdk.EnableOpenOtherCodec},
    });
}

// Called whichever decoder was chosen, so nothing in here may rely on hardware decoding being on.
void configMediaCodec(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    // The remote setting allows the dummy surface while the option forbids it, hence the reversed
    // test: 1 writes 0, and another value writes 1.
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_R_LOW_LATENCY, sdk.EnableMediaCodecLowLatency},
        {MEDIA_PLAYER_OPTION_DUMMY_SURFACE_FORBID,
         fromRemote(writer.remote.mEnableMediaCodecDummySurface.value != 1)},
        {MEDIA_PLAYER_OPTION_MEDIA_CODEC_SIDE_DATA, writer.property("SarnexKeySetMediaCodecCheckSideData")},
        {MEDIA_PLAYER_OPTION_VIDEO_HARDWARE_DECODER_TRANSFERFROM_GPU, 0},
        {MEDIA_PLAYER_OPTION_ENABLE_MEDIA_CODEC_FAIR_MUTEX, sdk.EnableMediaCodecFairMutex, kIfSet},
        {MEDIA_PLAYER_OPTION_ENABLE_MEDIA_CODEC_MONITOR, sdk.EnableMediaCodecMonitor, kIfSet},
    });
    // The report gets the setting itself, whether or not the option below is written.
    writer.lockReport()->play.video.enableMediaCodecAsync = sdk.EnableMediaCodecAsync;
    // The answer of write decides about the options that depend on this one: the two memcpy
    // settings go out only together with the asynchronous mode.
    if (writer.write(MEDIA_PLAYER_OPTION_MEDIA_CODEC_ASYNC_ENABLE, sdk.EnableMediaCodecAsync, kIfOn)) {
        writer.write(MEDIA_PLAYER_OPTION_FIX_MEDIA_CODEC_MEMCPY_CRASH, sdk.FixMcAsyncMemcpyCrash);
        writer.write(MEDIA_PLAYER_OPTION_FIX_MEDIA_CODEC_MEMCPY_CRASH_V2, sdk.FixMcAsyncMemcpyCrashV2);
    }
    // The number of frames has a meaning only with the pipeline control, so it follows that
    // option.
    if (writer.write(MEDIA_PLAYER_OPTION_ENABLE_MEDIA_CODEC_PIPELINE_CTL, sdk.EnableMediaCodecPipeline,
                     kIfSet))
        writer.write(MEDIA_PLAYER_OPTION_FRAME_NUMS_IN_MEDIA_CODEC, sdk.FrameNumsInMediaCodec);
    if (writer.write(MEDIA_PLAYER_OPTION_ENABLE_MEDIA_CODEC_DEATH_CHECK, sdk.EnableMediaCodecDeathCheck,
                     kIfOn)) {
        // Two settings can give the interval, and the earlier one in the list wins if it is
        // positive. With MediaCodecCheckInterval at 0 and MediaCodecDeathCheckIntervalMs at 500,
        // the interval becomes 500.
        writer.writeFirst(
            MEDIA_PLAYER_OPTION_MEDIA_CODEC_DEATH_CHECK_INTERVAL_MS,
            {{sdk.MediaCodecCheckInterval, kIfPositive}, {sdk.MediaCodecDeathCheckIntervalMs, kIfPositive}});
        // Chosen like the interval, but independently of it: the two values may come from
        // different pairs of settings.
        writer.writeFirst(
            MEDIA_PLAYER_OPTION_MEDIA_CODEC_DEATH_TIMEOUT_MS,
            {{sdk.MediaCodecDeadTimeThresh, kIfPositive}, {sdk.MediaCodecDeathCheckTimeoutMs, kIfPositive}});
    }
}

// Called for vvrix streams alone. The settings marked kIfPositive are skipped at 0 or below, which
// leaves those options untouched.
void configVersatileVideoCoding(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    writer.write({
        {MEDIA_PLAYER_OPTION_VVC_LOW_LATENCY, sdk.VVCLowLatency, kIfPositive},
        {MEDIA_PLAYER_OPTION_VVC_NALSIZE_CHECK, sdk.VVCNalsizeCheck, kIfPositive},
        {MEDIA_PLAYER_OPTION_VVC_WPP_MODE, sdk.VVCWppMode, kIfPositive},
        {MEDIA_PLAYER_OPTION_SET_MAX_FPS, sdk.VVCMaxFps, kIfPositive},
        {MEDIA_PLAYER_OPTION_VVC_THREAD_NUM, sdk.VVCThreadNum, kIfPositive},
        {MEDIA_PLAYER_OPTION_VVC_PARALLEL_FRAMES, sdk.VVCParallelFrames, kIfPositive},
        {MEDIA_PLAYER_OPTION_VVC_ADVANCED_SIMD, sdk.VVCAdvancedSimd, kIfPositive},
        {MEDIA_PLAYER_OPTION_ENABLE_CPPVVRIXCODEC_OPT, sdk.EnableCPPVVRIXCodecOpt},
    });
}

void configAVSync(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    writer.write({
        {MEDIA_PLAYER_OPTION_ALWAYS_DO_AV_SYNC, sdk.AlwaysDoAVSync},
        {MEDIA_PLAYER_OPTION_AV_NO_SYNC_THRESHOLD, sdk.AVNoSyncThreshold, kIfPositive},
        {MEDIA_PLAYER_OPTION_AVNOSYNC_REPORT_THRES, sdk.NoSyncReportReportThres, kIfPositive},
    });
    // The threshold goes out only if the monitor does, as it has no use without it.
    if (writer.write(MEDIA_PLAYER_OPTION_MONITOR_AV_SYNC, sdk.avSyncCheck.Enabled, kIfOn))
        writer.write(MEDIA_PLAYER_OPTION_AVSYNC_MONITOR_DIFF, sdk.avSyncCheck.Threshold);

    const std::string& url = writer.config.getURLInfo().getOriginUrl();
    // The address is tested first, so that the option isn't written for other streams. Once
    // synchronisation is off, the frame-drop settings below are skipped; a radio stream whose
    // setting isn't on still gets them.
    if (url.find("/radio/") != url.npos &&
        writer.write(MEDIA_PLAYER_OPTION_NO_AV_SYNC, sdk.RadioNodeDisableAVSync, kIfOn))
        return;
    if (!sdk.avSyncConfig.isValid()) return;
    writer.write(MEDIA_PLAYER_OPTION_SET_FRAMES_DROP, sdk.avSyncConfig.DropFrameCount, kIfGiven);
    // A given 10 becomes 40 and 100 stays 100. Without a value the option isn't written, rather
    // than being raised to the minimum.
    if (const auto& diffMs = sdk.avSyncConfig.FramesDropChangeDiffTime; diffMs.hasValue())
        writer.write(MEDIA_PLAYER_OPTION_FRAMES_DROP_CHANGE_DIFF_TIMES,
                     fromStream(std::max(diffMs.value(), kMinFramesDropDiffMs)));
}

void configDropFrame(const TesselOptionWriter& writer) {
    const auto lockedReport = writer.lockReport();
    // An empty property writes none of the three options. If there is one, all three go out, with
    // -1 for a missing rate and 0 for a missing minimum, and "enable" has to be exactly 1 to count
    // as on.
    if (const auto wish = writer.properties.getJSON("SarnexKeySetDropFrameConfig"); !wish.empty()) {
        auto& report = lockedReport->player;
        writer.write({
            {MEDIA_PLAYER_OPTION_DROP_FRAME_BY_USER, fromProperty(wish.optInt("enable", 0) == 1), kAlways,
             &report.enableDropFrame},
            {MEDIA_PLAYER_OPTION_DROP_FRAME_RATE, fromProperty(wish.optInt("dropFrameRate", -1)), kAlways,
             &report.dropFrameRate},
            {MEDIA_PLAYER_OPTION_DROP_FRAME_MIN_FPS, fromProperty(wish.optInt("dropFrameMinFps", 0)), kAlways,
             &report.dropFrameMinFps},
        });
    }
    // Comes from the stream data and doesn't depend on the host's wish above.
    writer.write(MEDIA_PLAYER_OPTION_DROP_FRAME_THRESHOLD, writer.sdk.DropFrameThresholdMs, kIfPositive);

    const auto& dropping = writer.sdk.dropFrameConfig;
    // The remaining options tune dynamic dropping and are of no use without it.
    if (dropping.EnableDynamicFrameDropping != 1) return;
    writer.write({
        {MEDIA_PLAYER_OPTION_ENABLE_DYNAMIC_FRAME_DROPPING, dropping.EnableDynamicFrameDropping, kAlways,
         &lockedReport->play.video.dynamicFrameDrop},
        {MEDIA_PLAYER_OPTION_DYNAMIC_FRAME_DROPPING_MULTIPLE, dropping.DynamicFrameDroppingMultiple, kIfSet},
        {MEDIA_PLAYER_OPTION_DYNAMIC_FRAME_DROPPING_CHECK_PERIOD, dropping.DynamicFrameDroppingCheckPeriod,
         kIfSet},
        {MEDIA_PLAYER_OPTION_DYNAMIC_DROPPING_CHECK_COUNT, dropping.DynamicDroppingCheckCount, kIfSet},
    });
}

}  // namespace

// The steps build on one another: the codec has to be recognised before hardware decoding is
// chosen, because it names the property to ask. That choice then decides whether the hardware
// options are written, and the codec's id whether the vvrix ones are.
void configVideoDecoder(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    // Held to the end because report refers into it. The helpers called meanwhile take the report
    // again on the same thread, which lockReport has to permit.
    const auto lockedReport = writer.lockReport();
    auto& report = lockedReport->play.video;
    const TesselConfig& config = writer.config;
    const std::string codecText = config.getStreamInfo().getVCodec(config.getResolution(), config.getLevel());
    const Codec* codec = recogniseCodec(writer, codecText);

    const TesselSetting hardware = chooseHardwareDecode(writer, codec);
    writer.write(MEDIA_PLAYER_OPTION_HARDWARE_DECODE_ENABLE, hardware);
    // The option gets the number as it is, but just 1 counts as hardware for the report and for
    // the options below.
    report.hardwareDecode = hardware.number() == 1;
    TESSEL_LOGD(writer.id, "hardware decode: %d, video encoder: %s", report.hardwareDecode,
                codecText.c_str());
    if (report.hardwareDecode) configHardwareDecoder(writer, codec);
    configMediaCodec(writer);

    report.forbidHevrix = writer.remote.mForbidHevrix.value;  // only reported: nothing else could decode it
    writer.write({
        {MEDIA_PLAYER_OPTION_HEVRIX_SW_FORBIDDEN, 0},
        {MEDIA_PLAYER_OPTION_ENABLE_FALLBACK_SW_DEC, sdk.EnableFallbackSwDec, kAlways, &report.fallbackSwDec},
        {MEDIA_PLAYER_OPTION_CODEC_FB_ERR_SOLVER_ENABLE, sdk.CodecFallbackErrorSolverEnable, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_VIDEO_SOFTWARE_DECODER_FIRST, sdk.EnableSoftwareDecoderFirst},
        {MEDIA_PLAYER_OPTION_RJ_CODEC_LOW_LATENCY, sdk.EnableSoftwareDecoderLowLatency},
        {MEDIA_PLAYER_OPTION_ENABLE_CPPHEVRIXCODEC_OPT, sdk.EnableHevrixCppCodecOpt},
        {MEDIA_PLAYER_OPTION_SET_FORCE_DECODE_MS_GAPS, sdk.ForceDecodeMsGaps},
        {MEDIA_PLAYER_OPTION_SET_FORCE_DECODE_SWITCH, sdk.ForceDecodeSwitch},
    });
    // The null check is needed, since an unrecognised codec gets this far.
    if (codec && codec->id == kVvc) configVersatileVideoCoding(writer);
}

// Writes the options for rendering first, then those for synchronisation and for dropping frames,
// which have their own conditions.
void configVideoOutput(const TesselOptionWriter& writer) {
    const auto& sdk = writer.sdk;
    writer.write({
        {MEDIA_PLAYER_OPTION_DESIRED_RENDER_TYPE, kRenderForAnyWindow},  // it may change during a play
        {MEDIA_PLAYER_OPTION_SETTING_RENDER_TYPE, writer.remote.mRenderType},
        {MEDIA_PLAYER_OPTION_FRAME_RENDER_CALLBACK_RENDER_INFO, kAllRenderInfo},
        {MEDIA_PLAYER_OPTION_ENABLE_PIXEL_FORMAT_FULL_RANGE, sdk.EnablePixelFormatFullRange},
        {MEDIA_PLAYER_OPTION_SET_FORCE_RENDER_MS_GAPS, sdk.ForceRenderMsGaps},
        {MEDIA_PLAYER_OPTION_ENABLE_SET_DRAWABLE_SIZE_WITH_LIVE_SIZE, sdk.EnableSetDrawableSize, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_COMPARE_DRAWABLE_WITH_WINDOW, sdk.EnableCompareDrawableWithWindow, kIfOn},
        {MEDIA_PLAYER_OPTION_ENABLE_IGNORE_GL_ACTIVE, writer.property("SarnexKeySetEnableIgnoreGlActive"),
         kIfOn},
        {MEDIA_PLAYER_OPTION_DISABLE_RESIGN_ACTIVE, writer.property("SarnexKeySetDisableResignActive"),
         kIfOn},
    });
    configAVSync(writer);
    configDropFrame(writer);
}

// Combines the stream data's settings with the remote ones for SEI messages, then records in the
// report how they are checked and where they should come from.
void configSei(const TesselOptionWriter& writer) {
    constexpr int32_t kNotifyAllSeiMs = 1000;
    const auto& sdk = writer.sdk;
    const auto& remote = writer.remote;
    writer.write({
        {MEDIA_PLAYER_OPTION_DECODE_EXTERN_INFO, sdk.DecodeSEIEnabled, kIfGiven},
        {MEDIA_PLAYER_OPTION_DISABLE_ALGO_SEI, sdk.DisableAlgoSei},
        {MEDIA_PLAYER_OPTION_ENABLE_DECODE_MULTI_SEI, remote.mEnableDecodeMultiSei},
        {MEDIA_PLAYER_OPTION_ENABLE_DECODE_MULTI_SEI_IN_NAL, remote.mEnableDecodeMultiSeiInNal},
        {MEDIA_PLAYER_OPTION_ENABLE_DECODE_SEI_ONCE, remote.mEnableDecodeSeiOnce},
    });
    // The threshold belongs to the synchronised notification and goes out only if that is turned
    // on.
    if (writer.write(MEDIA_PLAYER_OPTION_ENABLE_PTS_SYNCED_SEI_NOTIFICATION, sdk.EnableCacheSei, kIfOn))
        writer.write(MEDIA_PLAYER_OPTION_NOTIFY_ALL_SEI_THRESHOLD, kNotifyAllSeiMs);
    // The stream data is asked before the remote setting. The last entry has no condition, so the
    // option is written as 0 when neither is on.
    writer.writeFirst(MEDIA_PLAYER_OPTION_ENABLE_NOTIFY_SEI_IMMEDIATELY_BEFORE_FIRSTFRAME,
                      {{sdk.EnableNotifySeiBeforeFirstFrame, kIfOn},
                       {remote.mEnableNotifySeiImmediatelyBeforeFirstFrame, kIfOn},
                       {0}});

    // Changes the report and no player option.
    if (sdk.seiCheck.isValid() && sdk.seiCheck.Enabled) {
        TESSEL_LOGD(writer.id, "enable sei check");
        writer.lockReport()->play.sei.enableCheck = true;
    }
    // Reported for every value, but the sources are passed on to the logger only when it is 1.
    writer.lockReport()->play.sei.checkSource = sdk.CheckSeiSource;
    if (sdk.CheckSeiSource != 1) return;
    for (const std::string& source : sdk.SeiSource.value())
        writer.config.getLoggerService().updateSeiSources(source);
}

}  // namespace tesselplayer::module
