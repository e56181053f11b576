/*
 * Hands idle loopers out from the front of the queue and takes them back at its end, so the one
 * idle longest goes first; the lock covers the queue and its limit, but not the starting or
 * stopping of a thread.
 */
#include "core/base/TesselCppLooperPools.h"

#include "platform/per_process.h"

namespace tesselplayer::base {

TesselCppLooperPools& TesselCppLooperPools::getInstance() {
    return platform::onePerProcess<[] { return new TesselCppLooperPools; }>();
}

std::shared_ptr<TesselCppLooper> TesselCppLooperPools::obtain(const std::string& name) {
    std::shared_ptr<TesselCppLooper> looper;
    {
        std::lock_guard lock(mMutex);
        if (!mIdle.empty()) {
            looper = std::move(mIdle.front());
            mIdle.pop_front();
        }
    }
    if (!looper) return std::make_shared<TesselCppLooper>(name);
    looper->setName(name);
    looper->allowNewTasks();
    return looper;
}

bool TesselCppLooperPools::recycle(std::shared_ptr<TesselCppLooper>&& looper) {
    const auto returned = std::move(looper);
    if (!returned) return false;
    {
        std::lock_guard lock(mMutex);
        // At a limit of 2 with two idle, a third looper is stopped instead of kept. A lowered
        // limit takes effect here, at the next return, and stops no looper that is idle already.
        if (mMaxSize <= 0 || mIdle.size() < static_cast<size_t>(mMaxSize)) {
            returned->increaseReuseCount();
            mIdle.push_back(returned);
            return true;
        }
    }
    returned->stop();  // unlocked: this waits for the thread
    return false;
}

int32_t TesselCppLooperPools::size() const {
    std::lock_guard lock(mMutex);
    return static_cast<int32_t>(mIdle.size());
}

int32_t TesselCppLooperPools::maxSize() const {
    std::lock_guard lock(mMutex);
    return mMaxSize;
}

void TesselCppLooperPools::setMaxSize(int32_t maxSize) {
    std::lock_guard lock(mMutex);
    mMaxSize = maxSize;
}

}  // namespace tesselplayer::base
