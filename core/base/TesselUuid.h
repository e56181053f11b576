// Version-4 random identifiers (RFC 4122) that name sessions and installations in reports.
#pragma once

#include <cstdint>
#include <string>

namespace tesselplayer::base {

struct TesselUuid {
    uint32_t timeLow = 0;
    uint16_t timeMid = 0;
    uint16_t timeHiAndVersion = 0;
    uint16_t clockSeq = 0;
    uint64_t node = 0;  // 48 bits

    static TesselUuid generate();
    std::string toString(const std::string& separator) const;  // 32 lower-case digits in groups of 8-4-4-4-12
};

}  // namespace tesselplayer::base
