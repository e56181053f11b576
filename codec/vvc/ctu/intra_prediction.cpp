/*
 * Predicts intra blocks from the samples around them and writes the result straight into the CTU's
 * buffer. The two public calls turn a coding unit and an area into a Block, which settles sizes,
 * available neighbours and permitted filters, and then branch to the matrix, cross-component or
 * common path. The matrix and common paths first gather a row and a column of references into the
 * Side buffers, which are shared state overwritten for each plane. The sample loops are kernels
 * chosen at construction. Neighbours are read from the buffer that predictions go to, so blocks
 * must come in decoding order.
 */
#include "codec/vvc/ctu/intra_prediction.h"

#include <array>
#include <cstring>
#include <numeric>

namespace {

// intraPredAngle and invAngle by the distance from the horizontal or vertical mode.
constexpr int kAngles[] = {0,  1,  2,  3,  4,  6,  8,  10, 12, 14,  16,  18,  20,  23,  26, 29,
                           32, 35, 39, 45, 51, 57, 64, 73, 86, 102, 128, 171, 256, 341, 512};
// Rounded 512 * 32 / angle: angle 32 gives 512 and angle 29 gives 565. Entry 0 stays 0, since the
// loop starts at 1 to avoid dividing by zero.
constexpr auto kInverseAngles = [] {
    std::array<int, std::size(kAngles)> inverse = {};
    for (size_t i = 1; i < inverse.size(); ++i) inverse[i] = (16384 + kAngles[i] / 2) / kAngles[i];
    return inverse;
}();

// intraHorVerDistThres by the mean of the sides' logarithms.
constexpr int kSharpDistances[] = {24, 24, 24, 14, 2, 0, 0};

// A downsampled luma sample with the Cb and Cr samples at the same place.
struct SamplePair {
    int luma, chroma[2];
};

// The line through the means of the two darker and of the two lighter pairs (H.266 8.4.5.2.14).
void derive_cclm_models(const SamplePair (&pairs)[4], vvrix_cclm_model (&models)[2]) {
    // Only the pointers are sorted. The four conditional swaps bring the two darkest pairs into
    // low0 and low1; the order within a group does not matter, as only its mean is used.
    const SamplePair *low0 = pairs, *high0 = pairs + 1, *low1 = pairs + 2, *high1 = pairs + 3;
    if (low0->luma > low1->luma) std::swap(low0, low1);
    if (high0->luma > high1->luma) std::swap(high0, high1);
    if (low0->luma > high1->luma) {
        std::swap(low0, high0);
        std::swap(low1, high1);
    }
    if (low1->luma > high0->luma) std::swap(low1, high0);
    const int min_luma = (low0->luma + low1->luma + 1) >> 1;
    const int luma_span = ((high0->luma + high1->luma + 1) >> 1) - min_luma;

    for (int plane = 0; plane < 2; ++plane) {
        const int min_chroma = (low0->chroma[plane] + low1->chroma[plane] + 1) >> 1;
        const int chroma_span = ((high0->chroma[plane] + high1->chroma[plane] + 1) >> 1) - min_chroma;
        // A flat model at the darker mean, kept when either span is 0. Leaving here also keeps 0
        // out of the logarithms below.
        vvrix_cclm_model& model = models[plane] = {0, 0, min_chroma};
        if (luma_span == 0 || chroma_span == 0) continue;
        // The entries are about 256 / (16 + fraction), so no division is needed. Entry 0 is 128 /
        // 16 instead, which goes with luma_bits being one smaller there.
        constexpr int kReciprocals[] = {8, 15, 14, 13, 13, 12, 12, 11, 11, 10, 10, 9, 9, 9, 9, 8};
        // The four bits after the leading one. A luma span of 100 has logarithm 6 and fraction 9,
        // so luma_bits is 7 and the reciprocal 10. A chroma span of 50 has 6 bits, which gives
        // slope (500 + 32) >> 6 = 8 and shift 4, the expected 0.5.
        const int fraction = (luma_span << 4 >> vvrix_log2(luma_span)) & 15;
        const int luma_bits = vvrix_log2(luma_span) + (fraction != 0);
        const int chroma_bits = vvrix_log2(std::abs(chroma_span)) + 1;
        model.slope = (chroma_span * kReciprocals[fraction] + (1 << (chroma_bits - 1))) >> chroma_bits;
        model.shift = 3 + luma_bits - chroma_bits;
        // Steep lines, whose shift would fall below 1, get the fixed slope 15 / 2 with their sign.
        // Luma span 4 and chroma span 20 give shift 3 + 2 - 5 = 0 and end up here.
        if (model.shift < 1) model = {model.slope < 0 ? -15 : 15, 1, 0};
        // Has to follow the replacement above, because it makes the final slope pass through the
        // darker mean.
        model.offset = min_chroma - (model.slope * min_luma >> model.shift);
    }
}

// The weights add up to 8 in both filters. The collocated cross also reads the row above, so the
// callers must have that row filled.
int downsample(const uint8_t* luma, bool collocated) {
    const uint8_t* below = luma + kWorkStride;
    if (collocated) return (luma[-kWorkStride] + luma[-1] + 4 * luma[0] + luma[1] + below[0] + 4) >> 3;
    return (luma[-1] + 2 * luma[0] + luma[1] + below[-1] + 2 * below[0] + below[1] + 4) >> 3;
}

}  // namespace

// In the samples of its component.
struct vvrix_intra_predictor::Block {
    // The area is in luma samples, and shift is 1 for chroma. Members are initialised in the order
    // of their declaration, so width and height must stay declared before the lengths.
    Block(uint8_t* at, const vvrix_area& area, int shift, int intra_mode)
        : dst(at),
          width(area.width >> shift),
          height(area.height >> shift),
          top_available(std::max(area.top_end - area.x, 0) >> shift),
          left_available(std::max(area.left_end - area.y, 0) >> shift),
          top_length(2 * width),
          left_length(2 * height),
          mode(intra_mode) {}

    bool combines() const { return may_combine && width >= 4 && height >= 4; }
    vvrix_intra_direction direction() const;

    uint8_t* dst;
    int width, height;
    int top_available, left_available;
    int top_length, left_length;  // of the references; the last sample is repeated beyond
    int mode;
    // How many lines the references are away from the adjacent one.
    int ref_idx = 0;
    bool may_combine = true;  // PDPC
    // Permits both the softer interpolation filter and the filtering of the references beforehand.
    bool may_smooth = false;
    const vvrix_intra_taps* taps = &vvrix_intra_filter_linear;
};

// Copies whole pieces and so may write up to kPiece - 1 samples beyond count. repeat_last has to
// run afterwards to overwrite them.
inline void vvrix_intra_predictor::Side::copy_row(const uint8_t* corner, int count) {
    for (int i = 0; i < count; i += kPiece) std::memcpy(samples() + i, corner + i, kPiece);
}

// The count includes the corner samples and must be at least 1. Whole pieces are written here too,
// and the two spare pieces at the end of mSamples leave room for the overrun.
inline void vvrix_intra_predictor::Side::repeat_last(int count, int length) {
    uint8_t piece[kPiece];
    std::memset(piece, samples()[count - 1], kPiece);
    for (int i = count; i < length + kRepeated; i += kPiece) std::memcpy(samples() + i, piece, kPiece);
}

// For negative angles the main side goes on before the corner, with samples of the other one.
inline void vvrix_intra_predictor::Side::project(const uint8_t* other, int count, int inverse_angle,
                                                 int limit) {
    // For angle -16 the inverse is 1024, so k = 1 takes other[2] and k = 2 takes other[4]. The
    // limit stops the reads at the end of the block's side, and a count of 0 or less writes
    // nothing.
    uint8_t* main = samples();
    for (int k = 1; k <= count; ++k) main[-k] = other[std::min((k * inverse_angle + 256) >> 9, limit)];
}

// Into mTop and mLeft (H.266 8.4.5.2.8 and 8.4.5.2.9).
inline void vvrix_intra_predictor::gather_references(const Block& block, const uint8_t* dst,
                                                     int left_length) {
    // Both arrays start at the same diagonal corner, and their first samples, as many as this, lie
    // before the block's own span.
    const int before = 1 + block.ref_idx;
    const uint8_t* corner = dst - before * (kWorkStride + 1);
    const int top_count = before + std::min(block.top_available, block.top_length);
    const int left_count = before + std::min(block.left_available, left_length);
    uint8_t *row = mTop.samples(), *column = mLeft.samples();
    mTop.copy_row(corner, top_count);
    for (int i = 0; i < left_count; ++i) column[i] = corner[i * kWorkStride];
    // The corner samples take the first sample of the side that exists, the left one if neither
    // case excludes it, or mid-grey without both. A missing side consists of these samples alone,
    // so repeat_last spreads the value along it. The fill must therefore come after the copies and
    // before the repetition.
    if (!block.top_available || !block.left_available) [[unlikely]] {
        int first = VVRIX_MID_GREY;
        if (block.top_available) first = row[before];
        if (block.left_available) first = column[before];
        std::fill_n(row, before, first);
        std::fill_n(column, before, first);
    }
    mTop.repeat_last(top_count, block.top_length);
    mLeft.repeat_last(left_count, left_length);
}

vvrix_intra_predictor::vvrix_intra_predictor(vvrix_ctu_samples& samples, const vvrix_cpu_info& cpu)
    : mSamples(samples) {
    vvrix_dsp_intra_init(&mKernels, &cpu);
}

void vvrix_intra_predictor::predict_luma(const vvrix_coding_unit& cu, const vvrix_area& area) {
    // Sub-partitions choose their wide angles by the shape of the whole CU, and their references
    // are longer by its size. A 16x4 part of a 16x16 CU counts as square and gets 32 samples above
    // and 20 at the left.
    const vvrix_area& shape = cu.intra.isp ? cu.area : area;
    Block block(mSamples.luma(area), area, 0,
                vvrix_wide_angle_mode(cu.intra.luma, shape.width, shape.height));
    // Leaves before the fields below change, as the matrix path relies on the adjacent reference
    // line.
    if (cu.intra.mip) return predict_mip(cu, block);
    block.top_length = area.width + shape.width;
    block.left_length = area.height + shape.height;
    block.ref_idx = cu.intra.ref_idx;
    block.may_combine = !cu.intra.ref_idx && !cu.intra.bdpcm[0];
    block.may_smooth = !cu.intra.ref_idx && !cu.intra.isp;
    block.taps = &vvrix_intra_filter_cubic;
    predict(block, 1);
}

void vvrix_intra_predictor::predict_chroma(const vvrix_coding_unit& cu, const vvrix_area& area,
                                           bool collocated_luma) {
    Block block(mSamples.cb(area), area, 1, cu.intra.chroma);
    // Must be tested before the wide-angle mapping, which is meant for directions.
    if (block.mode >= kIntraCclm) return predict_cclm(area, block, collocated_luma);
    block.mode = vvrix_wide_angle_mode(block.mode, block.width, block.height);
    block.may_combine = !cu.intra.bdpcm[1];
    predict(block, 2);
}

// All but the reference samples (H.266 8.4.5.2.13 and 8.4.5.2.15).
vvrix_intra_direction vvrix_intra_predictor::Block::direction() const {
    const bool horizontal = mode < kIntraDiagonal;
    // The wide angles below mode 2 skip the numbers of planar and DC.
    const int steps = horizontal ? kIntraHorizontal - mode - (mode < 0 ? 2 : 0) : mode - kIntraVertical;
    // Mode 2 is 16 steps from horizontal and has angle 32; mode -1 is 18 + 1 - 2 = 17 steps away
    // and has angle 35.
    const int distance = std::abs(steps), angle = kAngles[distance], inverse_angle = kInverseAngles[distance];
    const int log2_samples = vvrix_log2(width * height);
    // Multiples of 32 fall on whole samples and need no interpolation; predict may filter their
    // references instead. A 4x4 block looks up index 4 / 2 = 2 and has to be more than 24 steps
    // away, a 16x16 block more than 2.
    const bool is_soft = may_smooth && angle % 32 != 0 && distance > kSharpDistances[log2_samples / 2];

    int scale = vvrix_intra_direction::kNoPdpc;
    if (combines() && steps == 0) scale = (log2_samples - 2) >> 2;
    // The scale grows with the block's extent away from the main side and falls for angles close
    // to the axis, until the lower bound leaves PDPC off. A vertical block 16 high at angle 32
    // gets 4 - 10 + 8 = 2.
    if (combines() && steps > 0)
        scale = std::clamp(vvrix_log2(horizontal ? width : height) - vvrix_log2(3 * inverse_angle - 2) + 8,
                           scale, 2);
    // The two null pointers are the main and side references, which predict sets for each plane.
    return {nullptr,
            nullptr,
            is_soft ? &vvrix_intra_filter_gauss : taps,
            steps < 0 ? -angle : angle,
            inverse_angle,
            ref_idx,
            scale,
            horizontal};
}

void vvrix_intra_predictor::predict(const Block& block, int planes) {
    const bool angular = block.mode != kIntraPlanar && block.mode != kIntraDc;
    vvrix_intra_direction direction = angular ? block.direction() : vvrix_intra_direction{};
    const bool whole_slope = direction.angle != 0 && direction.angle % 32 == 0;
    const bool smooth =
        block.may_smooth && block.width * block.height > 32 && (block.mode == kIntraPlanar || whole_slope);
    // The left side is gathered sample by sample, and few modes need its lower half.
    const bool needs_lower_left =
        direction.angle > 0 && (direction.horizontal || direction.pdpc_scale != direction.kNoPdpc);
    // Planar uses the sample just below the left side, and smoothing that one takes in the next,
    // hence two more than the height.
    const int left_length =
        needs_lower_left ? block.left_length : std::min(block.left_length, block.height + 2);
    // Filtering goes to separate buffers, because each result needs neighbours that are still
    // unfiltered.
    Side &top = smooth ? mSmoothTop : mTop, &left = smooth ? mSmoothLeft : mLeft;

    for (uint8_t* dst = block.dst; planes > 0; --planes, dst += kWorkCrOffset) {
        gather_references(block, dst, left_length);
        if (smooth) {
            const uint8_t *row = mTop.samples(), *column = mLeft.samples();
            mKernels.filter_ref(top.samples(), row, block.top_length);
            mKernels.filter_ref(left.samples(), column, left_length);
            // The corner has one neighbour on each side, so it is filtered here: left 100, corner
            // 104 and top 110 give 420 >> 2 = 105. Index 0 is the corner because smoothing is only
            // permitted with ref_idx 0.
            top.samples()[0] = left.samples()[0] = (column[1] + 2 * row[0] + row[1] + 2) >> 2;
        }
        if (!angular) {
            const auto kernel = block.mode == kIntraDc ? mKernels.dc : mKernels.planar;
            // The offset puts the first sample of the block's span at index 1 for whichever
            // reference line is used.
            kernel(dst, vvrix_log2(block.width), vvrix_log2(block.height), top.samples() + block.ref_idx,
                   left.samples() + block.ref_idx, block.combines());
            continue;
        }
        Side &main = direction.horizontal ? left : top, &side = direction.horizontal ? top : left;
        const int lines = direction.horizontal ? block.width : block.height;
        // How many samples the farthest line needs before the main side's start. Eight lines at
        // angle -16 need 4; positive angles give no positive count, so nothing is projected.
        const int before_corner = -((lines + block.ref_idx) * direction.angle >> 5) - block.ref_idx;
        main.project(side.samples(), before_corner, direction.inverse_angle, lines);
        direction.main = main.samples();
        direction.side = side.samples();
        mKernels.angular(dst, block.width, block.height, direction);
    }
}

// H.266 8.4.5.2.2.
void vvrix_intra_predictor::predict_mip(const vvrix_coding_unit& cu, const Block& block) {
    gather_references(block, block.dst, block.height);
    const uint8_t *top = mTop.samples(), *left = mLeft.samples();
    const int size_class = vvrix_mip_size_class(block.width, block.height);
    const int log2_means = size_class == 0 ? 1 : 2, means = 1 << log2_means;
    const int log2_size = size_class == 2 ? 3 : 2;
    const int log2_width = vvrix_log2(block.width), log2_height = vvrix_log2(block.height);

    int boundary[8];
    // Averages equal runs with rounding. Sixteen samples and four means make runs of 4, summed
    // from 2 and shifted by 2; a run of 1 is a plain copy.
    const auto reduce = [&](int* mean, const uint8_t* samples, int log2_length) {
        const int shift = log2_length - log2_means, run = 1 << shift;
        for (int i = 0; i < means; ++i, samples += run)
            mean[i] = std::accumulate(samples, samples + run, run / 2) >> shift;
    };
    const bool transposed = cu.intra.mip_transposed;
    reduce(boundary + (transposed ? means : 0), top + 1, log2_width);
    reduce(boundary + (transposed ? 0 : means), left + 1, log2_height);

    // The inputs are differences from boundary[0]. Class 2 moves them down by one, which
    // overwrites this first entry and leaves seven inputs and a final 0.
    int16_t input[8] = {int16_t(VVRIX_MID_GREY - boundary[0])};
    for (int i = 1; i < 2 * means; ++i) input[size_class == 2 ? i - 1 : i] = boundary[i] - boundary[0];
    uint8_t reduced[64 + 8] = {};
    mKernels.mip_matrix(reduced, log2_size, vvrix_mip_weights(size_class, cu.intra.mip_mode), input,
                        boundary[0], transposed);
    mKernels.mip_upsample(block.dst, log2_width, log2_height, reduced, log2_size, top, left);
}

// H.266 8.4.5.2.14.
void vvrix_intra_predictor::predict_cclm(const vvrix_area& area, const Block& block, bool collocated) {
    // A side can only be missing at the CTU's edge, where nothing else uses the samples that stand in for it.
    uint8_t* luma = mSamples.luma(area);
    // Includes two columns to the left, which the filter for the left side reads. Must precede the
    // filling of the left edge, which takes its corner from this row if both sides are missing.
    if (!area.has_top()) std::memcpy(luma - kWorkStride - 2, luma - 2, area.width + 2);
    if (!area.has_left())
        for (int y = area.y > 0 ? -2 : -1; y < area.height; ++y)
            luma[y * kWorkStride - 1] = luma[y * kWorkStride];

    const int shorter = std::min(block.width, block.height);
    const bool both = block.mode == kIntraCclm;
    // The one-sided modes may run past the block by its shorter side, so a 16x8 block takes up to
    // 24 samples above.
    const int top_length =
        block.mode == kIntraCclmLeft ? 0 : std::min(block.top_available, block.width + (both ? 0 : shorter));
    const int left_length =
        block.mode == kIntraCclmTop ? 0 : std::min(block.left_available, block.height + (both ? 0 : shorter));
    const int log2_picks = top_length && left_length ? 1 : 2;

    SamplePair pairs[4];
    int count = 0;
    // Takes the picks from the middle of equal stretches: a length of 8 gives 2 and 6 when both
    // sides are used, or 1, 3, 5 and 7 for one alone. A single side of length 2 gives only 0 and
    // 1, so count may end at 2.
    const auto pick = [&](int length, const uint8_t* chroma, int step, auto luma_at) {
        const int spacing = std::max(1, length >> log2_picks);
        for (int i = 0, at = length >> (log2_picks + 1); i < std::min(length, 1 << log2_picks);
             ++i, at += spacing)
            pairs[count++] = {luma_at(2 * at), {chroma[at * step], chroma[at * step + kWorkCrOffset]}};
    };
    // At the top of the CTU only one luma row above is read, so the filter is purely horizontal
    // there.
    pick(top_length, block.dst - kWorkStride, 1, [&](int x) {
        const uint8_t* above = luma + x - kWorkStride;
        return area.y > 0 ? downsample(above - kWorkStride, collocated)
                          : (above[-1] + 2 * above[0] + above[1] + 2) >> 2;
    });
    pick(left_length, block.dst - 1, kWorkStride,
         [&](int y) { return downsample(luma + y * kWorkStride - 2, collocated); });

    // Without any reference these flat models remain and fill the block with mid-grey.
    vvrix_cclm_model models[2] = {{0, 0, VVRIX_MID_GREY}, {0, 0, VVRIX_MID_GREY}};
    // Turns a, b into b, a, b, a, so that each group holds one pair twice and its mean is that
    // pair.
    if (count == 2) {
        pairs[3] = pairs[0];
        pairs[0] = pairs[2] = pairs[1];
        pairs[1] = pairs[3];
    }
    if (count > 0) derive_cclm_models(pairs, models);
    mKernels.cclm_apply(block.dst, luma, block.width, block.height, collocated, models);
}
