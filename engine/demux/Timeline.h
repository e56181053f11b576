// Keeps time going on when a live source's time stamps jump, as they do when its encoder starts anew.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace com::zq::qxm::player {

// The track that jumps first chooses the offset and the other one takes it over when it follows, so the two
// stay in step.
class Timeline {
public:
    // A step forward beyond that is a jump; a step back beyond a second always is.
    explicit Timeline(int64_t maxForwardMs) : mMaxForwardMs(maxForwardMs) {}

    // What to add to the times of the next packet of track 0 or 1.
    int64_t offsetFor(int32_t track, int64_t dtsMs);

private:
    struct Track {
        std::optional<int64_t> lastMs;  // with the offset
        int64_t stepMs = 0;
        int64_t offsetMs = 0;
    };

    bool continues(const Track& track, int64_t timeMs) const;

    int64_t mMaxForwardMs;
    std::array<Track, 2> mTracks;
    int64_t mOffsetMs = 0;  // of the latest jump
    int64_t mNewestMs = INT64_MIN;
};

}  // namespace com::zq::qxm::player
