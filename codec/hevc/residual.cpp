// Transform coefficients: parsing, scaling and the calls that add the residual to the prediction
// (H.265 7.3.8.11 and 8.6).
#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "codec/hevc/ctu.h"

namespace {

// Positions of a 4x4 block and of the 4x4 sub-blocks of a transform block, as y << 4 | x.
using SCAN = std::array<uint8_t, 64>;

constexpr SCAN make_scan(int size, int scan_idx) {
    SCAN scan = {};
    int n = 0;
    if (scan_idx == SCAN_DIAGONAL) {
        for (int sum = 0; sum < 2 * size - 1; ++sum)
            for (int x = 0; x <= sum; ++x)
                if (x < size && sum - x < size) scan[n++] = static_cast<uint8_t>((sum - x) << 4 | x);
    } else {
        for (int outer = 0; outer < size; ++outer)
            for (int inner = 0; inner < size; ++inner)
                scan[n++] = static_cast<uint8_t>(scan_idx == SCAN_HORIZONTAL ? outer << 4 | inner
                                                                             : inner << 4 | outer);
    }
    return scan;
}

// The contexts of sig_coeff_flag in a sub-block, by scan position.
using SIG_PATTERN = std::array<uint8_t, 16>;

struct RESIDUAL_TABLES {
    SCAN scan[3][4];                  // by scanIdx and log2 of the size
    uint8_t scan_position[3][4][64];  // the inverse of scan, by (y << log2 of the size) | x
    // Where the coefficients of a sub-block lie from its first one on, by scanIdx, log2 of the transform
    // block's size - 2 and scan position.
    uint8_t offsets[3][4][16];
    // By scanIdx. Patterns 0 to 3 are those of larger blocks, by the coded sub-blocks to the right (1) and
    // below (2); 4 is for 4x4 blocks.
    SIG_PATTERN sig_patterns[3][5];
};

constexpr RESIDUAL_TABLES make_residual_tables() {
    constexpr uint8_t ctx_idx_map[16] = {0, 1, 4, 5, 2, 3, 4, 5, 6, 6, 8, 8, 7, 7, 8, 0};
    RESIDUAL_TABLES tables = {};
    for (int scan_idx = 0; scan_idx < 3; ++scan_idx) {
        for (int log2_size = 0; log2_size < 4; ++log2_size) {
            const SCAN scan = make_scan(1 << log2_size, scan_idx);
            tables.scan[scan_idx][log2_size] = scan;
            for (int n = 0; n < 1 << 2 * log2_size; ++n)
                tables.scan_position[scan_idx][log2_size][(scan[n] >> 4) << log2_size | (scan[n] & 15)] =
                    static_cast<uint8_t>(n);
        }
        for (int i = 0; i < 4; ++i)
            for (int n = 0; n < 16; ++n) {
                const uint8_t at = tables.scan[scan_idx][2][n];
                tables.offsets[scan_idx][i][n] = static_cast<uint8_t>((at >> 4 << (i + 2)) + (at & 15));
            }
        for (int pattern = 0; pattern < 5; ++pattern) {
            SIG_PATTERN& sig = tables.sig_patterns[scan_idx][pattern];
            for (int n = 0; n < 16; ++n) {
                const int x = tables.scan[scan_idx][2][n] & 15, y = tables.scan[scan_idx][2][n] >> 4;
                const int distance = pattern == 0 ? (x + y + 1) / 2 : pattern == 1 ? y : pattern == 2 ? x : 0;
                sig[n] =
                    pattern == 4 ? ctx_idx_map[y << 2 | x] : static_cast<uint8_t>(std::max(2 - distance, 0));
            }
        }
    }
    return tables;
}

constexpr RESIDUAL_TABLES kTables = make_residual_tables();

constexpr int kMaxLevel = 32768;

// coeff_abs_level_remaining; more than kMaxLevel when the stream holds more than a level can be.
[[gnu::always_inline]] inline int decode_coeff_abs_level_remaining(CABAC_ENGINE& cabac, int rice) {
    const uint32_t bins = cabac.peek_bypass();
    const int prefix = std::countl_one(bins << 16);
    if (prefix <= 3) {
        const int length = prefix + 1 + rice;
        return static_cast<int>((prefix << rice) + (cabac.skip_bypass(bins, length) & ((1u << rice) - 1)));
    }
    int extra = prefix - 3;
    if (prefix + 1 + extra + rice <= 16) {
        const uint32_t suffix =
            cabac.skip_bypass(bins, prefix + 1 + extra + rice) & ((1u << (extra + rice)) - 1);
        return static_cast<int>((((1u << extra) + 2) << rice) + suffix);
    }
    extra = cabac.decode_bypass_unary(19) - 3;
    if (extra > 15) return kMaxLevel + 1;
    return static_cast<int>((((1u << extra) + 2) << rice) + cabac.decode_bypass_bits(extra + rice));
}

// levelScale and the power of 2 that a QP stands for.
constexpr std::array<int, 64> kLevelScales = [] {
    constexpr int first[6] = {40, 45, 51, 57, 64, 72};
    std::array<int, 64> scales = {};
    for (int qp = 0; qp < 64; ++qp) scales[qp] = first[qp % 6] << (qp / 6);
    return scales;
}();

// Scaling of one transform block's levels (H.265 8.6.4.2).
struct SCALER {
    int64_t factor;  // levelScale, with 16 for the matrix when there is none
    int64_t rounding;
    int shift;
    const uint8_t* matrix;  // or null
    int matrix_shift;       // from a position in the block to one in the matrix
    int matrix_row_shift;
    int dc;
    int log2_size;

    SCALER(const HEVRIX_CONTEXT* context, int log2_size, int component) : log2_size(log2_size) {
        const int qp = component == 0   ? context->qp_y_prime
                       : component == 1 ? context->qp_cb_prime
                                        : context->qp_cr_prime;
        factor = kLevelScales[qp];
        shift = context->bit_depth + log2_size - 5;
        rounding = int64_t{1} << (shift - 1);
        matrix = nullptr;
        if (!context->sps->scaling_list_enabled_flag) {
            factor *= 16;
            return;
        }
        const SCALING_LIST& list = context->pps->pps_scaling_list_data_present_flag
                                       ? context->pps->scaling_list
                                       : context->sps->scaling_list;
        const int matrix_id = component + (context->cu_is_intra ? 0 : 3);
        matrix = list.lists[log2_size - 2][matrix_id];
        matrix_shift = std::max(log2_size - 3, 0);
        matrix_row_shift = std::min(log2_size, 3);
        dc = log2_size > 3 ? list.dc[log2_size][matrix_id] : matrix[0];
    }

    // position is that of the coefficient in the block, in row order.
    int16_t scale(int level, int position) const {
        int64_t scaled = level * factor;
        if (matrix) {
            const int x = position & ((1 << log2_size) - 1), y = position >> log2_size;
            scaled *=
                position == 0 ? dc : matrix[((y >> matrix_shift) << matrix_row_shift) + (x >> matrix_shift)];
        }
        return static_cast<int16_t>(std::clamp<int64_t>((scaled + rounding) >> shift, -32768, 32767));
    }
};

struct LAST_POSITION {
    int x, y;
};

// Positions not below the block's size come from damaged streams; the caller refuses them.
[[gnu::always_inline]] inline LAST_POSITION decode_last_sig_coeff_pos(CABAC_ENGINE& cabac,
                                                                      CABAC_CONTEXT* states, int component,
                                                                      int log2_size) {
    constexpr uint8_t minimum[10] = {0, 1, 2, 3, 4, 6, 8, 12, 16, 24};
    const int offset = component ? 15 : 3 * (log2_size - 2) + ((log2_size - 1) >> 2);
    const int shift = component ? log2_size - 2 : (log2_size + 1) >> 2;
    const int max = 2 * log2_size - 1;
    int x = 0, y = 0;
    while (x < max && cabac.decode(states[CTX_LAST_X_PREFIX + offset + (x >> shift)])) ++x;
    while (y < max && cabac.decode(states[CTX_LAST_Y_PREFIX + offset + (y >> shift)])) ++y;
    if (x > 3) x = minimum[x] + static_cast<int>(cabac.decode_bypass_bits((x >> 1) - 1));
    if (y > 3) y = minimum[y] + static_cast<int>(cabac.decode_bypass_bits((y >> 1) - 1));
    return {x, y};
}

// sig_coeff_flag of the positions 15 to 1 in diagonal scan. The pattern is known when this is compiled, and
// the loop has no branch: neither the flags nor the places where the context changes could be predicted.
template <int PATTERN>
[[gnu::always_inline]] inline uint32_t decode_sig_coeff_flags(CABAC_ENGINE& cabac, CABAC_CONTEXT* states) {
    constexpr SIG_PATTERN pattern = kTables.sig_patterns[SCAN_DIAGONAL][PATTERN];
    CABAC_CONTEXT local[3] = {states[0], states[1], states[2]};
    uint32_t flags = 0;
#pragma GCC unroll 15
    for (int n = 15; n > 0; --n) flags = flags << 1 | cabac.decode(local[pattern[n]]);
    std::copy_n(local, 3, states);
    return flags << 1;
}

// sig_coeff_flag from scan position n down to 1, as bits by position.
[[gnu::always_inline]] inline uint32_t decode_sig_coeff_flags(CABAC_ENGINE& cabac, CABAC_CONTEXT* states,
                                                              int scan_idx, int pattern, int n) {
    if (n == 15 && scan_idx == SCAN_DIAGONAL) {
        switch (pattern) {
            case 0:
                return decode_sig_coeff_flags<0>(cabac, states);
            case 1:
                return decode_sig_coeff_flags<1>(cabac, states);
            case 2:
                return decode_sig_coeff_flags<2>(cabac, states);
            case 3:
                return decode_sig_coeff_flags<3>(cabac, states);
        }
    }
    const SIG_PATTERN& contexts = kTables.sig_patterns[scan_idx][pattern];
    uint32_t flags = 0;
    for (; n > 0; --n) flags |= cabac.decode(states[contexts[n]]) << n;
    return flags;
}

// Reads the levels of a sub-block's coefficients, whose scan positions are the bits of flags, and hands each
// to store(position, level). False when one is larger than a level can be. greater1_ctx goes from sub-block
// to sub-block.
template <typename STORE>
[[gnu::always_inline]] inline bool decode_levels(CABAC_ENGINE& cabac, CABAC_CONTEXT* greater1_states,
                                                 CABAC_CONTEXT* greater2_state, int* greater1_ctx,
                                                 uint32_t flags, bool hide_signs, STORE store) {
    const int count = std::popcount(flags);
    // Masks by decoding order: the first coefficient has the most significant bit.
    uint32_t greater1 = 0;
    int ctx = 1;
    const int num_greater1 = std::min(count, 8);
    for (int i = 0; i < num_greater1; ++i) {
        const uint32_t flag = cabac.decode(greater1_states[ctx]);
        greater1 = greater1 << 1 | flag;
        // 0 stays, 1 to 3 grow up to 3; a set flag makes it 0.
        ctx = (0xF8 >> 2 * ctx & 3) & (static_cast<int>(flag) - 1);
    }
    *greater1_ctx = ctx;
    greater1 <<= 32 - num_greater1;
    const uint32_t first_greater1 = std::bit_floor(greater1);
    const uint32_t greater2 = greater1 && cabac.decode(*greater2_state) ? first_greater1 : 0;
    // Levels that the flags do not tell in full: two flags for the first one above 1, one for the next ones
    // of the first eight, none for the rest.
    uint32_t unfinished = (greater1 ^ first_greater1) | greater2;
    if (count > 8) unfinished |= 0x00FFFFFF & ~(0xFFFFFFFF >> count);

    const bool sign_hidden = hide_signs && std::bit_width(flags) - std::countr_zero(flags) > 4;
    const int num_signs = count - sign_hidden;
    uint32_t signs = cabac.skip_bypass(cabac.peek_bypass(), num_signs) << (32 - num_signs);

    int rice = 0, sum = 0;
    for (uint32_t i = 0x80000000; flags; i >>= 1, signs <<= 1) {
        int level = 1 + ((greater1 & i) != 0) + ((greater2 & i) != 0);
        if (unfinished & i) {
            level += decode_coeff_abs_level_remaining(cabac, rice);
            if (level > 3 << rice) rice = std::min(rice + 1, 4);
            if (level > kMaxLevel) return false;
        }
        sum += level;
        const int position = std::bit_width(flags) - 1;
        flags ^= 1u << position;
        const int sign = -static_cast<int>(sign_hidden && flags == 0 ? sum & 1 : signs >> 31);
        store(position, (level ^ sign) - sign);
    }
    return true;
}

void reconstruct(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size, int component, bool transform_skip,
                 bool only_dc, int16_t* coefficients, int column_extent, int row_extent, uint64_t coded) {
    const HEVRIX_DSP_MAIN& dsp = context->dsp_main;
    const int stride = context->cur_pic->linesize[component];
    uint8_t* dst = context->cur_pic->plane[component] +
                   ptrdiff_t{y0 >> context->shift_y[component]} * stride +
                   (x0 >> context->shift_x[component]) * context->bytes_per_sample;
    if (context->cu_transquant_bypass_flag)
        dsp.add_residual(dst, stride, coefficients, 1 << log2_size);
    else if (transform_skip)
        dsp.transform_skip_add[log2_size - 2](dst, stride, coefficients);
    else if (component == 0 && log2_size == 2 && context->cu_is_intra)
        dsp.idst4_add(dst, stride, coefficients, context->transform_scratch);
    else if (only_dc)
        dsp.idct_dc_add[log2_size - 2](dst, stride, coefficients);
    else
        dsp.idct_add[log2_size - 2](dst, stride, coefficients, column_extent, row_extent,
                                    context->transform_scratch, &coded);
}

[[gnu::always_inline]] inline int decode_block(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size,
                                               int component, int scan_idx) {
    if (log2_size > 5) {
        hevrix_log("hevrix_cabac", HEVRIX_LOG_ERROR, context->log, "TU size larger than 32\n");
        return 1;
    }
    CABAC_ENGINE cabac = context->cabac;  // a local copy stays in registers
    CABAC_CONTEXT* const states = context->ctx_state;
    const bool is_chroma = component != 0;
    const bool bypass = context->cu_transquant_bypass_flag;

    bool transform_skip = false;
    if (log2_size == 2 && context->pps->transform_skip_enabled_flag && !bypass)
        transform_skip = cabac.decode(states[CTX_TRANSFORM_SKIP + is_chroma]);

    auto [last_x, last_y] = decode_last_sig_coeff_pos(cabac, states, component, log2_size);
    if (last_x >> log2_size || last_y >> log2_size) {
        hevrix_log("hevrix_cabac", HEVRIX_LOG_ERROR, context->log, "%s",
                   last_x >> log2_size ? "last_sig_coeff_x code error" : "last_sig_coeff_y code error");
        return 1;
    }
    if (scan_idx == SCAN_VERTICAL) std::swap(last_x, last_y);

    int16_t* const coefficients = context->coefficients;  // zero until here, and again afterwards
    const auto drop_coefficients = [=] { std::fill_n(coefficients, 1 << 2 * log2_size, int16_t{0}); };
    const bool only_dc = (last_x | last_y) == 0;

    const SCALER scaler(context, log2_size, component);
    const int log2_blocks = log2_size - 2;
    const SCAN& block_scan = kTables.scan[scan_idx][log2_blocks];
    const uint8_t(&offsets)[16] = kTables.offsets[scan_idx][log2_blocks];
    const int last_block =
        kTables.scan_position[scan_idx][log2_blocks][(last_y >> 2) << log2_blocks | last_x >> 2];
    const int last_position = kTables.scan_position[scan_idx][2][(last_y & 3) << 2 | (last_x & 3)];
    const bool hide_signs = context->pps->sign_data_hiding_enabled_flag && !bypass;

    CABAC_CONTEXT* const sig_states = states + CTX_SIG_COEFF + (is_chroma ? 27 : 0);
    CABAC_CONTEXT* const greater1_states = states + CTX_GREATER1 + (is_chroma ? 16 : 0);
    CABAC_CONTEXT* const greater2_states = states + CTX_GREATER2 + (is_chroma ? 4 : 0);

    uint64_t coded = 0;  // sub-block (x, y) is bit 8 * x + y
    int column_extent = 0, row_extent = 0;
    int greater1_ctx = 1;
    for (int block = last_block; block >= 0; --block) {
        const int block_x = block_scan[block] & 15, block_y = block_scan[block] >> 4;
        const int block_bit = 8 * block_x + block_y;
        const int right = static_cast<int>(coded >> 8 >> block_bit) & 1;
        // Row 0 of the next column is no neighbour below.
        const int below = static_cast<int>((coded & ~0x0101010101010101u) >> 1 >> block_bit) & 1;
        const bool is_inferred = block == last_block || block == 0;
        if (!is_inferred && !cabac.decode(states[CTX_CODED_SUB_BLOCK + 2 * is_chroma + (right | below)]))
            continue;
        coded |= uint64_t{1} << block_bit;

        uint32_t flags = 0;  // by scan position
        int next = 15;
        if (block == last_block) {
            flags = 1u << last_position;
            next = last_position - 1;
        }
        const int pattern = log2_size == 2 ? 4 : right + 2 * below;
        CABAC_CONTEXT* block_states = sig_states;
        if (log2_size > 2) {
            if (is_chroma)
                block_states += log2_size == 3 ? 9 : 12;
            else
                block_states += (block ? 3 : 0) + (log2_size > 3 ? 21 : scan_idx == SCAN_DIAGONAL ? 9 : 15);
        }
        flags |= decode_sig_coeff_flags(cabac, block_states, scan_idx, pattern, next);
        if (next >= 0) {
            CABAC_CONTEXT& state =
                block == 0 ? sig_states[0] : block_states[kTables.sig_patterns[scan_idx][pattern][0]];
            const bool is_only_one = !is_inferred && flags == 0;
            flags |= static_cast<uint32_t>(is_only_one || cabac.decode(state));
        }
        if (flags == 0) continue;
        column_extent = std::max(column_extent, 4 * block_x + 4);
        row_extent = std::max(row_extent, 4 * block_y + 4);

        const int ctx_set = (block == 0 || is_chroma ? 0 : 2) + (block != last_block && greater1_ctx == 0);
        const int first = (4 * block_y << log2_size) + 4 * block_x;
        const auto store = [&](int scan_position, int level) {
            const int position = first + offsets[scan_position];
            coefficients[position] = bypass ? static_cast<int16_t>(level) : scaler.scale(level, position);
        };
        if (!decode_levels(cabac, greater1_states + 4 * ctx_set, greater2_states + ctx_set, &greater1_ctx,
                           flags, hide_signs, store)) {
            hevrix_log("hevrix_cabac", HEVRIX_LOG_ERROR, context->log, "coeff greater than max");
            drop_coefficients();
            return 1;
        }
    }
    context->cabac = cabac;

    if (context->stats_mode || finish_motion_comp(context)) {
        drop_coefficients();
        return !context->stats_mode;
    }
    reconstruct(context, x0, y0, log2_size, component, transform_skip, only_dc, coefficients, column_extent,
                row_extent, coded);
    return 0;
}

int decode_residual_coding(HEVRIX_CONTEXT* context, int x0, int y0, int log2_size, int component,
                           int scan_idx) {
    return decode_block(context, x0, y0, log2_size, component, scan_idx);
}

#if defined(__x86_64__)
// The attribute holds for what is inlined here and for nothing else, so no other code needs these
// instructions.
[[gnu::target("bmi2,lzcnt,popcnt")]] int decode_residual_coding_bmi2(HEVRIX_CONTEXT* context, int x0, int y0,
                                                                     int log2_size, int component,
                                                                     int scan_idx) {
    return decode_block(context, x0, y0, log2_size, component, scan_idx);
}
#endif

}  // namespace

hevrix_residual_fn* residual_decoder() {
#if defined(__x86_64__)
    if (hevrix_cpu_avx2) return decode_residual_coding_bmi2;
#endif
    return decode_residual_coding;
}
