// The AVX2 forms of the loop filters against their portable twins.
#include <memory>

#include "codec/common/kernel_test.h"
#include "codec/vvc/dsp/alf.h"
#include "codec/vvc/dsp/deblock.h"
#include "codec/vvc/dsp/lmcs.h"
#include "codec/vvc/dsp/sao.h"

namespace {

constexpr int kRounds = 150, kMargin = 32, kSize = 128;

// The tests draw planes and parameters, wrap the kernel calls in a lambda and leave the comparison
// to expect_same. The lambda runs twice, so it must not draw from input, or the two forms would
// get different parameters.
class VvcLoopFilters : public testing::Test {
protected:
    // Runs call(table, planes) with both forms of a table on equal planes. The kernels may write as far as
    // slack beyond the width.
    template <typename Table, typename Call>
    void expect_same(void (*init)(Table*, const vvrix_cpu_info*), const KernelPlane& before, Call call,
                     int width = kSize, int slack = 0) {
        // An empty vvrix_cpu_info selects the portable forms. On a machine without AVX2 the second
        // table holds them too.
        const vvrix_cpu_info cpus[2] = {{}, detect_cpu_features()};
        KernelPlane after[2] = {before, before};
        for (int i = 0; i < 2; ++i) {
            Table table;
            init(&table, &cpus[i]);
            call(table, corner(after[i]));
            // Columns behind the width that a vector form may fill are cleared in both planes, so
            // they compare equal; anything written further out still counts. A width of 20 with a
            // slack of 12 clears columns 20 to 31.
            for (int y = 0; y < kSize; ++y) std::fill_n(corner(after[i]) + y * kStride + width, slack, 0);
        }
        // A fatal failure leaves this method but not the test, hence HasFailure in the loops over
        // rounds.
        ASSERT_EQ(after[0], after[1]) << "seed " << input.seed;
    }

    static constexpr int kStride = VVRIX_FILTER_STRIDE;
    static uint8_t* corner(KernelPlane& plane) { return plane.at(kMargin, kMargin); }
    KernelPlane rough_plane() { return {input, kStride, kSize + 2 * kMargin, 8}; }

    // Steps between blocks that are flat enough for the strong and the long filters.
    KernelPlane blocky_plane() {
        // Bases near 0 and 255 push some levels out of range, which brings clipping into play. Two
        // of the four noise entries are 0 and leave blocks perfectly flat.
        const int base = input.pick({0, 4, 128, 250}), noise = input.pick({0, 0, 1, 3}),
                  step = input.pick({2, 6, 30});
        KernelPlane plane(kStride, kSize + 2 * kMargin, 8);
        for (int y0 = 0; y0 < kSize + 2 * kMargin; y0 += 16)
            for (int x0 = 0; x0 < kStride; x0 += 16) {
                const int level = base + input.between(-step, step);
                for (int i = 0; i < 256; ++i)
                    plane.set(x0 + i % 16, y0 + i / 16,
                              std::clamp(level + (noise ? input.between(0, noise) : 0), 0, 255));
            }
        return plane;
    }

    // dst stays null until the caller's lambda sets it for the form at hand. The height goes in
    // half units, so a unit of 8 gives 4 to 32 lines. A boundary lies above or below, but not on
    // both sides.
    vvrix_alf_area area_in(KernelPlane& source, int width_unit, int largest) {
        const int boundary = input.between(0, 2);
        return {corner(source),
                nullptr,
                kStride,
                width_unit * input.between(1, largest / width_unit),
                width_unit / 2 * input.between(1, 8),
                boundary == 1,
                boundary == 2};
    }

    vvrix_alf_filter random_filter(int largest, bool is_clipped) {
        vvrix_alf_filter filter = {};
        for (int8_t& c : filter.coeff) c = static_cast<int8_t>(input.between(-largest - 1, largest));
        for (uint8_t& clip : filter.clip)
            clip = is_clipped ? input.pick({VVRIX_ALF_NO_CLIP, 32, 8, 2}) : VVRIX_ALF_NO_CLIP;
        return filter;
    }

    KernelInput input;
};

TEST_F(VvcLoopFilters, Deblocking) {
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
        const auto direction = vvrix_edge_direction(round % 2);
        vvrix_deblock_thresholds thresholds[2];
        for (auto& each : thresholds)
            vvrix_deblock_init_thresholds(&each, input.between(-24, 24), input.between(-24, 24));
        std::vector<vvrix_luma_edge> luma;
        std::vector<vvrix_chroma_edge> chroma;
        const auto byte = [&](int low, int high) { return static_cast<uint8_t>(input.between(low, high)); };
        // Edges lie 16 apart and have lengths of at most 7 on either side, so they don't change
        // each other's samples: the edge at 16 reaches from 9 to 22, the next one starts at 25.
        for (uint8_t across = 0; across < 64; across += 16)
            for (uint8_t along = 0; along < 64; along += 4) {
                // One segment in five is left out, which makes gaps in the lists.
                if (input.between(0, 4) == 0) continue;
                const bool is_vertical = direction == kVerticalEdges, is_short = input.between(0, 3) == 0;
                vvrix_luma_edge& edge = luma.emplace_back();
                edge.x = is_vertical ? across : along;
                edge.y = is_vertical ? along : across;
                edge.qp = byte(20, 63);
                edge.strength = byte(1, 2);
                edge.length_p = is_short ? input.pick({1, 2, 3}) : input.pick({3, 5, 7});
                edge.length_q = is_short ? input.pick({1, 2, 3}) : input.pick({3, 5, 7});
                // Half as far along as in luma, since a segment of 4 luma samples is 2 in chroma;
                // across keeps its spacing of 16, now in chroma samples.
                chroma.push_back({uint8_t(is_vertical ? across : along / 2),
                                  uint8_t(is_vertical ? along / 2 : across),
                                  {byte(20, 63), byte(20, 63)},
                                  {byte(0, 2), byte(0, 2)},
                                  !is_short});
            }
        // Rounds 0 and 1 of every 8 use noise, one for each direction.
        const KernelPlane plane = round % 8 < 2 ? rough_plane() : blocky_plane();
        expect_same(vvrix_dsp_deblock_init, plane, [&](const vvrix_dsp_deblock& dsp, uint8_t* ctu) {
            dsp.luma[direction](ctu, kStride, luma.data(), std::ssize(luma), thresholds);
        });
        // Starts again from the same plane, not from the luma result. The two chroma blocks lie
        // side by side, 64 columns apart.
        expect_same(vvrix_dsp_deblock_init, plane, [&](const vvrix_dsp_deblock& dsp, uint8_t* ctu) {
            dsp.chroma[direction](ctu, ctu + 64, kStride, chroma.data(), std::ssize(chroma), thresholds);
        });
    }
}

TEST_F(VvcLoopFilters, SampleAdaptiveOffset) {
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
        KernelPlane source = rough_plane();
        // Types repeat after 3 rounds and directions after 4, so 12 rounds cover all pairs.
        vvrix_sao_params sao = {uint8_t(round % 3), uint8_t(input.between(0, 31)), uint8_t(round % 4), {}};
        for (int8_t& offset : sao.sao_offset_val) offset = static_cast<int8_t>(input.between(-7, 7));
        const int width = 4 * input.between(1, 32), height = 2 * input.between(1, 16);
        const auto call = [&](const vvrix_dsp_sao& dsp, uint8_t* dst) {
            // The line above comes from elsewhere in the plane, so a form that reads the line
            // before src instead is caught.
            dsp.filter(dst, corner(source), kStride, source.at(9, 9), width, height, sao);
        };
        expect_same(vvrix_dsp_sao_init, source, call, width, -width & 31);
    }
}

TEST_F(VvcLoopFilters, LumaMapping) {
    KernelPlane source = rough_plane();
    uint8_t table[256];
    for (uint8_t& entry : table) entry = static_cast<uint8_t>(input.between(0, 255));
    // With no slack, a single sample written behind the width fails.
    for (int width = 4; width <= kSize; width += 4)
        expect_same(vvrix_dsp_lmcs_init, source, [&](const vvrix_dsp_lmcs& dsp, uint8_t* dst) {
            dsp.map(dst, kStride, corner(source), kStride, width, 12, table);
        });
}

TEST_F(VvcLoopFilters, AdaptiveLumaFilter) {
    const auto coded = std::make_unique<vvrix_alf_luma_filters>();
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
        KernelPlane source = round % 5 ? rough_plane() : blocky_plane();
        vvrix_alf_filter filters[VVRIX_ALF_CLASSES];
        uint8_t filter_of_class[VVRIX_ALF_CLASSES];
        const int largest = input.pick({4, 20, 63, 127});
        // Every class gets a filter of its own, so a wrong class can show in the output.
        for (uint8_t i = 0; i < VVRIX_ALF_CLASSES; ++i)
            filters[filter_of_class[i] = i] = random_filter(largest, round % 2);
        vvrix_alf_prepare_luma(coded.get(), filters, filter_of_class);
        const vvrix_alf_luma_filters& set =
            round % 3 ? *coded : vvrix_alf_fixed_set(round % VVRIX_ALF_FIXED_SETS);
        vvrix_alf_area area = area_in(source, 8, kSize);
        const auto call = [&](const vvrix_dsp_alf& dsp, uint8_t* dst) {
            area.dst = dst;
            // The classes come from the same form that filters, so a difference in either step can
            // reach the compared samples.
            vvrix_alf_classes classes;
            dsp.classify(area, classes);
            dsp.filter_luma(area, classes, set);
        };
        expect_same(vvrix_dsp_alf_init, source, call, area.width, -area.width & 15);
    }
}

TEST_F(VvcLoopFilters, AdaptiveChromaFilters) {
    for (int round = 0; round < kRounds && !HasFailure(); ++round) {
        KernelPlane source = round % 5 ? rough_plane() : blocky_plane();
        vvrix_alf_chroma_filter chroma = {random_filter(input.pick({8, 63, 127}), round % 2), {}};
        vvrix_alf_prepare_chroma(&chroma);
        vvrix_alf_cc_filter cross;
        for (int8_t& c : cross.coeff) c = static_cast<int8_t>(input.pick({-64, -16, -1, 0, 2, 8, 64, 64}));
        // Up to 64 columns, since the cross-component filter reads twice as many from the source:
        // 128, the whole kSize.
        vvrix_alf_area area = area_in(source, 4, kSize / 2);
        for (const bool is_cross : {false, true}) {
            const auto call = [&](const vvrix_dsp_alf& dsp, uint8_t* dst) {
                area.dst = dst;
                is_cross ? dsp.cc_filter(area, cross) : dsp.filter_chroma(area, chroma);
            };
            expect_same(vvrix_dsp_alf_init, source, call, area.width, -area.width & 15);
        }
    }
}

}  // namespace
