// Whether a player plays the next stream like a new one, whatever it has been through.
#include <gmock/gmock.h>

#include <map>
#include <regex>

#include "api/PlayerContext.h"
#include "api/tests/TestHost.h"
#include "engine/front/TestPlay.h"
#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/Notice.h"

namespace tesselplayer::orvane {
namespace {

using namespace testing;
using base::TesselUtils;
using nimbrel::qxplayer::eventually;
namespace notice = com::zq::qxm::notice;
namespace error = com::zq::qxm::error;

constexpr auto kReplay = OrvaneResolutionSwitchMethodReplay;

// What differs from one play to the next of new players too.
const std::regex kVaryingNotices("^(Initialized|stall|gap|picture|audio|sound|device)");
const std::regex kMeasured(
    "_(end|start|ts|axis|index|code)$|^start|time|latency|cost|size|speed|buffer|session|url|ip$|hash|count|"
    "p2p_flv|"
    "is_reuse_thread|elapse|duration|fps|stream_data|uuid");

class UsedPlayer;

// What a first stream does to the player, and a next one that shows whether anything is left of it.
struct Case {
    const char* name;
    void (*past)(UsedPlayer&);
    const char* settings = "{}";                      // of the next stream
    const char* deadPath = nullptr;                   // on its server
    void (*watch)(UsedPlayer&) = [](UsedPlayer&) {};  // once it plays
};

class UsedPlayer : public PlayerTest, public WithParamInterface<Case> {
public:
    static const std::vector<Case> kCases;

protected:
    // What the host and the server see of the next stream.
    struct Record {
        Lines requests;
        Lines notices;
        Lines answers;
        std::map<std::string, std::string> report;
    };

    UsedPlayer() {
        config.retryIntervalTimeMs = 30000;  // a stall on a busy machine isn't retried
        setUp();
    }

    // What the host sets on the player itself.
    void setUp() {
        player->setConfig(config);
        player->setStartPlayResolution(OrvaneResolutionHD);
    }

    void renewPlayer() {
        release();
        player = Orvane::create();
        player->setObserver(newObserver(journal));
        player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
        setUp();
    }

    // Two lines in two resolutions and sound only, each with a time shift.
    std::string describeAt(const test::LiveOrigin& server, const std::string& settings,
                           const Lines& levels = {"main", "backup"}) const {
        Json data;
        for (const char* resolution : {"hd", "sd", "ao"}) {
            Json lines;
            for (const std::string& level : levels) {
                const std::string path = "/" + level + "/" + resolution;
                lines.put(level, Json()
                                     .put("flv", server.url(path + "/live/" + kSample))
                                     .put("dravik", server.url(path + "/file/hls_ts/index.m3u8"))
                                     .put("sdk_params", Json(settings)));
            }
            data.put(resolution, lines);
        }
        return Json(
                   R"({"common": {"stream": "1", "mode": "Forward", "lines": {"main": "A", "backup": "B"}}})")
            .put("data", data)
            .toString();
    }

    void playFirst(const std::string& settings) {
        player->prepare(describeAt(origin, settings).c_str(), OrvaneResolutionHD, nullptr);
        player->play();
        EXPECT_TRUE(await({"video true"}));
    }

    void say(int32_t what, int times = 1, int64_t code = 0, const std::string& info = "") {
        while (times-- > 0) engineSays(what, code, info);
    }

    void send(const std::string& params) {
        const std::string message = R"({"command": "pull_restart", "params": )" + params + "}";
        player->setPullControlMessageInfo(message.c_str());
    }

    Record playNext() {
        test::LiveOrigin server({.joinAfterMs = 1500});
        if (GetParam().deadPath) server.setAnswer(GetParam().deadPath, {.status = 404});
        player->setStreamDataInfo(describeAt(server, GetParam().settings).c_str(), false);
        player->stop();
        settle();
        const size_t before = journal->lines().size();
        const size_t soundsBefore = journal->count("audio");
        answers.clear();
        player->play();
        EXPECT_TRUE(await({"video"}));
        EXPECT_TRUE(eventually([&] { return journal->count("audio") > soundsBefore; }));
        GetParam().watch(*this);
        release();

        Record record;
        record.answers = answers;
        for (const auto& request : server.requests())
            addNew(record.requests, request.target.substr(0, request.target.find("/live")));
        const Lines all = journal->lines();
        for (size_t i = before; i < all.size(); ++i)
            if (!std::regex_search(all[i], kVaryingNotices)) addNew(record.notices, all[i]);
        for (const Json& event : journal->events("play_stop"))
            for (const std::string& key : event.keys())
                if (!std::regex_search(key, kMeasured)) record.report[key] = event.optString(key, "");
        return record;
    }

    // A busy machine may take several attempts for one.
    static void addNew(Lines& lines, const std::string& line) {
        if (!Matches(Contains(line))(lines)) lines.push_back(line);
    }

    Lines answers;
};

constexpr const char* kFromMain = "/main/hd";
constexpr const char* kStallRules = R"({"lineSwitchInStall": {"enable": 1, "period": 600000, "count": 1}})";

const std::vector<Case> UsedPlayer::kCases = {
    {"Playing", [](UsedPlayer& t) { t.playFirst("{}"); }},

    // May it take the other line?
    {"ASettingThatForbidsTheOtherLine",
     [](UsedPlayer& t) { t.playFirst(R"({"MainBackupSwitch": {"Enabled": 0}})"); }, "{}", kFromMain},
    {"AMessageThatForbidsTheOtherLine",
     [](UsedPlayer& t) {
         t.playFirst("{}");
         t.send(R"({"mode": "line_switch", "stream_id": "1",
                    "line_switch_config": {"unused_lines": ["C"], "enable_sdk_auto_switch": false}})");
     },
     "{}", kFromMain},
    {"AnErrorThatLedToTheOrigin",
     [](UsedPlayer& t) {
         t.playFirst(R"({"EnableBackupOriginInDecodeError": 1})");
         t.say(notice::kError, 1, error::kHttpNotFound);
     },
     "{}", kFromMain},

    // Which line and resolution does it begin with?
    {"ADeadMainLine",
     [](UsedPlayer& t) {
         t.origin.setAnswer(kFromMain, {.status = 404});
         t.playFirst("{}");
     }},
    {"ManyStalls",
     [](UsedPlayer& t) {
         t.playFirst(R"({"Auto": {"Enable": 1, "Demotion": {"StallCount": 1}}})");
         t.say(notice::kBufferingStart);
         EXPECT_TRUE(t.await({"degrade sd"}));
     }},
    {"APreparationWithoutAMainLine",
     [](UsedPlayer& t) {
         t.player->prepare(t.describeAt(t.origin, "{}", {"backup"}).c_str(), OrvaneResolutionHD, nullptr);
     }},

    // Whose rules does it follow in a stall?
    {"RulesForTheLines",
     [](UsedPlayer& t) { t.playFirst(R"({"lineSwitch": {"enable": 1, "errorStartup": 9}})"); },
     R"({"StallRetryTimeIntervalManager": 500})", nullptr,
     [](UsedPlayer& t) {
         t.say(notice::kBufferingStart);
         EXPECT_TRUE(t.await({"video false"}));
     }},
    {"ASwitchInAStall",
     [](UsedPlayer& t) {
         t.playFirst(kStallRules);
         t.say(notice::kVideoRenderStall, 2, 600);
         EXPECT_TRUE(t.await({"line"}));
     },
     kStallRules, nullptr,
     [](UsedPlayer& t) {
         t.say(notice::kVideoRenderStall, 2, 600);
         EXPECT_TRUE(t.await({"video false"}));
     }},

    // What does it decode, and what is heard of it?
    {"AnUndecodableStream",
     [](UsedPlayer& t) {
         t.playFirst(R"({"VCodec": "vvrix"})");
         t.onPlayerThread([](PlayerContext& p) { p.facts.play.vvrixDegraded = true; });
     },
     R"({"VCodec": "vvrix"})", nullptr,
     [](UsedPlayer& t) {
         t.player->switchResolution(OrvaneResolutionSD, kReplay);
         EXPECT_TRUE(t.await({"switch"}));
     }},
    {"AStreamWithoutSound",
     [](UsedPlayer& t) { t.playFirst(R"({"DirectlyKeyJson": {"a": {"key": "x_42138", "value": 1}}})"); }},
};

TEST_P(UsedPlayer, PlaysTheNextStreamLikeANewOne) {
    const Record expected = playNext();
    renewPlayer();
    GetParam().past(*this);
    const Record record = playNext();
    EXPECT_EQ(record.requests, expected.requests);
    EXPECT_EQ(record.notices, expected.notices);
    EXPECT_EQ(record.answers, expected.answers);
    for (const auto& [key, value] : expected.report) {
        const auto found = record.report.find(key);
        EXPECT_EQ(found == record.report.end() ? "missing" : found->second, value) << key;
    }
}

INSTANTIATE_TEST_SUITE_P(After, UsedPlayer, ValuesIn(UsedPlayer::kCases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace tesselplayer::orvane
