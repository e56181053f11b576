// Engine settings that hold for the whole process whatever a player configures.
#pragma once

#include <cstdint>

namespace com::zq::qxm {

class AVConfig {
public:
    // Keys 49001 to 49099; any other key answers the default.
    static int32_t getGlobalInt(int32_t key, int32_t defaultValue);
    // A value below the present one is ignored, except that 1 always resets the entry.
    static void setGlobalInt(int32_t key, int32_t value);
};

}  // namespace com::zq::qxm
