// The intra modes of a CU (H.266 7.3.11.5, 8.4.2 and 8.4.3).
#include <array>

#include "codec/vvc/ctu/ctu_context.h"

namespace {

constexpr int kProbableModes = 5;  // besides planar
using ModeList = std::array<int, kProbableModes>;

// Angular modes form a circle of 64 that starts at 2, so turn(2, -1) is 65 and turn(65, 1) is 2.
// Adding 64 keeps the remainder from going negative.
int turn(int mode, int steps) { return 2 + (mode - 2 + steps + 64) % 64; }

ModeList most_probable_modes(const vvrix_ctu_context& ctx, const vvrix_area& area) {
    // The neighbours are the one left of the bottom row and the one above the last column. At the
    // top of the CTU the upper one counts as planar.
    const int a =
        area.has_left() ? ctx.grid.at(area.x - 1, area.bottom() - 1).traits.intra_mode : +kIntraPlanar;
    const int b = area.y > 0 ? ctx.grid.at(area.right() - 1, area.y - 1).traits.intra_mode : +kIntraPlanar;
    const int low = std::min(a, b), high = std::max(a, b);
    if (high <= kIntraDc)
        return {kIntraDc, kIntraVertical, kIntraHorizontal, kIntraVertical - 4, kIntraVertical + 4};
    if (low <= kIntraDc || low == high)
        return {high, turn(high, -1), turn(high, 1), turn(high, -2), turn(high, 2)};
    // The extra modes depend on the gap so that all five differ, which decode_luma_mode relies on.
    // Modes 30 and 32 add 31, 29 and 33. A gap of 62 or more means that the modes nearly meet
    // around the circle, so the additions lie between them.
    if (high - low == 1) return {a, b, turn(low, -1), turn(high, 1), turn(low, -2)};
    if (high - low >= 62) return {a, b, turn(low, 1), turn(high, -1), turn(low, 2)};
    if (high - low == 2) return {a, b, turn(low, 1), turn(low, -1), turn(high, 1)};
    return {a, b, turn(low, -1), turn(low, 1), turn(high, -1)};
}

// The size is the longer side of the block.
vvrix_direction decode_bdpcm(vvrix_ctu_context& ctx, int size, int context) {
    // Without the tool, or for a block too large for transform skip, no flag is read from the
    // bitstream.
    if (!ctx.sps->sps_bdpcm_enabled_flag || size > 1 << ctx.sps->log2_transform_skip_max_size ||
        !ctx.flag(context))
        return kNoDirection;
    return ctx.flag(context + 1) ? kVertical : kHorizontal;
}

int bdpcm_mode(vvrix_direction direction) {
    return direction == kVertical ? kIntraVertical : kIntraHorizontal;
}

bool decode_mip(vvrix_ctu_context& ctx, vvrix_coding_unit& cu) {
    // Blocks longer than 2:1 have a context of their own, others count the neighbours that use
    // MIP.
    const int context =
        std::abs(cu.log2_width() - cu.log2_height()) > 1
            ? 3
            : ctx.count_neighbours(cu.area, [](const vvrix_cu_traits& other) { return other.mip; });
    if (!ctx.flag(kCtxIntraMip + context)) return false;
    constexpr int kModesBySizeClass[] = {16, 8, 6};
    cu.intra.mip = true;
    cu.intra.mip_transposed = ctx.cabac->decode_bypass();
    cu.intra.mip_mode = ctx.cabac->decode_truncated_binary(
        kModesBySizeClass[vvrix_mip_size_class(cu.area.width, cu.area.height)]);
    return true;
}

int decode_luma_mode(vvrix_ctu_context& ctx, vvrix_coding_unit& cu) {
    const vvrix_sps& sps = *ctx.sps;
    vvrix_intra_modes& intra = cu.intra;
    const int longer = std::max(cu.area.width, cu.area.height);
    if ((intra.bdpcm[0] = decode_bdpcm(ctx, longer, kCtxBdpcmLuma))) return bdpcm_mode(intra.bdpcm[0]);
    // The matrix mode is kept separately. Chroma that follows luma then sees planar.
    if (sps.sps_mip_enabled_flag && decode_mip(ctx, cu)) return kIntraPlanar;

    if (sps.sps_mrl_enabled_flag && cu.area.y > 0 && ctx.flag(kCtxIntraRefIdx))
        intra.ref_idx = 1 + ctx.flag(kCtxIntraRefIdx + 1);
    // A farther reference line implies a mode from the probable list, so the flags in this branch
    // are not read.
    if (intra.ref_idx == 0) {
        if (sps.sps_isp_enabled_flag && longer <= 1 << sps.MaxTbLog2SizeY && longer > 4 &&
            ctx.flag(kCtxIspMode))
            intra.isp = ctx.flag(kCtxIspSplit) ? kVertical : kHorizontal;
        if (!ctx.flag(kCtxIntraMpm)) {
            // The coded number counts the modes that are neither planar nor probable. Each
            // probable mode at or below it pushes it up by one, which works only in ascending
            // order. With 1, 18, 46, 50 and 54 probable, a coded 17 starts as 18, passes 1 and 18,
            // and becomes 20.
            int mode = 1 + ctx.cabac->decode_truncated_binary(kIntraLastAngular - kProbableModes);
            ModeList skipped = most_probable_modes(ctx, cu.area);
            std::ranges::sort(skipped);
            for (const int probable : skipped) mode += mode >= probable;
            return mode;
        }
        if (!ctx.flag(kCtxIntraNotPlanar + !intra.isp)) return kIntraPlanar;
    }
    return most_probable_modes(ctx, cu.area)[ctx.cabac->decode_unary_bypass(kProbableModes - 1)];
}

int decode_chroma_mode(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, bool cclm_allowed) {
    // The limit applies to the chroma block, which has half the luma size.
    const int longer = std::max(cu.area.width, cu.area.height) / 2;
    if ((cu.intra.bdpcm[1] = decode_bdpcm(ctx, longer, kCtxBdpcmChroma)))
        return bdpcm_mode(cu.intra.bdpcm[1]);
    if (cclm_allowed && ctx.sps->sps_cclm_enabled_flag && ctx.flag(kCtxCclmFlag))
        return ctx.flag(kCtxCclmIdx) ? kIntraCclmLeft + ctx.cabac->decode_bypass() : +kIntraCclm;
    if (!ctx.flag(kCtxIntraChromaMode)) return cu.intra.luma;
    constexpr int kModes[] = {kIntraPlanar, kIntraVertical, kIntraHorizontal, kIntraDc};
    const int mode = kModes[ctx.cabac->decode_bypass_bits(2)];
    // Luma's own mode is already covered by the flag above, so choosing it here stands for the
    // last angular mode instead.
    return mode == cu.intra.luma ? kIntraLastAngular : mode;
}

}  // namespace

void vvrix_decode_intra_pred_modes(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, bool cclm_allowed) {
    if (cu.has_luma()) {
        cu.intra.luma = decode_luma_mode(ctx, cu);
    } else {
        // A CU with chroma alone borrows the mode of the luma at its centre, which must have been
        // decoded before. Block copy has no intra mode, so DC takes its place.
        const vvrix_cu_traits& luma = ctx.centre(cu.area);
        cu.intra.luma = luma.mode == kModeIbc ? +kIntraDc : luma.intra_mode;
    }
    if (cu.has_chroma()) cu.intra.chroma = decode_chroma_mode(ctx, cu, cclm_allowed);
}
