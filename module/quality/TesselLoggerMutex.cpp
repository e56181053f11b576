#include "module/quality/TesselLoggerMutex.h"

#include <utility>

namespace tesselplayer::module {

void TesselLoggerMutex::lock() {
    mMutex.lock();
    ++mDepth;
}

void TesselLoggerMutex::unlock() {
    if (--mDepth == 0 && !mIsRunningTasks) {
        mIsRunningTasks = true;
        while (!mTasks.empty()) {
            std::function<void()> task = std::move(mTasks.front());
            mTasks.pop_front();
            mMutex.unlock();
            std::exchange(task, nullptr)();  // what it holds goes unlocked as well
            mMutex.lock();
        }
        mIsRunningTasks = false;
    }
    mMutex.unlock();
}

void TesselLoggerMutex::defer(std::function<void()> task) { mTasks.push_back(std::move(task)); }

}  // namespace tesselplayer::module
