/*
 * Keeps two separate counts of what should have come and what came. onIndex() widens a span of
 * message numbers and counts the new ones. addFrameDts() queues packet time stamps, and check()
 * drains the queue up to each message's stamp; the first message only sets the point to count
 * from.
 */
#include "report/logger/TesselSeiChecks.h"

#include <algorithm>
#include <cstdlib>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::module {

namespace {

constexpr int64_t kLongestStep = 20;
constexpr size_t kRecentIndexes = 32;
constexpr size_t kMostFrames = 600;

}  // namespace

void TesselSeiIndexCheck::onIndex(int32_t index) {
    if (std::ranges::find(mRecent, index) != mRecent.end()) return;
    // 31 after 10 is a step of 21 and starts a new span, and so does 10 after 31.
    if (hasIndex() && std::abs(int64_t{index} - mRecent.back()) > kLongestStep) {
        TESSEL_LOGW(this, "[sei_debug] SeiIndex jump too large: last: %d, current: %d, reset statistics.",
                    mRecent.back(), index);
        // Has to come before clear(), as expected() counts the current span only while mRecent has
        // entries: after 5 to 9 this adds 5.
        mExpectedBefore = expected();
        mRecent.clear();
    }
    mMin = hasIndex() ? std::min<int64_t>(mMin, index) : index;
    mMax = hasIndex() ? std::max<int64_t>(mMax, index) : index;
    if (mRecent.size() == kRecentIndexes) mRecent.pop_front();
    mRecent.push_back(index);
    ++mReceived;
}

void TesselTransInfoCheck::addFrameDts(int64_t dts) {
    if (mFrameDts.size() == kMostFrames) mFrameDts.pop_front();
    mFrameDts.push_back(dts);
}

TesselTransInfoCheck::Finding TesselTransInfoCheck::check(int32_t index, int32_t sentFrames,
                                                          int64_t checkedDts) {
    if (index < 0 || sentFrames < 1 || checkedDts < 0 || mFrameDts.empty()) return {};
    if (mLast && index == mLast->index) return {};
    Finding finding;
    if (mLast) {
        // Runs before the index is looked at, so that the queue moves on even over a gap.
        const int64_t received = takeFramesUpTo(checkedDts);
        if (index != mLast->index + 1)
            finding = {Finding::kIndex, mLast->index};
        else if (received > 0 && received != sentFrames)
            finding = {Finding::kFrameCount, received};
    }
    mLast = Message{index, checkedDts};
    return finding;
}

// Answers how many came after the one that the last message named; 0 when that one isn't among them.
int64_t TesselTransInfoCheck::takeFramesUpTo(int64_t checkedDts) {
    if (mFrameDts.front() <= 0 || mFrameDts.front() > mLast->checkedDts) return 0;
    int64_t received = 0;
    bool isPastLast = false;
    // With 100, 140, 180 and 220 queued, the last message at 100 and this one at 180, the loop
    // counts 2 and leaves 180 and 220.
    for (; !mFrameDts.empty(); mFrameDts.pop_front()) {
        const int64_t dts = mFrameDts.front();
        if (isPastLast && dts > mLast->checkedDts && dts <= checkedDts) {
            ++received;
            if (dts == checkedDts) break;  // stays, for the next message to count from
        }
        isPastLast |= dts == mLast->checkedDts;
    }
    return received;
}

}  // namespace tesselplayer::module
