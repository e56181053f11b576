// The work on one picture, as tasks of two kinds: some CTUs to decode, or a CTU row to filter. A task is
// offered only when all that it needs of its own picture is done and its reference pictures have come far
// enough for ordinary motion, so threads seldom wait inside one.
//
// All calls but run need the lock of whoever hands out the tasks.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "codec/vvc/decode/ctu_loop.h"
#include "codec/vvc/stages/loop_filter.h"

class vvrix_picture_job {
public:
    static constexpr int kFilter = -1;

    struct task {
        bool is_within_run() const { return !ctus.empty() && (ctus.back().avail_tile & VVRIX_CTU_RIGHT); }

        int lane;  // which CTU loop, or kFilter
        int row;
        std::span<vvrix_ctu> ctus;
        int result;
    };

    explicit vvrix_picture_job(const vvrix_cpu_info& cpu) : mCpu(cpu), mFilter(cpu) {}

    // Once the headers are in the frame context, with their result. With more than one lane, which takes one
    // tile and an entry point for each row, so many rows are decoded at a time. A context without a picture
    // is finished at once.
    void start(int header_result, int lanes, bool measures_time);

    // The task to do next, if any can be done. The preferred lane has its data in the caller's cache.
    std::optional<task> next_task(int preferred_lane) const;
    void take(const task& taken);
    void run(task* taken);
    void complete(const task& done);

    // Offers no more tasks, and finishes when those that run are complete.
    void abort();

    bool is_running() const { return mRunning > 0; }
    bool is_finished() const { return mIsFinished; }
    int result() const { return mResult; }

    vvrix_frame_context frame;

private:
    struct lane {
        std::unique_ptr<vvrix_ctu_loop> loop;
        int address = vvrix_ctu::kNone;  // of its next CTU
        bool is_busy = false;
    };

    bool allocate(int lanes);
    std::optional<task> task_of(int lane) const;  // whatever the reference pictures' progress
    bool references_are_ready(const task& candidate) const;
    void finish_if_done();

    const vvrix_cpu_info mCpu;
    vvrix_ctu_exchange mExchange;
    vvrix_loop_filter mFilter;
    std::vector<lane> mLanes;
    int mLaneCount = 0;
    std::vector<int> mDecodedColumns;  // by CTU row
    int mFilteredRows = 0;
    int mRunning = 0;
    int mResult = 0;
    bool mIsFiltering = false, mIsAborted = false, mIsFinished = true, mMeasuresTime = false;
};
