/*
 * Clears the map of texts, either wholly or down to the keys listed here. The exclusive lock keeps
 * readers out meanwhile.
 */
#include "runtime/engine/StrConfig.h"

#include <algorithm>

#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm {

namespace {

// A key listed here survives reset(false); reset(true) ignores the list.
constexpr int32_t kKept[] = {
    option::kVolumeInfo,
    option::kKeptText2,
    option::kKeptText3,
    option::kAudioEffectModelPath,
    option::kAudioMetricModelPath,
    option::kRtcProfileConfig,
    option::kExtraSourceUrl,
    option::kMaskUrl,
    option::kAudioLiveBalance3Config,
    option::kAudioStereoPlaybackParameterUpdated,
    option::kTonalkitDenoiseConfig,
    option::kTonalkitAlgoPosition1Config,
    option::kTonalkitAlgoPosition2Config,
    option::kTonalkitAlgoPosition3Config,
    option::kTonalkitAlgoPosition4Config,
};

}  // namespace

void StrConfig::reset(bool all) {
    std::lock_guard lock(mMutex);
    // The predicate answers true for what goes: entries whose key isn't found in kKept, or
    // everything with `all`.
    std::erase_if(mValues, [all](const auto& entry) {
        return all || std::count(std::begin(kKept), std::end(kKept), entry.first) == 0;
    });
}

}  // namespace com::zq::qxm
