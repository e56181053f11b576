// Coding quadtree, coding units and transform trees (H.265 7.3.8.4 to 7.3.8.10).
#include <algorithm>
#include <array>
#include <cassert>
#include <cstdlib>

#include "codec/hevc/ctu.h"
#include "codec/hevc/z_scan.h"

namespace {

// Two bits hold depths 0 to 3, enough for 64x64 down to 8x8.
int ct_depth(const PRED_INFO_UNIT* unit) { return unit->info >> PRED_INFO_CT_DEPTH_SHIFT & 3; }
int intra_mode(const PRED_INFO_UNIT* unit) { return unit->info >> PRED_INFO_INTRA_MODE_SHIFT & 63; }

// --- Quantisation parameters (H.265 8.6.1)

void update_qp_offsets(HEVRIX_CONTEXT* context) {
    const PPS& pps = *context->pps;
    const SLICE_HEADER& slice = *context->slice;
    const int bit_depth_offset = context->QpBdOffsetC;
    // The clamp admits negative values down to the bit depth offset, and adding that offset
    // afterwards brings them to zero or above. With 10-bit samples the offset is 12, and the sum
    // is clamped to -12 to 57.
    const auto derive = [=, qp_y = context->qp_y](int offset) {
        return chroma_qp(std::clamp(qp_y + offset, -bit_depth_offset, 57)) + bit_depth_offset;
    };
    context->qp_y_prime = context->qp_y + context->QpBdOffsetY;
    context->qp_cb_prime = derive(pps.pps_cb_qp_offset + slice.slice_cb_qp_offset);
    context->qp_cr_prime = derive(pps.pps_cr_qp_offset + slice.slice_cr_qp_offset);
}

void set_qp_y(HEVRIX_CONTEXT* context, int qp_y) {
    // The early return relies on the derived values belonging to the current slice. A new slice
    // may bring other chroma offsets with the same QpY, which is why reset_qp derives them without
    // this test.
    if (qp_y == context->qp_y) return;
    context->qp_y = qp_y;
    update_qp_offsets(context);
}

// Predicts the group's QpY, which its coding units have until one of them codes a difference.
void start_quantization_group(HEVRIX_CONTEXT* context, int x, int y) {
    // Lets the first transform unit of the group that has coefficients read a difference.
    context->is_cu_qp_delta_coded = false;
    const PRED_INFO_UNIT* unit = context->pred_info_grid + (y >> 2) * context->grid_stride + (x >> 2);
    const int mask = context->CtbSizeY - 1;
    const int previous = context->qp_y;  // of the last coding unit in decoding order
    // A neighbour counts only inside the same CTU; at the CTU's left or upper edge the previous
    // QpY takes its place. With 30 to the left and 33 above, the prediction is (30 + 33 + 1) >> 1
    // = 32.
    const int left = x & mask ? unit[-1].qp_y : previous;
    const int above = y & mask ? unit[-context->grid_stride].qp_y : previous;
    set_qp_y(context, (left + above + 1) >> 1);
}

int decode_cu_qp_delta(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    CABAC_CONTEXT* const states = context->ctx_state + CTX_CU_QP_DELTA;
    // The prefix is a run of at most five 1-bins, the first with a context of its own and the
    // others sharing the second.
    int delta = 0;
    while (delta < 5 && cabac.decode(states[delta > 0])) ++delta;
    if (delta == 5) {
        // The rest is an Exp-Golomb code of order 0. After a full prefix, k = 2 and the bits 01
        // give 5 + 3 + 1 = 9. The limit of 16 keeps the sum well inside an int, and the range
        // check below rejects what is too large.
        const int k = cabac.decode_bypass_unary(16);
        delta += (1 << k) - 1 + static_cast<int>(cabac.decode_bypass_bits(k));
    }
    if (delta && cabac.decode_bypass()) delta = -delta;

    // -26 to 25 for 8-bit luma, and -32 to 31 for 10-bit luma, where the offset is 12.
    const int lowest = -(26 + context->QpBdOffsetY / 2), highest = 25 + context->QpBdOffsetY / 2;
    if (delta < lowest || delta > highest)
        return hevrix_fail(context->log, "The cu_qp_delta %d is outside the valid range, [%d, %d].\n", delta,
                           lowest, highest);
    context->is_cu_qp_delta_coded = true;
    const int offset = context->QpBdOffsetY;
    // context->qp_y is still the group's prediction here. The sum wraps around the range of QpY:
    // for 8 bits, 50 + 5 gives (55 + 52) % 52 = 3. Adding 52 + 2 * offset first keeps the dividend
    // from going negative, even with the lowest QpY and the lowest difference.
    set_qp_y(context, (context->qp_y + delta + 52 + 2 * offset) % (52 + offset) - offset);
    return 0;
}

// --- Transform tree

// Which reference samples of an intra block are decoded already (H.265 6.4.1).
int derive_intra_avail(const HEVRIX_CONTEXT* context, int x0, int y0, int size) {
    // Positions are taken relative to the CTU. Inside it the z-scan order tells what is decoded
    // already; beyond its edges the CTU flags do.
    const int mask = context->CtbSizeY - 1;
    const int x = x0 & mask, y = y0 & mask;
    const int ctu = context->ctu_avail_flags;
    const bool left = x || ctu & CTU_LEFT;
    const bool above = y || ctu & CTU_ABOVE;
    // Off the left edge, the corner sample lies in the row above, so it shares that row's
    // availability. On the left edge but below the top it lies in the CTU to the left, and at the
    // CTU's own corner in the diagonal one.
    const bool above_left = x ? above : y ? left : (ctu & CTU_ABOVE_LEFT) != 0;
    const bool at_right_edge = x + size > mask;
    // In the top row the samples belong to the CTU above, or to the one right of that when the
    // block ends at the right edge. Lower down, a block at the right edge would need the next CTU,
    // which isn't decoded yet. Elsewhere the order decides: a 4x4 block at (0, 4) has its
    // above-right at (4, 3), which is earlier, but one at (4, 4) would need (8, 3), which is
    // later.
    const bool above_right = y == 0 ? (at_right_edge ? (ctu & CTU_ABOVE_RIGHT) != 0 : above)
                                    : !at_right_edge && z_scan(x + size, y - 1) < z_scan(x, y);
    // Samples under the CTU's lower edge belong to a later row of CTUs. On the left edge the CTU
    // to the left is complete, so no order needs comparing.
    const bool below_left = y + size <= mask && (x == 0 ? left : z_scan(x - 1, y + size) < z_scan(x, y));
    return (below_left ? INTRA_BELOW_LEFT : 0) | (left ? INTRA_LEFT : 0) |
           (above_left ? INTRA_ABOVE_LEFT : 0) | (above ? INTRA_ABOVE : 0) |
           (above_right ? INTRA_ABOVE_RIGHT : 0);
}

// Scan order of the coefficients of 4x4 blocks, and of 8x8 luma blocks, by intra prediction mode.
SCAN_ORDER scan_order(int mode) {
    // Angular modes within four steps of horizontal, 6 to 14, are scanned vertically, and those
    // around vertical, 22 to 30, horizontally. Planar and DC are far from both and get the
    // diagonal scan.
    constexpr int kNear = 4;
    if (std::abs(mode - INTRA_HORIZONTAL) <= kNear) return SCAN_VERTICAL;
    return std::abs(mode - INTRA_VERTICAL) <= kNear ? SCAN_HORIZONTAL : SCAN_DIAGONAL;
}

// Passed by value down the tree: a child starts as a copy of its parent, and so inherits the
// parent's chroma flags until it reads its own.
struct TRANSFORM_NODE {
    int x, y;  // luma
    int log2_size;
    int depth;
    int index;            // among the four nodes of the parent
    bool cbf_cb, cbf_cr;  // of this node; of the parent while it isn't parsed
};

int decode_transform_unit(HEVRIX_CONTEXT* context, const TRANSFORM_NODE& node, bool cbf_luma) {
    const bool is_intra = context->cu_is_intra;
    const bool has_chroma = context->chroma_format_idc != 0;
    const bool cbf_chroma = node.cbf_cb || node.cbf_cr;
    if (is_intra) {
        // A coding unit is aligned to its size, so the bit of half its size in a position tells
        // which half the node is in. In an 8x8 unit at (16, 8), a node at (20, 8) has 20 & 4 set
        // and 8 & 4 clear, which is block 1.
        const int half = 1 << (context->log2_cb_size - 1);
        const int block = context->intra_split_flag ? ((node.x & half) != 0) + 2 * ((node.y & half) != 0) : 0;
        context->cur_intra_luma_mode = context->intra_luma_modes[block];
        context->cur_intra_chroma_mode = context->intra_chroma_mode;
    }

    // The difference comes before the first coefficients of the group. For 4x4 nodes the chroma
    // flags are the parent's, so the first of the four may read it although it has no coefficients
    // itself.
    if ((cbf_luma || cbf_chroma) && context->pps->cu_qp_delta_enabled_flag &&
        !context->is_cu_qp_delta_coded) {
        if (decode_cu_qp_delta(context)) return 1;
        const bool is_first = node.x == context->cu_x && node.y == context->cu_y;
        // Transform units of this coding unit that came earlier were stored while QpY was still
        // the prediction, so the unit's QP has to be stored again. Before the first one there is
        // nothing to correct.
        if (!is_first) store_cu_qp(context);
    }
    store_pred_info(context, node.x, node.y, node.log2_size, cbf_luma,
                    is_intra ? context->cur_intra_luma_mode : int{INTRA_DC});

    // Gathering statistics needs the syntax but no predicted samples.
    const bool predicts = is_intra && !context->stats_mode;
    if (predicts) {
        assert(context->num_waiting_units == 0);  // else the neighbours' samples are those of another picture
        // Stays in the context, where the chroma blocks of a node larger than 4x4 use it too.
        context->intra_avail = derive_intra_avail(context, node.x, node.y, 1 << node.log2_size);
        context->dsp_intra.pred_block[node.log2_size - 2](context, node.x, node.y, 0);
    }
    // Selects the scan by mode for luma of 4x4 and 8x8. The same flag serves chroma, where such
    // nodes have 4x4 blocks; the 8x8 chroma of a 16x16 node keeps the diagonal scan.
    const bool small = is_intra && node.log2_size <= 3;
    if (cbf_luma &&
        context->decode_residual_coding(context, node.x, node.y, node.log2_size, 0,
                                        small ? scan_order(context->cur_intra_luma_mode) : SCAN_DIAGONAL))
        return hevrix_fail(context->log, "decode luma residual error\n");

    // The chroma of four 4x4 luma blocks is one block, which comes with the fourth.
    const bool is_shared = node.log2_size == 2;
    if (!has_chroma || (is_shared && node.index != 3)) return 0;
    // Goes back from the fourth luma block to the corner of the 8x8 area: (12, 12) becomes (8, 8).
    // The position stays in luma samples.
    const int x = is_shared ? node.x - 4 : node.x, y = is_shared ? node.y - 4 : node.y;
    const int log2_size = is_shared ? 2 : node.log2_size - 1;
    // The availability found above was that of the fourth 4x4 block, but the shared chroma block
    // covers the whole 8x8 area.
    if (predicts && is_shared) context->intra_avail = derive_intra_avail(context, x, y, 8);
    const int scan_idx = small ? scan_order(context->cur_intra_chroma_mode) : SCAN_DIAGONAL;
    for (int component = 1; component < 3; ++component) {
        // Each component is predicted just before its own residual is decoded, as the stream has
        // Cb complete before Cr.
        if (predicts) context->dsp_intra.pred_block[log2_size - 2](context, x, y, component);
        const bool cbf = component == 1 ? node.cbf_cb : node.cbf_cr;
        if (cbf && context->decode_residual_coding(context, x, y, log2_size, component, scan_idx))
            return hevrix_fail(context->log,
                               component == 1 ? "decode cb residual error\n" : "decode cr residual error\n");
    }
    return 0;
}

// Reads the flags of one node, then either descends into its four quarters or hands the leaf to
// decode_transform_unit.
int decode_transform_node(HEVRIX_CONTEXT* context, TRANSFORM_NODE node) {
    CABAC_ENGINE& cabac = context->cabac;
    CABAC_CONTEXT* const states = context->ctx_state;
    const SPS& sps = *context->sps;
    const int log2_size = node.log2_size;
    // Four intra modes force one split at the root, so that each transform block has a single
    // mode.
    const bool intra_split = context->intra_split_flag && node.depth == 0;

    // The forced split of an intra unit uses up a level, so the limit grows by one with it.
    const int max_depth = context->cu_is_intra
                              ? sps.max_transform_hierarchy_depth_intra + context->intra_split_flag
                              : sps.max_transform_hierarchy_depth_inter;
    bool split;
    if (log2_size <= sps.MaxTbLog2SizeY && log2_size > sps.MinTbLog2SizeY && node.depth < max_depth &&
        !intra_split) {
        // Sizes 32, 16 and 8 use the contexts 0, 1 and 2.
        split = cabac.decode(states[CTX_SPLIT_TRANSFORM + 5 - log2_size]);
    } else {
        // With no depth allowed for inter units, one that has several prediction units is still
        // split once.
        const bool inter_split =
            max_depth == 0 && !context->cu_is_intra && context->part_mode != PART_2Nx2N && node.depth == 0;
        // Without a coded flag the split follows from the sizes and modes: a 64x64 unit with
        // transforms of at most 32x32 is split without reading a bin.
        split = log2_size > sps.MaxTbLog2SizeY || intra_split || inter_split;
    }

    if (log2_size > 2) {
        // A clear flag of the parent holds for all its children, so nothing is read for them. 4x4
        // nodes read no chroma flags and keep the parent's, which describe the shared chroma
        // block.
        if (node.cbf_cb) node.cbf_cb = cabac.decode(states[CTX_CBF_CHROMA + node.depth]);
        if (node.cbf_cr) node.cbf_cr = cabac.decode(states[CTX_CBF_CHROMA + node.depth]);
    }
    if (split) {
        // Nodes of 2x2 would index the prediction functions below their first entry.
        if (log2_size <= 2) return hevrix_fail(context->log, "tu size out of range\n");
        const int half = 1 << (log2_size - 1);
        // The children come in z-scan order, which derive_intra_avail relies on; the index of the
        // last tells the transform unit that shared chroma is due.
        for (int i = 0; i < 4; ++i) {
            TRANSFORM_NODE child = node;
            child.x += (i & 1) * half;
            child.y += (i >> 1) * half;
            --child.log2_size;
            ++child.depth;
            child.index = i;
            if (decode_transform_node(context, child)) return 1;
        }
        return 0;
    }

    // At the root of an inter unit without chroma coefficients the flag isn't coded: the unit is
    // known to have a residual, so it must be luma.
    bool cbf_luma = true;
    if (context->cu_is_intra || node.depth || node.cbf_cb || node.cbf_cr)
        cbf_luma = cabac.decode(states[CTX_CBF_LUMA + (node.depth == 0)]);
    return decode_transform_unit(context, node, cbf_luma);
}

// --- Coding unit

int decode_part_mode(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    CABAC_CONTEXT* const states = context->ctx_state + CTX_PART_MODE;
    if (cabac.decode(states[0])) return PART_2Nx2N;
    const bool is_smallest = context->log2_cb_size == context->MinCbLog2SizeY;
    // Intra units get here only at the smallest size, where a 0-bin can mean nothing else.
    if (context->cu_is_intra) return PART_NxN;

    const bool is_horizontal = cabac.decode(states[1]);
    // The smallest units have no asymmetric partitions. At 8x8 there is no inter NxN either, so 00
    // is complete as Nx2N; at larger smallest sizes a third bin follows, 001 for Nx2N and 000 for
    // NxN.
    if (is_smallest) {
        if (is_horizontal) return PART_2NxN;
        return context->log2_cb_size == 3 || cabac.decode(states[2]) ? PART_Nx2N : PART_NxN;
    }
    // With asymmetric partitions allowed, a 1-bin here means the symmetric one.
    if (!context->sps->amp_enabled_flag || cabac.decode(states[3]))
        return is_horizontal ? PART_2NxN : PART_Nx2N;
    const int second = static_cast<int>(cabac.decode_bypass());
    // Relies on each pair of asymmetric modes having consecutive values, the one with the small
    // unit first coming first.
    return (is_horizontal ? PART_2NxnU : PART_nLx2N) + second;
}

// H.265 8.4.2: the three modes that are most probable after those to the left and above.
std::array<uint8_t, 3> most_probable_modes(int a, int b) {
    const auto modes = [](int first, int second, int third) {
        return std::array{static_cast<uint8_t>(first), static_cast<uint8_t>(second),
                          static_cast<uint8_t>(third)};
    };
    if (a == b) {
        // Two equal modes below 2 are both planar or both DC, which have no neighbouring angles.
        if (a < 2) return modes(INTRA_PLANAR, INTRA_DC, INTRA_VERTICAL);
        // Adds the angles on both sides, wrapping around within 2 to 33: mode 10 brings 9 and 11,
        // mode 2 brings 33 and 3, and mode 34 also 33 and 3.
        return modes(a, 2 + ((a + 29) & 31), 2 + ((a - 1) & 31));
    }
    // The third is the first of planar, DC and vertical that isn't among the two.
    const int third = a != INTRA_PLANAR && b != INTRA_PLANAR ? INTRA_PLANAR
                      : a != INTRA_DC && b != INTRA_DC       ? INTRA_DC
                                                             : INTRA_VERTICAL;
    return modes(a, b, third);
}

// Neighbours that aren't intra coded, and PCM units, are stored with DC, so their modes can be
// read from the grid without asking what they are.
void decode_intra_modes(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    const int blocks = context->intra_split_flag ? 4 : 1;
    const int half = 1 << (context->log2_cb_size - 3);  // of the coding unit, in 4x4 units
    uint8_t* const modes = context->intra_luma_modes;

    bool is_most_probable[4];
    // The stream has these flags for all blocks before the first mode, hence two loops.
    for (int i = 0; i < blocks; ++i)
        is_most_probable[i] = cabac.decode(context->ctx_state[CTX_PREV_INTRA_LUMA_PRED]);
    // The row of CTUs above counts as DC, so that nobody has to keep its modes.
    const bool has_above = context->above_grid && context->cu_y & (context->CtbSizeY - 1);
    for (int i = 0; i < blocks; ++i) {
        const int row = i >> 1, column = i & 1;
        // The right-hand blocks take the mode just derived to their left; the others look in the
        // grid, half a unit further down for the second row.
        const int left = column ? modes[i - 1]
                         : context->left_grid
                             ? intra_mode(context->left_grid + row * half * context->grid_stride)
                             : INTRA_DC;
        // The lower blocks follow the upper ones of this unit, whose modes aren't in the grid yet.
        const int above = row         ? modes[i - 2]
                          : has_above ? intra_mode(context->above_grid + column * half)
                                      : INTRA_DC;
        std::array<uint8_t, 3> candidates = most_probable_modes(left, above);
        if (is_most_probable[i]) {
            modes[i] = candidates[cabac.decode_bypass_unary(2)];
        } else {
            // Five bits number the 32 modes that remain of 35 without the candidates. Going
            // through the candidates in ascending order, each one at or below the mode moves it up
            // by one: with 0, 1 and 26, the value 24 becomes 25, 26 and then 27. Another order
            // could miss a step.
            int mode = static_cast<int>(cabac.decode_bypass_bits(5));
            std::sort(candidates.begin(), candidates.end());
            for (const int candidate : candidates) mode += mode >= candidate;
            modes[i] = static_cast<uint8_t>(mode);
        }
    }
    if (context->chroma_format_idc == 0) return;

    // A 0-bin leaves chroma with the luma mode, that of the first block when there are four.
    context->intra_chroma_mode = modes[0];
    if (cabac.decode(context->ctx_state[CTX_INTRA_CHROMA_PRED_MODE])) {
        constexpr uint8_t chroma_modes[4] = {INTRA_PLANAR, INTRA_VERTICAL, INTRA_HORIZONTAL, INTRA_DC};
        const uint8_t mode = chroma_modes[cabac.decode_bypass_bits(2)];
        // A listed mode equal to the luma mode would only repeat what the 0-bin says, so it stands
        // for the last angular mode instead.
        context->intra_chroma_mode = mode == modes[0] ? uint8_t{INTRA_LAST_MODE} : mode;
    }
}

// Copies raw samples that lie between two arithmetic codewords, then starts the engine again
// behind them.
int decode_pcm_samples(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    const SPS& sps = *context->sps;
    const int size = 1 << context->log2_cb_size;
    const int components = context->chroma_format_idc ? 3 : 1;
    // The two chroma planes together have half as many samples as luma. An 8x8 unit with 8 bits
    // throughout takes 512 + 256 = 768 bits, or 96 bytes.
    const int64_t bits = int64_t{size} * size * sps.PcmBitDepthY +
                         (components > 1 ? int64_t{size} * size / 2 * sps.PcmBitDepthC : 0);
    // Valid because the PCM flag was a terminate bin of 1, which ended the codeword.
    const int64_t start = cabac.byte_position(), bytes = (bits + 7) / 8;
    if (start + bytes > cabac.size()) return 1;

    RBSP_READER reader(cabac.data() + start, static_cast<int>(bytes));
    for (int component = 0; component < components; ++component) {
        const int depth = component ? sps.PcmBitDepthC : sps.PcmBitDepthY;
        // Scales samples coded with fewer bits up to the depth of the picture.
        const int shift = context->bit_depth - depth;
        const int width = size >> context->shift_x[component], height = size >> context->shift_y[component];
        // In bytes, as row is a byte pointer even when samples have two; the horizontal offset is
        // scaled for the same reason.
        const int stride = context->cur_pic->linesize[component];
        uint8_t* row = context->cur_pic->plane[component] +
                       ptrdiff_t{context->cu_y >> context->shift_y[component]} * stride +
                       (context->cu_x >> context->shift_x[component]) * context->bytes_per_sample;
        for (int y = 0; y < height; ++y, row += stride) {
            for (int x = 0; x < width; ++x) {
                const uint32_t sample = reader.u(depth) << shift;
                if (context->bytes_per_sample == 1)
                    row[x] = static_cast<uint8_t>(sample);
                else
                    reinterpret_cast<uint16_t*>(row)[x] = static_cast<uint16_t>(sample);
            }
        }
    }
    // The engine's data now begins behind the samples, so its positions count from there. The
    // contexts aren't part of the engine and keep their states.
    cabac.init(cabac.data() + start + bytes, cabac.size() - start - bytes);
    return 0;
}

// The prediction units of each PartMode, in quarters of the coding unit.
struct PARTITION {
    // A 4 puts the split at the far edge of the coding unit, outside its samples.
    uint8_t split_x, split_y;  // 4: no boundary
    uint8_t count;
    struct {
        uint8_t x, y, width, height;
    } units[4];
};
// Indexed by part_mode, so the rows must keep the order of the PART_ constants.
constexpr PARTITION kPartitions[8] = {
    {4, 4, 1, {{0, 0, 4, 4}}},
    {4, 2, 2, {{0, 0, 4, 2}, {0, 2, 4, 2}}},
    {2, 4, 2, {{0, 0, 2, 4}, {2, 0, 2, 4}}},
    {2, 2, 4, {{0, 0, 2, 2}, {2, 0, 2, 2}, {0, 2, 2, 2}, {2, 2, 2, 2}}},
    {4, 1, 2, {{0, 0, 4, 1}, {0, 1, 4, 3}}},
    {4, 3, 2, {{0, 0, 4, 3}, {0, 3, 4, 1}}},
    {1, 4, 2, {{0, 0, 1, 4}, {1, 0, 3, 4}}},
    {3, 4, 2, {{0, 0, 3, 4}, {3, 0, 1, 4}}},
};

int decode_prediction_units(HEVRIX_CONTEXT* context) {
    const PARTITION& partition = kPartitions[context->part_mode];
    // Turns quarters into samples: in a 32x32 unit the shift is 3, and a width of 3 becomes 24.
    const int shift = context->log2_cb_size - 2;
    context->pu_split_x = context->cu_x + (partition.split_x << shift);
    context->pu_split_y = context->cu_y + (partition.split_y << shift);
    for (int i = 0; i < partition.count; ++i) {
        const auto& unit = partition.units[i];
        if (decode_pu(context, context->cu_x + (unit.x << shift), context->cu_y + (unit.y << shift),
                      unit.width << shift, unit.height << shift, i))
            return hevrix_fail(context->log, "decode PU error\n");
    }
    return 0;
}

int decode_intra_cu_header(HEVRIX_CONTEXT* context) {
    const SPS& sps = *context->sps;
    const int size = 1 << context->log2_cb_size;
    // Clears what an earlier inter unit left there.
    context->pu_motion[0] = {{}, {-1, -1}};
    context->pu_split_x = context->cu_x + size;
    context->pu_split_y = context->cu_y + size;
    // The order of the conditions matters: the terminate bin is in the stream only if the others
    // hold, and reading it otherwise would lose the position.
    context->pcm_flag = sps.pcm_enabled_flag && context->part_mode == PART_2Nx2N &&
                        context->log2_cb_size >= sps.Log2MinIpcmCbSizeY &&
                        context->log2_cb_size <= sps.Log2MaxIpcmCbSizeY && context->cabac.decode_terminate();
    if (!context->pcm_flag) {
        decode_intra_modes(context);
        return 0;
    }
    const int64_t start = bit_position(context);
    if (decode_pcm_samples(context)) return hevrix_fail(context->log, "deocde pcm error\n");
    if (context->stats_mode) collect_residual_statistics(context, bit_position(context) - start);
    // Adds to the bypass that the transquant flag may have set already.
    context->deblock_bypass |= sps.pcm_loop_filter_disabled_flag;
    return 0;
}

// The unit as the syntax has it, up to and with its residual.
int decode_coding_unit(HEVRIX_CONTEXT* context) {
    CABAC_ENGINE& cabac = context->cabac;
    CABAC_CONTEXT* const states = context->ctx_state;
    const bool is_intra_slice = context->slice->slice_type == SLICE_I;
    const PRED_INFO_UNIT* const left = context->left_grid;
    const PRED_INFO_UNIT* const above = context->above_grid;

    // The context still describes the previous coding unit, so each field that this one may not
    // read is given its default first.
    context->cu_transquant_bypass_flag =
        context->pps->transquant_bypass_enabled_flag && cabac.decode(states[CTX_TRANSQUANT_BYPASS]);
    context->deblock_bypass = context->cu_transquant_bypass_flag;
    context->cu_skip_flag = false;
    context->pcm_flag = false;
    context->intra_split_flag = false;
    context->cu_is_intra = is_intra_slice;
    context->part_mode = PART_2Nx2N;
    if (!is_intra_slice) {
        // The number of skipped neighbours, 0 to 2, selects the context of the flag.
        const int neighbours =
            (left && left->info & PRED_INFO_SKIP) + (above && above->info & PRED_INFO_SKIP);
        context->cu_skip_flag = cabac.decode(states[CTX_SKIP + neighbours]);
        if (context->cu_skip_flag) {
            // A skipped unit has its prediction units and nothing else, neither a mode nor a
            // residual.
            if (decode_prediction_units(context)) return 1;
            store_pred_info(context, context->cu_x, context->cu_y, context->log2_cb_size, false, INTRA_DC);
            return 0;
        }
        context->cu_is_intra = cabac.decode(states[CTX_PRED_MODE]);
    }
    // Larger intra units aren't partitioned, so no bin is read for them and the default of 2Nx2N
    // stands.
    if (!context->cu_is_intra || context->log2_cb_size == context->MinCbLog2SizeY)
        context->part_mode = decode_part_mode(context);

    bool has_residual = true;
    if (context->cu_is_intra) {
        if (finish_motion_comp(context)) return 1;  // for the neighbours' samples
        context->intra_split_flag = context->part_mode == PART_NxN;
        if (decode_intra_cu_header(context)) return 1;
        has_residual = !context->pcm_flag;
    } else {
        if (decode_prediction_units(context)) return 1;
        const bool is_merged = context->merge_flag && context->part_mode == PART_2Nx2N;
        // A merged 2Nx2N unit without a residual would have been coded as skipped, so the flag is
        // left out and taken as 1. With a single prediction unit, merge_flag is that unit's.
        has_residual = is_merged || cabac.decode(states[CTX_RQT_ROOT_CBF]);
    }
    // Otherwise the transform units store the prediction info, each for its own area.
    if (!has_residual) {
        store_pred_info(context, context->cu_x, context->cu_y, context->log2_cb_size, false, INTRA_DC);
        return 0;
    }
    const int64_t start = context->stats_mode ? bit_position(context) : 0;
    const bool has_chroma = context->chroma_format_idc != 0;
    // Both chroma flags start set when there is chroma, which makes the root read them.
    if (decode_transform_node(
            context, {context->cu_x, context->cu_y, context->log2_cb_size, 0, 0, has_chroma, has_chroma}))
        return hevrix_fail(context->log, "deocde transform tree error\n");
    if (context->stats_mode) collect_residual_statistics(context, bit_position(context) - start);
    return 0;
}

// Sets the position and size that the functions below take from the context.
int decode_cu(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size) {
    context->cu_x = x0;
    context->cu_y = y0;
    context->log2_cb_size = log2_size;
    context->ct_depth = context->CtbLog2SizeY - log2_size;
    if (!context->stats_mode) return decode_coding_unit(context);

    // The bits are counted around the whole unit, including its flags and its residual.
    const int64_t start = bit_position(context);
    if (decode_coding_unit(context)) return 1;
    collect_cu_statistics(context, bit_position(context) - start);
    return 0;
}

int decode_quadtree_node(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size) {
    const int size = 1 << log2_size;
    const int mask = context->CtbSizeY - 1;
    const PRED_INFO_UNIT* const grid = context->pred_info_grid + (y0 >> 2) * context->grid_stride + (x0 >> 2);
    // Inside the CTU the neighbour is decoded already; at its edge the CTU flags decide, and null
    // stands for one that may not be used.
    const PRED_INFO_UNIT* const left = x0 & mask || context->ctu_avail_flags & CTU_LEFT ? grid - 1 : nullptr;
    const PRED_INFO_UNIT* const above =
        y0 & mask || context->ctu_avail_flags & CTU_ABOVE ? grid - context->grid_stride : nullptr;

    bool split = log2_size > context->MinCbLog2SizeY;
    // A node that crosses the picture's edge is split without a bin, down to the smallest size.
    if (split && x0 + size <= context->pic_width && y0 + size <= context->pic_height) {
        const int depth = context->CtbLog2SizeY - log2_size;
        // Counts the neighbours that are split more deeply than this node, which selects one of
        // three contexts.
        const int deeper = (left && ct_depth(left) > depth) + (above && ct_depth(above) > depth);
        split = context->cabac.decode(context->ctx_state[CTX_SPLIT_CU + deeper]);
    }
    // A group is a node of the group size, or a larger coding unit.
    if (context->pps->cu_qp_delta_enabled_flag && log2_size >= context->Log2MinCuQpDeltaSize &&
        (!split || log2_size == context->Log2MinCuQpDeltaSize))
        start_quantization_group(context, x0, y0);

    if (!split) {
        // Set only at a leaf, since the nodes in between have other neighbours.
        context->left_grid = left;
        context->above_grid = above;
        return decode_cu(context, x0, y0, log2_size) ? hevrix_fail(context->log, "decode cu error\n") : 0;
    }
    const int half = size >> 1;
    // Quarters that begin outside the picture aren't coded. With a height of 1080, the 16x16 node
    // at y = 1072 has only its upper two, because the lower ones would begin at 1080.
    for (int y = y0; y < std::min(y0 + size, context->pic_height); y += half)
        for (int x = x0; x < std::min(x0 + size, context->pic_width); x += half)
            if (decode_quadtree_node(context, x, y, log2_size - 1)) return 1;
    return 0;
}

}  // namespace

void reset_qp(HEVRIX_CONTEXT* context) {
    // Assigned directly and not through set_qp_y, which would keep the old chroma values if QpY
    // happened to be equal.
    context->qp_y = context->slice->SliceQpY;
    update_qp_offsets(context);
}

// Decodes the CTU at ctb_x and ctb_y, starting from a node of the full CTU size.
int decode_coding_quadtree(HEVRIX_CONTEXT* context) {
    return decode_quadtree_node(context, context->ctb_x << context->CtbLog2SizeY,
                                context->ctb_y << context->CtbLog2SizeY, context->CtbLog2SizeY);
}
