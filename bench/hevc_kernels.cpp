// Times the HEVC decoder's sample kernels per call, portable and vector forms one after the other:
//   bench_hevc_kernels --benchmark_filter='luma.*16x16'
#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <string>

#include "codec/hevc/dsp/dsp.h"

namespace {

// Zeroed at first, so an entry that its init function does not fill stays null.
struct Tables {
    HEVRIX_DSP_MAIN main{};
    HEVRIX_DSP_INTRA intra{};
    HEVRIX_DSP_DEBLOCK deblock{};
    HEVRIX_DSP_SAO sao{};
};

// The two flags are global and are set before the init calls, which receive nothing but a table
// and the bit depth. They are set without asking the CPU, so the vector entries need one that has
// both extensions.
Tables install(int bit_depth, bool vector) {
    hevrix_cpu_sse42 = hevrix_cpu_avx2 = vector;
    Tables tables;
    hevrix_dsp_main_init(&tables.main, bit_depth);
    hevrix_dsp_intra_init(&tables.intra, bit_depth);
    hevrix_dsp_deblock_init(&tables.deblock, bit_depth);
    hevrix_dsp_sao_init(&tables.sao, bit_depth);
    return tables;
}

// A plane with margins and the intermediates that the kernels work on.
struct Blocks {
    static constexpr int kStride = 256;  // samples

    explicit Blocks(int bit_depth) : depth(bit_depth) {
        // A multiplicative hash gives repeatable noise. With 10 bits a sample takes two bytes, low
        // one first; the odd, high byte is i % 4, at most 3, so no sample exceeds 3 * 256 + 255 =
        // 1023.
        for (size_t i = 0; i < plane.size(); ++i)
            plane[i] = static_cast<uint8_t>(depth == 8 || i % 2 == 0 ? i * 2654435761u >> 24 : i % 4);
        for (size_t i = 0; i < words.size(); ++i) words[i] = static_cast<int16_t>(i * 2654435761u >> 19);
    }
    // In bytes: 256 for 8 bits and 512 for 10.
    int stride() const { return kStride * (depth > 8 ? 2 : 1); }
    // Starts 40 rows down and at least 64 samples in, so filters can read above and to the left of
    // the block. Column 71 is byte 71 at 8 bits and 71 * 512 / 256 = 142 at 10.
    const uint8_t* src() const { return plane.data() + 40 * stride() + column * stride() / kStride; }
    // References lie anywhere, blocks do not: many loads cross cache lines, and stores few.
    void move_reference() { column = 64 + (column + 7) % 64; }

    int depth, column = 64;
    // Sized for two-byte samples: 160 rows at 10 bits, and twice as many at 8.
    alignas(64) std::array<uint8_t, 2 * kStride * 160> plane, dst{};
    alignas(64) std::array<int16_t, kStride * 160> words;
};

using Call = std::function<void(const Tables&, Blocks&, int size)>;

// Registers name/depth/size/form for 8 and 10 bits.
void add(const std::string& name, std::initializer_list<int> sizes, const Call& call) {
    for (int depth : {8, 10}) {
        for (int size : sizes) {
            for (bool vector : {false, true}) {
                const std::string label = name + "/" + std::to_string(depth) + "bit/" + std::to_string(size) +
                                          "x" + std::to_string(size) + (vector ? "/vector" : "/portable");
                // Captures by copy, since the function runs only after add has returned and its
                // variables are gone.
                benchmark::RegisterBenchmark(label.c_str(), [=](benchmark::State& state) {
                    // Installed when the benchmark runs and not when it is registered, because the
                    // next one may need the other setting of the global flags.
                    const Tables tables = install(depth, vector);
                    Blocks blocks(depth);
                    for (auto _ : state) {
                        // Steps the column by 7 from 64 to 71, 78 and so on, within 64 to 127. As
                        // 7 and 64 share no factor, all 64 offsets come up before one repeats.
                        blocks.move_reference();
                        call(tables, blocks, size);
                        benchmark::ClobberMemory();
                    }
                });
            }
        }
    }
}

// These stand for two arguments each, and need a Blocks named b where they are used.
#define DST b.dst.data(), b.stride()
#define SRC b.src(), b.stride()
// Well inside the plane, because the loop filters also touch samples before the edge.
#define EDGE b.dst.data() + 40 * b.stride() + 64, b.stride()
#define SIDES b.src(), b.src() + 8 * b.stride()
#define TMP b.words.data(), 64
// Begins 80 rows of 64 words in, clear of what is written to TMP, which takes at most 64 + 7 = 71
// rows.
#define FIRST b.words.data() + 80 * 64, 64
// The label is the text of the call as written, with DST and SRC unexpanded. The lambda captures
// nothing, so a call that needs a loop variable goes through add directly.
#define INTER(sizes, call) add(#call, sizes, [](const Tables& t, Blocks& b, int n) { t.main.call; })

void add_inter() {
    const std::initializer_list<int> luma = {8, 16, 32, 64}, chroma = {4, 8, 16, 32};
    INTER(luma, uni_copy(DST, SRC, n, n));
    INTER(luma, interm_copy(TMP, SRC, n, n));
    INTER(luma, bi_copy(DST, SRC, TMP, n, n));
    INTER(luma, bi_copy_pair(DST, SRC, SRC, n, n));
    INTER(luma, uni_luma_h[0](DST, SRC, n, n));
    INTER(luma, uni_luma_h[1](DST, SRC, n, n));
    INTER(luma, uni_luma_v[0](DST, SRC, n, n));
    INTER(luma, uni_luma_v[1](DST, SRC, n, n));
    // Seven rows more than the block, as an eight-tap vertical pass over the result would need: 23
    // for a height of 16.
    INTER(luma, interm_luma_h[0](TMP, SRC, n, n + 7));
    INTER(luma, interm_luma_h[1](TMP, SRC, n, n + 7));
    INTER(luma, interm_luma_v[1](TMP, SRC, n, n));
    INTER(luma, uni_luma_iv[1](DST, FIRST, n, n));
    INTER(luma, interm_luma_iv[1](TMP, FIRST, n, n));
    INTER(luma, bi_luma_h[1](DST, SRC, TMP, n, n));
    INTER(luma, bi_luma_v[1](DST, SRC, TMP, n, n));
    INTER(luma, bi_luma_iv[0](DST, FIRST, TMP, n, n));
    INTER(luma, bi_luma_iv[1](DST, FIRST, TMP, n, n));
    INTER(chroma, uni_chroma_h(DST, SRC, n, n, 3));
    INTER(chroma, uni_chroma_v(DST, SRC, n, n, 3));
    INTER(chroma, uni_chroma_hv(DST, SRC, n, n, 3, 5));
    for (int i = 0; i < 10; ++i)
        add("bi_chroma[" + std::to_string(i) + "]", chroma,
            [i](const Tables& t, Blocks& b, int n) { t.main.bi_chroma[i](DST, SRC, SRC, n, n, 3, 5, 6, 2); });
    INTER(luma, uniw_luma_h[1](DST, SRC, n, n, 50, 3, 6));
    INTER(luma, biw_copy(DST, SRC, TMP, n, n, 50, 3, 60, -2, 6));
}

// Coefficients in the first quarter of the columns and rows, where most of them are.
void idct(const Tables& t, Blocks& b, int n) {
    alignas(64) int16_t coefficients[32 * 32], scratch[32 * 32];
    std::fill_n(coefficients, n * n, 0);
    // A quarter of the size but at least 4: 8 for 32, and 4 for 16, 8 and 4. The size is a power
    // of two, so its trailing zeros are its logarithm, and 16 picks entry 4 - 2 = 2.
    const int extent = std::max(n / 4, 4), log2_size = std::countr_zero(unsigned(n));
    // Small values from -3 to 3, packed into the top left corner. For n = 32, i = 11 lands in row
    // 1, column 3, index 35, with the value 1. Clearing and filling are timed as well, equally for
    // both forms.
    for (int i = 0; i < extent * extent; ++i) coefficients[i / extent * n + i % extent] = i % 7 - 3;
    const uint64_t coded = ~uint64_t{0};
    t.main.idct_add[log2_size - 2](DST, coefficients, extent, extent, scratch, &coded);
}

void add_reconstruction() {
    const std::initializer_list<int> blocks = {4, 8, 16, 32};
    add("idct_add", blocks, idct);
    add("idct_dc_add", blocks, [](const Tables& t, Blocks& b, int n) {
        t.main.idct_dc_add[std::countr_zero(unsigned(n)) - 2](DST, b.words.data());
    });
    add("pred_planar", blocks, [](const Tables& t, Blocks& b, int n) {
        // The intra kernels get the stride in samples, 256 at either depth, where DST would pass
        // bytes.
        t.intra.pred_planar[std::countr_zero(unsigned(n)) - 2](b.dst.data(), Blocks::kStride, SIDES);
    });
    // Angular modes begin at 2, so mode 2 uses entry 0 and mode 30 entry 28.
    for (const int mode : {2, 6, 14, 22, 30})
        add("pred_angular " + std::to_string(mode), blocks, [mode](const Tables& t, Blocks& b, int n) {
            t.intra.pred_angular[mode - 2](b.dst.data(), Blocks::kStride, n, SIDES, mode);
        });
}

void add_loop_filters() {
    // Static, so the lambdas can use it without a capture and it is still there when the
    // benchmarks run.
    static constexpr int tc[2] = {4, 4};
    add("luma_v", {8}, [](const Tables& t, Blocks& b, int) { t.deblock.luma_v(EDGE, 40, tc); });
    add("luma_h", {8}, [](const Tables& t, Blocks& b, int) { t.deblock.luma_h(EDGE, 40, tc); });
    add("chroma_v4", {8}, [](const Tables& t, Blocks& b, int) { t.deblock.chroma_v4(EDGE, tc); });
    add("chroma_h4", {8}, [](const Tables& t, Blocks& b, int) { t.deblock.chroma_h4(EDGE, tc); });
    // The 27 entries that are not listed are zero.
    static constexpr int8_t offsets[32] = {2, 1, 0, -1, -2};
    for (const int mode : {0x10, 0x20, 0x21, 0x22, 0x23})
        add("sao_block " + std::to_string(mode), {32, 64}, [mode](const Tables& t, Blocks& b, int n) {
            t.sao.sao_block(EDGE, SIDES, offsets, mode, n, n, 255);
        });
}

}  // namespace

// Registers all benchmarks before the library runs them, as their names are put together at run
// time. Initialize reads the filter from the command line.
int main(int argc, char** argv) {
    add_inter();
    add_reconstruction();
    add_loop_filters();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
