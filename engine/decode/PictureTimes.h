// Mends the times of pictures where muxers get them wrong.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace com::zq::qxm::player {

// Some muxers can't read H.266 and give each picture its decoding time, even when pictures are reordered.
// While a stream shows no other times, the pictures take those of the packets in turn.
class PictureTimes {
public:
    void addPacket(int64_t pts, int64_t dts) {
        mHasOwnTimes |= pts != dts;
        if (mHasOwnTimes) return;
        if (mTimes.size() == kMaxWaiting) dropOldest(1);
        mTimes.push_back(dts);
        mWaiting.push_back(dts);
    }

    // For the next picture in output order, which came in the packet with that time. None from before a key
    // frame, or another first picture, follows it.
    int64_t take(int64_t packetPts, bool isFirst) {
        auto own = std::ranges::find(mWaiting, packetPts);
        if (mHasOwnTimes || own == mWaiting.end()) return packetPts;
        const size_t earlier = own - mWaiting.begin();
        mWaiting.erase(own);
        if (isFirst) dropOldest(earlier);  // they would have come before it, so they are lost
        const int64_t time = mTimes.front();
        mTimes.erase(mTimes.begin());
        return time;
    }

private:
    static constexpr size_t kMaxWaiting = 64;

    void dropOldest(size_t count) {
        mTimes.erase(mTimes.begin(), mTimes.begin() + count);
        mWaiting.erase(mWaiting.begin(), mWaiting.begin() + count);
    }

    bool mHasOwnTimes = false;
    std::vector<int64_t> mTimes;    // not given out yet
    std::vector<int64_t> mWaiting;  // of the packets whose pictures haven't come
};

// Some muxers move the key frame of an open group of pictures before the pictures that lead it; it would be
// dropped as late. One picture that steps back a little takes the next time. If more follow, time did step
// back.
class StrayTimes {
public:
    int64_t mend(int64_t pts) {
        const int64_t stepMs = pts - mLastPts;
        mWasStray = !mWasStray && mStepMs > 0 && stepMs <= 0 && stepMs > -kMaxStepMs;
        if (!mWasStray) mStepMs = stepMs < kMaxStepMs ? stepMs : 0;
        return mLastPts = mWasStray ? mLastPts + mStepMs : pts;
    }

private:
    static constexpr int64_t kMaxStepMs = 500;

    int64_t mLastPts = INT64_MIN / 2, mStepMs = 0;
    bool mWasStray = false;
};

}  // namespace com::zq::qxm::player
