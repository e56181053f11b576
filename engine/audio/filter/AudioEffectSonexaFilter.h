// Runs a plug-in of the Sonexa effect library on the frames, in place. The library isn't part of the engine:
// until it has registered its factory, these filters refuse every frame.
#pragma once

#include <atomic>
#include <string>

#include "engine/audio/filter/AVFilter.h"

namespace com::zq::qxm::player {

class AVNode;

// The records that the library sees; their layout is fixed.
struct SonexaProcessParam {
    int32_t channels, sampleRate, samples, sampleFormat, dataSize;
    int64_t ptsMs;
    void* planes[8];
};
struct SonexaPluginParam {
    int32_t durationMs;
    const char* globalText;  // Calitune
    const char* cacheDir;
    int32_t batType;  // Calitune
    int32_t processFrameSize;
    int32_t mode, interval, period, offset;  // Eldrune, as the path
    const char* path;
};
struct SonexaPlugin {
    enum Query : int32_t { kType = 1, kDescription = 2, kDetectionResult = 5 };
    enum Command : int32_t { kMode = 1, kFirstOption = 3, kSecondOption = 4, kDetectionConfig = 6 };

    void* context;
    int32_t (*process)(void* context, SonexaProcessParam* frame);  // 0: success
    int32_t (*getInt)(void* context, int32_t query, int32_t defaultValue);
    const char* (*getText)(void* context, int32_t query);
    void (*control)(void* context, int32_t command, int32_t value);
};
struct SonexaFactory {
    void* reserved;
    SonexaPlugin* (*create)(const SonexaPluginParam* param, int32_t effectKind);
    void (*destroy)(SonexaPlugin* plugin);
};
static_assert(sizeof(SonexaProcessParam) == 96 && sizeof(SonexaPluginParam) == 56);

struct SonexaFactoryRegistry {
    static inline std::atomic<const SonexaFactory*> sSonexaFactory{nullptr};
};

class AudioEffectSonexaFilter final : public AVFilter {
public:
    enum Kind : int32_t { kCalitune = 0, kEldrune = 1, kDetection = 2 };

    AudioEffectSonexaFilter(AVNode& graph, Kind kind);
    ~AudioEffectSonexaFilter() override;

    int32_t write(AVBuffer* frame) override;
    // The Calitune type, the detection's configuration.
    int setIntValue(uint32_t key, int32_t value) override;
    plinthkit::String getStrConfigValue(uint32_t key) override;  // the detection's result

private:
    void initPluginParam();
    int32_t processFrameSize();
    void control(SonexaPlugin::Command command, int32_t value);
    const char* pluginText(SonexaPlugin::Query query);
    void reportConfiguration();

    AVNode& mGraph;
    const Kind mEffectKind;
    const SonexaFactory* const mFactory = SonexaFactoryRegistry::sSonexaFactory;
    SonexaPlugin* mPlugin = nullptr;
    SonexaPluginParam mPluginParam{};
    std::string mGlobalText, mCacheDir, mPath;  // what mPluginParam points to

    int32_t mMode = 0;  // wanted; the one in use is mPluginParam.batType
    bool mConfigReported = false;
    int32_t mFailCount = 0;
};

}  // namespace com::zq::qxm::player
