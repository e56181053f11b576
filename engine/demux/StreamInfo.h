// The tracks that a formater plays: what it answers as key::kStreamInfo once it is prepared.
#pragma once

#include <atomic>

namespace com::zq::qxm::player {

// A track that begins later is added then.
struct StreamInfo {
    std::atomic<bool> hasVideo = false;
    std::atomic<bool> hasAudio = false;
    std::atomic<bool> hasLength = false;  // nobody opens such an input again after a failure
};

}  // namespace com::zq::qxm::player
