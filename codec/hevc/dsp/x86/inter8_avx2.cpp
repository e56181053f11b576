// Inter prediction of 8-bit samples for AVX2. Sums of samples fit 16 bits here, so filters multiply bytes in
// pairs.
#include "codec/hevc/dsp/x86/inter.h"
#include "codec/hevc/dsp/x86/inter_avx2.h"

namespace {

// Tiles of two rows take 16 bytes from each, so the 128-bit halves of a vector belong to different
// rows.
template <class T>
INLINE vec load_bytes(const uint8_t* from, ptrdiff_t stride) {
    return T::kRows == 1 ? load(from) : load_halves(from, from + stride);
}

template <int kTaps>
INLINE void set_byte_taps(vec (&taps)[kTaps / 2], const int16_t* coef) {
    // The even tap goes into the low byte, where _mm256_maddubs_epi16 pairs it with the first
    // sample. Taps of -1 and 4 give 0x04ff; without the mask the sign of -1 would overwrite the 4.
    for (int i = 0; i < kTaps / 2; ++i)
        taps[i] = _mm256_set1_epi16(static_cast<int16_t>(coef[2 * i + 1] * 256 | (coef[2 * i] & 0xff)));
}

struct FullSample : Rows<uint8_t> {
    using Tiles = ByteTiles;
    FullSample(const uint8_t* src, int src_stride) : Rows{src, src_stride} {}

    template <class T>
    struct Strip {
        INLINE T next() {
            T tile;
            if constexpr (std::is_same_v<T, Row16>) {
                // Scales samples by 64, so 255 becomes 16320.
                tile.v[0] = _mm256_slli_epi16(_mm256_cvtepu8_epi16(load_half(at)), 6);
            } else {
                const vec row = load_bytes<T>(at, stride), zero = _mm256_setzero_si256();
                // A byte above a zero byte is the sample times 256, and the shift by 2 leaves
                // times 64 as above. The shift must be logical, since 255 * 256 has the top bit
                // set. For a single row, v[0] gets columns 0 to 7 and 16 to 23, the order that the
                // filters below produce too.
                tile.v[0] = _mm256_srli_epi16(_mm256_unpacklo_epi8(zero, row), 2);
                if constexpr (T::kVectors == 2)
                    tile.v[1] = _mm256_srli_epi16(_mm256_unpackhi_epi8(zero, row), 2);
            }
            // Goes down two rows even if the tile has one, so a strip of one-row tiles yields
            // every second row. All strips here step alike, and Vertical depends on it to reuse
            // its pairs.
            at += 2 * stride;
            return tile;
        }
        const uint8_t* at;
        ptrdiff_t stride;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {at(x, y), stride};
    }
};

template <int kTaps>
struct Horizontal : Rows<uint8_t> {
    using Tiles = ByteTiles;
    INLINE Horizontal(const uint8_t* src, int src_stride, const int16_t* coef) : Rows{src, src_stride} {
        set_byte_taps<kTaps>(taps, coef);
    }

    template <class T>
    struct Strip {
        INLINE T next() {
            T tile;
            if constexpr (std::is_same_v<T, Row16>) {
                // Each half filters 8 columns from its own 16 bytes, so the second half starts 8
                // columns further right.
                tile.v[0] = eight_columns(load_halves(at, at + 8));
            } else if constexpr (T::kRows == 1) {
                tile = whole_row();
            } else {
                for (int i = 0; i < T::kVectors; ++i)
                    tile.v[i] = eight_columns(load_halves(at + 8 * i, at + 8 * i + source.stride));
            }
            at += 2 * source.stride;
            return tile;
        }

        // The samples from each tap's place on, taken in pairs, filter every second column. Loads are the
        // bottleneck, so the odd columns shift theirs out of two of them. The second one starts early, since
        // what lies further right may not be decoded yet.
        INLINE T whole_row() const {
            // right has bytes 16 to 23 after at in its lower half and 32 to 39 in its upper one,
            // just what follows each half of left. The largest shift, 7 for 8 taps, takes 7 of
            // these 8 bytes. Nothing beyond at + 39 is read, where loading from at + 16 would
            // reach at + 47.
            const vec left = load(at), middle = load(at + 8), right = _mm256_unpackhi_epi64(middle, middle);
            vec even = _mm256_setzero_si256(), odd = even;
            unrolled<kTaps / 2>([&](auto i) {
                constexpr int kShift = 2 * i + 1;
                const vec shifted = _mm256_alignr_epi8(right, left, kShift);
                even = _mm256_add_epi16(even, _mm256_maddubs_epi16(load(at + 2 * i), source.taps[i]));
                odd = _mm256_add_epi16(odd, _mm256_maddubs_epi16(shifted, source.taps[i]));
            });
            // even has columns 0, 2, 4 and so on, odd those between. Interleaving within the
            // halves gives v[0] columns 0 to 7 and 16 to 23.
            return {{_mm256_unpacklo_epi16(even, odd), _mm256_unpackhi_epi16(even, odd)}};
        }
        INLINE vec eight_columns(vec row) const {
            // Pairs of samples c and c + 1 for the columns c = 0 to 7. Adding 2 * i moves on to
            // the samples of tap pair i; the highest index, 8 + 6 = 14 for 8 taps, stays within a
            // 16-byte half.
            const vec neighbours = _mm256_setr_epi8(0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8,  //
                                                    0, 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8);
            vec sum = _mm256_maddubs_epi16(_mm256_shuffle_epi8(row, neighbours), source.taps[0]);
            for (int i = 1; i < kTaps / 2; ++i) {
                const vec pairs = _mm256_shuffle_epi8(
                    row, _mm256_add_epi8(neighbours, _mm256_set1_epi8(static_cast<char>(2 * i))));
                sum = _mm256_add_epi16(sum, _mm256_maddubs_epi16(pairs, source.taps[i]));
            }
            return sum;
        }

        // A reference, so the filter must outlive its strips.
        const Horizontal& source;
        const uint8_t* at;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        // The first tap lies 3 columns to the left for 8 taps and 1 for 4.
        return {*this, at(x - kTaps / 2 + 1, y)};
    }

    vec taps[kTaps / 2];
};

template <int kTaps>
struct Vertical : Rows<uint8_t> {
    using Tiles = ByteTiles;
    INLINE Vertical(const uint8_t* src, int src_stride, const int16_t* coef) : Rows{src, src_stride} {
        set_byte_taps<kTaps>(taps, coef);
    }

    // Keeps the last rows as pairs that one multiplication takes.
    template <class T>
    struct Strip {
        static constexpr int kPairs = kTaps / 2;

        // Loads all pairs but the last, which the first next() adds. With 8 taps that is 3 pushes
        // here and a fourth before the first sum, so no unset entry of window is left when it is
        // read.
        INLINE Strip(const Vertical& from, const uint8_t* first) : source(from), at(first) {
            for (int i = 0; i < kPairs - 1; ++i) push();
        }
        INLINE T next() {
            push();
            T sum;
            for (int v = 0; v < T::kVectors; ++v) {
                sum.v[v] = _mm256_maddubs_epi16(window[0].v[v], source.taps[0]);
                for (int i = 1; i < kPairs; ++i)
                    sum.v[v] =
                        _mm256_add_epi16(sum.v[v], _mm256_maddubs_epi16(window[i].v[v], source.taps[i]));
            }
            return sum;
        }
        INLINE void push() {
            // Going down two rows turns pair i into pair i - 1: rows 0 to 7 are followed by rows 2
            // to 9, and only the last pair has to be loaded.
            for (int i = 1; i < kPairs; ++i) window[i - 1] = window[i];
            T& pairs = window[kPairs - 1];
            if constexpr (std::is_same_v<T, Row16>) {
                const __m128i row = load_half(at), next_row = load_half(at + source.stride);
                // Puts columns 0 to 7 in the lower half and 8 to 15 in the upper one, so the sums
                // come out in column order.
                pairs.v[0] = _mm256_inserti128_si256(_mm256_castsi128_si256(_mm_unpacklo_epi8(row, next_row)),
                                                     _mm_unpackhi_epi8(row, next_row), 1);
            } else {
                // For two-row tiles, row holds rows r and r + 1 and next_row holds r + 1 and r +
                // 2, so each half pairs a row with the one below it.
                const vec row = load_bytes<T>(at, source.stride);
                const vec next_row = load_bytes<T>(at + source.stride, source.stride);
                pairs.v[0] = _mm256_unpacklo_epi8(row, next_row);
                if constexpr (T::kVectors == 2) pairs.v[1] = _mm256_unpackhi_epi8(row, next_row);
            }
            at += 2 * source.stride;
        }

        const Vertical& source;
        const uint8_t* at;
        T window[kPairs];
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {*this, at(x, y - kTaps / 2 + 1)};
    }

    vec taps[kTaps / 2];
};

struct Forms : CommonForms<8> {
    using FullSample = ::FullSample;

    // Phases count from 1 here, as the table of taps has no entry for full-sample positions.
    template <int kPhase>
    struct LumaH : Horizontal<8> {
        INLINE LumaH(const uint8_t* src, int stride)
            : Horizontal<8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
    };
    template <int kPhase>
    struct LumaV : Vertical<8> {
        INLINE LumaV(const uint8_t* src, int stride)
            : Vertical<8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
    };
    template <int kPhase>
    using LumaSecond = ::LumaSecond<kPhase>;

    using ChromaH = Horizontal<4>;
    using ChromaV = Vertical<4>;
    using ChromaSecond = Second<4>;
    using ChromaHv = ChromaBoth<Horizontal<4>>;
};

}  // namespace

void hevrix_dsp_inter8_init_avx2(HEVRIX_DSP_MAIN* table) { InterKernels<Forms>::install(table); }
