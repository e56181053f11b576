#include "module/stream/TesselStreamChoice.h"

#include <gtest/gtest.h>

namespace tesselplayer::module {
namespace {

TEST(StreamChoice, NamesReadBack) {
    for (int32_t value = -1; value <= 11; ++value) {
        SCOPED_TRACE(value);
        const auto resolution = static_cast<TesselResolution>(value);
        const bool isResolution = value >= 1 && value <= 9;
        EXPECT_EQ(resolutionFromString(resolutionToString(resolution)),
                  isResolution ? resolution : TesselResolution::NONE);

        const auto format = static_cast<TesselFormat>(value);
        const bool isFormat = value >= 1 && value <= 9 && format != TesselFormat::BREVAN;
        EXPECT_EQ(formatFromString(formatToString(format)), isFormat ? format : TesselFormat::NONE);

        const auto protocol = static_cast<TesselProtocol>(value);
        const bool isProtocol = value >= 1 && value <= 10;
        EXPECT_EQ(protocolFromString(protocolToString(protocol)),
                  isProtocol ? protocol : TesselProtocol::TCP);
    }
    EXPECT_STREQ(resolutionToString(static_cast<TesselResolution>(6)), "sd");
    EXPECT_STREQ(formatToString(TesselFormat::BREVAN), "brevan");
    EXPECT_EQ(resolutionFromString("HD"), TesselResolution::NONE);
    EXPECT_EQ(protocolFromString(""), TesselProtocol::NONE);
}

}  // namespace
}  // namespace tesselplayer::module
