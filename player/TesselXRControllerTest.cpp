#include "player/TesselXRController.h"

#include <gtest/gtest.h>

namespace tesselplayer::module {
namespace {

TEST(XRController, KeepsWhatALaterUpdateLeavesUnset) {
    TesselXRController controller;
    orvane::OrvaneEffectParamsPanorama first, second;
    first.directMode = 2;
    first.touchScaleMax = 3;
    first.spaceOrientationPitch = -998;
    second.sensorStartPos = 1;
    second.spaceOrientationPitch = -999;

    controller.updateWithExternalParams(first);
    const auto& render = controller.updateWithExternalParams(second);
    EXPECT_EQ(render.directMode, 2);
    EXPECT_EQ(render.sensorStartPos, 1);
    EXPECT_EQ(render.touchScaleMax, 3);
    EXPECT_EQ(render.spaceOrientationPitch, -998);
}

}  // namespace
}  // namespace tesselplayer::module
