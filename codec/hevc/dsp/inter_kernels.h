// Joins the pieces of inter prediction to the kernels of the main table, once for each set of forms: portable
// or vector, 8 or 10 bits.
//
// A set has sources, which give the prediction at 14 bits for any place in the block:
//   FullSample, LumaH<phase>, LumaV<phase>, ChromaH, ChromaV and ChromaHv over samples,
//   LumaSecond<phase> and ChromaSecond, the vertical stage over the output of a horizontal one,
//   Intermediate, list 0's finished prediction;
// and write functions, which finish the prediction and store the block:
//   write_interm, write_uni, write_bi (of two sources), write_uniw and write_biw.
//
// Everything here is local to the file that includes it, since the sets are built for different processors.
#pragma once

#include "codec/hevc/dsp/dsp.h"

namespace {

// What the weighted bi-prediction kernels take besides the blocks.
struct Weights {
    // The three places that build a Weights fill it by position, and all five fields are ints, so
    // a changed order would still compile but mix up weights and offsets.
    int weight0, offset0, weight1, offset1, log2_denom;
};

// All members are static, so no object is needed. A typical kernel wraps its pointers in sources
// and leaves the arithmetic to a write function of Forms. install names Source explicitly, while
// Input follows from the type of the table field that is assigned to.
template <class Forms>
struct InterKernels {
    // Input is uint8_t for planes and int16_t for a first stage.

    template <class Source, class Input>
    static void uni(uint8_t* dst, int dst_stride, const Input* src, int src_stride, int width, int height) {
        // The source is a temporary that lives until the write function returns, so a form must
        // not keep a reference to it.
        Forms::write_uni(dst, dst_stride, width, height, Source(src, src_stride));
    }

    // The result stays at 14 bits, so it can feed a vertical stage or serve as list 0's prediction
    // in a later bi or biw call.
    template <class Source, class Input>
    static void interm(int16_t* tmp, int tmp_stride, const Input* src, int src_stride, int width,
                       int height) {
        Forms::write_interm(tmp, tmp_stride, width, height, Source(src, src_stride));
    }

    // Only one reference is interpolated here. The other was finished earlier by an interm kernel
    // and comes in through tmp, so that call has to be made first.
    template <class Source, class Input>
    static void bi(uint8_t* dst, int dst_stride, const Input* src, int src_stride, const int16_t* tmp,
                   int tmp_stride, int width, int height) {
        Forms::write_bi(dst, dst_stride, width, height, Source(src, src_stride),
                        typename Forms::Intermediate(tmp, tmp_stride));
    }

    // Weight, offset and denominator are handed on as they came; nothing at this level scales the
    // offset to the bit depth.
    template <class Source, class Input>
    static void uniw(uint8_t* dst, int dst_stride, const Input* src, int src_stride, int width, int height,
                     int weight, int offset, int log2_denom) {
        Forms::write_uniw(dst, dst_stride, width, height, Source(src, src_stride), weight, offset,
                          log2_denom);
    }

    static void biw_copy(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, const int16_t* tmp,
                         int tmp_stride, int width, int height, int weight0, int offset0, int weight1,
                         int offset1, int log2_denom) {
        // As in write_bi, the block that is interpolated now is the first source and list 0's
        // prediction the second.
        Forms::write_biw(dst, dst_stride, width, height, typename Forms::FullSample(src, src_stride),
                         typename Forms::Intermediate(tmp, tmp_stride),
                         Weights{weight0, offset0, weight1, offset1, log2_denom});
    }

    // The luma sources have their phase built in, so the kernels that are given taps look which ones they
    // are.
    template <template <int> class Source, class Input>
    static void biw_luma(uint8_t* dst, int dst_stride, const Input* src, int src_stride, const int16_t* tmp,
                         int tmp_stride, int width, int height, int weight0, int offset0, int weight1,
                         int offset1, int log2_denom, const int16_t* coef) {
        // These two are the same for every phase, so the branches below differ only in the source
        // they build.
        const typename Forms::Intermediate list0(tmp, tmp_stride);
        const Weights weights{weight0, offset0, weight1, offset1, log2_denom};
        // One tap is enough to tell the filters apart, since the fourth taps of HEVC's luma
        // filters are 58, 40 and 17. The last branch takes whatever is left, so callers have to
        // pass one of the three rows of hevrix_luma_taps.
        if (coef[3] == hevrix_luma_taps[0][3])
            Forms::write_biw(dst, dst_stride, width, height, Source<1>(src, src_stride), list0, weights);
        else if (coef[3] == hevrix_luma_taps[1][3])
            Forms::write_biw(dst, dst_stride, width, height, Source<2>(src, src_stride), list0, weights);
        else
            Forms::write_biw(dst, dst_stride, width, height, Source<3>(src, src_stride), list0, weights);
    }

    // The chroma sources take their taps at run time, so one instance serves all phases and no
    // search like the one in biw_luma is needed.
    template <class Source, class Input>
    static void biw_chroma(uint8_t* dst, int dst_stride, const Input* src, int src_stride, const int16_t* tmp,
                           int tmp_stride, int width, int height, int weight0, int offset0, int weight1,
                           int offset1, int log2_denom, const int16_t* coef) {
        Forms::write_biw(dst, dst_stride, width, height, Source(src, src_stride, coef),
                         typename Forms::Intermediate(tmp, tmp_stride),
                         Weights{weight0, offset0, weight1, offset1, log2_denom});
    }

    // The caller picks the row of taps here, whereas uni_chroma and uniw_chroma take a phase and
    // look the row up themselves.
    template <class Source, class Input>
    static void interm_chroma(int16_t* tmp, int tmp_stride, const Input* src, int src_stride, int width,
                              int height, const int16_t* coef) {
        Forms::write_interm(tmp, tmp_stride, width, height, Source(src, src_stride, coef));
    }

    template <class Source>
    static void uni_chroma(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                           int height, int phase) {
        // Row 0 belongs to phase 1, so phase 3 reads row 2. Phase 0 has no row and must go to the
        // copy kernel instead.
        Forms::write_uni(dst, dst_stride, width, height,
                         Source(src, src_stride, hevrix_chroma_taps[phase - 1]));
    }

    // Both stages run inside the source, so the caller supplies no first stage. That is why
    // ChromaHv takes the block size and both phases instead of a row of taps.
    static void uni_chroma_hv(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                              int height, int fx, int fy) {
        Forms::write_uni(dst, dst_stride, width, height,
                         typename Forms::ChromaHv(src, src_stride, width, height, fx, fy));
    }

    template <class Source>
    static void uniw_chroma(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                            int height, int phase, int weight, int offset, int log2_denom) {
        // The row is chosen as in uni_chroma, so the phase must not be 0 here either.
        Forms::write_uniw(dst, dst_stride, width, height,
                          Source(src, src_stride, hevrix_chroma_taps[phase - 1]), weight, offset, log2_denom);
    }

    static void uniw_chroma_hv(uint8_t* dst, int dst_stride, const uint8_t* src, int src_stride, int width,
                               int height, int fx, int fy, int weight, int offset, int log2_denom) {
        Forms::write_uniw(dst, dst_stride, width, height,
                          typename Forms::ChromaHv(src, src_stride, width, height, fx, fy), weight, offset,
                          log2_denom);
    }

    // Where a reference of a bi-prediction lies between samples.
    enum Between { kCopy, kH, kV, kHv };

    // The four branches return different types. This works only because `if constexpr` discards
    // the branches not taken before the return type is deduced; a plain `if` would not compile.
    template <Between kBetween>
    static auto chroma_source(const uint8_t* src, int stride, int width, int height, int fx, int fy) {
        // A phase is used only in a direction that is interpolated: kCopy ignores both, kH ignores
        // fy and kV ignores fx. An unused phase may therefore be 0 without reaching row -1 of the
        // taps.
        if constexpr (kBetween == kCopy)
            return typename Forms::FullSample(src, stride);
        else if constexpr (kBetween == kH)
            return typename Forms::ChromaH(src, stride, hevrix_chroma_taps[fx - 1]);
        else if constexpr (kBetween == kV)
            return typename Forms::ChromaV(src, stride, hevrix_chroma_taps[fy - 1]);
        else
            return typename Forms::ChromaHv(src, stride, width, height, fx, fy);
    }

    // Each reference gets its own kind of source and its own phases, but both share the block
    // size. The kinds are template parameters, so no choice is left to the sample loops.
    template <Between kA, Between kB>
    static void bi_chroma(uint8_t* dst, int dst_stride, const uint8_t* src_a, int stride_a,
                          const uint8_t* src_b, int stride_b, int width, int height, int fx_a, int fy_a,
                          int fx_b, int fy_b) {
        Forms::write_bi(dst, dst_stride, width, height,
                        chroma_source<kA>(src_a, stride_a, width, height, fx_a, fy_a),
                        chroma_source<kB>(src_b, stride_b, width, height, fx_b, fy_b));
    }

    // Two full-sample references need no trip through 14 bits. For 8-bit samples ((a << 6) + (b <<
    // 6) + 64) >> 7 equals (a + b + 1) >> 1; with 100 and 103 both give 102. A set of forms must
    // therefore also offer write_average.
    static void bi_copy_pair(uint8_t* dst, int dst_stride, const uint8_t* src0, int stride0,
                             const uint8_t* src1, int stride1, int width, int height) {
        Forms::write_average(dst, dst_stride, src0, stride0, src1, stride1, width, height);
    }

    // The unnamed arguments are the four phases. They are there only to give the function the type
    // that the bi_chroma slots share.
    static void bi_chroma_copy_copy(uint8_t* dst, int dst_stride, const uint8_t* src_a, int stride_a,
                                    const uint8_t* src_b, int stride_b, int width, int height, int, int, int,
                                    int) {
        Forms::write_average(dst, dst_stride, src_a, stride_a, src_b, stride_b, width, height);
    }

    template <int kPhase>
    static void install_luma_phase(HEVRIX_DSP_MAIN* table) {
        using H = typename Forms::template LumaH<kPhase>;
        using V = typename Forms::template LumaV<kPhase>;
        using Second = typename Forms::template LumaSecond<kPhase>;
        // Phases 1 to 3 go to slots 0 to 2. Phase 0 has no slot, since the copy entries cover it.
        constexpr int i = kPhase - 1;
        table->uni_luma_h[i] = uni<H>;
        table->uni_luma_v[i] = uni<V>;
        // The iv entries take int16_t input, the output of a horizontal stage, and so get the
        // Second source.
        table->uni_luma_iv[i] = uni<Second>;
        table->bi_luma_h[i] = bi<H>;
        table->bi_luma_v[i] = bi<V>;
        table->bi_luma_iv[i] = bi<Second>;
        table->interm_luma_h[i] = interm<H>;
        table->interm_luma_v[i] = interm<V>;
        table->interm_luma_iv[i] = interm<Second>;
        table->uniw_luma_h[i] = uniw<H>;
        table->uniw_luma_v[i] = uniw<V>;
        table->uniw_luma_iv[i] = uniw<Second>;
    }

    // This overwrites every entry it names, so when two sets are installed into one table the
    // later one wins.
    static void install(HEVRIX_DSP_MAIN* table) {
        using Full = typename Forms::FullSample;
        // A plain copy bypasses the sources and write functions, so a set of forms has to supply
        // it directly.
        table->uni_copy = Forms::copy;
        table->interm_copy = interm<Full>;
        table->bi_copy = bi<Full>;
        table->uniw_copy = uniw<Full>;
        table->biw_copy = biw_copy;
        table->bi_copy_pair = bi_copy_pair;

        install_luma_phase<1>(table);
        install_luma_phase<2>(table);
        install_luma_phase<3>(table);

        using H = typename Forms::ChromaH;
        using V = typename Forms::ChromaV;
        using Second = typename Forms::ChromaSecond;
        table->uni_chroma_h = uni_chroma<H>;
        table->uni_chroma_v = uni_chroma<V>;
        table->uni_chroma_hv = uni_chroma_hv;
        table->uniw_chroma_h = uniw_chroma<H>;
        table->uniw_chroma_v = uniw_chroma<V>;
        table->uniw_chroma_hv = uniw_chroma_hv;
        table->interm_chroma_h = interm_chroma<H>;
        table->interm_chroma_v = interm_chroma<V>;
        table->interm_chroma_iv = interm_chroma<Second>;

        // Ten slots cover the unordered pairs of four kinds. The first reference is always the one
        // that comes later in Between, or an equal one: there is a slot for kV with kH but none
        // for kH with kV. Such a pair has to be passed with its references and phases swapped,
        // which leaves an unweighted average unchanged. Callers select slots by number, so the
        // order here is part of the interface.
        hevrix_bi_chroma_fn** const pairs = table->bi_chroma;
        pairs[0] = bi_chroma_copy_copy;
        pairs[1] = bi_chroma<kH, kCopy>;
        pairs[2] = bi_chroma<kV, kCopy>;
        pairs[3] = bi_chroma<kHv, kCopy>;
        pairs[4] = bi_chroma<kH, kH>;
        pairs[5] = bi_chroma<kV, kH>;
        pairs[6] = bi_chroma<kV, kV>;
        pairs[7] = bi_chroma<kHv, kH>;
        pairs[8] = bi_chroma<kHv, kV>;
        pairs[9] = bi_chroma<kHv, kHv>;

        // Index 0 is luma, which has to recognize its phase from the taps. The two chroma
        // components, 1 and 2, share one kernel.
        table->biw_h[0] = biw_luma<Forms::template LumaH>;
        table->biw_v[0] = biw_luma<Forms::template LumaV>;
        table->biw_iv[0] = biw_luma<Forms::template LumaSecond>;
        table->biw_h[1] = table->biw_h[2] = biw_chroma<H>;
        table->biw_v[1] = table->biw_v[2] = biw_chroma<V>;
        table->biw_iv[1] = table->biw_iv[2] = biw_chroma<Second>;
    }
};

}  // namespace
