// The engine's settings that hold for the whole process and belong to no player:
//     setGlobalIntValue(QxGlobalKeys::kThreadFlags, QxGlobalKeys::kPoolThreads);
// Set them before the first player is made: most are read once, when a pool or a node is constructed.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace com::zq::qxm {

// A setting starts at 0 unless it says otherwise. Other keys from 1 to 71 are only kept for the host.
struct QxGlobalKeys {
    enum Key : int32_t {
        kHostValue = 2,         // only kept; starts at 32
        kDirectSend = 3,        // only kept
        kGlobalMute = 6,        // may change while players run
        kEnableGlobalMute = 7,  // lets players follow kGlobalMute
        kVoicePoolSize = 9,     // for players that pool their sound devices, as live ones don't; starts at 1
        kTestDeviceAfterPause = 16,  // only kept
        kUseFallbackStackSize = 19,
        kFallbackStackSize = 20,  // bytes
        kThreadFlags = 30,        // ThreadFlag bits; can be set once
        kThreadPoolSize = 31,     // idle threads; 0 means 3
        kOptimizeMemory = 33,     // bits for the voice pool
        kThreadPoolKind = 36,     // kObservableThreadPool, or the plain pool
        kEnableSlicePool = 37,    // kPoolMessages
        kMessageSlicePoolSize = 38,
        kExpireIntervalMs = 40,  // how long pools keep what lies idle; 0 means 30 s
        kEnableMemoryPool = 41,

        // Stack sizes in KiB by kind of node: bits 0 to 11 for a file, bits 12 to 23 for a live stream.
        kVideoOutletStack = 42,
        kAudioOutletStack = 43,
        kVideoDecoderStack = 44,
        kAudioDecoderStack = 45,
        kUnusedNodeStack = 46,
        kBasePlayerStack = 47,
        kFormaterStack = 48,
        kPlayerWrapperStack = 49,
        kAudioGraphStack = 54,
        kOtherNodeStack = 55,

        kLoggerRefactor = 56,  // 1 logs from information on, any other value only what is fatal
        kEffectParameterPending = 58,
        kEnableBufferReuse = 60,    // the engine's own buffers come from the memory pool, too
        kMemoryPoolBlockSize = 66,  // thousands of bytes
        kEnableRegisterCache = 67,
        kMaxEqualVoices = 68,       // only kept
        kSampleFilterPooling = 71,  // 2 shares the process-wide pool
    };

    enum ThreadFlag : int32_t {
        kPoolThreads = 1,
        kWaitNoPolling = 2,
        kExpirePooledThreads = 8,
        kThreadPriorityOpt = 16,
    };
    static constexpr int32_t kObservableThreadPool = 2;  // a ResourcePool, announced to the PlinthRegistry
    static constexpr int32_t kPoolMessages = 1;
};

// Any thread. A key that the engine doesn't keep is ignored, and answers the default.
ORVANE_EXPORT void setGlobalIntValue(int32_t key, int32_t value);
ORVANE_EXPORT int32_t getGlobalIntValue(int32_t key, int32_t defaultValue);

}  // namespace com::zq::qxm
