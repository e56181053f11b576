// The stage of the audio graph at which the host sees the sound and may change it.
#pragma once

#include <atomic>

#include "engine/audio/AudioFormat.h"
#include "engine/player/AVInteractionPanel.h"

namespace com::zq::qxm::player {

// The older form of a host's processor, behind key::kNativeAudioProcessor. It serves while the host has never
// set an audio proxy trait.
class NativeAudioProcessor {
public:
    static constexpr int32_t kReleasedByGraph = 2;

    virtual ~NativeAudioProcessor() = default;
    virtual void open(int32_t sampleRate, int32_t channels, int32_t durationMs, int32_t sampleFormat) = 0;
    virtual void process(uint8_t** planes, int32_t samples, int64_t ptsMs) = 0;
    virtual void close() = 0;
    // In this order, when the host has asked for it to be unbound.
    virtual void release(int32_t reason) = 0;
    virtual void setReleased(bool released) = 0;
};

// The host is called on the graph's thread, with planar float frames. The requests may come from any thread.
class HostAudioProcessor {
public:
    explicit HostAudioProcessor(AVInteractionPanel& panel) : mPanel(panel) {}
    ~HostAudioProcessor() { close(); }

    void requestRebind(bool wanted) { mRebind = wanted; }
    void requestNativeUnbind(bool wanted) { mUnbindNative = wanted; }

    void setFormat(const AudioFormat& format, int64_t durationMs);  // closes and opens the processor
    void update();                                                  // before each frame: carries out requests
    void process(AVBuffer& frame);
    bool isOpen() const { return mProxy || mNative; }

private:
    void bind();
    void close();

    AVInteractionPanel& mPanel;
    std::atomic<bool> mRebind{false}, mUnbindNative{false};

    AudioFormatRecord mFormat;
    plinthkit::RefPtr<AudioProxyInterface> mProxy;
    NativeAudioProcessor* mNative = nullptr;  // the host's
    bool mHadProxy = false;
};

}  // namespace com::zq::qxm::player
