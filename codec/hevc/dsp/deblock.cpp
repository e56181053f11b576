/*
 * Smooths block edges on an 8-sample grid, one CTU and one direction at a time. An edge_pass walks
 * the CTU's prediction units, rates the edges it finds with a strength of 0 to 2 in edge_run
 * records, and turns strength, QP and the CTU's offsets into thresholds for the routines in
 * context->dsp_deblock. The row functions swap lines around the vertical pass: for one CTU,
 * hevrix_deblock_row_vertical comes before it and hevrix_deblock_row_horizontal after it. Both use
 * deblock_scratch, so no other CTU may use that buffer in between.
 */
#include "codec/hevc/dsp/deblock.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "codec/hevc/context.h"

namespace {

enum direction { VERTICAL_EDGES, HORIZONTAL_EDGES };

// Thresholds for 8-bit samples by quantisation parameter (H.265 clause 8.7.2.5.3).
constexpr uint8_t kBeta[52] = {0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  0,  6,  7,
                               8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 22, 24, 26, 28, 30, 32,
                               34, 36, 38, 40, 42, 44, 46, 48, 50, 52, 54, 56, 58, 60, 62, 64};
// Two entries longer than kBeta, because strength 2 raises the index by 2: QP 51 reaches 53.
constexpr uint8_t kTc[54] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0,  0,  0,  0,  0,  0,  0,  0,  0,
                             1, 1, 1, 1, 1, 1, 1, 1, 1, 2,  2,  2,  2,  3,  3,  3,  3,  4,
                             4, 4, 5, 5, 6, 6, 7, 8, 9, 10, 11, 13, 14, 16, 18, 20, 22, 24};

// Vectors are in quarter luma samples, so 4 is one whole sample: a difference of 3 in x and y is
// still near.
bool far_apart(MOTION_VECTOR a, MOTION_VECTOR b) {
    return std::abs(a.x - b.x) >= 4 || std::abs(a.y - b.y) >= 4;
}

using REF_POCS = const int32_t (*)[kMaxRefs];  // of a CTU, by list

// The boundary strength between inter blocks from their motion alone. The pictures are told apart by their
// order counts, in the lists of each block's own CTU.
int motion_strength(const PRED_INFO_UNIT& p, const PRED_INFO_UNIT& q, REF_POCS p_pocs, REF_POCS q_pocs) {
    constexpr uint32_t references = PRED_INFO_INTER | 0xffu << PRED_INFO_REF_IDX_L0_SHIFT;
    // A shortcut for the common case. Equal indices name the same pictures only within the same
    // lists, hence the pointer comparison; when it fails, the order counts below decide.
    if (((p.info ^ q.info) & references) == 0 && p.mv_l0 == q.mv_l0 && p.mv_l1 == q.mv_l1 && p_pocs == q_pocs)
        return 0;

    const auto poc0 = [](const PRED_INFO_UNIT& unit, REF_POCS pocs) {
        return pocs[0][pred_info_ref_idx(unit.info, 0)];
    };
    const auto poc1 = [](const PRED_INFO_UNIT& unit, REF_POCS pocs) {
        return pocs[1][pred_info_ref_idx(unit.info, 1)];
    };
    const bool p_bi = (p.info & PRED_INFO_INTER) == PRED_INFO_INTER;
    const bool q_bi = (q.info & PRED_INFO_INTER) == PRED_INFO_INTER;
    if (p_bi != q_bi) return 1;
    // With one vector each, the lists may differ and the picture still be the same: if p uses list
    // 0 and q list 1, and both entries have order count 8, p.mv_l0 is compared with q.mv_l1.
    if (!p_bi) {
        const bool p_l0 = p.info & PRED_INFO_PRED_L0, q_l0 = q.info & PRED_INFO_PRED_L0;
        if ((p_l0 ? poc0(p, p_pocs) : poc1(p, p_pocs)) != (q_l0 ? poc0(q, q_pocs) : poc1(q, q_pocs)))
            return 1;
        return far_apart(p_l0 ? p.mv_l0 : p.mv_l1, q_l0 ? q.mv_l0 : q.mv_l1);
    }
    // With two vectors each, the pictures must match as a pair in either order. For p = (8, 16)
    // and q = (16, 8) only `crossed` holds, so p.mv_l0 is measured against q.mv_l1. If both
    // vectors of both blocks use one picture, both pairings hold and one near pairing is enough
    // for 0.
    const int p0 = poc0(p, p_pocs), p1 = poc1(p, p_pocs), q0 = poc0(q, q_pocs), q1 = poc1(q, q_pocs);
    const bool straight = p0 == q0 && p1 == q1, crossed = p0 == q1 && p1 == q0;
    return !(straight && !far_apart(p.mv_l0, q.mv_l0) && !far_apart(p.mv_l1, q.mv_l1)) &&
           !(crossed && !far_apart(p.mv_l0, q.mv_l1) && !far_apart(p.mv_l1, q.mv_l0));
}

// 8 luma samples along an edge. They lie in one coding unit on either side, so only the strength can differ
// between the halves.
struct edge_run {
    uint8_t strength[2];  // 0: nothing to filter
    int8_t qp;
    uint8_t keep;  // KEEP_P and KEEP_Q: the side's samples stay
};
enum { KEEP_P = 1, KEEP_Q = 2 };

// The edges of one direction in one CTU. Coordinate u counts units across the edges and v along
// them; an edge at u has block p at u - 1 and block q at u. Aggregate initialisation in
// deblock_ctu depends on the order of the fields.
template <direction dir>
struct edge_pass {
    HEVRIX_CONTEXT* const context;
    const DEBLOCK_PARAM& param;
    const int x0, y0;
    // In 4x4 units, across and along the edges.
    const int across, along;
    const PRED_INFO_UNIT* const units;  // the CTU's first one

    // u may be -1, which reaches into the CTU to the left or above through the picture-wide grid.
    // That is valid only if this neighbour exists, so run() checks `outer` before it looks there.
    const PRED_INFO_UNIT& unit(int u, int v) const {
        return dir == VERTICAL_EDGES ? units[v * context->grid_stride + u]
                                     : units[u * context->grid_stride + v];
    }

    void find_strengths(edge_run* runs, int u, int v, int length, const PRED_INFO_UNIT& q, REF_POCS p_pocs,
                        REF_POCS q_pocs) const;
    void filter_luma(const edge_run* runs, int u) const;
    void filter_chroma(const edge_run* runs, int u) const;
    void run(int p_ctu, int q_ctu) const;
};

// The strengths along one block q, which the edge meets from v on.
template <direction dir>
void edge_pass<dir>::find_strengths(edge_run* runs, int u, int v, int length, const PRED_INFO_UNIT& q,
                                    REF_POCS p_pocs, REF_POCS q_pocs) const {
    // In 4x4 units, doubled for a block marked as a piece. An 8x8 piece gives 8 >> 2 << 1 = 4, so
    // an edge at u = 2 lies inside the transform and coefficients don't count there, while at u =
    // 4 they do.
    const int transform_size = std::max(pred_info_width(q.info), pred_info_height(q.info)) >>
                               2 << (q.info & PRED_INFO_PIECE ? 1 : 0);
    const uint32_t coefficients = (u & (transform_size - 1)) == 0 ? PRED_INFO_CBF : 0u;
    const int end = v + length;
    while (v < end) {
        const PRED_INFO_UNIT& p = unit(u - 1, v);
        const int p_length =
            (dir == VERTICAL_EDGES ? pred_info_height(p.info) : pred_info_width(p.info)) >> 2;
        // Block p may end before q does, so the edge is cut where p ends. The mask needs p_length
        // to be a power of two and p to be aligned to it: v = 2 with p_length = 4 gives next = 4.
        const int next = std::min((v & ~(p_length - 1)) + p_length, end);
        uint8_t strength;
        if (!(p.info & PRED_INFO_INTER) || !(q.info & PRED_INFO_INTER))
            strength = 2;
        else if ((p.info | q.info) & coefficients)
            strength = 1;
        else
            strength = motion_strength(p, q, p_pocs, q_pocs);
        if (strength) {
            const int keep =
                (p.info & PRED_INFO_NO_FILTER ? KEEP_P : 0) | (q.info & PRED_INFO_NO_FILTER ? KEEP_Q : 0);
            edge_run run = {{strength, strength},
                            static_cast<int8_t>((p.qp_y + q.qp_y + 1) >> 1),
                            static_cast<uint8_t>(keep)};
            // Only 4 samples long, so this is half a run, and the fill below would overwrite the
            // other half. An odd v takes over the first half's strength; an even v comes first and
            // finds 0 in the second.
            if (next - v == 1) {
                const edge_run& other = runs[v >> 1];
                if (v & 1)
                    run.strength[0] = other.strength[0];
                else
                    run.strength[1] = other.strength[1];
            }
            // The end is rounded up so that half a run is written too: v = 3, next = 4 fills run
            // 1. Strength 0 writes nothing, which leaves a strength found for the first half in
            // place.
            std::fill(runs + (v >> 1), runs + ((next + 1) >> 1), run);
        }
        v = next;
    }
}

template <direction dir>
void edge_pass<dir>::filter_luma(const edge_run* runs, int u) const {
    const HEVRIX_DSP_DEBLOCK& dsp = context->dsp_deblock;
    const int stride = context->cur_pic->linesize[0], bytes = context->bytes_per_sample;
    // One run further along the edge: 8 lines down for vertical edges, 8 samples right for
    // horizontal ones.
    const int step = 8 * (dir == VERTICAL_EDGES ? stride : bytes);
    uint8_t* pix = context->cur_pic->plane[0] + y0 * stride + x0 * bytes +
                   4 * u * (dir == VERTICAL_EDGES ? bytes : stride);
    for (int i = 0; i < along / 2; ++i, pix += step) {
        const edge_run run = runs[i];
        if (!(run.strength[0] | run.strength[1])) continue;
        // Strength 2 looks 2 entries further than strength 1: at QP 30 without offset, tc is 2 for
        // strength 1 and 3 for strength 2. The clamp keeps large offsets inside the table, as in
        // 50 + 2 + 6 = 58, which becomes 53.
        const auto tc_of = [&](int strength) {
            return strength ? kTc[std::clamp(run.qp + 2 * (strength - 1) + param.tc_offset, 0, 53)] : 0;
        };
        const int tc[2] = {tc_of(run.strength[0]), tc_of(run.strength[1])};
        const int beta = kBeta[std::clamp(run.qp + param.beta_offset, 0, 51)];
        // If both sides keep their samples, no routine is called at all.
        if (!run.keep)
            (dir == VERTICAL_EDGES ? dsp.luma_v : dsp.luma_h)(pix, stride, beta, tc);
        else if (run.keep != (KEEP_P | KEEP_Q))
            (dir == VERTICAL_EDGES ? dsp.luma_v_masked : dsp.luma_h_masked)(
                pix, stride, beta, tc, run.keep & KEEP_P, run.keep & KEEP_Q);
    }
}

// Chroma edges between intra blocks, two runs in a call.
template <direction dir>
void edge_pass<dir>::filter_chroma(const edge_run* runs, int u) const {
    const HEVRIX_DSP_DEBLOCK& dsp = context->dsp_deblock;
    const int bytes = context->bytes_per_sample;
    for (int i = 0; i < along / 2; i += 2) {
        // With an odd number of runs, the last one is paired with an empty run, whose strength 0
        // yields tc 0.
        const edge_run two[2] = {runs[i], i + 1 < along / 2 ? runs[i + 1] : edge_run{}};
        // Looking at the first half is enough: strength 2 comes from an intra block, and a run has
        // one coding unit on either side.
        if (two[0].strength[0] != 2 && two[1].strength[0] != 2) continue;
        for (int c = 1; c < 3; ++c) {
            const int offset = c == 1 ? context->pps->pps_cb_qp_offset : context->pps->pps_cr_qp_offset;
            const auto tc_of = [&](const edge_run& run) {
                if (run.strength[0] != 2) return 0;
                // The standard doesn't limit the index, but encoders do: only so their pictures come out.
                const int qp = chroma_qp(std::min(run.qp + offset, 57));
                // The 2 is the strength 2 term of the luma index, fixed here because weaker edges
                // have already returned 0.
                return int{kTc[std::clamp(qp + 2 + param.tc_offset, 0, 53)]};
            };
            const int tc[2] = {tc_of(two[0]), tc_of(two[1])};
            if (!(tc[0] | tc[1])) continue;

            const int x = dir == VERTICAL_EDGES ? 4 * u : 8 * i, y = dir == VERTICAL_EDGES ? 8 * i : 4 * u;
            const int stride = context->cur_pic->linesize[c];
            uint8_t* pix = context->cur_pic->plane[c] + ((y0 + y) >> context->shift_y[c]) * stride +
                           ((x0 + x) >> context->shift_x[c]) * bytes;
            // Subsampling along the edge decides how many chroma samples a run covers: 4 if
            // subsampled, otherwise 8. In 4:2:2 vertical edges therefore take the v8 routines and
            // horizontal edges the h4 ones.
            const bool subsampled = dir == VERTICAL_EDGES ? context->shift_y[c] : context->shift_x[c];
            if (two[0].keep | two[1].keep) {
                const uint8_t no_p[2] = {uint8_t(two[0].keep & KEEP_P), uint8_t(two[1].keep & KEEP_P)};
                const uint8_t no_q[2] = {uint8_t(two[0].keep & KEEP_Q), uint8_t(two[1].keep & KEEP_Q)};
                const auto filter = dir == VERTICAL_EDGES
                                        ? (subsampled ? dsp.chroma_v4_masked : dsp.chroma_v8_masked)
                                        : (subsampled ? dsp.chroma_h4_masked : dsp.chroma_h8_masked);
                filter(pix, stride, tc, no_p, no_q);
            } else {
                const auto filter = dir == VERTICAL_EDGES ? (subsampled ? dsp.chroma_v4 : dsp.chroma_v8)
                                                          : (subsampled ? dsp.chroma_h4 : dsp.chroma_h8);
                filter(pix, stride, tc);
            }
        }
    }
}

// Visits the edges in order of u. p_ctu is the neighbour across the outer edge; it may be no valid
// address at the picture border, and is used only when `outer` is set.
template <direction dir>
void edge_pass<dir>::run(int p_ctu, int q_ctu) const {
    const auto* pocs = context->cur_pic->ctb_ref_poc;
    const int flags = context->cur_pic->decode_flags;
    const bool luma = !(flags & HEVRIX_SKIP_LUMA_DEBLOCKING);
    const bool chroma = !(flags & HEVRIX_SKIP_CHROMA_DEBLOCKING) && context->chroma_format_idc != 0;
    const int chroma_shift = dir == VERTICAL_EDGES ? context->shift_x[1] : context->shift_y[1];
    const bool outer = param.filter_avail & (dir == VERTICAL_EDGES ? CTU_LEFT : CTU_ABOVE);

    // Where the block met last at a position along the edges ends: edges before that lie inside it.
    struct {
        // In 4x4 units, indexed by the v where the block starts. Sixteen entries, like the 8 runs
        // below, cover a CTU of 64 samples.
        uint8_t end, length;
    } blocks[16] = {};
    for (int u = 0; u < across; u += 2) {
        edge_run runs[8] = {};
        bool any = false;
        for (int v = 0; v < along;) {
            // A 32x32 block met at u = 0 has end = 8, so u = 2, 4 and 6 step over its whole length
            // without looking for an edge.
            if (blocks[v].end > u) {
                v += blocks[v].length;
                continue;
            }
            const PRED_INFO_UNIT& q = unit(u, v);
            const int width = pred_info_width(q.info) >> 2, height = pred_info_height(q.info) >> 2;
            const int length = std::min(dir == VERTICAL_EDGES ? height : width, along - v);
            blocks[v].end = u + (dir == VERTICAL_EDGES ? width : height);
            blocks[v].length = length;
            // The block is recorded even if its outer edge isn't filtered, since later values of u
            // depend on it. Inside the CTU both blocks use the same reference lists.
            if (u > 0 || outer) {
                find_strengths(runs, u, v, length, q, pocs[u > 0 ? q_ctu : p_ctu], pocs[q_ctu]);
                any = true;
            }
            v += length;
        }
        if (!any) continue;
        if (luma) filter_luma(runs, u);
        // Chroma edges lie on a grid of 8 chroma samples. In 4:2:0, u = 2 is at chroma position 4
        // and is left out, while u = 4 is at 8 and is filtered.
        if (chroma && (((dir == VERTICAL_EDGES ? x0 : y0) + 4 * u) >> chroma_shift) % 8 == 0)
            filter_chroma(runs, u);
    }
}

template <direction dir>
void deblock_ctu(HEVRIX_CONTEXT* context, int x0, int y0, int ctu_addr) {
    constexpr int all_off = HEVRIX_SKIP_LUMA_DEBLOCKING | HEVRIX_SKIP_CHROMA_DEBLOCKING;
    const DEBLOCK_PARAM& param = context->deblock_params[ctu_addr];
    if (!param.deblocking_enabled || (context->cur_pic->decode_flags & all_off) == all_off) return;
    // CTUs at the right and bottom border are cut to the picture, so that no units outside it are
    // read.
    const int width = std::min(context->CtbSizeY, context->pic_width - x0) >> 2;
    const int height = std::min(context->CtbSizeY, context->pic_height - y0) >> 2;
    const edge_pass<dir> pass{context,
                              param,
                              x0,
                              y0,
                              dir == VERTICAL_EDGES ? width : height,
                              dir == VERTICAL_EDGES ? height : width,
                              context->pred_info_grid + (y0 >> 2) * context->grid_stride + (x0 >> 2)};
    pass.run(ctu_addr - (dir == VERTICAL_EDGES ? 1 : context->PicWidthInCtbsY), ctu_addr);
}

// The part of a line that the vertical pass of a CTU can change: up to 4 luma samples (1 chroma sample) left
// of the CTU, and not the columns that the next CTU changes.
struct line_part {
    uint8_t* samples;  // in the picture, on the line above `row`
    int offset, size;  // in bytes
};

// Neighbouring CTUs get adjoining parts without overlap. With 64-sample CTUs, luma parts are 0 to
// 59, then 60 to 123; at the right border the part runs to the picture's end. `row` must be
// greater than 0, or the line would lie above the plane.
line_part line_above(const HEVRIX_CONTEXT* context, int component, int x0, int row) {
    const int shift_x = context->shift_x[component], reach = component == 0 ? 4 : 1;
    const int first = std::max((x0 >> shift_x) - reach, 0);
    const int end = x0 + context->CtbSizeY < context->pic_width
                        ? ((x0 + context->CtbSizeY) >> shift_x) - reach
                        : context->pic_width >> shift_x;
    const int offset = first * context->bytes_per_sample;
    const int line = (row >> context->shift_y[component]) - 1;
    return {context->cur_pic->plane[component] + line * context->cur_pic->linesize[component] + offset,
            offset, (end - first) * context->bytes_per_sample};
}

template <typename Copy>
void for_each_line_above(const HEVRIX_CONTEXT* context, int x0, int row, Copy copy) {
    for (int c = 0; c < (context->chroma_format_idc ? 3 : 1); ++c) copy(c, line_above(context, c, x0, row));
}

}  // namespace

void hevrix_deblock_ctu_vertical(HEVRIX_CONTEXT* context, int x0, int y0, int ctu_addr) {
    deblock_ctu<VERTICAL_EDGES>(context, x0, y0, ctu_addr);
}

// Needs the vertical pass of the next CTU to the right as well, since that one still changes the
// last columns of this CTU.
void hevrix_deblock_ctu_horizontal(HEVRIX_CONTEXT* context, int x0, int y0, int ctu_addr) {
    deblock_ctu<HORIZONTAL_EDGES>(context, x0, y0, ctu_addr);
}

// Call before the CTU's vertical pass: it keeps a copy of the CTU row's last line as it is before
// filtering.
void hevrix_deblock_row_vertical(HEVRIX_CONTEXT* context, int x0, int y0) {
    // Two line buffers alternate between CTU rows: row 1 reads buffer 1, which row 0 filled, and
    // fills buffer 0 for row 2.
    const int parity = (y0 >> context->CtbLog2SizeY) & 1, bottom = y0 + context->CtbSizeY;
    if (y0 > 0)  // the filtered line comes back for the horizontal pass
        for_each_line_above(context, x0, y0, [&](int c, const line_part& part) {
            std::memcpy(part.samples, static_cast<uint8_t*>(context->deblock_line[parity][c]) + part.offset,
                        part.size);
        });
    if (bottom < context->pic_height)
        for_each_line_above(context, x0, bottom, [&](int c, const line_part& part) {
            std::memcpy(context->deblock_scratch[c], part.samples, part.size);
        });
}

// Call after the CTU's vertical pass. It stores the filtered last line for the row below and puts
// the unfiltered one back, because H.265 predicts intra blocks from samples before deblocking.
void hevrix_deblock_row_horizontal(HEVRIX_CONTEXT* context, int x0, int y0) {
    const int parity = (y0 >> context->CtbLog2SizeY) & 1, bottom = y0 + context->CtbSizeY;
    // The last CTU row has no row below, and hevrix_deblock_row_vertical saved nothing for it.
    if (bottom >= context->pic_height) return;
    for_each_line_above(context, x0, bottom, [&](int c, const line_part& part) {
        // The filtered samples must be stored first, as the next copy overwrites them.
        // deblock_line holds a whole picture line and is addressed by offset; deblock_scratch
        // holds just this part, from its start.
        std::memcpy(static_cast<uint8_t*>(context->deblock_line[!parity][c]) + part.offset, part.samples,
                    part.size);
        std::memcpy(part.samples, context->deblock_scratch[c], part.size);
    });
}
