// What the engine hands out straight from its own threads, not as notifications: SEI, the times of packets
// and frames, decoded sound. A listener implements one of these interfaces and opens the trait of that type.
//
// Closing a trait waits for a call in flight. So a listener posts its work elsewhere, and waits for nothing.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace tesselplayer::module {

enum class TesselTraitType : int32_t {
    kUnknown = -1,
    kLiveCallbackTrait,        // TesselLiveTraitCallback
    kAbrCallbackTrait,         // TesselAbrTraitCallback
    kExtVoiceCallbackTrait,    // TesselVoiceTraitCallback: gets the sound in place of the device
    kProxyVoiceCallbackTrait,  // TesselVoiceTraitCallback: gets a copy of what the device plays
    kDrawByPassTrait,          // this and the next can't be opened
    kExtRenderTrait,
};

const char* traitTypeName(TesselTraitType type);

struct TraitCallback {
    virtual ~TraitCallback() = default;
};

// Data is valid during the call only. mediaType is 0 for video and 1 for audio.
struct TesselLiveTraitCallback : TraitCallback {
    virtual void onSeiImmediately(int32_t size, const char* content) = 0;  // may lack a NUL
    virtual void onPacketDidReceive(int32_t mediaType, int64_t dts, int64_t pts, const std::string& info) = 0;
    virtual void onFrameWillRender(int32_t mediaType, int64_t dts, int64_t pts, const std::string& info) = 0;
    virtual void onSeiDataParsed(int64_t pts, int64_t type, const std::string& content) = 0;
    virtual void onReceiveBinarySei(const uint8_t* data, int32_t size) = 0;
};

struct TesselAbrTraitCallback : TraitCallback {
    virtual void onAbrEvent(int64_t value, const std::string& text) = 0;
};

struct AudioMediaInfo {
    int32_t sampleRate = 0;
    int32_t samplesPerFrame = 0;
    int32_t reserved = 0;
    int32_t channels = 0;
    int32_t sampleFormat = -1;  // FFmpeg's numbering; 8 is planar float
    int64_t duration = 0;
};

// A block of sound that owns its planes. Hosts with a native audio processor see this layout.
struct AudioFrameInfo {
    static constexpr int32_t kMaxPlanes = 8;

    AudioFrameInfo() = default;
    // Copies up to kMaxPlanes planes; a null one stays null.
    AudioFrameInfo(const uint8_t* const* planes, int32_t planeCount, int32_t bytesPerPlane, int32_t samples,
                   int64_t pts);
    AudioFrameInfo(const AudioFrameInfo& other);
    AudioFrameInfo(AudioFrameInfo&& other) noexcept;
    AudioFrameInfo& operator=(const AudioFrameInfo&) = delete;
    ~AudioFrameInfo();

    std::array<uint8_t*, kMaxPlanes> planes{};
    int32_t planeCount = 0;
    int32_t bytesPerPlane = 0;
    int32_t samples = 0;  // of one channel
    int64_t pts = 0;
};

// The answers are 0 for success.
struct TesselVoiceTraitCallback : TraitCallback {
    virtual int32_t onAudioOpen(const AudioMediaInfo& info) = 0;
    virtual int32_t onAudioWrite(AudioFrameInfo&& frame) = 0;
    virtual void onAudioPause() {}
    virtual void onAudioResume() {}
    virtual void onAudioFlush() {}
    virtual void onAudioClose() = 0;
    virtual int32_t onAudioQuery() { return 0; }
};

}  // namespace tesselplayer::module
