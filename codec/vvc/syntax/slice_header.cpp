// slice_header() (H.266 7.3.7), without the elements of tools that are refused.
#include "codec/vvc/syntax/slice_header.h"

#include <algorithm>

#include "codec/vvc/syntax/nal.h"
#include "codec/vvc/syntax/parameter_store.h"
#include "codec/vvc/syntax/reader.h"

namespace {

// Parses one slice header into a vvrix_slice whose parameter sets and picture header are already
// in place. parse() runs the read steps in the order of the bitstream, and later steps use what
// earlier ones stored: the slice type selects the lists to size, and the tile range gives the
// number of entry points. PPS flags decide whether a group of elements is read here or taken from
// the picture header. Range errors gather in the reader, so the outcome is tested once, after the
// trailing bits, and only then is the slice data located.
class slice_header_parser {
public:
    slice_header_parser(vvrix_slice* slice, const vvrix_slice_source& source, vvrix_syntax_reader* reader)
        : mSlice(*slice),
          mSps(*slice->sps),
          mPps(*slice->pps),
          mPh(*slice->ph),
          mSource(source),
          mReader(*reader) {}

    int parse(std::vector<int64_t>* entry_points) {
        read_address();
        read_type();
        read_adaptation_sets();
        read_references();
        read_quantisation();
        read_loop_filters();
        // Each of these three flags is read only while those before it are 0, so at most one of
        // them is set.
        mSlice.sh_dep_quant_used_flag = mSps.sps_dep_quant_enabled_flag && mReader.flag();
        const bool is_plain = !mSlice.sh_dep_quant_used_flag;
        mSlice.sh_sign_data_hiding_used_flag =
            is_plain && mSps.sps_sign_data_hiding_enabled_flag && mReader.flag();
        mSlice.sh_ts_residual_coding_disabled_flag = is_plain && !mSlice.sh_sign_data_hiding_used_flag &&
                                                     mSps.sps_transform_skip_enabled_flag && mReader.flag();
        read_entry_points(entry_points);
        if (const int result = mReader.finish("slice header")) return result;
        // finish() has read up to a byte boundary, so the divisions by 8 are exact. The pointer
        // refers to the reader's bytes, nothing is copied, so they have to outlive the use of the
        // slice.
        mSlice.data = mReader.data() + mReader.bits_read() / 8;
        mSlice.data_size = static_cast<int>(mReader.bits_left() / 8);
        return VVRIX_OK;
    }

private:
    void read_address() {
        const int tiles = mPps.tile_columns.count * mPps.tile_rows.count;
        if (mSps.sps_subpic_info_present_flag) mReader.skip(mSps.sps_subpic_id_len);
        // Five tiles take 3 bits, so the values 5 to 7 can be coded and are refused. A rectangular
        // slice keeps the first_tile it came with, 0 in a zeroed record, and then spans all tiles.
        if (!mPps.pps_rect_slice_flag)
            mSlice.first_tile = mReader.checked("sh_slice_address", mReader.index_among(tiles), 0, tiles - 1);
        mReader.skip(mSps.NumExtraShBits);
        mSlice.num_tiles = tiles - mSlice.first_tile;
        // With six tiles and address 4, two tiles are left and a count of 1 or 2 is allowed. A
        // slice that starts at the last tile has no choice, so no count is coded.
        if (!mPps.pps_rect_slice_flag && mSlice.num_tiles > 1)
            mSlice.num_tiles = mReader.ue_between("invalid num_tiles_in_slice", 1, mSlice.num_tiles);
    }

    void read_type() {
        const int last_type = mPh.ph_intra_slice_allowed_flag ? VVRIX_SLICE_I : VVRIX_SLICE_P;
        mSlice.sh_slice_type =
            mPh.ph_inter_slice_allowed_flag ? mReader.ue_up_to("sh_slice_type", last_type) : VVRIX_SLICE_I;
        mSlice.sh_no_output_of_prior_pics_flag = vvrix_nal_is_key(mSource.nal_unit_type) && mReader.flag();

        const bool is_intra = mSlice.sh_slice_type == VVRIX_SLICE_I;
        mSlice.partition[0] = is_intra ? mPh.partition.intra_luma : mPh.partition.inter;
        mSlice.partition[1] = is_intra ? mPh.partition.intra_chroma : mPh.partition.inter;
        mSlice.CuQpDeltaSubdiv =
            is_intra ? mPh.ph_cu_qp_delta_subdiv_intra_slice : mPh.ph_cu_qp_delta_subdiv_inter_slice;
    }

    // An id is invalid when its set is missing or lacks what the slice takes from it.
    template <typename Slots, typename Holds>
    typename Slots::value_type find_aps(const Slots& slots, const char* name, int id, Holds holds) {
        // A refused slot is still returned, null or not. No later step of the parser looks into
        // the sets, and the recorded error makes parse() fail in the end.
        if (!slots[id] || !holds(*slots[id])) mReader.refuse(name, id);
        return slots[id];
    }

    void read_adaptation_sets() {
        const bool is_coded_here = mSps.sps_alf_enabled_flag && !mPps.pps_alf_info_in_ph_flag;
        const vvrix_alf_selection alf = is_coded_here ? vvrix_decode_alf_selection(mSps, &mReader) : mPh.alf;
        const auto& sets = mSource.sets.alf_list;
        mSlice.sh_alf_enabled_flag = alf.enabled;
        mSlice.sh_num_alf_aps_ids_luma = alf.num_aps_ids_luma;
        for (int i = 0; i < alf.num_aps_ids_luma; ++i)
            mSlice.alf_luma[i] =
                find_aps(sets, "sh_alf_aps_id_luma", alf.aps_id_luma[i],
                         [](const vvrix_alf_aps& aps) { return aps.alf_luma_filter_signal_flag; });
        for (int c = 0; c < 2; ++c) {
            if (alf.chroma_enabled[c])
                mSlice.alf_chroma[c] =
                    find_aps(sets, "sh_alf_aps_id_chroma", alf.aps_id_chroma,
                             [](const vvrix_alf_aps& aps) { return aps.alf_chroma_num_alt_filters > 0; });
            if (alf.cc_enabled[c])
                mSlice.alf_cc[c] =
                    find_aps(sets, "sh_alf_cc_aps_id", alf.cc_aps_id[c],
                             [c](const vvrix_alf_aps& aps) { return aps.alf_cc_filters_signalled[c] > 0; });
        }
        // A slice header that contains the picture header has no flag of its own and follows the
        // picture header. The order of the tests matters, as the flag may be read only when the
        // first two leave the question open.
        if (mPh.ph_lmcs_enabled_flag && (mSource.has_picture_header || mReader.flag()))
            mSlice.lmcs = find_aps(mSource.sets.lmcs_list, "ph_lmcs_aps_id", mPh.ph_lmcs_aps_id,
                                   [](const vvrix_lmcs_model& model) { return model.is_valid; });
    }

    void read_references() {
        if (mPps.pps_rpl_info_in_ph_flag)
            std::copy_n(mPh.rpl, 2, mSlice.rpl);
        else if (!vvrix_nal_is_idr(mSource.nal_unit_type) || mSps.sps_idr_rpl_present_flag)
            vvrix_decode_ref_pic_lists(mSlice.rpl, mSps, mPps, &mReader);
        if (mSlice.sh_slice_type == VVRIX_SLICE_I) return;

        static constexpr const char* kNames[2] = {"sh_num_ref_idx_l0_active", "sh_num_ref_idx_l1_active"};
        const int lists = mSlice.sh_slice_type == VVRIX_SLICE_B ? 2 : 1;
        // For a P slice both tests look at list 0. A B slice with 1 and 3 entries reads the
        // override flag and, if it is set, a count for list 1 only.
        const bool has_choice =
            mSlice.rpl[0].num_ref_entries > 1 || mSlice.rpl[lists - 1].num_ref_entries > 1;
        const bool overrides = has_choice && mReader.flag();
        for (int i = 0; i < lists; ++i) {
            const int entries = mSlice.rpl[i].num_ref_entries;
            const int64_t count = overrides && entries > 1
                                      ? int64_t{mReader.ue()} + 1
                                      : std::min(entries, mPps.num_ref_idx_default_active[i]);
            // An empty list yields a count of 0, which the lower bound refuses: each list in use
            // needs an entry.
            mSlice.NumRefIdxActive[i] =
                mReader.checked(kNames[i], count, 1, std::min<int>(entries, VVRIX_MAX_ACTIVE_REFS));
        }
        mSlice.sh_cabac_init_flag = mPps.pps_cabac_init_present_flag && mReader.flag();
        if (mPh.ph_temporal_mvp_enabled_flag) read_collocated_picture();
    }

    void read_collocated_picture() {
        const bool is_in_ph = mPps.pps_rpl_info_in_ph_flag;
        mSlice.sh_collocated_from_l0_flag = mSlice.sh_slice_type == VVRIX_SLICE_P ||
                                            (is_in_ph ? mPh.ph_collocated_from_l0_flag : mReader.flag());
        const int active = mSlice.NumRefIdxActive[mSlice.sh_collocated_from_l0_flag ? 0 : 1];
        // An index from the picture header is checked here as well, since its limit is the active
        // count of this slice's list. With one active entry the index is 0 and isn't coded.
        const uint32_t index = is_in_ph ? mPh.ph_collocated_ref_idx : active > 1 ? mReader.ue() : 0;
        mSlice.sh_collocated_ref_idx = mReader.checked("sh_collocated_ref_idx", index, 0, active - 1);
    }

    void read_quantisation() {
        const int init_qp = VVRIX_INIT_QP_BASE + mPps.pps_init_qp_minus26;
        // The bounds of a delta coded here are those that keep the sum between 0 and VVRIX_MAX_QP.
        mSlice.SliceQpY =
            init_qp + (mPps.pps_qp_delta_info_in_ph_flag
                           ? mPh.ph_qp_delta
                           : mReader.se_between("sh_qp_delta", -init_qp, VVRIX_MAX_QP - init_qp));
        static constexpr const char* kNames[3] = {"slice_cb_qp_offset", "slice_cr_qp_offset",
                                                  "slice_joint_cbcr_qp_offset"};
        for (const int c : {VVRIX_QP_CB, VVRIX_QP_CR, VVRIX_QP_JOINT}) {
            int offset = mPps.chroma_qp_offset[c];
            if (mPps.pps_slice_chroma_qp_offsets_present_flag &&
                (c != VVRIX_QP_JOINT || mSps.sps_joint_cbcr_enabled_flag))
                offset +=
                    mReader.se_between(kNames[c], -VVRIX_MAX_CHROMA_QP_OFFSET, VVRIX_MAX_CHROMA_QP_OFFSET);
            // The offsets are folded in for every luma QP, so that a block needs no more than a
            // lookup. A mapped value of 2 with an offset of -5 becomes 0.
            for (int qp = 0; qp <= VVRIX_MAX_QP; ++qp)
                mSlice.chroma_qp[c][qp] =
                    std::clamp<int>(mSps.ChromaQpTable[c][qp] + offset, 0, VVRIX_MAX_QP);
        }
    }

    void read_loop_filters() {
        const bool has_sao = mSps.sps_sao_enabled_flag && !mPps.pps_sao_info_in_ph_flag;
        mSlice.sh_sao_luma_used_flag = has_sao ? mReader.flag() : mPh.ph_sao_luma_enabled_flag;
        mSlice.sh_sao_chroma_used_flag = has_sao ? mReader.flag() : mPh.ph_sao_chroma_enabled_flag;

        // The override works on a copy, as the picture header is shared by the slices of its
        // picture. Fields that aren't overridden keep the picture's values.
        vvrix_deblock_params deblock = mPh.deblock;
        if (mPps.pps_deblocking_filter_override_enabled_flag && !mPps.pps_dbf_info_in_ph_flag)
            vvrix_decode_deblock_override(&deblock, mPps, &mReader);
        mSlice.sh_deblocking_filter_disabled_flag = deblock.disabled;
        for (int c = 0; c < 3 && !deblock.disabled; ++c)
            vvrix_deblock_init_thresholds(&mSlice.deblock_beta_tc_table[c], 2 * deblock.beta_offset_div2[c],
                                          2 * deblock.tc_offset_div2[c]);
    }

    void read_entry_points(std::vector<int64_t>* sizes) {
        sizes->clear();
        if (!mSps.sps_entry_point_offsets_present_flag) return;
        int substreams = 0;
        for (int tile = mSlice.first_tile; tile < mSlice.first_tile + mSlice.num_tiles; ++tile) {
            const int row = tile / mPps.tile_columns.count;
            const int height = mPps.tile_rows.end_ctb(row, mSource.geometry.pic_height_in_ctbs) -
                               mPps.tile_rows.first_ctb[row];
            // With wavefronts each CTU row of a tile is a substream, else each tile is one. Two
            // tiles side by side, four rows high, make 8 substreams and 7 sizes, or 2 substreams
            // and 1 size.
            substreams += mSps.sps_entropy_coding_sync_enabled_flag ? height : 1;
        }
        if (substreams == 1) return;
        const int bits = mReader.ue_up_to("sh_entry_offset_len_minus1", 31) + 1;
        // Sizes are coded less 1 in up to 32 bits, so the largest is 2^32 and needs the 64-bit
        // sum.
        for (int i = 1; i < substreams; ++i) sizes->push_back(int64_t{mReader.u(bits)} + 1);
    }

    vvrix_slice& mSlice;
    const vvrix_sps& mSps;
    const vvrix_pps& mPps;
    const vvrix_picture_header& mPh;
    const vvrix_slice_source& mSource;
    vvrix_syntax_reader& mReader;
};

}  // namespace

// slice->sps, slice->pps and slice->ph must not be null, as the constructor binds references to
// what they point at.
int vvrix_decode_slice_header(vvrix_slice* slice, const vvrix_slice_source& source,
                              vvrix_syntax_reader* reader, std::vector<int64_t>* entry_points) {
    return slice_header_parser(slice, source, reader).parse(entry_points);
}
