// A source of random numbers that threads may share. Works with the distributions of <random>.
#pragma once

#include <cstdint>
#include <mutex>
#include <random>

namespace tesselplayer::base {

class TesselRandomEngine {
public:
    using result_type = uint32_t;

    TesselRandomEngine();

    static constexpr result_type min() { return std::mt19937::min(); }
    static constexpr result_type max() { return std::mt19937::max(); }
    result_type operator()();

private:
    std::mutex mMutex;
    std::mt19937 mEngine;
};

}  // namespace tesselplayer::base
