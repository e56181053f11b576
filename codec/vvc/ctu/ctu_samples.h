// The samples of the CTU at hand, with the row above it and a few columns left of it.
#pragma once

#include <cstdint>

#include "codec/vvc/ctu/coding_unit.h"
#include "codec/vvc/dsp/work_area.h"

class vvrix_ctu_samples {
public:
    static constexpr int kLeftColumns = 4;
    static constexpr int kRowAboveExcess = 64;  // how far that row reaches beyond the CTU, in luma samples

    // In the samples of the component.
    uint8_t* at(int component, int x, int y) { return mSamples + kOrigins[component] + y * kWorkStride + x; }

    // Of a block whose position counts luma samples.
    uint8_t* luma(const vvrix_area& area) { return at(kLuma, area.x, area.y); }
    uint8_t* cb(const vvrix_area& area) { return at(kCb, area.x / 2, area.y / 2); }

private:
    static constexpr int kSpareRows = 10;  // for what kernels write below a block
    static constexpr int kLumaRows = 1 + VVRIX_MAX_CTB_SIZE + kSpareRows;
    static constexpr int kChromaRows = 1 + VVRIX_MAX_CTB_SIZE / 2 + kSpareRows;
    static constexpr int kCbOrigin = (kLumaRows + 1) * kWorkStride + 16;
    static constexpr int kOrigins[3] = {kWorkStride + 32, kCbOrigin, kCbOrigin + kWorkCrOffset};
    static_assert(32 + VVRIX_MAX_CTB_SIZE + kRowAboveExcess <= kWorkStride);

    alignas(64) uint8_t mSamples[(kLumaRows + kChromaRows) * kWorkStride] = {};
};
