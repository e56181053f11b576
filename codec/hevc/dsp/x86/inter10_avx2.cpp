// Inter prediction of 10-bit samples for AVX2. Filters stay within 16 bits by dividing as they go.
#include "codec/hevc/dsp/x86/inter.h"
#include "codec/hevc/dsp/x86/inter_avx2.h"

namespace {

INLINE vec add(vec a, vec b) { return _mm256_add_epi16(a, b); }
INLINE vec sub(vec a, vec b) { return _mm256_sub_epi16(a, b); }
INLINE vec mul(vec a, vec b) { return _mm256_mullo_epi16(a, b); }

// Keeps the value from the compiler, which would replace one multiplication by several shifts and additions.
INLINE vec factor(int value) {
    vec v = _mm256_set1_epi16(static_cast<int16_t>(value));
    __asm__("" : "+x"(v));
    return v;
}

struct Samples : Rows<int16_t> {
    using Tiles = WideTiles<Row16>;
    Samples(const uint8_t* src, int byte_stride)
        : Rows{reinterpret_cast<const int16_t*>(src), byte_stride / 2} {}
};

struct FullSample : Samples {
    using Samples::Samples;

    template <class T>
    struct Strip {
        INLINE T next() {
            const vec row = load_words<T>(at, stride).v[0];
            at += 2 * stride;
            return {{_mm256_slli_epi16(row, 4)}};
        }
        const int16_t* at;
        ptrdiff_t stride;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {at(x, y), stride};
    }
};

// floor(sum / 4) of the luma filter over the samples s(-3) to s(4). The sum itself needs 18 bits, so its
// terms are split into multiples of 4, divided beforehand, and a small rest.
template <int kPhase>
struct LumaFilter {
    template <class Sample>
    INLINE vec operator()(const Sample& s) const {
        if constexpr (kPhase == 2) {
            const vec rest = add(add(s(-3), s(4)), mul(add(s(-1), s(2)), eleven));
            const vec whole = add(add(s(-2), s(3)), mul(add(s(0), s(1)), ten));
            return sub(whole, _mm256_srai_epi16(add(rest, _mm256_set1_epi16(3)), 2));
        } else {
            // Phase 3 is phase 1 mirrored.
            const auto t = [&](int k) { return s(kPhase == 1 ? k : 1 - k); };
            const vec s0 = t(0), s1 = t(1), step = sub(s0, t(-1));
            const vec shared = add(add(step, step), sub(s1, t(2)));
            const vec rest = add(shared, sub(t(3), t(-3)));
            const vec whole = add(add(t(-2), shared), mul(add(_mm256_slli_epi16(s0, 2), s1), three));
            return add(whole, _mm256_srai_epi16(rest, 2));
        }
    }

    vec three = factor(3), ten = factor(10), eleven = factor(11);
};

// The samples that a filter weights, in the order of its taps. Loads are the bottleneck of horizontal luma
// filters, so they shift a part of their samples out of others. Joining two rows costs more than that, hence
// all of them.
template <class T, int kTaps>
struct AcrossColumns {
    INLINE AcrossColumns(const int16_t* first, ptrdiff_t row_stride)
        : at(first - kTaps / 2 + 1), stride(row_stride) {}
    INLINE void next() {
        const auto load_from = [&](int k) { return load_words<T>(at + k, stride).v[0]; };
        if constexpr (kTaps == 8) {
            const vec left = load_from(0), right = load_from(8);
            unrolled<kTaps>([&](auto k) {
                constexpr int kShift = 2 * k;
                v[k] = T::kRows == 2 || k % 2 ? _mm256_alignr_epi8(right, left, kShift) : load_from(k);
            });
        } else {
            for (int k = 0; k < kTaps; ++k) v[k] = load_from(k);
        }
        at += 2 * stride;
    }

    vec v[kTaps];
    const int16_t* at;
    ptrdiff_t stride;
};

template <class T, int kTaps>
struct AcrossRows {
    INLINE AcrossRows(const int16_t* first, ptrdiff_t row_stride)
        : at(first - (kTaps / 2 - 1) * row_stride), stride(row_stride) {
        if constexpr (T::kRows == 2)
            for (int k = 2; k < kTaps; ++k) v[k] = row(k - 2);
    }
    INLINE void next() {
        for (int k = 0; k < kTaps; ++k) v[k] = T::kRows == 2 && k < kTaps - 2 ? v[k + 2] : row(k);
        at += 2 * stride;
    }
    INLINE vec row(int k) const { return load_words<T>(at + k * stride, stride).v[0]; }

    vec v[kTaps];
    const int16_t* at;
    ptrdiff_t stride;
};

template <int kPhase, template <class, int> class Weighted>
struct Luma : Samples {
    using Samples::Samples;

    template <class T>
    struct Strip {
        INLINE T next() {
            samples.next();
            return {{filter([&](int k) { return samples.v[k + 3]; })}};
        }
        const LumaFilter<kPhase>& filter;
        Weighted<T, 8> samples;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {filter, {at(x, y), stride}};
    }

    LumaFilter<kPhase> filter;
};

template <template <class, int> class Weighted>
struct Chroma : Samples {
    INLINE Chroma(const uint8_t* src, int src_stride, const int16_t* coef) : Samples(src, src_stride) {
        for (int k = 0; k < 4; ++k) taps[k] = _mm256_set1_epi16(static_cast<int16_t>(coef[k] / 2));
    }

    template <class T>
    struct Strip {
        INLINE T next() {
            // All taps are even. Half of their sum takes 16 bits when it is lowered.
            constexpr int kLowered = 8192;
            samples.next();
            vec sum = _mm256_set1_epi16(-kLowered);
            for (int k = 0; k < 4; ++k) sum = add(sum, mul(samples.v[k], source.taps[k]));
            return {{add(_mm256_srai_epi16(sum, 1), _mm256_set1_epi16(kLowered / 2))}};
        }
        const Chroma& source;
        Weighted<T, 4> samples;
    };
    template <class T>
    INLINE Strip<T> strip(int x, int y) const {
        return {*this, {at(x, y), stride}};
    }

    vec taps[4];
};

struct Forms : CommonForms<10> {
    using FullSample = ::FullSample;
    template <int kPhase>
    using LumaH = Luma<kPhase, AcrossColumns>;
    template <int kPhase>
    using LumaV = Luma<kPhase, AcrossRows>;
    template <int kPhase>
    using LumaSecond = ::LumaSecond<kPhase>;

    using ChromaH = Chroma<AcrossColumns>;
    using ChromaV = Chroma<AcrossRows>;
    using ChromaSecond = Second<4>;
    using ChromaHv = ChromaBoth<ChromaH>;
};

}  // namespace

void hevrix_dsp_inter10_init_avx2(HEVRIX_DSP_MAIN* table) { InterKernels<Forms>::install(table); }
