// Pictures and sound as a host receives them, and what is told about them.
//
// What toString() answers is valid until the next call for the same class on the same thread.
#pragma once

#include <cstdint>

#include "api/include/OrvaneTypes.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

// A picture in OpenGL memory; not used on this platform.
class ORVANE_EXPORT OrvaneVideoTexture {
public:
    OrvaneVideoTexture() = default;
    OrvaneVideoTexture(int32_t texId, void* eglContext) : texId(texId), eglContext(eglContext) {}
    bool operator==(const OrvaneVideoTexture& other) const = default;

    const char* toString() const;

    int32_t texId = -1;
    void* eglContext = nullptr;
};

// A picture in Direct3D memory; not used on this platform.
class ORVANE_EXPORT OrvaneVideoD3DBuffer {
public:
    using VideoProcess = bool (*)(void*, void*, int32_t, int32_t, int32_t, void*, int32_t, int32_t);

    OrvaneVideoD3DBuffer() = default;
    OrvaneVideoD3DBuffer(void* d3dDevice, void* buffer, int32_t index, VideoProcess videoProcessPtr,
                         void* userData);
    bool operator==(const OrvaneVideoD3DBuffer& other) const = default;

    const char* toString() const;

    void* d3dDevice = nullptr;
    void* buffer = nullptr;
    int32_t index = -1;
    VideoProcess videoProcessPtr = nullptr;
    void* userData = nullptr;
};

// A copy has pixels of its own. d3dBuffer is neither copied nor compared.
class ORVANE_EXPORT OrvaneVideoFrame {
public:
    OrvaneVideoFrame() = default;
    OrvaneVideoFrame(const uint8_t* bytes, uint64_t length);  // copies them
    OrvaneVideoFrame(const OrvaneVideoFrame& other);
    OrvaneVideoFrame& operator=(const OrvaneVideoFrame& other);
    ~OrvaneVideoFrame();
    bool operator==(const OrvaneVideoFrame& other) const;

    const char* toString() const;

    OrvaneVideoBufferType bufferType = OrvaneVideoBufferTypeUnknown;
    OrvanePixelFormat pixelFormat = OrvanePixelFormatUnknown;
    int32_t width = 0;
    int32_t height = 0;
    int32_t stride = 0;  // bytes from one row to the next
    int64_t pts = 0;     // in milliseconds
    OrvaneVideoD3DBuffer d3dBuffer;
    OrvaneVideoTexture texture;
    uint8_t* buffer = nullptr;  // owned, and made with new[]
    uint64_t bufferLength = 0;
};

// The samples belong to the library and are valid during the callback only.
class ORVANE_EXPORT OrvaneAudioFrame {
public:
    const char* toString() const;

    OrvaneAudioBufferType bufferType = OrvaneAudioBufferTypeUnknown;
    int32_t sampleRate = 0;
    int32_t channels = 0;
    int32_t bitDepth = 0;  // 32: floats, beside the device; 16: integers, in its place
    bool planar = false;
    int64_t pts = 0;                 // in milliseconds
    uint8_t* const* data = nullptr;  // the planes: one for each channel if planar, else one
    uint64_t bufferLength = 0;       // bytes in each plane
    int32_t samples = 0;             // for each channel
};

// A part of the picture, in fractions of its size.
class ORVANE_EXPORT OrvaneVideoArea {
public:
    OrvaneVideoArea() = default;
    OrvaneVideoArea(float x, float y, float width, float height) : x(x), y(y), width(width), height(height) {}

    const char* toString() const;

    float x = 0;
    float y = 0;
    float width = 1;
    float height = 1;
};

class ORVANE_EXPORT OrvaneVideoStreamInfo {
public:
    const char* toString() const;

    int32_t width = 0;
    int32_t height = 0;
    int32_t fps = 0;
};

// How far the sound is below full scale, in dB: 9 for a tone at -9 dB. -1 means unknown.
class ORVANE_EXPORT OrvaneAudioVolume {
public:
    const char* toString() const;

    int32_t audioOutletDb = 1;   // as it is played
    int32_t audioDecoderDb = 1;  // as it was decoded
};

// The loudness that the publisher announces, and the one that the settings aim at. The player reports both
// and changes nothing.
class ORVANE_EXPORT OrvaneAudioLoudnessInfo {
public:
    const char* toString() const;

    float sourceLuft = 0;
    float sourcePeak = 0;  // in dB
    float targetLufs = 0;
    bool isEnableExternalAETargetLufs = false;
};

// Of the frame that is about to be rendered.
struct OrvaneVideoFrameRenderMetaInfo {
    int64_t pts = 0;
};
struct OrvaneAudioFrameRenderMetaInfo {
    int64_t pts = 0;
};

}  // namespace tesselplayer::orvane
