// The ids of pipeline nodes, by which messages name their sender and target, and the types of renders and
// voices.
#pragma once

#include <cstdint>

namespace com::zq::qxm::node {

// clang-format off
enum : int32_t {
    kVideoDecoder = 2,
    kVideoGraph = 3,  // known to the layer string; no such node is built
    kSampleFilter = 5,
    kReserved = 7,  // has a stack size of its own, but no node
    kVideoOutlet = 101,
    kAudioGraph = 202,
    kAudioDecoder = 203,
    kAudioOutlet = 301,
    kPoolableVoice = 306,
    kReusableVoice = 308,
    kDummyVoice = 309,
    kSdl2Voice = 310,
    kFormater = 402,
    kBasePlayer = 700,
    kPlayer = 800,
    kSubtitleSource = 1400,
};
// clang-format on

}  // namespace com::zq::qxm::node
