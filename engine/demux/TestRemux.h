// Makes files for tests: the tracks of a sample in another container, cut and moved in time.
#pragma once

#include <cstdint>
#include <string>

namespace com::zq::qxm::player {

struct Remux {
    struct Part {
        int64_t fromMs = INT64_MIN, toMs = INT64_MAX;
    };

    std::string format;  // as the media library names it
    std::string options = {};
    int64_t offsetMs = 0;
    Part pictures = {}, sound = {};  // of the sample's time, without the offset
};

void remux(const std::string& sample, const std::string& path, const Remux& remux);

}  // namespace com::zq::qxm::player
