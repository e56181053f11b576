// Affine subblocks with PROF, DMVR and BDOF.
#include "codec/vvc/dsp/inter.h"
#include "codec/vvc/dsp/x86/block_avx2.h"

namespace {

// --- Affine prediction: a subblock in each lane, two of its rows in a vector ---

INLINE void refine_with_flow(vec (&rows)[2], const vvrix_affine_subblock* blocks,
                             const vvrix_prof_offsets& prof) {
    // Six rows of the reference, from the ring's left column on.
    vec ring[6];
    // Phases count sixteenths, so the shift by 3 rounds to the nearest whole sample: 7 gives 0 and
    // 8 gives 1. One row up and one column left of that lies the corner of the 6x6 area around the
    // 4x4 block.
    const auto corner = [](const vvrix_affine_subblock& block) {
        return block.at + ((block.phase_y >> 3) - 1) * ptrdiff_t{block.stride} + (block.phase_x >> 3) - 1;
    };
    const uint8_t *left = corner(blocks[0]), *right = corner(blocks[1]);
    for (vec& row : ring) {
        row = load_halves(left, right);
        left += blocks[0].stride;
        right += blocks[1].stride;
    }
    constexpr char o = -1;
    const vec inner_columns = both_halves(_mm_setr_epi8(1, o, 2, o, 3, o, 4, o, 1, o, 2, o, 3, o, 4, o));
    const vec left_column = both_halves(_mm_setr_epi8(0, o, o, o, o, o, o, o, 8, o, o, o, o, o, o, o));
    const vec right_column = both_halves(_mm_setr_epi8(o, o, o, o, o, o, 5, o, o, o, o, o, o, o, 13, o));

    // Taking off the gain of 64 brings the prediction to the scale of plain samples, so that
    // differences with the ring make sense.
    const vec coarse[2] = {shift_right(rows[0], 6), shift_right(rows[1], 6)};
    // The block's rows moved by one, with the ring filling in at the ends: rows -1 and 0, then 1
    // and 2, then 3 and 4. The vertical gradient of rows 0 and 1 is thus the second vector minus
    // the first, and that of rows 2 and 3 the third minus the second.
    const vec shifted[3] = {_mm256_alignr_epi8(coarse[0], _mm256_shuffle_epi8(ring[0], inner_columns), 8),
                            _mm256_alignr_epi8(coarse[1], coarse[0], 8),
                            _mm256_alignr_epi8(_mm256_shuffle_epi8(ring[5], inner_columns), coarse[1], 8)};
    for (int i = 0; i < 2; ++i) {
        // The ring's rows beside these two block rows. Shifting a 64-bit row by one word frees its
        // first or last column, and the shuffles place the ring sample from column 0 or 5 there.
        const vec beside = _mm256_unpacklo_epi64(ring[2 * i + 1], ring[2 * i + 2]);
        const vec before =
            _mm256_or_si256(_mm256_slli_epi64(coarse[i], 16), _mm256_shuffle_epi8(beside, left_column));
        const vec after =
            _mm256_or_si256(_mm256_srli_epi64(coarse[i], 16), _mm256_shuffle_epi8(beside, right_column));
        const vec along_x = multiply(sub(after, before), both_halves(load_half(prof.x + 8 * i)));
        const vec along_y = multiply(sub(shifted[i + 1], shifted[i]), both_halves(load_half(prof.y + 8 * i)));
        // The correction is bounded before it is added, and both sums saturate instead of
        // wrapping. The offsets in `prof` are the same for both blocks.
        rows[i] = _mm256_adds_epi16(rows[i], clamp_words(_mm256_adds_epi16(along_x, along_y), -8192, 8191));
    }
}

// Two subblocks that lie side by side in the prediction are made per pass, so `count` has to be
// even. Their sources and strides may differ.
void affine_luma(int16_t* pred, const vvrix_affine_subblock* blocks, int count,
                 const vvrix_prof_offsets* prof) {
    for (; count > 0; count -= 2, blocks += 2, pred += 8) {
        // The outer taps are 0.
        const auto inner_taps = [](int left, int right) {
            // Shifting by a byte drops the first tap and leaves the inner six in front, where
            // three pairs can be picked.
            return _mm256_srli_epi64(
                lanes(load_8(vvrix_luma_filter_affine[left]), load_8(vvrix_luma_filter_affine[right])), 8);
        };
        const vec bytes_x = inner_taps(blocks[0].phase_x, blocks[1].phase_x),
                  bytes_y = inner_taps(blocks[0].phase_y, blocks[1].phase_y);
        // Doubling each byte and shifting right by 8 extends its sign to a word. The shuffles
        // below then repeat one pair of taps across each lane.
        const vec words_y = shift_right(_mm256_unpacklo_epi8(bytes_y, bytes_y), 8);
        const vec taps_x[3] = {tap_pair(bytes_x, 0), tap_pair(bytes_x, 1), tap_pair(bytes_x, 2)};
        const vec taps_y[3] = {_mm256_shuffle_epi32(words_y, 0x00), _mm256_shuffle_epi32(words_y, 0x55),
                               _mm256_shuffle_epi32(words_y, 0xAA)};

        const ptrdiff_t left_stride = blocks[0].stride, right_stride = blocks[1].stride;
        // Six taps take in 2 samples before the position and 3 after it, in both directions.
        const uint8_t *left = blocks[0].at - 2 * left_stride - 2,
                      *right = blocks[1].at - 2 * right_stride - 2;
        vec pairs[8], above = filter_row<3>(load_halves(left, right), taps_x);
        // Nine filtered rows make 8 overlapping pairs, and output row y uses the pairs y, y + 2
        // and y + 4. The last row, 3, ends with pair 7.
        for (vec& pair : pairs) {
            const vec row = filter_row<3>(load_halves(left += left_stride, right += right_stride), taps_x);
            pair = _mm256_unpacklo_epi16(above, row);
            above = row;
        }
        const auto output_row = [&](int y) {
            const vec outer = _mm256_add_epi32(_mm256_madd_epi16(pairs[y], taps_y[0]),
                                               _mm256_madd_epi16(pairs[y + 4], taps_y[2]));
            return _mm256_srai_epi32(_mm256_add_epi32(outer, _mm256_madd_epi16(pairs[y + 2], taps_y[1])), 6);
        };
        vec rows[2] = {_mm256_packs_epi32(output_row(0), output_row(1)),
                       _mm256_packs_epi32(output_row(2), output_row(3))};
        // This has to come before the permutation below, as it expects a whole block in each lane.
        if (prof) refine_with_flow(rows, blocks, *prof);
        // Packing leaves rows 0 and 1 of one block in a lane. Swapping the middle quarters puts
        // the same row of both blocks into one half, ready to be stored as 8 columns.
        for (int i = 0; i < 2; ++i)
            store_halves(pred + 2 * i * kPredStride, pred + (2 * i + 1) * kPredStride,
                         _mm256_permute4x64_epi64(rows[i], 0xD8));
    }
}

// --- DMVR ---

void dmvr_bilinear(int16_t* area, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
                   int phase_x, int phase_y) {
    // Phases are in sixteenths. The shift by 11 makes the later rounded multiplication compute
    // (difference * phase + 8) >> 4, and the phase must stay below 16 to fit a word.
    const vec taps = words(phase_x << 8 | (16 - phase_x)), weight_below = words(phase_y << 11);
    const auto along_row = [&](const uint8_t* at) {
        // The taps sum to 16 and 2 bits are taken off, so results are 4 times the sample. Samples
        // 100 and 104 at phase 4 give (1200 + 416 + 2) >> 2 = 404, which is 4 * 101.
        return rounded_shift(filter_row<1>(load_halves(at, at + 8), &taps), 2);
    };
    for (int x = 0; x < width; x += 16) {
        const uint8_t* line = src + x;
        // The filtered row above is carried down, so `height + 1` source rows are read and each is
        // filtered once.
        vec above = along_row(line);
        for (int y = 0; y < height; ++y) {
            const vec row = along_row(line += src_stride);
            store(area + y * kDmvrStride + x, add(above, _mm256_mulhrs_epi16(sub(row, above), weight_below)));
            above = row;
        }
    }
}

INLINE vec add_distance(vec sum, vec a, vec b) { return add(sum, distance(a, b)); }

// 1 for the columns of the unit.
INLINE vec unit_columns(int width) { return lanes(_mm_set1_epi16(1), _mm_set1_epi16(width > 8)); }

INLINE int total(vec sums) {
    __m128i sum = _mm_add_epi32(low_half(sums), high_half(sums));
    sum = _mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0x4E));
    return _mm_cvtsi128_si32(_mm_add_epi32(sum, _mm_shuffle_epi32(sum, 0xB1)));
}

int dmvr_cost(const int16_t* first, const int16_t* second, int width, int height) {
    vec sum = zero();
    // Every other row counts. The sums stay in words until the multiplication widens them and
    // drops unused columns.
    for (int y = 0; y < height; y += 2)
        sum = add_distance(sum, load(first + y * kDmvrStride), load(second + y * kDmvrStride));
    return total(_mm256_madd_epi16(sum, unit_columns(width)));
}

// The sums of every other vertical offset, Count of them from `top` on. They share their rows, which are
// loaded once.
template <int Count>
INLINE void add_column_of_offsets(vec* sums, int top, const int16_t* first, const int16_t* second,
                                  int height) {
    // Both blocks start at the same row, yet the offsets have to be mirrored: first at +d goes
    // with second at -d. Reading `b` backwards does that, which needs `top` to be 1 - Count. With
    // Count 3 and top -2, the rows -2, 0, 2 of `first` meet 2, 0, -2 of `second`.
    first += top * kDmvrStride;
    second += top * kDmvrStride;
    vec a[Count], b[Count];
    // Entry 0 is left unset, since the first pass of the loop below moves entry 1 into it.
    for (int i = 1; i < Count; ++i, first += 2 * kDmvrStride, second += 2 * kDmvrStride) {
        a[i] = load(first);
        b[i] = load(second);
    }
#pragma GCC unroll 4
    for (; height > 0; height -= 2, first += 2 * kDmvrStride, second += 2 * kDmvrStride) {
        // The window slides down by one loaded row, and the new row is the last offset's.
        for (int i = 0; i < Count; ++i) {
            a[i] = i + 1 < Count ? a[i + 1] : load(first);
            b[i] = i + 1 < Count ? b[i + 1] : load(second);
        }
        for (int i = 0; i < Count; ++i) sums[2 * i] = add_distance(sums[2 * i], a[i], b[Count - 1 - i]);
    }
}

int dmvr_search(const int16_t* first, const int16_t* second, int width, int height, int* costs) {
    constexpr int kOffsets = kDmvrSpan * kDmvrSpan, kIndexBits = 5;
    const vec columns = unit_columns(width);
    vec sums[kOffsets];
    for (int x = -kDmvrRange; x <= kDmvrRange; ++x) {
        vec column[kDmvrSpan] = {};
        // Rows are sampled in steps of 2, so offsets of equal parity share them. The even ones
        // fill entries 0, 2 and 4, the odd ones 1 and 3. Moving `first` by x and `second` by -x
        // mirrors the horizontal offset as well.
        add_column_of_offsets<3>(column, -2, first + x, second - x, height);
        add_column_of_offsets<2>(column + 1, -1, first + x, second - x, height);
        for (int row = 0; row < kDmvrSpan; ++row)
            sums[row * kDmvrSpan + kDmvrRange + x] = _mm256_madd_epi16(column[row], columns);
    }

    // A key is a cost with its index below it.
    costs[kOffsets - 1] = total(sums[kOffsets - 1]);
    // The last offset is done alone, so the others can go in groups of four. In a key the cost
    // decides and the index breaks ties: cost 100 gives 3207 at index 7 and 3212 at index 12, so
    // the minimum is the earlier one. A cost must stay below 1 << 26.
    __m128i best = _mm_set1_epi32(costs[kOffsets - 1] << kIndexBits | (kOffsets - 1));
    for (int i = 0; i < kOffsets - 1; i += 4) {
        // Two rounds of adding neighbours leave one partial sum per offset in each lane, and
        // adding the lanes gives four totals at once.
        const vec halves = _mm256_hadd_epi32(_mm256_hadd_epi32(sums[i], sums[i + 1]),
                                             _mm256_hadd_epi32(sums[i + 2], sums[i + 3]));
        const __m128i four = _mm_add_epi32(low_half(halves), high_half(halves));
        store_half(costs + i, four);
        best = _mm_min_epi32(
            best, _mm_or_si128(_mm_slli_epi32(four, kIndexBits), _mm_setr_epi32(i, i + 1, i + 2, i + 3)));
    }
    best = _mm_min_epi32(best, _mm_shuffle_epi32(best, 0x4E));
    // The low bits of the smallest key are the index of the best offset, counted row by row. The
    // costs themselves are left in `costs`.
    return _mm_cvtsi128_si32(_mm_min_epi32(best, _mm_shuffle_epi32(best, 0xB1))) & ((1 << kIndexBits) - 1);
}

// Copies a block and repeats its edge samples `kDmvrRange` times on each side.
void dmvr_pad(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height) {
    // The upper lane is loaded from this column on. Narrow blocks have nothing in it.
    const int second = width > 16 - kDmvrRange ? 16 - kDmvrRange : 0;
    const vec wanted = _mm256_setr_epi8(0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17,
                                        18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29);
    // Limiting the wanted column to `width - 1` repeats the right edge, as the leading zeros do
    // for the left one. The start of each lane's load is then taken off.
    const vec order = _mm256_sub_epi8(_mm256_min_epu8(wanted, bytes(width - 1)),
                                      lanes(_mm_setzero_si128(), _mm_set1_epi8(char(second))));
    vec row = _mm256_shuffle_epi8(load_halves(src, src + second), order);
    // The first row is stored once for itself and `kDmvrRange` times as the padding above it.
    for (int i = 0; i <= kDmvrRange; ++i, dst += kDmvrPadStride) store(dst, row);
    for (int y = 1; y < height; ++y, dst += kDmvrPadStride) {
        src += src_stride;
        store(dst, row = _mm256_shuffle_epi8(load_halves(src, src + second), order));
    }
    // `row` still holds the last row of the block, which is repeated below it.
    for (int i = 0; i < kDmvrRange; ++i, dst += kDmvrPadStride) store(dst, row);
}

// --- BDOF: a row of the unit in a vector ---

// The terms that are summed over the 6x6 samples around each 4x4 block. Six rows of them fit in 16 bits.
enum { kGx2, kGy2, kGxGy, kGxDi, kGyDi, kTerms };

// Sums the four columns of each block and the one on either side, into both halves of the block's 64 bits.
class WindowSum {
public:
    INLINE explicit WindowSum(int width) {
        constexpr char o = -1;
        const __m128i first = _mm_setr_epi8(0, 1, 8, 9, o, o, o, o, 6, 7, o, o, o, o, o, o);
        const __m128i last_column = _mm_setr_epi8(o, o, o, o, o, o, o, o, o, o, 14, 15, o, o, o, o);
        const __m128i last = _mm_setr_epi8(o, o, 8, 9, o, o, o, o, 6, 7, 14, 15, o, o, o, o);
        const __m128i from_right = _mm_setr_epi8(o, o, o, o, o, o, o, o, o, o, 0, 1, o, o, o, o);
        const __m128i from_left = _mm_setr_epi8(14, 15, o, o, o, o, o, o, o, o, o, o, o, o, o, o);
        // Absent entries are all ones, so the AND joins the two patterns. When the unit ends at
        // column 8, the second block takes its own last column again instead of one from the other
        // lane.
        mInLane = lanes(width > 8 ? first : _mm_and_si128(first, last_column), last);
        mAcross = lanes(width > 8 ? from_right : _mm_set1_epi8(o), from_left);
    }

    INLINE vec operator()(vec columns) const {
        // `outer` has the neighbours to the left and right in the first two words of each block.
        // Where the neighbour is in the other lane, it comes from the copy with swapped lanes.
        const vec outer =
            _mm256_or_si256(_mm256_shuffle_epi8(columns, mInLane),
                            _mm256_shuffle_epi8(_mm256_permute4x64_epi64(columns, 0x4E), mAcross));
        // The first 32 bits get two columns and both neighbours, the other 32 the remaining two
        // columns. Adding the swapped halves puts the full sum in both.
        const vec halves =
            _mm256_add_epi32(_mm256_madd_epi16(columns, words(1)), _mm256_madd_epi16(outer, words(1)));
        return _mm256_add_epi32(halves, _mm256_shuffle_epi32(halves, 0xB1));
    }

private:
    vec mInLane, mAcross;
};

// Where the divisor is 0, so is the value.
INLINE vec flow_quotient(vec value, vec divisor) {
    // The exponent of the float is the rounded-down binary logarithm, so the division becomes a
    // shift: 100 by 20 gives 100 >> 4 = 6. A divisor of 0 yields a negative count, which shifts
    // the whole value out. The divisor must not be negative, or its sign would end up in the
    // exponent.
    const vec exponent = _mm256_srli_epi32(_mm256_castps_si256(_mm256_cvtepi32_ps(divisor)), 23);
    const vec quotient = _mm256_srav_epi32(value, _mm256_sub_epi32(exponent, _mm256_set1_epi32(127)));
    return _mm256_min_epi32(_mm256_max_epi32(quotient, _mm256_set1_epi32(-15)), _mm256_set1_epi32(15));
}

// The flow of each block, as pairs of words.
INLINE vec optical_flow(const vec* columns, const WindowSum& window) {
    // The horizontal flow comes first, because the vertical one is found from what it leaves
    // unexplained.
    const vec x = flow_quotient(_mm256_slli_epi32(window(columns[kGxDi]), 2), window(columns[kGx2]));
    const vec explained = _mm256_srai_epi32(_mm256_mullo_epi32(x, window(columns[kGxGy])), 1);
    const vec y = flow_quotient(_mm256_sub_epi32(_mm256_slli_epi32(window(columns[kGyDi]), 2), explained),
                                window(columns[kGy2]));
    // Both flows are within 15 of 0, so each fits a word: x goes into the low one and y into the
    // high one.
    return _mm256_blend_epi16(x, _mm256_slli_epi32(y, 16), 0xAA);
}

void bdof(uint8_t* dst, const vvrix_bdof_source sources[2], int width, int height) {
    const vec columns = columns_of_row();
    // These pick the columns whose outer neighbour lies outside the prediction and has to come
    // from the ring of nearest samples.
    const vec first_column = _mm256_cmpeq_epi16(columns, words(0)),
              last_column = _mm256_cmpeq_epi16(columns, words(width - 1));
    const auto coarse = [](const int16_t* at) { return shift_right(load(at), 6); };

    vec gradient_x[2][16], gradient_y[2][16];
    for (int list = 0; list < 2; ++list) {
        const ptrdiff_t stride = sources[list].stride;
        const int16_t* pred = sources[list].pred;
        const uint8_t* ring = sources[list].nearest;
        vec above = load_samples(ring - stride), row = coarse(pred);
        for (int y = 0; y < height; ++y, pred += kPredStride, ring += stride) {
            // Inside the block the neighbours come from the prediction, and past the last row from
            // the ring. `above` and `row` roll down, so each row is scaled once.
            const vec below = y + 1 < height ? coarse(pred + kPredStride) : load_samples(ring + stride);
            // The prediction is loaded one column to either side as well. What lies outside the
            // unit is masked off, but it must be readable.
            gradient_x[list][y] =
                sub(_mm256_blendv_epi8(coarse(pred + 1), load_samples(ring + 1), last_column),
                    _mm256_blendv_epi8(coarse(pred - 1), load_samples(ring - 1), first_column));
            gradient_y[list][y] = sub(below, above);
            above = row;
            row = below;
        }
    }

    const int16_t *first = sources[0].pred, *second = sources[1].pred;
    const auto terms_of_row = [&](vec* terms, int y) {
        const vec gx = shift_right(add(gradient_x[0][y], gradient_x[1][y]), 1);
        const vec gy = shift_right(add(gradient_y[0][y], gradient_y[1][y]), 1);
        const vec di = sub(shift_right(load(second + y * kPredStride), 4),
                           shift_right(load(first + y * kPredStride), 4));
        // Products are replaced by one factor with the sign of the other, and 0 where the other is
        // 0: gx -6 and gy -3 give 6. That keeps the sums small enough for words.
        terms[kGx2] = _mm256_abs_epi16(gx);
        terms[kGy2] = _mm256_abs_epi16(gy);
        terms[kGxGy] = _mm256_sign_epi16(gx, gy);
        terms[kGxDi] = _mm256_sign_epi16(di, gx);
        terms[kGyDi] = _mm256_sign_epi16(di, gy);
    };

    // Each block shares its first two rows of terms with the block above.
    const WindowSum window(width);
    vec flows[4], shared[kTerms], terms[kTerms];
    terms_of_row(terms, 0);
    // There is no row above the block, so row 0 counts twice in the first window.
    for (int i = 0; i < kTerms; ++i) shared[i] = add(terms[i], terms[i]);
    for (int y = 0; y < height; y += 4) {
        vec sums[kTerms];
        for (int i = 0; i < kTerms; ++i) sums[i] = shared[i];
        for (int row = 1; row <= 2; ++row) {
            terms_of_row(terms, y + row);
            for (int i = 0; i < kTerms; ++i) sums[i] = add(sums[i], terms[i]);
        }
        // `shared` has been added to this block's sums and can be reused. It now collects rows y +
        // 3 and y + 4, which end this window and begin the next one. At the bottom y + 3 is taken
        // twice.
        terms_of_row(shared, y + 3);
        terms_of_row(terms, y + 4 < height ? y + 4 : y + 3);
        for (int i = 0; i < kTerms; ++i) {
            shared[i] = add(shared[i], terms[i]);
            sums[i] = add(sums[i], shared[i]);
        }
        flows[y / 4] = optical_flow(sums, window);
    }

    for (int y0 = 0; y0 < height; y0 += 4) {
        // Unpacking low takes columns 0 to 3 and 8 to 11, the first block of each lane, and
        // unpacking high the second block. The flows are spread to match.
        const vec low_flow = _mm256_shuffle_epi32(flows[y0 / 4], 0x00),
                  high_flow = _mm256_shuffle_epi32(flows[y0 / 4], 0xAA);
        for (int y = y0; y < y0 + 4; ++y) {
            const vec a = load(first + y * kPredStride), b = load(second + y * kPredStride);
            const vec dx = sub(gradient_x[0][y], gradient_x[1][y]),
                      dy = sub(gradient_y[0][y], gradient_y[1][y]);
            // Each sample is a + b + dx * x + dy * y, computed in 32 bits. Packing may saturate,
            // but such a value would clip after the shift by 7 in any case.
            const vec low = _mm256_add_epi32(_mm256_madd_epi16(_mm256_unpacklo_epi16(a, b), words(1)),
                                             _mm256_madd_epi16(_mm256_unpacklo_epi16(dx, dy), low_flow));
            const vec high = _mm256_add_epi32(_mm256_madd_epi16(_mm256_unpackhi_epi16(a, b), words(1)),
                                              _mm256_madd_epi16(_mm256_unpackhi_epi16(dx, dy), high_flow));
            store_samples(dst + y * kWorkStride, rounded_shift(_mm256_packs_epi32(low, high), 7));
        }
    }
}

}  // namespace

// Sets the members for refinement in the same kind of table that `vvrix_dsp_inter_init_avx2` fills
// with the interpolation and blending functions. Neither touches the other's entries, so they can
// run in either order.
void vvrix_dsp_refinement_init_avx2(vvrix_dsp_inter* table) {
    table->affine_luma = affine_luma;
    table->dmvr_bilinear = dmvr_bilinear;
    table->dmvr_cost = dmvr_cost;
    table->dmvr_search = dmvr_search;
    table->dmvr_pad = dmvr_pad;
    table->bdof = bdof;
}
