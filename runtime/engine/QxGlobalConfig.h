// The engine's process-wide settings that belong to no player. The host sets them before it makes its first
// player: engine objects read their sizes and switches when they are constructed.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "runtime/engine/StrConfig.h"
#include "runtime/kit/Singleton.h"

namespace com::zq::qxm {

class QxGlobalConfig {
public:
    // The keys that the engine reads.
    enum Key : int32_t {
        kHostValue = 2,  // kept for the host; starts at 32
        kDirectSend = 3,
        kGlobalMute = 6,
        kEnableGlobalMute = 7,
        kVoicePoolSize = 9,
        kTestDeviceAfterPause = 16,
        kUseFallbackStackSize = 19,
        kFallbackStackSize = 20,  // bytes
        kThreadFlags = 30,        // ThreadFlag bits, can be set once
        kThreadPoolSize = 31,
        kOptimizeMemory = 33,   // bits for the voice pool
        kThreadPoolKind = 36,   // 2: the resource pool
        kEnableSlicePool = 37,  // bit 0: messages, bit 1: packets
        kMessageSlicePoolSize = 38,
        kPacketSlicePoolSize = 39,
        kExpireIntervalMs = 40,
        kEnableMemoryPool = 41,
        kVideoOutletStack = 42,  // 42 to 49, 54 and 55: stack sizes by kind of node
        kAudioOutletStack = 43,
        kVideoDecoderStack = 44,
        kAudioDecoderStack = 45,
        kUnusedNodeStack = 46,
        kBasePlayerStack = 47,
        kFormaterStack = 48,
        kPlayerWrapperStack = 49,
        kAudioGraphStack = 54,
        kOtherNodeStack = 55,
        kLoggerRefactor = 56,
        kEffectParameterPending = 58,
        kEnableBufferReuse = 60,
        kMemoryPoolBlockSize = 66,  // thousands of bytes
        kEnableRegisterCache = 67,
        kMaxEqualVoices = 68,
        kSampleFilterPooling = 71,  // 2 shares the process-wide pool
    };
    enum ThreadFlag : int32_t {
        kPoolThreads = 1,
        kWaitNoPolling = 2,
        kExpirePooledThreads = 8,
        kThreadPriorityOpt = 16,
    };

    static QxGlobalConfig& instance() { return plinthkit::Singleton<QxGlobalConfig>::GetInstance(); }

    int32_t getIntValue(int32_t key, int32_t defaultValue) const;
    void setIntValue(int32_t key, int32_t value);
    // How often pools look for what has lain idle, and how long they keep it.
    int32_t expireIntervalMs() const;
    plinthkit::String getStringValue(int32_t key) { return mTexts->getStringValue(key); }
    StrConfig& texts() { return *mTexts; }

private:
    friend struct plinthkit::Singleton<QxGlobalConfig>;
    QxGlobalConfig();
    static bool isKnown(int32_t key);

    std::array<std::atomic<int32_t>, 72> mInts{};
    const plinthkit::RefPtr<StrConfig> mTexts = plinthkit::makeRef<StrConfig>();
};

inline int32_t getGlobalIntValue(int32_t key, int32_t defaultValue) {
    return QxGlobalConfig::instance().getIntValue(key, defaultValue);
}

}  // namespace com::zq::qxm
