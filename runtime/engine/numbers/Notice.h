// The notifications that the engine's listener receives as "what".
#pragma once

#include <cstdint>

namespace com::zq::qxm::notice {

// clang-format off
enum : int32_t {
    kDemuxerVideoStall = 34,  // the gap, ms
    kDemuxerAudioStall = 35,  // the gap, ms
    kDecoderVideoStall = 36,  // the gap, ms
    kDecoderAudioStall = 37,  // the gap, ms
    kVoiceEvent = 89,
    kAudioDecodeErrors = 91,  // their number
    kOutOfSyncAtOutlet = 94,
    kInSyncAtOutlet = 95,
    kOutOfSyncAtGraph = 97,
    kInSyncAtGraph = 98,
    kDemuxVideoStallMetric = 100,  // the gap, ms
    kDemuxAudioStallMetric = 101,  // the gap, ms
    kDecodeVideoStallMetric = 102,  // the gap, ms
    kDecodeAudioStallMetric = 103,  // the gap, ms
    kAudioEffectStallMetric = 107,  // ms
    kAudioRenderStallMetric = 109,  // ms
};
// clang-format on

}  // namespace com::zq::qxm::notice
