#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "codec/hevc/dsp/dsp.h"

namespace {

constexpr int kMargin = 32;  // around each source; kernels may read up to a multiple of 16 columns further
constexpr int kStride = 64 + 2 * kMargin;
constexpr int kRows = 72 + 2 * kMargin;
constexpr int kFirstSample = kMargin * kStride + kMargin;

// Everything that some kernel takes. Sources are planes of 16-bit words, of which 8-bit kernels use the
// bytes.
struct Input {
    int depth, width, height;
    std::vector<uint16_t> plane0 = std::vector<uint16_t>(kStride * kRows);
    std::vector<uint16_t> plane1 = std::vector<uint16_t>(kStride * kRows);
    std::vector<int16_t> first_stage = std::vector<int16_t>(kStride * kRows);
    std::vector<int16_t> list0 = std::vector<int16_t>(kStride * kRows);
    int fx, fy, fx1, fy1;
    int weight0, offset0, weight1, offset1, log2_denom;

    int bytes() const { return depth == 8 ? 1 : 2; }
    int stride() const { return kStride * bytes(); }
    const uint8_t* src0() const { return at(plane0); }
    const uint8_t* src1() const { return at(plane1); }
    const int16_t* first() const { return &first_stage[kFirstSample]; }
    const int16_t* tmp() const { return &list0[kFirstSample]; }

private:
    const uint8_t* at(const std::vector<uint16_t>& plane) const {
        return reinterpret_cast<const uint8_t*>(plane.data()) + kFirstSample * bytes();
    }
};

struct Output {
    std::vector<uint8_t> plane = std::vector<uint8_t>(2 * kStride * kRows);
    std::vector<int16_t> interm = std::vector<int16_t>(kStride * kRows);
    uint8_t* dst = plane.data();
    int16_t* tmp = interm.data();
};

struct Kernel {
    const char* name;
    void (*run)(const HEVRIX_DSP_MAIN& dsp, const Input& in, Output& out);
};

#define SAMPLES out.dst, in.stride()
#define INTERM out.tmp, kStride
#define SRC in.src0(), in.stride()
#define SRC1 in.src1(), in.stride()
#define FIRST in.first(), kStride
#define LIST0 in.tmp(), kStride
#define SIZE in.width, in.height
#define WEIGHT in.weight0, in.offset0, in.log2_denom
#define WEIGHTS in.weight0, in.offset0, in.weight1, in.offset1, in.log2_denom
#define KERNEL(call)                                                                      \
    {                                                                                     \
#call, [](const HEVRIX_DSP_MAIN& dsp, const Input& in, Output& out) { dsp.call; } \
    }

// Luma phases are fx & 3, which the test keeps above 0; chroma phases are fx, fy, fx1 and fy1.
const Kernel kLuma[] = {
    KERNEL(uni_copy(SAMPLES, SRC, SIZE)),
    KERNEL(interm_copy(INTERM, SRC, SIZE)),
    KERNEL(bi_copy(SAMPLES, SRC, LIST0, SIZE)),
    KERNEL(uniw_copy(SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(biw_copy(SAMPLES, SRC, LIST0, SIZE, WEIGHTS)),
    KERNEL(bi_copy_pair(SAMPLES, SRC, SRC1, SIZE)),
    KERNEL(uni_luma_h[in.fx % 3](SAMPLES, SRC, SIZE)),
    KERNEL(uni_luma_v[in.fx % 3](SAMPLES, SRC, SIZE)),
    KERNEL(uni_luma_iv[in.fx % 3](SAMPLES, FIRST, SIZE)),
    KERNEL(bi_luma_h[in.fx % 3](SAMPLES, SRC, LIST0, SIZE)),
    KERNEL(bi_luma_v[in.fx % 3](SAMPLES, SRC, LIST0, SIZE)),
    KERNEL(bi_luma_iv[in.fx % 3](SAMPLES, FIRST, LIST0, SIZE)),
    KERNEL(interm_luma_h[in.fx % 3](INTERM, SRC, SIZE)),
    KERNEL(interm_luma_h[in.fx % 3](INTERM, SRC, in.width, in.height + 7)),
    KERNEL(interm_luma_v[in.fx % 3](INTERM, SRC, SIZE)),
    KERNEL(interm_luma_iv[in.fx % 3](INTERM, FIRST, SIZE)),
    KERNEL(uniw_luma_h[in.fx % 3](SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(uniw_luma_v[in.fx % 3](SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(uniw_luma_iv[in.fx % 3](SAMPLES, FIRST, SIZE, WEIGHT)),
    KERNEL(biw_h[0](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
    KERNEL(biw_v[0](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
    KERNEL(biw_iv[0](SAMPLES, FIRST, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
};

#define PAIR(index) KERNEL(bi_chroma[index](SAMPLES, SRC, SRC1, SIZE, in.fx, in.fy, in.fx1, in.fy1))
const Kernel kChroma[] = {
    KERNEL(uni_copy(SAMPLES, SRC, SIZE)),
    KERNEL(interm_copy(INTERM, SRC, SIZE)),
    KERNEL(uniw_copy(SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(biw_copy(SAMPLES, SRC, LIST0, SIZE, WEIGHTS)),
    KERNEL(uni_chroma_h(SAMPLES, SRC, SIZE, in.fx)),
    KERNEL(uni_chroma_v(SAMPLES, SRC, SIZE, in.fy)),
    KERNEL(uni_chroma_hv(SAMPLES, SRC, SIZE, in.fx, in.fy)),
    PAIR(0),
    PAIR(1),
    PAIR(2),
    PAIR(3),
    PAIR(4),
    PAIR(5),
    PAIR(6),
    PAIR(7),
    PAIR(8),
    PAIR(9),
    KERNEL(interm_chroma_h(INTERM, SRC, SIZE, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(interm_chroma_h(INTERM, SRC, in.width, in.height + 3, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(interm_chroma_v(INTERM, SRC, SIZE, hevrix_chroma_taps[in.fy - 1])),
    KERNEL(interm_chroma_iv(INTERM, FIRST, SIZE, hevrix_chroma_taps[in.fy - 1])),
    KERNEL(uniw_chroma_h(SAMPLES, SRC, SIZE, in.fx, WEIGHT)),
    KERNEL(uniw_chroma_v(SAMPLES, SRC, SIZE, in.fy, WEIGHT)),
    KERNEL(uniw_chroma_hv(SAMPLES, SRC, SIZE, in.fx, in.fy, WEIGHT)),
    KERNEL(biw_h[1](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(biw_v[2](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(biw_iv[1](SAMPLES, FIRST, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
};

class InterTest : public testing::TestWithParam<int> {
protected:
    void SetUp() override {
        has_avx2 = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("bmi2");
        hevrix_dsp_inter_init(&portable, GetParam());
        hevrix_cpu_avx2 = has_avx2;
        hevrix_dsp_inter_init(&vector, GetParam());
        hevrix_cpu_avx2 = 0;
    }

    int pick(int low, int high) { return std::uniform_int_distribution(low, high)(random); }

    // A quarter of the blocks holds plain noise, the others ever more samples from the ends of the range.
    template <class T>
    void fill(std::vector<T>& values, int low, int high) {
        const int ends = pick(0, 3);
        for (T& value : values)
            value = static_cast<T>(pick(0, 3) < ends ? (pick(0, 1) ? low : high) : pick(low, high));
    }

    void fill(Input& in) {
        for (auto* plane : {&in.plane0, &in.plane1}) {
            fill(*plane, 0, (1 << in.depth) - 1);
            if (in.depth == 8) pack(*plane);
        }
        fill(in.first_stage, -6138, 22506);  // what a horizontal luma filter can give
        fill(in.list0, INT16_MIN, INT16_MAX);
        for (int* phase : {&in.fx, &in.fy, &in.fx1, &in.fy1}) *phase = pick(1, 7);
        in.weight0 = pick(0, 3) ? pick(-127, 255) : 255;
        in.weight1 = pick(0, 3) ? pick(-127, 255) : 255;
        in.offset0 = pick(-128, 127);
        in.offset1 = pick(-128, 127);
        in.log2_denom = pick(0, 7);
    }

    static void pack(std::vector<uint16_t>& plane) {
        auto* bytes = reinterpret_cast<uint8_t*>(plane.data());
        for (size_t i = 0; i < plane.size(); ++i) bytes[i] = static_cast<uint8_t>(plane[i]);
    }

    void compare(const Kernel& kernel, const Input& in) {
        Output expected, actual;
        kernel.run(portable, in, expected);
        kernel.run(vector, in, actual);
        for (int y = 0; y < in.height; ++y) {
            const int samples = y * in.stride();
            ASSERT_TRUE(std::equal(&expected.dst[samples], &expected.dst[samples + in.width * in.bytes()],
                                   &actual.dst[samples]) &&
                        std::equal(&expected.tmp[y * kStride], &expected.tmp[y * kStride + in.width],
                                   &actual.tmp[y * kStride]))
                << kernel.name << ", " << in.width << "x" << in.height << ", row " << y << ", phases "
                << in.fx << " " << in.fy << " " << in.fx1 << " " << in.fy1 << ", weights " << in.weight0
                << " " << in.weight1 << ", denominator " << in.log2_denom << ", seed " << seed;
        }
    }

    const unsigned seed = std::random_device()();
    std::mt19937 random{seed};
    bool has_avx2 = false;
    HEVRIX_DSP_MAIN portable{}, vector{};
};

TEST_P(InterTest, VectorKernelsGiveThePortableSamples) {
    if (!has_avx2) GTEST_SKIP() << "needs AVX2";
    Input in;
    in.depth = GetParam();
    const int widths[] = {4, 8, 12, 16, 24, 32, 48, 64};
    for (int round = 0; round < 12; ++round) {
        for (int width : widths) {
            fill(in);
            in.width = width;
            in.height = 4 * pick(1, 16);
            for (const Kernel& kernel : kLuma) ASSERT_NO_FATAL_FAILURE(compare(kernel, in));
            in.width = width / 2;
            in.height = 2 * pick(1, 16);
            for (const Kernel& kernel : kChroma) ASSERT_NO_FATAL_FAILURE(compare(kernel, in));
        }
    }
}

// The taps of every filter sum to 64, so a flat area stays as it is, whatever the phase.
TEST_P(InterTest, FlatAreasStayFlat) {
    Input in;
    in.depth = GetParam();
    in.width = in.height = 8;
    in.weight0 = in.weight1 = 4;
    in.offset0 = in.offset1 = 0;
    in.log2_denom = 2;
    for (int value : {0, 1, 100, (1 << in.depth) - 1}) {
        for (auto* plane : {&in.plane0, &in.plane1}) {
            plane->assign(plane->size(), static_cast<uint16_t>(in.depth == 8 ? value * 0x101 : value));
        }
        for (auto* interm : {&in.first_stage, &in.list0})
            interm->assign(interm->size(), static_cast<int16_t>(value << (14 - in.depth)));
        for (int phase = 1; phase <= 7; ++phase) {
            in.fx = in.fy = phase;
            in.fx1 = in.fy1 = 8 - phase;
            const auto expect_flat = [&](const Kernel& kernel) {
                Output out;
                kernel.run(portable, in, out);
                const int got = in.depth == 8 ? out.dst[0] : reinterpret_cast<uint16_t*>(out.dst)[0];
                EXPECT_TRUE(got == value || out.tmp[0] == value << (14 - in.depth))
                    << kernel.name << " gives " << got << " or " << out.tmp[0] << " for " << value;
            };
            for (const Kernel& kernel : kLuma) expect_flat(kernel);
            for (const Kernel& kernel : kChroma) expect_flat(kernel);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(BitDepths, InterTest, testing::Values(8, 10));

}  // namespace
