// What passes between the facade and the engine's player without a host seeing it at once.
#include "engine/front/PlayerImpl.h"

#include <gtest/gtest.h>

namespace nimbrel::qxplayer {
namespace {

namespace key = com::zq::qxm::key;
using com::zq::plinthkit::makeRef;

// Every test must call create() before it ends, because the destructor releases through impl
// without a null check.
class PlayerBehindTheFacade : public testing::Test {
protected:
    ~PlayerBehindTheFacade() override { impl->release(false); }

    // The player is made from config as it stands at this moment, so a test has to write its host
    // values first. The weak pointer is empty: no facade stands in front of this PlayerImpl.
    void create() {
        const auto client = makeRef<CppClientWeak>(com::zq::plinthkit::WeakPtr<QxFlexPlayer>(),
                                                   std::make_unique<FakeForward>());
        impl = makeRef<PlayerImpl>(config, client, nullptr);
    }

    const RefPtr<OnceConfigImpl> config = makeRef<OnceConfigImpl>();
    RefPtr<PlayerImpl> impl;
};

// The values 2, 0.25, 3 and 12 go in under the host's keys and must come out of the panel
// unchanged under the engine's.
TEST_F(PlayerBehindTheFacade, TheChannelExpansionGetsTheHostsValuesUnderItsOwnKeys) {
    config->setIntValue(option::kAudioLeftRmsBigger, 2);
    config->floats = {{option::kAudioChannelExpandMixRatio, 0.25f},
                      {option::kAudioChannelExpandCalculateTime, 3.0f},
                      {option::kAudioChannelExpandLeftRightDiff, 12.0f}};
    create();
    const auto& panel = impl->player()->panel();
    EXPECT_EQ(panel.config().getIntValue(option::kChannelExpandSide, 0), 2);
    EXPECT_EQ(panel.floatField(option::kChannelExpandRatio), 0.25f);
    EXPECT_EQ(panel.floatField(key::kChannelExpandAnalysisTime), 3);
    EXPECT_EQ(panel.floatField(key::kChannelExpandLevelDiff), 12);
}

TEST_F(PlayerBehindTheFacade, OnlyAVoiceEventThatEndsTheSoundPauses) {
    create();
    const struct {
        int32_t event, reported;
        bool pauses;
    } cases[] = {{3, 3, false}, {2, 0x10002, true}};
    for (const auto& c : cases) {
        int32_t code = c.event;
        impl->handleNotify(notice::kVoiceEvent, code);
        EXPECT_EQ(code, c.reported);
        // The bool is compared as a number: 1 is expected after the pausing event, 0 after the
        // other.
        EXPECT_EQ(impl->player()->getIntValue(key::kPlayState, -1), c.pauses);
    }
}

TEST_F(PlayerBehindTheFacade, TheEnginesTextsAreJoinedInTheLogMetric) {
    create();
    constexpr int kError = 1, kNote = 2;
    // The second argument picks a slot for notes: "second" replaces "replaced" in slot 1, and slot
    // 1 is printed ahead of slot 0. Errors are appended to each other instead and lead the text.
    impl->onMetricsUpdate(kNote, 0, "last");
    impl->onMetricsUpdate(kNote, 1, "replaced");
    impl->onMetricsUpdate(kNote, 1, "second");
    impl->onMetricsUpdate(kError, 0, "one ");
    impl->onMetricsUpdate(kError, 0, "two");
    EXPECT_EQ(impl->query().metrics().getStringValue(option::kPlayLogInfo).toStdString(),
              "one two\nsecond\nlast\n");
}

}  // namespace
}  // namespace nimbrel::qxplayer
