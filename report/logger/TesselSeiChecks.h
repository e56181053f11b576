// Two checks of whether all that the encoder sent has arrived. Their numbers come from the stream.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>

namespace tesselplayer::module {

// Counts numbered SEI messages against the span of their numbers. A jump starts a new span.
class TesselSeiIndexCheck {
public:
    void onIndex(int32_t index);

    bool hasIndex() const { return !mRecent.empty(); }
    int64_t received() const { return mReceived; }
    int64_t expected() const { return mExpectedBefore + (hasIndex() ? mMax - mMin + 1 : 0); }

private:
    std::deque<int32_t> mRecent;  // of the current span, to tell repeats
    int64_t mMin = 0;
    int64_t mMax = 0;
    int64_t mExpectedBefore = 0;
    int64_t mReceived = 0;
};

// Compares the video packets between two SEI messages with the number that the second says were sent.
class TesselTransInfoCheck {
public:
    struct Finding {
        enum Kind { kNothing, kFrameCount, kIndex };
        Kind kind = kNothing;
        int64_t value = 0;  // the frames that were received, or the index before
    };

    void addFrameDts(int64_t dts);
    // The message with that index covers the packets up to and including checkedDts.
    Finding check(int32_t index, int32_t sentFrames, int64_t checkedDts);

private:
    struct Message {
        int64_t index;
        int64_t checkedDts;
    };

    int64_t takeFramesUpTo(int64_t checkedDts);

    std::deque<int64_t> mFrameDts;
    std::optional<Message> mLast;
};

}  // namespace tesselplayer::module
