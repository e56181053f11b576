// Enters a CU into the grids, and lists the edges that deblocking has to filter (H.266 8.8.3.3 to 8.8.3.5).
#include "codec/vvc/ctu/ctu_context.h"

namespace {

constexpr int kChromaEdgeSpacing = 16;  // in luma samples; also the least size of a large block
constexpr int kSubblockSize = 8;

// Half a sample or more, in either direction.
bool far_apart(vvrix_mv a, vvrix_mv b) {
    // Vectors count sixteenths of a sample, so 8 is half a sample. Adding 7 maps differences from
    // -7 to 7 onto 0 to 14; 8 gives 15, and -8 gives -1, which is huge as unsigned, so one
    // comparison covers both signs.
    return (unsigned(a.x - b.x + 7) > 14) | (unsigned(a.y - b.y + 7) > 14);
}

// Lists that are not used have the picture and the vector 0, so they pair up like the others.
bool motion_differs(const vvrix_cu_info& p, const vvrix_cu_info& q) {
    // Pairs list 0 of p with the given list of q, and list 1 of p with the remaining one.
    const auto matches = [&](int other) {
        return (p.picture_id[0] == q.picture_id[other]) & (p.picture_id[1] == q.picture_id[1 - other]) &&
               !(far_apart(p.motion.mv[0], q.motion.mv[other]) |
                 far_apart(p.motion.mv[1], q.motion.mv[1 - other]));
    };
    // The same picture may be in list 0 on one side and in list 1 on the other, so both pairings
    // are tried. With the pictures {5, 0} and {0, 5} the straight one fails and the crossed one
    // goes on to compare the vectors.
    return !matches(0) && !matches(1);
}

// Handles one CU. store_luma fills mInfo with what holds for the whole CU; store_luma_block then
// sets the residual flag and filter lengths of each transform block, writes the cells and lists
// the edges. The block being stored is the q side of its edges and the p side is read from the
// grid, so a block must come after its left and upper neighbours.
class CuStore {
public:
    CuStore(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu)
        : mCtx(ctx),
          mCu(cu),
          mShortcuts(ctx.slice->picture->simp.deblock_level()),
          mShape{uint8_t(cu.log2_width()), uint8_t(cu.log2_height()), cu.cqt_depth} {}

    void store_luma() {
        mInfo.motion = mCu.motion;
        set_picture_ids(mInfo);
        mInfo.traits = {.shape = mShape,
                        .mode = mCu.mode,
                        .kind = mCu.inter.kind,
                        .skip = mCu.skip,
                        .mip = mCu.intra.mip,
                        .isp = mCu.intra.isp != kNoDirection,
                        .six_parameters = mCu.inter.six_parameters,
                        .intra_mode = mCu.intra.luma,
                        .qp = mCu.qp,
                        .column = uint8_t(mCu.area.x / 4),
                        .strong = mCu.mode == kModeIntra || mCu.inter.ciip,
                        .bdpcm = mCu.intra.bdpcm[0] != kNoDirection,
                        .row = uint8_t(mCu.area.y / 4),
                        .coded = false,
                        .length_x = 0,
                        .length_y = 0};
        // The first unit's residual flag stands for all sub-partitions. That is enough because an
        // intra CU is strong, and the strength of a strong edge does not depend on the flag.
        if (mCu.intra.isp) return store_luma_block(mCu.area, mCu.units.front());
        for (const vvrix_transform_unit& unit : mCu.units) store_luma_block(unit.area, unit);
    }

    void store_chroma() {
        // With sub-partitions, chroma is one block of the CU's size, and its flags are those of
        // the last unit.
        if (mCu.intra.isp) return store_chroma_block(mCu.area, mCu.units.back());
        for (const vvrix_transform_unit& unit : mCu.units) store_chroma_block(unit.area, unit);
    }

private:
    // An area as the edges of one direction see it.
    template <vvrix_edge_direction Direction>
    struct Across {
        static constexpr bool kVertical = Direction == kVerticalEdges;
        static constexpr int kStride = vvrix_grid<vvrix_cu_info>::kStride;
        // Steps between grid cells. Along a vertical edge the next segment is one grid row down,
        // and the cell across the edge is one to the left.
        static constexpr int kStepAlong = kVertical ? kStride : 1, kStepAcross = kVertical ? 1 : kStride;

        static int start(const vvrix_area& area) { return kVertical ? area.x : area.y; }
        static int size(const vvrix_area& area) { return kVertical ? area.width : area.height; }
        static int segments(const vvrix_area& area) { return (kVertical ? area.height : area.width) / 4; }
        static int x(const vvrix_area& area, int offset) { return area.x + (kVertical ? offset : 0); }
        static int y(const vvrix_area& area, int offset) { return area.y + (kVertical ? 0 : offset); }
        static int length(const vvrix_cu_traits& block) {
            return kVertical ? block.length_x : block.length_y;
        }
    };

    // The motion then differs from cell to cell and must already be in the grid when the CU is
    // stored: only picture ids and traits are added to it here.
    bool varies() const { return mCu.inter.kind != kTranslational; }

    void set_picture_ids(vvrix_cu_info& info) const {
        // The table is shifted by one, so that a ref_idx of -1 reads entry 0.
        for (int list = 0; list < 2; ++list)
            info.picture_id[list] = mCtx.picture_ids[list][info.motion.ref_idx[list] + 1];
    }

    // How far filters may change a block of this size, measured across the edge: a 64x16 block
    // gets 7 for its vertical and 3 for its horizontal edges. With subblocks, 5 leaves room for
    // the filter at the subblock edge 8 samples further in; when the shortcut drops those edges, 7
    // is possible again.
    int filter_length(int size) const {
        if (size <= 4 || mShortcuts >= vvrix_simp::kShortFiltersOnly) return 1;
        if (size < 32) return 3;
        return mCu.has_subblocks() && mShortcuts < vvrix_simp::kCuEdgesOnly ? 5 : 7;
    }

    // Sub-partitions are stored together: the area is the CU's then.
    void store_luma_block(const vvrix_area& area, const vvrix_transform_unit& unit) {
        // The lengths come from the unit and not from the area, so a CU of width 16 in four
        // sub-partitions of width 4 gets length 1 across its vertical edges.
        mInfo.traits.coded = unit.coded[kLuma];
        mInfo.traits.length_x = filter_length(unit.area.width);
        mInfo.traits.length_y = filter_length(unit.area.height);
        // Cells of varying motion keep their own vectors. This has to precede the listing of
        // edges, which reads picture ids and vectors from these cells.
        if (varies())
            mCtx.grid.change(area, [this, traits = mInfo.traits](vvrix_cu_info& cell) {
                set_picture_ids(cell);
                cell.traits = traits;
            });
        else if (mCu.tree == kLumaTree)
            mCtx.grid.change(area, [info = mInfo](vvrix_cu_info& cell) { cell = info; });
        else
            mCtx.grid.fill_border(area, mInfo);
        // The grid is filled even without deblocking, since later CUs and the edges of a
        // neighbouring slice may still need it.
        if (!mCtx.edges) return;
        list_luma_edges<kVerticalEdges>(area, unit);
        list_luma_edges<kHorizontalEdges>(area, unit);
    }

    // Inside the CTU a first edge has its neighbour in the same CTU. At the CTU's own border, the
    // place says whether that edge is deblocked.
    template <vvrix_edge_direction Direction>
    bool filters_first_edge(const vvrix_area& area) const {
        if (Across<Direction>::start(area) > 0) return true;
        return Direction == kVerticalEdges ? mCtx.place.deblock_left : mCtx.place.deblock_above;
    }

    // Lists the first edge of a block and then the edges inside it that come from sub-partitions
    // or subblocks.
    template <vvrix_edge_direction Direction>
    void list_luma_edges(const vvrix_area& area, const vvrix_transform_unit& unit) {
        using View = Across<Direction>;
        // 0 when the block's edge is the CU's edge as well. Other block edges compare motion only
        // where they meet the 8-sample subblock grid; elsewhere both sides belong to the same
        // subblock.
        const int offset_in_cu = View::start(area) - View::start(mCu.area), size = View::size(area);
        if (offset_in_cu == 0 ? filters_first_edge<Direction>(area) : mShortcuts < vvrix_simp::kCuEdgesOnly)
            list_block_edge<Direction>(
                area, offset_in_cu == 0 || (mCu.has_subblocks() && offset_in_cu % kSubblockSize == 0));
        if (mShortcuts >= vvrix_simp::kCuEdgesOnly) return;

        if (mCu.intra.isp) {
            // Edges lie on a grid of 4 samples, so narrower sub-partitions share one: a CU of
            // width 8 in four parts of width 2 gets a single inner edge, at offset 4. In the
            // direction that is not split, the spacing equals the size and the loop does not run.
            const int spacing = std::max(4, View::size(unit.area));
            for (int offset = spacing; offset < size; offset += spacing)
                list_inner_edge<Direction>(area, offset, 2, View::length(mInfo.traits),
                                           [](const vvrix_cu_info*) { return true; });
        } else if (mCu.has_subblocks() && !(mCu.inter.uniform[0] && mCu.inter.uniform[1])) {
            // Subblocks count from the CU's corner, not the block's: a block that starts 4 samples
            // into the CU has its first subblock edge at offset 4, one that starts at 0 has it at
            // 8.
            for (int offset = kSubblockSize - offset_in_cu % kSubblockSize; offset < size;
                 offset += kSubblockSize) {
                // Shorter near the block's ends, to keep clear of the filters there. In a block of
                // 32 samples, the offsets 8, 16 and 24 get the lengths 2, 3 and 2.
                const int length = std::min({offset / 4, (size - offset) / 4, 3});
                list_inner_edge<Direction>(area, offset, 1, length, [](const vvrix_cu_info* q) {
                    return motion_differs(q[-View::kStepAcross], *q);
                });
            }
        }
    }

    // The left or upper edge of a transform block.
    template <vvrix_edge_direction Direction>
    void list_block_edge(const vvrix_area& area, bool compares_motion) {
        using View = Across<Direction>;
        const vvrix_cu_traits own = mInfo.traits;
        const vvrix_cu_info* p = &mCtx.grid.at(area.x, area.y) - View::kStepAcross;
        // With uniform motion mInfo describes every segment, so q stays on it with a step of 0.
        // The grid could not serve, as fill_border leaves the inner cells unwritten.
        const vvrix_cu_info* q = varies() ? p + View::kStepAcross : &mInfo;
        const int q_step = varies() ? View::kStepAlong : 0, own_length = View::length(own);
        const int reach = !View::kVertical && area.y == 0 ? 3 : 7;  // less into the CTU above
        // A length of 1 on either side forces 1 on both; the other half of this rule is in the
        // entry below. Lengths of 7 and 7 at the CTU's top become 3 for p and 7 for q.
        const int max_length_p = own_length == 1 ? 1 : reach;
        vvrix_luma_edge* edge = mCtx.edges->luma[Direction] + mCtx.edges->luma_count[Direction];
        for (int i = 0, count = View::segments(area); i < count; ++i, p += View::kStepAlong, q += q_step) {
            const vvrix_cu_traits other = p->traits;
            int strength = 1;
            if (own.strong || other.strong) {
                // Between two BDPCM blocks nothing is filtered, although both are intra.
                if (own.bdpcm && other.bdpcm) continue;
                strength = 2;
            } else if (!own.coded && !other.coded && own.mode == other.mode &&
                       !(compares_motion && motion_differs(*p, *q))) {
                continue;
            }
            const int length_p = std::min(View::length(other), max_length_p);
            *edge++ = {uint8_t(area.x + (View::kVertical ? 0 : 4 * i)),
                       uint8_t(area.y + (View::kVertical ? 4 * i : 0)),
                       uint8_t((own.qp + other.qp + 1) >> 1),
                       uint8_t(strength),
                       uint8_t(length_p),
                       uint8_t(length_p == 1 ? 1 : own_length)};
        }
        mCtx.edges->luma_count[Direction] = int(edge - mCtx.edges->luma[Direction]);
    }

    // An edge between sub-partitions or subblocks.
    template <vvrix_edge_direction Direction, typename Test>
    void list_inner_edge(const vvrix_area& area, int offset, int strength, int length, Test is_filtered) {
        using View = Across<Direction>;
        // Both sides lie in the same CU, so its QP is already the mean. The position moves on for
        // skipped segments too.
        vvrix_luma_edge segment = {uint8_t(View::x(area, offset)),
                                   uint8_t(View::y(area, offset)),
                                   mCu.qp,
                                   uint8_t(strength),
                                   uint8_t(length),
                                   uint8_t(length)};
        const vvrix_cu_info* q = &mCtx.grid.at(segment.x, segment.y);
        vvrix_luma_edge* edge = mCtx.edges->luma[Direction] + mCtx.edges->luma_count[Direction];
        for (int count = View::segments(area); count > 0; --count, q += View::kStepAlong) {
            if (is_filtered(q)) *edge++ = segment;
            (View::kVertical ? segment.y : segment.x) += 4;
        }
        mCtx.edges->luma_count[Direction] = int(edge - mCtx.edges->luma[Direction]);
    }

    void store_chroma_block(const vvrix_area& area, const vvrix_transform_unit& unit) {
        // The joint QP applies only when both components are flagged. With joint coding and one
        // flag set, both count as coded below, but each keeps the QP of its own table.
        const bool shared = unit.joint_cbcr && unit.coded[kCb] && unit.coded[kCr];
        const auto& qps = mCtx.slice->chroma_qp;
        const vvrix_chroma_info info = {
            .shape = mShape,
            .strong = mCu.mode == kModeIntra || mCu.inter.ciip,
            .bdpcm = mCu.intra.bdpcm[1] != kNoDirection,
            .is_wide = area.width >= kChromaEdgeSpacing,
            .is_high = area.height >= kChromaEdgeSpacing,
            .coded = {unit.coded[kCb] || unit.joint_cbcr, unit.coded[kCr] || unit.joint_cbcr},
            .qp = {qps[shared ? VVRIX_QP_JOINT : VVRIX_QP_CB][mCu.qp],
                   qps[shared ? VVRIX_QP_JOINT : VVRIX_QP_CR][mCu.qp]},
        };
        mCtx.chroma_grid.fill_border(area, info);
        if (!mCtx.edges) return;
        list_chroma_edge<kVerticalEdges>(area, info);
        list_chroma_edge<kHorizontalEdges>(area, info);
    }

    template <vvrix_edge_direction Direction>
    void list_chroma_edge(const vvrix_area& area, const vvrix_chroma_info own) {
        using View = Across<Direction>;
        // Chroma edges are filtered on a grid of 8 chroma samples: a block at luma x = 8 gets no
        // vertical edge here, one at x = 16 does.
        if (View::start(area) % kChromaEdgeSpacing != 0 || !filters_first_edge<Direction>(area)) return;
        if (mShortcuts >= vvrix_simp::kCuEdgesOnly && View::start(area) != View::start(mCu.area)) return;
        const vvrix_chroma_info* p = &mCtx.chroma_grid.at(area.x, area.y) - View::kStepAcross;
        vvrix_chroma_edge* edge = mCtx.edges->chroma[Direction] + mCtx.edges->chroma_count[Direction];
        for (int i = 0, count = View::segments(area); i < count; ++i, p += View::kStepAlong) {
            const vvrix_chroma_info other = *p;
            const bool large = View::kVertical ? own.is_wide && other.is_wide : own.is_high && other.is_high;
            uint8_t cb = 2, cr = 2;
            if (own.bdpcm && other.bdpcm) continue;
            // Without an intra or CIIP side, a component has strength 1 if either side has a
            // residual, and the edge counts only between two large blocks.
            if (!own.strong && !other.strong) {
                cb = own.coded[0] | other.coded[0];
                cr = own.coded[1] | other.coded[1];
                if (!large || !(cb | cr)) continue;
            }
            *edge++ = {
                uint8_t(area.x / 2 + (View::kVertical ? 0 : 2 * i)),
                uint8_t(area.y / 2 + (View::kVertical ? 2 * i : 0)),
                {uint8_t((own.qp[0] + other.qp[0] + 1) >> 1), uint8_t((own.qp[1] + other.qp[1] + 1) >> 1)},
                {cb, cr},
                large};
        }
        mCtx.edges->chroma_count[Direction] = int(edge - mCtx.edges->chroma[Direction]);
    }

    vvrix_ctu_context& mCtx;
    const vvrix_coding_unit& mCu;
    const int mShortcuts;
    const vvrix_block_shape mShape;
    vvrix_cu_info mInfo;
};

void update_histories(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu) {
    const vvrix_area& area = cu.area;
    // Blocks of 4x4 are left out of the history.
    if (cu.mode == kModeIbc && area.width * area.height > 16) ctx.ibc_history.add(cu.motion);
    const int region = ctx.sps->Log2ParMrgLevel;
    // True if the CU reaches the end of a parallel merge region in both directions. At level 4, x
    // = 8 with width 8 gives 8 ^ 16 = 24, which is 1 after the shift; x = 0 with width 8 gives 8
    // and thus 0.
    const bool ends_region = (area.x ^ area.right()) >> region && (area.y ^ area.bottom()) >> region;
    if (cu.mode == kModeInter && cu.inter.kind == kTranslational && ends_region) ctx.history.add(cu.motion);
}

}  // namespace

// Needs the CU's final motion, QP and residual flags. CUs of a chroma tree leave the histories and
// the temporal motion alone.
void vvrix_store_cu_info(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu) {
    CuStore store(ctx, cu);
    if (cu.has_chroma()) store.store_chroma();
    if (!cu.has_luma()) return;
    store.store_luma();
    update_histories(ctx, cu);
    vvrix_store_temporal_motion(ctx, cu);
}
