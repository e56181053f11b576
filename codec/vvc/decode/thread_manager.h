// The worker threads. Each takes the next task of the oldest picture that has one.
//
// A task may have to wait for a reference picture, but never one of the oldest picture, and whoever completes
// a task of that picture looks there first for the next. So some worker always gets on.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "codec/vvc/api/log.h"
#include "codec/vvc/api/records.h"
#include "codec/vvc/decode/picture_job.h"

class vvrix_thread_manager {
public:
    ~vvrix_thread_manager();  // when no job is unfinished

    // Starts max_threads workers, which log there. False when the system has no more threads.
    bool start(const vvrixdec_param& param, vvrix_held_log* log);
    // How many of them may work at a time.
    void set_limit(int workers);

    // The job has been started. Until it is finished, only this class may touch it.
    void submit(vvrix_picture_job* job);
    bool is_finished(const vvrix_picture_job& job);
    void wait_for(const vvrix_picture_job& job);
    // Cuts all jobs short and waits for them.
    void abort_all();

private:
    struct assignment {
        vvrix_picture_job* job = nullptr;
        vvrix_picture_job::task task = {};
    };

    void work();
    assignment find_task_l(const assignment& previous) const;
    void wake_worker_l();
    void remove_finished_l();

    std::vector<std::thread> mWorkers;

    std::mutex mLock;  // guards the members below, and the jobs
    std::condition_variable mHasTask, mJobFinished;
    std::vector<vvrix_picture_job*> mJobs;  // the unfinished ones, oldest first
    int mLimit = 0, mBusy = 0;
    bool mIsEnding = false;
};
