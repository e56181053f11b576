// Intra prediction. Unless said otherwise, a vector holds 8 columns of two rows.
#include "codec/vvc/dsp/intra.h"
#include "codec/vvc/dsp/x86/block_avx2.h"

namespace {

// The PDPC weights by scale and distance from the edge; 0 from 3 << scale on.
alignas(32) constexpr int16_t kPdpcWeights[3][64 + 2] = {
    {32, 8, 2}, {32, 16, 8, 4, 2, 1}, {32, 32, 16, 16, 8, 8, 4, 4, 2, 2, 1, 1}};

// Each of two neighbouring values all over its lane, as words.
INLINE vec spread_bytes(const uint8_t* two) {
    // A control byte with its top bit set yields 0. The words 0xFF00 and 0xFF01 therefore put byte
    // 0 all over the first lane and byte 1 over the second, zero-extended.
    return _mm256_shuffle_epi8(broadcast_4(two), lanes(_mm_set1_epi16(-256), _mm_set1_epi16(-255)));
}
INLINE vec spread_words(const int16_t* two) {
    // Both bytes of a word are picked here: bytes 0 and 1 for the first lane, 2 and 3 for the
    // second.
    return _mm256_shuffle_epi8(broadcast_4(two), lanes(_mm_set1_epi16(0x0100), _mm_set1_epi16(0x0302)));
}

// With weights up to 32 and differences up to 255 a product is at most 8160, so two of them still
// add up within a word.
INLINE vec weighted_change(vec target, vec base, vec weights) { return multiply(sub(target, base), weights); }

// Smooths with the weights 1, 2, 1. `dst` has to be a separate buffer, because the next vector
// reads a neighbour that this one would already have smoothed, and it needs room for whole vectors
// past `count`. `dst[0]` is left alone.
void filter_ref(uint8_t* dst, const uint8_t* src, int count) {
    for (int i = 1; i < count; i += 32) {
        const vec before = load(src + i - 1), after = load(src + i + 1);
        // `avg` rounds up, so the odd bit is taken off to round the first average down; the second
        // then gives exactly (a + 2b + c + 2) >> 2. For 1, 3, 2 the averages are 2 - 1 = 1 and
        // then 2; without the correction the result would be 3.
        const vec odd = _mm256_and_si256(_mm256_xor_si256(before, after), bytes(1));
        store(dst + i, _mm256_avg_epu8(_mm256_sub_epi8(_mm256_avg_epu8(before, after), odd), load(src + i)));
    }
    // The last sample has no right neighbour to use and is copied. This must follow the loop,
    // whose vectors may have written over it.
    dst[count] = src[count];
}

// strip(x, top samples) gives the function that predicts a pair of rows from their left samples, going down.
INLINE void predict_flat(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top,
                         const uint8_t* left, bool pdpc, auto strip) {
    // The scale grows with the area: an 8x8 block gives (3 + 3 - 2) >> 2 = 1.
    const int16_t* weights = pdpc ? kPdpcWeights[(log2_width + log2_height - 2) >> 2] : nullptr;
    for (int x = 0; x < 1 << log2_width; x += 8) {
        const vec above = load_samples(top + 1 + x, top + 1 + x);
        // The returned function may carry state from one pair of rows to the next, as in `planar`,
        // so it has to be called once per pair, from the top.
        auto next_rows = strip(x, above);
        for (int y = 0; y < 1 << log2_height; y += 2) {
            const vec beside = spread_bytes(left + 1 + y);
            vec pred = next_rows(beside);
            if (weights) {
                // The left sample's weight falls with the column and the top sample's with the
                // row. Both changes are taken from the same unmodified prediction and rounded
                // together: prediction 100, left 120 at weight 32 and top 100 give 100 + ((640 +
                // 32) >> 6) = 110.
                const vec change = add(weighted_change(beside, pred, both_halves(load_half(weights + x))),
                                       weighted_change(above, pred, spread_words(weights + y)));
                pred = add(pred, rounded_shift(change, 6));
            }
            store_samples(dst + y * kWorkStride + x, dst + (y + 1) * kWorkStride + x, pred);
        }
    }
}

void planar(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top, const uint8_t* left,
            bool pdpc) {
    const int width = 1 << log2_width, height = 1 << log2_height;
    // Index 0 of both arrays is the corner, so these are the samples just past the end of the top
    // row and of the left column.
    const vec top_right = words(top[1 + width]), bottom_left = words(left[1 + height]),
              sizes = word_pairs(width, height);
    const vec shift = _mm256_set1_epi32(log2_width + log2_height);
    predict_flat(dst, log2_width, log2_height, top, left, pdpc, [&](int x, vec above) {
        const vec right_weights = add(columns_of_lane(), words(x + 1));
        const vec left_weights = sub(words(width), right_weights),
                  from_right = multiply(right_weights, top_right);
        const vec slope = sub(bottom_left, above);
        // The vertical part is above * height + slope * (y + 1), here for rows 0 and 1. It stays
        // in a word, as it is a mix of two samples with weights that sum to the height.
        vec vertical =
            add(multiply(above, words(height)), multiply(slope, lanes(_mm_set1_epi16(1), _mm_set1_epi16(2))));
        return [=](vec beside) mutable {
            const vec horizontal = add(multiply(beside, left_weights), from_right);
            // Each part is scaled by the other dimension, which makes their gains equal. In an 8x8
            // block with top, left and bottom left at 80 and top right at 160, the first sample
            // has parts 640 and 720: (640 + 720) * 8 >> 6 is 170, and the last rounded halving
            // gives 85.
            const vec low = _mm256_madd_epi16(_mm256_unpacklo_epi16(vertical, horizontal), sizes);
            const vec high = _mm256_madd_epi16(_mm256_unpackhi_epi16(vertical, horizontal), sizes);
            // Both lanes move down two rows, so each adds the slope twice.
            vertical = add(vertical, add(slope, slope));
            return rounded_shift(
                _mm256_packs_epi32(_mm256_srav_epi32(low, shift), _mm256_srav_epi32(high, shift)), 1);
        };
    });
}

void dc(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top, const uint8_t* left, bool pdpc) {
    // The value is the same everywhere, and `predict_flat` is used for its stores and the optional
    // PDPC step.
    const vec value = words(vvrix_intra_dc_value(log2_width, log2_height, top, left));
    predict_flat(dst, log2_width, log2_height, top, left, pdpc,
                 [value](int, vec) { return [value](vec) { return value; }; });
}

// Of the 8 bytes at each of 8 places: two rows in each result.
INLINE void transpose(__m128i (&rows)[4], auto place) {
    __m128i pairs[4];
    for (int i = 0; i < 4; ++i) pairs[i] = _mm_unpacklo_epi8(load_8(place(2 * i)), load_8(place(2 * i + 1)));
    // The low halves come first, so that the loop below can join neighbours. Byte 3 of place 5
    // ends up in `rows[1]` at position 8 + 5.
    const __m128i fours[4] = {_mm_unpacklo_epi16(pairs[0], pairs[1]), _mm_unpacklo_epi16(pairs[2], pairs[3]),
                              _mm_unpackhi_epi16(pairs[0], pairs[1]), _mm_unpackhi_epi16(pairs[2], pairs[3])};
    for (int i = 0; i < 4; i += 2) {
        rows[i] = _mm_unpacklo_epi32(fours[i], fours[i + 1]);
        rows[i + 1] = _mm_unpackhi_epi32(fours[i], fours[i + 1]);
    }
}

// From here to angular, all is as a vertical mode sees it.
INLINE void interpolate_lines(uint8_t* dst, int stride, int length, int lines,
                              const vvrix_intra_direction& d) {
    const uint8_t* main = d.main + d.ref_idx;
    const vvrix_intra_taps& phases = *d.taps;
    const int angle = d.angle;
    // Positions count 1/32 samples along the reference. The shift rounds down and the mask gives
    // the matching remainder for negative angles too: -10 is sample -1 and phase 22. Lines are
    // made in twos.
    for (int position = (1 + d.ref_idx) * angle; lines > 0;
         lines -= 2, position += 2 * angle, dst += 2 * stride) {
        const uint8_t *upper = main + (position >> 5), *lower = main + ((position + angle) >> 5);
        // The first lane gets the taps of the upper line and the second lane those of the lower
        // line.
        const vec both = _mm256_blend_epi32(broadcast_4(phases[position & 31]),
                                            broadcast_4(phases[(position + angle) & 31]), 0xF0);
        const vec taps[2] = {tap_pair(both, 0), tap_pair(both, 1)};
        for (int x = 0; x < length; x += 8)
            store_samples(dst + x, dst + stride + x,
                          rounded_shift(filter_row<2>(load_halves(upper + x, lower + x), taps), 6));
    }
}

INLINE void combine_with_side(uint8_t* dst, int stride, int length, int lines,
                              const vvrix_intra_direction& d) {
    const int reach = 3 << d.pdpc_scale;
    // In the purely vertical mode the change is the side sample minus the corner, and otherwise
    // the side sample minus the prediction. The mask chooses without a branch in the loop.
    const vec corner = words(d.side[0]), from_corner = words(d.angle ? 0 : -1);
    for (int x = 0; x < reach && x < length; x += 8) {
        const vec weights = both_halves(load_half(kPdpcWeights[d.pdpc_scale] + x));
        const uint8_t* columns[8];
        // For each column this finds where its direction meets the side; going down a line moves
        // one sample along it. An `inverse_angle` of 512 gives (512 + 256) >> 9 = 1 for column 0,
        // so its first line uses `side[2]`. Columns past `reach` have weight 0 and just need an
        // address that can be read.
        for (int i = 0; i < 8; ++i)
            columns[i] = d.side + 1 + (x + i < reach ? ((x + i + 1) * d.inverse_angle + 256) >> 9 : 0);
        // Each column's 8 side samples lie together in memory, so they are transposed into rows to
        // match the prediction. Eight lines are updated per pass, even when `lines` is 4.
        for (int y = 0; y < lines; y += 8) {
            __m128i side[4];
            transpose(side, [&](int i) { return columns[i] + y; });
            for (int i = 0; i < 4; ++i) {
                uint8_t* at = dst + (y + 2 * i) * stride + x;
                const vec pred = load_samples(at, at + stride);
                const vec change = weighted_change(_mm256_cvtepu8_epi16(side[i]),
                                                   _mm256_blendv_epi8(pred, corner, from_corner), weights);
                store_samples(at, at + stride, add(pred, rounded_shift(change, 6)));
            }
        }
    }
}

void angular(uint8_t* dst, int width, int height, const vvrix_intra_direction& d) {
    constexpr int kTurnedStride = 64;
    alignas(32) uint8_t turned[64 * kTurnedStride];
    // A horizontal mode is predicted as a vertical one with width and height swapped, in a buffer
    // of its own, and transposed into `dst` at the end.
    uint8_t* out = d.horizontal ? turned : dst;
    const int stride = d.horizontal ? kTurnedStride : kWorkStride;
    const int length = d.horizontal ? height : width, lines = d.horizontal ? width : height;
    interpolate_lines(out, stride, length, lines, d);
    // This corrects the finished prediction in place, so it must follow the interpolation and come
    // before the transposition.
    if (d.pdpc_scale != d.kNoPdpc) combine_with_side(out, stride, length, lines, d);
    if (!d.horizontal) return;
    for (int y = 0; y < height; y += 8)
        for (int x = 0; x < width; x += 8) {
            __m128i rows[4];
            transpose(rows, [&](int i) { return turned + (x + i) * kTurnedStride + y; });
            for (int i = 0; i < 4; ++i)
                store_8_and_8(dst + (y + 2 * i) * kWorkStride + x, dst + (y + 2 * i + 1) * kWorkStride + x,
                              rows[i]);
        }
}

void cclm_apply(uint8_t* dst, const uint8_t* luma, int width, int height, bool collocated,
                const vvrix_cclm_model models[2]) {
    // Stores through a byte pointer may alias the parameters, so a local copy spares reading them
    // again after each store.
    const vvrix_cclm_model both[2] = {models[0], models[1]};
    // Weighs the luma sample of each chroma column and the one right of it.
    const auto pairs = [](const uint8_t* at, int own, int next) {
        // The lanes lie two luma rows apart, which is one chroma row. The low byte of the word
        // weighs the even sample and the high byte the odd one.
        return _mm256_maddubs_epi16(load_halves(at, at + 2 * kWorkStride), words(next << 8 | own));
    };
    for (; height > 0; height -= 2, dst += 2 * kWorkStride, luma += 4 * kWorkStride)
        for (int x = 0; x < width; x += 8) {
            const uint8_t *at = luma + 2 * x, *below = at + kWorkStride;
            // Both shapes have weights that sum to 8. The collocated one is a cross with 4 in the
            // middle and 1 on each arm; the other takes 1, 2, 1 from each of two rows. The luma
            // must therefore be readable one column to the left and, for the cross, one row above.
            const vec others = collocated ? add(pairs(at - kWorkStride, 1, 0), pairs(below, 1, 0))
                                          : add(pairs(below - 1, 1, 0), pairs(below, 2, 1));
            const vec own_row = add(pairs(at - 1, 1, 0), pairs(at, collocated ? 4 : 2, 1));
            const vec mean = rounded_shift(add(own_row, others), 3);
            for (int plane = 0; plane < 2; ++plane) {
                // The product is kept in 16 bits, so slope times sample has to fit a signed word.
                // This shift rounds down.
                const vec scaled = _mm256_sra_epi16(multiply(mean, words(both[plane].slope)),
                                                    _mm_cvtsi32_si128(both[plane].shift));
                uint8_t* to = dst + plane * kWorkCrOffset + x;
                store_samples(to, to + kWorkStride, add(scaled, words(both[plane].offset)));
            }
        }
}

void mip_matrix(uint8_t* reduced, int log2_size, const uint8_t* matrix, const int16_t* input, int base,
                bool transposed) {
    // Eight inputs enter every sum. One that a block size does not use must be 0 or have a stored
    // weight of 32, which stands for 0.
    const vec inputs = both_halves(load_half(input));
    // Four outputs in each lane: the even ones in the first, the odd ones in the second.
    const auto eight = [&](const uint8_t* weights) {
        vec sums[4];
        for (int i = 0; i < 4; ++i)
            sums[i] = _mm256_madd_epi16(sub(load_samples(weights + 16 * i), words(32)), inputs);
        // The shift by 5 here and the rounded halving after packing make one rounded shift by 6.
        return _mm256_srai_epi32(
            _mm256_hadd_epi32(_mm256_hadd_epi32(sums[0], sums[1]), _mm256_hadd_epi32(sums[2], sums[3])), 5);
    };
    for (int i = 0; i < 1 << 2 * log2_size; i += 16) {
        const vec values =
            add(rounded_shift(_mm256_packs_epi32(eight(matrix + 8 * i), eight(matrix + 8 * i + 64)), 1),
                words(base));
        // Packing leaves the 8 even outputs before the 8 odd ones, and the shuffle interleaves
        // them into order again.
        store_half(reduced + i,
                   _mm_shuffle_epi8(pack_to_bytes(values),
                                    _mm_setr_epi8(0, 8, 1, 9, 2, 10, 3, 11, 4, 12, 5, 13, 6, 14, 7, 15)));
    }
    if (!transposed) return;
    if (log2_size == 2)
        return store_half(
            reduced, _mm_shuffle_epi8(load_half(reduced),
                                      _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15)));
    __m128i rows[4];
    // The matrix is transposed in place: all 64 bytes are in `rows` before the first one is
    // written back.
    transpose(rows, [reduced](int i) { return reduced + 8 * i; });
    for (int i = 0; i < 4; ++i) store_half(reduced + 16 * i, rows[i]);
}

// A vector holds 16 columns of one row.
void mip_upsample(uint8_t* dst, int log2_width, int log2_height, const uint8_t* reduced, int log2_size,
                  const uint8_t* top, const uint8_t* left) {
    const int shift_x = log2_width - log2_size, shift_y = log2_height - log2_size, spacing = 1 << shift_y;
    // before + (after - before) * steps >> shift, with rounding; the shifts are at most 4.
    const auto between = [](vec before, vec after, vec steps_by_2048) {
        // The factors 16 and 2048 cancel the 15-bit shift of the multiplication. At shift 2, a
        // difference of 10 and 1 step give (10 + 2) >> 2 = 3. A full set of steps gives `after`
        // exactly.
        return add(before, _mm256_mulhrs_epi16(_mm256_slli_epi16(sub(after, before), 4), steps_by_2048));
    };
    for (int x = 0; x < 1 << log2_width; x += 16) {
        const vec columns = add(columns_of_row(), words(x));
        // A reduced sample sits at the last column of its span. With `shift_x` 1, column 5 takes
        // sample 2 unchanged, and column 4 lies halfway between samples 1 and 2. The set high byte
        // makes the shuffle clear the upper half of each word.
        const vec known = _mm256_or_si256(_mm256_srli_epi16(columns, shift_x), words(-256));
        const vec steps = _mm256_slli_epi16(
            add(_mm256_and_si256(columns, words((1 << shift_x) - 1)), words(1)), 11 - shift_x);
        vec above = load_samples(top + 1 + x);
        uint8_t* to = dst + x;
        for (int i = 0; i < 1 << log2_size; ++i) {
            const __m128i row = load_8(reduced + (i << log2_size));
            // Moving the row up by one byte lets the same index find the sample before, with the
            // left neighbour in front of the first.
            const __m128i with_left = _mm_insert_epi8(_mm_slli_si128(row, 1), left[(i + 1) * spacing], 0);
            const vec below = between(_mm256_shuffle_epi8(both_halves(with_left), known),
                                      _mm256_shuffle_epi8(both_halves(row), known), steps);
            for (int step = 1; step <= spacing; ++step, to += kWorkStride)
                store_samples(to, between(above, below, words(step << (11 - shift_y))));
            // The last step has just written `below` itself, so the next span starts from it. The
            // first span starts from the row over the block.
            above = below;
        }
    }
}

}  // namespace

// The list fills the table by position, so its order has to follow the order of the members of
// `vvrix_dsp_intra`.
void vvrix_dsp_intra_init_avx2(vvrix_dsp_intra* table) {
    *table = {filter_ref, planar, dc, angular, cclm_apply, mip_matrix, mip_upsample};
}
