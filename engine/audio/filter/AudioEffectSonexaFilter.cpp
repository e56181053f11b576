/*
 * Puts audio frames through a plug-in that a registered factory creates. The constructor collects
 * the parameters from the graph, has the plug-in made and sends it the start options. After that
 * write() hands over each frame's planes, preceded by a mode change if one is due, and reports the
 * configuration to the panel's metrics once processing succeeds. A new mode is only noted when it
 * is set; write() compares it with the one in use.
 */
#include "engine/audio/filter/AudioEffectSonexaFilter.h"

#include <algorithm>

#include "engine/audio/AudioFormat.h"
#include "engine/player/AVNode.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_effect_sonexa";
constexpr int32_t kGlobalEffectText = 1001;
// A plug-in that keeps failing would otherwise log at every frame.
constexpr int32_t kLoggedFailures = 5;
constexpr int32_t kDefaultEldruneInterval = 150, kDefaultEldrunePeriod = 1800, kDefaultEldruneOffset = 30;

// The result points into the string, which must stay alive and unchanged while the pointer is in
// use.
const char* textOrNull(const std::string& text) { return text.empty() ? nullptr : text.c_str(); }

}  // namespace

AudioEffectSonexaFilter::AudioEffectSonexaFilter(AVNode& graph, Kind kind)
    : AVFilter(&graph), mGraph(graph), mEffectKind(kind) {
    // The registry is read once, at construction: a factory that registers later serves only
    // filters made after that. Without one mPlugin stays null and write() answers -1.
    if (!mFactory) {
        AV_LOGE(nullptr, "SonexaFactoryRegistry::sSonexaFactory is null");
        return;
    }
    // Has to come before create(), which gets the filled record.
    initPluginParam();
    mPlugin = mFactory->create(&mPluginParam, kind);
    // The defaults differ: unset, the first option is negative and isn't sent, while the second is
    // sent as 0.
    const int32_t first = graph.configInt(option::kSonexaFirstOption, -1);
    const int32_t second = graph.configInt(option::kSonexaSecondOption, 0);
    if (first >= 0) control(SonexaPlugin::kFirstOption, first);
    if (second >= 0) control(SonexaPlugin::kSecondOption, second);
}

AudioEffectSonexaFilter::~AudioEffectSonexaFilter() {
    if (mPlugin) mFactory->destroy(mPlugin);
}

void AudioEffectSonexaFilter::initPluginParam() {
    SonexaPluginParam& param = mPluginParam;
    param.durationMs = mGraph.panel().metrics().getIntValue(option::kDuration, 0);
    // The record holds bare pointers, so the text is kept in a member for them to point into.
    mCacheDir = mGraph.panel().text(key::kCacheDir);
    param.cacheDir = textOrNull(mCacheDir);
    // Without this option the size stays 0.
    if (mGraph.configInt(option::kSonexaFixedFrameSize)) param.processFrameSize = processFrameSize();

    if (mEffectKind == kEldrune) {
        param.mode = mGraph.configInt(option::kEldruneMode);
        param.interval = getIntValue(option::kEldruneInterval, kDefaultEldruneInterval);
        param.period = getIntValue(option::kEldrunePeriod, kDefaultEldrunePeriod);
        param.offset = getIntValue(option::kEldruneOffset, kDefaultEldruneOffset);
        // Copies the characters, as the returned string ends with this statement.
        mPath = mGraph.getStrConfigValue(option::kEldrunePath).c_str();
        param.path = textOrNull(mPath);
        AV_LOGI(this, "[sonexa_debug] mode:%d interval:%d period:%d offset:%d path:%s processFrameSize:%d",
                param.mode, param.interval, param.period, param.offset, mPath.c_str(),
                param.processFrameSize);
    } else if (mEffectKind == kCalitune) {
        QxGlobalConfig& global = QxGlobalConfig::instance();
        // The flag is cleared when it is seen, so one raise gives the text to one filter; without
        // it globalText stays null.
        if (global.getIntValue(QxGlobalConfig::kEffectParameterPending, 0)) {
            global.setIntValue(QxGlobalConfig::kEffectParameterPending, 0);
            mGlobalText = global.getStringValue(kGlobalEffectText).c_str();
            param.globalText = textOrNull(mGlobalText);
        }
        // Both get the same value, so the first write() sees no change and sends no mode command.
        param.batType = mMode = getIntValue(option::kCalituneType, 0);
        AV_LOGI(this, "[sonexa_debug] batType:%d processFrameSize:%d", mMode, param.processFrameSize);
    }
}

// Codec 27 gives 8192, codec 2 with profile 1 gives 1024. Codec 2 with another profile falls to
// 2048, like the other codecs.
int32_t AudioEffectSonexaFilter::processFrameSize() {
    constexpr int32_t kAacCodec = 2, kLongFrameCodec = 27, kLowComplexityProfile = 1;
    constexpr int32_t kAacFrame = 1024, kLongFrame = 8192, kOtherFrame = 2048;
    const int32_t codec = getIntValue(key::kAudioCodecId, 0);
    if (codec == kLongFrameCodec) return kLongFrame;
    return codec == kAacCodec && getIntValue(key::kAudioProfile, 0) == kLowComplexityProfile ? kAacFrame
                                                                                             : kOtherFrame;
}

int32_t AudioEffectSonexaFilter::write(AVBuffer* buffer) {
    const AVFrame* frame = audioFrameOf(*buffer);
    if (!frame || !mPlugin || !mPlugin->process) return -1;
    // The values follow the order of the record's fields, which the library relies on.
    SonexaProcessParam param{frame->ch_layout.nb_channels,
                             frame->sample_rate,
                             frame->nb_samples,
                             frame->format,
                             buffer->getIntValue(key::kDataSize, 0),
                             frame->pts,
                             {}};
    // Copies the eight plane pointers, not the samples, so the plug-in works on the frame's own
    // memory.
    std::ranges::copy(frame->data, param.planes);

    // Stores the wanted mode as the one in use and compares it with the former: a change from 0 to
    // 3 is sent once, ahead of the first frame it applies to. The report is then due again, since
    // the type and description may differ.
    if (std::exchange(mPluginParam.batType, mMode) != mMode) {
        control(SonexaPlugin::kMode, mMode);
        mConfigReported = false;
    }
    const int32_t result = mPlugin->process(mPlugin->context, &param);
    if (result == 0) {
        if (!std::exchange(mConfigReported, true)) reportConfiguration();
    } else if (mFailCount < kLoggedFailures) {
        // Successes don't reset the count, so five failures are logged in the filter's whole life.
        ++mFailCount;
        AV_LOGI(this, "[sonexa_debug]:config sonexa filter failed, ret:%d", result);
    }
    return result;
}

// Called after a successful process(), so mPlugin isn't null here. The detection kind has nothing
// to report.
void AudioEffectSonexaFilter::reportConfiguration() {
    AVMetrics& metrics = mGraph.panel().metrics();
    if (mEffectKind == kEldrune) {
        metrics.setIntValue(option::kEldruneConfigured, 1);
        AV_LOGI(this, "[sonexa_debug]:config eldrune render success");
    } else if (mEffectKind == kCalitune && mPlugin->context && mPlugin->getInt) {
        const int32_t type = mPlugin->getInt(mPlugin->context, SonexaPlugin::kType, -1);
        const char* description = pluginText(SonexaPlugin::kDescription);
        metrics.setIntValue(option::kCalituneType, type);
        if (description) metrics.setTextOnce(option::kCalituneDescription, description);
        AV_LOGI(this, "[sonexa_debug]:config calitune success, type: %d configDes:%s", type,
                description ? description : "NULL");
    }
}

// The detection's configuration goes to the plug-in at once, the Calitune type waits for the next
// write(). Other keys are ignored, and also answered with 0.
int AudioEffectSonexaFilter::setIntValue(uint32_t key, int32_t value) {
    if (keyId(key) == option::kSonexaDetectionConfig) control(SonexaPlugin::kDetectionConfig, value);
    if (keyId(key) == option::kCalituneType) mMode = value;
    return 0;
}

// Gives an empty string for other keys and while the plug-in has no text.
plinthkit::String AudioEffectSonexaFilter::getStrConfigValue(uint32_t key) {
    const char* text =
        keyId(key) == option::kSonexaDetectionResult ? pluginText(SonexaPlugin::kDetectionResult) : nullptr;
    return text ? plinthkit::String::fromChars(text) : plinthkit::String();
}

// Does nothing if no plug-in was created or it lacks a context or this function, so callers
// needn't check.
void AudioEffectSonexaFilter::control(SonexaPlugin::Command command, int32_t value) {
    if (mPlugin && mPlugin->context && mPlugin->control) mPlugin->control(mPlugin->context, command, value);
}

const char* AudioEffectSonexaFilter::pluginText(SonexaPlugin::Query query) {
    return mPlugin && mPlugin->getText ? mPlugin->getText(mPlugin->context, query) : nullptr;
}

}  // namespace com::zq::qxm::player
