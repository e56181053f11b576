// Subblock-temporal and affine motion (H.266 8.5.5).
#include "codec/vvc/ctu/motion_candidates.h"

namespace {

using enum vvrix_spatial_neighbours::Position;
using Position = vvrix_spatial_neighbours::Position;
using Positions = std::span<const Position>;

// The order inside a group is its priority, since the searches below stop at the first neighbour
// that qualifies. Each group yields at most one inherited candidate, so the left side gives one
// and the upper side one.
constexpr Position kLeftGroup[] = {kA0, kA1}, kAboveGroup[] = {kB0, kB1, kB2};
constexpr Positions kInheritedFrom[] = {kLeftGroup, kAboveGroup};

// Again in order of priority: the top-left corner asks B2, then B3, then A2.
constexpr Position kTopLeft[] = {kB2, kB3, kA2}, kTopRight[] = {kB1, kB0}, kBottomLeft[] = {kA1, kA0};
constexpr Positions kCorners[] = {kTopLeft, kTopRight, kBottomLeft};

// The corners that a constructed merge candidate is made of, in the order of the list.
enum Combination {
    // The order carries meaning: entries before kCorners01 name three different corners and give
    // six-parameter models, and the search starts at kCorners01 when the sequence lacks those.
    kCorners012,
    kCorners013,
    kCorners023,
    kCorners123,
    kCorners01,
    kCorners02,
    kCombinationCount
};
// Those of two corners repeat the second.
constexpr uint8_t kCombinations[kCombinationCount][3] = {{0, 1, 2}, {0, 1, 3}, {0, 2, 3},
                                                         {1, 2, 3}, {0, 1, 1}, {0, 2, 2}};

// Extends the model of an affine neighbour to the corners of the CU (H.266 8.5.5.5).
vvrix_control_points inherit(const vvrix_ctu_context& ctx, const vvrix_area& area,
                             const vvrix_spatial_neighbours& neighbours, Position position, int list) {
    const int at_x = neighbours.x(position), at_y = neighbours.y(position);
    const vvrix_cu_traits& other = ctx.grid.at(at_x, at_y).traits;
    // The shift rounds down, so this is -1 for the CTU to the left, 0 for the current one and 1
    // for the one to the right. With CTUs of 128, a neighbour at x = -1 whose column is 28 starts
    // at 4 * 28 - 128 = -16.
    const int ctu_offset = at_x >> ctx.sps->CtbLog2SizeY;
    const int other_x = 4 * other.column + ctu_offset * ctx.ctu.width, other_y = at_y < 0 ? 0 : 4 * other.row;

    // Of the CTU row above only the motion of the last subblocks is kept.
    vvrix_control_points points = {};
    // The bottom-left and bottom-right subblocks serve as the two control points, for a width of
    // 16 those in cells 0 and 3. They lie on the CTU's upper edge, hence other_y = 0, and two
    // points only carry a four-parameter model.
    if (at_y < 0) {
        const vvrix_cu_info* row = ctx.row_above + other_x / 4;
        points = {{row[0].motion.mv[list], row[(1 << other.shape.log2_width) / 4 - 1].motion.mv[list]}};
    } else {
        // Same indices as in vvrix_derive_affine_subblock_mvs, which fills this. The parity of the
        // CTU column keeps the CTU to the left readable next to the current one; rows and columns
        // count 4 samples, the entries 8.
        points =
            ctx.control_points[(ctx.place.column + ctu_offset) & 1][other.row / 2][other.column / 2][list];
    }
    const vvrix_affine_model model(points, at_y >= 0 && other.six_parameters, other.shape.log2_width,
                                   other.shape.log2_height);
    const int x = area.x - other_x, y = area.y - other_y;
    // All three corners are worked out whatever the neighbour's model, so a CU that takes over
    // six_parameters has its third point even from a neighbour above the CTU.
    return {{model.at(x, y), model.at(x + area.width, y), model.at(x, y + area.height)}};
}

// H.266 8.5.5.2. Each step counts the index down by its candidates, and returns true once it has given the CU
// the one that is asked for.
class SubblockMerge {
public:
    SubblockMerge(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, int index)
        : mCtx(ctx), mCu(cu), mArea(cu.area), mNeighbours(ctx, cu.area, true), mIndex(index) {}

    // The order of the steps is the order of the list. With index 2, a temporal candidate lowers
    // it to 1 and an affine left neighbour to 0, so an affine neighbour above is taken. An index
    // beyond the last candidate ends in zero vectors on reference 0.
    void derive() {
        if (take_temporal()) return;
        mCu.inter.kind = kAffine;
        if (mCtx.sps->sps_affine_enabled_flag && (take_inherited() || take_constructed())) return;
        mCu.motion = {.ref_idx = {0, int8_t(mCtx.is_b_slice() ? 0 : -1)}};
        mCu.control_points[0] = mCu.control_points[1] = {};
    }

private:
    // In whole samples: the motion of the left neighbour, if that points into the collocated picture.
    vvrix_mv temporal_shift() const {
        // The shift by 4 turns sixteenths of a sample into whole ones: 48 becomes 3. List 0 is
        // asked first, and without a match the shift is zero.
        const vvrix_cu_info* left = mNeighbours.at(kA1);
        for (int list = 0; left && list < 2; ++list)
            if (left->motion.uses(list) &&
                mCtx.slice->ref_list[list][left->motion.ref_idx[list]].poc == mCtx.slice->col_pic->poc)
                return vvrix_round_mv_shift(left->motion.mv[list], 4);
        return {};
    }

    bool take_temporal() {
        // temporal_shift() and the derivation after it read col_pic, so this must come first.
        if (!mCtx.sps->sps_sbtmvp_enabled_flag || !mCtx.slice->col_pic) return false;
        const vvrix_mv shift = temporal_shift();
        const vvrix_motion centre = vvrix_derive_sbtmvp_motion(mCtx, mArea.x + mArea.width / 2 + shift.x,
                                                               mArea.y + mArea.height / 2 + shift.y);
        // An empty centre means that there is no such candidate, and the short circuit then leaves
        // the index alone.
        if (centre.is_empty() || mIndex-- > 0) return false;
        mCu.inter.kind = kSubblockTemporal;
        // Must precede the spreading, which falls back on cu.motion for subblocks without motion
        // of their own.
        mCu.motion = centre;
        vvrix_spread_sbtmvp_motion(mCtx, mCu, shift);
        return true;
    }

    bool take_inherited() {
        for (const Positions group : kInheritedFrom)
            for (const Position position : group) {
                const vvrix_cu_info* other = mNeighbours.at(position);
                if (!other || other->traits.kind != kAffine) continue;
                // Leaves the group, not the search: once a neighbour has counted, the others of
                // its side are not considered.
                if (mIndex-- > 0) break;
                mCu.motion = other->motion;
                mCu.inter.six_parameters = other->traits.six_parameters;
                for (int list = 0; list < 2; ++list)
                    if (other->motion.uses(list))
                        mCu.control_points[list] = inherit(mCtx, mArea, mNeighbours, position, list);
                return true;
            }
        return false;
    }

    // H.266 8.5.5.6. Corner 3, the bottom-right one, is temporal.
    bool take_constructed() {
        vvrix_motion corners[4];
        // The first neighbour present settles the corner, even if its references later match no
        // other corner.
        for (int corner = 0; corner < 3; ++corner)
            for (const Position position : kCorners[corner])
                if (const vvrix_cu_info* other = mNeighbours.at(position)) {
                    corners[corner] = other->motion;
                    break;
                }
        const bool six_parameters = mCtx.sps->sps_6param_affine_enabled_flag;
        // The temporal motion refers to index 0 in each list, so combinations with corner 3 need
        // the other two corners to use reference 0 as well.
        if (six_parameters) corners[3] = vvrix_derive_temporal_motion(mCtx, mArea, false);

        for (int i = six_parameters ? kCorners012 : kCorners01; i < kCombinationCount; ++i) {
            const vvrix_motion &a = corners[kCombinations[i][0]], &b = corners[kCombinations[i][1]],
                               &c = corners[kCombinations[i][2]];
            vvrix_motion motion;
            // A list survives if all three corners share its reference index. Corners with indices
            // {0, 1}, {0, 2} and {0, 1} leave list 0 alone, and a combination with no list left
            // does not use up the index.
            for (int list = 0; list < 2; ++list)
                if (a.ref_idx[list] == b.ref_idx[list] && a.ref_idx[list] == c.ref_idx[list])
                    motion.ref_idx[list] = a.ref_idx[list];
            if (motion.is_empty() || mIndex-- > 0) continue;
            if (motion.is_bi()) motion.weight_offset = a.weight_offset;
            mCu.motion = motion;
            mCu.inter.six_parameters = i < kCorners01;
            for (int list = 0; list < 2; ++list)
                mCu.control_points[list] = construct(i, a.mv[list], b.mv[list], c.mv[list]);
            return true;
        }
        return false;
    }

    // Returns top-left, top-right and bottom-left. A missing corner follows from the parallelogram
    // of the others: for kCorners013, a = (0, 0), b = (16, 0) and c = (24, 8) give (8, 8) at the
    // bottom left.
    vvrix_control_points construct(int combination, vvrix_mv a, vvrix_mv b, vvrix_mv c) const {
        switch (combination) {
            case kCorners013:
                return {{a, b, vvrix_clip_mv(c + a - b)}};
            case kCorners023:
                return {{a, vvrix_clip_mv(c + a - b), b}};
            case kCorners123:
                return {{vvrix_clip_mv(a + b - c), a, b}};
            case kCorners02: {
                constexpr int kShift = 7, kUnit = 1 << kShift;
                // Turns the change down the left side by 90 degrees and scales it to the width.
                // For 16x8 with a = (0, 0) and b = (4, 8), the factor is 256, turned is (2048,
                // -1024), and the top-right vector becomes (16, -8).
                const vvrix_mv turned = vvrix_mv{b.y - a.y, a.x - b.x} * (kUnit * mArea.width / mArea.height);
                return {{a, vvrix_clip_mv(vvrix_round_mv_shift(a * kUnit + turned, kShift))}};
            }
            default:
                return {{a, b, c}};
        }
    }

    vvrix_ctu_context& mCtx;
    vvrix_coding_unit& mCu;
    const vvrix_area& mArea;
    const vvrix_spatial_neighbours mNeighbours;
    // Candidates still to be passed over; the one that meets 0 is taken.
    int mIndex;
};

// H.266 8.5.5.7 and 8.5.5.8, before the rounding.
vvrix_control_points affine_predictor(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu,
                                      const vvrix_motion_target& target, int index) {
    const vvrix_spatial_neighbours neighbours(ctx, cu.area, false);
    for (const Positions group : kInheritedFrom)
        for (const Position position : group) {
            const vvrix_cu_info* other = neighbours.at(position);
            // Unlike in merging, a neighbour must also refer to the target picture. One that does
            // not is passed over, and the next of its group gets its chance.
            const int list = other && other->traits.kind == kAffine ? target.list_in(ctx, other->motion) : -1;
            if (list < 0) continue;
            if (index-- == 0) return inherit(ctx, cu.area, neighbours, position, list);
            break;
        }

    std::optional<vvrix_mv> corners[3];
    for (int corner = 0; corner < 3; ++corner)
        for (const Position position : kCorners[corner]) {
            const vvrix_cu_info* other = neighbours.at(position);
            const int list = other ? target.list_in(ctx, other->motion) : -1;
            // Keeps the first match; later neighbours of the corner change nothing.
            if (list >= 0 && !corners[corner]) corners[corner] = other->motion.mv[list];
        }
    // The index is counted down only if the set is complete, so cu.inter.six_parameters has to be
    // known before the call.
    if (corners[0] && corners[1] && (corners[2] || !cu.inter.six_parameters) && index-- == 0)
        return {{*corners[0], *corners[1], corners[2].value_or(vvrix_mv{})}};
    // Pure translations: one vector for all three corners. Absent ones take no place in the list.
    for (const auto& mv : {corners[2], corners[1], corners[0],
                           vvrix_derive_temporal_mv(ctx, cu.area, target.list, target.ref_idx)})
        if (mv && index-- == 0) return {{*mv, *mv, *mv}};
    return {};
}

// Subblocks that spread too far would need too many reference samples (H.266 8.5.5.9).
bool needs_fallback(const vvrix_affine_model& model, bool is_bi) {
    constexpr int kFractionBits = 11, kSample = 1 << kFractionBits, kFilterExtra = 9;
    constexpr int kMostSamplesOfBi = 15 * 15, kMostSamplesOfUni = 15 * 11;
    // How far the reference position moves over 4 columns, and below over 4 rows, in 1/2048 of a
    // sample. The added kSample is the step of the subblock itself.
    const vvrix_mv across = (model.per_column + vvrix_mv{kSample, 0}) * 4;
    const vvrix_mv down = (model.per_row + vvrix_mv{0, kSample}) * 4;
    const auto samples = [](int width, int height) {
        return int64_t{(width >> kFractionBits) + kFilterExtra} * ((height >> kFractionBits) + kFilterExtra);
    };
    // The corners of the displaced subblock span |across| + |down| along each axis. Without any
    // gradient that is (4 + 9) * (4 + 9) = 169, which passes; at double scale it is 17 * 17 = 289,
    // which exceeds 225.
    if (is_bi)
        return samples(std::abs(across.x) + std::abs(down.x), std::abs(across.y) + std::abs(down.y)) >
               kMostSamplesOfBi;
    return samples(std::abs(across.x), std::abs(across.y)) > kMostSamplesOfUni ||
           samples(std::abs(down.x), std::abs(down.y)) > kMostSamplesOfUni;
}

}  // namespace

// A subblock-temporal result is already in the grid afterwards; an affine one still needs
// vvrix_derive_affine_subblock_mvs.
void vvrix_derive_affine_merge_mv(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, int index) {
    SubblockMerge(ctx, cu, index).derive();
}

vvrix_control_points vvrix_derive_affine_amvp_mv(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu,
                                                 const vvrix_motion_target& target, int index) {
    vvrix_control_points points = affine_predictor(ctx, cu, target, index);
    for (vvrix_mv& mv : points.at) mv = vvrix_round_mv(mv, target.precision_shift);
    return points;
}

// Needs the final motion and control points of the CU. What it stores is what inherit() reads for
// later CUs.
void vvrix_derive_affine_subblock_mvs(vvrix_ctu_context& ctx, vvrix_coding_unit& cu) {
    const vvrix_area area = cu.area;
    // Sets the reference indices in every cell first; the loops below then replace the vectors of
    // the lists in use.
    ctx.grid.change(area, [motion = cu.motion](vvrix_cu_info& info) { info.motion = motion; });
    for (int list = 0; list < 2; ++list) {
        cu.inter.uniform[list] = true;
        if (!cu.motion.uses(list)) continue;
        // Stored ahead of the fallback, so that neighbours inherit the true model even where this
        // CU is predicted with one vector.
        ctx.control_points[ctx.place.column & 1][area.y / 8][area.x / 8][list] = cu.control_points[list];
        vvrix_affine_model model = cu.affine_model(list);
        cu.motion.mv[list] = model.at(area.width / 2, area.height / 2);
        cu.inter.uniform[list] = (model.per_column == vvrix_mv{} && model.per_row == vvrix_mv{}) ||
                                 needs_fallback(model, cu.motion.is_bi());
        // Two equal points make a model without gradient, which gives the centre's vector
        // everywhere.
        if (cu.inter.uniform[list])
            model = vvrix_affine_model({{cu.motion.mv[list], cu.motion.mv[list]}}, false, 0, 0);
        for (int y = 0; y < area.height; y += 4) {
            vvrix_cu_info* row = &ctx.grid.at(area.x, area.y + y);
            // Each 4x4 cell takes the model's value at its centre: 2, 6, 10 and so on.
            for (int x = 0; x < area.width; x += 4) row[x / 4].motion.mv[list] = model.at(x + 2, y + 2);
        }
    }
}
