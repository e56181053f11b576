// The exported calls on a decoder: their locks, the ring of the asynchronous ones, and their result codes.
#include "codec/vvc/api/handle.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <new>
#include <optional>
#include <thread>
#include <vector>

#include "codec/vvc/api/log.h"
#include "codec/vvc/decode/decoder.h"
#include "codec/vvc/syntax/picture_hash.h"

namespace {

// Runs one decoder in two ways: vvrixdec_decode returns at most one picture per call, while
// vvrixdec_send_packet fills a ring that vvrixdec_get_frame empties. Both decode through decode_l
// under handle_lock; the ring has its own lock, so a picture can be fetched while a packet is
// being decoded. After vvrixdec_flush without a reset, get_frame drains the decoder itself until
// VVRIXDEC_END. A failed hash check changes the result code only, and the picture is still
// delivered.
constexpr char kTag[] = "decoder";
constexpr size_t kRingSize = 5;

}  // namespace

struct vvrixdec_handle {
    vvrixdec_handle(const vvrixdec_param& param, const vvrix_cpu_info& cpu) : decoder(param, cpu) {
        // The ring never exceeds this size, so later push_back calls need no memory and can't
        // throw.
        ring.reserve(kRingSize);
    }

    const std::thread::id creator_thread = std::this_thread::get_id();
    // Atomic because vvrixdec_flush sets it, and the asynchronous calls read it, without
    // handle_lock. While it is set, send_packet answers VVRIXDEC_END.
    std::atomic<bool> is_draining = false;
    vvrix_held_log log;

    std::mutex handle_lock;  // guards the members below; held while a packet is decoded. See locked_handle
    vvrix_decoder decoder;
    vvrix_picture_ref shown;  // by vvrixdec_decode, until the next call

    std::mutex ring_lock;                 // guards the members below; taken after handle_lock
    std::vector<vvrix_picture_ref> ring;  // sent and decoded, not yet got
    // Empty until a picture is delivered and again after a reset; the decoding status counts from
    // here.
    std::optional<vvrix_output_position> last_delivered;
};

namespace {

// Holds handle_lock, and the log meanwhile.
class locked_handle {
public:
    explicit locked_handle(vvrixdec_handle* handle) : mHandle(handle), mLock(handle->handle_lock) {}
    ~locked_handle() {
        // The held messages go out only once handle_lock is free, so whatever receives them
        // doesn't run under it.
        mScope.reset();
        mLock.unlock();
        mHandle->log.hand_out();
    }
    locked_handle(const locked_handle&) = delete;

private:
    vvrixdec_handle* const mHandle;
    std::unique_lock<std::mutex> mLock;
    std::optional<vvrix_held_log::scope> mScope{&mHandle->log};
};

bool passes_hash_check(const vvrixdec_handle& handle, const vvrix_picture& picture) try {
    return !handle.decoder.param().md5_check || vvrix_matches_hash(picture);
} catch (const std::bad_alloc&) {
    // A check that lacks the memory to run counts as failed, and the exception stays inside.
    return false;
}

// The caller holds handle_lock.
int decode_l(vvrixdec_handle* handle, const vvrixdec_packet& packet, vvrix_picture_ref* picture) {
    // An empty packet leaves the flag alone: get_frame drains through here and has to stay in that
    // state.
    if (!packet.is_empty()) handle->is_draining = false;
    return vvrix_failed(handle->decoder.decode(packet, picture)) ? VVRIXDEC_ERROR : VVRIXDEC_OK;
}

void deliver(vvrixdec_handle* handle, const vvrix_picture& picture, vvrixdec_frame* frame) {
    frame->describe(picture);
    // Needed even though most callers hold handle_lock, since get_frame may come here without it.
    std::lock_guard lock(handle->ring_lock);
    handle->last_delivered = picture.output_position();
}

bool ring_is_full(vvrixdec_handle* handle) {
    std::lock_guard lock(handle->ring_lock);
    return handle->ring.size() == kRingSize;
}

vvrix_picture_ref take_from_ring(vvrixdec_handle* handle) {
    std::lock_guard lock(handle->ring_lock);
    if (handle->ring.empty()) return {};
    vvrix_picture_ref picture = std::move(handle->ring.front());
    handle->ring.erase(handle->ring.begin());
    return picture;
}

void reset(vvrixdec_handle* handle, bool keeps_buffers) {
    const locked_handle lock(handle);
    handle->is_draining = false;
    handle->decoder.reset();
    handle->shown.reset();
    std::lock_guard ring_lock(handle->ring_lock);
    handle->ring.clear();
    handle->last_delivered.reset();
    // Comes last, when shown and the ring no longer hold any pictures.
    if (!keeps_buffers) handle->decoder.stream().free_spare_pictures();
}

// How many of the pictures follow the position without a gap: up to 32 of its sequence and, if there are that
// many, up to 32 more from POC 0 of the next.
int count_successors(const std::vector<const vvrix_picture*>& pictures, vvrix_output_position last,
                     bool only_finished) {
    constexpr int kWindow = 32;
    int count = 0;
    for (; count < 2 * kWindow; ++count) {
        // From sequence 3, POC 7, counts 0 to 31 ask for POC 8 to 39 of sequence 3, and counts 32
        // to 63 for POC 0 to 31 of sequence 4.
        const vvrix_output_position wanted = count < kWindow
                                                 ? vvrix_output_position{last.sequence, last.poc + 1 + count}
                                                 : vvrix_output_position{last.sequence + 1, count - kWindow};
        const auto is_wanted = [&](const vvrix_picture* picture) {
            return picture->output_position() == wanted && (!only_finished || picture->is_finished());
        };
        if (std::ranges::none_of(pictures, is_wanted)) break;
    }
    return count;
}

}  // namespace

vvrixdec_handle* vvrix_create_for_cpu(vvrixdec_param* param, const vvrix_cpu_info& cpu) {
    if (!param) return nullptr;
    vvrix_options_update(param);
    try {
        // Owned here until everything has succeeded, so each return of null also frees the handle.
        auto handle = std::make_unique<vvrixdec_handle>(*param, cpu);
        if (!handle->decoder.start_threads(&handle->log)) return nullptr;
        char version[VVRIXDEC_VERSION_SIZE];
        vvrixdec_get_version(version);
        vvrix_log(kTag, VVRIX_LOG_INFO, "VVRIX: decoder (V%s) is created! ctx = %p\n", version, handle.get());
        return handle.release();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

vvrixdec_handle* vvrixdec_create(vvrixdec_param* param) {
    return vvrix_create_for_cpu(param, detect_cpu_features());
}

int vvrixdec_reconfig(vvrixdec_handle* handle, vvrixdec_param* param) {
    if (!handle || !param) return VVRIXDEC_ERROR;
    // From any other thread the parameters aren't applied, yet the result is VVRIXDEC_OK.
    if (std::this_thread::get_id() == handle->creator_thread) {
        const locked_handle lock(handle);
        handle->is_draining = false;
        vvrix_options_update(param);
        if (!handle->decoder.configure(*param)) return VVRIXDEC_ERROR;
    }
    vvrix_log(kTag, VVRIX_LOG_INFO, "VVRIX: decoder reconfig, ctx = %p\n", handle);
    return VVRIXDEC_OK;
}

void vvrixdec_flush(vvrixdec_handle* handle, uint8_t resets) {
    vvrix_log(kTag, VVRIX_LOG_INFO, "VVRIX: decoder flush, ctx = %p\n", handle);
    if (!handle) return;
    if (resets) return reset(handle, false);
    // Only leaves a mark and takes no lock, so it returns at once even while a packet is being
    // decoded.
    handle->is_draining = true;
}

void vvrixdec_flush_keep_buffer(vvrixdec_handle* handle) {
    vvrix_log(kTag, VVRIX_LOG_INFO, "VVRIX: decoder flush keep buffer ctx = %p\n", handle);
    if (handle) reset(handle, true);
}

void vvrixdec_destroy(vvrixdec_handle* handle) {
    if (handle) vvrixdec_flush(handle, 1);
    vvrix_log(kTag, VVRIX_LOG_INFO, "VVRIX: decoder destroy, ctx = %p\n", handle);
    delete handle;
}

int vvrixdec_decode(vvrixdec_handle* handle, const vvrixdec_packet* packet, vvrixdec_frame* frame) {
    // Precedes the argument checks, so a refused call can't leave the mark of an earlier picture.
    if (frame) frame->got_frame = 0;
    if (!handle || !packet || !frame) return VVRIXDEC_ERROR;
    const locked_handle lock(handle);
    handle->shown.reset();
    const int result = decode_l(handle, *packet, &handle->shown);
    // A call that fails delivers nothing. If its damaged picture were shown later, all that follow would be
    // late for good.
    while (!packet->is_empty() && handle->shown && handle->shown->is_damaged)
        handle->shown = handle->decoder.take_due();
    if (!handle->shown) return result;
    // The frame may still own a picture from get_frame. From now on it describes shown, which
    // belongs to the handle.
    frame->held.reset();
    deliver(handle, *handle->shown, frame);
    return passes_hash_check(*handle, *handle->shown) ? result : VVRIXDEC_ERROR;
}

int vvrixdec_send_packet(vvrixdec_handle* handle, const vvrixdec_packet* packet) {
    if (!handle || handle->is_draining) return VVRIXDEC_END;
    if (!packet) return VVRIXDEC_ERROR;
    const locked_handle lock(handle);
    // Checked before the packet is read, so the caller can fetch a frame and send the same packet
    // again. Only this function adds to the ring, under handle_lock, so a free place stays free.
    if (ring_is_full(handle)) return VVRIXDEC_TRY_AGAIN;
    vvrix_picture_ref picture;
    int result = decode_l(handle, *packet, &picture);
    // A packet that fails or takes long leaves its picture to a later call. If each gave out only one, the
    // delay would stay for good.
    if (vvrix_failed(handle->decoder.retire_finished())) result = VVRIXDEC_ERROR;
    while (picture || (picture = handle->decoder.take_due())) {
        if (!passes_hash_check(*handle, *picture)) result = VVRIXDEC_ERROR;
        // Held for the push alone, so that get_frame needn't wait for a hash check.
        std::lock_guard ring_lock(handle->ring_lock);
        handle->ring.push_back(std::move(picture));
        // Stops before take_due hands out a picture that has no place; it stays in the decoder for
        // a later call.
        if (handle->ring.size() == kRingSize) break;
    }
    return result;
}

int vvrixdec_get_frame(vvrixdec_handle* handle, vvrixdec_frame* frame) {
    if (!handle) return VVRIXDEC_END;
    if (!frame) return VVRIXDEC_ERROR;
    frame->got_frame = 0;
    // Under the lock, a packet that was still being sent has put its picture into the ring.
    std::optional<locked_handle> lock;
    if (handle->is_draining) lock.emplace(handle);
    vvrix_picture_ref picture = take_from_ring(handle);
    // Without draining, an empty ring only means that nothing is ready yet.
    if (!picture && !lock) return VVRIXDEC_TRY_AGAIN;
    int result = VVRIXDEC_OK;
    if (!picture) {
        // Asked only once the ring is empty, which keeps the pictures in order. Neither a picture
        // nor an error means the end.
        result = decode_l(handle, {}, &picture);
        if (!picture) return result == VVRIXDEC_OK ? VVRIXDEC_END : result;
        // Pictures from the ring were checked when they were sent, and that call reported a
        // mismatch.
        if (!passes_hash_check(*handle, *picture)) result = VVRIXDEC_ERROR;
    }
    deliver(handle, *picture, frame);
    // The frame now owns a reference, which keeps the picture alive until the frame is returned or
    // filled again.
    frame->held = std::move(picture);
    return result;
}

int vvrixdec_return_frame(vvrixdec_handle*, vvrixdec_frame* frame) {
    // Returning a frame clears data, so a second return of it is an error.
    if (!frame || !frame->data[0]) return VVRIXDEC_ERROR;
    frame->held.reset();
    std::ranges::fill(frame->data, nullptr);
    frame->got_frame = 0;
    return VVRIXDEC_OK;
}

int vvrixdec_dump_video_info(vvrixdec_handle* handle, vvrixdec_frame* frame) {
    if (!handle || !frame) return VVRIXDEC_ERROR;
    const locked_handle lock(handle);
    const vvrix_parameter_store& sets = handle->decoder.stream().parameter_sets();
    const vvrix_sps* sps = sets.sps_list.first();
    const vvrix_pps* pps = sets.pps_list.first();
    if (!sps || !pps) return VVRIXDEC_ERROR;
    frame->describe_format(pps->pps_pic_width_in_luma_samples, pps->pps_pic_height_in_luma_samples,
                           vvrix_conformance_window(*sps, *pps), sps->vui);
    frame->bit_depth = sps->BitDepthY;
    frame->pix_fmt = sps->sps_chroma_format_idc;
    return VVRIXDEC_OK;
}

int vvrixdec_dump_decoding_status(vvrixdec_handle* handle, vvrixdec_frame* frame) try {
    if (!handle || !frame) return VVRIXDEC_ERROR;
    const locked_handle lock(handle);
    std::lock_guard ring_lock(handle->ring_lock);
    std::vector<const vvrix_picture*> pictures;
    handle->decoder.list_pictures(&pictures);
    for (const vvrix_picture_ref& picture : handle->ring) pictures.push_back(picture.get());
    frame->finished_frame_num = frame->decodable_frame_num = 0;
    if (pictures.empty()) return VVRIXDEC_OK;

    const vvrix_output_position first =
        std::ranges::min(pictures, {}, &vvrix_picture::output_position)->output_position();
    // Before the first delivery the count begins at the earliest picture: if that has POC 8, the
    // position before it is POC 7.
    const vvrix_output_position last =
        handle->last_delivered.value_or(vvrix_output_position{first.sequence, first.poc - 1});
    frame->decodable_frame_num = count_successors(pictures, last, false);
    // Stops at the first gap or unfinished picture: of POC 8, 9 and 10 following the position,
    // with 9 unfinished, three are decodable but only one counts as finished.
    frame->finished_frame_num = count_successors(pictures, last, true);
    return VVRIXDEC_OK;
} catch (const std::bad_alloc&) {
    return VVRIXDEC_ERROR;
}
