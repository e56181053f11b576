// Tells a track that is absent from its stream, like the sound of a muted microphone, from one that is late.
#pragma once

#include <cstdint>
#include <optional>

namespace com::zq::qxm::player {

// One connection delivers in order. Once clearly more of the other track has come than usually comes between
// two packets of a track, there was nothing to send, and waiting is of no use. How far the stamps of the two
// tracks lie apart doesn't matter.
class TrackPresence {
public:
    void add(int32_t track, int64_t dtsMs);  // the next packet of track 0 or 1
    bool isAbsent(int32_t track, int64_t forMs = kClearlyMs) const;

private:
    static constexpr int64_t kClearlyMs = 100;

    struct Track {
        std::optional<int64_t> lastMs;
        std::optional<int64_t> stepMs;
        int64_t usualStepMs = 0;  // a gap or a stray stamp is longer
        int64_t comeMs = 0;       // the sum of these
        int64_t otherComeMs = 0;  // when the last packet came
        double usualDelayMs = 0;  // beyond its own step, where packets come in bunches
    };

    Track mTracks[2];
};

}  // namespace com::zq::qxm::player
