// A call of one player for which another thread waits.
#pragma once

#include <functional>
#include <memory>

#include "core/base/TesselCppLooper.h"

namespace tesselplayer::orvane {

// Notices may call any player, so players may come to wait for each other in a ring. Each of them then
// carries out, inside its notice, the call that the ring waits for.
class AwaitedCall : public std::enable_shared_from_this<AwaitedCall> {
public:
    AwaitedCall(std::shared_ptr<base::TesselCppLooper> looper, std::function<void()> work)
        : mLooper(std::move(looper)), mWork(std::move(work)) {}

    void run();   // on the looper's thread; only the first time does anything
    void end();   // releases the caller
    void wait();  // for the end, but no longer than two seconds

private:
    static std::shared_ptr<AwaitedCall> findInRing_l(uint32_t threadId);

    const std::shared_ptr<base::TesselCppLooper> mLooper;
    std::function<void()> mWork;
    uint32_t mCaller = 0;
    bool mIsOver = false;
};

}  // namespace tesselplayer::orvane
