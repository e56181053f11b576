// What a caller of the facade sees of its commands.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <list>
#include <thread>

#include "engine/front/TestPlay.h"
#include "tests/support/LiveOrigin.h"

namespace nimbrel::qxplayer {
namespace {

using namespace notice;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// The numbers in the tests belong to this sample: it lasts 10080 ms, measures 640 by 360 and has a
// key frame at 6080 ms. Another sample would need them changed.
const std::string kFile = mediaPath("h264_aac.flv");

// The first second of the sample.
std::string shortFile() {
    // Cuts by the tags' own time, so a tag at 999 ms stays and one at 1000 ms goes. The result
    // lives only in memory, which is why the tests that want a quick end serve it through a
    // LiveOrigin.
    test::FlvFile file = test::FlvFile::parse(test::readFile(kFile));
    std::erase_if(file.tags, [](const test::FlvTag& tag) { return tag.timeMs >= 1000; });
    return file.bytes();
}

// Only time can show that nothing happens.
void letTimePass() { std::this_thread::sleep_for(300ms); }

// The pipeline starts in stages by default, and in one step on request.
class BothStarts : public testing::TestWithParam<int> {
protected:
    // The map comes by value and the start mode is written last, so the parameter wins over a mode
    // that the caller has put in.
    TestOptions options(TestOptions more = {}) const {
        more[option::kStagedStartMode] = GetParam();
        return more;
    }
};
// Runs each TEST_P of this suite twice, with 3 for the staged start and with 0 for the start in
// one step.
INSTANTIATE_TEST_SUITE_P(Facade, BothStarts, testing::Values(3, 0));

TEST_P(BothStarts, OpensPreparesAndStarts) {
    TestPlay play(kFile, options());
    play.start();
    // Both are awaited before the record is taken, as either may come last. For the same reason
    // the order below leaves its last two places open.
    ASSERT_TRUE(play.await(kVideoRenderStart) && play.await(kAudioRenderStart));
    const TestPlay::Record record = play.record();
    EXPECT_THAT(
        record.order({kPlayerOpened, kPrepared, kPlayerStarted, kVideoRenderStart, kAudioRenderStart}),
        ElementsAre(kPlayerOpened, kPrepared, kPlayerStarted, testing::_, testing::_));
    EXPECT_THAT(record.codes(kPrepared), ElementsAre(10080));
    // The code packs both sides into one number, the width in the low 16 bits and the height above
    // them: 640 + 360 * 65536 = 23593600.
    EXPECT_THAT(record.codes(kVideoSizeChanged), ElementsAre(640 + (360 << 16)));
    EXPECT_EQ(play->getDuration(), 10080);
    EXPECT_TRUE(play->isPlaying());
}

// The first pause is given right after play(), before the file is open, and the second in the
// middle of playing. Both must hold the position until play() is called again.
TEST_P(BothStarts, APauseHoldsThePositionEvenBeforeItPlays) {
    TestPlay play(kFile, options());
    play.start()->pause();
    ASSERT_TRUE(play.await(kPrepared));
    // The round is also the count of kPlayerReadyToPlay to wait for: the first play() after a
    // pause must bring the first notice, the next one the second.
    for (const size_t round : {1, 2}) {
        ASSERT_TRUE(eventually([&] { return !play->isPlaying(); }));
        // The first wait lets whatever was still under way settle before the position is read. The
        // second gives a running clock the time to betray itself, as the two readings must be
        // equal.
        letTimePass();
        const int64_t positionMs = play->getCurrentPosition();
        letTimePass();
        EXPECT_EQ(play->getCurrentPosition(), positionMs);
        EXPECT_FALSE(play->isPlaying());

        play->play();
        EXPECT_TRUE(play.await(kPlayerReadyToPlay, round));
        // The position has to move on by more than 200 ms, so one last update of a standing clock
        // would not pass.
        EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() > positionMs + 200; }));
        EXPECT_TRUE(play->isPlaying());
        play->pause();
    }
}

TEST_P(BothStarts, ACompletedFileCanBePlayedAgain) {
    test::LiveOrigin origin;
    origin.addFile("short.flv", shortFile());
    TestPlay play(origin.url("/file/short.flv"), options());
    ASSERT_TRUE(play.start().await(kPlayCompleted));
    EXPECT_FALSE(play->isPlaying());
    play->play();
    // The count includes the completion of the first round, so 2 means that the second has ended
    // as well.
    ASSERT_TRUE(play.await(kPlayCompleted, 2));
    // The second round brings kPlayerReadyToPlay in place of another kPlayerStarted: a host sees
    // the start only once for a player that plays twice.
    EXPECT_THAT(play.record().order({kPlayerStarted, kPlayerStopped, kPlayCompleted, kPlayerReadyToPlay}),
                ElementsAre(kPlayerStarted, kPlayerStopped, kPlayCompleted, kPlayerReadyToPlay,
                            kPlayerStopped, kPlayCompleted));
}

// Both players open the same file, and only kVodPlayer makes one of them treat it as live. After
// prepare() the film shows its first picture without sound, while the live one stays dark until
// play().
TEST(Facade, PrepareAloneShowsAPictureOnDemandAndNothingLive) {
    TestPlay onDemand(kFile), live(kFile, {{option::kVodPlayer, 0}});
    for (TestPlay* play : {&onDemand, &live}) (*play)->prepare();
    // The live player has no picture to wait for, so kPrepared is the last thing it can be asked
    // for. The pause that follows gives a picture or sound that should not come the time to show
    // up.
    ASSERT_TRUE(onDemand.await(kVideoRenderStart) && live.await(kPrepared));
    letTimePass();
    EXPECT_THAT(onDemand.record().order({kVideoRenderStart, kAudioRenderStart}),
                ElementsAre(kVideoRenderStart));
    EXPECT_THAT(live.record().order({kVideoRenderStart, kAudioRenderStart}), IsEmpty());
    for (TestPlay* play : {&onDemand, &live}) {
        EXPECT_FALSE((*play)->isPlaying());
        (*play)->play();
        EXPECT_TRUE(play->await(kAudioRenderStart) && play->awaitMorePictures(2));
    }
}

TEST(Facade, EveryFailureReachesTheListenerOnce) {
    test::LiveOrigin origin, refusing, untrusted({.tls = true});
    origin.setAnswer("/forbidden", {.status = 403});
    // The connection is accepted and kept open without an answer, so only the network timeout can
    // end the wait. The case sets it to 300000 microseconds, which is 0.3 s.
    origin.setAnswer("/silent", {.staysOpen = true});
    origin.addFile("text.flv", std::string(5000, 'x'));
    refusing.setRefusing(true);
    // Each address fails at a different step, from the check of the address itself to the choice
    // of decoders. "a.flv" has 5 bytes, one short of the minimum, and counts as no address at all.
    // The last case opens a good file but has both tracks closed, so nothing is left to decode.
    const struct {
        std::string url;
        int64_t error;
        TestOptions options = {};
    } cases[] = {
        {"", error::kUrlIsNull},
        {"a.flv", error::kUrlIsNull},
        {"mem://stream", error::kProtocolNotFound},
        {origin.url("/file/missing.flv"), error::kHttpNotFound},
        {origin.url("/forbidden.flv"), error::kHttpForbidden},
        {origin.url("/file/text.flv"), error::kInvalidData},
        {origin.url("/silent.flv"), error::kReadTimeout, {{option::kNetworkTimeoutMicroseconds, 300000}}},
        {refusing.url("/live/h264_aac.flv"), error::kSendFailed},
        {untrusted.url("/live/h264_aac.flv"), error::kSendFailed},
        {kFile, error::kSettingDecoderFailed, {{option::kForceCloseAudio, 1}, {option::kForceCloseVideo, 1}}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.url);
        TestPlay play(c.url, c.options);
        ASSERT_TRUE(play.start().await(kError));
        // The record is read only after the release has been reported. An error told twice would
        // be in it by then, and ElementsAre with a single code would fail.
        play->release();
        ASSERT_TRUE(play.awaitReleased());
        EXPECT_THAT(play.record().codes(kError), ElementsAre(c.error));
        // The comparison gives 1 or 0, which is the count itself: kPlayerOpened comes once even
        // where opening fails later, but not where the address is turned down.
        EXPECT_EQ(play.record().count(kPlayerOpened), c.error != error::kUrlIsNull);
    }
}

// Covers four ways to a second try: after an empty address and after a file without contents, each
// from inside the error notice and from the test's thread some time later.
TEST(Facade, PlaysAfterAFailedStart) {
    test::LiveOrigin origin;
    const std::string missing = origin.url("/file/later.flv");
    for (const std::string& url : {std::string(), missing}) {
        for (const bool atOnce : {false, true}) {
            SCOPED_TRACE(url + (atOnce ? " from inside the notice" : ""));
            // Empties the file that the round before has filled. Otherwise the first try would
            // succeed and the kError awaited below would not come.
            origin.addFile("later.flv", "");
            const auto again = [&](QxFlexPlayer& player) {
                origin.addFile("later.flv", shortFile());
                player.setDataSource(String::fromStd(missing));
                player.play();
            };
            // The commands are given while the listener is still being called, so the facade must
            // accept a new address and play() in the middle of reporting the failure.
            TestPlay play(url, TestOptions(), [&](QxFlexPlayer& player, int32_t what) {
                if (atOnce && what == kError) again(player);
            });
            play->play();
            ASSERT_TRUE(play.await(kError));
            if (!atOnce) {
                // Lets the failed play wind down first, so this branch tests a start from rest and
                // not one that overlaps the failure.
                letTimePass();
                again(*play.player());
            }
            EXPECT_TRUE(eventually([&] { return play.record().count(kPlayCompleted) > 0; }));
        }
    }
}

TEST(Facade, PlaysInSoftwareWhereTheHostInsistsOnHardware) {
    TestPlay play(kFile, liveOptions({{option::kEnableFallbackSwDec, 0}}));
    EXPECT_TRUE(play.start().awaitMorePictures(2));
}

TEST(Facade, PicturesThatEndInAnErrorAreAFailureAlthoughTheSoundEndsWell) {
    test::FlvFile file = test::FlvFile::parse(shortFile());
    // In an FLV video tag these are the frame type with the codec, the packet type and three bytes
    // of composition time. They stay as they are, so the tag is still read as a picture and only
    // the decoder meets the damage.
    constexpr size_t kVideoHeaderBytes = 5;
    for (test::FlvTag& tag : file.tags) {
        // The configuration is spared so that the decoder can be set up. The failure then comes
        // from the pictures and not from the setup.
        if (tag.type == test::FlvTag::kVideo && !tag.isConfiguration())
            std::fill(tag.body.begin() + kVideoHeaderBytes, tag.body.end(), '\xFF');
    }
    test::LiveOrigin origin;
    origin.addFile("damaged.flv", file.bytes());
    TestPlay play(origin.url("/file/damaged.flv"));
    // The sound reaches its end without trouble, so the stop alone would look like success. The
    // error has to be told all the same, and only once.
    ASSERT_TRUE(play.start().await(kPlayerStopped));
    EXPECT_THAT(play.record().codes(kError), ElementsAre(error::kVideoDecodeFailed));
}

TEST(Facade, PicturesWithoutAConfigurationAreAFailureAlthoughTheSoundPlays) {
    test::LiveOrigin origin;
    for (const char* name : {"h264_aac.flv", "hevc_aac_codec_id_12.flv"}) {
        SCOPED_TRACE(name);
        test::FlvFile file = test::FlvFile::parse(test::readFile(mediaPath(name)));
        // Only the configuration of the pictures goes. That of the sound stays, so the sound can
        // play while no picture can be decoded. The two samples take the same path with H.264 and
        // with H.265.
        std::erase_if(file.tags, [](const test::FlvTag& tag) {
            return tag.type == test::FlvTag::kVideo && tag.isConfiguration();
        });
        origin.addFile(name, file.bytes());
        TestPlay play(origin.url("/live/" + std::string(name)), liveOptions());
        ASSERT_TRUE(play.start().await(kPlayerStopped));
        EXPECT_THAT(play.record().codes(kError), ElementsAre(error::kVideoDecodeFailed));
    }
}

// In H.265 all pictures fail that refer to a lost one.
TEST(Facade, ALiveStreamIsGivenUpWhereNoKeyFrameEndsALoss) {
    // What an edit gets to see. The tag is a reference, so an edit can change the bytes that are
    // sent although it takes the Picture as const.
    struct Picture {
        test::FlvTag& tag;
        int group;           // begun by key frames
        int64_t sinceKeyMs;  // 1960 to the next one
    };
    const auto spoil = [](const Picture& p) {
        constexpr size_t kHeaderBytes = 5;
        std::fill(p.tag.body.begin() + kHeaderBytes, p.tag.body.end(), '\xFF');
    };
    // The groups count from 0, so this is the picture 80 ms behind the second key frame. The
    // pictures after it may refer to it until a key frame starts afresh.
    const auto isLost = [](const Picture& p) { return p.group == 1 && p.sinceKeyMs == 80; };
    // Each edit is asked about the pictures in turn and may change one or leave it out. isGivenUp
    // tells whether the player should stop with an error or reach the end.
    const struct {
        const char* name;
        std::function<bool(const Picture&)> edit;  // false leaves it out
        bool isGivenUp;
        int64_t slowness = 1;
        const char* sample = "hevc_aac_codec_id_12.flv";
    } cases[] = {
        {"a picture and the next key frame are lost",
         [&](const Picture& p) { return !isLost(p) && !(p.group == 2 && p.sinceKeyMs == 0); }, false},
        {"the next key frame comes after 6 s, and not after 2 s as before",
         [&](const Picture& p) {
             // Without the key frames of groups 2 and 3, the next whole one after that of group 1
             // begins group 4. With 2 s between key frames that makes 6 s, and the player must
             // still hold out.
             return !isLost(p) && !((p.group == 2 || p.group == 3) && p.sinceKeyMs == 0);
         },
         false},
        {"no key frame comes again",
         [&](const Picture& p) { return !isLost(p) && !(p.group > 1 && p.sinceKeyMs == 0); }, true, 2},
        {"only key frames can be decoded",
         [&](const Picture& p) { return p.sinceKeyMs == 0 || (spoil(p), true); }, true},
        {"only key frames, each shown before the next picture",
         [&](const Picture& p) { return p.sinceKeyMs == 0 || (spoil(p), true); }, true, 1,
         "hevc_without_reordering.flv"},
        {"none of many key frames can be decoded",
         [&](const Picture& p) {
             // Group 0 stays decodable, so the failure begins only in the middle of playing. The
             // first byte then marks each picture as a key frame: the 1 in the upper half is that
             // type, the C in the lower half is codec 12, which the sample uses.
             if (p.group > 0) spoil(p);
             p.tag.body[0] = 0x1C;
             return true;
         },
         true},
    };
    test::LiveOrigin origin;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        test::FlvFile file;
        int group = -1;
        int64_t keyMs = 0;
        for (test::FlvTag tag : test::FlvFile::parse(test::readFile(mediaPath(c.sample))).tags) {
            // Leaving out the sound makes the pictures alone decide whether the play goes on.
            if (tag.type != test::FlvTag::kVideo) continue;
            // The key frame is counted before the edit can leave it out, so the numbers of the
            // groups stay those of the sample and do not shift behind a gap.
            if (tag.isKeyFrame()) ++group, keyMs = tag.timeMs;
            const bool isPicture = !tag.isConfiguration() && !tag.isEndOfSequence();
            if (isPicture && !c.edit({tag, group, tag.timeMs - keyMs})) continue;
            // Stretched only after the edit, whose conditions are in the sample's own time. With
            // 2, a picture at 4000 ms is sent as one at 8000 ms.
            tag.timeMs *= c.slowness;
            file.tags.push_back(tag);
        }
        // Without a Content-Length the body lasts until the connection closes, so the stream has a
        // proper end and the cases that survive can report kPlayCompleted.
        origin.setAnswer("/", {.raw = "HTTP/1.1 200 OK\r\n\r\n" + file.bytes()});
        TestPlay play(origin.url("/live.flv"), liveOptions());
        play->setSpeed(3);
        ASSERT_TRUE(play.start().await(c.isGivenUp ? kPlayerStopped : kPlayCompleted));
        // Builds the expected list from the case: one kVideoDecodeFailed where the stream is given
        // up, an empty list where it is not.
        EXPECT_EQ(play.record().codes(kError),
                  std::vector<int64_t>(c.isGivenUp ? 1 : 0, error::kVideoDecodeFailed));
        if (!c.isGivenUp) {
            // Reaching the end is not enough, since the sample could run out with the picture
            // frozen. One from beyond 9 s proves that pictures came back after the last gap.
            EXPECT_GT(play.record().pictures.back().ptsMs, 9000);
        }
    }
}

TEST(Facade, AFilmGoesOnBehindADamagedSpot) {
    constexpr size_t kSpotBytes = 10'000;
    test::LiveOrigin origin;
    // All six films play at once. A list leaves its elements where they are as it grows, so the
    // plays already running are not moved.
    std::list<TestPlay> plays;
    for (const char* name : {"h264_aac.flv", "h264_aac_fragmented.mp4", "vvc_aac.mp4"}) {
        for (const char filling : {'\0', 'x'}) {
            std::string film = test::readFile(mediaPath(name));
            // Puts exactly as many bytes in as it takes out. The length of the file and the
            // offsets behind the spot stay right, which matters in MP4, where tables point to the
            // data by offset.
            film.replace(film.size() / 2, kSpotBytes, kSpotBytes, filling);
            // The count of plays in front keeps the paths apart, as each name is used twice with
            // different fillings: "0h264_aac.flv" and "1h264_aac.flv".
            const std::string path = std::to_string(plays.size()) + name;
            origin.addFile(path, film);
            plays.emplace_back(origin.url("/file/" + path))->setSpeed(3);
            plays.back().start();
        }
    }
    for (TestPlay& play : plays) {
        ASSERT_TRUE(play.await(kPlayCompleted));
        EXPECT_THAT(play.record().codes(kError), IsEmpty());
        EXPECT_GT(play.record().pictures.back().ptsMs, 9800);
    }
}

// The server may make it up, without an end.
TEST(Facade, AFilmThatStaysDamagedIsAFailure) {
    constexpr size_t kGoodTags = 40, kDamagedTags = 20'000;
    test::FlvFile file = test::FlvFile::parse(test::readFile(mediaPath("audio_only.flv")));
    // In FLV the first byte says AAC and the 1 after it raw sound, not a configuration. The tags
    // therefore pass as sound, and only the decoder finds that the rest means nothing.
    const test::FlvTag damaged = {test::FlvTag::kAudio, file.tags[kGoodTags].timeMs,
                                  "\xAF\1xxxxxxxxxxxxxxxxxxxx"};
    // The good tags in front let the play start. All the damaged ones carry the same time, so no
    // progress of the clock can be counted on to end them.
    file.tags.insert(file.tags.begin() + kGoodTags, kDamagedTags, damaged);
    test::LiveOrigin origin;
    origin.addFile("damaged.flv", file.bytes());
    TestPlay play(origin.url("/file/damaged.flv"));
    ASSERT_TRUE(play.start().await(kPlayerStopped));
    EXPECT_THAT(play.record().codes(kError), ElementsAre(error::kAudioDecodeFailed));
}

TEST(Facade, SoundMayFailForAMoment) {
    constexpr int kFirst = 50, kDamaged = 10;
    test::LiveOrigin origin;
    // Counted inside the edit and read by the test while the stream is running, hence atomic.
    std::atomic<int> packets = 0;
    origin.setEdit([&](test::FlvTag& tag) {
        if (tag.type != test::FlvTag::kAudio || tag.isConfiguration()) return true;
        // Only packets 51 to 60 are damaged. Configurations have returned above and are not
        // counted, so none of them is ever replaced.
        if (++packets > kFirst && packets <= kFirst + kDamaged) tag.body = "\xAF\1xxxxxxxxxxxxxxxxxxxx";
        return true;
    });
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    play.start();
    while (packets <= kFirst + kDamaged) ASSERT_TRUE(play.awaitMorePictures(1));
    // The loop before has waited until the damage was sent. The 50 further pictures give the
    // player time to reach it and get past it.
    ASSERT_TRUE(play.awaitMorePictures(50));
    EXPECT_THAT(play.record().codes(kError), IsEmpty());
}

TEST(Facade, ACutStreamPlaysWhatHasComeAndThenFails) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    ASSERT_TRUE(play.start().awaitMorePictures(5));
    origin.dropClients();
    ASSERT_TRUE(play.await(kPlayerStopped));
    // kPlayCompleted is listed so that its absence is checked too: a cut must not pass for the end
    // of the stream.
    EXPECT_THAT(play.record().order({kError, kPlayerStopped, kPlayCompleted}),
                ElementsAre(kError, kPlayerStopped));
    EXPECT_THAT(play.record().codes(kError), ElementsAre(error::kReceiveFailed));
}

TEST(Facade, BuffersWhileTheServerIsSilentAndGivesUpAtTheLimit) {
    test::LiveOrigin origin;
    // The network timeout is set to 100 s, so that a silent server runs into the buffering limit
    // first and the error tells which of the two has struck.
    const auto options = [](int32_t limitMs) {
        return liveOptions(
            {{option::kBufferingTimeout, limitMs}, {option::kNetworkTimeoutMicroseconds, 100000000}});
    };
    TestPlay patient(origin.url("/live/h264_aac.flv"), options(100000));
    ASSERT_TRUE(patient.start().awaitMorePictures(5));
    // Bufferings may already have happened during the start. With one of them ended this gives 2,
    // so the waits below are for the buffering that the silence causes and not for an older one.
    const size_t bufferings = patient.record().count(kBufferingEnd) + 1;
    origin.setPace(0);
    ASSERT_TRUE(patient.await(kBufferingStart, bufferings));
    origin.setPace(1);
    ASSERT_TRUE(patient.await(kBufferingEnd, bufferings) && patient.awaitMorePictures(5));

    TestPlay impatient(origin.url("/live/h264_aac.flv"), options(2000));
    ASSERT_TRUE(impatient.start().await(kPrepared));
    origin.silenceClients();
    ASSERT_TRUE(impatient.await(kPlayerStopped));
    EXPECT_THAT(impatient.record().codes(kError), ElementsAre(error::kBufferingTimeout));
}

TEST(Facade, GivesUpOnAServerThatAnswersAndBringsNothingToPlay) {
    const test::FlvFile file = test::FlvFile::parse(shortFile());
    std::string configuration;
    for (const test::FlvTag& tag : file.tags)
        if (tag.isConfiguration()) configuration += tag.bytes();
    // Only its first 100 bytes are sent, and then single bytes follow. The tag promises 100000, so
    // it is not complete within the 2 s that are allowed.
    const std::string bigTag = test::FlvTag{.body = std::string(100000, 'x')}.bytes();
    // The server sends begin once and then repeated over and over. Bytes keep arriving in all four
    // cases, so the player has to judge by what it can play and not by whether the connection is
    // alive.
    const struct {
        const char* name;
        std::string begin, repeated;
    } cases[] = {
        {"not even a whole header", "FLV", "\1"},
        {"script tags", file.header(), test::FlvTag{}.bytes()},
        {"configurations", file.header(), configuration},
        {"a byte now and then", file.header() + configuration + bigTag.substr(0, 100), "x"},
    };
    test::LiveOrigin origin;
    std::list<TestPlay> plays;
    for (const auto& c : cases) {
        const std::string path = '/' + std::to_string(plays.size());
        origin.setAnswer(path, {.raw = "HTTP/1.1 200 OK\r\n\r\n" + c.begin, .repeated = c.repeated});
        plays.emplace_back(origin.url(path), liveOptions({{option::kBufferingTimeout, 2000}})).start();
    }
    // The plays were added in the order of the cases, so the front one belongs to the current case
    // and is removed once it is checked.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ASSERT_TRUE(plays.front().await(kPlayerStopped));
        EXPECT_THAT(plays.front().record().codes(kError), ElementsAre(error::kBufferingTimeout));
        plays.pop_front();
    }
}

TEST(Facade, TellsOfTheEndInTheOrderAskedForAndLoops) {
    test::LiveOrigin origin;
    origin.addFile("short.flv", shortFile());
    const std::string url = origin.url("/file/short.flv");
    // With kCompleteBeforeStop at 1 the completion comes first. Without it the stop does, as the
    // test of the file that is played again shows.
    TestPlay early(url, {{option::kCompleteBeforeStop, 1}}), thrice(url, {{option::kLoopCount, 3}});
    thrice->setSpeed(2);
    thrice->setLoop(false);  // the count holds over it
    early.start();
    thrice.start();
    ASSERT_TRUE(early.await(kPlayerStopped) && thrice.await(kPlayCompleted, 3));
    EXPECT_THAT(early.record().order({kPlayerStopped, kPlayCompleted}),
                ElementsAre(kPlayCompleted, kPlayerStopped));
    // The code tells whether another round follows: 1 after the first and second, 0 after the
    // third and last.
    EXPECT_THAT(thrice.record().codes(kPlayCompleted), ElementsAre(1, 1, 0));
    EXPECT_FALSE(thrice->isPlaying());
}

TEST(Facade, LoopsOverAPartByItsSoundOrByItsPictures) {
    // With 0 the sound plays along and can mark the end of the part. With 1 it is closed, and the
    // pictures alone have to lead to the same two rounds.
    for (const int32_t withoutSound : {0, 1}) {
        SCOPED_TRACE(withoutSound);
        TestPlay play(
            kFile,
            {{option::kLoopCount, 2}, {option::kLoopEndTime, 600}, {option::kForceCloseAudio, withoutSound}});
        ASSERT_TRUE(play.start().await(kPlayerStopped));
        const TestPlay::Record record = play.record();
        EXPECT_THAT(record.codes(kLoopEnd), ElementsAre(1, 0));
        // Counts how often the very first picture was shown. Two means that the second round went
        // back to the beginning and that neither round showed it twice.
        EXPECT_EQ(std::ranges::count(record.pictures, record.pictures.at(0).ptsMs, &TestPlay::Picture::ptsMs),
                  2);
    }
}

TEST(Facade, ATraitIsWrappedOnceAndOneOfAnUnknownTypeIsReleased) {
    // Counts its own destruction, so the test can tell a trait that is kept from one that is
    // released, and one release from two.
    struct Counted final : QxNativeTrait {
        Counted(int32_t type, int& count) : QxNativeTrait(type, 0, nullptr), releases(count) {}
        ~Counted() override { ++releases; }
        int& releases;
    };
    constexpr int32_t kUnknownType = 7;
    int releases = 0;
    {
        TestPlay first(""), second("");
        QxTraitObject unknown(kUnknownType, new Counted(kUnknownType, releases));
        first->setTraitObject(kUnknownType, unknown);
        // Nobody can use a trait of an unknown type, so it is deleted within the call and the
        // wrapper is left invalid.
        EXPECT_EQ(releases, 1);
        EXPECT_FALSE(unknown.valid());

        QxTraitObject shared(kLiveTrait, new Counted(kLiveTrait, releases));
        // The same trait goes to one player twice and to another once. Releasing the first player
        // must not delete it, and when all are gone it has to be deleted exactly once, which makes
        // 2 with the unknown one.
        for (TestPlay* play : {&first, &first, &second}) (*play)->setTraitObject(kLiveTrait, shared);
        first->release();
        EXPECT_EQ(releases, 1);
    }
    EXPECT_EQ(releases, 2);
}

TEST(Facade, TakesOnlySpeedsInRange) {
    TestPlay play(kFile, {{option::kNotifySpeedChange, 1}});
    ASSERT_TRUE(play.start().await(kAudioRenderStart));
    // 0.05 and 3.5 lie outside the range of 0.1 to 3, and NaN and infinity are no speeds at all.
    // The good one comes last, so once its notice is there the others have had their turn.
    for (const float speed : {0.05f, 3.5f, NAN, INFINITY, 1.5f}) play->setSpeed(speed);
    ASSERT_TRUE(play.await(kSpeedChanged) && play.awaitMorePictures(5));
    // The code is the speed in thousandths, 1500 for 1.5.
    EXPECT_THAT(play.record().codes(kSpeedChanged), ElementsAre(1500));
}

TEST(Facade, OfQuickSeeksTheLastIsCarriedOutAndReported) {
    // From inside a notification, so that all three are queued before the first can complete.
    TestPlay play(mediaPath("h264_aac_fragmented.mp4"), TestOptions(),
                  [](QxFlexPlayer& player, int32_t what) {
                      if (what != kPlayerStarted) return;
                      // A braced list is evaluated from left to right, so the ids 1, 2 and 3
                      // surely belong to 2000, 4000 and 6000 ms.
                      EXPECT_THAT((std::vector{player.seek(2000), player.seek(4000), player.seek(6000)}),
                                  ElementsAre(1, 2, 3));
                  });
    // A refused seek uses up no id: the first one that is accepted later still gets 1.
    EXPECT_EQ(play->seek(1000), -1) << "nothing is open";
    ASSERT_TRUE(play.start().await(kRenderSeekComplete) && play.await(kSeekComplete));
    EXPECT_THAT(play.record().codes(kSeekComplete), ElementsAre(3));
    EXPECT_THAT(play.record().codes(kSeekStart), ElementsAre(6, 6));
    ASSERT_TRUE(play.await(
        [](const auto& record) { return !record.pictures.empty() && record.pictures.back().ptsMs > 6000; }));
    // At 25 pictures a second, playing as far as 6000 ms would show some 150 of them.
    EXPECT_LT(play.record().pictures.size(), 100u) << "it has not played its way there";

    // Near the end means the end.
    EXPECT_EQ(play->seek(9000), 4);
    // 9000 ms lies within the last 2 s of a film of some 10 s, so the seek leads to the completion
    // and not to a picture.
    EXPECT_TRUE(play.await(kPlayCompleted));
}

TEST(Facade, ANewerSeekOrTheReleaseEndsOneThatIsStuck) {
    const std::string film = test::readFile(kFile);
    test::LiveOrigin origin;
    // Whatever part is asked for, all is sent from the beginning, and the end never.
    origin.setAnswer("/film", {.raw = "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(film.size()) +
                                      "\r\n\r\n" + film.substr(0, film.size() / 2),
                               .staysOpen = true});
    // No limit of the player's own is to end the wait.
    TestPlay play(origin.url("/film"), {{option::kMaxCacheSeconds, 1},
                                        {option::kNetworkTimeoutMicroseconds, INT32_MAX},
                                        {option::kBufferingTimeout, INT32_MAX}});
    ASSERT_TRUE(play.start().await(kVideoRenderStart));
    // The server stops halfway through the file, so the data for 7500 ms never comes and the seek
    // waits for it.
    play->seek(7500);
    ASSERT_TRUE(play.await(kSeekStart));
    letTimePass();
    // 2500 ms lies in the half that is sent, so this seek can succeed where the older one could
    // not. Only its id is reported, and the older seek ends without a notice.
    const int32_t newer = play->seek(2500);
    ASSERT_TRUE(play.await(kSeekComplete));
    EXPECT_THAT(play.record().codes(kSeekComplete), ElementsAre(newer));
    ASSERT_TRUE(play.awaitMorePictures(1));

    play->seek(7500);
    // The third start in all, after those of the stuck seek and of the newer one.
    ASSERT_TRUE(play.await(kSeekStart, 3));
    letTimePass();
    // Nothing else can free the player here, as the limits are set to INT32_MAX. The release
    // itself has to break off the wait, or onReleased would not come.
    play->release();
    EXPECT_TRUE(play.awaitReleased());
}

TEST_P(BothStarts, BeginsWhereASeekBeforeTheStartHasAimed) {
    // The last key frame before the target of 6500 ms, and therefore the place where the play
    // begins.
    const int64_t keyFrameMs = 6080;
    // Exactly one completed seek is allowed, although atOnce gives two: the later one replaces the
    // one to 1000 ms.
    const auto isThere = [](const auto& record) {
        return record.count(kSeekComplete) == 1 && !record.pictures.empty() &&
               record.pictures.back().ptsMs > 6000;
    };
    for (const int32_t isOnDemand : {0, 1}) {
        SCOPED_TRACE(isOnDemand);
        TestPlay atOnce(kFile, options({{option::kVodPlayer, isOnDemand}})),
            prepared(kFile, options({{option::kVodPlayer, isOnDemand}}));
        atOnce->play();
        EXPECT_GT(atOnce->seek(1000), 0);
        EXPECT_GT(atOnce->seek(6500), 0);
        prepared->prepare();
        EXPECT_GT(prepared->seek(6500), 0);
        prepared->play();
        for (const TestPlay* play : {&atOnce, &prepared}) {
            ASSERT_TRUE(play->await(isThere));
            // Looks at the first picture, not the last: one from the beginning of the file, shown
            // before the seek took hold, would be found here.
            EXPECT_EQ(play->record().pictures.front().ptsMs, keyFrameMs)
                << "nothing from the beginning is shown";
        }
    }

    TestPlay ended(kFile, options());
    ended.start();
    // Ends the film at once, as 9900 ms is in its last 2 s, and so brings the player to its end
    // without playing the whole file.
    ended->seek(9900);
    ASSERT_TRUE(ended.await(kPlayerStopped));
    // Serves as an index further down: with 10 pictures shown so far, the element at 10 is the
    // first one of the new play.
    const size_t pictures = ended.record().pictures.size();
    ended->seek(6500);
    ended->play();
    ASSERT_TRUE(ended.awaitMorePictures(1));
    EXPECT_EQ(ended.record().pictures.at(pictures).ptsMs, keyFrameMs);
}

TEST(Facade, SeeksWhilePaused) {
    TestPlay play(kFile);
    ASSERT_TRUE(play.start().await(kAudioRenderStart));
    play->pause();
    play->seek(6000);
    ASSERT_TRUE(play.await(kSeekComplete));
    // The key frame at 6080 ms lies behind the target, so the seek lands on an earlier one. That
    // is why less than 6000 ms is accepted here.
    EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() >= 4000; }));
    EXPECT_FALSE(play->isPlaying());
    play->play();
    EXPECT_TRUE(play.await(
        [](const auto& record) { return !record.pictures.empty() && record.pictures.back().ptsMs > 6300; }));
}

TEST(Facade, AfterASeekThePositionIsThatOfThePicture) {
    test::FlvFile late = test::FlvFile::parse(test::readFile(kFile));
    // The file's own time now starts 100 s later. Positions are still expected to count from its
    // beginning, so the same targets hold as for the other samples.
    for (test::FlvTag& tag : late.tags) tag.timeMs += 100'000;
    test::LiveOrigin origin;
    origin.addFile("late.flv", late.bytes());
    // The target lies between two key frames. The picture after the seek must come from the span
    // between 4000 and 5500 ms, and the one after it must not have jumped to the next key frame.
    const int64_t targetMs = 5500, keyFrameMs = 4000, nextKeyFrameMs = 6000;
    for (const std::string& url : {origin.url("/file/late.flv"), mediaPath("hevc_aac.ts"),
                                   mediaPath("hls_ts/index.m3u8"), mediaPath("hls_fmp4/index.m3u8")}) {
        SCOPED_TRACE(url);
        TestPlay play(url);
        ASSERT_TRUE(play.start().await(kVideoRenderStart));
        play->pause();
        ASSERT_TRUE(eventually([&] { return !play->isPlaying(); }));
        play->seek(targetMs);
        ASSERT_TRUE(
            play.await([=](const auto& record) { return record.pictures.back().ptsMs >= keyFrameMs; }));
        const size_t pictures = play.record().pictures.size();
        const int64_t pictureMs = play.record().pictures.back().ptsMs;
        EXPECT_LT(pictureMs, targetMs);
        // Compared exactly, not within a margin: in the pause the position has to be the time of
        // the picture on screen and not the 5500 ms that were asked for.
        EXPECT_TRUE(eventually([&] { return play->getCurrentPosition() == pictureMs; }));

        play->play();
        ASSERT_TRUE(play.awaitMorePictures(1));
        EXPECT_LT(play.record().pictures.at(pictures).ptsMs, nextKeyFrameMs);
        play->seek(play->getDuration());
        ASSERT_TRUE(play.await(kPlayCompleted));
        EXPECT_EQ(play->getCurrentPosition(), play->getDuration());
    }
}

TEST(Facade, ALiveStreamRefusesEachSeekAndPlaysOn) {
    test::LiveOrigin origin;
    TestPlay play(origin.url("/live/h264_aac.flv"), liveOptions());
    ASSERT_TRUE(play.start().await(kVideoRenderStart));
    for (const size_t id : {1, 2}) {
        play->seek(INT32_MAX);
        ASSERT_TRUE(play.await(kSeekComplete, id));
    }
    // A refused seek is still answered. Its id comes with 0x10000 added, so the second refusal
    // reads 0x10002, and a host can tell it from a success.
    EXPECT_THAT(play.record().codes(kSeekComplete), ElementsAre(0x10001, 0x10002));
    EXPECT_TRUE(play.awaitMorePictures(5));
}

TEST(Facade, ATrackCanBeLeftOut) {
    // Pairs the option that closes one track with the notice of the other, the only start that may
    // still be reported.
    const struct {
        int32_t option, notice;
    } cases[] = {{option::kForceCloseVideo, kAudioRenderStart},
                 {option::kForceCloseAudio, kVideoRenderStart}};
    test::LiveOrigin origin;
    origin.addFile("short.flv", shortFile());
    for (const auto& c : cases) {
        TestPlay play(origin.url("/file/short.flv"), {{c.option, 1}});
        ASSERT_TRUE(play.start().await(kPlayCompleted));
        EXPECT_THAT(play.record().order({kVideoRenderStart, kAudioRenderStart}), ElementsAre(c.notice));
        EXPECT_EQ(play->getQuery().getDynamicInt(IntDynamicKey(option::kVideoTrackEnableOption), -1),
                  c.notice == kVideoRenderStart);
    }
}

TEST(Facade, AnswersQueriesAboutTheStreamAndItsConnection) {
    test::LiveOrigin origin;
    origin.setAnswer("/moved", {.status = 302, .location = origin.url("/live/h264_aac.flv")});
    TestPlay play(origin.url("/moved.flv"), liveOptions());
    ASSERT_TRUE(play.start().await(kVideoRenderStart) && play.await(kAudioRenderStart));
    const QxAVQuery query = play->getQuery();

    // The fallback given to each query is 7. An id that is answered gives its own value, even if
    // that is -1, while one of another family gives the 7 back.
    const std::pair<int32_t, int32_t> ints[] = {
        {option::kInterfaceLevel, 4},
        {option::kVideoTrackEnableOption, 1},
        {option::kAudioTrackEnableOption, 1},
        {option::kVideoCodecId, 0},
        {option::kAudioCodecId, 2},
        {option::kSampleRate, 44100},
        {option::kChannels, 2},
        {option::kGetVideoCodecName, 3},
        {option::kCertVerifyFailed, 0},
        {option::kGetHostEvent1, 0},
        {option::kDataConsumerState, 0},
        {option::kVideoHwErrReason, -1} /* which no node has */,
        {option::kIsCurrentPosition, 7} /* of another family */,
    };
    for (const auto& [id, value] : ints) EXPECT_EQ(query.getDynamicInt(IntDynamicKey(id), 7), value) << id;

    // The steps of the start, in their order.
    int64_t before = 1;
    for (const uint32_t id :
         {option::kOpenInputTime, option::kHttpOpenStartTime, option::kTranConnectTime,
          option::kHttpReqFinsihTime, option::kFirstPacketTime, option::kReceiveFirstVideoFrameTime,
          option::kDecodeFirstVideoFrameTime, option::kRendFirstFrameTime}) {
        const int64_t time = query.getDynamicInt64(Int64DynamicKey(id), -1);
        // Each time must be no earlier than the one before, which exchange hands out while it
        // stores the new one. Starting from 1 also rules out a 0 and the fallback of -1.
        EXPECT_GE(time, std::exchange(before, time)) << id;
    }
    for (const uint32_t id : {option::kMediaDownloadBytes, option::kGetVideoDeviceWaitStartTime,
                              option::kGetVideoDeviceWaitEndTime, option::kGetBitrate}) {
        EXPECT_GT(query.getDynamicInt64(Int64DynamicKey(id), -1), 0) << id;
    }
    for (const uint32_t id : {option::kDataspace, option::kSocketRecvBufferSize})
        EXPECT_GT(query.getDynamicInt(IntDynamicKey(id), -1), 0) << id;
    for (const uint32_t id : {option::kStartBufferCost, option::kStallMetricsAudioDemuxStackEmpty})
        EXPECT_GE(query.getDynamicInt(IntDynamicKey(id), -1), 0) << id;
    // This id is answered with 0 and not with the fallback. The next one has no answer, so its
    // fallback of -7 comes back.
    EXPECT_EQ(query.getDynamicInt64(Int64DynamicKey(option::kRtcStartTime), -1), 0);
    EXPECT_EQ(query.getDynamicInt64(Int64DynamicKey(option::kTfoFallBackTime), -7), -7);
    EXPECT_EQ(query.getDynamicFloat(FloatDynamicKey(option::kGetContainerFps), -1), 25);

    const auto text = [&](uint32_t id) { return query.getDynamicString(StringDynamicKey(id)).toStdString(); };
    EXPECT_EQ(text(option::kRedirectUrl), origin.url("/live/h264_aac.flv"));
    EXPECT_THAT(text(option::kGetResHeaders), testing::HasSubstr("chunked"));
    EXPECT_THAT(text(option::kMetaDataInfo), testing::HasSubstr("\"width\""));
    EXPECT_EQ(query.getStringMetric(StringMetricKey(option::kHostIpAddr)).toStdString(), "127.0.0.1");

    const StatelessCtrl control = play->getStatelessCtrl();
    EXPECT_EQ(control.dynIntEvent(DynEventKey(option::kLoopStartMs), 0), 0);
    // The id exists as an option but not as an event, and the answer is -1 where an accepted event
    // gives 0.
    EXPECT_EQ(control.dynIntEvent(DynEventKey(option::kBufferingTimeout), 0), -1);
    EXPECT_EQ(control.dynLongEvent(DynEventKey(option::kVideoBufferBeforeSwitch), 1234), 0);
    // Reads back through the query what the event has just set, which shows that both reach the
    // same player.
    EXPECT_EQ(query.getDynamicInt64(Int64DynamicKey(option::kLiveAbrSwitchPrevVideoBuffer), 0), 1234);
    // A control that belongs to no player answers -1.
    EXPECT_EQ(StatelessCtrl().dynIntEvent(DynEventKey(option::kLoopStartMs), 0), -1);
}

// Keeps the tasks until the test runs them.
struct QueueNotifier final : QxNotifier {
    // Kept apart from the notifier, which the player takes over and deletes. The test still needs
    // the tasks and the count after that.
    struct Queue {
        std::mutex mutex;
        std::vector<com::zq::plinthkit::Function<void()>> tasks;
        std::atomic<int> releasedNotifiers = 0;

        // Hands out all the tasks and leaves an empty list behind. They run after the lock is
        // gone, so a task that leads to another notify() does not block on the mutex.
        auto take() {
            std::lock_guard lock(mutex);
            return std::exchange(tasks, {});
        }
    };
    explicit QueueNotifier(Queue& target) : queue(target) {}
    ~QueueNotifier() override { ++queue.releasedNotifiers; }
    void notify(const com::zq::plinthkit::Function<void()>& task, int64_t) override {
        std::lock_guard lock(queue.mutex);
        queue.tasks.push_back(task);
    }
    Queue& queue;
};

TEST(Facade, NotifiesOnTheHostsLoop) {
    const auto loop = com::zq::plinthkit::MsgLoop::spawn("host");
    std::atomic<std::thread::id> loopThread;
    // Posted before the player exists. The listener's check relies on the loop running this ahead
    // of the player's notices.
    loop->postTask([&] { loopThread = std::this_thread::get_id(); }, {});
    {
        QxOnceConfig config;
        TestPlay play(kFile, QxFlexPlayer::create(config, loop, nullptr),
                      [&](QxFlexPlayer&, int32_t) { EXPECT_EQ(std::this_thread::get_id(), loopThread); });
        EXPECT_TRUE(play.start().await(kPlayerStarted));
    }
    // The loop is ended only after the block above has destroyed the play that uses it.
    loop->doTerminal();
}

TEST(Facade, ADeferringNotifierGetsOnlyWhatTheEngineSends) {
    QueueNotifier::Queue queue;
    // Declared after the queue, so at the end of the test the thread is stopped and joined before
    // the queue it reads from goes away.
    std::jthread host([&](std::stop_token token) {
        while (!token.stop_requested()) {
            for (const auto& task : queue.take()) task();
            std::this_thread::sleep_for(2ms);
        }
    });
    for (const int32_t defers : {0, 1}) {
        QxOnceConfig config = makeConfig({{option::kDeferNotifyProcessing, defers}});
        TestPlay play(kFile, QxFlexPlayer::create(config, new QueueNotifier(queue), nullptr));
        ASSERT_TRUE(play.start().await(kVideoRenderStart) && play.await(kAudioRenderStart));
        play->release();
        ASSERT_TRUE(play.awaitReleased());
        // Without deferring, the notifier carries kPlayerStarted to the listener once. With it,
        // that notice does not come this way, although the starts of picture and sound still do.
        EXPECT_EQ(play.record().count(kPlayerStarted), defers ? 0u : 1u);
    }
    EXPECT_TRUE(eventually([&] { return queue.releasedNotifiers == 2; }));
}

TEST(Facade, TasksThatAHostDropsKeepNothingAlive) {
    QueueNotifier::Queue queue;
    QxOnceConfig config;
    RefPtr<QxFlexPlayer> player = QxFlexPlayer::create(config, new QueueNotifier(queue), nullptr);
    player->setDataSource(String::fromStd(kFile));
    player->play();
    // Waits until the play is really under way, so that tasks have piled up in the queue, which
    // nobody runs.
    ASSERT_TRUE(eventually([&] { return player->getCurrentPosition() > 0; }));
    player->release();
    // Gives up the test's own reference. From here on only the engine or a task in the queue could
    // keep the player alive.
    player.reset();
    // The tasks are destroyed without being run, and repeatedly, since more may arrive while the
    // release is going on. If something outside them still held on to the player, its notifier
    // would not be deleted.
    EXPECT_TRUE(eventually([&] {
        queue.take();
        return queue.releasedNotifiers == 1;
    }));
}

}  // namespace
}  // namespace nimbrel::qxplayer
