/*
 * Walks one registry through the conditions that make a player silent (mute, zero volume, not
 * playing), then checks the shared instance. Both tests unregister what they registered while
 * allSilent() matters, as the registry holds bare pointers.
 */
#include "runtime/engine/PlayerRegistry.h"

#include <gtest/gtest.h>

namespace com::zq::qxm::player {
namespace {

struct Player : PlayerRegistry::Player {
    int playbackState() override { return state; }
    int state = 0;
};

TEST(PlayerRegistry, KnowsWhenAllAreSilent) {
    PlayerRegistry registry;
    Player first, second;
    EXPECT_EQ(registry.registerPlayer(nullptr, 0), -1);
    EXPECT_FALSE(registry.allSilent());
    const int32_t id = registry.registerPlayer(&first, 1);
    EXPECT_TRUE(registry.allSilent());
    const int32_t other = registry.registerPlayer(&second, 0);
    EXPECT_FALSE(registry.allSilent());
    registry.setVolume(other, 0, 0);
    EXPECT_TRUE(registry.allSilent());
    // Volume was never set for this player, so the initial 100 makes it audible once unmuted.
    registry.setMuted(id, 0);
    EXPECT_FALSE(registry.allSilent());
    first.state = -1;
    EXPECT_TRUE(registry.allSilent());
    registry.unregisterPlayer(id);
    registry.unregisterPlayer(other);
    EXPECT_FALSE(registry.allSilent());
    // Ids count up and aren't reused after unregistering.
    EXPECT_NE(registry.registerPlayer(&first, 0), id);
}

TEST(PlayerRegistry, ProcessWideOneTakesPlayers) {
    Player player;
    const int32_t id = PlayerRegistry::instance().registerPlayer(&player, 1);
    EXPECT_TRUE(PlayerRegistry::instance().allSilent());
    PlayerRegistry::instance().unregisterPlayer(id);
    // Holds only while nothing else in the test process is registered.
    EXPECT_FALSE(PlayerRegistry::instance().allSilent());
}

}  // namespace
}  // namespace com::zq::qxm::player
