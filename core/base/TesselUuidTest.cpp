#include "core/base/TesselUuid.h"

#include <gmock/gmock.h>

namespace tesselplayer::base {
namespace {

using ::testing::MatchesRegex;

TEST(Uuid, HasTheFormOfVersion4) {
    const TesselUuid uuid = TesselUuid::generate();
    EXPECT_THAT(uuid.toString("-"),
                MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    EXPECT_THAT(uuid.toString(""), MatchesRegex("[0-9a-f]{32}"));
    EXPECT_NE(uuid.toString(""), TesselUuid::generate().toString(""));
    EXPECT_EQ((TesselUuid{1, 2, 3, 4, 5}).toString(""), "00000001000200030004000000000005");
}

}  // namespace
}  // namespace tesselplayer::base
