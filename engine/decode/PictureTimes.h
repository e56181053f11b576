// Mends the times of pictures where muxers get them wrong.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace com::zq::qxm::player {

// Some muxers give each picture its decoding time, even when pictures are reordered. Where a stream shows no
// other times, and one picture has overtaken another, they take the times of the packets in turn.
class PictureTimes {
public:
    void addPacket(int64_t pts, int64_t dts, bool isKeyFrame) {
        mHasOwnTimes |= pts != dts;
        if (mHasOwnTimes) return;
        if (!mTimes.empty() && dts < mTimes.back()) *this = {};
        if (!mTimes.empty()) mStepMs = dts - mTimes.back();
        if (mWaiting.size() == kMaxWaiting) dropOldest(1);
        if (mTimes.size() == kMaxWaiting) mTimes.erase(mTimes.begin());
        mWaiting.push_back({dts, isKeyFrame});
        mTimes.push_back(dts);
    }

    // For the next picture in output order, which came in the packet with that time.
    int64_t take(int64_t packetPts) {
        const auto own = std::ranges::find(mWaiting, packetPts, &Packet::pts);
        if (mHasOwnTimes || own == mWaiting.end()) return packetPts;
        const size_t earlier = own - mWaiting.begin();
        const bool isKeyFrame = own->isKeyFrame;
        mIsReordered |= earlier < mOvertaken;
        mOvertaken = earlier < mOvertaken ? mOvertaken - 1 : earlier;
        mWaiting.erase(own);

        auto next = std::ranges::upper_bound(mTimes, mLastMs);
        if (isKeyFrame) {  // the earlier ones would have come before it, so they are lost
            next += std::min<ptrdiff_t>(earlier, mTimes.end() - next);
            dropOldest(earlier);
        }
        mLastMs = !mIsReordered ? packetPts : next == mTimes.end() ? mLastMs + mStepMs : *next;
        mTimes.erase(mTimes.begin(), next);
        return mLastMs;
    }

private:
    struct Packet {
        int64_t pts;
        bool isKeyFrame;
    };
    static constexpr size_t kMaxWaiting = 64;

    void dropOldest(size_t count) {
        mWaiting.erase(mWaiting.begin(), mWaiting.begin() + count);
        mOvertaken -= std::min(mOvertaken, count);
    }

    bool mHasOwnTimes = false, mIsReordered = false;
    std::vector<Packet> mWaiting;  // whose pictures haven't come
    size_t mOvertaken = 0;         // of them
    std::vector<int64_t> mTimes;   // of all packets, later than the last picture's
    int64_t mLastMs = INT64_MIN, mStepMs = 0;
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
