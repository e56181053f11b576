// Motion compensation with all its refinements (H.266 8.5.3 and 8.5.6 to 8.5.7).
#pragma once

#include "codec/vvc/ctu/ctu_context.h"
#include "codec/vvc/ctu/ctu_samples.h"
#include "codec/vvc/dsp/inter.h"

class vvrix_inter_predictor {
public:
    vvrix_inter_predictor(const vvrix_ctu_context& ctx, const vvrix_cpu_info& cpu);

    // Writes the CU's luma to one CTU buffer and its chroma to another, or the same. Waits for the reference
    // samples, and stores refined motion in the picture's motion field.
    void predict(const vvrix_coding_unit& cu, vvrix_ctu_samples& luma, vvrix_ctu_samples& chroma);

    const vvrix_dsp_inter& kernels() const { return mKernels; }

private:
    // In luma samples from the CTU's corner; at most kMaxInterSize each way.
    struct Block {
        int x, y, width, height;
    };

    // Where samples from beyond a reference's margins are put together.
    struct EdgeBuffer {
        static constexpr int kStride = 96, kRows = kMaxInterSize + 8, kToCr = kStride / 2;
        alignas(32) uint8_t samples[kStride * (kRows + 1)];
    };

    struct PredBuffer {
        int16_t* at(int x = 0, int y = 0) { return values + (y + 1) * kPredStride + x; }
        alignas(32) int16_t values[(kMaxInterSize + 2) * kPredStride];
    };

    const vvrix_picture& reference(const vvrix_motion& motion, int list) const;
    uint8_t* luma_at(const Block& block) const { return mLuma->at(kLuma, block.x, block.y); }
    uint8_t* cb_at(const Block& block) const { return mChroma->at(kCb, block.x / 2, block.y / 2); }

    template <bool Chroma>
    vvrix_mc_source locate(const vvrix_picture& picture, const Block& block, vvrix_mv mv,
                           uint8_t* edge_buffer) const;
    vvrix_mc_source luma_source(const vvrix_motion& motion, int list, const Block& block, int buffer);
    vvrix_mc_source chroma_source(const vvrix_motion& motion, int list, const Block& block, int buffer);
    void set_luma_taps(vvrix_mc_source& source, vvrix_mv mv) const;
    void set_chroma_taps(vvrix_mc_source& source, vvrix_mv mv) const;
    vvrix_motion simplify(vvrix_motion motion) const;

    void predict_translational(const vvrix_coding_unit& cu, const Block& block);
    void predict_plain(vvrix_motion motion, const Block& block);
    void predict_luma(const vvrix_motion& motion, const Block& block);
    void predict_chroma(const vvrix_motion& motion, const Block& block);
    void predict_subblock_temporal(const Block& block);
    void predict_gpm(const vvrix_coding_unit& cu, const Block& block);
    void predict_affine(const vvrix_coding_unit& cu, const Block& block);
    void predict_affine_luma(const vvrix_coding_unit& cu, int list, const Block& block);

    void predict_with_bdof(const vvrix_mc_source (&sources)[2], const vvrix_motion& motion,
                           const Block& block);
    void predict_with_dmvr(const vvrix_motion& motion, const Block& block, bool bdof);
    vvrix_mv search_refinement(int x, int y, const Block& unit, int& cost);
    template <bool Chroma>
    vvrix_mc_source displace(vvrix_mc_source source, int x, int y, const Block& unit, vvrix_mv from,
                             vvrix_mv to, int list);

    const vvrix_ctu_context& mCtx;
    vvrix_dsp_inter mKernels;

    // Of the CU at hand.
    vvrix_ctu_samples *mLuma = nullptr, *mChroma = nullptr;
    const int8_t (*mLumaFilter)[8] = nullptr;
    const int8_t* mHalfSampleTaps = nullptr;
    int mShortcuts = 0;  // vvrix_simp::motion_level

    // By list, or by partition.
    PredBuffer mPred[2] = {};
    EdgeBuffer mLumaEdges[2] = {}, mChromaEdges[2] = {};
    alignas(32) int16_t mSearchAreas[2][(kMaxInterSize + 2 * kDmvrRange + 1) * kDmvrStride] = {};
    alignas(32) uint8_t mPadded[2][32 * kDmvrPadStride] = {};
};
