// Intra prediction of blocks in the CTU's samples (H.266 8.4.5.2).
#pragma once

#include "codec/vvc/ctu/coding_unit.h"
#include "codec/vvc/ctu/ctu_samples.h"
#include "codec/vvc/dsp/intra.h"

class vvrix_intra_predictor {
public:
    vvrix_intra_predictor(vvrix_ctu_samples& samples, const vvrix_cpu_info& cpu);

    // The area is a transform unit of the CU, or a group of narrow sub-partitions that is 4 samples wide. A
    // CU that is not intra is predicted with the planar mode.
    void predict_luma(const vvrix_coding_unit& cu, const vvrix_area& area);
    // Both planes. CCLM needs the luma of the area reconstructed.
    void predict_chroma(const vvrix_coding_unit& cu, const vvrix_area& area, bool collocated_luma);

private:
    struct Block;

    // The reference samples along one side, from the corner of their line on.
    class Side {
    public:
        uint8_t* samples() { return mSamples + kProjected; }
        void copy_row(const uint8_t* corner, int count);
        void repeat_last(int count, int length);
        void project(const uint8_t* other, int count, int inverse_angle, int limit);

    private:
        static constexpr int kProjected = 64, kPiece = 32;
        static constexpr int kRepeated = 40;  // how far beyond the references the widest angles reach

        alignas(32) uint8_t mSamples[kProjected + 128 + kRepeated + 2 * kPiece] = {};
    };

    void gather_references(const Block& block, const uint8_t* dst, int left_length);
    void predict(const Block& block, int planes);
    void predict_mip(const vvrix_coding_unit& cu, const Block& block);
    void predict_cclm(const vvrix_area& area, const Block& block, bool collocated);

    vvrix_ctu_samples& mSamples;
    vvrix_dsp_intra mKernels;
    Side mTop, mLeft, mSmoothTop, mSmoothLeft;
};
