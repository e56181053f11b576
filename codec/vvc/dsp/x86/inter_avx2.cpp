// Interpolation and blending. A vector holds two strips of 8 columns: the halves of 16 luma columns, the
// upper and the lower half of a narrow luma block, or Cb and Cr.
#include "codec/vvc/dsp/inter.h"
#include "codec/vvc/dsp/x86/block_avx2.h"

namespace {

// From the first strip to the second.
struct SideBySide {
    INLINE static vec load_pred(const int16_t* from) { return load(from); }
    INLINE static void store_pred(int16_t* to, vec v) { store(to, v); }
    INLINE static void store_final(uint8_t* to, vec v) { store_samples(to, v); }
    INLINE static vec load_whole(const uint8_t* from) { return load_samples(from); }
    // Two 16-byte loads that start 8 bytes apart overlap on purpose: with 8 taps a strip of 8
    // columns needs 15 samples in its own lane, so one load of 32 bytes could not simply be split.
    static constexpr ptrdiff_t in_source = 8;
};

// The distance from the first strip to the second is kept once per buffer, since the source, the
// prediction and the work area have strides and plane offsets of their own. `in_pred` counts
// words, the other two bytes.
struct Apart {
    INLINE vec load_pred(const int16_t* from) const { return load_halves(from, from + in_pred); }
    INLINE void store_pred(int16_t* to, vec v) const { store_halves(to, to + in_pred, v); }
    INLINE void store_final(uint8_t* to, vec v) const { store_samples(to, to + in_work_area, v); }
    INLINE vec load_whole(const uint8_t* from) const { return load_samples(from, from + in_source); }
    ptrdiff_t in_source, in_pred, in_work_area;
};

// The weights are pairs of words, for the low and the high four columns of each lane.
INLINE vec weigh(vec first, vec second, vec low_weights, vec high_weights) {
    // Unpacking, multiplying and packing stay inside a lane, so the columns come back in order.
    // The shift by 8 and the rounded shift by 1 equal one rounded shift by 9: 6 bits of filter
    // gain and 3 for weights that sum to 8. With both inputs at 6400, for a sample of 100, 6400 *
    // 8 >> 8 is 200, and (200 + 1) >> 1 is 100 again.
    const vec low = _mm256_madd_epi16(_mm256_unpacklo_epi16(first, second), low_weights);
    const vec high = _mm256_madd_epi16(_mm256_unpackhi_epi16(first, second), high_weights);
    return rounded_shift(_mm256_packs_epi32(_mm256_srai_epi32(low, 8), _mm256_srai_epi32(high, 8)), 1);
}

// `weight` is the share of `second` in eighths, and `first` gets the rest. The equal case stays in
// words: the shift by 7 takes off 6 bits of gain and 1 for halving.
INLINE vec mean(vec first, vec second, int weight) {
    // A sum that saturates clips to 0 or 255 in any case.
    if (weight == kEqualBiWeight) [[likely]]
        return rounded_shift(_mm256_adds_epi16(first, second), 7);
    return weigh(first, second, word_pairs(8 - weight, weight), word_pairs(8 - weight, weight));
}

// What becomes of the intermediates, row by row.
struct ToSamples {
    // Returns a moved copy, so the steps that `put` takes down one group of columns leave the
    // caller's pointer at the top for the next group.
    INLINE ToSamples from_column(int x) const { return {dst + x}; }
    INLINE void put(const auto& strips, vec v) {
        strips.store_final(dst, rounded_shift(v, 6));
        dst += kWorkStride;
    }
    uint8_t* dst;
};

struct ToPrediction {
    INLINE ToPrediction from_column(int x) const { return {pred + x}; }
    INLINE void put(const auto& strips, vec v) {
        // The gain of 64 is kept and nothing is rounded yet, so a bi-prediction is rounded once,
        // after both parts are combined.
        strips.store_pred(pred, v);
        pred += kPredStride;
    }
    int16_t* pred;
};

// The second prediction goes straight into the blend without being stored. `first` and `dst` step
// down together, so rows must arrive from the top down, with one `put` for each.
struct ToAverage {
    INLINE ToAverage from_column(int x) const { return {dst + x, first + x, weight}; }
    INLINE void put(const auto& strips, vec v) {
        strips.store_final(dst, mean(strips.load_pred(first), v, weight));
        dst += kWorkStride;
        first += kPredStride;
    }
    uint8_t* dst;
    const int16_t* first;
    int weight;
};

template <int Pairs>
INLINE void load_byte_taps(vec* pairs, const int8_t* taps) {
    // One pair of neighbouring taps fills every word of a vector, which is the layout `maddubs`
    // needs to weigh two adjacent bytes.
    for (int i = 0; i < Pairs; ++i) pairs[i] = _mm256_broadcastw_epi16(_mm_loadu_si16(taps + 2 * i));
}

template <int Pairs>
INLINE void filter_columns(const uint8_t* src, ptrdiff_t stride, const int8_t* taps_y, const auto& strips,
                           int height, auto sink) {
    vec taps[Pairs], pairs[2 * Pairs];
    load_byte_taps<Pairs>(taps, taps_y);
    // With 8 taps the filter takes in 3 rows above the block and 4 below it.
    src -= (Pairs - 1) * stride;
    vec above = load_halves(src, src + strips.in_source);
    const auto next_pair = [&] {
        src += stride;
        const vec row = load_halves(src, src + strips.in_source), pair = _mm256_unpacklo_epi8(above, row);
        above = row;
        return pair;
    };
    // `pairs[i]` holds input rows i and i + 1, interleaved. With 8 taps an output row needs the
    // pairs 0, 2, 4 and 6 places on, so 6 are made ahead and each pass adds 2.
    for (int i = 0; i < 2 * Pairs - 2; ++i) pairs[i] = next_pair();
    // Two rows are written per pass, so the height has to be even.
    for (; height > 0; height -= 2) {
        for (int row = 0; row < 2; ++row) {
            pairs[2 * Pairs - 2 + row] = next_pair();
            vec sum = _mm256_maddubs_epi16(pairs[row], taps[0]);
            for (int i = 1; i < Pairs; ++i) sum = add(sum, _mm256_maddubs_epi16(pairs[2 * i + row], taps[i]));
            sink.put(strips, sum);
        }
        // Two rows further down, the pair that was at i + 2 is wanted at i, so no row is loaded
        // twice.
        for (int i = 0; i < 2 * Pairs - 2; ++i) pairs[i] = pairs[i + 2];
    }
}

// Each filtered row is interleaved with the one above it, ready for the vertical taps.
template <int Pairs>
INLINE void filter_both_ways(const uint8_t* src, const vvrix_mc_source& source, const auto& strips,
                             int height, auto sink) {
    const ptrdiff_t stride = source.stride;
    vec taps_x[Pairs], taps_y[Pairs];
    load_byte_taps<Pairs>(taps_x, source.taps_x);
    load_byte_taps<Pairs>(taps_y, source.taps_y);
    // The vertical pass multiplies words, so the repeated pair of bytes is widened to a repeated
    // pair of words.
    for (vec& pair : taps_y) pair = _mm256_cvtepi8_epi16(low_half(pair));

    // Pairs pile up here instead of moving down as in `filter_columns`, and `first` follows behind
    // `next`. The block needs `2 * Pairs - 2` entries ahead and one per row, which fits for
    // heights up to `kMaxInterSize`.
    struct Interleaved {
        vec low, high;
    } rows[kMaxInterSize + 2 * Pairs], *next = rows;
    // Up and left at once: the vertical taps reach back `Pairs - 1` rows, the horizontal ones as
    // many columns.
    src -= (Pairs - 1) * (stride + 1);
    vec above = filter_row<Pairs>(load_halves(src, src + strips.in_source), taps_x);
    const auto next_pair = [&] {
        src += stride;
        const vec row = filter_row<Pairs>(load_halves(src, src + strips.in_source), taps_x);
        const Interleaved pair = {_mm256_unpacklo_epi16(above, row), _mm256_unpackhi_epi16(above, row)};
        above = row;
        next->low = pair.low;
        next++->high = pair.high;
        return pair;
    };
    for (int i = 0; i < 2 * Pairs - 2; ++i) next_pair();
    for (const Interleaved* first = rows; first < rows + height; ++first) {
        // The newest pair lies `2 * Pairs - 2` places after `first` and meets the last taps. The
        // earlier ones are read back from every second place.
        const Interleaved last = next_pair();
        vec low = _mm256_madd_epi16(last.low, taps_y[Pairs - 1]),
            high = _mm256_madd_epi16(last.high, taps_y[Pairs - 1]);
        for (int i = 0; i < Pairs - 1; ++i) {
            low = _mm256_add_epi32(low, _mm256_madd_epi16(first[2 * i].low, taps_y[i]));
            high = _mm256_add_epi32(high, _mm256_madd_epi16(first[2 * i].high, taps_y[i]));
        }
        // One filter's gain of 64 comes off and the other's stays, so the sink gets the same scale
        // as from a single filter.
        sink.put(strips, _mm256_packs_epi32(_mm256_srai_epi32(low, 6), _mm256_srai_epi32(high, 6)));
    }
}

template <int Pairs>
INLINE void interpolate_strips(const uint8_t* src, const vvrix_mc_source& source, const auto& strips,
                               int height, auto sink) {
    const ptrdiff_t stride = source.stride;
    // Null taps mean a whole-sample position in that direction. Both are tested first, so the
    // later cases can rely on the other direction being unfiltered.
    if (source.taps_x && source.taps_y) return filter_both_ways<Pairs>(src, source, strips, height, sink);
    if (source.taps_y) return filter_columns<Pairs>(src, stride, source.taps_y, strips, height, sink);
    if (!source.taps_x) {
        // Unfiltered samples are given the gain the filters would have: 100 becomes 6400.
        for (; height > 0; --height, src += stride)
            sink.put(strips, _mm256_slli_epi16(strips.load_whole(src), 6));
        return;
    }
    vec taps[Pairs];
    load_byte_taps<Pairs>(taps, source.taps_x);
    for (src -= Pairs - 1; height > 0; --height, src += stride)
        sink.put(strips, filter_row<Pairs>(load_halves(src, src + strips.in_source), taps));
}

template <vvrix_mc_shape Shape>
INLINE void interpolate(const vvrix_mc_source& source, int width, int height, auto sink) {
    constexpr int kPairs = Shape == kMcLuma ? 4 : 2;
    int x = 0;
    if constexpr (Shape == kMcChroma) {
        // Cb and Cr are filtered together, 8 columns of each. A width below 8 still takes a whole
        // strip, so columns right of the block are processed too.
        for (; x < width; x += 8)
            interpolate_strips<kPairs>(source.at + x, source,
                                       Apart{source.to_cr, kPredCrOffset, kWorkCrOffset}, height,
                                       sink.from_column(x));
    } else {
        // More than 8 remaining columns take a full vector. Width 24 gives one pass of 16 and
        // leaves 8 for the path below; width 8 goes there at once.
        for (; x + 8 < width; x += 16)
            interpolate_strips<kPairs>(source.at + x, source, SideBySide{}, height, sink.from_column(x));
        // The last columns are cut at mid-height and both halves filtered at the same time, one
        // per lane. `half` must be even when `filter_columns` runs, as that writes rows in twos.
        const int half = height / 2;
        if (x < width)
            interpolate_strips<kPairs>(source.at + x, source,
                                       Apart{half * source.stride, half * kPredStride, half * kWorkStride},
                                       half, sink.from_column(x));
    }
}

template <vvrix_mc_shape Shape>
void mc_uni(uint8_t* dst, const vvrix_mc_source& source, int width, int height) {
    interpolate<Shape>(source, width, height, ToSamples{dst});
}

template <vvrix_mc_shape Shape>
void mc_first(int16_t* pred, const vvrix_mc_source& source, int width, int height) {
    interpolate<Shape>(source, width, height, ToPrediction{pred});
}

template <vvrix_mc_shape Shape>
void mc_second(uint8_t* dst, const int16_t* first, const vvrix_mc_source& source, int width, int height,
               int weight) {
    interpolate<Shape>(source, width, height, ToAverage{dst, first, weight});
}

void average(uint8_t* dst, const int16_t* first, const int16_t* second, int width, int height, int weight) {
    for (; height > 0; --height, dst += kWorkStride, first += kPredStride, second += kPredStride)
        for (int x = 0; x < width; x += 16)
            store_samples(dst + x, mean(load(first + x), load(second + x), weight));
}

void gpm_blend(uint8_t* dst, const int16_t* first, const int16_t* second, int width, int height,
               const vvrix_gpm_ramp& ramp) {
    const vec columns = columns_of_row();
    // The position is start + x * step_x + y * step_y. The offsets inside a vector are worked out
    // once, and going down a row just adds `step_y`.
    const vec across = multiply(columns, words(ramp.step_x)), down = words(ramp.step_y);
    for (int x = 0; x < width; x += 16) {
        vec position = add(across, words(ramp.start + x * ramp.step_x));
        for (int y = 0; y < height; ++y, position = add(position, down)) {
            // The weight of `first` is the position in eighths, held to 0..8: position 37 gives 4
            // and an even mix, -5 gives 0 and `second` alone, 64 or more gives `first` alone.
            const vec weight = clamp_words(shift_right(position, 3), 0, 8), rest = sub(words(8), weight);
            store_samples(dst + y * kWorkStride + x,
                          weigh(load(first + y * kPredStride + x), load(second + y * kPredStride + x),
                                _mm256_unpacklo_epi16(weight, rest), _mm256_unpackhi_epi16(weight, rest)));
        }
    }
}

void ciip_blend(uint8_t* dst, const uint8_t* inter, int width, int height, int intra_weight) {
    for (; height > 0; --height, dst += kWorkStride, inter += kWorkStride)
        for (int x = 0; x < width; x += 16) {
            // On entry `dst` holds the intra prediction, and it is blended in place. The
            // multiplication yields (difference * weight + 2) >> 2: inter 100, intra 110 and
            // weight 3 give 100 + (32 >> 2) = 108. The weight must stay below 4, or the shift by
            // 13 overflows a word.
            const vec base = load_samples(inter + x), difference = sub(load_samples(dst + x), base);
            store_samples(dst + x, add(base, _mm256_mulhrs_epi16(difference, words(intra_weight << 13))));
        }
}

}  // namespace

void vvrix_dsp_inter_init_avx2(vvrix_dsp_inter* table) {
    // The shape is a template argument, so one lambda fills the three motion compensation entries
    // of a shape with functions compiled for it.
    const auto install = [table]<vvrix_mc_shape Shape>() {
        table->uni[Shape] = mc_uni<Shape>;
        table->first[Shape] = mc_first<Shape>;
        table->second[Shape] = mc_second<Shape>;
    };
    install.operator()<kMcLuma>();
    install.operator()<kMcLumaFourTaps>();
    install.operator()<kMcChroma>();
    table->average = average;
    table->gpm_blend = gpm_blend;
    table->ciip_blend = ciip_blend;
}
