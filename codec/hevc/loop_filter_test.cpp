// The loop filters on whole pictures of random blocks, slices and parameters: both orders in which the
// decoder calls them give what the standard describes.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "codec/hevc/ctu.h"
#include "codec/hevc/dsp/deblock.h"
#include "codec/hevc/dsp/kernel_test.h"

namespace {

using Planes = std::vector<KernelPlane>;
// Room around each plane for filters that touch samples beyond the picture; the comparisons leave
// it out.
constexpr int kMargin = 64;

// A context with made-up parameters, blocks and samples, complete enough for the filters to run on
// it. run() applies filters to a copy of the samples, and offset() computes independently what SAO
// should give, from mBlocks, mSao and mDeblock.
class RandomPicture {
public:
    explicit RandomPicture(KernelInput& input) : mInput(input) {
        HEVRIX_CONTEXT& c = *context;
        c.bit_depth = input.pick({8, 10});
        c.bytes_per_sample = c.bit_depth > 8 ? 2 : 1;
        c.chroma_format_idc = 1;
        c.CtbLog2SizeY = input.between(3, 6);
        c.CtbSizeY = 1 << c.CtbLog2SizeY;
        // Multiples of 8 from 8 to 200, so the smallest coding unit, 8x8, never crosses the
        // picture's border.
        c.pic_width = 8 * input.between(1, 25);
        c.pic_height = 8 * input.between(1, 25);
        c.shift_x[1] = c.shift_x[2] = c.shift_y[1] = c.shift_y[2] = 1;
        // Rounds up: a width of 72 with 64x64 CTBs gives (72 + 63) >> 6 = 2 columns.
        c.PicWidthInCtbsY = (c.pic_width + c.CtbSizeY - 1) >> c.CtbLog2SizeY;
        c.PicHeightInCtbsY = (c.pic_height + c.CtbSizeY - 1) >> c.CtbLog2SizeY;
        c.PicSizeInCtbsY = c.PicWidthInCtbsY * c.PicHeightInCtbsY;
        c.grid_stride = c.PicWidthInCtbsY * c.CtbSizeY / 4;
        c.grid_rows = c.PicHeightInCtbsY * c.CtbSizeY / 4;

        mPps.pps_cb_qp_offset = input.between(-12, 12);
        mPps.pps_cr_qp_offset = input.between(-12, 12);
        mPps.transquant_bypass_enabled_flag = input.between(0, 3) == 0;
        mSps.sample_adaptive_offset_enabled_flag = 1;
        c.sps = &mSps;
        c.pps = &mPps;
        c.cur_pic = &mPicture;
        mBlocks.resize(c.grid_stride * c.grid_rows);
        mGrid.resize(mBlocks.size());
        // A filter that reads a unit which the decoder leaves unwritten thus meets random bits,
        // and the comparison has a chance to notice.
        for (PRED_INFO_UNIT& unit : mGrid) unit.info = input.between(0, INT_MAX);  // most are never written
        mSao.resize(c.PicSizeInCtbsY);
        mDeblock.resize(c.PicSizeInCtbsY);
        mPocs.resize(c.PicSizeInCtbsY * 2 * kMaxRefs);
        c.pred_info_grid = mGrid.data();
        c.sao_params = mSao.data();
        c.deblock_params = mDeblock.data();
        mPicture.ctb_ref_poc = reinterpret_cast<decltype(mPicture.ctb_ref_poc)>(mPocs.data());
        // With only three values, different reference indices often mean the same picture, which
        // deblocking must treat as equal.
        for (int32_t& poc : mPocs) poc = input.between(0, 2);

        // In raster order, because makeCtu continues the slice of the CTU before and looks up the
        // slices of earlier neighbours.
        for (int i = 0; i < c.PicSizeInCtbsY; ++i) makeCtu(i % c.PicWidthInCtbsY, i / c.PicWidthInCtbsY);
        for (int i = 0; i < 3; ++i)
            samples.emplace_back(input, (c.pic_width >> c.shift_x[i]) + 2 * kMargin,
                                 (c.pic_height >> c.shift_y[i]) + 2 * kMargin, c.bit_depth);
        hevrix_dsp_deblock_init(&c.dsp_deblock, c.bit_depth);
        hevrix_dsp_sao_init(&c.dsp_sao, c.bit_depth);
        EXPECT_EQ(ctx_info_buffer_init(&c), 0);
    }

    // Runs the filters on a copy of the samples.
    template <typename Filters>
    Planes run(Filters filters) {
        // samples stays as it is, so each order of filters starts from the same input. The
        // picture's pointers lead into this copy and are of use only while filters() runs.
        Planes planes = samples;
        for (int i = 0; i < 3; ++i) {
            mPicture.plane[i] = planes[i].at(kMargin, kMargin);
            mPicture.linesize[i] = planes[i].stride();
        }
        filters();
        return planes;
    }

    // H.265 8.7.3, sample by sample.
    Planes offset(const Planes& deblocked) const {
        const HEVRIX_CONTEXT& c = *context;
        Planes planes = deblocked;
        for (int i = 0; i < 3; ++i)
            for (int y = 0; y < c.pic_height >> c.shift_y[i]; ++y)
                for (int x = 0; x < c.pic_width >> c.shift_x[i]; ++x) {
                    // Reads from deblocked and writes to planes, since edge classification must
                    // not see neighbours that already have their offset.
                    const int value =
                        deblocked[i].sample(x + kMargin, y + kMargin) + offsetOf(deblocked[i], i, x, y);
                    planes[i].set(x + kMargin, y + kMargin, std::clamp(value, 0, (1 << c.bit_depth) - 1));
                }
        return planes;
    }

    const std::unique_ptr<HEVRIX_CONTEXT> context = std::make_unique<HEVRIX_CONTEXT>();
    Planes samples;

private:
    void makeCtu(int ctuX, int ctuY) {
        const HEVRIX_CONTEXT& c = *context;
        const int address = ctuY * c.PicWidthInCtbsY + ctuX;
        // CTU 0 begins a slice, and each later one does with a chance of 1 in 6; otherwise mSlice
        // and mAcrossSlices carry over. The address makes slice_id unique, and adding 1 keeps it
        // above 0.
        if (address == 0 || mInput.between(0, 5) == 0) {
            mSlice.slice_id = address + 1;
            mSlice.deblocking_enabled = mInput.between(0, 5) != 0;
            mSlice.beta_offset = 2 * mInput.between(-6, 6);
            mSlice.tc_offset = 2 * mInput.between(-6, 6);
            mAcrossSlices = mInput.between(0, 1);
        }
        DEBLOCK_PARAM& deblock = mDeblock[address] = mSlice;
        deblock.filter_avail = 0;
        for (const CTU_NEIGHBOUR& n : kCtuNeighbours) {
            const int x = ctuX + n.x, y = ctuY + n.y, other = y * c.PicWidthInCtbsY + x;
            // Only CTUs already decoded count. A pair of neighbours is thus recorded once, in the
            // later of the two, whose slice decides about filtering across the border; offsetOf
            // looks it up there.
            if (x < 0 || x >= c.PicWidthInCtbsY || y < 0 || other >= address) continue;
            if (mAcrossSlices || mDeblock[other].slice_id == mSlice.slice_id) deblock.filter_avail |= n.flag;
        }

        SAO_PARAM& sao = mSao[address];
        const int largest = c.bit_depth == 8 ? 7 : 31;
        for (int i = 0; i < 3; ++i) {
            sao.sao_type[i] = mInput.between(0, 2);
            sao.sao_eo_class[i] = mInput.between(0, 3);
            sao.sao_band_position[i] = mInput.between(0, 31);
            for (int k = 1; k < 5; ++k) sao.sao_offset_val[i][k] = mInput.between(-largest, largest);
        }
        makeBlocks(ctuX * c.CtbSizeY, ctuY * c.CtbSizeY, c.CtbLog2SizeY);
    }

    // A quadtree of coding units, each of them one block, two halves or four quarters.
    void makeBlocks(int x, int y, int log2Size) {
        const int half = 1 << log2Size >> 1;
        // A block that crosses the border must be split, down to 8x8 if need be; one inside is
        // split with a chance of 2 in 3.
        const bool outside = x + 2 * half > context->pic_width || y + 2 * half > context->pic_height;
        if (log2Size > 3 && (outside || mInput.between(0, 2))) {
            for (int i = 0; i < 4; ++i)
                if (x + i % 2 * half < context->pic_width && y + i / 2 * half < context->pic_height)
                    makeBlocks(x + i % 2 * half, y + i / 2 * half, log2Size - 1);
            return;
        }
        const bool isIntra = mInput.between(0, 3) == 0;
        const uint32_t unit =
            mPps.transquant_bypass_enabled_flag && mInput.between(0, 1) ? PRED_INFO_NO_FILTER : 0;
        const int8_t qp = mInput.between(10, 51);
        const int split = mInput.between(0, 3);  // bit 0: height, bit 1: width
        for (int i = 0; i < 4; ++i) {
            // split 0 keeps only i = 0, the whole block; 1 keeps 0 and 2, two halves on top of
            // each other; 2 keeps 0 and 1, side by side; 3 keeps all four.
            if ((i & 1 && !(split & 2)) || (i & 2 && !(split & 1))) continue;
            PRED_INFO_UNIT record = {};
            record.qp_y = qp;
            record.info = unit | (log2Size - 3) << PRED_INFO_CLASS_SHIFT | split;
            if (split == 3 && mInput.between(0, 1)) record.info |= PRED_INFO_PIECE;
            if (mInput.between(0, 2) == 0) record.info |= PRED_INFO_CBF;
            if (!isIntra) {
                record.info |= mInput.pick({PRED_INFO_PRED_L0, PRED_INFO_PRED_L1, PRED_INFO_INTER});
                record.info |= uint32_t(mInput.between(0, 255)) << PRED_INFO_REF_IDX_L0_SHIFT;
                // Differences from 0 to 5 quarter samples lie on both sides of the 4 from which
                // deblocking sees different motion.
                record.mv_l0 = {int16_t(mInput.between(0, 5)), int16_t(mInput.between(0, 5))};
                record.mv_l1 = {int16_t(mInput.between(0, 5)), int16_t(mInput.between(0, 5))};
            }
            const int left = x + (i & 1 ? half : 0), top = y + (i & 2 ? half : 0);
            const int right = left + pred_info_width(record.info) - 4;
            const int bottom = top + pred_info_height(record.info) - 4;
            for (int v = top; v <= bottom; v += 4)
                for (int u = left; u <= right; u += 4) {
                    const int index = v / 4 * context->grid_stride + u / 4;
                    mBlocks[index] = record;
                    // mGrid gets only a block's last column and row and the first unit in each
                    // 16x16 cell. A 32x32 block at 0, 0 writes 8 + 8 - 1 = 15 units along its
                    // right and bottom and 4 cell starts, 19 of its 64.
                    const bool isFirstOfCell = (u % 16 == 0 || u == left) && (v % 16 == 0 || v == top);
                    if (u == right || v == bottom || isFirstOfCell) mGrid[index] = record;
                }
        }
    }

    // The SAO offset for one sample, 0 where SAO leaves it alone. x and y count samples of the
    // component, so shifts lead to luma positions for the block and CTU lookups.
    int offsetOf(const KernelPlane& plane, int component, int x, int y) const {
        const HEVRIX_CONTEXT& c = *context;
        const int shiftX = c.shift_x[component], shiftY = c.shift_y[component];
        const auto ctuOf = [&](int x, int y) {
            return ((y << shiftY) >> c.CtbLog2SizeY) * c.PicWidthInCtbsY + ((x << shiftX) >> c.CtbLog2SizeY);
        };
        if (mBlocks[((y << shiftY) >> 2) * c.grid_stride + ((x << shiftX) >> 2)].info & PRED_INFO_NO_FILTER)
            return 0;
        const int ctu = ctuOf(x, y), sample = plane.sample(x + kMargin, y + kMargin);
        const SAO_PARAM& sao = mSao[ctu];
        const int16_t* offsets = sao.sao_offset_val[component];
        if (sao.sao_type[component] == 0) return 0;
        if (sao.sao_type[component] == 1) {
            // Bands are 32 equal parts of the sample range, and the four from the band position on
            // have offsets. The mask wraps around: at 8 bits, sample 5 is in band 0, and with
            // position 30 that gives (0 - 30) & 31 = 2, so offsets[3].
            const int band = ((sample >> (c.bit_depth - 5)) - sao.sao_band_position[component]) & 31;
            return band < 4 ? offsets[band + 1] : 0;
        }
        constexpr int steps[4][2] = {{1, 0}, {0, 1}, {1, 1}, {-1, 1}};
        const int* step = steps[sao.sao_eo_class[component]];
        int edge = 0;
        for (const int side : {-1, 1}) {
            const int u = x + side * step[0], v = y + side * step[1];
            if (u < 0 || v < 0 || u >= c.pic_width >> shiftX || v >= c.pic_height >> shiftY) return 0;
            // The flag sits in the later CTU. With 5 columns, CTU 7 and its neighbour 3 give dx =
            // 1 and dy = -1, seen from 7.
            const int other = ctuOf(u, v), later = std::max(ctu, other), earlier = std::min(ctu, other);
            if (later != earlier) {
                const int dx = earlier % c.PicWidthInCtbsY - later % c.PicWidthInCtbsY;
                const int dy = earlier / c.PicWidthInCtbsY - later / c.PicWidthInCtbsY;
                for (const CTU_NEIGHBOUR& n : kCtuNeighbours)
                    if (n.x == dx && n.y == dy && !(mDeblock[later].filter_avail & n.flag)) return 0;
            }
            const int neighbour = plane.sample(u + kMargin, v + kMargin);
            edge += (sample > neighbour) - (sample < neighbour);
        }
        // edge runs from -2, a local minimum, to 2, a local maximum. A sample of 10 between two of
        // 12 gives -2 and takes offsets[1]; 0, flat or on a slope, takes entry 0.
        constexpr int order[5] = {1, 2, 0, 3, 4};
        return offsets[order[edge + 2]];
    }

    KernelInput& mInput;
    // The context holds pointers to these members and into the vectors below, which must keep
    // their size after the constructor.
    SPS mSps{};
    PPS mPps{};
    DPB_PICTURE mPicture{};
    DEBLOCK_PARAM mSlice{};
    bool mAcrossSlices = true;
    std::vector<PRED_INFO_UNIT> mBlocks;  // every unit's block
    std::vector<PRED_INFO_UNIT> mGrid;    // what the decoder writes of it
    std::vector<SAO_PARAM> mSao;
    std::vector<DEBLOCK_PARAM> mDeblock;
    std::vector<int32_t> mPocs;
};

// Compares what lies in the picture; margins may change.
void expectEqual(const RandomPicture& picture, const Planes& expected, const Planes& actual,
                 const char* name) {
    const HEVRIX_CONTEXT& c = *picture.context;
    for (int i = 0; i < 3; ++i)
        for (int y = 0; y < c.pic_height >> c.shift_y[i]; ++y)
            for (int x = 0; x < c.pic_width >> c.shift_x[i]; ++x)
                ASSERT_EQ(expected[i].sample(x + kMargin, y + kMargin),
                          actual[i].sample(x + kMargin, y + kMargin))
                    << name << ", component " << i << " at " << x << ", " << y << " of " << c.pic_width << "x"
                    << c.pic_height << ", CTB size " << c.CtbSizeY << ", " << c.bit_depth << " bits";
}

// Chroma edges lie 8 chroma samples apart, however small the CTUs are.
void expectChromaOnlyOnItsGrid(const RandomPicture& picture, const KernelPlane& deblocked) {
    // Deblocking changes one chroma sample on each side of an edge, so positions 7, 8, 15, 16 and
    // so on may differ. Position 0 is passed over with them.
    const auto isAtEdge = [](int position) { return (position + 1) % 8 < 2; };
    for (int y = 0; y < picture.context->pic_height / 2; ++y)
        for (int x = 0; x < picture.context->pic_width / 2; ++x) {
            if (isAtEdge(x) || isAtEdge(y)) continue;
            ASSERT_EQ(deblocked.sample(x + kMargin, y + kMargin),
                      picture.samples[1].sample(x + kMargin, y + kMargin))
                << x << ", " << y;
        }
}

void testRandomPictures(bool simd) {
    // The flags are global and cleared by the portable test, so they are detected anew here,
    // before RandomPicture sets up the kernels.
    hevrix_cpu_detect();
    if (!simd) hevrix_cpu_sse42 = hevrix_cpu_avx2 = 0;
    KernelInput input;
    SCOPED_TRACE(testing::Message() << "seed " << input.seed);
    // ASSERT_EQ leaves only the function it stands in, so the loop itself checks for a failure.
    for (int round = 0; round < 150 && !testing::Test::HasFatalFailure(); ++round) {
        RandomPicture picture(input);
        HEVRIX_CONTEXT* const c = picture.context.get();
        const int size = c->CtbSizeY, width = c->PicWidthInCtbsY, height = c->PicHeightInCtbsY;

        const auto deblock = [&] {
            for (int i = 0; i < width * height; ++i)
                hevrix_deblock_ctu_vertical(c, i % width * size, i / width * size, i);
            for (int i = 0; i < width * height; ++i)
                hevrix_deblock_ctu_horizontal(c, i % width * size, i / width * size, i);
        };
        const Planes deblocked = picture.run(deblock);
        expectChromaOnlyOnItsGrid(picture, deblocked[1]);
        // Deblocking in picture order is the reference for the CTU order, and offset() the
        // reference for SAO in both.
        const Planes expected = picture.offset(deblocked);

        const Planes byRows = picture.run([&] {
            deblock();
            for (int y = 0; y < height; ++y) c->dsp_sao.sao_row(c, y * size);
        });
        expectEqual(picture, expected, byRows, "row by row");

        const Planes byCtus = picture.run([&] {
            for (int i = 0; i < width * height; ++i) {
                c->ctb_x = i % width;
                c->ctb_y = i / width;
                c->ctb_addr_rs = i;
                filter_ctu(c);
            }
        });
        expectEqual(picture, expected, byCtus, "CTU by CTU");
    }
}

TEST(LoopFilter, PortableKernelsFilterAsTheStandard) { testRandomPictures(false); }
TEST(LoopFilter, VectorKernelsFilterAsTheStandard) { testRandomPictures(true); }

}  // namespace
