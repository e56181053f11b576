// The tracks that a formater plays: what it answers as key::kStreamInfo once it is prepared.
#pragma once

namespace com::zq::qxm::player {

struct StreamInfo {
    bool hasVideo = false;
    bool hasAudio = false;
};

}  // namespace com::zq::qxm::player
