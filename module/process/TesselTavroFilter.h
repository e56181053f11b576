// Whether anything speaks against the real-time format for the current resolution and line.
#pragma once

#include <cstdint>

namespace tesselplayer::module {

class TesselConfig;

struct TesselTavroFilter {
    enum Verdict : int32_t {
        kAllowed = 0,
        kNetworkNotSmooth = -312,
        kCodecForbidden = -313,
        kFreeFlow = -315,
        kNotConfigured = -316,
        kNoUrl = -317,
        kQosConstraint = -319,
        kFatalErrorHappened = -321,
    };

    static Verdict process(TesselConfig& config);    // on the player's thread; only reads
    static int32_t toFallbackType(Verdict verdict);  // its number in the reports
};

}  // namespace tesselplayer::module
