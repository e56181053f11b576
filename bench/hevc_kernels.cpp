// Times the HEVC decoder's sample kernels per call, portable and vector forms one after the other:
//   bench_hevc_kernels --benchmark_filter='luma.*16x16'
#include <benchmark/benchmark.h>

#include <functional>
#include <string>
#include <vector>

#include "codec/hevc/dsp/dsp.h"

namespace {

struct Tables {
    HEVRIX_DSP_MAIN main{};
    HEVRIX_DSP_INTRA intra{};
    HEVRIX_DSP_DEBLOCK deblock{};
};

Tables install(int bit_depth, bool vector) {
    hevrix_cpu_sse42 = hevrix_cpu_avx2 = vector;
    Tables tables;
    hevrix_dsp_main_init(&tables.main, bit_depth);
    return tables;
}

// A plane with margins and the intermediates that the kernels work on.
struct Blocks {
    static constexpr int kStride = 256;  // samples

    explicit Blocks(int bit_depth)
        : depth(bit_depth), plane(2 * kStride * 160), dst(plane.size()), words(kStride * 160) {
        for (size_t i = 0; i < plane.size(); ++i)
            plane[i] = static_cast<uint8_t>(depth == 8 || i % 2 == 0 ? i * 2654435761u >> 24 : i % 4);
        for (size_t i = 0; i < words.size(); ++i) words[i] = static_cast<int16_t>(i * 2654435761u >> 19);
    }
    int stride() const { return kStride * (depth > 8 ? 2 : 1); }
    const uint8_t* src() const { return plane.data() + 40 * stride() + 64; }

    int depth;
    std::vector<uint8_t> plane, dst;
    std::vector<int16_t> words;
};

using Call = std::function<void(const Tables&, Blocks&, int size)>;

// Registers name/depth/size/form for 8 and 10 bits.
void add(const std::string& name, std::initializer_list<int> sizes, const Call& call) {
    for (int depth : {8, 10}) {
        for (int size : sizes) {
            for (bool vector : {false, true}) {
                const std::string label = name + "/" + std::to_string(depth) + "bit/" + std::to_string(size) +
                                          "x" + std::to_string(size) + (vector ? "/vector" : "/portable");
                benchmark::RegisterBenchmark(label.c_str(), [=](benchmark::State& state) {
                    const Tables tables = install(depth, vector);
                    Blocks blocks(depth);
                    for (auto _ : state) {
                        call(tables, blocks, size);
                        benchmark::ClobberMemory();
                    }
                });
            }
        }
    }
}

#define DST b.dst.data(), b.stride()
#define SRC b.src(), b.stride()
#define TMP b.words.data(), 64
#define FIRST b.words.data() + 80 * 64, 64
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

}  // namespace

int main(int argc, char** argv) {
    add_inter();
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
