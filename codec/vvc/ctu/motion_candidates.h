// The derivation of a CU's motion from that of its neighbours, of the collocated picture and of the latest
// CUs (H.266 8.5.2 to 8.5.5 and 8.6.2). A list is built only as far as its index asks; the syntax keeps that
// below the list's length.
#pragma once

#include <optional>

#include "codec/vvc/ctu/ctu_context.h"

// The blocks around a CU that have motion for it, null where there is none.
struct vvrix_spatial_neighbours {
    enum Position { kA0, kA1, kA2, kB0, kB1, kB2, kB3 };

    // Merge candidates do without the blocks of the CU's own merge region.
    vvrix_spatial_neighbours(const vvrix_ctu_context& ctx, const vvrix_area& area, bool for_merge)
        : mCtx(ctx), mArea(area), mRegionShift(for_merge ? ctx.sps->Log2ParMrgLevel : 0) {}

    int x(Position position) const {
        if (position == kB0) return mArea.right();
        if (position == kB1) return mArea.right() - 1;
        return position == kB3 ? mArea.x : mArea.x - 1;
    }
    int y(Position position) const {
        if (position == kA0) return mArea.bottom();
        if (position == kA1) return mArea.bottom() - 1;
        return position == kA2 ? mArea.y : mArea.y - 1;
    }
    const vvrix_cu_info* at(Position position, vvrix_pred_mode mode = kModeInter) const {
        const int at_x = x(position), at_y = y(position);
        const vvrix_cu_info* info = mCtx.neighbour(mArea, at_x, at_y);
        const bool in_region = ((at_x ^ mArea.x) | (at_y ^ mArea.y)) >> mRegionShift == 0;
        return info && !in_region && info->traits.mode == mode ? info : nullptr;
    }

private:
    const vvrix_ctu_context& mCtx;
    const vvrix_area& mArea;
    const int mRegionShift;
};

// The reference that a predictor is wanted for.
struct vvrix_motion_target {
    int list, ref_idx;
    int precision_shift;  // AmvrShift

    // The list in which a block refers to the same picture, the own one first; -1 for none.
    int list_in(const vvrix_ctu_context& ctx, const vvrix_motion& motion) const {
        for (const int other : {list, 1 - list})
            if (ctx.distance(other, motion.ref_idx[other]) == ctx.distance(list, ref_idx)) return other;
        return -1;
    }
};

// --- Translational motion and block vectors ---

vvrix_motion vvrix_derive_merge_mv(const vvrix_ctu_context& ctx, const vvrix_area& area, int index);
vvrix_motion vvrix_derive_mmvd_mv(const vvrix_ctu_context& ctx, vvrix_motion base, int distance_idx,
                                  int direction_idx);
// Also writes the CU's motion to the grid.
void vvrix_derive_gpm_merge_mv(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, int first_index,
                               int second_index);
vvrix_mv vvrix_derive_amvp_mv(const vvrix_ctu_context& ctx, const vvrix_area& area,
                              const vvrix_motion_target& target, int index);
// For merge and as a predictor alike.
vvrix_mv vvrix_derive_ibc_bv(const vvrix_ctu_context& ctx, const vvrix_area& area, int index);

// --- Temporal candidates; none without a collocated picture ---

// From below and right of the block or, where that fails and with_centre is set, from its centre.
std::optional<vvrix_mv> vvrix_derive_temporal_mv(const vvrix_ctu_context& ctx, const vvrix_area& area,
                                                 int list, int ref_idx, bool with_centre = true);
// The same for the first reference of each list that the slice has; may be empty.
vvrix_motion vvrix_derive_temporal_motion(const vvrix_ctu_context& ctx, const vvrix_area& area,
                                          bool with_centre = true);
// The motion for a subblock, from one sample of the collocated picture; may be empty.
vvrix_motion vvrix_derive_sbtmvp_motion(const vvrix_ctu_context& ctx, int x, int y);
// Gives each 8x8 subblock in the grid the motion from `shift` samples away, or where there is none the CU's.
void vvrix_spread_sbtmvp_motion(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu, vvrix_mv shift);

// --- Subblock motion ---

// Leaves the CU with subblock-temporal motion in the grid, or with affine control points.
void vvrix_derive_affine_merge_mv(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, int index);
vvrix_control_points vvrix_derive_affine_amvp_mv(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu,
                                                 const vvrix_motion_target& target, int index);
// Spreads the control points over the grid, and keeps them for later CUs.
void vvrix_derive_affine_subblock_mvs(vvrix_ctu_context& ctx, vvrix_coding_unit& cu);
