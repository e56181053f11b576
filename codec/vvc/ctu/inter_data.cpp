// The prediction data of inter and IBC CUs (H.266 7.3.11.5, 7.3.11.7 and 7.3.11.9).
#include "codec/vvc/ctu/motion_candidates.h"

namespace {

// AmvrShift: the unit of vector differences.
enum Precision {
    // The values are shifts to sixteenths of a sample: a difference of 3 in quarter samples is 3
    // << 2 = 12.
    kSixteenthSample = 0,
    kQuarterSample = 2,
    kHalfSample = 3,
    kWholeSample = 4,
    kFourSamples = 6
};

// Parses the motion syntax of one CU and turns it into vectors right away. The bins depend on each
// other, so a condition that skips or adds a read, or a changed order of reads, puts the rest of
// the slice out of step.
class InterData {
public:
    InterData(vvrix_ctu_context& ctx, vvrix_coding_unit& cu)
        : mCtx(ctx),
          mSps(*ctx.sps),
          mSlice(*ctx.slice),
          mCu(cu),
          mArea(cu.area),
          mShorter(std::min(mArea.width, mArea.height)),
          mLonger(std::max(mArea.width, mArea.height)) {}

    void decode() {
        // A skipped CU is a merge CU without a flag of its own.
        mCu.inter.merge = mCu.skip || mCtx.flag(kCtxGeneralMerge);
        if (mCu.mode == kModeIbc)
            mCu.motion.mv[0] = decode_block_vector();
        else if (mCu.inter.merge)
            decode_merge_data();
        else
            decode_coded_motion();
        // Both the merge and the coded path can make the CU affine, so this waits until the
        // control points are known.
        if (mCu.inter.kind == kAffine) vvrix_derive_affine_subblock_mvs(mCtx, mCu);
    }

private:
    // One of count values: the first bin has a context, the others are bypass bins.
    int decode_index(int context, int count) {
        // Truncated unary: with a count of 3, a first bin of 0 means 0, and one more bin chooses
        // between 1 and 2. A count of 1 or less reads nothing and gives 0.
        return count > 1 && mCtx.flag(context) ? 1 + mCtx.cabac->decode_unary_bypass(count - 2) : 0;
    }

    int subblock_neighbours() const {
        return mCtx.count_neighbours(mArea, [](const vvrix_cu_traits& cu) {
            return cu.kind == kAffine || cu.kind == kSubblockTemporal;
        });
    }

    // False for 8x4 and 4x8, whose sides add up to 12.
    bool may_be_bi() const { return mShorter + mLonger > 12; }

    vvrix_mv decode_mvd() {
        constexpr int kMaxPrefix = 15, kEscapeBits = 17;
        int parts[2];
        // The flags of both components are interleaved, so these loops can't be merged. For -5,
        // the two flags make 2, the Golomb code adds 3 and the sign bin negates. A component of 0
        // has neither a second flag nor a sign.
        for (int& part : parts) part = mCtx.flag(kCtxMvdGreater0);
        for (int& part : parts) part += part && mCtx.flag(kCtxMvdGreater1);
        for (int& part : parts) {
            if (part == 2) part += mCtx.cabac->decode_exp_golomb(1, kMaxPrefix, kEscapeBits);
            if (part && mCtx.cabac->decode_bypass()) part = -part;
        }
        return {parts[0], parts[1]};
    }

    vvrix_mv decode_block_vector() {
        const int candidates = mSps.MaxNumIbcMergeCand;
        if (mCu.inter.merge) return vvrix_derive_ibc_bv(mCtx, mArea, decode_index(kCtxMergeIdx, candidates));
        const vvrix_mv difference = decode_mvd();
        const bool index = candidates > 1 && mCtx.flag(kCtxMvpFlag);
        // The unit is coded only for a difference other than 0; otherwise it is a whole sample.
        const bool coarse =
            mSps.sps_amvr_enabled_flag && difference != vvrix_mv{} && mCtx.flag(kCtxAmvrWholeSamples);
        const int shift = coarse ? kFourSamples : kWholeSample;
        // The predictor is rounded to the unit of the difference, so the sum is a multiple of it
        // too. In the coarse unit, a difference of 2 is 128 sixteenths, or 8 samples.
        return vvrix_wrap_mv(vvrix_round_mv(vvrix_derive_ibc_bv(mCtx, mArea, index), shift) +
                             difference * (1 << shift));
    }

    void decode_merge_data() {
        const int subblock_candidates = mSlice.ph->MaxNumSubblockMergeCand;
        if (subblock_candidates > 0 && mShorter >= 8 && mCtx.flag(kCtxMergeSubblock + subblock_neighbours()))
            return vvrix_derive_affine_merge_mv(mCtx, mCu,
                                                decode_index(kCtxMergeSubblockIdx, subblock_candidates));

        const bool may_blend = mLonger <= kPipelineSize && mShorter * mLonger >= 64;
        const bool may_be_ciip = may_blend && mSps.sps_ciip_enabled_flag && !mCu.skip;
        const bool may_be_gpm = may_blend && mSps.MaxNumGpmMergeCand >= 2 && mCtx.is_b_slice() &&
                                mShorter >= 8 && mLonger < 8 * mShorter;
        // Without the regular flag the CU is CIIP or geometric. The CIIP flag is read only when
        // both are possible, since otherwise the choice is already settled.
        if ((may_be_ciip || may_be_gpm) && !mCtx.flag(kCtxRegularMerge + !mCu.skip)) {
            if (!may_be_ciip || (may_be_gpm && !mCtx.flag(kCtxCiip))) return decode_gpm();
            mCu.inter.ciip = true;
            // From 1 to 3, growing with each intra neighbour: the one left of the bottom row and
            // the one above the last column.
            mCu.inter.ciip_intra_weight =
                1 + is_intra(mArea.x - 1, mArea.bottom() - 1) + is_intra(mArea.right() - 1, mArea.y - 1);
        } else {
            mCu.inter.mmvd = mSps.sps_mmvd_enabled_flag && mCtx.flag(kCtxMmvdMerge);
        }

        if (mCu.inter.mmvd) {
            const bool index = mSps.MaxNumMergeCand > 1 && mCtx.flag(kCtxMmvdCand);
            const int distance = decode_index(kCtxMmvdDistance, 8);
            const int direction = mCtx.cabac->decode_bypass_bits(2);
            mCu.motion =
                vvrix_derive_mmvd_mv(mCtx, vvrix_derive_merge_mv(mCtx, mArea, index), distance, direction);
        } else {
            // CIIP CUs get their motion here as well.
            mCu.motion = vvrix_derive_merge_mv(mCtx, mArea, decode_index(kCtxMergeIdx, mSps.MaxNumMergeCand));
        }
        // A small CU may inherit motion from two lists but must not use both, so list 0 stays and
        // the weight, which needs two predictions, is cleared.
        if (!may_be_bi() && mCu.motion.is_bi()) {
            mCu.motion.take_list(1, {});
            mCu.motion.weight_offset = 0;
        }
    }

    bool is_intra(int x, int y) const {
        const vvrix_cu_info* info = mCtx.neighbour(mArea, x, y);
        // A neighbour that is not available counts as not intra.
        return info && info->traits.mode == kModeIntra;
    }

    void decode_gpm() {
        mCu.inter.kind = kGeometric;
        mCu.inter.gpm_partition = mCtx.cabac->decode_bypass_bits(6);
        const int first = decode_index(kCtxMergeIdx, mSps.MaxNumGpmMergeCand);
        const int second = decode_index(kCtxMergeIdx, mSps.MaxNumGpmMergeCand - 1);
        // The second index skips the first one, so the two candidates differ: after a first index
        // of 1, a coded 0 stays 0 and a coded 1 becomes 2.
        vvrix_derive_gpm_merge_mv(mCtx, mCu, first, second + (second >= first));
    }

    void decode_coded_motion() {
        vvrix_inter_modes& inter = mCu.inter;
        vvrix_motion& motion = mCu.motion;
        // Larger CUs use lower contexts: 8x8 gives 7 - 3 = 4, and 128x128 gives 7 - 7 = 0.
        const bool bi = mCtx.is_b_slice() && may_be_bi() &&
                        mCtx.flag(kCtxInterPredIdc + 7 - ((1 + mCu.log2_width() + mCu.log2_height()) >> 1));
        const int first_list = !bi && mCtx.is_b_slice() && mCtx.flag(kCtxInterPredIdc + 5);
        const int last_list = bi ? 1 : first_list;
        const bool affine = mSps.sps_affine_enabled_flag && mShorter >= 16 &&
                            mCtx.flag(kCtxInterAffine + subblock_neighbours());
        if (affine) inter.kind = kAffine;
        inter.six_parameters = affine && mSps.sps_6param_affine_enabled_flag && mCtx.flag(kCtxAffineType);
        inter.symmetric = bi && !affine && mSlice.smvd_allowed && mCtx.flag(kCtxSymMvd);

        vvrix_control_points differences[2] = {};
        bool predictor[2] = {}, any_difference = false;
        // Vectors can't be completed in this loop: the precision follows the differences of both
        // lists, and the predictors depend on it.
        for (int list = first_list; list <= last_list; ++list) {
            motion.ref_idx[list] =
                inter.symmetric ? mSlice.ref_idx_sym[list] : decode_ref_idx(mSlice.NumRefIdxActive[list]);
            // The mirrored difference has no bins. It need not count in any_difference, as it is 0
            // exactly when that of list 0 is.
            if (list == 1 && inter.symmetric)
                differences[1].at[0] = -differences[0].at[0];
            else if (!(list == 1 && bi && mSlice.ph->ph_mvd_l1_zero_flag))
                for (int i = 0; i < 1 + affine + inter.six_parameters; ++i)
                    any_difference |= (differences[list].at[i] = decode_mvd()) != vvrix_mv{};
            predictor[list] = mCtx.flag(kCtxMvpFlag);
        }
        const int shift = any_difference ? decode_precision(affine) : kQuarterSample;
        motion.half_sample_filter = shift == kHalfSample;
        if (bi && mSps.sps_bcw_enabled_flag && mShorter * mLonger >= 256) {
            constexpr int8_t kWeightOffsets[] = {0, 1, -1, 6, -6};
            // The two large offsets are within reach only when the slice has no_backward_pred_flag
            // set.
            motion.weight_offset =
                kWeightOffsets[decode_index(kCtxBcwIdx, mSlice.no_backward_pred_flag ? 5 : 3)];
        }
        for (int list = first_list; list <= last_list; ++list)
            add_differences({list, motion.ref_idx[list], shift}, predictor[list], differences[list]);
    }

    int decode_ref_idx(int count) {
        // The first two bins have contexts and the rest are bypass bins. With a count of 2 the
        // first bin settles it.
        if (count == 1 || !mCtx.flag(kCtxRefIdx)) return 0;
        return 1 + decode_index(kCtxRefIdx + 1, count - 1);
    }

    Precision decode_precision(bool affine) {
        if (affine) {
            if (!mSps.sps_affine_amvr_enabled_flag || !mCtx.flag(kCtxAmvrAffineFlag)) return kQuarterSample;
            return mCtx.flag(kCtxAmvrAffinePrecision) ? kWholeSample : kSixteenthSample;
        }
        if (!mSps.sps_amvr_enabled_flag || !mCtx.flag(kCtxAmvrFlag)) return kQuarterSample;
        if (!mCtx.flag(kCtxAmvrNotHalf)) return kHalfSample;
        return mCtx.flag(kCtxAmvrWholeSamples) ? kFourSamples : kWholeSample;
    }

    void add_differences(const vvrix_motion_target& target, int predictor,
                         const vvrix_control_points& differences) {
        const int unit = 1 << target.precision_shift;
        const vvrix_mv first = differences.at[0] * unit;
        if (mCu.inter.kind != kAffine) {
            mCu.motion.mv[target.list] =
                vvrix_wrap_mv(vvrix_derive_amvp_mv(mCtx, mArea, target, predictor) + first);
            return;
        }
        const vvrix_control_points predicted = vvrix_derive_affine_amvp_mv(mCtx, mCu, target, predictor);
        // The differences of the later control points add to that of the first, and the factor 0
        // keeps the first from counting twice. With a unit of 4 and differences of 3 and 1, the
        // points move by 12 and 16.
        for (int i = 0; i < 3; ++i)
            mCu.control_points[target.list].at[i] =
                vvrix_wrap_mv(predicted.at[i] + first + differences.at[i] * (i ? unit : 0));
    }

    vvrix_ctu_context& mCtx;
    const vvrix_sps& mSps;
    const vvrix_slice& mSlice;
    vvrix_coding_unit& mCu;
    const vvrix_area& mArea;
    // Must stay declared after mArea, from which they are initialised.
    const int mShorter, mLonger;  // of the CU's sides
};

}  // namespace

void vvrix_decode_inter_data(vvrix_ctu_context& ctx, vvrix_coding_unit& cu) {
    InterData(ctx, cu).decode();
    // Comes last because the vectors are not known earlier.
    vvrix_prefetch_references(ctx, cu);
}
