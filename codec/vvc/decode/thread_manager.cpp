/*
 * Shares the tasks of several pictures among a fixed set of threads. Each worker loops in work:
 * under mLock it finds and takes a task, runs it without the lock, then takes the lock again to
 * complete it. Jobs stand in mJobs from submit until they are finished, oldest first, and
 * find_task_l searches them in that order. Waking goes in a chain, one worker at a time, while
 * mJobFinished tells waiting callers that jobs have gone.
 */
#include "codec/vvc/decode/thread_manager.h"

#include <cassert>
#include <system_error>

#include "codec/vvc/api/log.h"
#include "platform/lock_check.h"

vvrix_thread_manager::~vvrix_thread_manager() {
    {
        std::lock_guard lock(mLock);
        // Set under the lock, so that a worker cannot miss it between testing the flag and going
        // to sleep.
        mIsEnding = true;
    }
    mHasTask.notify_all();
    for (std::thread& worker : mWorkers) worker.join();
}

bool vvrix_thread_manager::start(const vvrixdec_param& param, vvrix_held_log* log) {
    mJobs.reserve(param.max_parallel_frames);
    const auto body = [this, param, log] {
        const vvrix_held_log::scope scope(log);
        using hook = void (*)(void*);
        if (param.thread_attr_create) reinterpret_cast<hook>(param.thread_attr_create)(param.thread_attr_arg);
        work();
        if (param.thread_attr_destroy)
            reinterpret_cast<hook>(param.thread_attr_destroy)(param.thread_attr_arg);
    };
    try {
        while (std::ssize(mWorkers) < param.max_threads) mWorkers.emplace_back(body);
    } catch (const std::system_error&) {
        // The workers already started stay in mWorkers, and the destructor joins them.
        vvrix_log("vvrix_thread", VVRIX_LOG_ERROR, "pthread creating failed\n");
        return false;
    }
    return true;
}

void vvrix_thread_manager::set_limit(int workers) {
    std::lock_guard lock(mLock);
    mLimit = workers;
    wake_worker_l();
}

void vvrix_thread_manager::submit(vvrix_picture_job* job) {
    std::lock_guard lock(mLock);
    // A job that is already finished has no task left whose completion would remove it from mJobs.
    if (job->is_finished()) return;
    mJobs.push_back(job);
    wake_worker_l();
}

bool vvrix_thread_manager::is_finished(const vvrix_picture_job& job) {
    std::lock_guard lock(mLock);
    return job.is_finished();
}

void vvrix_thread_manager::wait_for(const vvrix_picture_job& job) {
    std::unique_lock lock(mLock);
    mJobFinished.wait(lock, [&] { return job.is_finished(); });
}

void vvrix_thread_manager::abort_all() {
    std::unique_lock lock(mLock);
    for (vvrix_picture_job* job : mJobs) job->abort();
    // Removes the jobs that abort alone has finished; the others leave as their running tasks
    // complete.
    remove_finished_l();
    mJobFinished.wait(lock, [&] { return mJobs.empty(); });
}

void vvrix_thread_manager::work() {
    std::unique_lock lock(mLock);
    for (assignment current; !mIsEnding;) {
        current = find_task_l(current);
        if (!current.job) {
            mHasTask.wait(lock);
            continue;
        }
        // Taken before the next worker is woken, so that two workers cannot get the same task.
        current.job->take(current.task);
        ++mBusy;
        wake_worker_l();
        lock.unlock();
        current.job->run(&current.task);
        lock.lock();
        --mBusy;
        current.job->complete(current.task);
        if (current.job->is_finished()) remove_finished_l();
    }
}

vvrix_thread_manager::assignment vvrix_thread_manager::find_task_l(const assignment& previous) const {
    assert(platform::isHeld(mLock));
    // A worker stays with its lane while another is free for the filters. Else they go first: their samples
    // are in its cache, and other pictures wait for them.
    const bool has_idle_workers = mBusy + 1 < mLimit;
    for (vvrix_picture_job* job : mJobs) {
        // After the limit was lowered, all the workers within it may be waiting for the oldest picture.
        if (mBusy >= mLimit && (job != mJobs.front() || job->is_running())) break;
        // With a limit of 4 and 3 others busy, this worker is the last one free, so it turns to
        // the filters unless its task is within a run.
        const bool stays = job == previous.job && (has_idle_workers || previous.task.is_within_run());
        if (const auto task = job->next_task(stays ? previous.task.lane : vvrix_picture_job::kFilter))
            return {job, *task};
    }
    return {};
}

// One at a time: it wakes the next when it has taken its task and there are more.
void vvrix_thread_manager::wake_worker_l() {
    if (find_task_l({}).job) mHasTask.notify_one();
}

void vvrix_thread_manager::remove_finished_l() {
    assert(platform::isHeld(mLock));
    std::erase_if(mJobs, [](const vvrix_picture_job* job) { return job->is_finished(); });
    mJobFinished.notify_all();
}
