// Makes the samples of a parsed CTU: prediction plus residual, CU by CU (H.266 8.4.5.1, 8.6.3 and 8.7).
#pragma once

#include "codec/vvc/ctu/ctu_context.h"
#include "codec/vvc/ctu/inter_prediction.h"
#include "codec/vvc/ctu/intra_prediction.h"
#include "codec/vvc/dsp/lmcs.h"
#include "codec/vvc/dsp/transform.h"

// The samples that intra block copy reads: a row of CTUs that wraps around at both ends (H.266 8.6.3).
class vvrix_ibc_buffer {
public:
    void store(const vvrix_ctu_context& ctx, vvrix_ctu_samples& samples, const vvrix_area& area,
               vvrix_tree_type tree);
    void predict(const vvrix_ctu_context& ctx, vvrix_ctu_samples& samples, const vvrix_coding_unit& cu) const;

private:
    static constexpr int kLumaSamples = 256 * 128;

    uint8_t mPlanes[3][kLumaSamples] = {};
};

class vvrix_reconstruction {
public:
    vvrix_reconstruction(const vvrix_ctu_context& ctx, const vvrix_cpu_info& cpu);

    // With the CTU's surroundings in place, and in the mapped domain.
    vvrix_ctu_samples& samples() { return mSamples; }
    void reconstruct_ctu();
    void write_to_picture();

private:
    void prefetch_destination(const vvrix_area& area) const;
    void reconstruct_intra(const vvrix_coding_unit& cu);
    void predict_inter(const vvrix_coding_unit& cu);

    void add_luma_residual(const vvrix_coding_unit& cu, const vvrix_transform_unit& unit);
    void add_chroma_residual(const vvrix_coding_unit& cu, const vvrix_transform_unit& unit,
                             const vvrix_area& area);
    vvrix_transform_job transform_job(const vvrix_coding_unit& cu, const vvrix_transform_block& block,
                                      int width, int height, bool is_chroma);
    void invert_lfnst(vvrix_transform_job& job, int mode, int lfnst_idx);
    int chroma_scale(const vvrix_coding_unit& cu);

    const vvrix_ctu_context& mCtx;
    vvrix_dsp_transform mKernels;
    vvrix_dsp_lmcs mLmcs;
    vvrix_ctu_samples mSamples;
    vvrix_ctu_samples mCiipSamples;  // the inter half
    vvrix_intra_predictor mIntra;
    vvrix_inter_predictor mInter;
    vvrix_ibc_buffer mIbc;

    int mScaledArea = 0, mChromaScale = 0;  // the scale, and which 64x64 area of the CTU it is for
    alignas(32) int16_t mLfnstOutput[8 * 8];
    alignas(32) int16_t mResidual[32 * kResidualStride] = {};
};
