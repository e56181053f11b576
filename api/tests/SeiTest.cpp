// What becomes of the messages that a publisher puts into the video.
#include <gmock/gmock.h>

#include "api/tests/TestHost.h"
#include "core/base/TesselLogCapture.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using namespace std::string_literals;
namespace notice = com::zq::qxm::notice;

class Sei : public PlayerTest {
protected:
    Sei() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried

    void receive(std::initializer_list<const char*> messages) {
        for (const char* message : messages) engineSays(notice::kSei, 0, message);
    }
};

TEST_F(Sei, IsPassedOnOnlyWhenAsked) {
    playSample("{}", "h264_sei_json.flv");
    ASSERT_TRUE(await({"picture", "picture", "picture", "picture"}));
    EXPECT_THAT(journal->lines("sei"), IsEmpty());

    player->stop();
    config.enableSei = true;
    playSample("{}", "h264_sei_json.flv");
    EXPECT_TRUE(await({"sei {"}));
    engineSays(notice::kSei, 0, R"(JSON{"a":1})");
    EXPECT_TRUE(await({R"(sei {"a":1})"}));
}

TEST_F(Sei, BalancesOnceByTheLoudness) {
    playSample(R"({"EnableAudioBalanceBySei": 1, "AudioBalanceTargetLuft": -16})");
    ASSERT_TRUE(await({"Playing"}));
    for (const char* sei :
         {R"({"loudness": {"sourceLuft": -20}})", R"({"loudness": {"sourceLuft": -21, "sourcePeak": -6}})",
          R"({"loudness": {"sourceLuft": -22, "sourcePeak": -6}})"}) {
        engineSays(notice::kSei, 0, sei);
    }
    EXPECT_THAT(journal->lines("loudness"), ElementsAre("loudness -21 -6 -16"));
}

TEST_F(Sei, ThatIsNoTextGoesToItsOwnNotice) {
    constexpr size_t kVideoHeaderBytes = 5;
    const std::string userData = "\x06\x05\x13" + std::string(16, 'u') + "abc\x80";
    test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
    for (test::FlvTag& tag : file.tags) {
        if (tag.type == tag.kVideo && !tag.isConfiguration() && !tag.isEndOfSequence())
            tag.body.insert(kVideoHeaderBytes, "\0\0\0"s + static_cast<char>(userData.size()) + userData);
    }
    origin.addFile("binary.flv", file.bytes());

    config.enableSei = true;
    playSample("{}", "binary.flv");
    ASSERT_TRUE(await({"picture", "picture"}));
    EXPECT_THAT(journal->lines("binary"), IsEmpty());

    player->stop();
    config.enableBinarySei = true;
    playSample("{}", "binary.flv");
    EXPECT_TRUE(await({"binary sei abc"}));
    EXPECT_THAT(journal->lines("sei"), IsEmpty());
}

TEST_F(Sei, OfAThirdPublisherBalancesTowardsTheHostsTarget) {
    player->setProperty("SarnexKeySetVolumeBalanceTargetLUFS", -14.0f);
    playSample(
        R"({"ThirdPubAudioBalanceEnable": 1, "EnableExternalAETargetLufs": 1, "AudioBalanceTargetLuft": -16,
                   "EnableOnlyAudioBalanceBySei": 1, "AudioBalanceEffectType": 2})");
    ASSERT_TRUE(await({"Playing"}));
    receive({R"({"audio_loudness": {"integrated_source_loudness": -20, "integrated_source_peak": -3}})"});
    EXPECT_THAT(journal->lines("loudness"), ElementsAre("loudness -20 -3 -16"));

    stopAndReport();
    const Json playing = journal->events("playing").back();
    EXPECT_EQ(playing.getInt("volume_balance_effect_type"), 4);
    EXPECT_EQ(playing.getFloat("volume_balance_target_lufs"), -14);
}

TEST_F(Sei, MovesTheThirdStrategyOnlyByMoreThanADecibel) {
    playSample(R"({"EnableAudioLoudnessStrategy3": 1, "AudioBalanceTargetLuft": -16})");
    ASSERT_TRUE(await({"Playing"}));
    base::TesselLogCapture log;
    receive({R"({"loudness": {"windowLoudness": -20, "windowPeak": -6}})",
             R"({"loudness": {"windowLoudness": -20.5}})",
             R"({"audio_loudness": {"windowLoudness": -21.5, "windowPeak": -6}})"});
    player->setProperty("SarnexKeySetAudioLoudnessStrategy3ExternalConfig", R"({"enable": false})");
    receive({R"({"loudness": {"windowLoudness": -30, "windowPeak": -6}})"});

    EXPECT_THAT(journal->lines("loudness"), ElementsAre("loudness -20 -6 -16", "loudness -21.5 -6 -16"));
    Lines changes = log.take();
    std::erase_if(changes,
                  [](const std::string& line) { return line.find("set windowLoudness") == line.npos; });
    EXPECT_THAT(changes, ElementsAre(EndsWith("-20.00000"), EndsWith("-21.50000")));
}

TEST_F(Sei, OfACallSuspendsTheBalanceUntilAnotherSourceSpeaks) {
    playSample(R"({"EnableSkipAudioBalanceInLink": 1})");
    ASSERT_TRUE(await({"Playing"}));
    base::TesselLogCapture log;
    receive({R"({"source": "QxPlovik", "app_data": {}})", R"({"a": 1})"});
    EXPECT_THAT(log.take(), AllOf(Contains(EndsWith("skip audio balance by sei")),
                                  Not(Contains(EndsWith("resume audio balance by sei")))));
    receive({R"({"source": "other"})"});
    EXPECT_THAT(log.take(), Contains(EndsWith("resume audio balance by sei")));
}

}  // namespace
}  // namespace tesselplayer::orvane
