/*
 * Runs a queue of pictures in flight between the header parser and delivery. submit parses a
 * packet into the next idle flight and starts its job, and retire_oldest collects results strictly
 * in packet order. A picture chosen for output stays with its flight until it moves to mDue, from
 * whose front take_due hands it out once finished. Without a thread manager a job is complete when
 * submit returns.
 */
#include "codec/vvc/decode/decoder.h"

#include <algorithm>

#include "codec/vvc/api/log.h"

namespace {

constexpr size_t kMostBacklog = 16;

constexpr char kTag[] = "vvrix_thread";

// Why the rows of a picture can't be decoded in parallel, or null.
const char* wavefront_obstacle(const vvrix_frame_context& frame) {
    // The obstacles are checked before any entry point is looked at, and the text returned is what
    // choose_lanes logs.
    if (!frame.sps->sps_entropy_coding_sync_enabled_flag)
        return "WPP is not supported by the bitstream, turn it off\n";
    if (frame.pps->tile_columns.count * frame.pps->tile_rows.count > 1 ||
        (frame.sps->sps_ibc_enabled_flag && frame.geometry.ctb_size < VVRIX_MAX_CTB_SIZE))
        return "WPP is not supported for multi-tiles / ibc decoding, turn it off\n";
    return nullptr;
}

void run_here(vvrix_picture_job* job) {
    while (auto task = job->next_task(vvrix_picture_job::kFilter)) {
        job->take(*task);
        job->run(&*task);
        job->complete(*task);
    }
}

}  // namespace

vvrix_decoder::vvrix_decoder(const vvrixdec_param& param, const vvrix_cpu_info& cpu)
    : mParam(param), mFlights(param.max_parallel_frames) {
    for (flight& each : mFlights) each.job = std::make_unique<vvrix_picture_job>(cpu);
    mDue.reserve(kMostBacklog + 2 * mFlights.size() + 1);
}

bool vvrix_decoder::start_threads(vvrix_held_log* log) {
    // One thread is no failure: mThreads stays null, and submit then runs each job itself.
    if (mParam.max_threads == 1) return true;
    mThreads = std::make_unique<vvrix_thread_manager>();
    mThreads->set_limit(mParam.threads - mParam.thread_reduce);
    return mThreads->start(mParam, log);
}

bool vvrix_decoder::configure(const vvrixdec_param& param) {
    // parallel_frames may grow but not shrink, because decode tests mInFlight for equality with it
    // and could already be past a smaller value.
    if (param.max_threads != mParam.max_threads || param.max_pic_width != mParam.max_pic_width ||
        param.max_pic_height != mParam.max_pic_height ||
        param.max_parallel_frames != mParam.max_parallel_frames ||
        param.parallel_frames < mParam.parallel_frames)
        return false;
    mParam = param;
    if (mThreads) mThreads->set_limit(mParam.threads - mParam.thread_reduce);
    return true;
}

int vvrix_decoder::decode(const vvrixdec_packet& packet, vvrix_picture_ref* delivered) {
    int result = VVRIX_OK;
    if (packet.is_empty()) {
        result = drain();
    } else {
        submit(packet);
        for (int i = 0; mThreads && packet.wait_frame == VVRIX_WAIT_FOR_ALL && i < mInFlight; ++i)
            mThreads->wait_for(*mFlights[i].job);
        // At most one flight is retired for each packet. As one was just added, the number in
        // flight does not grow once it has reached parallel_frames.
        if (mInFlight == mParam.parallel_frames || packet.wait_frame == VVRIX_WAIT_FOR_OLDEST ||
            mThreads->is_finished(*mFlights[0].job))
            result = retire_oldest();
    }
    if (vvrix_failed(result)) limit_backlog();
    *delivered = vvrix_failed(result) ? vvrix_picture_ref() : take_due();
    return result;
}

int vvrix_decoder::retire_finished() {
    int result = VVRIX_OK;
    // Stops at the first unfinished job even if later ones are done, so that results keep the
    // order of the packets.
    while (mInFlight > 0 && mThreads && mThreads->is_finished(*mFlights.front().job))
        result |= retire_oldest();
    return result;
}

vvrix_picture_ref vvrix_decoder::take_due() {
    // Only the front is looked at. A finished picture behind an unfinished one has to wait, or the
    // output order would break.
    if (mDue.empty() || !mDue.front()->is_finished()) return {};
    vvrix_picture_ref picture = std::move(mDue.front());
    mDue.erase(mDue.begin());
    return picture;
}

void vvrix_decoder::submit(const vvrixdec_packet& packet) {
    flight& newest = mFlights[mInFlight++];
    vvrix_picture_job& job = *newest.job;
    // A failure here does not return at once. It goes into the job and comes out when the flight
    // is retired, in its turn.
    int result = mStream.read_packet(packet, mParam, &job.frame, &newest.output);
    const int lanes = mThreads && job.frame.picture ? choose_lanes(job.frame, &result) : 1;
    job.start(result, lanes, mParam.output_time);
    if (mThreads)
        mThreads->submit(&job);
    else
        run_here(&job);

    // No picture may overtake one that still waits for its packet, as after a change of the parameters.
    const auto waits = [](const flight& earlier) { return bool(earlier.output); };
    // An earlier flight that still holds its output blocks the short cut; this picture then stays
    // with its flight until that is retired.
    if ((mParam.output_method & VVRIX_OUTPUT_WHEN_DECODED) && newest.output &&
        std::none_of(&mFlights[0], &newest, waits))
        mDue.push_back(std::move(newest.output));
}

// How many rows of the picture are decoded at a time.
int vvrix_decoder::choose_lanes(const vvrix_frame_context& frame, int* result) {
    if (mParam.wpp_mode == VVRIX_WPP_OFF) return 1;
    if (const char* obstacle = wavefront_obstacle(frame)) {
        vvrix_log(kTag, VVRIX_LOG_WARNING, "%s", obstacle);
        // Changes the decoder's own parameters, so the warning is not repeated for each picture
        // until configure sets the mode again.
        mParam.wpp_mode = VVRIX_WPP_OFF;
        return 1;
    }
    const vvrix_slice& slice = frame.slices.front();
    const int rows = frame.geometry.pic_height_in_ctbs;
    // Every row but the first needs an entry point: 9 rows need 8. With another count the rows
    // can't be found in advance, and one lane decodes them in turn.
    if (rows == 1 || std::ssize(frame.entry_points) != rows - 1 ||
        (mParam.wpp_mode != VVRIX_WPP_ALWAYS && slice.sh_slice_type != VVRIX_SLICE_I))
        return 1;
    if (frame.entry_points.back() >= slice.data_size) {
        *result |= vvrix_fault(kTag, "bitstream entry is invalid\n");
        return 1;
    }
    // This mode spends itself on the first picture that gets here. That one still uses several
    // lanes, as the return below doesn't look at the mode.
    if (mParam.wpp_mode == VVRIX_WPP_IN_FIRST_INTRA_SLICE) {
        vvrix_log(kTag, VVRIX_LOG_INFO, "disable WPP decoding for the following frames\n");
        mParam.wpp_mode = VVRIX_WPP_OFF;
    }
    return std::min(mParam.threads - mParam.thread_reduce, rows);
}

int vvrix_decoder::retire_oldest() {
    flight& oldest = mFlights.front();
    if (mThreads) mThreads->wait_for(*oldest.job);
    const int result = oldest.job->result();
    oldest.job->frame.clear();
    // Empty if submit has already moved the picture to mDue, or if the packet had none to give.
    if (oldest.output) mDue.push_back(std::move(oldest.output));
    // It becomes the first of the idle ones, so that a decoder which keeps up gets by with few contexts.
    std::rotate(mFlights.begin(), mFlights.begin() + 1, mFlights.begin() + mInFlight--);
    return result;
}

// Goes on until a picture can be delivered, a packet has failed or nothing is left.
int vvrix_decoder::drain() {
    while (mInFlight > 0 && (mDue.empty() || !mDue.front()->is_finished()))
        if (const int result = retire_oldest(); vvrix_failed(result)) return result;
    // The stream is asked for more only when no flight and no due picture is left, so what it
    // still holds comes out last, one picture a call.
    if (!mDue.empty()) return VVRIX_OK;
    if (vvrix_picture_ref picture = mStream.drain()) mDue.push_back(std::move(picture));
    return VVRIX_OK;
}

// Every failing call leaves one more picture behind. Beyond a bound one has to go, if possible a damaged one.
void vvrix_decoder::limit_backlog() {
    if (mDue.size() <= kMostBacklog) return;
    // Finds the damaged picture that is due first; without one the front goes.
    const auto damaged = std::ranges::find_if(
        mDue, [](const vvrix_picture_ref& picture) { return picture->is_damaged.load(); });
    mDue.erase(damaged != mDue.end() ? damaged : mDue.begin());
}

void vvrix_decoder::reset() {
    // Aborting first keeps the loop below from waiting for full decodes. The loop moves outputs to
    // mDue, so that is cleared after it.
    if (mThreads) mThreads->abort_all();
    while (mInFlight > 0) retire_oldest();
    mDue.clear();
    mStream.reset();
}

void vvrix_decoder::list_pictures(std::vector<const vvrix_picture*>* pictures) const {
    // A picture chosen for output no longer waits in the buffer and is held by a flight or by
    // mDue, so none is listed twice. The list is not in output order.
    for (const vvrix_dpb::entry& entry : mStream.dpb().entries())
        if (entry.is_waiting) pictures->push_back(entry.picture.get());
    for (const flight& each : mFlights)
        if (each.output) pictures->push_back(each.output.get());
    for (const vvrix_picture_ref& picture : mDue) pictures->push_back(picture.get());
}
