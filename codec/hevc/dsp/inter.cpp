// Inter prediction, portable: the fractional sample interpolation and the weighted sample prediction of H.265
// (8.5.3.3.3 and 8.5.3.3.4). These forms define the samples that the vector forms must give.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "codec/hevc/dsp/inter_kernels.h"
#include "codec/hevc/dsp/sample.h"
#include "codec/hevc/dsp/x86/inter.h"

namespace {

// Tap k reads offset k - kTaps / 2 + 1, so 8 taps span -3 to 4 and 4 taps span -1 to 2. step is 1
// along a row and the stride down a column.
template <int kTaps, class T>
int filter(const int16_t* taps, const T* at, ptrdiff_t step) {
    int sum = 0;
    for (int k = 0; k < kTaps; ++k) sum += taps[k] * at[(k - kTaps / 2 + 1) * step];
    return sum;
}

// Sources and writers are separate: a source computes the 14-bit prediction of one sample on
// demand, and a writer loops over the block, calls one or two sources and stores the result.
template <int kDepth>
struct PortableForms {
    using Sample = hevrix::sample<kDepth>;

    // --- Sources: the prediction of column x, row y ---

    struct Plane {
        Plane(const uint8_t* src, int byte_stride)
            : samples(reinterpret_cast<const Sample*>(src)),
              stride(byte_stride / static_cast<int>(sizeof(Sample))) {}
        const Sample* at(int x, int y) const { return samples + y * stride + x; }

        const Sample* samples;
        ptrdiff_t stride;
    };

    struct FullSample : Plane {
        using Plane::Plane;
        // Lifts a sample to 14 bits: 255 becomes 16320 at 8 bits, 1023 becomes 16368 at 10.
        int operator()(int x, int y) const { return *this->at(x, y) << (14 - kDepth); }
    };

    struct Intermediate {
        Intermediate(const int16_t* tmp, int tmp_stride) : values(tmp), stride(tmp_stride) {}
        int operator()(int x, int y) const { return values[y * stride + x]; }

        const int16_t* values;
        ptrdiff_t stride;
    };

    template <int kTaps>
    struct Horizontal : Plane {
        Horizontal(const uint8_t* src, int stride, const int16_t* coef) : Plane(src, stride), taps(coef) {}
        // The taps sum to 64, which adds 6 bits: 8-bit samples land at 14 bits unshifted, 10-bit
        // ones need a shift by 2. A flat area of 100 gives 6400 at 8 bits, the same as FullSample.
        int operator()(int x, int y) const { return filter<kTaps>(taps, this->at(x, y), 1) >> (kDepth - 8); }

        const int16_t* taps;
    };

    template <int kTaps>
    struct Vertical : Plane {
        Vertical(const uint8_t* src, int stride, const int16_t* coef) : Plane(src, stride), taps(coef) {}
        int operator()(int x, int y) const {
            return filter<kTaps>(taps, this->at(x, y), this->stride) >> (kDepth - 8);
        }

        const int16_t* taps;
    };

    // Filters the columns of a first stage's output, which is at 14 bits already, so the taps'
    // gain of 64 is taken off in full. first is the block's row 0; the taps also read rows before
    // it, which must have been written.
    template <int kTaps>
    struct Second {
        Second(const int16_t* first_stage, int first_stride, const int16_t* coef)
            : first(first_stage), stride(first_stride), taps(coef) {}
        int operator()(int x, int y) const {
            return filter<kTaps>(taps, first + y * stride + x, stride) >> 6;
        }

        const int16_t* first;
        ptrdiff_t stride;
        const int16_t* taps;
    };

    template <int kPhase>
    struct LumaH : Horizontal<8> {
        LumaH(const uint8_t* src, int stride) : Horizontal<8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
    };
    template <int kPhase>
    struct LumaV : Vertical<8> {
        LumaV(const uint8_t* src, int stride) : Vertical<8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
    };
    template <int kPhase>
    struct LumaSecond : Second<8> {
        LumaSecond(const int16_t* first, int stride)
            : Second<8>(first, stride, hevrix_luma_taps[kPhase - 1]) {}
    };

    using ChromaH = Horizontal<4>;
    using ChromaV = Vertical<4>;
    using ChromaSecond = Second<4>;

    // Both stages; the first one runs when the source is made.
    class ChromaHv {
    public:
        // The vertical taps reach one row up and two down, so the first stage covers height + 3
        // rows from src - stride on, and second starts at the buffer's row 1. The buffer limits a
        // block to 64 columns and 77 rows.
        ChromaHv(const uint8_t* src, int stride, int width, int height, int fx, int fy)
            : second(first + kStride, kStride, hevrix_chroma_taps[fy - 1]) {
            write_interm(first, kStride, width, height + 3,
                         ChromaH(src - stride, stride, hevrix_chroma_taps[fx - 1]));
        }
        ChromaHv(const ChromaHv&) = delete;  // it points into itself

        int operator()(int x, int y) const { return second(x, y); }

    private:
        static constexpr int kStride = 64;
        int16_t first[80 * kStride];
        ChromaSecond second;
    };

    // --- Writing the block ---

    template <class Source>
    static void write_interm(int16_t* tmp, int stride, int width, int height, const Source& source) {
        // At 8 bits the first stage of that filter spans -24 * 255 = -6120 to 88 * 255 = 22440.
        // The second then reaches (88 * 22440 + 24 * 6120) >> 6 = 33150, above 32767, but goes no
        // lower than -16830.
        for (int y = 0; y < height; ++y, tmp += stride) {
            // Only the luma filter of phase 2 in both directions can exceed 16 bits, and only upwards.
            for (int x = 0; x < width; ++x) tmp[x] = static_cast<int16_t>(std::min(source(x, y), INT16_MAX));
        }
    }

    template <class Finished>
    static void write_samples(uint8_t* dst, int stride, int width, int height, const Finished& finished) {
        for (int y = 0; y < height; ++y, dst += stride) {
            auto* row = reinterpret_cast<Sample*>(dst);
            for (int x = 0; x < width; ++x) row[x] = hevrix::clip_sample<kDepth>(finished(x, y));
        }
    }

    template <class Source>
    static void write_uni(uint8_t* dst, int stride, int width, int height, const Source& source) {
        constexpr int kShift = 14 - kDepth;
        write_samples(dst, stride, width, height,
                      [&](int x, int y) { return (source(x, y) + (1 << (kShift - 1))) >> kShift; });
    }

    template <class A, class B>
    static void write_bi(uint8_t* dst, int stride, int width, int height, const A& a, const B& b) {
        // One bit more than for a single prediction, since two are summed: 6400 and 6464 at 8 bits
        // give (12864 + 64) >> 7 = 101.
        constexpr int kShift = 15 - kDepth;
        write_samples(dst, stride, width, height,
                      [&](int x, int y) { return (a(x, y) + b(x, y) + (1 << (kShift - 1))) >> kShift; });
    }

    template <class Source>
    static void write_uniw(uint8_t* dst, int stride, int width, int height, const Source& source, int weight,
                           int offset, int log2_denom) {
        // Takes off the weight's denominator together with the 14-bit scale. With weight 64,
        // log2_denom 6 and a source of 6400 at 8 bits, (409600 + 2048) >> 12 = 100; the scaled
        // offset is added after that.
        const int shift = log2_denom + 14 - kDepth;
        offset *= 1 << (kDepth - 8);
        write_samples(dst, stride, width, height, [&](int x, int y) {
            return ((source(x, y) * weight + (1 << (shift - 1))) >> shift) + offset;
        });
    }

    template <class Source>
    static void write_biw(uint8_t* dst, int stride, int width, int height, const Source& list1,
                          const Intermediate& list0, const Weights& w) {
        const int shift = w.log2_denom + 14 - kDepth;
        // The offsets are folded into the rounding term because the final shift halves them along
        // with the sum. At 8 bits with log2_denom 0, weights of 1, offsets 2 and 3 and both
        // sources 6400, this is 6 * 64 = 384, and (12800 + 384) >> 7 = 103.
        const int rounding = ((w.offset0 + w.offset1) * (1 << (kDepth - 8)) + 1) * (1 << shift);
        write_samples(dst, stride, width, height, [&](int x, int y) {
            return (list0(x, y) * w.weight0 + list1(x, y) * w.weight1 + rounding) >> (shift + 1);
        });
    }

    // --- Full samples without weights ---

    static void copy(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                     int height) {
        for (int y = 0; y < height; ++y)
            std::memcpy(dst + y * dst_stride, src + y * src_stride, width * sizeof(Sample));
    }

    // Equals (a + b + 1) >> 1 for each pair of samples, since the lift to 14 bits cancels against
    // the shift.
    static void write_average(uint8_t* dst, int dst_stride, const uint8_t* src0, int stride0,
                              const uint8_t* src1, int stride1, int width, int height) {
        write_bi(dst, dst_stride, width, height, FullSample(src0, stride0), FullSample(src1, stride1));
    }
};

}  // namespace

void hevrix_dsp_inter_init(HEVRIX_DSP_MAIN* table, int bit_depth) {
    if (bit_depth != 8 && bit_depth != 10) return;
    if (bit_depth == 8) InterKernels<PortableForms<8>>::install(table);
    if (bit_depth == 10) InterKernels<PortableForms<10>>::install(table);
#if defined(__x86_64__)
    // The portable forms are in place by now, so a slot that the AVX2 installer leaves alone keeps
    // its kernel.
    if (!hevrix_cpu_avx2) return;
    if (bit_depth == 8) hevrix_dsp_inter8_init_avx2(table);
    if (bit_depth == 10) hevrix_dsp_inter10_init_avx2(table);
#endif
}
