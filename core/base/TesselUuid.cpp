#include "core/base/TesselUuid.h"

#include <cinttypes>
#include <cstdio>

#include "core/base/TesselRandomEngine.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

TesselUuid TesselUuid::generate() {
    auto& random = TesselUtils::randomEngine();
    TesselUuid uuid;
    uuid.timeLow = random();
    uuid.timeMid = static_cast<uint16_t>(random());
    uuid.timeHiAndVersion = static_cast<uint16_t>((random() & 0x0FFF) | 0x4000);
    uuid.clockSeq = static_cast<uint16_t>((random() & 0x3FFF) | 0x8000);
    const uint64_t high = random();
    uuid.node = (high << 32 | random()) & 0xFFFF'FFFF'FFFF;
    return uuid;
}

std::string TesselUuid::toString(const std::string& separator) const {
    const auto hex = [](uint64_t value, int digits) {
        char text[17];
        std::snprintf(text, sizeof text, "%0*" PRIx64, digits, value);
        return std::string(text);
    };
    return hex(timeLow, 8) + separator + hex(timeMid, 4) + separator + hex(timeHiAndVersion, 4) + separator +
           hex(clockSeq, 4) + separator + hex(node, 12);
}

}  // namespace tesselplayer::base
