// What the AVX2 forms of inter prediction share between 8 and 10 bits; see inter_kernels.h for the frame that
// they fill. Everything here is local to the file that includes it.
//
// A block is predicted in tiles of one or two rows. A tile's 16-bit values fill one or two vectors, and each
// half of a vector holds 8 neighbouring columns. A source is walked down in strips as wide as a tile: a
// strip's next() gives a tile and moves down by two rows, so that a vertical filter can keep pairs of rows in
// registers. Tiles of one row therefore need two strips, one for the even and one for the odd rows.
#pragma once

#include <type_traits>
#include <utility>

#include "codec/common/x86/vector_avx2.h"
#include "codec/hevc/dsp/inter_kernels.h"

namespace {

// --- Tiles ---

// Eight columns of a row, which fill half a vector.
struct Half {
    int column, row;
};

template <int columns, int rows, Half... halves>
struct Tile {
    static constexpr int kColumns = columns, kRows = rows, kVectors = sizeof...(halves) / 2;
    static constexpr Half kHalves[sizeof...(halves)] = {halves...};
    static constexpr bool kInOrder = kHalves[1].column == 8;  // each vector holds 16 neighbouring columns

    vec v[kVectors];
};
using Row16 = Tile<16, 1, Half{0, 0}, Half{8, 0}>;
using RowPair = Tile<16, 2, Half{0, 0}, Half{8, 0}, Half{0, 1}, Half{8, 1}>;
using Rows8 = Tile<8, 2, Half{0, 0}, Half{0, 1}>;
// Unpacking bytes gives these, and packing them gives rows again.
using Row32 = Tile<32, 1, Half{0, 0}, Half{16, 0}, Half{8, 0}, Half{24, 0}>;
using Rows16 = Tile<16, 2, Half{0, 0}, Half{0, 1}, Half{8, 0}, Half{8, 1}>;

template <class T>
INLINE T load_words(const int16_t* from, ptrdiff_t stride) {
    T tile;
    for (int i = 0; i < T::kVectors; ++i) {
        const Half low = T::kHalves[2 * i], high = T::kHalves[2 * i + 1];
        const int16_t* const first = from + low.row * stride + low.column;
        tile.v[i] = T::kInOrder ? load(first) : load_halves(first, from + high.row * stride + high.column);
    }
    return tile;
}

template <class T>
INLINE void store_words(int16_t* to, ptrdiff_t stride, const T& tile) {
    for (int i = 0; i < T::kVectors; ++i) {
        const Half low = T::kHalves[2 * i], high = T::kHalves[2 * i + 1];
        int16_t* const first = to + low.row * stride + low.column;
        if constexpr (T::kInOrder)
            store(first, tile.v[i]);
        else
            store_halves(first, to + high.row * stride + high.column, tile.v[i]);
    }
}

// Clips to the sample range and stores.
template <int kDepth, class T>
INLINE void store_samples(uint8_t* to, ptrdiff_t stride, T tile) {
    if constexpr (kDepth == 10) {
        for (vec& v : tile.v)
            v = _mm256_min_epi16(_mm256_max_epi16(v, _mm256_setzero_si256()), _mm256_set1_epi16(1023));
        store_words(reinterpret_cast<int16_t*>(to), stride / 2, tile);
        return;
    }
    vec packed = _mm256_packus_epi16(tile.v[0], tile.v[T::kVectors - 1]);
    if constexpr (T::kInOrder) packed = _mm256_permute4x64_epi64(packed, _MM_SHUFFLE(3, 1, 2, 0));
    const __m128i low = _mm256_castsi256_si128(packed), high = _mm256_extracti128_si256(packed, 1);
    if constexpr (T::kColumns == 32) {
        store(to, packed);
    } else if constexpr (T::kColumns == 16) {
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to), low);
        if constexpr (T::kRows == 2) _mm_storeu_si128(reinterpret_cast<__m128i*>(to + stride), high);
    } else {
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to), low);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(to + stride), high);
    }
}

// The tile that begins one row below the first of two that follow each other.
INLINE Rows8 one_row_down(const Rows8& rows, const Rows8& below) {
    return {{_mm256_permute2x128_si256(rows.v[0], below.v[0], 0x21)}};
}
INLINE RowPair one_row_down(const RowPair& rows, const RowPair& below) { return {{rows.v[1], below.v[0]}}; }

// Choices of the tile for a block's width. Tiles may reach beyond the block, but no further than a multiple
// of 16.
template <class Wide>
struct WideTiles {
    template <class Run>
    INLINE static void choose(int width, const Run& run) {
        if ((width + 7) & 8)
            run(Rows8{});
        else
            run(Wide{});
    }
};
struct ByteTiles {
    template <class Run>
    INLINE static void choose(int width, const Run& run) {
        if (width % 32 == 0)
            run(Row32{});
        else
            WideTiles<Rows16>::choose(width, run);
    }
};

// --- Walking through the block ---

// Sources need not know about row pairs: two strips of rows make one, unless the source says kGivesRowPairs.
template <class Strip>
struct RowPairStrip {
    INLINE RowPair next() { return {{even.next().v[0], odd.next().v[0]}}; }
    Strip even, odd;
};
template <class T, class Source>
INLINE auto strip_of(const Source& source, int x, int y) {
    if constexpr (std::is_same_v<T, RowPair> && !requires { Source::kGivesRowPairs; }) {
        using Strip = decltype(source.template strip<Row16>(x, y));
        return RowPairStrip<Strip>{source.template strip<Row16>(x, y),
                                   source.template strip<Row16>(x, y + 1)};
    } else {
        return source.template strip<T>(x, y);
    }
}
template <class T, class Source>
using StripOf = decltype(strip_of<T>(std::declval<const Source&>(), 0, 0));

// Calls write(x, y, tile) for the whole block.
template <class Source, class Write>
INLINE void predict(int width, int height, const Source& source, const Write& write) {
    const auto run = [&]<class T>(T) {
        for (int x = 0; x < width; x += T::kColumns) {
            for (int first = 0; first < 2; first += T::kRows) {
                auto strip = strip_of<T>(source, x, first);
                for (int y = first; y < height; y += 2) write(x, y, strip.next());
            }
        }
    };
    Source::Tiles::choose(width, run);
}

// Runs the body with 0 to kCount - 1 as compile-time constants, which some instructions ask for.
template <int kCount, class Body>
INLINE void unrolled(const Body& body) {
    [&]<int... i>(std::integer_sequence<int, i...>) { (body(std::integral_constant<int, i>()), ...); }
    (std::make_integer_sequence<int, kCount>());
}

// --- Sources that do not depend on the bit depth ---

// The values of a block and around it.
template <class Value>
struct Rows {
    const Value* at(int x, int y) const { return first + y * stride + x; }

    const Value* first;
    ptrdiff_t stride;  // in values
};

struct Intermediate : Rows<int16_t> {
    Intermediate(const int16_t* tmp, int tmp_stride) : Rows{tmp, tmp_stride} {}

    template <class T>
    struct Strip {
        INLINE T next() {
            const T tile = load_words<T>(at, stride);
            at += 2 * stride;
            return tile;
        }
        const int16_t* at;
        ptrdiff_t stride;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {at(x, y), stride};
    }
};

// The last rows of a vertical filter over 16-bit values, as pairs that one multiplication takes.
template <int kTaps>
struct WordWindow {
    static constexpr int kPairs = kTaps / 2;

    INLINE void push(vec row, vec next_row) {
        for (int i = 1; i < kPairs; ++i) {
            low[i - 1] = low[i];
            high[i - 1] = high[i];
        }
        low[kPairs - 1] = _mm256_unpacklo_epi16(row, next_row);
        high[kPairs - 1] = _mm256_unpackhi_epi16(row, next_row);
    }
    INLINE vec filter(const vec (&taps)[kPairs]) const {
        vec a = _mm256_madd_epi16(low[0], taps[0]), b = _mm256_madd_epi16(high[0], taps[0]);
        for (int i = 1; i < kPairs; ++i) {
            a = _mm256_add_epi32(a, _mm256_madd_epi16(low[i], taps[i]));
            b = _mm256_add_epi32(b, _mm256_madd_epi16(high[i], taps[i]));
        }
        return _mm256_packs_epi32(_mm256_srai_epi32(a, 6), _mm256_srai_epi32(b, 6));
    }

    vec low[kPairs], high[kPairs];
};

template <int kTaps>
INLINE void set_word_taps(vec (&taps)[kTaps / 2], const int16_t* coef) {
    for (int i = 0; i < kTaps / 2; ++i) {
        int pair;
        __builtin_memcpy(&pair, coef + 2 * i, sizeof pair);
        taps[i] = _mm256_set1_epi32(pair);
    }
}

// The vertical stage. Phase 2 can exceed 16 bits, where packing saturates it. Where that would change a
// sample, the caller takes values that are less by kLowered.
template <int kTaps, int kLowered = 0>
struct Second : Rows<int16_t> {
    using Tiles = WideTiles<Row16>;
    INLINE Second(const int16_t* first_stage, int first_stride, const int16_t* coef)
        : Rows{first_stage, first_stride} {
        set_word_taps<kTaps>(taps, coef);
    }

    template <class T>
    struct Strip {
        INLINE Strip(const Second& from, const int16_t* first) : source(from), at(first) {
            for (int i = 0; i < kTaps / 2 - 1; ++i) push();
        }
        INLINE T next() {
            push();
            return {{window.filter(source.taps)}};
        }
        INLINE void push() {
            vec row = load_words<T>(at, source.stride).v[0];
            // Every second tap of phase 2 makes half of the filter's gain.
            if constexpr (kLowered != 0) row = _mm256_sub_epi16(row, _mm256_set1_epi16(2 * kLowered));
            window.push(row, load_words<T>(at + source.stride, source.stride).v[0]);
            at += 2 * source.stride;
        }

        const Second& source;
        const int16_t* at;
        WordWindow<kTaps> window;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {*this, at(x, y - kTaps / 2 + 1)};
    }

    vec taps[kTaps / 2];
};

template <int kPhase>
struct LumaSecond : Second<8> {
    INLINE LumaSecond(const int16_t* first, int first_stride)
        : Second<8>(first, first_stride, hevrix_luma_taps[kPhase - 1]) {}
};

// How much the values of a source have to be lowered to be exact, and the source that does so.
template <class Source>
constexpr int kLowering = 0;
template <>
constexpr int kLowering<LumaSecond<2>> = 8192;

template <class Source>
INLINE const Source& exact(const Source& source) {
    return source;
}
INLINE auto exact(const LumaSecond<2>& source) {
    return Second<8, kLowering<LumaSecond<2>>>(source.first, static_cast<int>(source.stride),
                                               hevrix_luma_taps[1]);
}

// Both stages for chroma, the horizontal one on the fly. It gives two rows at a time, while the vertical one
// takes every row with the next.
template <class Horizontal>
struct ChromaBoth {
    using Tiles = WideTiles<RowPair>;
    static constexpr bool kGivesRowPairs = true;
    INLINE ChromaBoth(const uint8_t* src, int stride, int, int, int fx, int fy)
        : horizontal(src, stride, hevrix_chroma_taps[fx - 1]) {
        set_word_taps<4>(taps, hevrix_chroma_taps[fy - 1]);
    }

    template <class T>
    struct Strip {
        INLINE Strip(const ChromaBoth& from, int x, int y)
            : source(from), horizontal(strip_of<T>(from.horizontal, x, y)), rows(horizontal.next()) {
            const T above = strip_of<T>(from.horizontal, x, y - 1).next();
            for (int i = 0; i < T::kVectors; ++i) window[i].push(above.v[i], rows.v[i]);
        }
        INLINE T next() {
            const T below = horizontal.next(), between = one_row_down(rows, below);
            T result;
            for (int i = 0; i < T::kVectors; ++i) {
                window[i].push(between.v[i], below.v[i]);
                result.v[i] = window[i].filter(source.taps);
            }
            rows = below;
            return result;
        }

        const ChromaBoth& source;
        StripOf<T, Horizontal> horizontal;
        T rows;
        WordWindow<4> window[T::kVectors];
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {*this, x, y};
    }

    Horizontal horizontal;
    vec taps[2];
};

// A prediction that finish is applied to.
template <class Source, class Finish>
struct Finished {
    using Tiles = typename Source::Tiles;
    static constexpr bool kGivesRowPairs = true;

    template <class T>
    struct Strip {
        INLINE T next() {
            T tile = strip.next();
            for (vec& v : tile.v) v = finish(v);
            return tile;
        }
        StripOf<T, Source> strip;
        const Finish& finish;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {strip_of<T>(source, x, y), finish};
    }

    const Source& source;
    const Finish& finish;
};
template <class Source, class Finish>
Finished(const Source&, const Finish&) -> Finished<Source, Finish>;

// Two predictions, joined value by value.
template <class A, class B, class Join>
struct Joined {
    using Tiles = typename A::Tiles;
    static constexpr bool kGivesRowPairs = true;

    template <class T>
    struct Strip {
        INLINE T next() {
            T one = a.next();
            const T other = b.next();
            for (int i = 0; i < T::kVectors; ++i) one.v[i] = join(one.v[i], other.v[i]);
            return one;
        }
        StripOf<T, A> a;
        StripOf<T, B> b;
        const Join& join;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {strip_of<T>(a, x, y), strip_of<T>(b, x, y), join};
    }

    const A& a;
    const B& b;
    const Join& join;
};
template <class A, class B, class Join>
Joined(const A&, const B&, const Join&) -> Joined<A, B, Join>;

// --- Writing the block ---

template <int kDepth>
struct CommonForms {
    using Intermediate = ::Intermediate;

    template <class Source>
    static INLINE void write_interm(int16_t* tmp, int stride, int width, int height, const Source& source) {
        const auto write = [&](int x, int y, const auto& tile) {
            store_words(tmp + y * static_cast<ptrdiff_t>(stride) + x, stride, tile);
        };
        predict(width, height, source, write);
    }

    template <class Source>
    static INLINE void write_samples(uint8_t* dst, int stride, int width, int height, const Source& source) {
        const auto write = [&](int x, int y, const auto& tile) {
            uint8_t* const to = dst + y * static_cast<ptrdiff_t>(stride) + x * (kDepth > 8 ? 2 : 1);
            store_samples<kDepth>(to, stride, tile);
        };
        predict(width, height, source, write);
    }

    // (v + 2^(shift - 1)) >> shift
    template <int kShift>
    static INLINE vec round_shift(vec v) {
        return _mm256_mulhrs_epi16(v, _mm256_set1_epi16(1 << (15 - kShift)));
    }

    template <class Source>
    static INLINE void write_uni(uint8_t* dst, int stride, int width, int height, const Source& source) {
        const auto finish = [](vec v) { return round_shift<14 - kDepth>(v); };
        write_samples(dst, stride, width, height, Finished{source, finish});
    }

    template <class A, class B>
    static INLINE void write_bi(uint8_t* dst, int stride, int width, int height, const A& a, const B& b) {
        // A sum that saturates is far outside the sample range.
        const auto average = [](vec v, vec w) {
            constexpr int kShift = 15 - kDepth;
            const vec rounded = round_shift<kShift>(_mm256_adds_epi16(v, w));
            if constexpr (kLowering<A> == 0) return rounded;
            return _mm256_add_epi16(rounded, _mm256_set1_epi16(kLowering<A> >> kShift));
        };
        write_samples(dst, stride, width, height, Joined{exact(a), b, average});
    }

    // The rows that two vertical stages keep do not fit the registers.
    template <class Horizontal>
    static INLINE void write_bi(uint8_t* dst, int stride, int width, int height,
                                const ChromaBoth<Horizontal>& a, const ChromaBoth<Horizontal>& b) {
        constexpr int kStride = 64;
        int16_t other[kStride * kStride];
        write_interm(other, kStride, width, height, b);
        write_bi(dst, stride, width, height, a, Intermediate(other, kStride));
    }

    template <class Source>
    static INLINE void write_uniw(uint8_t* dst, int stride, int width, int height, const Source& source,
                                  int weight, int offset, int log2_denom) {
        const int shift = log2_denom + 14 - kDepth;
        const vec weights = _mm256_set1_epi16(static_cast<int16_t>(weight));
        const vec offsets = _mm256_set1_epi16(static_cast<int16_t>(offset * (1 << (kDepth - 8))));
        const vec rounding = _mm256_set1_epi32((1 << (shift - 1)) + kLowering<Source> * weight);
        const __m128i count = _mm_cvtsi32_si128(shift);
        const auto finish = [&](vec v) {
            const vec low = _mm256_mullo_epi16(v, weights), high = _mm256_mulhi_epi16(v, weights);
            const vec a = _mm256_add_epi32(_mm256_unpacklo_epi16(low, high), rounding);
            const vec b = _mm256_add_epi32(_mm256_unpackhi_epi16(low, high), rounding);
            return _mm256_adds_epi16(
                _mm256_packs_epi32(_mm256_sra_epi32(a, count), _mm256_sra_epi32(b, count)), offsets);
        };
        write_samples(dst, stride, width, height, Finished{exact(source), finish});
    }

    template <class Source>
    static INLINE void write_biw(uint8_t* dst, int stride, int width, int height, const Source& list1,
                                 const Intermediate& list0, const Weights& w) {
        const int shift = w.log2_denom + 14 - kDepth;
        const int offset = (w.offset0 + w.offset1) * (1 << (kDepth - 8));
        const vec weights = _mm256_set1_epi32(w.weight0 * (1 << 16) | (w.weight1 & 0xffff));
        const vec rounding = _mm256_set1_epi32((offset + 1) * (1 << shift) + kLowering<Source> * w.weight1);
        const __m128i count = _mm_cvtsi32_si128(shift + 1);
        const auto join = [&](vec v1, vec v0) {
            const vec a = _mm256_madd_epi16(_mm256_unpacklo_epi16(v1, v0), weights);
            const vec b = _mm256_madd_epi16(_mm256_unpackhi_epi16(v1, v0), weights);
            return _mm256_packs_epi32(_mm256_sra_epi32(_mm256_add_epi32(a, rounding), count),
                                      _mm256_sra_epi32(_mm256_add_epi32(b, rounding), count));
        };
        write_samples(dst, stride, width, height, Joined{exact(list1), list0, join});
    }

    // --- Full samples without weights ---

    // Calls run(x) with a vector type for each piece of 32 or, at the end, 16 bytes.
    template <class Run>
    static INLINE void for_pieces(int width, const Run& run) {
        int bytes = width * (kDepth > 8 ? 2 : 1), x = 0;
        for (; bytes > 16; bytes -= 32, x += 32) run(x, __m256i{});
        if (bytes > 0) run(x, __m128i{});
    }

    static void copy(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                     int height) {
        for_pieces(width, [&]<class V>(int x, V) {
            const uint8_t* from = src + x;
            uint8_t* to = dst + x;
            for (int y = 0; y < height; ++y, from += src_stride, to += dst_stride) {
                V piece;
                __builtin_memcpy(&piece, from, sizeof piece);
                __builtin_memcpy(to, &piece, sizeof piece);
            }
        });
    }

    static INLINE __m256i average(__m256i a, __m256i b) {
        return kDepth == 8 ? _mm256_avg_epu8(a, b) : _mm256_avg_epu16(a, b);
    }
    static INLINE __m128i average(__m128i a, __m128i b) {
        return kDepth == 8 ? _mm_avg_epu8(a, b) : _mm_avg_epu16(a, b);
    }

    static INLINE void write_average(uint8_t* dst, int dst_stride, const uint8_t* src0, int stride0,
                                     const uint8_t* src1, int stride1, int width, int height) {
        for_pieces(width, [&]<class V>(int x, V) {
            const uint8_t *from0 = src0 + x, *from1 = src1 + x;
            uint8_t* to = dst + x;
            for (int y = 0; y < height; ++y, from0 += stride0, from1 += stride1, to += dst_stride) {
                V a, b;
                __builtin_memcpy(&a, from0, sizeof a);
                __builtin_memcpy(&b, from1, sizeof b);
                a = average(a, b);
                __builtin_memcpy(to, &a, sizeof a);
            }
        });
    }
};

}  // namespace
