// The level of the last ten audio frames, for a host that asks now and then.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>

#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm {

// One thread records, any thread may ask.
class LevelRing {
public:
    static constexpr int32_t kSilenceDb = -91;

    // Takes as many values of the first plane as the first frame had samples; 16-bit and float frames only.
    void record(AVBuffer& frame);

    // In dB of full scale, so 0 or less; 0 before the first frame. Frames not yet seen count as silent.
    int32_t computeLevelDb() const;

private:
    static constexpr size_t kFrames = 10;

    mutable std::mutex mMutex;  // guards the members below
    size_t mValuesPerFrame = 0;
    std::array<uint64_t, kFrames> mSquareSums{};  // of each frame's values, as 16-bit numbers
    size_t mNext = 0;
};

}  // namespace com::zq::qxm
