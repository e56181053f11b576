/*
 * Turns the parsed CUs of one CTU into samples and writes them to the picture. The CUs are handled
 * in coding order in a work buffer, where later ones predict from what earlier ones have finished:
 * prediction is written first, then the residual is added to it. With luma mapping the work buffer
 * holds mapped luma, so inter prediction is mapped on its way in and luma is mapped back on its
 * way out. The CTU's surroundings must be in place before reconstruct_ctu, and write_to_picture
 * comes after it.
 */
#include "codec/vvc/ctu/reconstruction.h"

#include <cstring>

namespace {

// The key 2 * y + x in chroma_scale cannot be negative, so a reset to this value makes the first
// scaled block of a CTU derive its scale afresh.
constexpr int kNoArea = -1;

// After the stages of the inverse transform (H.266 8.7.4.1 and 8.7.2).
constexpr int kFirstShift = 7, kSecondShift = 20 - VVRIX_BIT_DEPTH, kSingleStageShift = kSecondShift + 1;

struct TransformTypes {
    vvrix_transform_type horizontal, vertical;
};

// H.266 8.7.4.1.
TransformTypes luma_transform_types(const vvrix_sps& sps, const vvrix_coding_unit& cu, int width,
                                    int height) {
    constexpr TransformTypes kByMtsIdx[] = {
        {kDct2, kDct2}, {kDst7, kDst7}, {kDct8, kDst7}, {kDst7, kDct8}, {kDct8, kDct8}};
    // LFNST works on the coefficients of a DCT-II, so a set lfnst_idx overrides the implicit
    // choices below, that for ISP included.
    if (!sps.sps_mts_enabled_flag || cu.lfnst_idx) return kByMtsIdx[0];
    // Across the split, a residual in the first part takes DCT-VIII and one in the second part
    // DST-VII; along the split it is DST-VII for both. These transforms end at a size of 32, so
    // larger blocks fall through.
    if (cu.sbt && std::max(width, height) <= 32) {
        const vvrix_transform_type across = cu.sbt_second_part ? kDst7 : kDct8;
        return cu.sbt == kVertical ? TransformTypes{across, kDst7} : TransformTypes{kDst7, across};
    }
    if (cu.intra.isp ||
        (cu.mode == kModeIntra && !sps.sps_explicit_mts_intra_enabled_flag && !cu.intra.mip)) {
        // Each direction is judged by itself: a 16x32 block gets DST-VII across and DCT-II down.
        const auto by_size = [](int size) { return size >= 4 && size <= 16 ? kDst7 : kDct2; };
        return {by_size(width), by_size(height)};
    }
    return kByMtsIdx[cu.mts_idx];
}

// Modes at the same distance on either side of the diagonal share a set, and invert_lfnst
// transposes the output for one side. Distances up to 10 take set 3, 11 to 21 set 2, and larger
// ones, wide angles included, set 1.
int lfnst_set(int mode) {
    if (mode == kIntraPlanar || mode == kIntraDc) return 0;
    const int from_diagonal = std::abs(mode - kIntraDiagonal);
    if (from_diagonal <= 10) return 3;
    return from_diagonal <= 21 ? 2 : 1;
}

void copy_block(uint8_t* dst, ptrdiff_t dst_stride, const uint8_t* src, int width, int height) {
    constexpr int kPiece = 32;
    for (; height > 0; --height, dst += dst_stride, src += kWorkStride) {
        // A constant size lets the compiler expand the copy in place. Other widths need the
        // general call, as whole pieces would write past the right edge of the block.
        if (width % kPiece) {
            std::memcpy(dst, src, width);
            continue;
        }
        for (int x = 0; x < width; x += kPiece) {
            std::memcpy(dst + x, src + x, kPiece);
            asm("");  // keeps the loop from becoming a call
        }
    }
}

}  // namespace

void vvrix_ibc_buffer::store(const vvrix_ctu_context& ctx, vvrix_ctu_samples& samples, const vvrix_area& area,
                             vvrix_tree_type tree) {
    // The sample count is fixed, so rows get shorter as CTUs get taller: 256 samples for a CTU
    // height of 128, 512 for 64. CTUs whose x0 differ by a multiple of this width share a place,
    // and the later one overwrites the earlier.
    const int width = kLumaSamples / ctx.ctu.height;
    for (int component = tree == kChromaTree ? kCb : kLuma; component <= (tree == kLumaTree ? kLuma : kCr);
         ++component) {
        const int shift = component != kLuma, x = area.x >> shift, y = area.y >> shift;
        // The chroma planes keep the luma stride and use half of each row, so predict has to step
        // by the same unshifted stride.
        copy_block(mPlanes[component] + y * width + (ctx.x0 % width >> shift) + x, width,
                   samples.at(component, x, y), area.width >> shift, area.height >> shift);
    }
}

void vvrix_ibc_buffer::predict(const vvrix_ctu_context& ctx, vvrix_ctu_samples& samples,
                               const vvrix_coding_unit& cu) const {
    const int stride = kLumaSamples / ctx.ctu.height;
    for (int component = kLuma; component <= (cu.has_chroma() ? kCr : kLuma); ++component) {
        const int shift = component != kLuma, x = cu.area.x >> shift, y = cu.area.y >> shift;
        // The vector is in sixteenths of a luma sample. The row length is a power of two, so the
        // mask wraps negative sums too. With a stride of 256, x0 = 256, x = 0 and a vector of -16
        // samples, from_x is 240, and a block 32 wide takes 16 samples from the end of the row and
        // 16 from its start.
        const int from_x =
            ((ctx.x0 >> shift) + x + (cu.motion.mv[0].x >> (4 + shift))) & ((stride >> shift) - 1);
        const int from_y = y + (cu.motion.mv[0].y >> (4 + shift));
        const int width = cu.area.width >> shift, before_wrap = std::min(width, (stride >> shift) - from_x);
        for (int row = 0; row < cu.area.height >> shift; ++row) {
            const uint8_t* line =
                mPlanes[component] + ((from_y + row) & ((ctx.ctu.height >> shift) - 1)) * stride;
            std::copy_n(line, width - before_wrap,
                        std::copy_n(line + from_x, before_wrap, samples.at(component, x, y + row)));
        }
    }
}

vvrix_reconstruction::vvrix_reconstruction(const vvrix_ctu_context& ctx, const vvrix_cpu_info& cpu)
    : mCtx(ctx), mIntra(mSamples, cpu), mInter(ctx, cpu) {
    vvrix_dsp_transform_init(&mKernels, &cpu);
    vvrix_dsp_lmcs_init(&mLmcs, &cpu);
}

void vvrix_reconstruction::reconstruct_ctu() {
    mScaledArea = kNoArea;
    const std::span cus(mCtx.blocks.cus, mCtx.blocks.cu_count);
    const vvrix_coding_unit* not_in_ibc_buffer = cus.data();
    for (const vvrix_coding_unit& cu : cus) {
        if (cu.has_luma()) prefetch_destination(cu.area);
        // An intra unit predicts from the finished samples of the unit before it, so prediction
        // and residual alternate in there and the residual loop below is skipped.
        if (cu.mode == kModeIntra) {
            reconstruct_intra(cu);
            continue;
        }
        if (cu.mode == kModeInter) {
            predict_inter(cu);
        } else {
            // Storing waits until a CU wants to copy. The earlier CUs have their residual by then,
            // so finished samples go in.
            for (; not_in_ibc_buffer != &cu; ++not_in_ibc_buffer)
                mIbc.store(mCtx, mSamples, not_in_ibc_buffer->area, not_in_ibc_buffer->tree);
            mIbc.predict(mCtx, mSamples, cu);
        }
        if (!cu.has_residual) continue;
        for (const vvrix_transform_unit& unit : cu.units) {
            add_luma_residual(cu, unit);
            add_chroma_residual(cu, unit, unit.area);
        }
    }
    // The loop above leaves out the last copying CU and those after it, yet later CTUs may refer
    // to them, so the whole CTU goes in with its three components.
    if (mCtx.sps->sps_ibc_enabled_flag) mIbc.store(mCtx, mSamples, mCtx.ctu, kSingleTree);
}

// The cache lines of the picture that start within the area, so that they are there when the CTU is written.
void vvrix_reconstruction::prefetch_destination(const vvrix_area& area) const {
    constexpr int kLine = 64;
    const vvrix_picture& picture = *mCtx.slice->picture;
    for (int component = kLuma; component <= kCr; ++component) {
        const int shift = component != kLuma, stride = picture.stride[component];
        const uint8_t* first =
            picture.plane[component] + ptrdiff_t{(mCtx.y0 + area.y) >> shift} * stride + (mCtx.x0 >> shift);
        // The start is rounded up so that a line is fetched for the CU that holds its first
        // sample: luma at x = 48 with a width of 32 fetches the line at 64, and at x = 16 with a
        // width of 16 none.
        for (int x = ((area.x >> shift) + kLine - 1) & -kLine; x < area.right() >> shift; x += kLine)
            for (int y = 0; y < area.height >> shift; ++y) __builtin_prefetch(first + y * stride + x, 1, 2);
    }
}

void vvrix_reconstruction::write_to_picture() {
    const vvrix_slice& slice = *mCtx.slice;
    // The picture's edges are counted from the CTU's corner; what the work buffer holds beyond
    // them has no place in the planes.
    const int width = std::min(mCtx.ctu.width, mCtx.ctu.picture_right);
    const int height = std::min(mCtx.ctu.height, mCtx.ctu.picture_bottom);
    for (int component = kLuma; component <= kCr; ++component) {
        const int shift = component != kLuma, stride = slice.picture->stride[component];
        uint8_t* dst =
            slice.picture->plane[component] + ptrdiff_t{mCtx.y0 >> shift} * stride + (mCtx.x0 >> shift);
        const uint8_t* src = mSamples.at(component, 0, 0);
        if (component == kLuma && slice.lmcs)
            mLmcs.map(dst, stride, src, kWorkStride, width, height, slice.lmcs->inverse);
        else
            copy_block(dst, stride, src, width >> shift, height >> shift);
    }
}

void vvrix_reconstruction::reconstruct_intra(const vvrix_coding_unit& cu) {
    for (const vvrix_transform_unit& unit : cu.units) {
        if (cu.has_luma()) {
            vvrix_area predicted = unit.area;
            // ISP can cut a CU into strips 1 or 2 samples wide, which are predicted four columns
            // at once. Of strips at x = 8, 10, 12 and 14, those at 8 and 12 predict; the other two
            // find their prediction written and add just their residual.
            predicted.width = std::max(predicted.width, 4);
            if (predicted.x % 4 == 0) mIntra.predict_luma(cu, predicted);
            add_luma_residual(cu, unit);
        }
        // ISP splits luma alone. Chroma waits for the last strip, whose unit carries its residual,
        // and is predicted over the whole CU.
        if (!cu.has_chroma() || (cu.intra.isp && &unit != &cu.units.back())) continue;
        const vvrix_area& area = cu.intra.isp ? cu.area : unit.area;
        mIntra.predict_chroma(cu, area, mCtx.sps->sps_chroma_vertical_collocated_flag);
        add_chroma_residual(cu, unit, area);
    }
}

void vvrix_reconstruction::predict_inter(const vvrix_coding_unit& cu) {
    const vvrix_area& area = cu.area;
    // Chroma that is only 2 samples wide stays pure inter prediction, so it goes straight to
    // mSamples. The rest of a CIIP CU's inter half is kept apart, because intra prediction writes
    // to the same place in mSamples.
    const bool blends_chroma = cu.inter.ciip && area.width > 4;
    vvrix_ctu_samples& luma = cu.inter.ciip ? mCiipSamples : mSamples;
    mInter.predict(cu, luma, blends_chroma ? mCiipSamples : mSamples);
    // Reference pictures hold unmapped luma. Mapping has to precede the blend, as the intra half
    // comes from mapped neighbours; block copy needs none, since its buffer is filled with mapped
    // samples.
    if (const auto& lmcs = mCtx.slice->lmcs)
        mLmcs.map(luma.luma(area), kWorkStride, luma.luma(area), kWorkStride, area.width, area.height,
                  lmcs->forward);
    if (!cu.inter.ciip) return;

    const auto blend = mInter.kernels().ciip_blend;
    mIntra.predict_luma(cu, area);
    blend(mSamples.luma(area), mCiipSamples.luma(area), area.width, area.height, cu.inter.ciip_intra_weight);
    if (!blends_chroma) return;
    mIntra.predict_chroma(cu, area, false);
    for (const int plane : {0, kWorkCrOffset})
        blend(mSamples.cb(area) + plane, mCiipSamples.cb(area) + plane, area.width / 2, area.height / 2,
              cu.inter.ciip_intra_weight);
}

void vvrix_reconstruction::add_luma_residual(const vvrix_coding_unit& cu, const vvrix_transform_unit& unit) {
    if (!unit.coded[kLuma]) return;
    const vvrix_transform_block& block = unit.blocks[kLuma];
    const vvrix_area& area = unit.area;
    if (block.skips_transform)
        mKernels.add_residual(mSamples.luma(area), block.values, block.stride, area.width, area.height,
                              kUnitResidualWeight, kUnitResidualScale);
    else
        mKernels.inverse_transform_add(mSamples.luma(area),
                                       transform_job(cu, block, area.width, area.height, false));
}

void vvrix_reconstruction::add_chroma_residual(const vvrix_coding_unit& cu, const vvrix_transform_unit& unit,
                                               const vvrix_area& area) {
    if (!unit.coded[kCb] && !unit.coded[kCr]) return;
    const vvrix_slice& slice = *mCtx.slice;
    const int width = area.width / 2, height = area.height / 2;
    const bool scaled = slice.lmcs && slice.ph->ph_chroma_residual_scale_flag && width * height > 4;
    const int scale = scaled ? chroma_scale(cu) : kUnitResidualScale;
    for (const int component : {kCb, kCr}) {
        if (!unit.coded[component]) continue;
        const vvrix_transform_block& block = unit.blocks[component];
        uint8_t* dst = mSamples.at(component, area.x / 2, area.y / 2);
        const int16_t* residual = block.values;
        int stride = block.stride;
        if (!block.skips_transform) {
            const vvrix_transform_job job = transform_job(cu, block, width, height, true);
            // A component with neither scaling nor a partner is transformed and added in one go.
            // Otherwise the residual is needed by itself, to be scaled or to be added a second
            // time.
            if (!unit.joint_cbcr && scale == kUnitResidualScale) {
                mKernels.inverse_transform_add(dst, job);
                continue;
            }
            mKernels.inverse_transform(mResidual, job);
            residual = mResidual;
            stride = kResidualStride;
        }
        mKernels.add_residual(dst, residual, stride, width, height, kUnitResidualWeight, scale);
        if (!unit.joint_cbcr) continue;
        // In joint coding the first coded component carries the residual of both, and the return
        // keeps the loop from adding it again. The other plane gets it in full if both are flagged
        // as coded, else by half.
        const int weight = unit.coded[kCb] && unit.coded[kCr] ? kUnitResidualWeight : kUnitResidualWeight / 2;
        return mKernels.add_residual(dst + (component == kCb ? kWorkCrOffset : -kWorkCrOffset), residual,
                                     stride, width, height,
                                     slice.ph->ph_joint_cbcr_sign_flag ? -weight : weight, scale);
    }
}

vvrix_transform_job vvrix_reconstruction::transform_job(const vvrix_coding_unit& cu,
                                                        const vvrix_transform_block& block, int width,
                                                        int height, bool is_chroma) {
    const TransformTypes types =
        is_chroma ? TransformTypes{kDct2, kDct2} : luma_transform_types(*mCtx.sps, cu, width, height);
    vvrix_transform_job job = {block.values,
                               block.stride,
                               block.columns,
                               block.rows,
                               vvrix_find_transform_basis(types.vertical, vvrix_log2(height)),
                               vvrix_find_transform_basis(types.horizontal, vvrix_log2(width)),
                               kFirstShift,
                               kSecondShift};
    // A single line has one stage; the other only halves what its basis has doubled.
    if (width == 1 || height == 1) {
        job.vertical_shift = width == 1 ? kSingleStageShift : 1;
        job.horizontal_shift = width == 1 ? 1 : kSingleStageShift;
    }
    // True for luma, and for chroma just where the CU has no luma, as in a separate chroma tree. A
    // cross-component mode has no angle of its own, so the luma mode stands in.
    if (cu.lfnst_idx && is_chroma != cu.has_luma()) {
        const int mode = is_chroma && cu.intra.chroma < kIntraCclm ? cu.intra.chroma : cu.intra.luma;
        invert_lfnst(job,
                     cu.intra.isp ? vvrix_wide_angle_mode(mode, cu.area.width, cu.area.height)
                                  : vvrix_wide_angle_mode(mode, width, height),
                     cu.lfnst_idx);
    }
    return job;
}

// H.266 8.7.4.1 and 8.7.4.2.
void vvrix_reconstruction::invert_lfnst(vvrix_transform_job& job, int mode, int lfnst_idx) {
    const int width = job.horizontal.size, height = job.vertical.size;
    // Square blocks of 4x4 and 8x8 have 8 inputs, the same limit that note_last_position applies
    // when parsing.
    const int size = std::min(width, height) >= 8 ? 8 : 4, inputs = width == height && width <= 8 ? 8 : 16;
    alignas(32) int16_t input[16], output[48];
    for (int i = 0; i < inputs; ++i)
        input[i] =
            job.coefficients[vvrix_scan_4x4.places[i].x * job.column_stride + vvrix_scan_4x4.places[i].y];
    const int set = lfnst_set(mode);
    if (size == 4)
        mKernels.lfnst_matmul(output, 16, input, inputs, vvrix_lfnst_matrix_4x4[set][lfnst_idx - 1]);
    else
        mKernels.lfnst_matmul(output, 48, input, inputs, vvrix_lfnst_matrix_8x8[set][lfnst_idx - 1]);

    // The output fills lines of the block; the last four of eight are half as long.
    std::fill_n(mLfnstOutput, 8 * 8, 0);
    // Coefficients lie column by column with a stride of 8. Up to the diagonal mode a line is a
    // row of the block, beyond it a column. For size 8 that is 4 * 8 + 4 * 4 = 48 outputs.
    const int line_step = mode > kIntraDiagonal ? 8 : 1, step = mode > kIntraDiagonal ? 1 : 8;
    const int16_t* next = output;
    for (int line = 0; line < size; ++line)
        for (int i = 0; i < (line < 4 ? size : 4); ++i) mLfnstOutput[line * line_step + i * step] = *next++;
    // The job now points into a member, so it has to be used before the next LFNST block is
    // prepared.
    job.coefficients = mLfnstOutput;
    job.column_stride = 8;
    job.columns = job.rows = size;
}

// From the mean of the luma samples left of and above the 64x64 area in which the CU starts (H.266 8.7.5.3).
int vvrix_reconstruction::chroma_scale(const vvrix_coding_unit& cu) {
    const int size = std::min(mCtx.ctu.width, kPipelineSize), x = cu.area.x & -size, y = cu.area.y & -size;
    // In a CTU of 128 the four areas get the keys 0, 64, 128 and 192, so the sum tells them apart.
    if (mScaledArea == 2 * y + x) return mChromaScale;
    mScaledArea = 2 * y + x;

    const uint8_t* corner = mSamples.at(kLuma, x, y);
    int sum = 0, count = 0;
    const auto add_side = [&](const uint8_t* first, int step, int inside_picture) {
        // Past the picture's edge the last sample inside is repeated: with 40 rows left, rows 40
        // to 63 count as row 39. The divisor therefore stays a multiple of the full size.
        for (int i = 0; i < size; ++i) sum += first[std::min(i, inside_picture - 1) * step];
        count += size;
    };
    if (x > 0 || mCtx.place.left) add_side(corner - 1, kWorkStride, mCtx.ctu.picture_bottom - y);
    if (y > 0 || mCtx.place.above) add_side(corner - kWorkStride, 1, mCtx.ctu.picture_right - x);
    return mChromaScale = mCtx.slice->lmcs->chroma_scale[count ? (sum + count / 2) / count : VVRIX_MID_GREY];
}
