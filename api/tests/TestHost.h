// A host for tests: a real player, an observer that writes down what it is told, and a live origin on
// loopback. A test fails when a notice or a log line comes under a lock of the library.
#pragma once

#include <gtest/gtest.h>

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "api/include/Orvane.h"
#include "core/json/TesselJSON.h"
#include "tests/support/LiveOrigin.h"

namespace tesselplayer::orvane {

struct PlayerContext;
using Json = base::TesselJSONObject;
using Lines = std::vector<std::string>;

// The notices as short lines: "Playing", "error -201 -499896", "video true", "line 1 -1". Any thread.
class Journal {
public:
    void add(Orvane* player, const std::string& line);
    // Runs inside each notice that begins so.
    void on(std::string beginning, std::function<void(Orvane*)> reaction);

    // Waits for lines that begin so, in this order, after those that were last waited for. Others may lie
    // between.
    testing::AssertionResult await(const Lines& beginnings);
    Lines lines(const std::string& beginning = "") const;  // by default all but the quality events
    size_t count(const std::string& beginning) const { return lines(beginning).size(); }

    void addEvent(Json event);
    std::vector<Json> events(const std::string& key = "") const;  // the quality events, by default all

    std::atomic<int> pictures = 0;
    std::atomic<int> soundBlocks = 0;

private:
    mutable std::mutex mMutex;  // guards the members below
    std::condition_variable mAdded;
    Lines mLines;
    std::vector<Json> mEvents;
    size_t mSeen = 0;
    std::vector<std::pair<std::string, std::function<void(Orvane*)>>> mReactions;
};

// The beginnings of some.
namespace line {

inline constexpr const char* kUnauthorized = "error -201 -499898";
inline constexpr const char* kNotFound = "error -201 -499896";
inline constexpr const char* kConnectFailed = "error -999 -499795";
inline constexpr const char* kNothingCame = "error -999 -499982";
inline constexpr const char* kGivenUp = "error -103";

}  // namespace line

// Its last line is "deleted".
OrvaneObserver* newObserver(std::shared_ptr<Journal> journal);

class PlayerTest : public testing::Test {
protected:
    static constexpr const char* kSample = "h264_aac.flv";

    PlayerTest();
    ~PlayerTest() override { release(); }

    // The resolutions on the lines "A" and "B". Their addresses end in "/main/hd/live/NAME" and so on.
    std::string describe(const Lines& resolutions, const std::string& settings = "{}",
                         const Lines& levels = {"main", "backup"}) const;
    void playSample(const std::string& settings = "{}",
                    const std::string& name = kSample);  // a main line only
    void playDescription(const std::string& description, OrvaneResolution resolution = OrvaneResolutionHD);

    testing::AssertionResult await(const Lines& beginnings) { return journal->await(beginnings); }
    void onPlayerThread(const std::function<void(PlayerContext&)>& work);  // waits for it
    void settle();                                                         // until all posted calls have run
    void engineSays(int32_t what, int64_t code = 0, const std::string& info = "");
    std::string text(const char* key, const char* defaultValue = "");
    Lines requestedPaths() const;  // up to "/live"
    Json stopAndReport();          // the event play_stop
    void release();                // waits until the player is gone

    // The first client gets a second and a half at once, so that a busy machine doesn't run dry.
    test::LiveOrigin origin{{.joinAfterMs = 1500}};
    const std::shared_ptr<Journal> journal = std::make_shared<Journal>();
    OrvaneConfiguration config;
    Orvane* player = nullptr;
};

}  // namespace tesselplayer::orvane
