// Plain functions that receive a player's sound in place of the observer.
#pragma once

#include <cstdint>

namespace tesselplayer::orvane {

// Its address is the value of the 64-bit property "SarnexKeySetNativeAudioProcessor". The record stays the
// host's and must live as long as the player. The functions are called on the player's thread; any may be
// null.
struct TesselNativeAudioProcessor {
    // Valid during the call.
    struct Frame {
        uint8_t* planes[8];
        int32_t planeCount;
        int32_t bytesPerPlane;
        int32_t samples;
        int64_t pts;
    };

    void (*onOpen)(void* userData, int32_t sampleRate, int32_t channels, int32_t deviceValue);
    void (*onProcess)(void* userData, Frame* frame, uint32_t samples, int64_t pts);
    void (*onClose)(void* userData);
    void (*reserved)(void* userData);
    void* userData;
};

}  // namespace tesselplayer::orvane
