/*
 * Runs the kernels of the fixture's tables on random blocks and demands equal results from each
 * form. Final samples are compared through same_samples, while intermediates and search costs are
 * compared directly. Agreement between the forms is mostly what is checked; just the padding test
 * works out its expected samples from the reference, and the search test also holds dmvr_search
 * against dmvr_cost.
 */
#include "codec/vvc/dsp/inter.h"

#include "codec/vvc/dsp/block_test.h"

namespace {

// Keeps one spare row before at() and one after the largest block, as the kernels may read there.
struct Prediction {
    int16_t* at() { return values.data() + kPredStride; }
    // Starts as zeros, so comparing whole vectors also shows a write outside the block.
    std::vector<int16_t> values = std::vector<int16_t>((kMaxInterSize + 2) * kPredStride);
};

class VvcInter : public BlockKernelTest<vvrix_dsp_inter, vvrix_dsp_inter_init> {
protected:
    // An offset of at least 8 leaves room for the 3 samples that 8 taps read before the block, and
    // for the ring of bdof.
    const uint8_t* place() { return reference.at(input.between(8, 40), input.between(8, 40)); }

    vvrix_mc_source random_source(vvrix_mc_shape shape) {
        // One draw in four gives null, so that each mix of filtered and unfiltered directions
        // turns up. Four-tap luma borrows the chroma filters, as its kernels read 4 taps.
        const auto taps = [&]() -> const int8_t* {
            if (input.between(0, 3) == 0) return nullptr;
            return shape == kMcLuma ? vvrix_luma_filter[input.between(1, 15)]
                                    : vvrix_chroma_filter[input.between(1, 31)];
        };
        // Braces are evaluated from left to right, which fixes the order of the draws. Cr is read
        // 64 samples to the right of Cb.
        return {place(), reference.stride(), 64, taps(), taps()};
    }

    KernelPlane reference{input, 192, 120, 8};
};

TEST_F(VvcInter, InterpolationAndAverage) {
    for (int round = 0; round < 600; ++round) {
        const auto shape = vvrix_mc_shape(input.between(0, kMcShapes - 1));
        // The weights -2 and 10 lie outside 0..8 and make the blend extrapolate into the clip.
        const int planes = shape == kMcChroma ? 2 : 1, weight = input.pick({-2, 3, 4, 4, 5, 10});
        const int width = input.pick({4, 8, 16, 24, 32, 64}) / planes,
                  height = input.pick({4, 8, 16, 24, 64}) / planes;
        const vvrix_mc_source first = random_source(shape), second = random_source(shape);
        ASSERT_TRUE(same_samples(width, height, planes, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.uni[shape](dst, first, width, height);
        }));
        // Each table feeds its own first prediction to its second step, so only the final samples
        // have to agree here.
        ASSERT_TRUE(same_samples(width, height, planes, kWholeVectors, [&](auto& table, uint8_t* dst) {
            Prediction pred;
            table.first[shape](pred.at(), first, width, height);
            table.second[shape](dst, pred.at(), second, width, height, weight);
        }));
    }
}

TEST_F(VvcInter, BlendsAndBdof) {
    for (int round = 0; round < 200; ++round) {
        const int width = 8 << input.between(0, 3), height = 8 << input.between(0, 3);
        // Predictions that are much alike give flows below the limit.
        vvrix_mc_source sources[2] = {random_source(kMcLuma), random_source(kMcLuma)};
        // The two sources then share a place but keep their own taps.
        if (round % 2) sources[1].at = sources[0].at;
        Prediction preds[2];
        // Made by one table for all, so that a difference further down comes from the kernel under
        // test and not from its input.
        for (int i = 0; i < 2; ++i) tables[0].first[kMcLuma](preds[i].at(), sources[i], width, height);

        // The start alone reaches from -63 to 62 after the shift by 3, so both ends of the clip to
        // 0..8 are met.
        const vvrix_gpm_ramp ramp = {input.between(-500, 500), input.between(-32, 32),
                                     input.between(-32, 32)};
        ASSERT_TRUE(same_samples(width, height, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.gpm_blend(dst, preds[0].at(), preds[1].at(), width, height, ramp);
        }));
        ASSERT_TRUE(same_samples(width, height, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.ciip_blend(dst, work_area.at(1, 2), width, height, 1 + round % 3);
        }));
        // bdof takes at most 16 samples each way, so larger blocks test their upper left unit.
        const int unit_width = std::min(width, 16), unit_height = std::min(height, 16);
        // The ring comes from at whatever taps were drawn; the forms need the same ring, not the
        // nearest one.
        const vvrix_bdof_source units[2] = {{preds[0].at(), sources[0].at, reference.stride()},
                                            {preds[1].at(), sources[1].at, reference.stride()}};
        ASSERT_TRUE(same_samples(unit_width, unit_height, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.bdof(dst, units, unit_width, unit_height);
        }));
    }
}

TEST_F(VvcInter, AffineSubblocks) {
    for (int round = 0; round < 200; ++round) {
        // Gives 2, 4, 8 or 16 subblocks, an even number as the kernel requires; 16 fill all 64
        // columns of the buffer.
        const int count = 2 << input.between(0, 3), weight = input.pick({-2, 4, 10});
        std::vector<vvrix_affine_subblock> blocks(count);
        for (auto& block : blocks)
            block = {place(), reference.stride(), uint8_t(input.between(0, 15)),
                     uint8_t(input.between(0, 15))};
        vvrix_prof_offsets offsets;
        for (int i = 0; i < 16; ++i) {
            offsets.x[i] = input.between(-31, 31);
            offsets.y[i] = input.between(-31, 31);
        }
        Prediction plain[2], refined[2];
        for (int form = 0; form < 2; ++form) {
            tables[form].affine_luma(plain[form].at(), blocks.data(), count, nullptr);
            tables[form].affine_luma(refined[form].at(), blocks.data(), count, &offsets);
        }
        // Compares the whole buffers, so neither form may leave anything beyond the 4 rows of the
        // subblocks.
        ASSERT_EQ(plain[0].values, plain[1].values);
        ASSERT_EQ(refined[0].values, refined[1].values);
        ASSERT_TRUE(same_samples(4 * count, 4, 1, kWholeVectors, [&](auto& table, uint8_t* dst) {
            table.average(dst, plain[0].at(), refined[0].at(), 4 * count, 4, weight);
        }));
    }
}

TEST_F(VvcInter, DmvrSearch) {
    for (int round = 0; round < 200; ++round) {
        const int width = input.pick({8, 16}), height = input.pick({8, 16}), phase_x = input.between(0, 15),
                  phase_y = input.between(0, 15);
        const uint8_t* sources[2] = {place(), place()};
        std::vector<int> costs[2];
        for (int form = 0; form < 2; ++form) {
            // kCentre is 162, which is row 2 and column 2 of an area: the place of the block
            // within its margin of kDmvrRange.
            constexpr int kCentre = kDmvrRange * (kDmvrStride + 1), kOffsets = kDmvrSpan * kDmvrSpan;
            // 20 rows hold the tallest block, 16, with 2 rows above and 2 below.
            int16_t areas[2][20 * kDmvrStride] = {};
            for (int list = 0; list < 2; ++list)
                tables[form].dmvr_bilinear(areas[list], sources[list], reference.stride(), width + 4,
                                           height + 4, phase_x, phase_y);
            costs[form].resize(kOffsets);
            const int best = tables[form].dmvr_search(areas[0] + kCentre, areas[1] + kCentre, width, height,
                                                      costs[form].data());
            // Appended as a 26th element, so that the comparison of the vectors covers the chosen
            // index too.
            costs[form].push_back(best);
            // Element 12 of the 25 costs belongs to no offset, where the search must agree with a
            // direct call.
            ASSERT_EQ(tables[form].dmvr_cost(areas[0] + kCentre, areas[1] + kCentre, width, height),
                      costs[form][kOffsets / 2]);
        }
        ASSERT_EQ(costs[0], costs[1]);
    }
}

TEST_F(VvcInter, DmvrPaddingRepeatsTheOuterSamples) {
    // Each table is checked against the reference itself, by clamping coordinates to the block.
    // The ring starts at (0, 0) of padded, which shifts the block by kDmvrRange.
    for (const vvrix_dsp_inter& table : tables)
        for (const int size : {7, 11, 15, 23}) {
            KernelPlane padded(kDmvrPadStride, 32, 8);
            table.dmvr_pad(padded.at(0, 0), reference.at(0, 0), reference.stride(), size, size);
            for (int y = -kDmvrRange; y < size + kDmvrRange; ++y)
                for (int x = -kDmvrRange; x < size + kDmvrRange; ++x)
                    ASSERT_EQ(padded.sample(x + kDmvrRange, y + kDmvrRange),
                              reference.sample(std::clamp(x, 0, size - 1), std::clamp(y, 0, size - 1)));
        }
}

}  // namespace
