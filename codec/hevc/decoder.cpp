// The decoder's handle: its life, the decoding step behind every entry point, and the way of pictures to the
// caller.
#include <algorithm>
#include <array>
#include <exception>
#include <mutex>
#include <system_error>
#include <vector>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/frame_thread.h"
#include "codec/hevc/hevrix.h"
#include "codec/hevc/stream.h"

// The members above lock are used without it, so calls that decode, drain or reset must not
// overlap. Members die in reverse order: the frame threads go before the stream and before the log
// whose address they were given.
struct DEC_CONTEXT {
    static constexpr size_t kMostReady = 5, kMostHeld = 30;
    static constexpr int kNoPriority = 0x7fff;

    explicit DEC_CONTEXT(const INTERFACE_HEVRIX_PARAM& settings);  // throws when memory or threads are short

    HEVRIX_LOG_CONTEXT log;
    const INTERFACE_HEVRIX_PARAM param;
    // RESYNC refuses packets up to the next entry point, and DRAINING lets
    // Hevrix_dec_receive_frame decode on when nothing is ready. A packet with data that gets past
    // the RESYNC check sets DATA again, the one state in which a failure can start a resync.
    enum { CREATED, DATA, RESYNC, RESET, DRAINING } state = CREATED;
    int thread_priority = kNoPriority;

    STREAM_CONTEXT stream;
    // Access units pass through the ring in order: submitted, decoded in parallel, collected.
    std::vector<std::unique_ptr<FRAME_THREAD>> frames;
    // submit is the next slot to fill and collect the oldest one in use. They are equal both when
    // the ring is empty and when it is full, so in_flight tells the two apart: four submissions to
    // four slots bring submit back to 0.
    size_t submit = 0, collect = 0, in_flight = 0;

    PICTURE_REF shown;  // by Hevrix_dec_decode, until the next call

    std::mutex lock;                            // guards the members below
    std::array<PICTURE_REF, kMostReady> ready;  // a ring: sent and decoded, not received yet
    size_t first_ready = 0, num_ready = 0;
    std::vector<PICTURE_REF> held;  // received, not returned yet
};

DEC_CONTEXT::DEC_CONTEXT(const INTERFACE_HEVRIX_PARAM& settings) : param(settings) {
    log.level = param.log_level;
    stream.log = &log;
    stream.dpb.output_method = param.output_method;
    // Sending stops at 30 held pictures, but receiving does not check: with 29 held and 5 ready,
    // held reaches 34 without growing its storage. While draining it may grow further.
    held.reserve(kMostHeld + kMostReady);
    for (int i = 0; i < std::max(param.frame_threads, 1); ++i)
        frames.push_back(std::make_unique<FRAME_THREAD>(&log, param.frame_parallel != 0,
                                                        param.frame_statistics != 0, param.wpp_threads));
}

namespace {

int clamped_log_level(int level) { return std::clamp<int>(level, HEVRIX_LOG_SILENT, HEVRIX_LOG_ALL); }

// Pictures that the callers of destroyed decoders still hold, and may return while the process exits.
std::mutex orphans_lock;
// Allocated on first use and not deleted, so a picture can still be returned while static objects
// are being destroyed. Callers take orphans_lock first.
std::vector<PICTURE_REF>& orphans() {
    static auto& pictures = *new std::vector<PICTURE_REF>;
    return pictures;
}

bool take_out(std::vector<PICTURE_REF>* pictures, const DPB_PICTURE* picture) {
    const auto found = std::find_if(pictures->begin(), pictures->end(),
                                    [&](const PICTURE_REF& held) { return held.get() == picture; });
    if (found == pictures->end()) return false;
    pictures->erase(found);
    return true;
}

// With enable 1, a thread count of 0 becomes 1, and -3 turns the feature off with 0 threads. With
// enable 0, a count of 4 becomes 0, so later code can go by the count alone.
INTERFACE_HEVRIX_PARAM normalised(INTERFACE_HEVRIX_PARAM param) {
    const auto normalise = [](int32_t* enable, int32_t* threads) {
        if (*threads < 0) *enable = 0;
        *threads = *enable ? std::max(*threads, 1) : 0;
    };
    normalise(&param.frame_parallel, &param.frame_threads);
    normalise(&param.wpp_enable, &param.wpp_threads);
    if (param.frame_statistics) param.wpp_enable = param.wpp_threads = 0;
    param.log_level = clamped_log_level(param.log_level);
    return param;
}

// Whether decoding can begin with this packet: it carries a parameter set or a random access picture.
bool is_entry_point(DEC_CONTEXT* decoder, const ACCESS_UNIT& unit) {
    // Borrows the table of the next slot, which is free between calls, because
    // hevrix_thread_decode_frame collects as soon as the ring is full. If the packet is accepted,
    // qx_hevrix_decode_frame splits it again into the same table.
    NAL_TABLE* nals = &decoder->frames[decoder->submit]->frame.nals;
    if (extract_nal_from_nals(&decoder->log, decoder->param.target_layer_id, nals, unit.data, unit.size))
        return false;
    return std::any_of(nals->units.begin(), nals->units.end(), [](const FRAME_CTX_NAL_INFO& nal) {
        return nal_is_parameter_set(nal.nal_unit_type) || nal_is_irap(nal.nal_unit_type);
    });
}

// The headers of one access unit. 0, or 1 after logging why.
int qx_hevrix_decode_frame(DEC_CONTEXT* decoder, const ACCESS_UNIT& unit, FRAME_THREAD* thread) {
    const HEVRIX_LOG_CONTEXT* log = &decoder->log;
    NAL_TABLE* nals = &thread->frame.nals;
    if (extract_nal_from_nals(log, decoder->param.target_layer_id, nals, unit.data, unit.size))
        return hevrix_fail(log, "%s():%d, NAL Fbit wrong\n", __func__, 8615);
    if (nals->units.empty()) {
        hevrix_log("hevrix", HEVRIX_LOG_WARNING, log, "%s():%d, No NAL which nuh_layer is %d\n", __func__,
                   8620, decoder->param.target_layer_id);
        return 1;
    }
    if (extract_rbsp_from_ebsp(log, nals))
        return hevrix_fail(log, "%s():%d, extract rbsp failed\n", __func__, 8625);
    // Runs on the calling thread before the slot starts, so the shared stream state changes in
    // packet order even when the samples are decoded in parallel.
    if (hevrix_decode_frame_header(&decoder->stream, &thread->frame, unit, &thread->output))
        return hevrix_fail(log, "%s():%d decode frame header failed\n", __func__, 8637);
    return 0;
}

// Failures show late when pictures are decoded in parallel: by then a new sequence may have begun, unharmed.
void resync_after_failure(DEC_CONTEXT* decoder, const FRAME_THREAD& thread) {
    // The sequence number was noted at submission: a failure from sequence 3 found when the stream
    // is at 4 changes nothing. Nor does one while draining, or Hevrix_dec_receive_frame would
    // answer HEVRIX_TRY_LATER and not reach the end of the stream.
    if (decoder->param.error_resync && thread.seq_id == decoder->stream.seq_id &&
        decoder->state == DEC_CONTEXT::DATA)
        decoder->state = DEC_CONTEXT::RESYNC;
}

// Needs at least one access unit in flight. Waits for the oldest, moves out the picture that its
// headers made due, which may be none or an earlier one, and frees the slot.
int collect(DEC_CONTEXT* decoder, PICTURE_REF* output) {
    FRAME_THREAD* thread = decoder->frames[decoder->collect].get();
    thread->wait();
    *output = std::move(thread->output);
    decoder->collect = (decoder->collect + 1) % decoder->frames.size();
    --decoder->in_flight;
    // Not only once a failed picture is due: those that predict from it may be due earlier.
    if (thread->result || thread->picture_failed) resync_after_failure(decoder, *thread);
    return thread->result;
}

// Without frame-parallel decoding an access unit is collected at once; else once the ring is full, or earlier
// when the oldest one is done.
int hevrix_thread_decode_frame(DEC_CONTEXT* decoder, const ACCESS_UNIT& unit, PICTURE_REF* output) {
    FRAME_THREAD* thread = decoder->frames[decoder->submit].get();
    try {
        thread->result = qx_hevrix_decode_frame(decoder, unit, thread);
    } catch (const std::exception& problem) {  // memory is short
        hevrix_log("hevrix_dec", HEVRIX_LOG_ERROR, &decoder->log, "%s\n", problem.what());
        thread->result = HEVRIX_FAILED;
    }
    // Taken after the headers, so that a unit that begins a sequence counts as part of the new
    // one.
    thread->seq_id = decoder->stream.seq_id;
    // Even after a failure: a picture that was started must finish, for others may wait for it.
    thread->start();
    decoder->submit = (decoder->submit + 1) % decoder->frames.size();
    ++decoder->in_flight;
    // With one slot, 1 < 1 is false and the unit is collected at once. With four, up to three may
    // stay while the oldest is busy; the fourth makes the caller wait. Returning 0 here says
    // nothing yet about this unit, whose result a later call collects.
    if (decoder->in_flight < decoder->frames.size() && decoder->frames[decoder->collect]->busy()) return 0;
    return collect(decoder, output);
}

// Takes the picture away when some of its samples are missing or wrong.
bool discard_if_failed(DEC_CONTEXT* decoder, PICTURE_REF* output) {
    if (!*output || !(*output)->failed) return false;
    static constexpr char kFormat[] = "%s():%d decoded frame(POC:%d) is not complete\n";
    const int poc = (*output)->poc;
    if (decoder->param.frame_parallel)
        hevrix_log("hevrix_thread", HEVRIX_LOG_ERROR, &decoder->log, kFormat, "hevrix_thread_decode_frame",
                   729, poc);
    else
        hevrix_log("hevrix_dec", HEVRIX_LOG_ERROR, &decoder->log, kFormat, "Hevrix_dec_decode_inner", 489,
                   poc);
    output->reset();
    return true;
}

// Passes over failed pictures: callers stop where none comes, and good ones may follow.
int drain(DEC_CONTEXT* decoder, PICTURE_REF* output) {
    // Each round empties the ring until a picture turns up, then asks the picture buffer. A failed
    // picture starts another round, which begins with HEVRIX_FAILED so that the loss is still
    // reported if nothing good follows. An empty output ends the loop.
    for (int result = 0;; result = HEVRIX_FAILED) {
        while (decoder->in_flight > 0 && !*output) result |= collect(decoder, output);
        // Asked only once the ring is empty: outputs in the slots were picked earlier than what
        // still waits in the buffer.
        if (!*output) *output = ref_manger_flush_one(&decoder->stream.dpb, decoder->stream.seq_id);
        if (!discard_if_failed(decoder, output)) return result;
    }
}

// The step behind every entry point: a packet in, at most one picture out. Result 1 comes without a picture.
int Hevrix_dec_decode_inner(DEC_CONTEXT* decoder, const ACCESS_UNIT& unit, PICTURE_REF* output) {
    int result;
    if (unit.data && unit.size != 0) {
        if (decoder->state == DEC_CONTEXT::RESYNC) {
            if (!is_entry_point(decoder, unit)) return HEVRIX_FAILED;
            // A CRA picture begins a sequence here, for its RASL pictures refer to what was dropped.
            ref_manger_output_all(&decoder->stream.dpb);
            decoder->stream.after_end_of_sequence = true;
        }
        decoder->state = DEC_CONTEXT::DATA;
        result = hevrix_thread_decode_frame(decoder, unit, output);
        if (discard_if_failed(decoder, output)) result = HEVRIX_FAILED;
    } else {
        result = drain(decoder, output);
    }
    // A picture outweighs the failure of the packet that pushed it out; the state may still have
    // gone to RESYNC.
    return *output ? HEVRIX_OK : result;
}

// Describes the picture from its own fields, not from the stream's current parameter sets, so one
// that waited across a change keeps its size and format. The planes point into the picture, so the
// caller of this function must keep a reference for as long as the frame is used.
void fill_frame(const DEC_CONTEXT* decoder, DPB_PICTURE* picture, INTERFACE_QXFRAME* frame) {
    const PICTURE_OUTPUT_INFO& out = picture->output;
    const PICTURE_GEOMETRY& geometry = picture->geometry;
    *frame = {};
    frame->width = out.width;
    frame->height = out.height;
    frame->pts = out.pts;
    frame->timestamp2 = out.timestamp2;
    frame->packet_size = out.packet_size;
    for (int i = 0; i < 3; ++i) {
        // Rounded up: the window of a 4:0:0 picture may have an odd width.
        frame->plane_width[i] = (out.width + geometry.shift_x[i]) >> geometry.shift_x[i];
        frame->linesize[i] = picture->linesize[i];
        // Cropping moves the pointer instead of copying. With left 8, a shift of 1 and 2 bytes per
        // sample, a chroma row starts (8 >> 1) * 2 = 8 bytes in. The row offset is computed in 64
        // bits.
        frame->plane[i] = picture->plane[i] + int64_t{out.top >> geometry.shift_y[i]} * picture->linesize[i] +
                          (out.left >> geometry.shift_x[i]) * geometry.bytes_per_sample;
    }
    frame->bit_depth = geometry.bit_depth;
    frame->sar_width = out.vui.sar.width;
    frame->sar_height = out.vui.sar.height;
    frame->colour_primaries = out.vui.colour_primaries;
    frame->transfer_characteristics = out.vui.transfer_characteristics;
    frame->matrix_coeffs = out.vui.matrix_coeffs;
    frame->video_signal_type_present_flag = out.vui.video_signal_type_present_flag;
    frame->video_full_range_flag = out.vui.video_full_range_flag;
    frame->chroma_format_idc = geometry.chroma_format_idc;
    frame->layer_id = decoder->param.target_layer_id;
    frame->got_frame = 1;
    frame->handle = picture;
    frame->slice_type = out.slice_type;
    frame->poc = picture->poc;
    frame->statistics = picture->statistics;
    if (picture->statistics) finish_statistics(*picture);
}

const SPS* first_sps(const DEC_CONTEXT* decoder) {
    if (decoder)
        for (const std::shared_ptr<const SPS>& sps : decoder->stream.sets.sps_list)
            if (sps) return sps.get();
    return nullptr;
}

}  // namespace

DEC_CONTEXT* Hevrix_dec_create(const INTERFACE_HEVRIX_PARAM* param) {
    if (!param) return nullptr;
    const INTERFACE_HEVRIX_PARAM settings = normalised(*param);
    const HEVRIX_LOG_CONTEXT log = {.level = settings.log_level};
    try {
        auto decoder = std::make_unique<DEC_CONTEXT>(settings);
        hevrix_cpu_detect();
        char version[HEVRIX_VERSION_SIZE];
        Hevrix_dec_get_version(version);
        hevrix_log("hevrix_dec", HEVRIX_LOG_INFO, &log, "Velmora hevrix Hevrix decoder (V%s) is created.\n\n",
                   version);
        return decoder.release();
    } catch (const std::system_error&) {
        hevrix_log("hevrix_thread", HEVRIX_LOG_ERROR, &log, "%s():%d, pthread creating failed\n",
                   "hevrix_init_thread_pool", 226);
        if (settings.frame_parallel) {
            hevrix_log("hevrix_dec", HEVRIX_LOG_ERROR, &log, "%s():%d, hevrix fpp thread init failed!\n",
                       "hevrix_thread_context_init", 162);
            return nullptr;
        }
    } catch (const std::bad_alloc&) {
        hevrix_log("hevrix_dec", HEVRIX_LOG_ERROR, &log, "qx_malloc HevrixFrameContext failed\n");
    }
    hevrix_log("hevrix_dec", HEVRIX_LOG_ERROR, &log, "%s():%d, hevrix frame context init failed!\n",
               "hevrix_thread_context_init", 153);
    return nullptr;
}

// Pictures got through Hevrix_dec_receive_frame live on in the orphan list and are returned later
// with a null decoder. The one shown by Hevrix_dec_decode and those not yet received lose the
// decoder's reference.
void Hevrix_dec_destroy(DEC_CONTEXT* decoder) {
    if (!decoder) return;
    {
        std::lock_guard lock(orphans_lock);
        for (PICTURE_REF& picture : decoder->held) orphans().push_back(std::move(picture));
    }
    delete decoder;
}

void Hevrix_dec_set_log_callback(DEC_CONTEXT* decoder, HEVRIX_LOG_CALLBACK callback) {
    if (decoder) decoder->log.callback = callback;
}

void Hevrix_dec_set_log_user_data(DEC_CONTEXT* decoder, void* user_data) {
    if (decoder) decoder->log.user_data = user_data;
}

void Hevrix_dec_set_log_level(DEC_CONTEXT* decoder, int level) {
    if (decoder) decoder->log.level = clamped_log_level(level);
}

int Hevrix_dec_get_log_level(const DEC_CONTEXT* decoder) { return decoder ? decoder->log.level.load() : 0; }

int Hevrix_dec_check_handle(const DEC_CONTEXT* decoder) { return decoder ? HEVRIX_OK : HEVRIX_FAILED; }

int Hevrix_dec_set_thread_priority(DEC_CONTEXT* decoder, int priority) {
    if (!decoder) return HEVRIX_FAILED;
    if (priority == decoder->thread_priority) return HEVRIX_OK;
    for (const std::unique_ptr<FRAME_THREAD>& thread : decoder->frames) {
        if (thread->frame.row_pool)
            for (const long id : thread->frame.row_pool->thread_ids())
                hevrix_log("hevrix_dec", HEVRIX_LOG_INFO, &decoder->log,
                           "setting wpp thread tid %ld priority %d\n", id, priority);
        if (thread->thread_id())
            hevrix_log("hevrix_dec", HEVRIX_LOG_INFO, &decoder->log,
                       "setting fpp thread tid %ld priority %d\n", thread->thread_id(), priority);
    }
    decoder->thread_priority = priority;
    return HEVRIX_OK;
}

int Hevrix_dec_get_bit_depth(const DEC_CONTEXT* decoder) {
    const SPS* sps = first_sps(decoder);
    return sps ? sps->BitDepthY : -1;
}

int Hevrix_dec_get_chroma_format(const DEC_CONTEXT* decoder) {
    const SPS* sps = first_sps(decoder);
    return sps ? sps->chroma_format_idc : -1;
}

int Hevrix_dec_decode(DEC_CONTEXT* decoder, const INTERFACE_HEVRIX_QXPACKET* packet,
                      INTERFACE_QXFRAME* frame) {
    if (!decoder || !packet || !frame) return HEVRIX_FAILED;
    // Cleared before decoding, so a failure does not leave the last frame marked as present.
    // HEVRIX_OK with got_frame 0 means that no picture was due.
    frame->got_frame = 0;
    decoder->shown.reset();
    const int result = Hevrix_dec_decode_inner(decoder, *packet, &decoder->shown);
    if (decoder->shown) fill_frame(decoder, decoder->shown.get(), frame);
    return result;
}

int Hevrix_dec_send_packet(DEC_CONTEXT* decoder, const INTERFACE_HEVRIX_QXPACKET* packet) {
    if (!decoder || !packet) return HEVRIX_FAILED;
    {
        // The lock covers only the check, not the decoding, so frames can be returned meanwhile.
        // The room found stays, since this function alone adds to ready. A refused packet was not
        // looked at and must be sent again.
        std::lock_guard lock(decoder->lock);
        if (decoder->num_ready == DEC_CONTEXT::kMostReady || decoder->held.size() >= DEC_CONTEXT::kMostHeld)
            return HEVRIX_TRY_LATER;
    }
    PICTURE_REF picture;
    const int result = Hevrix_dec_decode_inner(decoder, *packet, &picture);
    if (picture) {
        std::lock_guard lock(decoder->lock);
        decoder->ready[(decoder->first_ready + decoder->num_ready++) % decoder->ready.size()] =
            std::move(picture);
    }
    return result;
}

int Hevrix_dec_receive_frame(DEC_CONTEXT* decoder, INTERFACE_QXFRAME* frame) {
    if (!decoder || !frame) return HEVRIX_FAILED;
    frame->got_frame = 0;
    PICTURE_REF picture;
    {
        std::lock_guard lock(decoder->lock);
        if (decoder->num_ready > 0) {
            picture = std::move(decoder->ready[decoder->first_ready]);
            decoder->first_ready = (decoder->first_ready + 1) % decoder->ready.size();
            --decoder->num_ready;
        }
    }
    if (!picture) {
        // Nothing ready means wait for more packets, unless the input has ended; then draining
        // happens here, on the receiving thread.
        if (decoder->state != DEC_CONTEXT::DRAINING) return HEVRIX_TRY_LATER;
        // A failure with no good picture after it is reported once; the next call finds nothing
        // left and gives HEVRIX_END_OF_STREAM.
        if (Hevrix_dec_decode_inner(decoder, {}, &picture)) return HEVRIX_FAILED;
        if (!picture) return HEVRIX_END_OF_STREAM;
    }
    fill_frame(decoder, picture.get(), frame);
    std::lock_guard lock(decoder->lock);
    decoder->held.push_back(std::move(picture));
    return HEVRIX_OK;
}

int Hevrix_dec_return_frame(DEC_CONTEXT* decoder, INTERFACE_QXFRAME* frame) {
    if (!frame || !frame->handle) return HEVRIX_FAILED;
    std::unique_lock lock(decoder ? decoder->lock : orphans_lock);
    const bool was_held = take_out(decoder ? &decoder->held : &orphans(), frame->handle);
    // Released before logging, so that the log callback runs without the lock.
    lock.unlock();
    if (decoder && !was_held)
        hevrix_log("hevrix_dec", HEVRIX_LOG_WARNING, &decoder->log,
                   "Not found in hold_by_outside list, maybe return wrong frame\n");
    // Clearing the handle makes a second return of this struct fail. A copy still has it, but is
    // no longer found and brings only the warning.
    std::fill_n(frame->plane, 3, nullptr);
    frame->handle = nullptr;
    frame->got_frame = 0;
    return HEVRIX_OK;
}

void Hevrix_dec_flush(DEC_CONTEXT* decoder, int reset) {
    if (!decoder) return;
    if (!reset) {
        decoder->state = DEC_CONTEXT::DRAINING;
        return;
    }
    // Set first: failures collected in the next line must not turn into a resync.
    decoder->state = DEC_CONTEXT::RESET;
    for (PICTURE_REF output; decoder->in_flight > 0;) collect(decoder, &output);
    ref_manger_release_dpb(&decoder->stream.dpb);
    decoder->stream.after_end_of_sequence = true;
    decoder->shown.reset();
    // held is left alone, for those pictures still belong to the caller. first_ready may stay
    // where it is, as an empty ring can start anywhere.
    std::lock_guard lock(decoder->lock);
    decoder->ready.fill({});
    decoder->num_ready = 0;
}

void Hevrix_dec_set_eos(DEC_CONTEXT* decoder) {
    if (decoder) decoder->state = DEC_CONTEXT::DRAINING;
}
