// What follows the prediction data of a CU: the transform tree and the choice of transforms (H.266 7.3.11.5
// and 7.3.11.8 to 7.3.11.10).
#include "codec/vvc/api/log.h"
#include "codec/vvc/ctu/ctu_context.h"

namespace {

// Serves one CU. Each unit's coded flags, QP delta and coefficients are read first. LFNST and MTS
// come last, because whether their bins are present depends on what mSpread has gathered from the
// blocks just read.
class TransformTree {
public:
    TransformTree(vvrix_ctu_context& ctx, vvrix_coding_unit& cu)
        : mCtx(ctx),
          mSps(*ctx.sps),
          mCu(cu),
          mMaxSize(1 << mSps.MaxTbLog2SizeY),
          mLongerSide(std::max(cu.area.width, cu.area.height)) {}

    bool decode() {
        const bool intra = mCu.mode == kModeIntra;
        // The order of the tests decides whether a bin is read: a skipped CU implies no residual,
        // an intra or merge CU that is not skipped implies one, and what remains reads the flag.
        mCu.has_residual = !mCu.skip && (intra || mCu.inter.merge || mCtx.flag(kCtxCuCoded));
        // A CU without luma reads no QP delta, so it takes the QP stored at the centre of its
        // area.
        mCu.qp = mCu.has_luma() ? mCtx.qp : mCtx.centre(mCu.area).qp;
        // Comes before the early return, so that a CU without residual still gets its units, with
        // their flags cleared. It needs has_residual, without which decode_sbt reads nothing.
        divide();
        if (!mCu.has_residual) return true;
        for (vvrix_transform_unit& unit : mCu.units) {
            // With a subblock transform one part of the two has a residual. The other keeps the
            // cleared flags it got in divide.
            if (mCu.sbt && &unit != &mCu.units[mCu.sbt_second_part]) continue;
            if (!decode_transform_unit(unit)) return false;
        }
        if (intra && may_use_lfnst() && mCtx.flag(kCtxLfnstIdx + (mCu.tree != kSingleTree)))
            mCu.lfnst_idx = 1 + mCtx.flag(kCtxLfnstIdx + 2);
        // Must follow the LFNST index, since a CU that uses LFNST has no MTS index. Each 1 bin
        // adds one and a 0 ends the count: from 0, the bins 1, 1, 0 give 2, and after four 1 bins
        // nothing more is read.
        if (may_use_mts())
            while (mCu.mts_idx < 4 && mCtx.flag(kCtxMtsIdx + mCu.mts_idx)) ++mCu.mts_idx;
        return true;
    }

private:
    // Makes the CU's transform units.
    void divide() {
        // The units go behind those of earlier CUs in a shared array. mCu.units becomes a view
        // into it, and the count moves on once they are filled in.
        vvrix_transform_unit* first = mCtx.blocks.units + mCtx.blocks.unit_count;
        int count = 0;
        const auto add = [&](int x, int y, int width, int height) {
            vvrix_transform_unit& unit = first[count++];
            unit.area = mCu.area.part(x, y, width, height);
            unit.coded[kLuma] = unit.coded[kCb] = unit.coded[kCr] = unit.joint_cbcr = false;
        };
        const int width = mCu.area.width, height = mCu.area.height;
        if (const int first_size = decode_sbt()) {
            const bool vertical = mCu.sbt == kVertical;
            // For a 32x16 CU cut vertically with a first size of 24, the units are 24x16 at x = 0
            // and 8x16 at x = 24.
            const int x = vertical ? first_size : 0, y = vertical ? 0 : first_size;
            add(0, 0, vertical ? x : width, vertical ? height : y);
            add(x, y, width - x, height - y);
        } else {
            // Matters for ISP only: a 4x8 or 8x4 CU has two parts, larger ones four, so 16x16 cut
            // vertically gives four of 4x16. Without ISP a side is just capped at mMaxSize: 128x64
            // with a limit of 64 gives two units of 64x64.
            const int parts = width * height == 32 ? 2 : 4;
            const int part_width = mCu.intra.isp == kVertical ? width / parts : std::min(width, mMaxSize);
            const int part_height =
                mCu.intra.isp == kHorizontal ? height / parts : std::min(height, mMaxSize);
            for (int y = 0; y < height; y += part_height)
                for (int x = 0; x < width; x += part_width) add(x, y, part_width, part_height);
        }
        mCu.units = {first, size_t(count)};
        mCtx.blocks.unit_count += count;
    }

    // The size of the first of two parts, or 0 without a subblock transform.
    int decode_sbt() {
        const int width = mCu.area.width, height = mCu.area.height;
        if (!mCu.has_residual || mCu.mode != kModeInter || !mSps.sps_sbt_enabled_flag || mCu.inter.ciip ||
            mLongerSide > mMaxSize || !mCtx.flag(kCtxSbtFlag + (width * height <= 256)))
            return 0;
        const bool quarter = mLongerSide >= 16 && mCtx.flag(kCtxSbtQuad);
        const int min_side = quarter ? 16 : 8;
        // A side can be cut when it has at least min_side samples. The direction is read only if
        // both can be; a 32x8 CU cut in quarters is vertical without a bin, as its height is below
        // 16.
        bool horizontal = height >= min_side;
        if (horizontal && width >= min_side)
            horizontal = mCtx.flag(kCtxSbtHorizontal + (width == height ? 0 : width < height ? 1 : 2));
        mCu.sbt = horizontal ? kHorizontal : kVertical;
        mCu.sbt_second_part = mCtx.flag(kCtxSbtPos);
        // The coded part is a quarter or half of the side, but the caller wants the size of
        // whichever part comes first. A side of 32 in quarters has 8 coded samples, which gives 8
        // if they come first and 24 if they come second.
        const int side = horizontal ? height : width, coded = side / (quarter ? 4 : 2);
        return mCu.sbt_second_part ? side - coded : coded;
    }

    bool decode_transform_unit(vvrix_transform_unit& unit) {
        const bool is_last = &unit == &mCu.units.back();
        bool* coded = unit.coded;
        // ISP divides luma only. Chroma stays whole and is read with the last part, which is why
        // chroma_area below is then that of the CU.
        if (mCu.has_chroma() && (!mCu.intra.isp || is_last)) {
            const bool bdpcm = mCu.intra.bdpcm[1];
            coded[kCb] = mCtx.flag(kCtxTuCbCoded + bdpcm);
            coded[kCr] = mCtx.flag(kCtxTuCrCoded + (bdpcm ? 2 : coded[kCb]));
        }
        const bool any_chroma = coded[kCb] || coded[kCr];
        if (mCu.has_luma()) {
            // Follows the chroma flags because decode_luma_flag may infer its result from them.
            coded[kLuma] = decode_luma_flag(any_chroma, is_last);
            // Once a delta is read, qp_delta_coded keeps further units from reading another. It
            // has to precede the blocks, as it changes the QP they are given.
            if (!mCtx.qp_delta_coded && (coded[kLuma] || any_chroma || mLongerSide > kPipelineSize) &&
                !decode_qp_delta())
                return false;
        }
        // The context follows from the two flags: Cr alone uses 0, Cb alone 1 and both 2.
        if (mSps.sps_joint_cbcr_enabled_flag &&
            (mCu.mode == kModeIntra ? any_chroma : coded[kCb] && coded[kCr]))
            unit.joint_cbcr = mCtx.flag(kCtxJointCbCr + 2 * coded[kCb] + coded[kCr] - 1);

        if (coded[kLuma]) unit.blocks[kLuma] = decode_block(unit.area, false, mCu.qp);
        const vvrix_area& chroma_area = mCu.intra.isp ? mCu.area : unit.area;
        // With both flags set, one block stands for both components. It is read as Cb with the
        // joint QP table, and none is read for Cr.
        const bool shared = unit.joint_cbcr && coded[kCb] && coded[kCr];
        const auto& chroma_qp = mCtx.slice->chroma_qp;
        if (coded[kCb])
            unit.blocks[kCb] =
                decode_block(chroma_area, true, chroma_qp[shared ? VVRIX_QP_JOINT : VVRIX_QP_CB][mCu.qp]);
        if (coded[kCr] && !shared)
            unit.blocks[kCr] = decode_block(chroma_area, true, chroma_qp[VVRIX_QP_CR][mCu.qp]);
        return true;
    }

    // Not read where the CU would otherwise have no residual at all.
    bool decode_luma_flag(bool any_chroma, bool is_last) {
        if (mCu.intra.isp) {
            // At least one part must be coded: if the first three of four are not, the last is
            // taken as coded without a bin. Otherwise the flag of the part before, still the old
            // value here, selects the context.
            mPreviousPartCoded =
                (is_last && !mAnyPartCoded) || mCtx.flag(kCtxTuYCoded + 2 + mPreviousPartCoded);
            mAnyPartCoded |= mPreviousPartCoded;
            return mPreviousPartCoded;
        }
        // Such a CU has a residual in a single unit, so without chroma it must be in luma. A CU
        // longer than mMaxSize has several units, any of which may be empty, and needs the flag.
        if (mCu.mode != kModeIntra && !any_chroma && mLongerSide <= mMaxSize) return true;
        return mCtx.flag(kCtxTuYCoded + (mCu.intra.bdpcm[0] != kNoDirection));
    }

    bool decode_qp_delta() {
        constexpr int kPrefixBins = 5, kMaxDelta = 31, kLongestSuffixPrefix = 8;
        if (!mCtx.slice->pps->pps_cu_qp_delta_enabled_flag) return true;
        int delta = 0;
        while (delta < kPrefixBins && mCtx.flag(kCtxCuQpDelta + (delta > 0))) ++delta;
        // Five 1 bins mean that a suffix follows, so a suffix of 2 gives 7. The sign comes after
        // it, and only for a delta other than 0.
        if (delta == kPrefixBins) delta += mCtx.cabac->decode_exp_golomb(0, kLongestSuffixPrefix, 0);
        if (delta && mCtx.cabac->decode_bypass()) delta = -delta;
        if (delta < -kMaxDelta - 1 || delta > kMaxDelta) {
            vvrix_fault("decoder", "CuQpDeltaVal invalid: %d\n", delta);
            return false;
        }
        // The sum wraps instead of being clamped: -1 becomes VVRIX_MAX_QP. The context keeps the
        // new QP too, as the base for the next delta.
        mCu.qp = mCtx.qp = (mCtx.qp + delta) & VVRIX_MAX_QP;
        mCtx.qp_delta_coded = true;
        return true;
    }

    vvrix_transform_block decode_block(const vvrix_area& area, bool is_chroma, int qp) {
        const vvrix_slice& slice = *mCtx.slice;
        // Areas are in luma samples and chroma has half of them each way, so a 16x8 area gives
        // logarithms of 3 and 2 for chroma.
        const int log2_width = vvrix_log2(area.width) - is_chroma;
        const int log2_height = vvrix_log2(area.height) - is_chroma;
        const int log2_longer = std::max(log2_width, log2_height);
        const vvrix_direction bdpcm = mCu.intra.bdpcm[is_chroma];
        const bool may_skip = mSps.sps_transform_skip_enabled_flag &&
                              log2_longer <= mSps.log2_transform_skip_max_size && !mCu.sbt &&
                              (is_chroma || !mCu.intra.isp);
        const bool skips = bdpcm || (may_skip && mCtx.flag(kCtxTransformSkip + is_chroma));
        // A skipped transform in either luma or chroma rules out LFNST for the whole CU, but only
        // one in luma rules out MTS.
        mSpread.forbids_lfnst |= skips;
        mSpread.forbids_mts |= skips && !is_chroma;
        // Blocks that skip the transform have a lowest QP: 4 when sps_min_qp_prime_ts is 0, and 10
        // when it is 1.
        const vvrix_residual_params params = {
            .log2_width = log2_width,
            .log2_height = log2_height,
            .is_chroma = is_chroma,
            .qp = skips ? std::max(qp, 4 + 6 * mSps.sps_min_qp_prime_ts) : qp,
            .dependent_quantisation = slice.sh_dep_quant_used_flag,
            .sign_hiding = slice.sh_sign_data_hiding_used_flag,
            .halves_32 = mCu.sbt && !is_chroma && mSps.sps_mts_enabled_flag && log2_longer <= 5,
            .skips_transform = skips,
            .has_ts_syntax = !slice.sh_ts_residual_coding_disabled_flag,
            .bdpcm = bdpcm,
        };
        return mCtx.residual_coding(*mCtx.cabac, params, mCtx.blocks, mSpread);
    }

    bool may_use_lfnst() const {
        const vvrix_area& first = mCu.units.front().area;
        // The first unit stands for them all. With ISP it is one part, so 16x16 cut vertically
        // passes with 4x16 and 8x16 fails with 2x16. Without luma, 8 luma samples are 4 of chroma.
        const int min_side = mCu.intra.mip ? 16 : mCu.has_luma() ? 4 : 8;
        return mSps.sps_lfnst_enabled_flag && !mSpread.forbids_lfnst &&
               (mSpread.allows_lfnst || mCu.intra.isp) && mLongerSide <= mMaxSize &&
               std::min(first.width, first.height) >= min_side;
    }

    bool may_use_mts() const {
        const bool enabled = mCu.mode == kModeIntra
                                 ? mSps.sps_explicit_mts_intra_enabled_flag
                                 : mCu.mode == kModeInter && mSps.sps_explicit_mts_inter_enabled_flag;
        return enabled && mSpread.allows_mts && !mSpread.forbids_mts && mLongerSide <= 32 && !mCu.lfnst_idx &&
               !mCu.intra.isp && !mCu.sbt;
    }

    vvrix_ctu_context& mCtx;
    const vvrix_sps& mSps;
    vvrix_coding_unit& mCu;
    // In luma samples. They are computed from mSps and mCu in the constructor, so they must be
    // declared after them.
    const int mMaxSize, mLongerSide;
    vvrix_coefficient_spread mSpread = {};
    bool mPreviousPartCoded = false, mAnyPartCoded = false;  // of sub-partitions
};

}  // namespace

bool vvrix_decode_cu_residual(vvrix_ctu_context& ctx, vvrix_coding_unit& cu) {
    return TransformTree(ctx, cu).decode();
}
