#include "core/base/TesselRandomEngine.h"

#include <algorithm>
#include <array>
#include <functional>

#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

TesselRandomEngine::TesselRandomEngine() {
    // Identifiers of many machines meet in one place, where a seed of only 32 bits would soon repeat.
    std::array<uint32_t, 8> words;
    std::random_device device;
    std::generate(words.begin(), words.end(), std::ref(device));
    std::seed_seq seed(words.begin(), words.end());
    mEngine.seed(seed);
}

TesselRandomEngine& TesselUtils::randomEngine() {
    static TesselRandomEngine& engine = *new TesselRandomEngine;  // never destroyed: threads may outlive main
    return engine;
}

TesselRandomEngine::result_type TesselRandomEngine::operator()() {
    std::lock_guard lock(mMutex);
    return mEngine();
}

}  // namespace tesselplayer::base
