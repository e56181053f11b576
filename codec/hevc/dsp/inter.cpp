// Inter prediction, portable: the fractional sample interpolation and the weighted sample prediction of H.265
// (8.5.3.3.3 and 8.5.3.3.4). These kernels define the samples that the vector kernels must give.
//
// Each kernel joins a source, which gives the prediction at 14 bits for a place in the block, and one of the
// write functions, which finish it.
#include <algorithm>
#include <type_traits>

#include "codec/hevc/dsp/dsp.h"

const int16_t hevrix_luma_taps[3][8] = {
    {-1, 4, -10, 58, 17, -5, 1, 0},
    {-1, 4, -11, 40, 40, -11, 4, -1},
    {0, 1, -5, 17, 58, -10, 4, -1},
};

const int16_t hevrix_chroma_taps[7][4] = {
    {-2, 58, 10, -2}, {-4, 54, 16, -2}, {-6, 46, 28, -4}, {-4, 36, 36, -4},
    {-4, 28, 46, -6}, {-2, 16, 54, -4}, {-2, 10, 58, -2},
};

namespace {

template <int kDepth>
using Sample = std::conditional_t<kDepth == 8, uint8_t, uint16_t>;

// --- Sources ---

template <int kDepth>
struct Plane {
    Plane(const uint8_t* first, int byte_stride)
        : samples(reinterpret_cast<const Sample<kDepth>*>(first)),
          stride(byte_stride / static_cast<int>(sizeof(Sample<kDepth>))) {}

    const Sample<kDepth>* at(int x, int y) const { return samples + y * stride + x; }

    const Sample<kDepth>* samples;
    ptrdiff_t stride;
};

template <int kTaps, class T>
int filter(const int16_t* taps, const T* at, ptrdiff_t step) {
    int sum = 0;
    for (int k = 0; k < kTaps; ++k) sum += taps[k] * at[(k - kTaps / 2 + 1) * step];
    return sum;
}

template <int kDepth>
struct FullSample {
    FullSample(const uint8_t* src, int stride) : plane(src, stride) {}
    int operator()(int x, int y) const { return *plane.at(x, y) << (14 - kDepth); }

    Plane<kDepth> plane;
};

template <int kDepth, int kTaps>
struct Horizontal {
    Horizontal(const uint8_t* src, int stride, const int16_t* coef) : plane(src, stride), taps(coef) {}
    int operator()(int x, int y) const { return filter<kTaps>(taps, plane.at(x, y), 1) >> (kDepth - 8); }

    Plane<kDepth> plane;
    const int16_t* taps;
};

template <int kDepth, int kTaps>
struct Vertical {
    Vertical(const uint8_t* src, int stride, const int16_t* coef) : plane(src, stride), taps(coef) {}
    int operator()(int x, int y) const {
        return filter<kTaps>(taps, plane.at(x, y), plane.stride) >> (kDepth - 8);
    }

    Plane<kDepth> plane;
    const int16_t* taps;
};

// The vertical stage over what a horizontal one has left.
template <int kTaps>
struct SecondStage {
    SecondStage(const int16_t* first_stage, int first_stride, const int16_t* coef)
        : first(first_stage), stride(first_stride), taps(coef) {}
    int operator()(int x, int y) const { return filter<kTaps>(taps, first + y * stride + x, stride) >> 6; }

    const int16_t* first;
    ptrdiff_t stride;
    const int16_t* taps;
};

// Luma filters have their phase built in, so that the taps are constants.
template <int kDepth, int kPhase>
struct LumaH : Horizontal<kDepth, 8> {
    LumaH(const uint8_t* src, int stride)
        : Horizontal<kDepth, 8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
};

template <int kDepth, int kPhase>
struct LumaV : Vertical<kDepth, 8> {
    LumaV(const uint8_t* src, int stride) : Vertical<kDepth, 8>(src, stride, hevrix_luma_taps[kPhase - 1]) {}
};

template <int kPhase>
struct LumaSecondStage : SecondStage<8> {
    LumaSecondStage(const int16_t* first, int stride)
        : SecondStage<8>(first, stride, hevrix_luma_taps[kPhase - 1]) {}
};

// --- Writing the block ---

template <class Source>
void write_interm(int16_t* tmp, int stride, int width, int height, const Source& source) {
    for (int y = 0; y < height; ++y, tmp += stride) {
        // Only the luma filter of phase 2 in both directions can exceed 16 bits, and only upwards.
        for (int x = 0; x < width; ++x) tmp[x] = static_cast<int16_t>(std::min(source(x, y), INT16_MAX));
    }
}

template <int kDepth, class Finished>
void write_samples(uint8_t* dst, int stride, int width, int height, const Finished& finished) {
    for (int y = 0; y < height; ++y, dst += stride) {
        auto* row = reinterpret_cast<Sample<kDepth>*>(dst);
        for (int x = 0; x < width; ++x)
            row[x] = static_cast<Sample<kDepth>>(std::clamp(finished(x, y), 0, (1 << kDepth) - 1));
    }
}

template <int kDepth, class Source>
void write_uni(uint8_t* dst, int stride, int width, int height, const Source& source) {
    constexpr int kShift = 14 - kDepth;
    write_samples<kDepth>(dst, stride, width, height,
                          [&](int x, int y) { return (source(x, y) + (1 << (kShift - 1))) >> kShift; });
}

template <int kDepth, class Source0, class Source1>
void write_bi(uint8_t* dst, int stride, int width, int height, const Source0& source0,
              const Source1& source1) {
    constexpr int kShift = 15 - kDepth;
    write_samples<kDepth>(dst, stride, width, height, [&](int x, int y) {
        return (source0(x, y) + source1(x, y) + (1 << (kShift - 1))) >> kShift;
    });
}

template <int kDepth, class Source>
void write_uniw(uint8_t* dst, int stride, int width, int height, const Source& source, int weight, int offset,
                int log2_denom) {
    const int shift = log2_denom + 14 - kDepth;
    offset *= 1 << (kDepth - 8);
    write_samples<kDepth>(dst, stride, width, height, [&](int x, int y) {
        return ((source(x, y) * weight + (1 << (shift - 1))) >> shift) + offset;
    });
}

// What the weighted bi-prediction kernels take besides the blocks.
struct Weights {
    int weight0, offset0, weight1, offset1, log2_denom;
};

template <int kDepth, class Source>
void write_biw(uint8_t* dst, int stride, int width, int height, const int16_t* tmp, int tmp_stride,
               const Source& source, const Weights& w) {
    const int shift = w.log2_denom + 14 - kDepth;
    const int rounding = ((w.offset0 + w.offset1) * (1 << (kDepth - 8)) + 1) * (1 << shift);
    write_samples<kDepth>(dst, stride, width, height, [&](int x, int y) {
        const int sum = tmp[y * tmp_stride + x] * w.weight0 + source(x, y) * w.weight1;
        return (sum + rounding) >> (shift + 1);
    });
}

// --- Kernels for full samples and luma ---
// Input is uint8_t for planes and int16_t for a first stage.

template <int kDepth, class Source, class Input>
void uni(uint8_t* dst, int dst_stride, const Input* src, int src_stride, int width, int height) {
    write_uni<kDepth>(dst, dst_stride, width, height, Source(src, src_stride));
}

template <class Source, class Input>
void interm(int16_t* tmp, int tmp_stride, const Input* src, int src_stride, int width, int height) {
    write_interm(tmp, tmp_stride, width, height, Source(src, src_stride));
}

template <int kDepth, class Source, class Input>
void bi(uint8_t* dst, int dst_stride, const Input* src, int src_stride, const int16_t* tmp, int tmp_stride,
        int width, int height) {
    write_bi<kDepth>(
        dst, dst_stride, width, height, [=](int x, int y) { return tmp[y * tmp_stride + x]; },
        Source(src, src_stride));
}

template <int kDepth>
void bi_copy_pair(uint8_t* dst, int dst_stride, const uint8_t* src0, int stride0, const uint8_t* src1,
                  int stride1, int width, int height) {
    write_bi<kDepth>(dst, dst_stride, width, height, FullSample<kDepth>(src0, stride0),
                     FullSample<kDepth>(src1, stride1));
}

template <int kDepth, class Source, class Input>
void uniw(uint8_t* dst, int dst_stride, const Input* src, int src_stride, int width, int height, int weight,
          int offset, int log2_denom) {
    write_uniw<kDepth>(dst, dst_stride, width, height, Source(src, src_stride), weight, offset, log2_denom);
}

template <int kDepth>
void biw_copy(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, const int16_t* tmp,
              int tmp_stride, int width, int height, int weight0, int offset0, int weight1, int offset1,
              int log2_denom) {
    write_biw<kDepth>(dst, dst_stride, width, height, tmp, tmp_stride, FullSample<kDepth>(src, src_stride),
                      {weight0, offset0, weight1, offset1, log2_denom});
}

// --- Kernels that are given taps: weighted bi-prediction, and chroma intermediates ---

template <int kDepth, class Source, class Input>
void biw(uint8_t* dst, int dst_stride, const Input* src, int src_stride, const int16_t* tmp, int tmp_stride,
         int width, int height, int weight0, int offset0, int weight1, int offset1, int log2_denom,
         const int16_t* coef) {
    write_biw<kDepth>(dst, dst_stride, width, height, tmp, tmp_stride, Source(src, src_stride, coef),
                      {weight0, offset0, weight1, offset1, log2_denom});
}

template <class Source, class Input>
void interm_taps(int16_t* tmp, int tmp_stride, const Input* src, int src_stride, int width, int height,
                 const int16_t* coef) {
    write_interm(tmp, tmp_stride, width, height, Source(src, src_stride, coef));
}

// --- Chroma kernels ---

// Both stages; the first one runs when the source is made.
template <int kDepth>
class ChromaHv {
public:
    ChromaHv(const uint8_t* src, int stride, int width, int height, int fx, int fy)
        : second(first + kStride, kStride, hevrix_chroma_taps[fy - 1]) {
        write_interm(first, kStride, width, height + 3,
                     Horizontal<kDepth, 4>(src - stride, stride, hevrix_chroma_taps[fx - 1]));
    }
    ChromaHv(const ChromaHv&) = delete;  // it points into itself

    int operator()(int x, int y) const { return second(x, y); }

private:
    static constexpr int kStride = 64;
    int16_t first[80 * kStride];
    SecondStage<4> second;
};

template <int kDepth, class Source>
void uni_chroma(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height,
                int phase) {
    write_uni<kDepth>(dst, dst_stride, width, height, Source(src, src_stride, hevrix_chroma_taps[phase - 1]));
}

template <int kDepth>
void uni_chroma_hv(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height,
                   int fx, int fy) {
    write_uni<kDepth>(dst, dst_stride, width, height,
                      ChromaHv<kDepth>(src, src_stride, width, height, fx, fy));
}

template <int kDepth, class Source>
void uniw_chroma(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height,
                 int phase, int weight, int offset, int log2_denom) {
    write_uniw<kDepth>(dst, dst_stride, width, height, Source(src, src_stride, hevrix_chroma_taps[phase - 1]),
                       weight, offset, log2_denom);
}

template <int kDepth>
void uniw_chroma_hv(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width, int height,
                    int fx, int fy, int weight, int offset, int log2_denom) {
    write_uniw<kDepth>(dst, dst_stride, width, height,
                       ChromaHv<kDepth>(src, src_stride, width, height, fx, fy), weight, offset, log2_denom);
}

// Where a reference of a bi-prediction lies between samples.
enum class Between { kNone, kH, kV, kHv };

template <int kDepth, Between kBetween>
auto chroma_source(const uint8_t* src, int stride, int width, int height, int fx, int fy) {
    if constexpr (kBetween == Between::kNone) return FullSample<kDepth>(src, stride);
    if constexpr (kBetween == Between::kH)
        return Horizontal<kDepth, 4>(src, stride, hevrix_chroma_taps[fx - 1]);
    if constexpr (kBetween == Between::kV)
        return Vertical<kDepth, 4>(src, stride, hevrix_chroma_taps[fy - 1]);
    if constexpr (kBetween == Between::kHv) return ChromaHv<kDepth>(src, stride, width, height, fx, fy);
}

template <int kDepth, Between kA, Between kB>
void bi_chroma(uint8_t* dst, int dst_stride, const uint8_t* src_a, int stride_a, const uint8_t* src_b,
               int stride_b, int width, int height, int fx_a, int fy_a, int fx_b, int fy_b) {
    write_bi<kDepth>(dst, dst_stride, width, height,
                     chroma_source<kDepth, kA>(src_a, stride_a, width, height, fx_a, fy_a),
                     chroma_source<kDepth, kB>(src_b, stride_b, width, height, fx_b, fy_b));
}

// --- Installation ---

template <int kDepth, int kPhase>
void install_luma_phase(HEVRIX_DSP_MAIN* table) {
    using H = LumaH<kDepth, kPhase>;
    using V = LumaV<kDepth, kPhase>;
    using Second = LumaSecondStage<kPhase>;
    constexpr int i = kPhase - 1;
    table->uni_luma_h[i] = uni<kDepth, H>;
    table->uni_luma_v[i] = uni<kDepth, V>;
    table->uni_luma_iv[i] = uni<kDepth, Second>;
    table->bi_luma_h[i] = bi<kDepth, H>;
    table->bi_luma_v[i] = bi<kDepth, V>;
    table->bi_luma_iv[i] = bi<kDepth, Second>;
    table->interm_luma_h[i] = interm<H>;
    table->interm_luma_v[i] = interm<V>;
    table->interm_luma_iv[i] = interm<Second>;
    table->uniw_luma_h[i] = uniw<kDepth, H>;
    table->uniw_luma_v[i] = uniw<kDepth, V>;
    table->uniw_luma_iv[i] = uniw<kDepth, Second>;
}

template <int kDepth>
void install(HEVRIX_DSP_MAIN* table) {
    install_luma_phase<kDepth, 1>(table);
    install_luma_phase<kDepth, 2>(table);
    install_luma_phase<kDepth, 3>(table);

    table->uni_copy = uni<kDepth, FullSample<kDepth>>;
    table->interm_copy = interm<FullSample<kDepth>>;
    table->bi_copy = bi<kDepth, FullSample<kDepth>>;
    table->uniw_copy = uniw<kDepth, FullSample<kDepth>>;
    table->biw_copy = biw_copy<kDepth>;
    table->bi_copy_pair = bi_copy_pair<kDepth>;

    using H = Horizontal<kDepth, 4>;
    using V = Vertical<kDepth, 4>;
    using Second = SecondStage<4>;
    table->uni_chroma_h = uni_chroma<kDepth, H>;
    table->uni_chroma_v = uni_chroma<kDepth, V>;
    table->uni_chroma_hv = uni_chroma_hv<kDepth>;
    table->uniw_chroma_h = uniw_chroma<kDepth, H>;
    table->uniw_chroma_v = uniw_chroma<kDepth, V>;
    table->uniw_chroma_hv = uniw_chroma_hv<kDepth>;
    table->interm_chroma_h = interm_taps<H>;
    table->interm_chroma_v = interm_taps<V>;
    table->interm_chroma_iv = interm_taps<Second>;

    using enum Between;
    hevrix_bi_chroma_fn* const pairs[10] = {
        bi_chroma<kDepth, kNone, kNone>, bi_chroma<kDepth, kH, kNone>, bi_chroma<kDepth, kV, kNone>,
        bi_chroma<kDepth, kHv, kNone>,   bi_chroma<kDepth, kH, kH>,    bi_chroma<kDepth, kV, kH>,
        bi_chroma<kDepth, kV, kV>,       bi_chroma<kDepth, kHv, kH>,   bi_chroma<kDepth, kHv, kV>,
        bi_chroma<kDepth, kHv, kHv>,
    };
    std::copy(std::begin(pairs), std::end(pairs), table->bi_chroma);

    table->biw_h[0] = biw<kDepth, Horizontal<kDepth, 8>>;
    table->biw_v[0] = biw<kDepth, Vertical<kDepth, 8>>;
    table->biw_iv[0] = biw<kDepth, SecondStage<8>>;
    for (int c = 1; c < 3; ++c) {
        table->biw_h[c] = biw<kDepth, H>;
        table->biw_v[c] = biw<kDepth, V>;
        table->biw_iv[c] = biw<kDepth, Second>;
    }
}

}  // namespace

void hevrix_dsp_inter_init(HEVRIX_DSP_MAIN* table, int bit_depth) {
    if (bit_depth == 8) install<8>(table);
    if (bit_depth == 10) install<10>(table);
}
