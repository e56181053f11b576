// Motion vector prediction: the merge list and the predictors of explicit motion (H.265 8.5.3.2).
#include <algorithm>
#include <cstdlib>

#include "codec/hevc/ctu.h"
#include "codec/hevc/z_scan.h"

namespace {

// Derives the motion of a prediction unit from motion that is already decoded. The merge function
// takes over a complete candidate, while the other finds a predictor for one vector of one list.
// Both ask NEIGHBOURS which positions are available, read these through read_motion, and turn to
// the collocated picture when the neighbours do not fill the wanted place. They leave the context
// unchanged, so the caller must store each unit's motion before it asks for the next. A nonzero
// result means that the collocated picture could not be used.
struct BLOCK {
    int x, y, width, height;
};

// Reads the motion at a position that is known to be decoded. False for intra blocks.
bool read_motion(const HEVRIX_CONTEXT* context, int x, int y, PU_MOTION* motion) {
    const int size = 1 << context->log2_cb_size;
    // Inside the current coding unit the parts decoded so far are in pu_motion. The index has the
    // column in bit 0 and the row in bit 1: with splits at x = 40 and y = 40, position (39, 41) is
    // part 2.
    if (x >= context->cu_x && y >= context->cu_y && x < context->cu_x + size && y < context->cu_y + size) {
        // The grid gets the coding unit only when it is complete.
        *motion = context->pu_motion[(x >= context->pu_split_x) + 2 * (y >= context->pu_split_y)];
        return true;
    }
    // The grid has one entry per 4x4 luma samples, so position (21, 9) is in row 2, column 5.
    const PRED_INFO_UNIT& unit = context->pred_info_grid[(y >> 2) * context->grid_stride + (x >> 2)];
    if (!(unit.info & PRED_INFO_INTER)) return false;
    motion->mv[0] = unit.mv_l0;
    motion->mv[1] = unit.mv_l1;
    // A list that is not used gets index -1, which the candidate code tests before it looks at the
    // vector.
    motion->ref_idx[0] =
        static_cast<int8_t>(unit.info & PRED_INFO_PRED_L0 ? pred_info_ref_idx(unit.info, 0) : -1);
    motion->ref_idx[1] =
        static_cast<int8_t>(unit.info & PRED_INFO_PRED_L1 ? pred_info_ref_idx(unit.info, 1) : -1);
    return true;
}

// Which of a block's neighbours are decoded already (H.265 6.4.2); the prediction mode is not considered.
class NEIGHBOURS {
public:
    // Keeps a reference to the block, which has to outlive this object. The masks rely on a CTU
    // size that is a power of two.
    NEIGHBOURS(const HEVRIX_CONTEXT* context, const BLOCK& block)
        : mContext(context),
          mBlock(block),
          mX(block.x & (context->CtbSizeY - 1)),
          mY(block.y & (context->CtbSizeY - 1)) {}

    // Away from the CTU's left edge the neighbour is in the same CTU and precedes the block. At
    // the edge the flag of the CTU to the left decides.
    bool left() const { return mX || mContext->ctu_avail_flags & CTU_LEFT; }
    bool above() const { return mY || mContext->ctu_avail_flags & CTU_ABOVE; }
    // The corner lies in the same CTU or the one above if mX is not 0, in the left CTU if just mY
    // is not 0, and otherwise in the CTU diagonally above.
    bool above_left() const {
        return mX ? above() : mY ? left() : (mContext->ctu_avail_flags & CTU_ABOVE_LEFT) != 0;
    }
    bool above_right() const {
        if (mBlock.x + mBlock.width >= mContext->pic_width) return false;
        // Becomes 0 when the block ends at the CTU's right edge.
        const int x = (mX + mBlock.width) & (mContext->CtbSizeY - 1);
        if (mY == 0) return mContext->ctu_avail_flags & (x ? CTU_ABOVE : CTU_ABOVE_RIGHT);
        // An x of 0 means the next CTU, which is not decoded yet. Otherwise the z-order decides:
        // for 8x8 blocks the one at (0, 8) may use (8, 7), but the one at (8, 8) may not use (16,
        // 7), which comes later.
        return x && z_scan(x, mY - 1) < z_scan(mX, mY);
    }
    bool below_left() const {
        if (mBlock.y + mBlock.height >= mContext->pic_height) return false;
        // Becomes 0 when the block ends at the CTU's bottom edge; what lies below belongs to a
        // later CTU row.
        const int y = (mY + mBlock.height) & (mContext->CtbSizeY - 1);
        // At the CTU's left edge the neighbour is in the CTU to the left, which is complete if
        // available, so no order has to be compared.
        return y && (mX == 0 ? left() : z_scan(mX - 1, y) < z_scan(mX, mY));
    }

private:
    const HEVRIX_CONTEXT* const mContext;
    const BLOCK& mBlock;
    const int mX, mY;  // inside the CTU
};

// H.265 equations 8-179 to 8-183. The distances are POC differences.
MOTION_VECTOR scale_mv(MOTION_VECTOR mv, int from, int to) {
    // From distance 4 to 2, tx is 16386 / 4 = 4096 and the factor (2 * 4096 + 32) >> 6 = 128,
    // where 256 stands for 1. A component of 20 becomes (2560 + 127) >> 8 = 10.
    const int td = std::clamp(from, -128, 127), tb = std::clamp(to, -128, 127);
    // Prevents a division by zero when both pictures have the same POC.
    if (td == 0) return {};
    const int tx = (16384 + (std::abs(td) >> 1)) / td;
    const int factor = std::clamp((tb * tx + 32) >> 6, -4096, 4095);
    const auto scale = [factor](int v) {
        // Adding 1 for negative products makes the rounding symmetric: with factor 128, -20
        // becomes (-2560 + 128) >> 8 = -10.
        const int product = factor * v;
        return static_cast<int16_t>(std::clamp((product + 127 + (product < 0)) >> 8, -32768, 32767));
    };
    return {scale(mv.x), scale(mv.y)};
}

// A reference picture that a vector is wanted for.
struct TARGET {
    int list;
    int poc;
    bool is_lt;

    // ref_idx is used as an index without a check, so it must name an entry of the current
    // picture's list.
    TARGET(const HEVRIX_CONTEXT* context, int list, int ref_idx)
        : list(list),
          poc(context->cur_pic->ref_poc[list][ref_idx]),
          is_lt(context->cur_pic->ref_is_lt[list][ref_idx]) {}
};

// --- Temporal candidates (H.265 8.5.3.2.8)

// The collocated picture, once it is decoded as far as the block needs it; null after logging why not.
DPB_PICTURE* collocated_picture(const HEVRIX_CONTEXT* context, const BLOCK& block, const char* caller) {
    const SLICE_HEADER& slice = *context->slice;
    // Only a B slice can choose list 1; other slices use list 0 whatever the flag holds.
    const int list = slice.slice_type == SLICE_B && !slice.collocated_from_l0_flag;
    DPB_PICTURE* const picture = context->cur_pic->ref_list[list][slice.collocated_ref_idx];
    if (!picture) {
        hevrix_log("hevrix_mv", HEVRIX_LOG_ERROR, context->log, "%s:%d, col_pic null", caller, 1);
        return nullptr;
    }
    const int column =
        std::min((block.x + block.width + 3) >> context->CtbLog2SizeY, context->PicWidthInCtbsY - 1);
    // The wait reaches a little beyond the block, as the preferred position is just below and
    // right of it, and is limited to the last row of the picture.
    const int line = std::min(block.y + block.height + 3, context->pic_height - 1);
    // The current picture is exempt, since its rows below this block are decoded only after it.
    if (picture != context->cur_pic && context->ref_progress_wait(picture, column, line, PROGRESS_FINAL)) {
        hevrix_log("hevrix_mv", HEVRIX_LOG_ERROR, context->log,
                   "%s:%d, col_pic(POC:%d) ctu_x:%d line:%d line is not available\n", caller, 2, picture->poc,
                   column, line);
        return nullptr;
    }
    return picture;
}

bool collocated_vector(const HEVRIX_CONTEXT* context, const DPB_PICTURE* picture, int x, int y,
                       const TARGET& target, MOTION_VECTOR* mv) {
    // Motion for later pictures is kept once per 16x16 luma samples.
    const PRED_INFO_UNIT& unit = picture->col_info_grid[(y >> 4) * context->col_grid_stride + (x >> 4)];
    const uint32_t lists = unit.info & PRED_INFO_INTER;
    if (!lists) return false;
    // When only one list was used, that list supplies the vector.
    int list = lists == PRED_INFO_PRED_L1;
    // With two vectors to choose from, NoBackwardPredFlag selects the list that is being
    // predicted. Otherwise the value of collocated_from_l0_flag is itself the list number, so a
    // flag of 1 takes list 1.
    if (lists == PRED_INFO_INTER)
        list = context->slice->NoBackwardPredFlag ? target.list : context->slice->collocated_from_l0_flag;

    const int ref_idx = pred_info_ref_idx(unit.info, list);
    // The reference POCs are stored per CTU, so the entry must come from the CTU that holds the
    // collocated position.
    const int ctb = (y >> context->CtbLog2SizeY) * context->PicWidthInCtbsY + (x >> context->CtbLog2SizeY);
    // A long-term and a short-term reference cannot stand in for each other, as POC distances mean
    // nothing for long-term ones.
    if (static_cast<bool>(picture->ctb_ref_is_lt[ctb][list][ref_idx]) != target.is_lt) return false;

    *mv = list ? unit.mv_l1 : unit.mv_l0;
    const int collocated_distance = picture->poc - picture->ctb_ref_poc[ctb][list][ref_idx];
    const int distance = context->cur_pic->poc - target.poc;
    // Long-term vectors are taken as they are. A short-term vector over distance 8 is halved for
    // distance 4.
    if (!target.is_lt && collocated_distance != distance) *mv = scale_mv(*mv, collocated_distance, distance);
    return true;
}

bool temporal_candidate(const HEVRIX_CONTEXT* context, const DPB_PICTURE* picture, const BLOCK& block,
                        const TARGET& target, MOTION_VECTOR* mv) {
    // Positions are rounded to the 16x16 cells whose motion is kept. The one below right must not lie in the
    // next CTU row.
    const int x = block.x + block.width, y = block.y + block.height;
    // With CTUs of 64, a 16x16 block at (32, 48) ends at y = 64, in the next row, so it goes
    // straight to the centre. The centre is also the fallback when the first position is intra or
    // does not fit the target.
    if (y >> context->CtbLog2SizeY == block.y >> context->CtbLog2SizeY && x < context->pic_width &&
        y < context->pic_height && collocated_vector(context, picture, x & ~15, y & ~15, target, mv))
        return true;
    return collocated_vector(context, picture, (block.x + (block.width >> 1)) & ~15,
                             (block.y + (block.height >> 1)) & ~15, target, mv);
}

// --- Merge list (H.265 8.5.3.2.2 to 8.5.3.2.5)

// Fills candidates up to the wanted one, or as many as there are, and returns their number.
int spatial_merge_candidates(const HEVRIX_CONTEXT* context, const BLOCK& block, int part_idx, int wanted,
                             PU_MOTION* candidates) {
    const NEIGHBOURS neighbours(context, block);
    const int level = context->pps->Log2ParMrgLevel;
    const auto read = [&](int x, int y, PU_MOTION* motion) {
        // Blocks in the same merge region do not see each other, so that their lists can be built
        // independently. At level 4 an 8x8 block at (24, 16) ignores its left neighbour at (23,
        // 23), but reads the one above at (31, 15).
        const bool is_parallel = x >> level == block.x >> level && y >> level == block.y >> level;
        return !is_parallel && read_motion(context, x, y, motion);
    };
    const int right = block.x + block.width, bottom = block.y + block.height;
    const int part_mode = context->part_mode;
    // The left neighbour of the second column is the first part of the same coding unit. Merging
    // with it would give both parts the same motion, as if there were no split. The same goes for
    // the upper neighbour of the second row.
    const bool is_second_column =
        part_idx == 1 && (part_mode == PART_Nx2N || part_mode == PART_nLx2N || part_mode == PART_nRx2N);
    const bool is_second_row =
        part_idx == 1 && (part_mode == PART_2NxN || part_mode == PART_2NxnU || part_mode == PART_2NxnD);

    int count = 0;
    PU_MOTION a1, b1, other;
    const bool has_a1 = !is_second_column && neighbours.left() && read(block.x - 1, bottom - 1, &a1);
    if (has_a1) {
        candidates[count++] = a1;
        // Once count exceeds the wanted index, that entry is final and the remaining neighbours
        // need not be read.
        if (count > wanted) return count;
    }
    // has_b1 remains true if b1 turns out to be a duplicate, because later neighbours are still
    // compared with it.
    const bool has_b1 = !is_second_row && neighbours.above() && read(right - 1, block.y - 1, &b1);
    if (has_b1 && !(has_a1 && a1 == b1)) {
        candidates[count++] = b1;
        if (count > wanted) return count;
    }
    // Duplicates are sought only among particular earlier neighbours, here b1 and below a1, so
    // equal entries can remain. Comparing more would shift the indices that the stream refers to.
    if (neighbours.above_right() && read(right, block.y - 1, &other) && !(has_b1 && b1 == other)) {
        candidates[count++] = other;
        if (count > wanted) return count;
    }
    if (neighbours.below_left() && read(block.x - 1, bottom, &other) && !(has_a1 && a1 == other)) {
        candidates[count++] = other;
        if (count > wanted) return count;
    }
    // The corner is a substitute: it is considered only if one of the four others is missing or
    // was dropped.
    if (count < 4 && neighbours.above_left() && read(block.x - 1, block.y - 1, &other) &&
        !(has_a1 && a1 == other) && !(has_b1 && b1 == other))
        candidates[count++] = other;
    return count;
}

int combined_merge_candidates(const HEVRIX_CONTEXT* context, int count, int wanted, PU_MOTION* candidates) {
    constexpr uint8_t pairs[12][2] = {{0, 1}, {1, 0}, {0, 2}, {2, 0}, {1, 2}, {2, 1},
                                      {0, 3}, {3, 0}, {1, 3}, {3, 1}, {2, 3}, {3, 2}};
    const DPB_PICTURE& picture = *context->cur_pic;
    // Fixed before the loop adds entries, so only the original candidates are paired. Three
    // candidates give 6 pairs, which are exactly the ones with indices below 3; one candidate
    // gives none.
    const int num_pairs = std::min(count * (count - 1), 12);
    for (int i = 0; i < num_pairs && count <= wanted; ++i) {
        const PU_MOTION& l0 = candidates[pairs[i][0]];
        const PU_MOTION& l1 = candidates[pairs[i][1]];
        // The first of the pair has to supply list 0 and the second list 1.
        if (l0.ref_idx[0] < 0 || l1.ref_idx[1] < 0) continue;
        // Two equal vectors into the same picture would predict the same block twice, so that pair
        // is skipped.
        if (picture.ref_poc[0][l0.ref_idx[0]] != picture.ref_poc[1][l1.ref_idx[1]] || l0.mv[0] != l1.mv[1])
            candidates[count++] = {{l0.mv[0], l1.mv[1]}, {l0.ref_idx[0], l1.ref_idx[1]}};
    }
    return count;
}

// --- Predictors of explicit motion (H.265 8.5.3.2.6 and 8.5.3.2.7)

// A neighbour's vector when it refers to the target picture.
bool matching_vector(const HEVRIX_CONTEXT* context, const PU_MOTION& motion, const TARGET& target,
                     MOTION_VECTOR* mv) {
    // The target's own list has priority, but the other list may contain the same picture, so the
    // comparison is by POC and not by index.
    for (const int list : {target.list, 1 - target.list}) {
        const int ref_idx = motion.ref_idx[list];
        if (ref_idx < 0 || context->cur_pic->ref_poc[list][ref_idx] != target.poc) continue;
        *mv = motion.mv[list];
        return true;
    }
    return false;
}

// A neighbour's vector, scaled to the distance of the target picture.
bool scaled_vector(const HEVRIX_CONTEXT* context, const PU_MOTION& motion, const TARGET& target,
                   MOTION_VECTOR* mv) {
    const DPB_PICTURE& picture = *context->cur_pic;
    for (const int list : {target.list, 1 - target.list}) {
        const int ref_idx = motion.ref_idx[list];
        // Any reference of the same kind will do, as long as both are long-term or both are
        // short-term.
        if (ref_idx < 0 || static_cast<bool>(picture.ref_is_lt[list][ref_idx]) != target.is_lt) continue;
        *mv = motion.mv[list];
        const int poc = picture.ref_poc[list][ref_idx];
        // With the current POC at 8, a neighbour pointing to 4 and a target of 6, the distance
        // goes from 4 to 2 and the vector is halved.
        if (!target.is_lt && poc != target.poc)
            *mv = scale_mv(*mv, picture.poc - poc, picture.poc - target.poc);
        return true;
    }
    return false;
}

// Neighbours on one side of the block, in the order in which they are asked for a predictor.
struct SIDE {
    PU_MOTION motion[3];
    int count = 0;

    void add(const HEVRIX_CONTEXT* context, bool is_available, int x, int y) {
        // The entry counts only if the neighbour is inter, so an intra neighbour's slot is reused
        // and the array has no gaps.
        if (is_available && read_motion(context, x, y, &motion[count])) ++count;
    }

    template <typename FIND>
    bool find(const HEVRIX_CONTEXT* context, const TARGET& target, MOTION_VECTOR* mv,
              FIND find_vector) const {
        // Tries every neighbour with one search before the caller starts another, so an exact
        // match further down beats a scaled vector from the first.
        for (int i = 0; i < count; ++i)
            if (find_vector(context, motion[i], target, mv)) return true;
        return false;
    }
};

}  // namespace

int qx_hevrix_decode_merge_mv(const HEVRIX_CONTEXT* context, int x, int y, int width, int height,
                              int part_idx, int merge_idx, PU_MOTION* motion) {
    BLOCK block = {x, y, width, height};
    if (context->pps->Log2ParMrgLevel > 2 && context->log2_cb_size == 3) {
        // The parts of an 8x8 coding unit share the list of the whole unit.
        block = {context->cu_x, context->cu_y, 8, 8};
        // The list is now that of an undivided unit, so the rule about second parts must not
        // apply.
        part_idx = 0;
    }
    const SLICE_HEADER& slice = *context->slice;
    const bool is_b = slice.slice_type == SLICE_B;
    PU_MOTION candidates[6];
    int count = spatial_merge_candidates(context, block, part_idx, merge_idx, candidates);

    // The collocated picture is needed, and waited for, only when the neighbours did not reach the
    // wanted index.
    if (count <= merge_idx && slice.slice_temporal_mvp_enabled_flag) {
        const DPB_PICTURE* const picture = collocated_picture(context, block, "qx_hevrix_decode_merge_mv");
        if (!picture) return 1;
        // Starts with both lists unused; each list that finds a vector then gets reference index
        // 0.
        PU_MOTION temporal = {{}, {-1, -1}};
        // is_b serves as the last list: P slices try list 0 alone, B slices try both
        // independently.
        for (int list = 0; list <= is_b; ++list)
            if (temporal_candidate(context, picture, block, TARGET(context, list, 0), &temporal.mv[list]))
                temporal.ref_idx[list] = 0;
        if (temporal.ref_idx[0] == 0 || temporal.ref_idx[1] == 0) candidates[count++] = temporal;
    }
    if (count <= merge_idx && is_b) count = combined_merge_candidates(context, count, merge_idx, candidates);
    if (count <= merge_idx) {
        // Zero vectors, each for the next reference picture.
        const int num_references = is_b ? std::min(slice.num_ref_idx_l0_active, slice.num_ref_idx_l1_active)
                                        : slice.num_ref_idx_l0_active;
        // With two candidates and two references, merge_idx 3 gets reference 1, while merge_idx 4
        // would need reference 2 and falls back to 0. For B slices the smaller list sets the
        // limit, as both lists use the same index.
        const int index = merge_idx - count < num_references ? merge_idx - count : 0;
        *motion = {{}, {static_cast<int8_t>(index), static_cast<int8_t>(is_b ? index : -1)}};
        return 0;
    }
    *motion = candidates[merge_idx];
    return 0;
}

// mvp_flag must be 0 or 1, as it indexes the two predictors. Only what the chosen one depends on
// is worked out.
int qx_hevrix_decode_mvp(const HEVRIX_CONTEXT* context, int x, int y, int width, int height, int list,
                         int ref_idx, int mvp_flag, MOTION_VECTOR* predictor) {
    const BLOCK block = {x, y, width, height};
    const TARGET target(context, list, ref_idx);
    const NEIGHBOURS neighbours(context, block);

    SIDE left;
    left.add(context, neighbours.below_left(), x - 1, y + height);
    left.add(context, neighbours.left(), x - 1, y + height - 1);
    MOTION_VECTOR a, b;
    // Both left neighbours are asked for an exact match before either may supply a scaled vector.
    bool has_a =
        left.find(context, target, &a, matching_vector) || left.find(context, target, &a, scaled_vector);
    // Predictor 0 is then settled, and the neighbours above cannot change it.
    if (has_a && mvp_flag == 0) {
        *predictor = a;
        return 0;
    }

    SIDE above;
    above.add(context, neighbours.above_right(), x + width, y - 1);
    above.add(context, neighbours.above(), x + width - 1, y - 1);
    above.add(context, neighbours.above_left(), x - 1, y - 1);
    bool has_b = above.find(context, target, &b, matching_vector);
    // A count of 0 means that no left neighbour has inter motion. An exact match from above then
    // takes the place of the left predictor, and the upper side is searched again with scaling
    // allowed. If there is a left neighbour, vectors from above are not scaled.
    if (left.count == 0) {
        if (has_b) {
            has_a = true;
            a = b;
        }
        has_b = above.find(context, target, &b, scaled_vector);
    }

    MOTION_VECTOR predictors[2] = {};
    int count = 0;
    if (has_a) predictors[count++] = a;
    // An equal second vector is dropped, which makes room for the temporal one.
    if (has_b && !(has_a && a == b)) predictors[count++] = b;
    // If no neighbour gave a vector and mvp_flag is 1, the temporal vector goes into slot 0 and
    // the result is the zero vector in slot 1.
    if (count <= mvp_flag && context->slice->slice_temporal_mvp_enabled_flag) {
        const DPB_PICTURE* const picture = collocated_picture(context, block, "qx_hevrix_decode_mvp");
        if (!picture) return 1;
        if (!temporal_candidate(context, picture, block, target, &predictors[count])) predictors[count] = {};
    }
    *predictor = predictors[mvp_flag];
    return 0;
}
