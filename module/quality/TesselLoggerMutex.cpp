#include "module/quality/TesselLoggerMutex.h"

#include <utility>

namespace tesselplayer::module {

void TesselLoggerMutex::lock() {
    mMutex.lock();
    ++mDepth;
}

void TesselLoggerMutex::unlock() {
    const bool runsTasks = --mDepth == 0 && !mTasks.empty() && !std::exchange(mIsRunningTasks, true);
    mMutex.unlock();
    if (!runsTasks) return;
    platform::mustHostWait() ? platform::runUnlocked([this] { runTasks(); }) : runTasks();
}

void TesselLoggerMutex::runTasks() {
    std::unique_lock lock(mMutex);
    while (!mTasks.empty()) {
        std::function<void()> task = std::move(mTasks.front());
        mTasks.pop_front();
        lock.unlock();
        std::exchange(task, nullptr)();  // what it holds goes unlocked as well
        lock.lock();
    }
    mIsRunningTasks = false;
}

void TesselLoggerMutex::defer(std::function<void()> task) { mTasks.push_back(std::move(task)); }

}  // namespace tesselplayer::module
