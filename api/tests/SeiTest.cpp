// What becomes of the messages that a publisher puts into the video.
#include <gmock/gmock.h>

#include <set>

#include "api/tests/TestHost.h"
#include "core/base/TesselLogCapture.h"
#include "core/base/TesselTime.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using namespace std::string_literals;
namespace notice = com::zq::qxm::notice;

constexpr uint8_t kUserData = 5, kForReportsOnly = 101;  // payload types
// In H.264 a payload of type 5 begins with a 16-byte identifier, and the text of a message follows
// it.
const std::string kUuid(16, 'u');

class Sei : public PlayerTest {
protected:
    Sei() { config.retryIntervalTimeMs = 30000; }  // a stall on a busy machine isn't retried

    struct Message {
        uint8_t type;
        std::string payload;
    };

    // Puts messages into each picture of a file that the origin serves from then on.
    void addFile(const std::string& name,
                 const std::function<std::vector<Message>(int picture, bool isKeyFrame)>& messagesOf) {
        // The body of an AVC tag has five bytes ahead of its units: one for frame type and codec,
        // one for the packet type, three for the composition time.
        constexpr size_t kVideoHeaderBytes = 5;
        test::FlvFile file = test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv"));
        int picture = 0;
        for (test::FlvTag& tag : file.tags) {
            // These tags hold no picture, so they get no message and no number: the first real
            // picture is number 0.
            if (tag.type != tag.kVideo || tag.isConfiguration() || tag.isEndOfSequence()) continue;
            for (const auto& [type, payload] : messagesOf(picture++, tag.isKeyFrame())) {
                // The unit is built by hand: the type byte 6 for SEI, the payload's type, its
                // size, the payload and the stop bit. A payload of 50 bytes makes a unit of 54.
                // Type and size take one byte each, so both must stay below 255, and nothing is
                // escaped, so the payload must hold no runs of zero bytes.
                const std::string unit =
                    "\x06"s + char(type) + static_cast<char>(payload.size()) + payload + "\x80";
                // Only the last of the four length bytes is filled, which limits a unit to 255
                // bytes. Each insertion goes to the same place, so a picture's later messages end
                // up ahead of its earlier ones and of the picture itself.
                tag.body.insert(kVideoHeaderBytes, "\0\0\0"s + static_cast<char>(unit.size()) + unit);
            }
        }
        origin.addFile(name, file.bytes());
    }

    // Hands the messages to the player as the engine would. Each has been dealt with on the
    // player's thread before the next one goes in, so their order is certain.
    void receive(std::initializer_list<const char*> messages) {
        for (const char* message : messages) engineSays(notice::kSei, 0, message);
    }
};

TEST_F(Sei, IsPassedOnOnlyWhenAsked) {
    playSample("{}", "h264_sei_json.flv");
    ASSERT_TRUE(await({"picture", "picture", "picture", "picture"}));
    // Four lines of pictures have come by now, so messages had time to arrive and their absence
    // means something.
    EXPECT_THAT(journal->lines("sei"), IsEmpty());

    player->stop();
    config.enableSei = true;
    playSample("{}", "h264_sei_json.flv");
    EXPECT_TRUE(await({"sei {"}));
    // The marker JSON ahead of the object is cut off before the host gets the message.
    engineSays(notice::kSei, 0, R"(JSON{"a":1})");
    EXPECT_TRUE(await({R"(sei {"a":1})"}));
}

TEST_F(Sei, ComesOnceAndInOneFormFromTheFirstPictureOn) {
    constexpr int64_t kSentBeforeMs = 1000;
    // The time stamp lies a second before the test's start, so the reported delay can't be below
    // 1000 ms, however fast the machine is.
    const auto sentMs = std::to_string(base::TesselTime::currentTimeMs() - kSentBeforeMs);
    std::set<std::string> keyFrames;
    addFile("numbered.flv", [&](int picture, bool isKeyFrame) {
        const std::string number = std::to_string(picture);
        // The set is complete before play starts, since addFile asks for the messages of the whole
        // file at once, on this thread.
        if (isKeyFrame) keyFrames.insert(number);
        return std::vector{Message{kUserData, kUuid + R"(JSON{"n":)" + number + "}"},
                           Message{kForReportsOnly, R"({"ts":)" + sentMs + "}"}};
    });
    config.enableSei = true;
    playSample("{}", "numbered.flv");
    ASSERT_TRUE(await({"video true", "sei", "sei", "sei", "sei", "sei"}));

    Lines numbers;
    for (const std::string& line : journal->lines("sei")) {
        // Each picture carries two messages, and the host must see only the numbered one: the time
        // stamp is for the report.
        EXPECT_THAT(line, MatchesRegex(R"(sei \{"n":[0-9]+\})"));
        // In a line such as sei {"n":12} nine characters stand before the number and one after it,
        // so 12 characters leave the two digits.
        numbers.push_back(line.substr(9, line.size() - 10));
    }
    // A viewer can begin only at a key frame, so the first number has to be one of theirs. A
    // higher one would mean that the first picture's message was lost.
    EXPECT_THAT(keyFrames, Contains(numbers[0]));
    EXPECT_EQ(std::set(numbers.begin(), numbers.end()).size(), numbers.size());
    EXPECT_GE(stopAndReport().getLong("first_sei_delay"), kSentBeforeMs);
}

TEST_F(Sei, OfTheFirstPictureBalancesTheSoundWhenThereIsSome) {
    addFile("loud.flv", [](int, bool isKeyFrame) {
        const Message loudness{kUserData, kUuid + R"({"loudness": {"sourceLuft": -21, "sourcePeak": -6}})"};
        // The bool is the vector's count: one message for a key frame, none for other pictures.
        return std::vector<Message>(isKeyFrame, loudness);
    });
    playSample(R"({"DecodeSEIEnabled": 1, "EnableAudioBalanceBySei": 1, "AudioBalanceTargetLuft": -16})",
               "loud.flv");
    // The order is the point: the loudness must be known after the preparation but before play is
    // announced, or the listener would hear a jump.
    ASSERT_TRUE(await({"Prepared", "loudness -21 -6 -16", "Playing"}));
    EXPECT_THAT(journal->lines("loudness"), SizeIs(1));
}

TEST_F(Sei, BalancesOnceByTheLoudness) {
    playSample(R"({"EnableAudioBalanceBySei": 1, "AudioBalanceTargetLuft": -16})");
    ASSERT_TRUE(await({"Playing"}));
    // The first message lacks a peak and is passed over, the second is complete and counts, and
    // the third comes too late because the balance is set once.
    for (const char* sei :
         {R"({"loudness": {"sourceLuft": -20}})", R"({"loudness": {"sourceLuft": -21, "sourcePeak": -6}})",
          R"({"loudness": {"sourceLuft": -22, "sourcePeak": -6}})"}) {
        engineSays(notice::kSei, 0, sei);
    }
    EXPECT_THAT(journal->lines("loudness"), ElementsAre("loudness -21 -6 -16"));
}

TEST_F(Sei, ThatIsNoTextGoesToItsOwnNotice) {
    addFile("binary.flv", [](int, bool) { return std::vector{Message{kUserData, kUuid + "abc"}}; });

    config.enableSei = true;
    playSample("{}", "binary.flv");
    ASSERT_TRUE(await({"picture", "picture"}));
    // The text abc is no JSON, so enableSei alone brings it to neither notice.
    EXPECT_THAT(journal->lines("binary"), IsEmpty());

    player->stop();
    config.enableBinarySei = true;
    playSample("{}", "binary.flv");
    EXPECT_TRUE(await({"binary sei abc"}));
    // Only beginnings are compared, so the line "binary sei abc" doesn't count here.
    EXPECT_THAT(journal->lines("sei"), IsEmpty());
}

TEST_F(Sei, OfAThirdPublisherBalancesTowardsTheHostsTarget) {
    player->setProperty("SarnexKeySetVolumeBalanceTargetLUFS", -14.0f);
    playSample(
        R"({"ThirdPubAudioBalanceEnable": 1, "EnableExternalAETargetLufs": 1, "AudioBalanceTargetLuft": -16,
                   "EnableOnlyAudioBalanceBySei": 1, "AudioBalanceEffectType": 2})");
    ASSERT_TRUE(await({"Playing"}));
    receive({R"({"audio_loudness": {"integrated_source_loudness": -20, "integrated_source_peak": -3}})"});
    // The notice carries the -16 of the stream's settings, while the host's -14 shows up in the
    // report below.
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
    // From -20 to -20.5 is half a decibel and changes nothing, while -21.5 is 1.5 away from the
    // level in use and is taken. The comparison is with the last level taken, not the last one
    // received.
    receive({R"({"loudness": {"windowLoudness": -20, "windowPeak": -6}})",
             R"({"loudness": {"windowLoudness": -20.5}})",
             R"({"audio_loudness": {"windowLoudness": -21.5, "windowPeak": -6}})"});
    player->setProperty("SarnexKeySetAudioLoudnessStrategy3ExternalConfig", R"({"enable": false})");
    // The host has switched the strategy off, so even a step of 8.5 decibels leaves no trace.
    receive({R"({"loudness": {"windowLoudness": -30, "windowPeak": -6}})"});

    EXPECT_THAT(journal->lines("loudness"), ElementsAre("loudness -20 -6 -16", "loudness -21.5 -6 -16"));
    Lines changes = log.take();
    // The capture also holds the log's other lines, so only the changes of the window's loudness
    // are kept for the comparison.
    std::erase_if(changes,
                  [](const std::string& line) { return line.find("set windowLoudness") == line.npos; });
    EXPECT_THAT(changes, ElementsAre(EndsWith("-20.00000"), EndsWith("-21.50000")));
}

TEST_F(Sei, OfACallSuspendsTheBalanceUntilAnotherSourceSpeaks) {
    playSample(R"({"EnableSkipAudioBalanceInLink": 1})");
    ASSERT_TRUE(await({"Playing"}));
    base::TesselLogCapture log;
    // The second message names no source, so it must not end the suspension that the first one
    // began.
    receive({R"({"source": "QxPlovik", "app_data": {}})", R"({"a": 1})"});
    EXPECT_THAT(log.take(), AllOf(Contains(EndsWith("skip audio balance by sei")),
                                  Not(Contains(EndsWith("resume audio balance by sei")))));
    receive({R"({"source": "other"})"});
    EXPECT_THAT(log.take(), Contains(EndsWith("resume audio balance by sei")));
}

}  // namespace
}  // namespace tesselplayer::orvane
