/*
 * Builds inter predictions in portable C++ and fills the table through which callers reach them.
 * Interpolation turns 8-bit reference samples into intermediates at 64 times their scale, with
 * rows kPredStride apart; blend and bdof join two such predictions and round them back to 8 bits
 * in the work area. The dmvr kernels have a path of their own: a bilinear search area, costs over
 * mirrored offsets, and padding of reference samples. The kernels share no state beyond the
 * buffers that a caller passes from one to the next.
 */
#include "codec/vvc/dsp/inter.h"

#include <bit>
#include <cstdlib>

#include "codec/vvc/dsp/sample.h"

namespace {

template <int Taps, typename T>
int filter(const T* at, ptrdiff_t step, const int8_t* taps) {
    // The taps of H.266 sum to 64, so a whole-sample position is multiplied by 64 to reach the
    // same scale: sample 100 becomes 6400.
    if (!taps) return *at * 64;
    int sum = 0;
    // Tap Taps / 2 - 1 falls on the sample itself, so 8 taps reach from -3 to 4, and 4 taps from
    // -1 to 2.
    for (int i = 0; i < Taps; ++i) sum += taps[i] * at[(i - (Taps / 2 - 1)) * step];
    return sum;
}

// Filters along the rows first and then down the columns. Without vertical taps the first pass
// writes straight to pred, and rows stays unused.
template <int Taps>
void interpolate(int16_t* pred, const uint8_t* src, const vvrix_mc_source& source, int width, int height) {
    // The vertical filter needs Taps - 1 rows more than the block has: 71 rows for 64 lines and 8
    // taps.
    int16_t rows[(kMaxInterSize + Taps - 1) * kPredStride];
    const int before = source.taps_y ? Taps / 2 - 1 : 0, after = source.taps_y ? Taps / 2 : 0;
    // Points at the block's row 0, so that row -before lands on the start of rows.
    int16_t* first_row = source.taps_y ? rows + before * kPredStride : pred;
    for (int y = -before; y < height + after; ++y)
        for (int x = 0; x < width; ++x)
            first_row[y * kPredStride + x] = filter<Taps>(src + y * source.stride + x, 1, source.taps_x);
    if (!source.taps_y) return;
    // The second filter multiplies by 64 once more, and the shift by 6 takes that out again, so
    // pred has one scale whichever passes ran.
    for (int y = 0; y < height; ++y)
        for (int i = y * kPredStride; i < y * kPredStride + width; ++i)
            pred[i] = vvrix_saturate(filter<Taps>(first_row + i, kPredStride, source.taps_y) >> 6);
}

// Weights count eighths, and the shift by 9 removes those 3 bits and the 6 of the intermediates.
// For 6400 and 12800 at weight 4 the sum is 77056 with rounding, which gives 150. A weight outside
// 0..8 extrapolates, so the clip is needed even for moderate samples.
template <typename Weight>
void blend(uint8_t* dst, const int16_t* first, const int16_t* second, int width, int height,
           Weight weight_of_second) {
    for (int y = 0; y < height; ++y, dst += kWorkStride, first += kPredStride, second += kPredStride)
        for (int x = 0; x < width; ++x) {
            const int weight = weight_of_second(x, y);
            dst[x] = vvrix_clip_sample(((8 - weight) * first[x] + weight * second[x] + 256) >> 9);
        }
}

void average(uint8_t* dst, const int16_t* first, const int16_t* second, int width, int height, int weight) {
    blend(dst, first, second, width, height, [weight](int, int) { return weight; });
}

void gpm_blend(uint8_t* dst, const int16_t* first, const int16_t* second, int width, int height,
               const vvrix_gpm_ramp& ramp) {
    // The ramp yields the weight of the first prediction, while blend wants that of the second.
    // With start 20 and step_x 8, x = 3 in row 0 gives 44 >> 3 = 5, hence 3 for the second.
    blend(dst, first, second, width, height, [ramp](int x, int y) {
        return 8 - std::clamp((ramp.start + x * ramp.step_x + y * ramp.step_y) >> 3, 0, 8);
    });
}

// Cb and Cr lie side by side in the rows of one buffer, kPredCrOffset apart, so a chroma block may
// be at most 32 samples wide.
template <vvrix_mc_shape Shape>
void mc_first(int16_t* pred, const vvrix_mc_source& source, int width, int height) {
    interpolate<Shape == kMcLuma ? 8 : 4>(pred, source.at, source, width, height);
    if (Shape == kMcChroma)
        interpolate<4>(pred + kPredCrOffset, source.at + source.to_cr, source, width, height);
}

// Without a first prediction, the source is averaged with itself.
template <vvrix_mc_shape Shape>
void mc_second(uint8_t* dst, const int16_t* first, const vvrix_mc_source& source, int width, int height,
               int weight) {
    int16_t second[kMaxInterSize * kPredStride];
    mc_first<Shape>(second, source, width, height);
    if (!first) first = second;
    average(dst, first, second, width, height, weight);
    if (Shape == kMcChroma)
        average(dst + kWorkCrOffset, first + kPredCrOffset, second + kPredCrOffset, width, height, weight);
}

// With both predictions equal, blend computes (8 * v + 256) >> 9 for any weight, which is the
// plain rounding (v + 32) >> 6.
template <vvrix_mc_shape Shape>
void mc_uni(uint8_t* dst, const vvrix_mc_source& source, int width, int height) {
    mc_second<Shape>(dst, nullptr, source, width, height, kEqualBiWeight);
}

// Works in place: dst is read as the intra prediction and then overwritten. Intra 100 and inter 60
// at weight 3 give 362 >> 2 = 90.
void ciip_blend(uint8_t* dst, const uint8_t* inter, int width, int height, int intra_weight) {
    for (int y = 0; y < height; ++y, dst += kWorkStride, inter += kWorkStride)
        for (int x = 0; x < width; ++x)
            dst[x] = (intra_weight * dst[x] + (4 - intra_weight) * inter[x] + 2) >> 2;
}

// The differences between the neighbours of each sample of a prediction, at 8 bits. Whole reference samples
// stand in for the neighbours outside it.
struct Gradients {
    // pred and nearest must point to the same position of the block, since both are indexed with
    // its coordinates, and -1 is a valid index into nearest. Corners of the ring are not read, as
    // a neighbour is outside in one direction at a time.
    Gradients(const vvrix_bdof_source& source, int width, int height) {
        const auto sample = [&](int at_x, int at_y) -> int {
            const bool inside = at_x >= 0 && at_x < width && at_y >= 0 && at_y < height;
            return inside ? source.pred[at_y * kPredStride + at_x] >> 6
                          : source.nearest[at_y * source.stride + at_x];
        };
        for (int row = 0; row < height; ++row)
            for (int column = 0; column < width; ++column) {
                // The difference spans two samples and is not halved; the factors that its users
                // apply rely on that.
                x[row][column] = sample(column + 1, row) - sample(column - 1, row);
                y[row][column] = sample(column, row + 1) - sample(column, row - 1);
            }
    }

    // Limits a block to 16x16; the 4x4 subblocks of affine prediction fill just one corner.
    int16_t x[16][16], y[16][16];
};

// Predicts the subblocks side by side, 4 columns each, so 16 of them fill a row of the buffer.
void affine_luma(int16_t* pred, const vvrix_affine_subblock* subblocks, int count,
                 const vvrix_prof_offsets* prof) {
    for (int i = 0; i < count; ++i, pred += 4) {
        const vvrix_affine_subblock& block = subblocks[i];
        // The outer taps are 0, and their samples are left alone.
        const vvrix_mc_source source = {block.at, block.stride, 0,
                                        vvrix_luma_filter_affine[block.phase_x] + 1,
                                        vvrix_luma_filter_affine[block.phase_y] + 1};
        // The taps are never null here, so both passes run even at phase 0.
        interpolate<6>(pred, block.at, source, 4, 4);
        if (!prof) continue;
        // Phases count sixteenths, so from 8 on the next sample is the nearest: phase_x 9 with
        // phase_y 3 moves one to the right and stays in the row.
        const uint8_t* nearest = block.at + (block.phase_y >> 3) * block.stride + (block.phase_x >> 3);
        // All gradients are taken before the loop changes pred; otherwise refined samples would
        // leak into those of their neighbours.
        const Gradients gradients({pred, nearest, block.stride}, 4, 4);
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 4; ++x) {
                const int change =
                    gradients.x[y][x] * prof->x[4 * y + x] + gradients.y[y][x] * prof->y[4 * y + x];
                int16_t& sample = pred[y * kPredStride + x];
                sample = vvrix_saturate(sample + std::clamp(change, -8192, 8191));
            }
    }
}

// Reads one column and one row beyond the area, even at phase 0. The first step keeps two extra
// bits: 100 and 120 at phase_x 4 give 1682 >> 2 = 420, four times 105.
void dmvr_bilinear(int16_t* area, const uint8_t* src, ptrdiff_t src_stride, int width, int height,
                   int phase_x, int phase_y) {
    const auto along_row = [phase_x](const uint8_t* at) {
        return ((16 - phase_x) * at[0] + phase_x * at[1] + 2) >> 2;
    };
    for (int y = 0; y < height; ++y, area += kDmvrStride, src += src_stride)
        for (int x = 0; x < width; ++x)
            area[x] =
                ((16 - phase_y) * along_row(src + x) + phase_y * along_row(src + src_stride + x) + 8) >> 4;
}

int dmvr_cost(const int16_t* first, const int16_t* second, int width, int height) {
    int sum = 0;
    for (int y = 0; y < height; y += 2)
        for (int x = 0; x < width; ++x)
            sum += std::abs(first[y * kDmvrStride + x] - second[y * kDmvrStride + x]);
    return sum;
}

// Both pointers must have kDmvrRange readable samples around the block. Index 0 stands for two
// rows up and two columns left, and index 12 for no offset.
int dmvr_search(const int16_t* first, const int16_t* second, int width, int height, int* costs) {
    for (int i = 0; i < kDmvrSpan * kDmvrSpan; ++i) {
        const int offset = (i / kDmvrSpan - kDmvrRange) * kDmvrStride + i % kDmvrSpan - kDmvrRange;
        costs[i] = dmvr_cost(first + offset, second - offset, width, height);
    }
    // Among equal costs the lowest index wins, so a flat area returns 0 and not the centre; costs
    // lets the caller weigh them differently.
    return static_cast<int>(std::min_element(costs, costs + kDmvrSpan * kDmvrSpan) - costs);
}

void dmvr_pad(uint8_t* dst, const uint8_t* src, ptrdiff_t src_stride, int width, int height) {
    for (int y = -kDmvrRange; y < height + kDmvrRange; ++y, dst += kDmvrPadStride) {
        // Rows above and below the block are taken from its first and last row, so nothing outside
        // it is read.
        const uint8_t* row = src + std::clamp(y, 0, height - 1) * src_stride;
        std::fill_n(dst, kDmvrRange, row[0]);
        std::fill_n(std::copy_n(row, width, dst + kDmvrRange), kDmvrRange, row[width - 1]);
    }
}

struct Flow {
    int x, y;
};

// Of the 4x4 block at (x0, y0), from the 6x6 samples around it (H.266 8.5.6.5).
Flow optical_flow(const vvrix_bdof_source sources[2], const Gradients gradients[2], int x0, int y0, int width,
                  int height) {
    // Uses just the sign of the gradient where least squares would multiply by it, which keeps the
    // sums small.
    const auto with_sign_of = [](int value, int other) { return other < 0 ? -value : other > 0 ? value : 0; };
    int gx2 = 0, gy2 = 0, gx_gy = 0, gx_di = 0, gy_di = 0;
    for (int row = y0 - 1; row <= y0 + 4; ++row)
        for (int column = x0 - 1; column <= x0 + 4; ++column) {
            // The window of a block at the edge repeats the outermost positions, because pred and
            // the gradients are used only inside the unit.
            const int x = std::clamp(column, 0, width - 1), y = std::clamp(row, 0, height - 1);
            const int di =
                (sources[1].pred[y * kPredStride + x] >> 4) - (sources[0].pred[y * kPredStride + x] >> 4);
            const int gx = (gradients[0].x[y][x] + gradients[1].x[y][x]) >> 1;
            const int gy = (gradients[0].y[y][x] + gradients[1].y[y][x]) >> 1;
            gx2 += std::abs(gx);
            gy2 += std::abs(gy);
            gx_gy += with_sign_of(gx, gy);
            gx_di += with_sign_of(di, gx);
            gy_di += with_sign_of(di, gy);
        }
    // Divides by the largest power of two not above the divisor: 100 by 40 becomes 100 >> 5 = 3. A
    // divisor of 0, from a flat window, gives no flow.
    const auto quotient = [](int value, unsigned divisor) {
        return divisor ? std::clamp(value >> (std::bit_width(divisor) - 1), -15, 15) : 0;
    };
    // The horizontal flow comes first, since the vertical one subtracts its share through gx_gy.
    const int flow_x = quotient(4 * gx_di, gx2);
    return {flow_x, quotient(4 * gy_di - (flow_x * gx_gy >> 1), gy2)};
}

// Needs a width and height that are multiples of 4, up to 16. Each 4x4 block has its own flow;
// where that is zero, the result is the rounded average, as 6400 and 6400 give 12864 >> 7 = 100.
void bdof(uint8_t* dst, const vvrix_bdof_source sources[2], int width, int height) {
    const Gradients gradients[2] = {{sources[0], width, height}, {sources[1], width, height}};
    for (int y0 = 0; y0 < height; y0 += 4)
        for (int x0 = 0; x0 < width; x0 += 4) {
            const Flow flow = optical_flow(sources, gradients, x0, y0, width, height);
            for (int y = y0; y < y0 + 4; ++y)
                for (int x = x0; x < x0 + 4; ++x) {
                    const int sum =
                        sources[0].pred[y * kPredStride + x] + sources[1].pred[y * kPredStride + x];
                    const int change = flow.x * (gradients[0].x[y][x] - gradients[1].x[y][x]) +
                                       flow.y * (gradients[0].y[y][x] - gradients[1].y[y][x]);
                    dst[y * kWorkStride + x] = vvrix_clip_sample((sum + change + 64) >> 7);
                }
        }
}

}  // namespace

// The portable kernels fill the whole table first, as the assignment would wipe out entries set
// earlier. cpu is read on x86-64 alone.
void vvrix_dsp_inter_init(vvrix_dsp_inter* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    *table = {
        .uni = {mc_uni<kMcLuma>, mc_uni<kMcLumaFourTaps>, mc_uni<kMcChroma>},
        .first = {mc_first<kMcLuma>, mc_first<kMcLumaFourTaps>, mc_first<kMcChroma>},
        .second = {mc_second<kMcLuma>, mc_second<kMcLumaFourTaps>, mc_second<kMcChroma>},
        .average = average,
        .gpm_blend = gpm_blend,
        .ciip_blend = ciip_blend,
        .affine_luma = affine_luma,
        .dmvr_bilinear = dmvr_bilinear,
        .dmvr_cost = dmvr_cost,
        .dmvr_search = dmvr_search,
        .dmvr_pad = dmvr_pad,
        .bdof = bdof,
    };
#if defined(__x86_64__)
    if (!cpu->has_avx2) return;
    vvrix_dsp_inter_init_avx2(table);
    vvrix_dsp_refinement_init_avx2(table);
#endif
}
