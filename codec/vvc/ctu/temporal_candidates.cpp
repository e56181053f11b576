// Writing a picture's motion field, and reading that of the collocated picture (H.266 8.5.2.11 and 8.5.2.12).
#include "codec/vvc/ctu/motion_candidates.h"

namespace {

// Six significant bits and their shift (H.266 8.5.2.15).
int16_t compress(int value) {
    const int shift = vvrix_log2((value ^ (value >> 31)) | 63) - 5;
    return static_cast<int16_t>(((value + (1 << shift >> 1)) >> shift) * 16 + shift);
}

int expand(int16_t stored) { return (stored >> 4) * (1 << (stored & 15)); }

// Leads the motion that the collocated block has in one list over to a reference of the current slice.
std::optional<vvrix_mv> collocated_mv(const vvrix_ctu_context& ctx, const vvrix_temporal_motion& collocated, int col_list, int list, int ref_idx) {
    const int from = collocated.distance[col_list], to = ctx.temporal_distances[list][ref_idx + 1];
    if (from == collocated.kUnused || (from == collocated.kLongTerm) != (to == collocated.kLongTerm)) return {};
    const vvrix_mv mv = {expand(collocated.mv[col_list][0]), expand(collocated.mv[col_list][1])};
    return from == to ? vvrix_clip_mv(mv) : vvrix_scale_mv(mv, from, to);
}

std::optional<vvrix_mv> mv_at(const vvrix_ctu_context& ctx, int x, int y, int list, int ref_idx) {
    const vvrix_slice& slice = *ctx.slice;
    const vvrix_temporal_motion& collocated = *ctx.temporal_motion(*slice.col_pic, x, y);
    const int preferred = slice.no_backward_pred_flag ? list : slice.sh_collocated_from_l0_flag;
    return collocated_mv(ctx, collocated, preferred ^ (collocated.distance[preferred] == collocated.kUnused), list, ref_idx);
}

template <typename Derive>
vvrix_motion for_first_references(const vvrix_ctu_context& ctx, Derive derive) {
    vvrix_motion motion;
    for (int list = 0; list <= int{ctx.is_b_slice()}; ++list)
        if (const std::optional<vvrix_mv> mv = derive(list)) {
            motion.mv[list] = *mv;
            motion.ref_idx[list] = 0;
        }
    return motion;
}

}  // namespace

void vvrix_store_temporal_motion(const vvrix_ctu_context& ctx, int x, int y, int width, int height, const vvrix_motion& motion) {
    const vvrix_picture& picture = *ctx.slice->picture;
    if (!picture.temporal_motion_field) return;
    const vvrix_temporal_motion entry = {
        {{compress(motion.mv[0].x), compress(motion.mv[0].y)}, {compress(motion.mv[1].x), compress(motion.mv[1].y)}},
        {ctx.temporal_distances[0][motion.ref_idx[0] + 1], ctx.temporal_distances[1][motion.ref_idx[1] + 1]}};
    const int columns = (x + width + 7) / 8 - (x + 7) / 8, rows = (y + height + 7) / 8 - (y + 7) / 8;
    vvrix_temporal_motion* first = ctx.temporal_motion(picture, x + 7, y + 7);
    for (int row = 0; row < rows; ++row) std::fill_n(first + row * picture.temporal_motion_stride, columns, entry);
}

std::optional<vvrix_mv> vvrix_derive_temporal_mv(const vvrix_ctu_context& ctx, const vvrix_area& area, int list, int ref_idx, bool with_centre) {
    if (!ctx.slice->col_pic) return {};
    if (area.right() < area.picture_right && area.bottom() < std::min(area.picture_bottom, ctx.ctu.height))
        if (const auto mv = mv_at(ctx, area.right(), area.bottom(), list, ref_idx)) return mv;
    if (!with_centre) return {};
    return mv_at(ctx, area.x + area.width / 2, area.y + area.height / 2, list, ref_idx);
}

vvrix_motion vvrix_derive_temporal_motion(const vvrix_ctu_context& ctx, const vvrix_area& area, bool with_centre) {
    return for_first_references(ctx, [&](int list) { return vvrix_derive_temporal_mv(ctx, area, list, 0, with_centre); });
}

vvrix_motion vvrix_derive_sbtmvp_motion(const vvrix_ctu_context& ctx, int x, int y) {
    const vvrix_area& ctu = ctx.ctu;
    const vvrix_temporal_motion& collocated =
        *ctx.temporal_motion(*ctx.slice->col_pic, std::clamp(x, 0, std::min(ctu.picture_right - 1, ctu.width + 3)),
                             std::clamp(y, 0, std::min(ctu.picture_bottom, ctu.height) - 1));
    return for_first_references(ctx, [&](int list) {
        const bool other_list = ctx.slice->no_backward_pred_flag && collocated.distance[list] == collocated.kUnused;
        return collocated_mv(ctx, collocated, list ^ other_list, list, 0);
    });
}
