// Every test runs in a process of its own, and the transport starts once for a process.
#include <gmock/gmock.h>
#include <httplib.h>

#include <deque>
#include <filesystem>
#include <fstream>

#include "api/include/IAppInfoFetcher.h"
#include "core/base/TesselLogCapture.h"
#include "module/config/TestSettingBundle.h"
#include "platform/beaconry.h"
#include "report/EventDefine.h"
#include "report/Tallyx.h"
#include "report/Tickvane.h"
#include "tests/support/TemporaryFolder.h"
#include "tests/support/TestLoggedPlayer.h"

namespace tesselplayer::module {
namespace {

namespace fs = std::filesystem;
using beaconry::Kind;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::Not;
using Json = base::TesselJSONObject;
using Keys = std::vector<std::string>;

// The seven event keys that playOnce() leads to, in their order. The tests hold what reached the
// observer, the file and the server against this list, so an event that is added to a play has to
// be added here too.
const Keys kWholePlay = {"start_play", "session_start", "first_frame", "session_first_frame",
                         "playing",    "session_stop",  "play_stop"};

// strdup() makes a heap copy that this struct keeps no pointer to, so freeing it is up to the
// caller.
struct Fetcher : orvane::IAppInfoFetcher {
    char* fetchAppInfo() override { return strdup(answer.c_str()); }
    char* fetchInfo(const int32_t&, const std::string&) override { return nullptr; }

    // Parts of this answer come back in the tests: app_id "7" as field 3 of the start record, did
    // "9" as an input of the MD5 id, and the object {"a": 1} in the approved_abr_switches of
    // play_stop.
    std::string answer =
        R"({"app_id": "7", "app_version": "1", "did": "9", "resolution_strategy_info": {"a": 1}})";
};

// Reads seven bits per byte, lowest group first, until a byte below 0x80, and moves the view past
// them. The bytes AC 02 give 0x2c + (2 << 7) = 44 + 256 = 300. Input that ends early gives what
// was gathered so far.
uint64_t takeVarint(std::string_view& bytes) {
    uint64_t value = 0;
    for (int shift = 0; !bytes.empty(); shift += 7) {
        const auto byte = static_cast<uint8_t>(bytes[0]);
        bytes.remove_prefix(1);
        value |= uint64_t{byte & 0x7fu} << shift;
        if (byte < 0x80) break;
    }
    return value;
}

// substr() cuts a length that exceeds the input. The view is therefore moved by what was taken, as
// remove_prefix() with more than its size is undefined.
std::string takeBytes(std::string_view& bytes) {
    const uint64_t length = takeVarint(bytes);
    std::string taken(bytes.substr(0, length));
    bytes.remove_prefix(taken.size());
    return taken;
}

// A server that decodes what it is posted; numbers become their decimal text.
class Receiver {
public:
    struct Record {
        Kind kind;
        std::map<uint64_t, std::string> fields;
    };

    // The handler runs on the server's threads and holds mMutex throughout, which is what lets
    // hang() stall it. A refused request is not decoded, but it counts for longestBody and wakes
    // the waiting tests.
    Receiver() {
        mServer.Post("/", [this](const httplib::Request& request, httplib::Response& response) {
            std::lock_guard lock(mMutex);
            response.status = 200;
            if (!mRefusals.empty()) {
                response.status = mRefusals.front();
                mRefusals.pop_front();
            }
            // This date is 1956528000000 ms since 1970, the kDate of the tests about time.
            // Refusals carry it as well.
            response.set_header("Date", "Thu, 01 Jan 2032 00:00:00 GMT");
            if (response.status == 200) decode(request.body);
            longestBody = std::max(longestBody, request.body.size());
            mChanged.notify_all();
        });
        // The port is bound before the thread starts, so the URL holds from here on. The
        // constructor then waits until the server runs, as stop() would have no effect on one that
        // doesn't yet, and join() would hang.
        url = "http://127.0.0.1:" + std::to_string(mServer.bind_to_any_port("127.0.0.1"));
        mThread = std::thread([this] { mServer.listen_after_bind(); });
        while (!mServer.is_running()) std::this_thread::yield();
    }
    // The transport is shut down while the server can still answer it. stop() then makes
    // listen_after_bind() return, which ends the thread. The tests declare the receiver ahead of
    // the player, so the player is gone by now.
    ~Receiver() {
        beaconry::BeaconryDestroy();
        mServer.stop();
        mThread.join();
    }

    // No request is answered while the caller keeps this lock. The await methods take the same
    // mutex, so the lock has to be released before they are called on the same thread.
    std::unique_lock<std::mutex> hang() { return std::unique_lock(mMutex); }
    void refuse(std::deque<int> statuses) {  // the next requests, one each
        std::lock_guard lock(mMutex);
        mRefusals = std::move(statuses);
    }
    // Returns once the last refusal has been picked for a request; its answer may still be on the
    // way to the client.
    void awaitRefusals() {
        std::unique_lock lock(mMutex);
        mChanged.wait(lock, [&] { return mRefusals.empty(); });
    }
    // The count runs over all records since the receiver was built and has to be met exactly, so a
    // second play asks for 2. The result is a copy of every record so far, of whatever kind or
    // key.
    std::vector<Record> awaitEvent(const std::string& key, int times = 1) {
        std::unique_lock lock(mMutex);
        mChanged.wait(lock, [&] { return std::ranges::count(mRecords, key, keyOf) == times; });
        return mRecords;
    }
    // Reads the protobuf wire format: the key is the field number times 8 plus the wire type. 0x28
    // is 40, so field 5 as a varint; 0x6a is 106, so field 13 with a length in front. A field that
    // is repeated keeps its last value.
    static std::map<uint64_t, std::string> fieldsOf(std::string_view message) {
        std::map<uint64_t, std::string> fields;
        while (!message.empty()) {
            const uint64_t key = takeVarint(message);
            fields[key / 8] = key % 8 == 0 ? std::to_string(takeVarint(message)) : takeBytes(message);
        }
        return fields;
    }
    // Field 13 of an event record is the JSON text of the event. Other kinds answer "", so a
    // search by key can run over all records.
    static std::string keyOf(const Record& record) {
        return record.kind == Kind::kEvent ? Json(record.fields.at(13)).getString("event_key") : "";
    }

    std::string url;
    size_t longestBody = 0;

private:
    // A body is a run of records: one byte for the kind, a varint length, and a message of that
    // length. The handler calls this with mMutex held.
    void decode(std::string_view body) {
        while (!body.empty()) {
            const auto kind = static_cast<Kind>(body[0]);
            body.remove_prefix(1);
            mRecords.push_back({kind, fieldsOf(takeBytes(body))});
        }
    }

    httplib::Server mServer;
    std::thread mThread;
    std::mutex mMutex;
    std::condition_variable mChanged;
    std::deque<int> mRefusals;
    std::vector<Record> mRecords;
};

// A test that looks at the file calls analytics.init() itself; those that only look at the server
// leave it out.
class EventLog : public testing::Test {
protected:
    void SetUp() override {
        if (depend::Tickvane::isInited())
            GTEST_SKIP() << "an earlier test has started the transport: run it alone";
        analytics.appid = "7";
        // The quotes check that the name is escaped in the JSON of each line's header.
        analytics.uid = "a \"user\"";
        analytics.channel = "c";
        // The folder itself is not created here: one test checks the permissions it gets, another
        // puts a plain file in its place.
        analytics.db_dir = folder.path() / "tallyx";
    }
    void TearDown() override { depend::Tallyx::uninit(); }

    // play_stop is the last event of a play, so the tests wait for it to know that the server has
    // the whole play.
    static void playOnce(TestLoggedPlayer& player) {
        player.play();
        player.showFirstFrame();
        player.stop();
    }

    // Of the lines that were written since the last call.
    std::vector<Json> takeLines() {
        // The library is closed before its file is read and removed, so a test that goes on has to
        // call init() again, as the loops do. When there is no file, the result is empty.
        depend::Tallyx::uninit();
        std::vector<Json> lines;
        std::ifstream file(analytics.db_dir + "/events.jsonl");
        for (std::string line; std::getline(file, line);) lines.emplace_back(line);
        fs::remove(analytics.db_dir + "/events.jsonl");
        return lines;
    }

    // Declared ahead of the analytics, so it is destroyed after them.
    const test::TemporaryFolder folder;
    const std::shared_ptr<Fetcher> fetcher = std::make_shared<Fetcher>();
    depend::Tallyx analytics;
};

TEST_F(EventLog, KeepsWhatTheObserverSawInAPrivateFileWithoutSecrets) {
    ASSERT_TRUE(analytics.init());
    TestLoggedPlayer player(R"({"SDR2HDR": {"AccessKey": "K123"}})");
    player.config.setAppInfoFetcher(fetcher);
    playOnce(player);
    Tallyx_Flush();
    depend::Tallyx::uninit();
    // The comparison is exact: one permission bit for the group or for others fails it.
    EXPECT_EQ(fs::status(analytics.db_dir).permissions(), fs::perms::owner_all);
    EXPECT_EQ(fs::status(analytics.db_dir + "/events.jsonl").permissions(),
              fs::perms::owner_read | fs::perms::owner_write);

    const std::vector<Json> lines = takeLines();
    // The sizes must agree before the loop, which pairs line i with event i and so checks the
    // order too.
    ASSERT_EQ(lines.size(), kWholePlay.size());
    for (size_t i = 0; i < lines.size(); ++i) {
        EXPECT_EQ(lines[i].getJSONObject("params").toString(), player.observer->events[i].toString());
        EXPECT_EQ(lines[i].getJSONObject("header").getString("user_unique_id"), analytics.uid);
        EXPECT_THAT(lines[i].toString(),
                    Not(testing::ContainsRegex("K123|password|resolution_strategy_info")));
    }
    EXPECT_EQ(player.last("play_stop").getJSONArray("approved_abr_switches").toString(), R"([{"a":1}])");
}

// The observer gets all seven events in every case; only the file differs. With the property at 1,
// the bits "5" keep two events and "0" filters none, as the last case shows.
// EnableReportAllEventOnTallyx overrides a property of 0. ReduceSampleLevel leaves the two stop
// events, unless IsVIP is 1.
TEST_F(EventLog, FiltersOnlyWhatLeavesTheProcess) {
    const struct {
        const char* sdkParams;
        int32_t isEnabled;
        const char* keyBits;
        Keys kept;
    } cases[] = {
        {"{}", 0, "0", {}},
        {R"({"EnableReportAllEventOnTallyx": 1})", 0, "5", kWholePlay},
        {"{}", 1, "5", {"playing", "play_stop"}},
        {R"({"ReduceSampleLevel": 1})", 1, "0", {"session_stop", "play_stop"}},
        {R"({"ReduceSampleLevel": 1, "IsVIP": 1})", 1, "0", kWholePlay},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.sdkParams);
        ASSERT_TRUE(analytics.init());
        TestLoggedPlayer player(c.sdkParams);
        TestSettingBundle settings{{"live_setting_enable_tallyx_event_key", c.keyBits}};
        player.config.setSettingsBundle(&settings);
        player.config.getPropertyConfig()->setInt("SarnexKeySetReportTallyxEnable", c.isEnabled);
        playOnce(player);
        Keys kept;
        for (const Json& line : takeLines())
            kept.push_back(line.getJSONObject("params").getString("event_key"));
        EXPECT_EQ(kept, c.kept);
        EXPECT_EQ(player.keys(), kWholePlay);
    }
}

// init() succeeds even here. Three plays make 21 events and three flushes, yet the warning may
// appear once only.
TEST_F(EventLog, AFolderThatCannotBeWrittenCostsOneLine) {
    std::ofstream(analytics.db_dir) << "a file in its place";
    ASSERT_TRUE(analytics.init());
    base::TesselLogCapture log(base::TesselLog::LogLevel::Warning);
    TestLoggedPlayer player;
    for (int i = 0; i < 3; ++i) {
        playOnce(player);
        Tallyx_Flush();
    }
    depend::Tallyx::uninit();
    EXPECT_THAT(log.take(), Contains(HasSubstr("events are lost")).Times(1));
}

TEST_F(EventLog, PostsToTheServerThatTheHostNamedWithoutWaitingForIt) {
    ASSERT_TRUE(analytics.init());
    Receiver receiver;
    TestLoggedPlayer player;
    player.config.setAppInfoFetcher(fetcher);
    player.eventLog->updateReportSDKSetting(1, 3, receiver.url, "");
    {
        // The play runs on this thread while no request can be answered. If reporting waited for
        // the server, the play would never end.
        const auto hung = receiver.hang();
        playOnce(player);
    }

    auto records = receiver.awaitEvent("play_stop");
    // Three records that introduce the sender come ahead of the seven events, which makes ten.
    ASSERT_EQ(records.size(), 3 + kWholePlay.size());
    EXPECT_EQ(records[0].kind, Kind::kCommonHeader);
    EXPECT_EQ(records[0].fields[5], rtcora::makeMd5Id(records[0].fields[6], "9"));
    EXPECT_EQ(records[0].fields[7], "1200");
    EXPECT_EQ(records[1].kind, Kind::kStart);
    EXPECT_EQ(records[1].fields[3], "7");
    EXPECT_EQ(records[2].kind, Kind::kHeaderRecord);
    // The client type that was passed to updateReportSDKSetting().
    EXPECT_EQ(records[2].fields[14], "3");
    EXPECT_EQ(records[2].fields[9], records[1].fields[9]);
    for (size_t i = 0; i < kWholePlay.size(); ++i)
        EXPECT_EQ(records[3 + i].fields[13], player.observer->events[i].toString(4));
    EXPECT_THAT(player.numbers("play_stop", "report_sdk_type"), ElementsAre(1));
    // Setting 1 means the transport alone, so the file stays empty although the analytics library
    // was initialised.
    EXPECT_THAT(takeLines(), testing::IsEmpty());
}

TEST_F(EventLog, NoEventIsLostWhileTheServerIsInTrouble) {
    Receiver receiver;
    // The sixth request is the first to be accepted. Refused bodies are not decoded, so the exact
    // list of keys shows that everything was sent again, in order and without doubles.
    receiver.refuse({503, 407, 408, 429, 302});
    TestLoggedPlayer player;
    player.config.setAppInfoFetcher(fetcher);
    player.eventLog->updateReportSDKSetting(1, 0, receiver.url, "");
    playOnce(player);
    Keys keys;
    for (const auto& record : receiver.awaitEvent("play_stop"))
        if (record.kind == Kind::kEvent) keys.push_back(receiver.keyOf(record));
    EXPECT_EQ(keys, kWholePlay);
}

TEST_F(EventLog, ASlowLineCarriesWhatHasGatheredInAnOutage) {
    constexpr int kPlays = 10;
    constexpr size_t kSlowLineInARequestsTime = 30 * 3000;
    Receiver receiver;
    TestLoggedPlayer player;
    player.config.setAppInfoFetcher(fetcher);
    player.eventLog->updateReportSDKSetting(1, 0, receiver.url, "");
    {
        const auto hung = receiver.hang();
        for (int i = 0; i < kPlays; ++i) playOnce(player);
    }
    size_t sent = 0;
    for (const auto& record : receiver.awaitEvent("play_stop", kPlays))
        if (record.kind == Kind::kEvent) sent += record.fields.at(13).size();
    // The limit is 90,000 bytes. More than 180,000 bytes of events in bodies that are each shorter
    // than the limit take at least three requests.
    EXPECT_GT(sent, 2 * kSlowLineInARequestsTime);
    EXPECT_LT(receiver.longestBody, kSlowLineInARequestsTime);
}

TEST_F(EventLog, EventsBearTheServersTimeOnceAnAnswerHasToldIt) {
    constexpr int64_t kDate = 1956528000000;
    Receiver receiver;
    TestLoggedPlayer player;
    player.config.setAppInfoFetcher(fetcher);
    player.eventLog->updateReportSDKSetting(1, 0, receiver.url, "");
    const auto timeOfStop = [&](int play) {
        {
            const auto hung = receiver.hang();  // no answer comes in the middle of the play
            playOnce(player);
        }
        // awaitEvent() returns when play_stop is in, so the last record is that event. Its field 1
        // is a message in itself, whose field 15 is the server's time.
        const std::string common = receiver.awaitEvent("play_stop", play).back().fields.at(1);
        return std::stoll(Receiver::fieldsOf(common).at(15));
    };
    // No answer had come when these events were made, hence 0. The record is seen here before the
    // client has read the answer, so the time has to be waited for before the second play.
    EXPECT_EQ(timeOfStop(1), 0);
    while (rtcora::serverTimeMs() == 0) std::this_thread::yield();
    EXPECT_GE(timeOfStop(2), kDate);
}

// The Date header counts whole seconds, so an answer can seem to be up to 999 ms behind. A step
// back of 900 ms is therefore held off, while one of about a minute is followed.
TEST(ServerTime, GoesBackOnlyWithAServersClock) {
    const auto tell = [](int64_t serverMs) {
        rtcora::onNtpTime(base::TesselTime::nowMs(), serverMs);
        return rtcora::serverTimeMs();
    };
    constexpr int64_t kDate = 1956528000000;
    const int64_t timeMs = tell(kDate + 900);
    EXPECT_GE(tell(kDate), timeMs);
    EXPECT_LT(tell(kDate - 60000), timeMs);
}

TEST_F(EventLog, AServerThatRefusesABatchStillLearnsWhoIsSending) {
    Receiver receiver;
    receiver.refuse({400});
    TestLoggedPlayer player;
    player.config.setAppInfoFetcher(fetcher);
    player.eventLog->updateReportSDKSetting(1, 0, receiver.url, "");
    player.play();
    // play_stop has to come after the refusal. If it were in the refused batch and that batch were
    // not sent again, awaitEvent() would not return.
    receiver.awaitRefusals();
    player.stop();
    const auto records = receiver.awaitEvent("play_stop");
    ASSERT_GT(records.size(), 3u);
    // The first request had these three records too, but it was refused, so they have to lead the
    // next one that is accepted.
    EXPECT_THAT((std::vector{records[0].kind, records[1].kind, records[2].kind}),
                ElementsAre(Kind::kCommonHeader, Kind::kStart, Kind::kHeaderRecord));
}

// The rounds differ in the fetcher and the host. In both the transport doesn't start, and the file
// gets all seven events in spite of setting 1, with the fallback marked in play_stop.
TEST_F(EventLog, FallsBackToTheFileWhenTheTransportCannotStart) {
    for (const bool hasFetcher : {false, true}) {
        ASSERT_TRUE(analytics.init());
        TestLoggedPlayer player;
        if (hasFetcher) player.config.setAppInfoFetcher(fetcher);
        player.eventLog->updateReportSDKSetting(1, 0, hasFetcher ? "" : "http://127.0.0.1:1", "");
        playOnce(player);
        const std::vector<Json> lines = takeLines();
        ASSERT_EQ(lines.size(), kWholePlay.size());
        EXPECT_TRUE(lines.back().getJSONObject("params").getBool("is_tickvane_fallback"));
    }
}

}  // namespace
}  // namespace tesselplayer::module
