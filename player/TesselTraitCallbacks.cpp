#include "player/TesselTraitCallbacks.h"

#include <algorithm>
#include <utility>

namespace tesselplayer::module {

const char* traitTypeName(TesselTraitType type) {
    constexpr const char* kNames[] = {"kLiveCallbackTrait",     "kAbrCallbackTrait",
                                      "kExtVoiceCallbackTrait", "kProxyVoiceCallbackTrait",
                                      "kDrawByPassTrait",       "kExtRenderTrait"};
    const auto index = static_cast<size_t>(type);
    return index < std::size(kNames) ? kNames[index] : "kUnknown";
}

AudioFrameInfo::AudioFrameInfo(const uint8_t* const* source, int32_t count, int32_t bytesPerPlane,
                               int32_t samples, int64_t pts)
    : planeCount(std::clamp(count, 0, kMaxPlanes)), bytesPerPlane(bytesPerPlane), samples(samples), pts(pts) {
    for (int32_t i = 0; i < planeCount; ++i) {
        if (!source[i] || bytesPerPlane < 1) continue;
        planes[i] = new uint8_t[bytesPerPlane];
        std::copy_n(source[i], bytesPerPlane, planes[i]);
    }
}

AudioFrameInfo::AudioFrameInfo(const AudioFrameInfo& other)
    : AudioFrameInfo(other.planes.data(), other.planeCount, other.bytesPerPlane, other.samples, other.pts) {}

AudioFrameInfo::AudioFrameInfo(AudioFrameInfo&& other) noexcept
    : planes(std::exchange(other.planes, {})),
      planeCount(other.planeCount),
      bytesPerPlane(other.bytesPerPlane),
      samples(other.samples),
      pts(other.pts) {}

AudioFrameInfo::~AudioFrameInfo() {
    for (const uint8_t* plane : planes) delete[] plane;
}

}  // namespace tesselplayer::module
