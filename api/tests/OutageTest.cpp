// Outages of every kind: whether the notices and the quality events tell what the origin did.
#include <gmock/gmock.h>

#include <algorithm>

#include "api/tests/TestHost.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;

constexpr const char* kMainIp = "127.0.0.1";
constexpr const char* kBackupIp = "127.0.0.2";
constexpr int64_t kBroken = -499794, kTimedOut = -499793, kNotFound = -499896, kStreamEnded = -100009;

class Outage;

struct OutageCase {
    const char* name;
    // What happens inside the first notice that begins so. The last is always the host's stop.
    std::vector<std::pair<const char*, void (*)(Outage&)>> steps;
    std::vector<int64_t> errors;       // in the events play_error
    std::vector<const char*> servers;  // of the sessions
    bool hasBackup = false;
};

class Outage : public PlayerTest, public WithParamInterface<OutageCase> {
protected:
    Outage() {
        config.retryIntervalTimeMs = 30000;  // a stall on a busy machine isn't retried
        // Elsewhere a busy machine may take longer to notice a stall.
        config.networkTimeoutMs = std::ranges::count(GetParam().errors, kTimedOut) > 0 ? 3000 : 60000;
        for (const auto& [beginning, step] : GetParam().steps)
            journal->on(beginning, [this, step = step, isFirst = std::make_shared<bool>(true)](Orvane*) {
                if (std::exchange(*isFirst, false)) step(*this);
            });
    }

    std::string describeLines() const {
        Json description(describe({"hd", "sd"}, "{}", {"main"}));
        const Json line = Json().put("flv", backup.url("/backup/live/") + kSample);
        if (GetParam().hasBackup)
            description.merge(Json().put("data", Json().put("hd", Json().put("backup", line))), true);
        return description.toString();
    }

public:
    using PlayerTest::origin;
    using PlayerTest::player;
    test::LiveOrigin backup{{.address = kBackupIp, .joinAfterMs = 1500}};
};

void stop(Outage& o) { o.player->stop(); }
void drop(Outage& o) { o.origin.dropClients(); }
void silence(Outage& o) { o.origin.silenceClients(); }
void stall(Outage& o) { o.origin.setPace(0); }
void goOn(Outage& o) { o.origin.setPace(1); }
void heal(Outage& o) { o.origin.clearAnswers(); }
void answer404(Outage& o) { o.origin.setAnswer("/", {.status = 404}); }
test::FlvFile sample() { return test::FlvFile::parse(test::readFile(TEST_MEDIA_DIR "/h264_aac.flv")); }
void takePicturesAway(Outage& o) {
    test::FlvFile file = sample();
    std::erase_if(file.tags, [](const test::FlvTag& tag) {
        return tag.type == test::FlvTag::kVideo && !tag.isConfiguration();
    });
    o.origin.addFile("h264_aac.flv", file.bytes());
}
void answerOnePicture(test::LiveOrigin& origin) {
    test::FlvFile file = sample();
    const auto isPicture = [](const test::FlvTag& tag) { return tag.isKeyFrame() && !tag.isConfiguration(); };
    file.tags.erase(std::ranges::find_if(file.tags, isPicture) + 1, file.tags.end());
    origin.setAnswer("/", {.raw = "HTTP/1.1 200 OK\r\n\r\n" + file.bytes()});
}

const OutageCase kOutages[] = {
    {"Drop", {{"audio", drop}, {"stall end", stop}}, {kBroken}, {kMainIp, kMainIp}},
    {"EndOfStream",
     {{"audio", [](Outage& o) { o.origin.endClients(); }}, {"stall end", stop}},
     {kStreamEnded},
     {kMainIp, kMainIp}},
    {"Silence", {{"audio", silence}, {"stall end", stop}}, {kTimedOut}, {kMainIp, kMainIp}},
    {"Stall", {{"audio", stall}, {"stall start", goOn}, {"stall end", stop}}, {}, {kMainIp}},
    {"StallThenCut",
     {{"audio", silence}, {"stall start", drop}, {"stall end", stop}},
     {kBroken},
     {kMainIp, kMainIp}},
    {"DropThenNotFound",
     {{"audio", [](Outage& o) { answer404(o), drop(o); }}, {"error -201", heal}, {"stall end", stop}},
     {kBroken, kNotFound},
     {kMainIp, kMainIp, kMainIp}},
    {"DropThenOnePicture",
     {{"audio", [](Outage& o) { answerOnePicture(o.origin), drop(o); }},
      {"video false", heal},
      {"stall end", stop}},
     {kBroken, kStreamEnded},
     {kMainIp, kMainIp, kMainIp}},
    {"ChangeOfLine", {{"audio", drop}, {"stall end", stop}}, {kBroken}, {kMainIp, kBackupIp}, true},
    {"ChangeToADeadLine",
     {{"audio", [](Outage& o) { o.backup.setAnswer("/", {.status = 404}), drop(o); }}, {"stall end", stop}},
     {kBroken, kNotFound},
     {kMainIp, kBackupIp, kMainIp},
     true},
    {"DropAfterARedirect",
     {{"Preparing",
       [](Outage& o) {
           o.origin.setAnswer("/", {302, o.backup.url("/live/h264_aac.flv")});
       }},
      {"audio", [](Outage& o) { heal(o), o.backup.dropClients(); }},
      {"stall end", stop}},
     {kBroken},
     {kBackupIp, kMainIp}},
    {"DropOfSoundAlone",
     {{"Preparing", takePicturesAway}, {"Playing", drop}, {"stall end", stop}},
     {kBroken},
     {kMainIp, kMainIp}},
    {"StopInAStall", {{"audio", stall}, {"stall start", stop}}, {}, {kMainIp}},
    {"PauseInAStall",
     {{"audio", stall},
      {"stall start", [](Outage& o) { o.player->pause(); }},
      {"Paused", [](Outage& o) { goOn(o), o.player->play(); }},
      {"stall end", stop}},
     {},
     {kMainIp}},
    {"SwitchInAStall",
     {{"audio", stall},
      {"stall start",
       [](Outage& o) {
           o.player->switchResolution(OrvaneResolutionSD, OrvaneResolutionSwitchMethodReplay);
           goOn(o);  // only now, lest the old connection end the stall
       }},
      {"stall end", stop}},
     {},
     {kMainIp, kMainIp}},
};

TEST_P(Outage, IsOneStallForTheHostAndInTheEvents) {
    playDescription(describeLines());
    ASSERT_TRUE(await({"stall start", "stall end", "event play_stop"}));
    release();  // with it the last engine has gone, and each session has sent its end

    const OutageCase& outage = GetParam();
    EXPECT_THAT(journal->lines("stall"), ElementsAre("stall start", "stall end"));
    EXPECT_THAT(journal->lines("warning"), IsEmpty());
    EXPECT_EQ(journal->count("error"), outage.errors.size());

    std::vector<int64_t> errors, lengths;
    for (const Json& event : journal->events("play_error")) errors.push_back(event.getLong("code"));
    EXPECT_EQ(errors, outage.errors);
    for (const Json& event : journal->events("stall"))
        lengths.push_back(event.getLong("stall_end") - event.getLong("stall_start"));
    const Json end = journal->events("play_stop").back();
    EXPECT_EQ(end.getLong("stall_count"), 1);
    EXPECT_THAT(lengths, ElementsAre(end.getLong("stall_time")));

    std::vector<std::string> servers;
    for (const Json& event : journal->events("session_stop")) {
        const std::string redirected = event.getString("redirect_ip");
        servers.push_back(redirected == "none" ? event.getString("cdn_ip") : redirected);
    }
    EXPECT_THAT(servers, UnorderedElementsAreArray(outage.servers));
}

TEST_F(PlayerTest, AStallLastsWhileConnectionsBringOnePictureEach) {
    config.retryIntervalTimeMs = 1500;  // longer than a first picture waits for its sound
    playSample();
    ASSERT_TRUE(await({"audio"}));
    answerOnePicture(origin);
    origin.dropClients();
    ASSERT_TRUE(await({"stall start", "video false", "video false", "video false", "video false"}));
    EXPECT_EQ(journal->count("stall end"), 0u);
}

INSTANTIATE_TEST_SUITE_P(Kinds, Outage, ValuesIn(kOutages), [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace tesselplayer::orvane
