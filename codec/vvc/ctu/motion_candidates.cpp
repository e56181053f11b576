/*
 * Derives motion for inter and IBC blocks from spatial neighbours, temporal motion, histories of
 * recent motion and zero vectors. Candidates are visited in a fixed order up to the requested
 * index, so the order, the duplicate checks and the skipped positions decide the result as much as
 * the vectors do. Merge and GPM build a temporary list, AMVP and IBC count the index down instead,
 * and MMVD offsets a motion it is given. The context's neighbours and histories must be current
 * for the block; GPM also writes the coding unit and the motion grid.
 */
#include "codec/vvc/ctu/motion_candidates.h"

namespace {

using enum vvrix_spatial_neighbours::Position;

// Leaves out 4x8 and 8x4 blocks, which have exactly 32 samples.
bool may_use_temporal_motion(const vvrix_area& area) { return area.width * area.height > 32; }

// H.266 8.5.2.2 to 8.5.2.6.
class MergeList {
public:
    MergeList(const vvrix_ctu_context& ctx, const vvrix_area& area, int last_index)
        : mCtx(ctx), mLastIndex(last_index) {
        // The first source to fill last_index ends the chain, as || skips the rest. Only indices
        // up to last_index may be read afterwards, and it must not exceed 5, the last place in
        // mCandidates.
        const bool is_long_enough = add_spatial(area) || add_temporal(area) || add_history() || add_average();
        if (!is_long_enough) add_zeros();
    }

    const vvrix_motion& operator[](int index) const { return mCandidates[index]; }

private:
    // Those with a result tell whether the list is long enough.
    bool add(const vvrix_motion& motion) {
        mCandidates[mCount++] = motion;
        return mCount > mLastIndex;
    }

    bool add_unless_like(const vvrix_motion& motion, const vvrix_cu_info* first,
                         const vvrix_cu_info* second = nullptr) {
        // A null neighbour counts as different. Weights and the half-sample filter are not
        // compared, so motions that differ only in those are duplicates.
        if ((first && first->motion.moves_like(motion)) || (second && second->motion.moves_like(motion)))
            return false;
        return add(motion);
    }

    bool add_spatial(const vvrix_area& area) {
        const vvrix_spatial_neighbours neighbours(mCtx, area, true);
        // mAbove and mLeft are kept even if their motion is not added, because later checks and
        // add_history compare with them. Only the pairs tested here count: B0 may repeat the
        // motion of A1, and a further check would shift the indices that follow.
        if ((mAbove = neighbours.at(kB1)) && add(mAbove->motion)) return true;
        if ((mLeft = neighbours.at(kA1)) && add_unless_like(mLeft->motion, mAbove)) return true;
        if (const auto* b0 = neighbours.at(kB0); b0 && add_unless_like(b0->motion, mAbove)) return true;
        if (const auto* a0 = neighbours.at(kA0); a0 && add_unless_like(a0->motion, mLeft)) return true;
        // B2 only fills in when one of the four before it is missing or a duplicate.
        const auto* b2 = mCount < 4 ? neighbours.at(kB2) : nullptr;
        return b2 && add_unless_like(b2->motion, mLeft, mAbove);
    }

    bool add_temporal(const vvrix_area& area) {
        if (!may_use_temporal_motion(area)) return false;
        const vvrix_motion motion = vvrix_derive_temporal_motion(mCtx, area);
        return !motion.is_empty() && add(motion);
    }

    bool add_history() {
        // Stops one place short of the full list, at five entries when MaxNumMergeCand is 6, which
        // leaves room for the average. Only the two newest entries are checked, and only against
        // left and above.
        for (int age = 0; age < mCtx.history.count && mCount < mCtx.sps->MaxNumMergeCand - 1; ++age) {
            const vvrix_motion& motion = mCtx.history.newest(age);
            if (age < 2 ? add_unless_like(motion, mLeft, mAbove) : add(motion)) return true;
        }
        return false;
    }

    bool add_average() {
        if (mCount < 2) return false;
        const vvrix_motion &first = mCandidates[0], &second = mCandidates[1];
        vvrix_motion average;
        for (int list = 0; list < 2; ++list) {
            // If both candidates use the list, the reference of the first is kept even when the
            // second has another, and half the sum is rounded towards zero: 5 and 8 give 6.
            average.take_list(list, first.uses(list) ? first : second);
            if (first.uses(list) && second.uses(list))
                average.mv[list] = vvrix_round_mv_shift(first.mv[list] + second.mv[list], 1);
        }
        average.half_sample_filter = first.half_sample_filter && second.half_sample_filter;
        return add(average);
    }

    void add_zeros() {
        const int* active = mCtx.slice->NumRefIdxActive;
        const int references = mCtx.is_b_slice() ? std::min(active[0], active[1]) : active[0];
        // The reference index counts up and then stays 0, so two references give 0, 1, 0, 0. In B
        // slices it must be valid in both lists, hence the smaller count. The loop ends when add
        // reports a long enough list.
        for (int i = 0;; ++i) {
            const int8_t ref_idx = i < references ? i : 0;
            if (add({.ref_idx = {ref_idx, mCtx.is_b_slice() ? ref_idx : int8_t{-1}}})) return;
        }
    }

    const vvrix_ctu_context& mCtx;
    const int mLastIndex;
    const vvrix_cu_info *mLeft = nullptr, *mAbove = nullptr;
    int mCount = 0;
    vvrix_motion mCandidates[6];
};

// One list of a merge candidate, by the parity of its index.
vvrix_motion gpm_motion(const MergeList& candidates, int index) {
    // Index 3 prefers list 1 and falls back on list 0. The result has a single list, with default
    // weight and filter.
    const int list = candidates[index].uses(index & 1) ? index & 1 : 1 - (index & 1);
    vvrix_motion motion;
    motion.take_list(list, candidates[index]);
    return motion;
}

std::optional<vvrix_mv> spatial_predictor(const vvrix_ctu_context& ctx, const vvrix_motion_target& target,
                                          std::initializer_list<const vvrix_cu_info*> neighbours) {
    // The first neighbour with a fitting list wins. Rounding happens here so that the caller
    // compares vectors at the precision it returns.
    for (const vvrix_cu_info* neighbour : neighbours)
        if (const int list = neighbour ? target.list_in(ctx, neighbour->motion) : -1; list >= 0)
            return vvrix_round_mv(neighbour->motion.mv[list], target.precision_shift);
    return {};
}

}  // namespace

vvrix_gpm_line::vvrix_gpm_line(int partition, int width, int height) {
    static constexpr uint8_t kAngles[64] = {0,  0,  2,  2,  2,  2,  3,  3,  3,  3,  4,  4,  4,  4,  5,  5,
                                            5,  5,  8,  8,  11, 11, 11, 11, 12, 12, 12, 12, 13, 13, 13, 13,
                                            14, 14, 14, 14, 16, 16, 18, 18, 18, 19, 19, 19, 20, 20, 20, 21,
                                            21, 21, 24, 24, 27, 27, 27, 28, 28, 28, 29, 29, 29, 30, 30, 30};
    static constexpr uint8_t kDistances[64] = {
        1, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3, 1, 3, 0, 1, 2, 3, 0, 1, 2, 3, 0, 1, 2, 3,
        0, 1, 2, 3, 1, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 1, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3, 1, 2, 3};
    static constexpr int8_t kDisplacements[32] = {8,  8,  8,  8,  4,  4,  2,  1,  0,  -1, -2,
                                                  -4, -4, -8, -8, -8, -8, -8, -8, -8, -4, -4,
                                                  -2, -1, 0,  1,  2,  4,  4,  8,  8,  8};
    const int angle = kAngles[partition];
    const int eighths = angle < 16 ? kDistances[partition] : -kDistances[partition];
    // The line is shifted from the block's centre along one axis only: horizontally for angles 0
    // and 16, vertically for 8 and 24, and by the block's shape otherwise.
    const bool moved_vertically = angle % 16 == 8 || (angle % 16 != 0 && height >= width);
    const int offset_x = -width / 2 + (moved_vertically ? 0 : eighths * width / 8);
    const int offset_y = -height / 2 + (moved_vertically ? eighths * height / 8 : 0);
    // Negates both steps and, through them, origin, which exchanges the two sides.
    const int sign = angle >= 13 && angle <= 27 ? -1 : 1;
    step_x = sign * kDisplacements[angle];
    step_y = sign * kDisplacements[(angle + 8) % 32];
    // Partition 0 of a 16x16 block has angle 0 and distance 1, so offset_x is -8 + 2 = -6, the
    // steps are 8 and 0, and origin is 2 * -48 = -96.
    origin = 2 * (offset_x * step_x + offset_y * step_y);
}

void vvrix_motion_history::add(const vvrix_motion& motion) {
    // Ends at an equal entry, or at count without one; then a full history gives up its oldest
    // entry and a shorter one grows. Adding b to a, b, c leaves a, c, b, so the newest is last and
    // no motion is held twice.
    int dropped = 0;
    while (dropped < count && !entries[dropped].moves_like(motion)) ++dropped;
    if (dropped == kCapacity) dropped = 0;
    if (dropped == count) ++count;
    for (int i = 0; i < kCapacity - 1; ++i)
        if (i >= dropped) entries[i] = entries[i + 1];
    entries[count - 1] = motion;
}

vvrix_motion vvrix_derive_merge_mv(const vvrix_ctu_context& ctx, const vvrix_area& area, int index) {
    return MergeList(ctx, area, index)[index];
}

vvrix_motion vvrix_derive_mmvd_mv(const vvrix_ctu_context& ctx, vvrix_motion base, int distance_idx,
                                  int direction_idx) {
    constexpr vvrix_mv kDirections[] = {{1, 0}, {-1, 0}, {0, 1}, {0, -1}};
    // In 1/16 samples: distance_idx 2 gives 4 << 2 = 16, one whole sample, or four samples with
    // the flag.
    const vvrix_mv offset =
        kDirections[direction_idx] * ((ctx.slice->ph->ph_mmvd_fullpel_only_flag ? 16 : 4) << distance_idx);
    // The offset is meant for the farther reference.
    const int distances[2] = {ctx.distance(0, base.ref_idx[0]), ctx.distance(1, base.ref_idx[1])};
    // A tie goes to list 0. When only one list is used, the other has to come out nearer, or the
    // offset would miss the vector in use.
    const int far = std::abs(distances[1]) > std::abs(distances[0]), near = 1 - far;
    base.mv[far] = vvrix_clip_mv(base.mv[far] + offset);
    if (!base.is_bi()) return base;

    const auto& lists = ctx.slice->ref_list;
    vvrix_mv scaled = (distances[0] > 0) == (distances[1] > 0) ? offset : -offset;
    // Distances that differ also mean that the farther one is not 0, which vvrix_scale_mv divides
    // by. With distances 2 and -4, an offset of 16 in list 1 becomes -8 in list 0.
    if (distances[0] != distances[1] && !lists[0][base.ref_idx[0]].is_long_term &&
        !lists[1][base.ref_idx[1]].is_long_term)
        scaled = vvrix_scale_mv(offset, distances[far], distances[near]);
    base.mv[near] = vvrix_clip_mv(base.mv[near] + scaled);
    return base;
}

void vvrix_derive_gpm_merge_mv(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, int first_index,
                               int second_index) {
    const vvrix_area& area = cu.area;
    // One list up to the larger index serves both lookups.
    const MergeList candidates(ctx, area, std::max(first_index, second_index));
    const vvrix_motion first = cu.motion = gpm_motion(candidates, first_index);
    const vvrix_motion second = cu.second_gpm_motion = gpm_motion(candidates, second_index);
    vvrix_motion both = second;
    // Motions from different lists combine into a bi-predictive one. From the same list they
    // cannot, and the second stands for the blended zone.
    if (first.uses(0) != second.uses(0)) both.take_list(first.uses(1), first);

    constexpr int kBlendedDistance = 32;
    const vvrix_gpm_line line(cu.inter.gpm_partition, area.width, area.height);
    for (int y = 0; y < area.height; y += 4)
        for (int x = 0; x < area.width; x += 4) {
            // Measured near the middle of the 4x4 unit in doubled coordinates, as 2 * x + 5 is 2 *
            // (x + 2) + 1.
            const int distance = line.distance(2 * x + 5, 2 * y + 5);
            const vvrix_motion& of_side = distance > 0 ? first : second;
            ctx.grid.at(area.x + x, area.y + y).motion =
                std::abs(distance) < kBlendedDistance ? both : of_side;
        }
}

vvrix_mv vvrix_derive_amvp_mv(const vvrix_ctu_context& ctx, const vvrix_area& area,
                              const vvrix_motion_target& target, int index) {
    const vvrix_spatial_neighbours near(ctx, area, false);
    const auto left = spatial_predictor(ctx, target, {near.at(kA0), near.at(kA1)});
    // The index goes down only for candidates that exist, because && tests that first. With no
    // left vector, index 0 therefore means the one above.
    if (left && index-- == 0) return *left;
    const auto above = spatial_predictor(ctx, target, {near.at(kB0), near.at(kB1), near.at(kB2)});
    // Both are already rounded, so vectors that differ only below the target's precision count as
    // equal.
    if (above && above != left && index-- == 0) return *above;

    if (may_use_temporal_motion(area))
        if (const auto temporal = vvrix_derive_temporal_mv(ctx, area, target.list, target.ref_idx);
            temporal && index-- == 0)
            return vvrix_round_mv(*temporal, target.precision_shift);

    // The oldest entries are at the front of the history. Either list will do if its reference is
    // as far away as the target's, and duplicates are not checked.
    constexpr int kOldestEntries = 4;
    for (const vvrix_motion& motion :
         std::span(ctx.history.entries, std::min(ctx.history.count, kOldestEntries)))
        for (const int list : {target.list, 1 - target.list})
            if (ctx.distance(list, motion.ref_idx[list]) == ctx.distance(target.list, target.ref_idx) &&
                index-- == 0)
                return vvrix_round_mv(motion.mv[list], target.precision_shift);
    return {};
}

vvrix_mv vvrix_derive_ibc_bv(const vvrix_ctu_context& ctx, const vvrix_area& area, int index) {
    const vvrix_spatial_neighbours neighbours(ctx, area, false);
    const auto vector_at = [&](vvrix_spatial_neighbours::Position position) -> std::optional<vvrix_mv> {
        // Blocks of 16 samples, such as 4x4, take their candidates from the history alone.
        const vvrix_cu_info* info =
            area.width * area.height > 16 ? neighbours.at(position, kModeIbc) : nullptr;
        return info ? std::optional(info->motion.mv[0]) : std::nullopt;
    };
    const auto left = vector_at(kA1), above = vector_at(kB1);
    if (left && index-- == 0) return *left;
    if (above && above != left && index-- == 0) return *above;
    for (int age = 0; age < ctx.ibc_history.count; ++age) {
        const vvrix_mv vector = ctx.ibc_history.newest(age).mv[0];
        // Only the newest entry is compared with the neighbours. If it, left and above are all
        // equal, index 1 lands on the second newest entry.
        if ((age > 0 || (vector != left && vector != above)) && index-- == 0) return vector;
    }
    return {};
}
