// Writing a picture's motion field, and reading that of the collocated picture (H.266 8.5.2.11 and 8.5.2.12).
#include "codec/vvc/ctu/motion_candidates.h"

namespace {

// Six significant bits and their shift (H.266 8.5.2.15).
int16_t compress(int value) {
    // The xor makes negative values comparable with positive ones, and the 63 keeps the shift from
    // going below 0. 100 gives shift 1 and is stored as 50 * 16 + 1 = 801; 1000 gives shift 4 and
    // 63, and comes back as 1008.
    const int shift = vvrix_log2((value ^ (value >> 31)) | 63) - 5;
    return static_cast<int16_t>(((value + (1 << shift >> 1)) >> shift) * 16 + shift);
}

// The arithmetic shift keeps the sign: -799 holds -50 and a shift of 1, which is -100.
int expand(int16_t stored) { return (stored >> 4) * (1 << (stored & 15)); }

vvrix_temporal_motion temporal_entry(const vvrix_ctu_context& ctx, const vvrix_motion& motion) {
    // Distances are stored instead of reference indices, so a later picture can scale the vectors
    // without this slice's lists. The + 1 gives an unused list, with index -1, the first entry of
    // its table.
    return {
        {{compress(motion.mv[0].x), compress(motion.mv[0].y)},
         {compress(motion.mv[1].x), compress(motion.mv[1].y)}},
        {ctx.temporal_distances[0][motion.ref_idx[0] + 1], ctx.temporal_distances[1][motion.ref_idx[1] + 1]}};
}

// Stores entry_at(x, y) for the 8x8 blocks whose corner lies in the rectangle.
template <typename EntryAt>
void fill_motion_field(const vvrix_ctu_context& ctx, int x0, int y0, int width, int height,
                       EntryAt entry_at) {
    // Rounds up to the next multiple of 8, so each entry belongs to the block that covers its
    // corner. From x = 4, a width of 8 reaches the corner at 8, while a width of 4 reaches none
    // and stores nothing.
    const int first_x = (x0 + 7) & ~7, first_y = (y0 + 7) & ~7;
    vvrix_temporal_motion* row = ctx.temporal_motion(*ctx.slice->picture, first_x, first_y);
    for (int y = first_y; y < y0 + height; y += 8, row += ctx.slice->picture->temporal_motion_stride) {
        vvrix_temporal_motion* entry = row;
        for (int x = first_x; x < x0 + width; x += 8) *entry++ = entry_at(x, y);
    }
}

// Leads the motion that the collocated block has in one list over to a reference of the current slice.
std::optional<vvrix_mv> collocated_mv(const vvrix_ctu_context& ctx, const vvrix_temporal_motion& collocated,
                                      int col_list, int list, int ref_idx) {
    const int from = collocated.distance[col_list], to = ctx.temporal_distances[list][ref_idx + 1];
    // A long-term reference has no distance to scale by, so it pairs with another long-term one
    // only. Two of them compare equal below and go unscaled.
    if (from == collocated.kUnused || (from == collocated.kLongTerm) != (to == collocated.kLongTerm))
        return {};
    const vvrix_mv mv = {expand(collocated.mv[col_list][0]), expand(collocated.mv[col_list][1])};
    // Clipping matters even without scaling, as the stored form rounds: 131071 comes back as
    // 131072.
    return from == to ? vvrix_clip_mv(mv) : vvrix_scale_mv(mv, from, to);
}

std::optional<vvrix_mv> mv_at(const vvrix_ctu_context& ctx, int x, int y, int list, int ref_idx) {
    const vvrix_slice& slice = *ctx.slice;
    const vvrix_temporal_motion& collocated = *ctx.temporal_motion(*slice.col_pic, x, y);
    const int preferred = slice.no_backward_pred_flag ? list : slice.sh_collocated_from_l0_flag;
    // The xor switches to the other list when the preferred one is unused. If both are,
    // collocated_mv() returns nothing. The caller has made sure that col_pic exists.
    return collocated_mv(ctx, collocated, preferred ^ (collocated.distance[preferred] == collocated.kUnused),
                         list, ref_idx);
}

template <typename Derive>
vvrix_motion for_first_references(const vvrix_ctu_context& ctx, Derive derive) {
    vvrix_motion motion;
    // P slices stop after list 0. A list without a vector stays unset, so the result is empty if
    // none is found.
    for (int list = 0; list <= int{ctx.is_b_slice()}; ++list)
        if (const std::optional<vvrix_mv> mv = derive(list)) {
            motion.mv[list] = *mv;
            motion.ref_idx[list] = 0;
        }
    return motion;
}

// Subblocks look no further than the CTU and the column of blocks right of it.
const vvrix_temporal_motion& collocated_for_subblock(const vvrix_ctu_context& ctx, int x, int y) {
    const vvrix_area& ctu = ctx.ctu;
    // Positions count from the CTU's corner. With a CTU of 128 well inside the picture, x = 140
    // becomes 131, in the 8x8 block that starts at 128, and y stops at 127.
    return *ctx.temporal_motion(*ctx.slice->col_pic,
                                std::clamp(x, 0, std::min(ctu.picture_right - 1, ctu.width + 3)),
                                std::clamp(y, 0, std::min(ctu.picture_bottom, ctu.height) - 1));
}

vvrix_motion subblock_motion(const vvrix_ctu_context& ctx, const vvrix_temporal_motion& collocated) {
    return for_first_references(ctx, [&](int list) {
        // Unlike in mv_at(), the list of the same number comes first, and the other one steps in
        // only if no_backward_pred_flag is set.
        const bool other_list =
            ctx.slice->no_backward_pred_flag && collocated.distance[list] == collocated.kUnused;
        return collocated_mv(ctx, collocated, list ^ other_list, list, 0);
    });
}

}  // namespace

void vvrix_store_temporal_motion(const vvrix_ctu_context& ctx, int x, int y, int width, int height,
                                 const vvrix_motion& motion) {
    if (!ctx.slice->picture->temporal_motion_field) return;
    // The entry is built once and copied to all blocks.
    fill_motion_field(ctx, x, y, width, height,
                      [entry = temporal_entry(ctx, motion)](int, int) { return entry; });
}

void vvrix_store_temporal_motion(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu) {
    const vvrix_area& area = cu.area;
    // Other kinds vary within the CU and are read back from the grid, so their subblock motion
    // must have been written there before.
    if (cu.inter.kind == kTranslational)
        vvrix_store_temporal_motion(ctx, area.x, area.y, area.width, area.height, cu.motion);
    else if (ctx.slice->picture->temporal_motion_field)
        fill_motion_field(ctx, area.x, area.y, area.width, area.height,
                          [&](int x, int y) { return temporal_entry(ctx, ctx.grid.at(x, y).motion); });
}

std::optional<vvrix_mv> vvrix_derive_temporal_mv(const vvrix_ctu_context& ctx, const vvrix_area& area,
                                                 int list, int ref_idx, bool with_centre) {
    if (!ctx.slice->col_pic) return {};
    // The block diagonally below the CU may lie in the next CTU to the right, but not below the
    // current CTU: with a height of 128, a CU that ends at 128 skips it. Without a vector there,
    // the centre is tried if allowed.
    if (area.right() < area.picture_right && area.bottom() < std::min(area.picture_bottom, ctx.ctu.height))
        if (const auto mv = mv_at(ctx, area.right(), area.bottom(), list, ref_idx)) return mv;
    if (!with_centre) return {};
    return mv_at(ctx, area.x + area.width / 2, area.y + area.height / 2, list, ref_idx);
}

vvrix_motion vvrix_derive_temporal_motion(const vvrix_ctu_context& ctx, const vvrix_area& area,
                                          bool with_centre) {
    return for_first_references(
        ctx, [&](int list) { return vvrix_derive_temporal_mv(ctx, area, list, 0, with_centre); });
}

vvrix_motion vvrix_derive_sbtmvp_motion(const vvrix_ctu_context& ctx, int x, int y) {
    return subblock_motion(ctx, collocated_for_subblock(ctx, x, y));
}

void vvrix_spread_sbtmvp_motion(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu, vvrix_mv shift) {
    // Neighbouring subblocks mostly come from the same collocated CU.
    vvrix_temporal_motion last = {};
    // Holds the result for the entry in last, so the two change together. cu.motion must already
    // be the centre's motion, which subblocks without their own receive.
    vvrix_motion motion = cu.motion;
    for (int y = cu.area.y; y < cu.area.bottom(); y += 8)
        for (int x = cu.area.x; x < cu.area.right(); x += 8) {
            // The centre of each 8x8 subblock, moved by the one shift of the whole CU.
            const vvrix_temporal_motion& collocated =
                collocated_for_subblock(ctx, x + 4 + shift.x, y + 4 + shift.y);
            if (std::memcmp(&collocated, &last, sizeof last) != 0) {
                motion = subblock_motion(ctx, last = collocated);
                if (motion.is_empty()) motion = cu.motion;
            }
            // A subblock covers four 4x4 cells, two in this row of the grid and two in the next.
            vvrix_cu_info *upper = &ctx.grid.at(x, y), *lower = upper + ctx.grid.kStride;
            for (vvrix_cu_info* cell : {upper, upper + 1, lower, lower + 1}) cell->motion = motion;
        }
}
