// Keeps time going on when a live source's time stamps jump, as they do when its encoder starts anew.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace com::zq::qxm::player {

// Stamps of the two tracks that agree with each other get the same offset, whichever track jumps first. A
// track whose stamps contradict the other's goes on evenly until they agree again, so one stray stamp changes
// nothing.
class Timeline {
public:
    // A track may leap that far while it comes alone or unevenly: the gap is real. Where the tracks aren't
    // interleaved, the later one may begin as early as the first.
    explicit Timeline(int64_t maxForwardMs, bool isInterleaved = true)
        : mMaxForwardMs(maxForwardMs), mIsInterleaved(isInterleaved) {}

    // What to add to the times of the next packet of track 0 or 1.
    int64_t offsetFor(int32_t track, int64_t dtsMs);

private:
    struct Track {
        int64_t offsetMs = 0;
        int64_t lastMs = 0;  // all that follow count with the offset
        int64_t stepMs = 0;
        int64_t leadMs = 0;        // its usual distance from the other track's last packet
        int64_t aloneSinceMs = 0;  // its time when the other track's last packet came
        int32_t evenSteps = 0;     // in a row
    };
    using Tracks = std::array<std::optional<Track>, 2>;

    bool isAlone(int32_t track) const;
    bool fits(int32_t track, int64_t timeMs) const;
    int64_t beginningMs(const Track& other) const;
    bool beginsApart(int32_t track, int64_t dtsMs) const;
    int64_t chooseOffset(int32_t track, int64_t dtsMs);

    const int64_t mMaxForwardMs;
    const bool mIsInterleaved;
    Tracks mTracks;
    bool mHasDoubted = false;  // where the later track begins
    int64_t mOffsetMs = 0;     // the stream's; a track that contradicts the other one has its own
};

}  // namespace com::zq::qxm::player
