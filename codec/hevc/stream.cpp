/*
 * Walks the NAL units of one access unit and prepares a frame for slice decoding. Parameter sets
 * go into the stream's lists, and the first slice header decides whether a picture is started,
 * skipped or failed. Starting one updates the reference pictures, takes a picture, enters it in
 * the DPB and may output another. Each accepted segment is then stored in the frame with its
 * header, a reader at its data and its entry points. What must last between access units, such as
 * order counts and drop counters, lives in STREAM_CONTEXT.
 */
#include "codec/hevc/stream.h"

#include <algorithm>

namespace {

// used_by_curr_pic lists the pictures that precede in output order first and those that follow
// after them. With NumNegativePics 2 and NumDeltaPocs 3, only entry 2 is looked at, and a 1 there
// means delay.
bool is_low_delay(const SLICE_HEADER& header) {
    const SHORT_TERM_RPS& rps = header.short_term_rps;
    const uint8_t* const used = rps.used_by_curr_pic;
    return header.slice_type != SLICE_I &&
           std::count(used + rps.NumNegativePics, used + rps.NumDeltaPocs, 1) == 0;
}

// One walk over the NAL units of an access unit.
class HEADER_STEP {
public:
    HEADER_STEP(STREAM_CONTEXT* stream, FRAME_CONTEXT* frame, const ACCESS_UNIT& unit, PICTURE_REF* output)
        : mStream(stream), mFrame(frame), mUnit(unit), mOutput(output) {}

    int run();

private:
    template <typename SET, size_t COUNT>
    int store(int (*decode)(const HEVRIX_LOG_CONTEXT*, SET*, RBSP_READER*), int SET::*id,
              std::array<std::shared_ptr<const SET>, COUNT>* list, RBSP_READER* reader, const char* failure);
    int decode_nal_unit(const FRAME_CTX_NAL_INFO& nal);
    int decode_sei(RBSP_READER* reader) const;
    int decode_slice(const FRAME_CTX_NAL_INFO& nal, RBSP_READER* reader);
    int decode_first_slice(const FRAME_CTX_NAL_INFO& nal, const RBSP_READER& reader, bool starts_sequence);
    bool continues_picture() const;
    bool is_never_referenced(const FRAME_CTX_NAL_INFO& nal) const;
    bool is_skipped(const FRAME_CTX_NAL_INFO& nal) const;
    int start_picture(const FRAME_CTX_NAL_INFO& nal);
    void add_slice(const FRAME_CTX_NAL_INFO& nal, const RBSP_READER& reader);

    STREAM_CONTEXT* const mStream;
    FRAME_CONTEXT* const mFrame;
    const ACCESS_UNIT& mUnit;
    PICTURE_REF* const mOutput;
    // One record for all segments of the walk, because a dependent segment takes most of its
    // fields from the segment before it.
    SLICE_HEADER mHeader = {};
    // Refers to a vector in the frame, whose memory is thus reused. The initializer reads mFrame,
    // which therefore has to be declared above it.
    std::vector<uint32_t>& mEntryPoints = mFrame->coded_entry_points;
    // Leaves AWAITED with the first slice whose header is accepted and has the first-segment flag.
    // After SKIPPED or FAILED the remaining slices of the access unit are passed over.
    enum { AWAITED, STARTED, SKIPPED, FAILED } mPicture = AWAITED;
    int mPictureType = 0;        // nal_unit_type of its slices
    bool mHeaderUsable = false;  // the header that a dependent slice segment would continue was accepted
};

// Decodes into a new object and puts it in the list only on success, so a damaged repeat leaves
// the earlier set usable. A replaced set lives on while a frame holds a pointer to it. Even an
// identical repeat is a different object, which matters to continues_picture.
template <typename SET, size_t COUNT>
int HEADER_STEP::store(int (*decode)(const HEVRIX_LOG_CONTEXT*, SET*, RBSP_READER*), int SET::*id,
                       std::array<std::shared_ptr<const SET>, COUNT>* list, RBSP_READER* reader,
                       const char* failure) {
    auto set = std::make_shared<SET>();
    if (decode(mStream->log, set.get(), reader) || reader->over_read())
        return hevrix_fail(mStream->log, "%s", failure);
    (*list)[(*set).*id] = std::move(set);
    return 0;
}

int HEADER_STEP::run() {
    // The counters measure the share dropped at one rate, so a new rate starts them afresh.
    if (mUnit.drop_rate != mStream->drop_rate) mStream->dropped_pictures = mStream->kept_pictures = 0;
    mStream->drop_rate = mUnit.drop_rate;
    mFrame->num_slices = 0;

    // A refused unit doesn't keep the others from being decoded: they may not need it.
    int result = 0;
    const auto decode = [&](const FRAME_CTX_NAL_INFO& nal) {
        if (!decode_nal_unit(nal)) return;
        hevrix_fail(mStream->log, "%s():%d, decode non VCL NAL failed\n", "hevrix_decode_frame_header", 8539);
        result = 1;
    };
    // A picture keeps the parameter sets with which it began. Some encoders repeat them between its slices.
    std::vector<const FRAME_CTX_NAL_INFO*> sets_for_next_picture;
    bool has_slice = false;
    for (const FRAME_CTX_NAL_INFO& nal : mFrame->nals.units) {
        has_slice |= nal_is_slice(nal.nal_unit_type);
        // Storing a repeated set at once would change the pointer in the list, and
        // continues_picture would refuse the remaining slices. It waits until the walk is over and
        // then serves the next access unit.
        if (mPicture != AWAITED && nal_is_parameter_set(nal.nal_unit_type))
            sets_for_next_picture.push_back(&nal);
        else
            decode(nal);
    }
    for (const FRAME_CTX_NAL_INFO* nal : sets_for_next_picture) decode(*nal);
    // Logged only: the result remains that of the units themselves.
    if (has_slice && mPicture == AWAITED)
        hevrix_fail(mStream->log, "%s():%d, frame_ctx is not initialized, maybe first slice is lost.\n",
                    "hevrix_decode_frame_header", 8559);
    return result;
}

int HEADER_STEP::decode_nal_unit(const FRAME_CTX_NAL_INFO& nal) {
    PARAMETER_SETS* sets = &mStream->sets;
    RBSP_READER reader(mFrame->nals.rbsp.data() + nal.rbsp_offset, nal.rbsp_size);
    switch (nal.nal_unit_type) {
        case NAL_VPS:
            return store(decode_vps, &VPS::vps_video_parameter_set_id, &sets->vps_list, &reader,
                         "decode vps failed\n");
        case NAL_SPS:
            return store(decode_sps, &SPS::sps_seq_parameter_set_id, &sets->sps_list, &reader,
                         "decode sps failed\n");
        case NAL_PPS:
            return store(decode_pps, &PPS::pps_pic_parameter_set_id, &sets->pps_list, &reader,
                         "decode pps failed\n");
        case NAL_EOS:
        case NAL_EOB:
            // Remembered across access units: it makes a following CRA picture start a new
            // sequence, and add_slice clears it.
            mStream->after_end_of_sequence = true;
            return 0;
        case NAL_PREFIX_SEI:
            return decode_sei(&reader);
        default:
            return nal_is_slice(nal.nal_unit_type) ? decode_slice(nal, &reader) : 0;
    }
}

// Only the active parameter sets message is looked at; decoding needs none of the others.
int HEADER_STEP::decode_sei(RBSP_READER* reader) const {
    constexpr uint32_t kActiveParameterSets = 129;
    // Payload type and size share this coding: the bytes 255, 10 mean 265. The do loop adds the
    // terminating byte as well.
    const auto read_sum = [reader] {  // of bytes up to the first that isn't 255
        uint32_t sum = 0, byte;
        do sum += byte = reader->u(8);
        while (byte == 255);
        return sum;
    };
    if (read_sum() != kActiveParameterSets) return 0;
    read_sum();               // payloadSize
    reader->skip(4 + 1 + 1);  // active_video_parameter_set_id and two flags
    const uint32_t num_sps_ids_minus1 = reader->ue(), first_sps_id = reader->ue();
    // The ids are only checked and not stored, since each slice selects its sets through its PPS.
    if (num_sps_ids_minus1 >= kMaxSpsCount || first_sps_id >= kMaxSpsCount) {
        hevrix_fail(mStream->log, "invalid active_sps_id\n");
        hevrix_fail(mStream->log, "decode sei active parameter set error\n");
        return hevrix_fail(mStream->log, "decode sei failed\n");
    }
    return 0;
}

int HEADER_STEP::decode_slice(const FRAME_CTX_NAL_INFO& nal, RBSP_READER* reader) {
    if (mPicture == SKIPPED || mPicture == FAILED) return 0;
    const bool is_first = mPicture == AWAITED;
    // IDR and BLA pictures, numbered below NAL_CRA, always start a sequence. A CRA picture does so
    // only after an end of sequence or as long as no picture has been started.
    const bool starts_sequence =
        nal_is_irap(nal.nal_unit_type) &&
        (nal.nal_unit_type < NAL_CRA || mStream->after_end_of_sequence || mStream->started_pictures == 0);
    // Later slices count from their own picture. Equal low bits then give exactly its order count,
    // and differing ones a count that continues_picture refuses.
    const int prev_tid0_poc = is_first ? mStream->prev_tid0_poc : mFrame->picture->poc;
    // Taken and cleared before parsing, because a refused header may leave mHeader half
    // overwritten. Each early return below thus bars dependent segments until another slice is
    // accepted.
    const bool continues_header = mHeaderUsable;
    mHeaderUsable = false;
    if (decode_slice_header(mStream->log, &mStream->sets, reader, &mHeader, &mEntryPoints, nal.nal_unit_type,
                            is_first && starts_sequence, prev_tid0_poc))
        return hevrix_fail(mStream->log, "decode slice header failed\n");
    if (is_first != bool(mHeader.first_slice_seg_in_pic_flag))
        return hevrix_fail(
            mStream->log,
            "%s():%d, has_vcl is %d and sh->first_slice_seg_in_pic_flag=%d, sh->slice_seg_addr=%d\n",
            "decode_nal_unit", 8169, !is_first, mHeader.first_slice_seg_in_pic_flag, mHeader.slice_seg_addr);
    if (is_first) {
        // Set in advance, so that an error return leaves FAILED behind. decode_first_slice
        // replaces it with SKIPPED or STARTED when it succeeds.
        mPicture = FAILED;
        if (decode_first_slice(nal, *reader, starts_sequence)) return 1;
    } else {
        if (nal.nal_unit_type != mPictureType)
            return hevrix_fail(mStream->log,
                               "different vcl nalu type can't decode in one decoding process!\n");
        if (mHeader.dependent_slice_segment_flag && !continues_header)
            return hevrix_fail(mStream->log, "the slice that this segment continues is lost\n");
        if (!continues_picture()) return hevrix_fail(mStream->log, "slice segment of another picture\n");
        add_slice(nal, *reader);
    }
    mHeaderUsable = true;
    return 0;
}

// The beginning of the next picture may be lost, which leaves its other slices in this access unit.
bool HEADER_STEP::continues_picture() const {
    const std::shared_ptr<const PPS>& pps = mStream->sets.pps_list[mHeader.slice_pic_parameter_set_id];
    // The sets are compared by pointer: they have to be the very objects with which the picture
    // began, not just equal ones.
    return mHeader.PicOrderCntVal == mFrame->picture->poc && pps == mFrame->active_pps &&
           mStream->sets.sps_list[pps->pps_seq_parameter_set_id] == mFrame->active_sps;
}

int HEADER_STEP::decode_first_slice(const FRAME_CTX_NAL_INFO& nal, const RBSP_READER& reader,
                                    bool starts_sequence) {
    // The frame takes shared ownership of its sets here, before is_skipped and start_picture read
    // them through it.
    mPictureType = nal.nal_unit_type;
    mFrame->active_pps = mStream->sets.pps_list[mHeader.slice_pic_parameter_set_id];
    mFrame->active_sps = mStream->sets.sps_list[mFrame->active_pps->pps_seq_parameter_set_id];
    // Done before the picture can be skipped or fail, since later pictures derive their order
    // count from it in either case.
    if (updates_prev_tid0_poc(nal.nal_unit_type, nal.TemporalId))
        mStream->prev_tid0_poc = mHeader.PicOrderCntVal;
    if (starts_sequence) {
        mStream->irap_poc = mHeader.PicOrderCntVal;
        // A new id separates the pictures of this sequence from earlier ones with equal order
        // counts. Before the first started picture there is nothing to separate.
        if (mStream->started_pictures > 0) ++mStream->seq_id;
        // A CRA picture in this place always discards what waits (H.265 C.5.2.2).
        if (nal.nal_unit_type == NAL_CRA || mHeader.no_output_of_prior_pics_flag)
            ref_manger_discard_waiting(&mStream->dpb, mHeader.PicOrderCntVal);
        else
            ref_manger_output_all(&mStream->dpb);
    }
    if (is_skipped(nal)) {
        mPicture = SKIPPED;
        ++mStream->dropped_pictures;
        return 0;
    }
    if (start_picture(nal)) return 1;
    mPicture = STARTED;
    add_slice(nal, reader);
    return 0;
}

// Higher sub-layers may refer to the non-reference pictures of a lower one.
bool HEADER_STEP::is_never_referenced(const FRAME_CTX_NAL_INFO& nal) const {
    return nal_is_sublayer_non_reference(nal.nal_unit_type) &&
           nal.TemporalId == mFrame->active_sps->sps_max_sub_layers - 1;
}

bool HEADER_STEP::is_skipped(const FRAME_CTX_NAL_INFO& nal) const {
    const int type = nal.nal_unit_type;
    // Leading pictures that refer to pictures before the sequence's first one.
    if ((type == NAL_RASL_N || type == NAL_RASL_R) && mHeader.PicOrderCntVal < mStream->irap_poc) return true;
    if (!is_never_referenced(nal)) return false;
    if (mUnit.drop_frame > 0) return true;
    // The share that would be dropped if this picture were dropped too; it is dropped only while
    // that stays below the rate. At rate 0.5 with none dropped, one kept picture gives 1/2 and
    // this one stays, while two give 1/3 and it goes.
    const float dropped = static_cast<float>(mStream->dropped_pictures + 1);
    return mStream->drop_rate > dropped / (dropped + static_cast<float>(mStream->kept_pictures));
}

int HEADER_STEP::start_picture(const FRAME_CTX_NAL_INFO& nal) {
    const SPS& sps = *mFrame->active_sps;
    if (hevrix_frame_context_init(mFrame)) return 1;
    // Runs before the new picture is added, so the reference set is matched against earlier
    // pictures alone.
    if (ref_manger_apply_rps(mStream->log, &mStream->dpb, sps, mHeader, mFrame->geometry, mStream->seq_id,
                             &mFrame->rps))
        return 1;
    PICTURE_REF picture = take_picture(mStream->log, mStream->frame_cache.get(), mFrame->geometry,
                                       mFrame->layout, mFrame->stats_mode);
    if (!picture) {
        hevrix_fail(mStream->log, "%s():%d, alloc frame failed\n", "qx_hevrix_new_frame", 270);
        return hevrix_fail(mStream->log, "alloc frame failed\n");
    }
    const int window_shift = sps.chroma_format_idc;  // offsets count chroma samples
    PICTURE_OUTPUT_INFO& out = picture->output;
    out.left = sps.conf_win_left_offset << window_shift;
    out.top = sps.conf_win_top_offset << window_shift;
    out.width = sps.pic_width_in_luma_samples - out.left - (sps.conf_win_right_offset << window_shift);
    // With 4:2:0 the shift is 1: a coded height of 1088 and a bottom offset of 4 leave 1088 - 8 =
    // 1080 lines.
    out.height = sps.pic_height_in_luma_samples - out.top - (sps.conf_win_bottom_offset << window_shift);
    out.vui = sps.vui;
    out.slice_type = mHeader.slice_type;
    out.packet_size = mUnit.size;
    out.pts = mUnit.pts;
    out.timestamp2 = mUnit.timestamp2;
    picture->decode_flags = is_never_referenced(nal) ? static_cast<uint8_t>(mUnit.timestamp3) : 0;
    if (picture->statistics) clear_statistics(picture->statistics, mHeader.slice_type, is_low_delay(mHeader));
    picture->poc = mHeader.PicOrderCntVal;
    picture->seq_id = mStream->seq_id;
    // Order count and sequence id are filled in before the picture enters the DPB. The frame
    // receives its reference only after success, so a refused picture isn't left there.
    if (!ref_manger_add(&mStream->dpb, picture, mHeader.pic_output_flag)) {
        hevrix_fail(mStream->log, "%s():%d, no place in DPB\n", "qx_hevrix_new_frame", 264);
        *mOutput = ref_manger_flush_one(&mStream->dpb, mStream->seq_id);  // makes room for the next
        return hevrix_fail(mStream->log, "alloc frame failed\n");
    }
    mFrame->picture = std::move(picture);

    // Output is decided with the new picture already in the DPB, so it can itself be the one
    // returned. The counter goes up afterwards, because ref_manger_bump is told whether this is
    // the first picture.
    ref_manger_check_fullness(&mStream->dpb, sps);
    *mOutput = ref_manger_bump(&mStream->dpb, sps, mStream->seq_id, mStream->started_pictures == 0);
    ++mStream->started_pictures;
    if (mUnit.drop_frame <= 0) ++mStream->kept_pictures;
    return 0;
}

void HEADER_STEP::add_slice(const FRAME_CTX_NAL_INFO& nal, const RBSP_READER& reader) {
    // Only now: the pictures that come before the first random access picture fail, and begin nothing.
    mStream->after_end_of_sequence = false;
    // The vector keeps its elements from frame to frame, and num_slices tells how many are valid.
    // It grows only when all of them are in use.
    if (mFrame->slices.size() == size_t(mFrame->num_slices)) mFrame->slices.emplace_back();
    SLICE_SEGMENT& slice = mFrame->slices[mFrame->num_slices++];
    slice.header = mHeader;
    slice.reader = reader;

    // Entry points count the coded bytes, emulation prevention included.
    const int* escape = mFrame->nals.escape_positions.data() + nal.first_escape;
    const int* const last_escape = escape + nal.escape_count;
    // The header ended on a byte boundary, so this is the exact first byte of slice data. Removed
    // bytes before it lie in the header and don't affect the offsets.
    const int begin = static_cast<int>(reader.bits_read() / 8);
    while (escape < last_escape && *escape < begin) ++escape;
    slice.entry_points.clear();
    int64_t coded = 0, removed = 0;
    for (const uint32_t offset_minus1 : mEntryPoints) {
        // Turns coded lengths into offsets from begin in the data without emulation prevention
        // bytes. With begin 10, a byte removed at 15 and a first length of 8, the escape lies at
        // 5, below 8, so the entry is 8 - 1 = 7. A second length of 4 gives 12 - 1 = 11. Sums are
        // 64-bit, and entries are cut at the end of the unit.
        coded += int64_t{offset_minus1} + 1;
        while (escape < last_escape && *escape - begin + removed < coded) ++escape, ++removed;
        slice.entry_points.push_back(
            static_cast<int>(std::min<int64_t>(coded - removed, nal.rbsp_size - begin)));
    }
}

}  // namespace

// Uses a fresh HEADER_STEP per access unit, as its state describes a single picture. A result of 1
// means that some unit was refused; a picture may have been started all the same.
int hevrix_decode_frame_header(STREAM_CONTEXT* stream, FRAME_CONTEXT* frame, const ACCESS_UNIT& unit,
                               PICTURE_REF* output) {
    return HEADER_STEP(stream, frame, unit, output).run();
}
