/*
 * Turns one packet into the headers and slices of at most one picture. read_packet has the packet
 * split into NAL units, and read_nal_unit strips the escape bytes from each and passes it to the
 * parameter sets, the picture header, the hash check or read_slice. The first slice settles the
 * picture: check_format and place_picture find its sequence, its POC and whether it is skipped,
 * then start_picture builds its references and puts it into the buffer. mUnit belongs to the
 * packet at hand, while mCourse lasts until a reset. A slice needs a picture header in its own
 * packet, and that header needs sets read before it.
 */
#include "codec/vvc/decode/stream.h"

#include <algorithm>
#include <new>
#include <utility>

#include "codec/common/byte_stream.h"
#include "codec/vvc/decode/ref_lists.h"
#include "codec/vvc/syntax/picture_hash.h"
#include "codec/vvc/syntax/reader.h"

namespace {

constexpr char kTag[] = "decoder";

// PicOrderCntVal (H.266 8.3.1). There is no previous one where a sequence begins.
int64_t derive_poc(const vvrix_picture_header& ph, const vvrix_sps& sps, std::optional<int> previous) {
    const int64_t max_lsb = 1 << sps.sps_log2_max_pic_order_cnt_lsb, lsb = ph.ph_pic_order_cnt_lsb;
    // A header with the MSB cycle gives the POC by itself: with 16 LSB values, cycle 2 and LSB 3
    // it is 2 * 16 + 3 = 35.
    if (ph.ph_poc_msb_cycle_present_flag) return ph.ph_poc_msb_cycle_val * max_lsb + lsb;
    if (!previous) return lsb;
    // With 16 LSB values, going from POC 14 to LSB 2 is a step of -12. That is below -8, so the
    // LSBs have wrapped, and the POC is 14 - 12 + 16 = 18. Back from 18 to LSB 14 the step is 14 -
    // 2 = 12, above 8, which gives 18 + 12 - 16 = 14.
    const int64_t step = lsb - (*previous & (max_lsb - 1));
    if (step <= -max_lsb / 2) return *previous + step + max_lsb;
    if (step > max_lsb / 2) return *previous + step - max_lsb;
    return *previous + step;
}

}  // namespace

void vvrix_picture_dropper::start_packet(const vvrixdec_packet& packet) {
    // Counts made under one rate would distort the share under another, so they start anew.
    if (packet.drop_rate != mRate) mDropped = mKept = 0;
    mRate = packet.drop_rate;
    mDropsAll = packet.drop_frame > 0;
}

bool vvrix_picture_dropper::drops() {
    if (mDropsAll) return true;
    // Drops while the dropped share, with this picture counted in, stays below the rate. At 0.5
    // with one picture kept, 1/2 is not below it; with two kept, 1/3 is, and the picture goes.
    const bool is_dropped =
        mRate > static_cast<float>(mDropped + 1) / static_cast<float>(mDropped + 1 + mKept);
    // Kept pictures are counted in start_picture instead, once they are in the buffer, along with
    // those that this method is not asked about.
    mDropped += is_dropped;
    return is_dropped;
}

int vvrix_stream::read_packet(const vvrixdec_packet& packet, const vvrixdec_param& param,
                              vvrix_frame_context* frame, vvrix_picture_ref* output) {
    // Assigning the whole struct returns the fields not named here to their defaults, so that no
    // tile count or NAL type is left from the packet before.
    mUnit = {&packet, &param, frame, output};
    mCourse.dropper.start_packet(packet);
    try {
        const int result = read_nal_units();
        // A packet may bring no picture, as when it has parameter sets alone or its picture is
        // skipped. Otherwise one number is enough to find missing slices, because read_slice lets
        // each begin only at next_tile.
        if (!frame->picture || vvrix_failed(result) ||
            mUnit.next_tile == frame->pps->tile_columns.count * frame->pps->tile_rows.count)
            return result;
        return vvrix_fault(kTag, "the picture lacks its slices from tile %d on\n", mUnit.next_tile);
    } catch (const std::bad_alloc&) {
        vvrix_log(kTag, VVRIX_LOG_ERROR, "packet buffer malloc failed\n");
        return VVRIX_NO_MEMORY;
    }
}

vvrix_picture_ref vvrix_stream::drain() { return mCourse.dpb.bump(VVRIX_OUTPUT_AT_ONCE, 0, false); }

int vvrix_stream::read_nal_units() {
    const size_t size = mUnit.packet->bs_len;
    int result = vvrix_split_nal_units({mUnit.packet->bs, size}, &mNalUnits);
    QX_ARRAY<uint8_t>& rbsp = mUnit.frame->rbsp;
    // All units of the packet share this buffer, so it gets its full size first: growing between
    // units could move the data of slices already read. Unescaping removes bytes and adds none, so
    // the packet's size suffices.
    if (size > rbsp.capacity() && !rbsp.reserve(size + size / 2, "rbsp")) {
        vvrix_log(kTag, VVRIX_LOG_ERROR, "rbsp buffer malloc failed\n");
        return VVRIX_NO_MEMORY;
    }
    // Results are bits and are joined, so that VVRIX_CORRECTED outlasts the units that follow,
    // while a failure ends the loop.
    for (size_t i = 0; i < mNalUnits.size() && !vvrix_failed(result); ++i)
        result |= read_nal_unit(mNalUnits[i]);
    return result;
}

int vvrix_stream::read_nal_unit(std::span<const uint8_t> unit) {
    constexpr int kLastLayer = 55;
    const vvrix_nal_header nal(unit.data());
    if (nal.is_forbidden) return vvrix_fault(kTag, "invalid forbidden_zero_bit\n");
    // Before the first slice the bound is kLastLayer, as mCourse.layer starts at INT32_MAX. After
    // a slice of layer 0, units of any higher layer are passed over without an error.
    if (nal.is_reserved || nal.layer > std::min(mCourse.layer, kLastLayer)) return VVRIX_OK;
    if (vvrix_nal_is_slice(nal.type)) mCourse.layer = nal.layer;

    uint8_t* const rbsp = mUnit.frame->rbsp.data() + mUnit.rbsp_size;
    mEscapePositions.clear();
    const auto payload = unit.subspan(VVRIX_NAL_HEADER_SIZE);
    vvrix_syntax_reader reader(
        rbsp, unescape_payload(payload.data(), static_cast<int>(payload.size()), rbsp, &mEscapePositions));
    mUnit.rbsp_size += reader.size();

    switch (nal.type) {
        case VVRIX_NAL_SPS:
            return mSets.add_sps(&reader);
        case VVRIX_NAL_PPS:
            return mSets.add_pps(&reader);
        case VVRIX_NAL_PREFIX_APS:
        case VVRIX_NAL_SUFFIX_APS:
            return mSets.add_aps(&reader);
        case VVRIX_NAL_PH:
            // finish is called here and not in read_picture_header, because read_slice uses that
            // too, where the slice header goes on in the same unit.
            if (const int result = read_picture_header(&reader)) return result;
            return reader.finish("picture header");
        case VVRIX_NAL_EOS:
        case VVRIX_NAL_EOB:
            // Takes effect at the next picture that is a key one. Between two slices it leaves
            // their picture alone, since place_picture has already run for it.
            mCourse.sequence_start_pending = true;
            return VVRIX_OK;
        case VVRIX_NAL_SUFFIX_SEI:
            return mUnit.param->md5_check ? vvrix_decode_sei(mUnit.frame->picture.get(), &reader) : VVRIX_OK;
        default:
            return vvrix_nal_is_slice(nal.type) ? read_slice(nal, &reader) : VVRIX_OK;
    }
}

int vvrix_stream::read_picture_header(vvrix_syntax_reader* reader) {
    // A second header before any slice replaces the first; after a slice it must belong to another
    // picture.
    if (mUnit.slice_nal_type) return vvrix_fault(kTag, "more than one picture in a packet\n");
    vvrix_frame_context& frame = *mUnit.frame;
    frame.ph = {};
    // Read in two stages, since the rest of the header can be parsed only with the sets that its
    // beginning leads to.
    if (const int result = vvrix_begin_picture_header(&frame.ph, reader)) return result;
    // The frame holds the sets itself, so that a set of the same id later in the packet does not
    // change this picture.
    frame.pps = mSets.pps_list[frame.ph.ph_pic_parameter_set_id];
    if (!frame.pps) return vvrix_fault(kSyntaxTag, "Invalid PPS\n");
    frame.sps = mSets.sps_list[frame.pps->pps_seq_parameter_set_id];
    if (vvrix_check_supported(*frame.sps, *frame.pps) ||
        vvrix_derive_geometry(*frame.sps, *frame.pps, &frame.geometry))
        return vvrix_fault(kSyntaxTag, "check high-level parameters failed\n");
    mUnit.has_header = true;
    return vvrix_decode_picture_header(&frame.ph, *frame.sps, *frame.pps, reader);
}

int vvrix_stream::read_slice(const vvrix_nal_header& nal, vvrix_syntax_reader* reader) {
    if (!mCourse.has_begun && !vvrix_nal_is_key(nal.type))
        return vvrix_fault(kTag, "The first frame is not I frame.\n");
    // value_or lets the first slice pass with its own type, which the later ones must repeat.
    if (mUnit.slice_nal_type.value_or(nal.type) != nal.type)
        return vvrix_fault(kTag, "All VCL NAL units within one subpicture shall have the same type.\n");
    const bool has_picture_header = reader->flag();
    if (has_picture_header && read_picture_header(reader))
        return vvrix_fault(kSyntaxTag, "decode picture header failed\n");
    if (!mUnit.has_header) return vvrix_fault(kSyntaxTag, "no picture header for slice header\n");
    // exchange hands back the previous optional, which is empty for the first slice alone.
    const bool is_first = !std::exchange(mUnit.slice_nal_type, nal.type);
    // check_format goes first, as it may set sequence_start_pending, which place_picture reads.
    if (is_first && (check_format(nal.type) || place_picture(nal))) return VVRIX_FAULTY;
    if (mUnit.is_skipped) return VVRIX_OK;  // its slices may name adaptation sets that never came

    vvrix_frame_context& frame = *mUnit.frame;
    vvrix_slice slice = {};
    slice.sps = frame.sps.get();
    slice.pps = frame.pps.get();
    slice.ph = &frame.ph;
    int result = vvrix_decode_slice_header(&slice, {nal.type, has_picture_header, frame.geometry, mSets},
                                           reader, &mEntrySizes);
    if (result) return result;
    // Keeps the slices free of gaps and overlaps: after slices with tiles 0 to 2, the next must
    // begin at tile 3.
    if (slice.first_tile != mUnit.next_tile) return vvrix_invalid_value("sh_slice_address", slice.first_tile);

    frame.slices.reserve(1);  // nothing may fail between a picture's start and its first slice
    result =
        is_first ? start_picture(nal.type, &slice) : vvrix_build_ref_lists(&slice, mUnit.poc, mCourse.dpb);
    if (vvrix_failed(result)) return result;
    slice.picture = frame.picture.get();
    frame.slices.push_back(std::move(slice));
    mUnit.next_tile += frame.slices.back().num_tiles;
    convert_entry_points(static_cast<int>(reader->bits_read() / 8));
    return result;
}

// A change begins a new sequence, so that all references of a picture have its geometry.
int vvrix_stream::check_format(int nal_unit_type) {
    const vvrix_frame_context& frame = *mUnit.frame;
    const vvrix_sps& sps = *frame.sps;
    // Without a scaling window of its own a PPS counts as having the conformance window, so
    // stating that same window later is no change.
    const vvrix_window scaling_win =
        frame.pps->scaling_win.value_or(vvrix_conformance_window(sps, *frame.pps));
    const format now = {frame.geometry, scaling_win, sps.MinCbLog2SizeY, sps.sps_alf_enabled_flag,
                        sps.sps_ibc_enabled_flag};
    if (mFormat && *mFormat != now) {
        if (!vvrix_nal_is_key(nal_unit_type))
            return vvrix_fault(kSyntaxTag, "detect parameters change at non keyframe\n");
        // Makes a key picture other than IDR begin a sequence too, even without an end of sequence
        // before it.
        mCourse.sequence_start_pending = true;
        const vvrix_geometry &from = mFormat->geometry, &to = now.geometry;
        if (from.pic_width != to.pic_width || from.pic_height != to.pic_height)
            vvrix_log(kSyntaxTag, VVRIX_LOG_INFO, "VVRIX resolution change, res = %dx%d -> %dx%d\n",
                      from.pic_width, from.pic_height, to.pic_width, to.pic_height);
        if (from != to) vvrix_log(kSyntaxTag, VVRIX_LOG_INFO, "VVRIX buffer reallocation\n");
    }
    mFormat = now;
    return VVRIX_OK;
}

// Finds the picture's sequence and its POC, and whether it is skipped.
int vvrix_stream::place_picture(const vvrix_nal_header& nal) {
    const vvrix_picture_header& ph = mUnit.frame->ph;
    const bool is_key = vvrix_nal_is_key(nal.type);
    const bool starts_sequence = vvrix_nal_is_idr(nal.type) || (is_key && mCourse.sequence_start_pending);
    if (starts_sequence) mCourse.dpb.start_sequence();
    // The first picture of a sequence gets no previous POC, so that its LSBs alone count unless
    // its header has the MSB cycle.
    const int64_t poc = derive_poc(ph, *mUnit.frame->sps,
                                   starts_sequence ? std::nullopt : std::optional(mCourse.previous_poc));
    mUnit.poc = static_cast<int>(poc);
    // The sum is made in 64 bits, because a large cycle can take it out of the range of int.
    if (!std::in_range<int>(poc)) return vvrix_invalid_value("PicOrderCntVal", mUnit.poc);

    if (starts_sequence) {
        mCourse.irap_poc = mUnit.poc;
        // After a start at a GDR picture of POC 8 with a recovery count of 4, output begins at POC
        // 12. INT64_MIN holds nothing back.
        mCourse.recovery_poc = nal.type == VVRIX_NAL_GDR ? poc + ph.ph_recovery_poc_cnt : INT64_MIN;
    }
    if (nal.type == VVRIX_NAL_CRA) mCourse.recovery_poc = INT64_MIN;
    mUnit.starts_sequence = starts_sequence;
    const bool is_leading = nal.type == VVRIX_NAL_RASL || nal.type == VVRIX_NAL_RADL;
    // Pictures of higher temporal layers, leading ones and those that nothing refers to may be
    // missing from a thinned stream, so the POC must not depend on them. The update comes before
    // the choice to skip, so that a dropped picture still moves the POC on.
    if (starts_sequence || (nal.temporal_id == 0 && !is_leading && !ph.ph_non_ref_pic_flag))
        mCourse.previous_poc = mUnit.poc;

    const bool is_droppable = !is_key && (ph.ph_non_ref_pic_flag || mUnit.param->only_first_frame);
    // irap_poc stays that of the sequence's first picture. After a start at CRA picture 32, RASL
    // picture 28 is skipped, but 60, which leads a later CRA picture 64, is decoded.
    const bool lacks_references = nal.type == VVRIX_NAL_RASL && mUnit.poc < mCourse.irap_poc;
    mUnit.is_skipped = (is_droppable && mCourse.dropper.drops()) || lacks_references;
    return VVRIX_OK;
}

// Allocates last: a picture that fails here leaves nothing behind.
int vvrix_stream::start_picture(int nal_unit_type, vvrix_slice* slice) {
    vvrix_frame_context& frame = *mUnit.frame;
    vvrix_dpb& dpb = mCourse.dpb;
    const int poc = mUnit.poc;
    if (mUnit.starts_sequence && slice->sh_no_output_of_prior_pics_flag) dpb.discard_prior();
    // Also in mid-sequence: after a loss, a stream without IRAP pictures could never recover otherwise.
    if (nal_unit_type == VVRIX_NAL_GDR) {
        vvrix_mark_references(*slice, poc, &dpb);
        if (!vvrix_generate_references(*slice, poc, frame.geometry, mPool.get(), &dpb))
            return VVRIX_NO_MEMORY;
    }
    const int result = vvrix_build_ref_lists(slice, poc, dpb);
    // A corrected result goes on and reaches the caller at the end; a failed one returns before a
    // picture is allocated.
    if (vvrix_failed(result)) return result;
    vvrix_mark_references(*slice, poc, &dpb);

    const vvrix_picture_ref picture =
        vvrix_new_picture(mPool.get(), frame.geometry, !frame.ph.ph_non_ref_pic_flag);
    if (!picture) return VVRIX_NO_MEMORY;
    const vvrixdec_packet& packet = *mUnit.packet;
    const bool only_first_frame = mUnit.param->only_first_frame;
    picture->poc = poc;
    picture->simp = {packet.simp};
    // Errors from shortcuts would spread from a reference picture to others, so it may lose some
    // of those asked for.
    if (picture->is_reference && !only_first_frame)
        picture->simp = vvrix_simp_for_reference(picture->simp, *slice, poc);
    picture->desc.pts = packet.pts;
    picture->desc.opt = packet.opt;
    picture->desc.sequence_index = dpb.sequence_index();
    picture->desc.conf_win = vvrix_conformance_window(*frame.sps, *frame.pps);
    picture->desc.vui = frame.sps->vui;
    picture->desc.key_frame = vvrix_nal_is_key(nal_unit_type);
    picture->desc.slice_type = slice->sh_slice_type;
    // A picture before the recovery point is added all the same, as later ones may refer to it,
    // but it is not marked for output.
    if (!dpb.add(picture, frame.ph.ph_pic_output_flag && poc >= mCourse.recovery_poc, frame.sps->dpb))
        return VVRIX_NO_MEMORY;

    // Set after the last step that returns an error, because a caller who finds a picture here has
    // to finish it.
    frame.picture = picture;
    mCourse.has_begun = true;
    mCourse.sequence_start_pending = false;
    mCourse.dropper.count_kept();
    const auto asked =
        static_cast<vvrix_output_method>(mUnit.param->output_method & VVRIX_OUTPUT_METHOD_MASK);
    const vvrix_output_method method = only_first_frame ? VVRIX_OUTPUT_AT_ONCE : asked;
    // The pictures that lead a CRA picture are skipped where it begins a sequence.
    const bool is_first = mUnit.starts_sequence && nal_unit_type != VVRIX_NAL_IDR_W_RADL;
    *mUnit.output = dpb.bump(method, frame.sps->dpb.max_num_reorder_pics, is_first);
    // But for a few that can be decoded: they would come too late from now on.
    if (is_first && method != VVRIX_OUTPUT_AT_ONCE && mUnit.output->get() == picture.get())
        mCourse.recovery_poc = std::max<int64_t>(mCourse.recovery_poc, poc);
    return result;
}

// From sizes with emulation prevention bytes to positions in the slice data without them.
void vvrix_stream::convert_entry_points(int header_size) {
    // Counts the emulation prevention bytes before the position reached.
    size_t escape = std::ranges::lower_bound(mEscapePositions, header_size) - mEscapePositions.begin();
    // Sizes count escaped bytes, so the running position does too, from the end of the header.
    // With escapes at 4, 20 and 50 and a header of 10 bytes, one escape lies in the header and the
    // position starts at 11.
    int64_t escaped_position = header_size + escape;
    std::vector<int64_t>& positions = mUnit.frame->entry_points;
    positions.clear();
    for (const int64_t size : mEntrySizes) {
        // In that example a size of 30 leads to 41. The escape at 20 stood at 20 + 1 = 21 and is
        // passed, the one at 50 stood at 52 and is not, so the entry point is 41 - 2 - 10 = 29.
        escaped_position += size;
        while (escape < mEscapePositions.size() &&
               mEscapePositions[escape] + int64_t(escape) < escaped_position)
            ++escape;
        positions.push_back(escaped_position - int64_t(escape) - header_size);
    }
}
