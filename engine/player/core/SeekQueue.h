// One seek runs at a time. Of those that come meanwhile only the newest waits. Belongs to the player's loop.
#pragma once

#include <cstdint>
#include <optional>
#include <utility>

namespace com::zq::qxm::player {

struct Seek {
    int32_t id = 0;
    int32_t timeMs = 0;
    bool atLoopEnd = false;  // it was aimed at the end and goes to the loop's start instead
    int32_t flag = 0;
};

class SeekQueue {
public:
    enum Verdict { kRun, kWait, kDrop };

    Verdict offer(const Seek& seek) {
        if (seek.id <= mCurrentId || seek.id <= waitingId()) return kDrop;
        if (mRunning) {
            mWaiting = Seek{seek.id, seek.timeMs, false, seek.flag};
            return kWait;
        }
        mRunning = true;
        mCurrentId = seek.id;
        return kRun;
    }

    // Ends the running seek. The one that waited is to be offered again.
    std::optional<Seek> complete() {
        mRunning = false;
        return std::exchange(mWaiting, std::nullopt);
    }

    int32_t currentId() const { return mCurrentId; }  // stays when the seek has completed
    int32_t waitingId() const { return mWaiting ? mWaiting->id : -1; }

private:
    bool mRunning = false;
    int32_t mCurrentId = -1;
    std::optional<Seek> mWaiting;
};

}  // namespace com::zq::qxm::player
