/*
 * Checks the inter prediction kernels of the main table at 8 and 10 bits. Each kernel is wrapped
 * in a named function that draws its arguments from one shared Input and writes to an Output, so
 * two lists, luma and chroma, can be run by the same loops. One test runs the portable and the
 * fast table on the same random input and compares everything they wrote, margins included. The
 * other runs only the portable table, on flat pictures whose right result is known. Together they
 * tie the vector forms to a known result as well.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "codec/hevc/dsp/dsp.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

constexpr int kMargin = 32;  // around the blocks, for what kernels read and write beyond them
// 64 is the widest block. The tallest output is a luma first stage of 64 + 7 = 71 rows, and the
// row that may be spoiled on top of it makes 72.
constexpr int kStride = 64 + 2 * kMargin, kRows = 72 + 2 * kMargin;

// 16-bit predictions, as first stages and as list 0's.
struct Words {
    // The values start at zero. Both tests rely on that: it makes untouched places compare equal
    // and shows whether a kernel wrote words at all.
    std::vector<int16_t> values = std::vector<int16_t>(kStride * kRows);
    // Coordinates are relative to the block, so they may go down to -32. The block's own corner
    // (0, 0) is at index 32 * 128 + 32 = 4128.
    int16_t* at(int x, int y) { return &values[(y + kMargin) * kStride + x + kMargin]; }
};

// Everything that some kernel takes.
struct Input {
    // The planes come first because the tests initialize only these two and leave the rest to the
    // defaults.
    KernelPlane src0, src1;
    Words first = {}, list0 = {};
    int width = 8, height = 8;
    int fx = 1, fy = 1, fx1 = 1, fy1 = 1;
    // The defaults amount to a weight of one: 4 / 2^2 for a single reference and (4 + 4) / 2^3 for
    // two. The flat test needs this, as it expects weighted kernels to keep the value.
    int weight0 = 4, offset0 = 0, weight1 = 4, offset1 = 0, log2_denom = 2;
};

// A kernel writes either samples or words. The other member keeps its initial content, which the
// comparisons include as well.
struct Output {
    KernelPlane samples;
    Words words;
};

struct Kernel {
    const char* name;
    // This is a plain function pointer, so the lambdas that KERNEL makes cannot capture anything
    // and must find all they need in the parameters.
    void (*run)(const HEVRIX_DSP_MAIN& dsp, Input& in, Output& out);
};

// These macros expand to several arguments at once and use the names `in` and `out`, so they work
// only inside the lambda of KERNEL.
#define SAMPLES out.samples.at(kMargin, kMargin), out.samples.stride()
#define INTERM out.words.at(0, 0), kStride
#define SRC in.src0.at(kMargin, kMargin), in.src0.stride()
#define SRC1 in.src1.at(kMargin, kMargin), in.src1.stride()
#define FIRST in.first.at(0, 0), kStride
#define LIST0 in.list0.at(0, 0), kStride
#define SIZE in.width, in.height
#define WEIGHT in.weight0, in.offset0, in.log2_denom
#define WEIGHTS in.weight0, in.offset0, in.weight1, in.offset1, in.log2_denom
// The stringized call is not macro-expanded, so a failure prints the short form, such as
// uni_copy(SAMPLES, SRC, SIZE), while the lambda gets the full argument list.
#define KERNEL(call)                                                                \
    {                                                                               \
#call, [](const HEVRIX_DSP_MAIN& dsp, Input& in, Output& out) { dsp.call; } \
    }

// Luma has three filters but the phases run from 1 to 7, so the remainder by 3 picks the slot: 3
// gives slot 0, 1 gives slot 1. The biw entries get the taps of that same slot.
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
    KERNEL(interm_luma_v[in.fx % 3](INTERM, SRC, SIZE)),
    KERNEL(interm_luma_iv[in.fx % 3](INTERM, FIRST, SIZE)),
    KERNEL(uniw_luma_h[in.fx % 3](SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(uniw_luma_v[in.fx % 3](SAMPLES, SRC, SIZE, WEIGHT)),
    KERNEL(uniw_luma_iv[in.fx % 3](SAMPLES, FIRST, SIZE, WEIGHT)),
    KERNEL(biw_h[0](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
    KERNEL(biw_v[0](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
    KERNEL(biw_iv[0](SAMPLES, FIRST, LIST0, SIZE, WEIGHTS, hevrix_luma_taps[in.fx % 3])),
};

// src0 goes with fx and fy, src1 with fx1 and fy1. Pairs with a full-sample reference get nonzero
// phases too and have to ignore them.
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
    KERNEL(interm_chroma_v(INTERM, SRC, SIZE, hevrix_chroma_taps[in.fy - 1])),
    KERNEL(interm_chroma_iv(INTERM, FIRST, SIZE, hevrix_chroma_taps[in.fy - 1])),
    KERNEL(uniw_chroma_h(SAMPLES, SRC, SIZE, in.fx, WEIGHT)),
    KERNEL(uniw_chroma_v(SAMPLES, SRC, SIZE, in.fy, WEIGHT)),
    KERNEL(uniw_chroma_hv(SAMPLES, SRC, SIZE, in.fx, in.fy, WEIGHT)),
    KERNEL(biw_h[1](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(biw_v[2](SAMPLES, SRC, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
    KERNEL(biw_iv[1](SAMPLES, FIRST, LIST0, SIZE, WEIGHTS, hevrix_chroma_taps[in.fx - 1])),
};

// These also filter the rows above and below that a vertical stage needs.
const Kernel kLumaFirstStage = KERNEL(interm_luma_h[in.fx % 3](INTERM, SRC, in.width, in.height + 7));
// Four taps need 3 rows more than the block has, eight taps need 7. These kernels stay out of the
// lists because compare must be told the same larger number of rows.
const Kernel kChromaFirstStage =
    KERNEL(interm_chroma_h(INTERM, SRC, in.width, in.height + 3, hevrix_chroma_taps[in.fx - 1]));

class InterTest : public testing::TestWithParam<int> {
protected:
    KernelInput random;
    // The depth is declared before the tables because their initializer uses it, and members are
    // initialized in order of declaration.
    const int depth = GetParam();
    const KernelTables<HEVRIX_DSP_MAIN> tables{hevrix_dsp_inter_init, depth};

    // Noise, with more or fewer values from the ends of the range.
    void fill(Words& words, int low, int high) {
        // Drawn once for the whole array, so some arrays have no forced extremes and others
        // consist largely of them. Long runs of extremes are what makes sums overflow or saturate.
        const int ends = random.between(0, 3);
        for (int16_t& value : words.values)
            value = random.between(0, 3) < ends ? random.pick({low, high}) : random.between(low, high);
    }

    Input make_input() {
        Input in{{random, kStride, kRows, depth}, {random, kStride, kRows, depth}};
        // The bounds come from the half-sample filter, whose positive taps sum to 88 and negative
        // ones to -24. At 10 bits that gives 88 * 1023 >> 2 = 22506 and -24 * 1023 >> 2 = -6138;
        // the 8-bit range lies within it.
        fill(in.first, -6138, 22506);  // what a horizontal luma filter can give
        fill(in.list0, INT16_MIN, INT16_MAX);
        for (int* phase : {&in.fx, &in.fy, &in.fx1, &in.fy1}) *phase = random.between(1, 7);
        // HEVC's weights are 2^denominator plus a delta from -128 to 127, so the extremes are 1 -
        // 128 = -127 and 128 + 127 = 255. They are offered separately because a uniform draw would
        // seldom hit them.
        for (int* weight : {&in.weight0, &in.weight1})
            *weight = random.pick({-127, 255, random.between(-127, 255)});
        for (int* offset : {&in.offset0, &in.offset1}) *offset = random.between(-128, 127);
        in.log2_denom = random.between(0, 7);
        return in;
    }

    // Compares all that was written, but for the columns up to a multiple of 16 that kernels may spoil and
    // the row that comes on top of an odd number.
    void compare(const Kernel& kernel, Input& in, int rows) {
        // Both outputs start out the same, so a stray write into the margin by one of the tables
        // shows up as a difference.
        Output expected{{kStride, kRows, depth}, {}}, actual = expected;
        kernel.run(tables.portable, in, expected);
        kernel.run(tables.fast, in, actual);
        // A width of 12 gives 16 and a width of 24 gives 32; at multiples of 16 nothing is
        // excused.
        const int spoiled = (in.width + 15) / 16 * 16;
        for (int y = 0; y < rows; ++y) {
            for (int x = in.width; x < spoiled; ++x) {
                // Only the fast output is cleared. The portable kernels must leave these columns
                // at zero themselves, or the comparison fails.
                actual.samples.set(x + kMargin, y + kMargin, 0);
                *actual.words.at(x, y) = 0;
            }
        }
        // Odd numbers of rows come only from the first stages, for example 16 + 7 = 23, where row
        // 23 may be spoiled. Those write words, so the samples need no such treatment.
        if (rows % 2 != 0) std::fill_n(actual.words.at(0, rows), spoiled, 0);
        // A failed ASSERT leaves only this function, so the callers wrap it in
        // ASSERT_NO_FATAL_FAILURE to stop the test as well.
        ASSERT_TRUE(expected.samples == actual.samples && expected.words.values == actual.words.values)
            << kernel.name << ", " << in.width << "x" << in.height << ", phases " << in.fx << " " << in.fy
            << " " << in.fx1 << " " << in.fy1 << ", seed " << random.seed;
    }
};

TEST_P(InterTest, VectorFormsGiveThePortableSamples) {
    for (int round = 0; round < 12; ++round) {
        for (int width : {4, 8, 12, 16, 24, 32, 48, 64}) {
            Input in = make_input();
            in.width = width;
            in.height = 4 * random.between(1, 16);
            for (const Kernel& kernel : kLuma) ASSERT_NO_FATAL_FAILURE(compare(kernel, in, in.height));
            ASSERT_NO_FATAL_FAILURE(compare(kLumaFirstStage, in, in.height + 7));
            // Chroma runs on the same input at half the width, which brings in the narrow blocks
            // of 2 and 6 samples.
            in.width = width / 2;
            in.height = 2 * random.between(1, 16);
            for (const Kernel& kernel : kChroma) ASSERT_NO_FATAL_FAILURE(compare(kernel, in, in.height));
            ASSERT_NO_FATAL_FAILURE(compare(kChromaFirstStage, in, in.height + 3));
        }
    }
}

// The taps of every filter sum to 64, so a flat area stays as it is, whatever the phase.
TEST_P(InterTest, FlatAreasStayFlat) {
    // Zero is left out because a zero word is taken below to mean that the kernel wrote samples.
    for (int value : {1, 100, (1 << depth) - 1}) {
        Input in{{kStride, kRows, depth, value}, {kStride, kRows, depth, value}};
        // This is the value at 14 bits: 255 becomes 255 << 6 = 16320 at 8 bits and 1023 becomes
        // 1023 << 4 = 16368 at 10 bits, both within int16_t.
        const auto prediction = static_cast<int16_t>(value << (14 - depth));
        for (Words* words : {&in.first, &in.list0}) std::ranges::fill(words->values, prediction);
        for (int phase = 1; phase <= 7; ++phase) {
            in.fx = in.fy = phase;
            // The second reference gets the mirrored phase, so the two differ except at phase 4.
            in.fx1 = in.fy1 = 8 - phase;
            const auto expect_flat = [&](const Kernel& kernel) {
                Output out{{kStride, kRows, depth}, {}};
                kernel.run(tables.portable, in, out);
                // The position (7, 7) is the last one of the default 8x8 block, so a kernel that
                // stops short is noticed too.
                if (*out.words.at(7, 7) != 0)
                    EXPECT_EQ(*out.words.at(7, 7), prediction) << kernel.name;
                else
                    EXPECT_EQ(out.samples.sample(kMargin + 7, kMargin + 7), value) << kernel.name;
            };
            for (const Kernel& kernel : kLuma) expect_flat(kernel);
            for (const Kernel& kernel : kChroma) expect_flat(kernel);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(BitDepths, InterTest, testing::Values(8, 10));

}  // namespace
