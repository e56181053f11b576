/*
 * Splits the decoding of one picture into tasks and tracks which of them may run. A caller gets
 * one from next_task, marks it with take, runs it without the lock and reports it with complete,
 * which moves the lane on. One lane follows the runs in stream order; several lanes form a
 * wavefront and share out the CTU rows in turn. The filter works through the rows from the top as
 * mDecodedColumns shows them complete. When nothing runs and nothing is left to offer, the picture
 * is finished, even after a failure.
 */
#include "codec/vvc/decode/picture_job.h"

#include <algorithm>
#include <ctime>
#include <new>

#include "codec/vvc/api/log.h"

namespace {

int64_t thread_time_us() {
    // Processor time of the calling thread, so time spent blocked on a reference picture isn't
    // counted.
    timespec now = {};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return now.tv_sec * 1'000'000 + now.tv_nsec / 1000;
}

// CTUs in a task of a wavefront: few, so that the next row starts soon, but enough work to be worth a lock.
int wavefront_step(int ctb_size) {
    // CTUs of 64 samples go in fours and those of 32 in eights, while the largest size goes one at
    // a time.
    constexpr int kLumaColumns = 256;
    return ctb_size == VVRIX_MAX_CTB_SIZE ? 1 : kLumaColumns / ctb_size;
}

}  // namespace

void vvrix_picture_job::start(int header_result, int lanes, bool measures_time) {
    mResult = header_result;
    mIsFinished = !frame.picture;
    if (mIsFinished) return;
    mMeasuresTime = measures_time;
    mFilteredRows = 0;
    mIsAborted = false;
    if (!allocate(lanes)) {
        vvrix_log("decoder", VVRIX_LOG_ERROR, "malloc context buffer failed\n");
        mResult |= VVRIX_NO_MEMORY;
        // With nothing running, this finishes the picture at once, so that threads waiting for it
        // are released.
        return abort();
    }
    mLaneCount = lanes;
    for (int i = 0; i < lanes; ++i) {
        // Lane i begins with row i, so there must be no more lanes than CTU rows.
        mLanes[i].address = i * frame.geometry.pic_width_in_ctbs;
        mLanes[i].loop->start_picture(&frame, &mExchange, lanes > 1);
    }
}

bool vvrix_picture_job::allocate(int lanes) {
    const vvrix_geometry& geometry = frame.geometry;
    try {
        // The counts restart for each picture, while the CTU loops stay: mLanes only grows, and
        // mLaneCount says how many are in use.
        mDecodedColumns.assign(geometry.pic_height_in_ctbs, 0);
        while (std::ssize(mLanes) < lanes) mLanes.push_back({std::make_unique<vvrix_ctu_loop>(mCpu)});
    } catch (const std::bad_alloc&) {
        return false;
    }
    return frame.lay_out_ctus() && mFilter.start_picture(&frame) &&
           mExchange.borders.prepare(geometry.pic_width, geometry.pic_height, geometry.ctb_log2_size) &&
           mExchange.wpp_saved_contexts.reserve(geometry.pic_height_in_ctbs, "contexts");
}

// A row that failed never becomes complete, which stops the rows below it and the filters.
std::optional<vvrix_picture_job::task> vvrix_picture_job::task_of(int lane) const {
    const vvrix_geometry& geometry = frame.geometry;
    if (mIsAborted) return {};
    if (lane == kFilter) {
        // The row bound is tested first, as mFilteredRows equals the number of rows once all are
        // filtered.
        const bool is_due = !mIsFiltering && mFilteredRows < geometry.pic_height_in_ctbs &&
                            mDecodedColumns[mFilteredRows] == geometry.pic_width_in_ctbs;
        return is_due ? std::optional(task{kFilter, mFilteredRows, {}, VVRIX_OK}) : std::nullopt;
    }
    if (mLanes[lane].is_busy || mLanes[lane].address == vvrix_ctu::kNone) return {};
    vvrix_ctu& first = frame.ctus[mLanes[lane].address];
    int end = first.end_column;
    if (mLaneCount > 1) {
        // In a picture 20 CTUs wide with a step of 8, the tasks of a row end at columns 8, 16 and
        // 20. Each waits until the row above has reached the same column.
        end = std::min(end, first.column + wavefront_step(geometry.ctb_size));
        if (first.row > 0 && mDecodedColumns[first.row - 1] < end) return {};
    }
    return task{lane, first.row, {&first, static_cast<size_t>(end - first.column)}, VVRIX_OK};
}

// Up to the first line below the row, which comes with nearly all of the next row.
bool vvrix_picture_job::references_are_ready(const task& candidate) const {
    // References are checked only where a run begins; later tasks of the same run pass, as their
    // first CTU has a left neighbour in its tile.
    if (candidate.lane == kFilter || (candidate.ctus[0].avail_tile & VVRIX_CTU_LEFT)) return true;
    const vvrix_slice& slice = *candidate.ctus[0].slice;
    const int line = (candidate.row + 1) * frame.geometry.ctb_size;
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < slice.NumRefIdxActive[list]; ++i)
            if (!slice.ref_list[list][i].picture->has_line(line)) return false;
    return true;
}

std::optional<vvrix_picture_job::task> vvrix_picture_job::next_task(int preferred_lane) const {
    if (mIsFinished) return {};
    std::optional<task> highest;
    for (int lane = kFilter; lane < mLaneCount; ++lane) {
        const std::optional<task> candidate = task_of(lane);
        if (!candidate || !references_are_ready(*candidate)) continue;
        if (lane == preferred_lane) return candidate;
        // The topmost row wins, and on a tie the filter, which is tried first.
        if (!highest || candidate->row < highest->row) highest = candidate;
    }
    return highest;
}

void vvrix_picture_job::take(const task& taken) {
    ++mRunning;
    (taken.lane == kFilter ? mIsFiltering : mLanes[taken.lane].is_busy) = true;
    // Raised before the task runs, so that finishing knows which rows may have motion written to
    // them.
    frame.picture->begun_ctb_rows = std::max(frame.picture->begun_ctb_rows, taken.row + 1);
}

void vvrix_picture_job::run(task* taken) {
    const int64_t start_us = mMeasuresTime ? thread_time_us() : 0;
    if (taken->lane == kFilter)
        mFilter.filter_row(taken->row);
    else
        taken->result = mLanes[taken->lane].loop->decode(taken->ctus);
    if (mMeasuresTime) frame.picture->decode_time_us += thread_time_us() - start_us;
}

void vvrix_picture_job::complete(const task& done) {
    --mRunning;
    mResult |= done.result;
    if (done.lane == kFilter) {
        mIsFiltering = false;
        ++mFilteredRows;
        return finish_if_done();
    }
    lane& worked = mLanes[done.lane];
    worked.is_busy = false;
    const vvrix_ctu& last = done.ctus.back();
    const int columns = frame.geometry.pic_width_in_ctbs, next_row = last.row + mLaneCount;
    if (vvrix_failed(done.result)) {
        // The lane gets no further task and mDecodedColumns stays short of the row's end.
        worked.address = vvrix_ctu::kNone;
        return finish_if_done();
    }
    // Tiles in a row of tiles come from left to right, so this reaches the picture width only when
    // the whole CTU row is decoded.
    mDecodedColumns[last.row] = last.column + 1;
    if (done.is_within_run())
        worked.address += static_cast<int>(done.ctus.size());
    else if (mLaneCount == 1)
        worked.address = last.next_run;
    else
        worked.address = next_row < frame.geometry.pic_height_in_ctbs ? next_row * columns : vvrix_ctu::kNone;
    finish_if_done();
}

void vvrix_picture_job::abort() {
    mIsAborted = true;
    if (!mIsFinished) finish_if_done();
}

void vvrix_picture_job::finish_if_done() {
    if (mRunning > 0) return;
    for (int lane = kFilter; lane < mLaneCount; ++lane)
        if (task_of(lane)) return;
    mIsFinished = true;
    frame.picture->is_damaged = vvrix_failed(mResult);
    // Rows that were decoded but not filtered count as undecoded, so their motion is cleared.
    vvrix_finish_picture(frame.picture.get(), mFilteredRows);
}
