// coding_tree() and the start of coding_unit() (H.266 7.3.11.3 to 7.3.11.5).
#include "codec/vvc/api/log.h"
#include "codec/vvc/ctu/ctu_context.h"

namespace {

// Also used as a set.
enum Split {
    kNoSplit = 0,
    // Has to be 1, because decode_split adds splits & kQuad to a count of splits.
    kQuad = 1,
    kBinaryHorizontal = 2,
    kBinaryVertical = 4,
    kTernaryHorizontal = 8,
    kTernaryVertical = 16,

    kBinary = kBinaryHorizontal | kBinaryVertical,
    kTernary = kTernaryHorizontal | kTernaryVertical,
    kAnyHorizontal = kBinaryHorizontal | kTernaryHorizontal,
    kAnyVertical = kBinaryVertical | kTernaryVertical,
};

// Once a node has one of the last two, its whole subtree keeps it, since decode_node only decides
// while the modes are kAllModes.
enum ModeType : uint8_t { kAllModes, kInterOnly, kIntraOnly };

// With separate trees, CCLM depends on the first two splits of the chroma tree's 64x64 node (H.266 8.4.4).
enum CclmState : uint8_t { kCclmAllowed, kCclmForbidden, kCclmAtWholeNode, kCclmAtHorizontalHalf };

struct Node {
    vvrix_area area;
    vvrix_tree_type tree = kSingleTree;
    ModeType modes = kAllModes;
    CclmState cclm = kCclmAllowed;
    bool may_start_qp_group = true;
    // subdivision grows by 1 for each halving of the sample count, so a quad split adds 2. It is
    // compared with CuQpDeltaSubdiv to find where a QP group starts.
    uint8_t subdivision = 0, cqt_depth = 0, mtt_depth = 0;
    uint8_t depth_offset = 0;    // binary splits that the picture's edge has forced
    uint8_t repeated_split = 0;  // the binary split that would repeat the parent's ternary one

    bool crosses_right() const { return area.right() > area.picture_right; }
    bool crosses_bottom() const { return area.bottom() > area.picture_bottom; }
};

int count_splits(int splits) {
    return (splits & 1) + (splits >> 1 & 1) + (splits >> 2 & 1) + (splits >> 3 & 1) + (splits >> 4);
}

// A node that isn't split further keeps its state, and decode_coding_unit refuses CCLM only for
// kCclmForbidden. So a 64x64 chroma node may use it whole, in its quarters, in unsplit 64x32
// halves, or in such halves after a vertical binary split.
CclmState cclm_after(CclmState state, int split) {
    if (state == kCclmAtWholeNode && split == kBinaryHorizontal) return kCclmAtHorizontalHalf;
    if (state == kCclmAtWholeNode) return split == kQuad ? kCclmAllowed : kCclmForbidden;
    if (state == kCclmAtHorizontalHalf) return split == kBinaryVertical ? kCclmAllowed : kCclmForbidden;
    return state;
}

// Reads the tree of one CTU, depth first: decode_node reads a split, the split functions call it
// again for the parts, and a node without a split becomes a coding unit. A false from any step
// ends the whole CTU.
class CodingTree {
public:
    explicit CodingTree(vvrix_ctu_context& ctx)
        : mCtx(ctx),
          mSps(*ctx.sps),
          mDualTree(ctx.is_intra_slice() && mSps.sps_qtbtt_dual_tree_intra_flag),
          mQpGroupSubdivision(ctx.slice->pps->pps_cu_qp_delta_enabled_flag ? ctx.slice->CuQpDeltaSubdiv
                                                                           : -1) {}

    bool decode() { return mDualTree ? decode_dual_tree({mCtx.ctu}) : decode_node({mCtx.ctu}); }

private:
    // Nodes above kPipelineSize are split without reading a bit. Below that, a node's luma tree is
    // decoded completely before its chroma tree, which starts again from the same area.
    bool decode_dual_tree(Node node) {
        if (node.area.width > kPipelineSize) {
            start_qp_group(node);
            return split_in_four(node, &CodingTree::decode_dual_tree);
        }
        node.tree = kLumaTree;
        if (!decode_node(node)) return false;
        node.tree = kChromaTree;
        // The chroma tree walks the same area a second time; starting groups there would predict
        // mCtx.qp anew and clear qp_delta_coded.
        node.may_start_qp_group = false;
        if (node.area.width == kPipelineSize)
            node.cclm = luma_allows_cclm(node) ? kCclmAtWholeNode : kCclmForbidden;
        return decode_node(node);
    }

    // Reads the luma tree's result at the node's corner, so that tree has to be decoded first. A
    // single luma CU of the full size must not use ISP; otherwise the luma must have been split in
    // four, which shows as a cqt_depth greater than the node's.
    bool luma_allows_cclm(const Node& node) const {
        const vvrix_cu_traits& luma = mCtx.grid.at(node.area.x, node.area.y).traits;
        const bool whole =
            1 << luma.shape.log2_width == kPipelineSize && 1 << luma.shape.log2_height == kPipelineSize;
        return whole ? !luma.isp : luma.shape.cqt_depth > node.cqt_depth;
    }

    bool decode_node(const Node& node) {
        // Ends the recursion too: at the picture's edge decode_split answers kQuad when nothing is
        // allowed, whatever the size.
        if (node.area.width < 4 || node.area.height < 4) {
            vvrix_fault("decoder", "invalid CU width and height\n");
            return false;
        }
        start_qp_group(node);
        const int split = decode_split(node);
        if (split == kNoSplit) return decode_coding_unit(node);

        Node parent = node;
        parent.cclm = cclm_after(node.cclm, split);
        if (node.modes == kAllModes && !mDualTree) parent.modes = decode_mode_constraint(node.area, split);
        // From here down, luma is split alone, and one chroma block for the whole node follows it.
        // An 8x8 node with a quad split gives four 4x4 luma CUs and then one chroma CU for the
        // whole 8x8 area.
        const bool chroma_follows = parent.modes == kIntraOnly && node.modes == kAllModes;
        if (chroma_follows) parent.tree = kLumaTree;
        const bool good = split == kQuad    ? split_in_four(parent, &CodingTree::decode_node)
                          : split & kBinary ? split_in_two(parent, split == kBinaryVertical)
                                            : split_in_three(parent, split == kTernaryVertical);
        if (!good || !chroma_follows) return good;
        parent.tree = kChromaTree;
        return decode_coding_unit(parent);
    }

    template <typename Step>
    bool split_in_four(const Node& parent, Step step) {
        Node child = parent;
        child.subdivision += 2;
        child.cqt_depth += 1;
        child.mtt_depth = child.depth_offset = child.repeated_split = 0;
        const int width = parent.area.width / 2, height = parent.area.height / 2;
        for (int i = 0; i < 4; ++i) {
            child.area = parent.area.part(i % 2 * width, i / 2 * height, width, height);
            if (is_in_picture(child.area) && !(this->*step)(child)) return false;
        }
        return true;
    }

    bool split_in_two(const Node& parent, bool vertical) {
        Node child = parent;
        child.subdivision += 1;
        child.mtt_depth += 1;
        // A split across the picture's edge doesn't use up the allowed depth: mtt_depth and this
        // offset grow together, and allowed_splits compares one with the other.
        child.depth_offset += vertical ? parent.crosses_right() : parent.crosses_bottom();
        child.repeated_split = 0;
        for (int i = 0; i < 2; ++i) {
            child.area = quarters(parent.area, vertical, 2 * i, 2);
            if (is_in_picture(child.area) && !decode_node(child)) return false;
        }
        return true;
    }

    bool split_in_three(const Node& parent, bool vertical) {
        Node child = parent;
        child.mtt_depth += 1;
        // The outer quarters are the smallest parts. If they are too small to start a QP group,
        // the middle half must not start one either: with a limit of 1 and a parent at 0, the
        // middle would pass with 1, though the quarters have 2.
        child.may_start_qp_group &= parent.subdivision + 2 <= mQpGroupSubdivision;
        for (const int first : {0, 1, 3}) {
            const bool middle = first == 1;
            child.area = quarters(parent.area, vertical, first, middle ? 2 : 1);
            child.subdivision = parent.subdivision + (middle ? 1 : 2);
            // Halving the middle part in the same direction would only give the four equal strips
            // that two levels of binary splits also reach.
            child.repeated_split = !middle ? kNoSplit : vertical ? kBinaryVertical : kBinaryHorizontal;
            // No check against the picture is needed, since allowed_splits removes ternary splits
            // from nodes that cross its right or bottom edge.
            if (!decode_node(child)) return false;
        }
        return true;
    }

    static vvrix_area quarters(const vvrix_area& area, bool vertical, int first, int count) {
        return vertical ? area.part(first * area.width / 4, 0, count * area.width / 4, area.height)
                        : area.part(0, first * area.height / 4, area.width, count * area.height / 4);
    }

    static bool is_in_picture(const vvrix_area& area) {
        return area.x < area.picture_right && area.y < area.picture_bottom;
    }

    // H.266 8.7.1. Until here, mCtx.qp is that of the last CU of the group before.
    void start_qp_group(const Node& node) {
        if (node.subdivision > mQpGroupSubdivision || !node.may_start_qp_group) return;
        const int x = node.area.x, y = node.area.y;
        // Neighbours count only inside the CTU; at its edges the QP of the CU before stands in. A
        // left QP of 30 and one of 33 above predict (30 + 33 + 1) >> 1 = 32.
        const int left = x > 0 ? mCtx.grid.at(x - 1, y).traits.qp : mCtx.qp;
        const int above = y > 0 ? mCtx.grid.at(x, y - 1).traits.qp : mCtx.qp;
        const bool starts_row = x == 0 && y == 0 && !mCtx.place.left && mCtx.place.above;
        // A larger node at the same corner has started the group already, and nothing was decoded since.
        if (x != mGroupX || y != mGroupY)
            mCtx.qp = starts_row ? mCtx.grid.at(0, -1).traits.qp : (left + above + 1) >> 1;
        mCtx.qp_delta_coded = false;
        mGroupX = x;
        mGroupY = y;
    }

    // H.266 6.4.1 to 6.4.3.
    int allowed_splits(const Node& node) const {
        const bool chroma = node.tree == kChromaTree;
        const vvrix_partition_limits& limits = mCtx.slice->partition[chroma];
        const int width = node.area.width, height = node.area.height, samples = width * height;
        const bool above_min_qt = width > 1 << limits.log2_min_qt_size;
        const int quad = node.mtt_depth == 0 && above_min_qt && !(chroma && width <= 8) ? kQuad : kNoSplit;
        if (node.mtt_depth >= limits.max_mtt_depth + node.depth_offset) return quad;

        const int longer = std::max(width, height), min_size = 1 << mSps.MinCbLog2SizeY;
        // The most samples that a block may have and still be too small to be halved.
        const int too_small = chroma ? 64 : node.modes == kInterOnly ? 32 : 0;
        int splits = 0;
        if (longer <= 1 << limits.log2_max_bt_size && samples > too_small) {
            // A block wider than kPipelineSize but no higher can't be cut into flatter ones:
            // 128x64 may become two 64x64 blocks but not two of 128x32.
            if (height > min_size && !(width > kPipelineSize && height <= kPipelineSize))
                splits |= kBinaryHorizontal;
            if (width > min_size && !(height > kPipelineSize && width <= kPipelineSize) &&
                !(chroma && width == 8))
                splits |= kBinaryVertical;
        }
        // The outer parts of a ternary split are quarters, so the limit is twice that for halving:
        // an inter-only block of 64 samples would get parts of 16.
        if (longer <= std::min(kPipelineSize, 1 << limits.log2_max_tt_size) && samples > 2 * too_small) {
            if (height > 2 * min_size) splits |= kTernaryHorizontal;
            if (width > 2 * min_size && !(chroma && width == 16)) splits |= kTernaryVertical;
        }
        // At an edge only the halving across it can remain. Where that is ruled out as well, the
        // quad split is left, which decode_split also chooses for an empty set.
        if (node.crosses_bottom())
            splits &= width > kPipelineSize || (node.crosses_right() && above_min_qt) ? kNoSplit
                                                                                      : kBinaryHorizontal;
        else if (node.crosses_right())
            splits &= height > kPipelineSize ? kNoSplit : kBinaryVertical;
        return quad | (splits & ~node.repeated_split);
    }

    vvrix_block_shape shape_at(const Node& node, int x, int y) const {
        return node.tree == kChromaTree ? mCtx.chroma_grid.at(x, y).shape : mCtx.grid.at(x, y).traits.shape;
    }

    int decode_split(const Node& node) {
        const vvrix_area& area = node.area;
        int splits = allowed_splits(node);
        const bool must_split = node.crosses_right() || node.crosses_bottom();
        if (splits == 0) return must_split ? kQuad : kNoSplit;

        // These are read even where the neighbour doesn't exist, so they may influence a context
        // only together with has_left() or has_top().
        const vvrix_block_shape left = shape_at(node, area.x - 1, area.y),
                                above = shape_at(node, area.x, area.y - 1);
        // How often the neighbours' sides go into the node's, as logarithms.
        const int left_parts = vvrix_log2(area.height) - left.log2_height;
        const int above_parts = vvrix_log2(area.width) - above.log2_width;
        if (!must_split) {
            const int smaller = (area.has_left() & (left_parts > 0)) + (area.has_top() & (above_parts > 0));
            // The quad split counts twice. With all five splits this is (5 + 1 - 1) / 2 = 2, so
            // the contexts are 6 to 8; with a single split it is 0.
            const int choices = (count_splits(splits) + (splits & kQuad) - 1) / 2;
            if (!mCtx.flag(kCtxSplitCu + 3 * choices + smaller)) return kNoSplit;
        }
        if (splits == kQuad) return kQuad;
        if (splits & kQuad) {
            const int deeper = (area.has_left() & (left.cqt_depth > node.cqt_depth)) +
                               (area.has_top() & (above.cqt_depth > node.cqt_depth));
            if (mCtx.flag(kCtxSplitQt + (node.cqt_depth >= 2 ? 3 : 0) + deeper)) return kQuad;
        }

        const int verticals = count_splits(splits & kAnyVertical);
        const int horizontals = count_splits(splits & kAnyHorizontal);
        bool vertical = verticals > 0;
        if (verticals > 0 && horizontals > 0) {
            // The quotient of the sides is 0 for every neighbour that is larger.
            const int from_left = std::max(left_parts, -1), from_above = std::max(above_parts, -1);
            int context = 0;
            // Unequal numbers decide the context by themselves. Otherwise the neighbours do: a
            // 32x32 node with a CU 16 wide above and one 32 high to the left has 1 from above and
            // 0 from the left, which gives context 2.
            if (verticals != horizontals)
                context = verticals > horizontals ? 4 : 3;
            else if (area.has_left() && area.has_top() && from_above != from_left)
                context = from_above < from_left ? 1 : 2;
            vertical = mCtx.flag(kCtxMttVertical + context);
        }
        splits &= vertical ? kAnyVertical : kAnyHorizontal;
        if (!(splits & kBinary) || !(splits & kTernary)) return splits;
        return splits &
               (mCtx.flag(kCtxMttBinary + 2 * vertical + (node.mtt_depth <= 1)) ? kBinary : kTernary);
    }

    // Splits that would leave chroma blocks too small for intra prediction (modeTypeCondition).
    ModeType decode_mode_constraint(const vvrix_area& area, int split) {
        const int samples = area.width * area.height;
        const int smallest_part = split & kBinary ? samples / 2 : samples / 4;
        if (smallest_part <= 16) return kIntraOnly;
        // Both leave parts that are 4 luma samples wide, so their chroma would be only 2 wide,
        // however tall the node is.
        const bool narrow =
            (split == kBinaryVertical && area.width == 8) || (split == kTernaryVertical && area.width == 16);
        if (!narrow && (smallest_part > 32 || split == kQuad)) return kAllModes;
        return mCtx.is_intra_slice() || mCtx.flag(kCtxNonInter + has_intra_neighbour(area)) ? kIntraOnly
                                                                                            : kInterOnly;
    }

    bool has_intra_neighbour(const vvrix_area& area) const {
        return mCtx.count_neighbours(area, [](const vvrix_cu_traits& cu) { return cu.mode == kModeIntra; }) >
               0;
    }

    bool decode_coding_unit(const Node& node) {
        vvrix_coding_unit& cu = mCtx.blocks.cus[mCtx.blocks.cu_count++];
        cu.start(node.area, node.tree, node.cqt_depth);
        if (cu.has_luma()) decode_pred_mode(cu, node.modes);
        if (cu.mode == kModeIntra)
            vvrix_decode_intra_pred_modes(mCtx, cu, node.cclm != kCclmForbidden);
        else
            vvrix_decode_inter_data(mCtx, cu);
        if (!vvrix_decode_cu_residual(mCtx, cu)) return false;
        vvrix_store_cu_info(mCtx, cu);
        return true;
    }

    void decode_pred_mode(vvrix_coding_unit& cu, ModeType modes) {
        const vvrix_area& area = cu.area;
        const bool may_be_inter =
            !mCtx.is_intra_slice() && modes != kIntraOnly && area.width * area.height > 16;
        const bool may_be_ibc = mSps.sps_ibc_enabled_flag && modes != kInterOnly &&
                                std::max(area.width, area.height) <= kPipelineSize;
        if (may_be_inter || may_be_ibc)
            cu.skip = mCtx.flag(kCtxCuSkip + mCtx.count_neighbours(area, [](const vvrix_cu_traits& other) {
                return other.skip;
            }));
        if (may_be_inter) {
            // The early return leaves the mode that start() has set, and no IBC flag is read then.
            // An inter-only node reads no flag here and goes straight to kModeInter.
            if (!cu.skip && modes == kAllModes && mCtx.flag(kCtxPredMode + has_intra_neighbour(area))) return;
            cu.mode = kModeInter;
        }
        if (!may_be_ibc) return;
        const auto is_ibc = [](const vvrix_cu_traits& other) { return other.mode == kModeIbc; };
        // A skipped CU that can't be inter has to be IBC, so no flag is read for it.
        if ((cu.skip && !may_be_inter) || mCtx.flag(kCtxPredModeIbc + mCtx.count_neighbours(area, is_ibc)))
            cu.mode = kModeIbc;
    }

    vvrix_ctu_context& mCtx;
    const vvrix_sps& mSps;
    const bool mDualTree;
    const int mQpGroupSubdivision;  // -1 without QP deltas
    // No node has a negative corner, so the first QP group of a CTU is sure to predict its QP.
    int mGroupX = -1, mGroupY = -1;
};

}  // namespace

bool vvrix_decode_coding_tree(vvrix_ctu_context& ctx) {
    // decode_coding_unit appends at cu_count, so the blocks of the CTU before have to go first.
    ctx.blocks.clear();
    return CodingTree(ctx).decode();
}
