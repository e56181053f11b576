// How a host takes pictures instead of having them drawn into a window.
#pragma once

#include <cstdint>

namespace nimbrel::qxplayer {

struct QxVideoFrame {
    const uint8_t* pixels = nullptr;  // red, green, blue and alpha, a byte each; valid during the call
    int32_t stride = 0;               // bytes from one row to the next
    uint32_t width = 0;  // in samples, which are square unless notice::kSarChanged tells another shape
    uint32_t height = 0;
    int64_t ptsMs = 0;
};

// Called on the engine's video thread when the picture is due. It may unbind or destroy its window.
using VideoFrameCallback = void (*)(void* userData, const QxVideoFrame& frame);

}  // namespace nimbrel::qxplayer
