/*
 * Gives the player tests a player, a host that writes down what it hears, and ways to wait for
 * that. The observer turns the player's callbacks into lines of text in a journal, and a test
 * looks for the beginnings of those lines in their order. Play starts from one address or from a
 * description with several lines and resolutions. Work on the player's inner state runs on the
 * player's own thread while the caller waits. The journal outlives the observer, whose deletion is
 * itself a line, so that a release can be awaited like any other event.
 */
#include "api/tests/TestHost.h"

#include <algorithm>
#include <cstdlib>
#include <latch>
#include <sstream>

#include "api/OrvaneImpl.h"
#include "api/common/OrvaneNames.h"
#include "api/tests/HeldLocks.h"
#include "runtime/engine/QxGlobalSettings.h"

namespace tesselplayer::orvane {

namespace {

class Observer : public OrvaneObserver {
public:
    explicit Observer(std::shared_ptr<Journal> journal) : mJournal(std::move(journal)) {}
    // There is no player to name any more, so a reaction to this line gets null.
    ~Observer() override { note(nullptr, "deleted"); }

    void onPlayerStatusUpdate(Orvane* p, const OrvaneStatus& status) override { note(p, statusName(status)); }
    // The text is preferred, and an error without one shows its subcode in that place.
    void onError(Orvane* p, const OrvaneError& e) override {
        *e.errorMsg ? note(p, "error", e.errorCode, e.errorMsg) : note(p, "error", e.errorCode, e.subCode);
    }
    void onFirstVideoFrameRender(Orvane* p, bool isFirst) override { note(p, "video", isFirst); }
    void onFirstAudioFrameRender(Orvane* p, bool isFirst) override { note(p, "audio", isFirst); }
    void onVideoSizeChanged(Orvane* p, int32_t width, int32_t height) override {
        note(p, "size", width, height);
    }
    void onAudioRenderStall(Orvane* p, int64_t ms) override { note(p, "gap in the sound", ms); }
    void onStallStart(Orvane* p) override { note(p, "stall start"); }
    void onStallEnd(Orvane* p) override { note(p, "stall end"); }
    void onRetryExhausted(Orvane* p, int32_t code, const char* reason) override {
        note(p, "warning", code, reason);
    }
    void onMainBackupSwitch(Orvane* p, const OrvaneStreamType& line, const OrvaneError& e) override {
        note(p, "line", line, e.errorCode);
    }
    void onResolutionSwitch(Orvane* p, const OrvaneResolution& to, const OrvaneError& e,
                            const int32_t&) override {
        note(p, "switch", resolutionName(to), e.errorCode);
    }
    void onResolutionDegrade(Orvane* p, const OrvaneResolution& to) override {
        note(p, "degrade", resolutionName(to));
    }
    void onReceiveSeiMessage(Orvane* p, const char* message) override { note(p, "sei", message); }
    void onReceiveBinarySeiMessage(Orvane* p, const uint8_t* data, int32_t size) override {
        // Built from both ends of the data, so bytes of zero don't cut the message short.
        note(p, "binary sei", std::string(data, data + size));
    }
    void onVideoRenderMetaInfo(Orvane* p, const OrvaneVideoFrameRenderMetaInfo& info) override {
        note(p, "due picture", info.pts);
    }
    void onAudioRenderMetaInfo(Orvane* p, const OrvaneAudioFrameRenderMetaInfo& info) override {
        note(p, "due sound", info.pts);
    }
    void onAudioInterrupted(Orvane* p, const int32_t& type, const int32_t& action) override {
        note(p, "interruption", type, action);
    }
    OrvaneABRPermissionResult onRequestABRSwitchPermission(Orvane* p, OrvaneResolution from,
                                                           OrvaneResolution to, const char*) override {
        note(p, "permission", resolutionName(from), resolutionName(to));
        return OrvaneABRPermissionResultRejectedForFixedResolution;
    }
    void onAudioLoudnessInfo(Orvane* p, const OrvaneAudioLoudnessInfo& info) override {
        note(p, "loudness", info.sourceLuft, info.sourcePeak, info.targetLufs);
    }
    void onStatistics(Orvane* p, const OrvaneStatistics& s) override {
        note(p, "statistics", s.videoCodec, s.width, s.height, s.url, s.firstFrameTimeMs);
    }
    void onMonitorLog(Orvane* p, const char* content, const char*) override {
        const Json event(content);
        // The event is stored before its line is noted. Whoever has awaited "event play_stop" can
        // thus rely on finding it in events().
        mJournal->addEvent(event);
        note(p, "event", event.optString("event_key", ""));
    }
    void* onMuteIssueDetected(Orvane* p) override {
        note(p, "muted");
        return std::malloc(1);
    }
    void onAudioDeviceOpen(Orvane* p, int32_t rate, int32_t channels, int32_t format, int64_t) override {
        note(p, "device", rate, channels, format);
    }
    void onRenderAudioFrame(Orvane* p, const OrvaneAudioFrame& f) override {
        const test::HostFunction running("sound");
        // Every block is counted, but only the first makes a line, which keeps the journal
        // readable and shows the format once.
        if (mJournal->soundBlocks++ == 0) note(p, "sound", f.bitDepth, f.planar, f.samples, f.bufferLength);
    }
    void onRenderVideoFrame(Orvane* p, const OrvaneVideoFrame& f) override {
        const test::HostFunction running("picture", test::HostFunction::kFrameNotice);
        // The pictures 0, 10, 20 and so on make a line, so waiting for four lines means waiting
        // for 31 pictures.
        if (mJournal->pictures++ % kPicturesForLine == 0) note(p, "picture", f.width, f.height);
    }

private:
    static constexpr int kPicturesForLine = 10;

    // Joins the name and the values with blanks, as in "size 320 180" or "video true". Tests
    // compare these lines literally, so a change of the format here breaks them.
    void note(Orvane* player, const char* name, const auto&... values) {
        // This object lives until the line is in the journal, so it also spans the reactions that
        // the line sets off.
        const test::HostFunction running(name);
        std::ostringstream line;
        line << std::boolalpha << name;
        ((line << ' ' << values), ...);
        mJournal->add(player, line.str());
    }

    const std::shared_ptr<Journal> mJournal;
};

// Log messages reach the host's code as well, so they get the same treatment as the observer's
// callbacks, though nothing is written down.
struct LogCallback : base::TesselLog::Callback {
    void onLog(const base::TesselLog::LogLevel&, const char*, const char*, const char*, int32_t,
               const char* message, int32_t, int64_t) override {
        const test::HostFunction running(message);
    }
};

}  // namespace

OrvaneObserver* newObserver(std::shared_ptr<Journal> journal) { return new Observer(std::move(journal)); }

void Journal::add(Orvane* player, const std::string& line) {
    std::unique_lock lock(mMutex);
    // The reactions are copied and then run without the lock, because they may call the player,
    // whose notices come back here: with the mutex held, that would be a deadlock.
    const auto reactions = mReactions;
    lock.unlock();
    for (const auto& [beginning, reaction] : reactions) {
        if (line.starts_with(beginning)) reaction(player);
    }
    lock.lock();
    // The line is added after its reactions have run, so a test that has awaited it knows that
    // they are done. Lines that a reaction causes on the same thread stand before it.
    mLines.push_back(line);
    mAdded.notify_all();
}

// A reaction counts for lines that come later, not for those already in the journal.
void Journal::on(std::string beginning, std::function<void(Orvane*)> reaction) {
    std::lock_guard lock(mMutex);
    mReactions.emplace_back(std::move(beginning), std::move(reaction));
}

testing::AssertionResult Journal::await(const Lines& beginnings) {
    // The minute is for the whole list, not for each entry.
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    std::unique_lock lock(mMutex);
    for (const std::string& beginning : beginnings) {
        const bool hasCome = mAdded.wait_until(lock, deadline, [&] {
            // mSeen stays where it is between calls, so each line is looked at once and those
            // passed over are gone: with the lines a, b, c, waiting for b and then for a fails.
            // Lines that came before the call still count if no earlier call has passed them.
            while (mSeen < mLines.size()) {
                if (mLines[mSeen++].starts_with(beginning)) return true;
            }
            return false;
        });
        if (!hasCome)
            return testing::AssertionFailure()
                   << "no \"" << beginning << "\" in: " << base::TesselUtils::join(mLines, ", ");
    }
    return testing::AssertionSuccess();
}

Lines Journal::lines(const std::string& beginning) const {
    std::lock_guard lock(mMutex);
    Lines found;
    std::ranges::copy_if(mLines, std::back_inserter(found), [&](const std::string& line) {
        // An empty beginning stands for all lines except the events, which would clutter such a
        // list. Reading doesn't move the place where await() goes on.
        return line.starts_with(beginning) && (!beginning.empty() || !line.starts_with("event"));
    });
    return found;
}

void Journal::addEvent(Json event) {
    std::lock_guard lock(mMutex);
    mEvents.push_back(std::move(event));
}

std::vector<Json> Journal::events(const std::string& key) const {
    std::lock_guard lock(mMutex);
    std::vector<Json> found;
    std::ranges::copy_if(mEvents, std::back_inserter(found), [&](const Json& event) {
        // An empty key gives the events of all kinds.
        return key.empty() || event.optString("event_key", "") == key;
    });
    return found;
}

PlayerTest::PlayerTest() {
    // Set before the player exists, so that no test needs a real sound device.
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    base::TesselLog::addCallback(std::make_shared<LogCallback>(), base::TesselLog::LogLevel::Verbose);
    player = Orvane::create();
    setGlobalIntValue(com::zq::qxm::QxGlobalKeys::kLoggerRefactor, 1);
    // The fixture and the observer share the journal, so it is there for whichever of them lasts
    // longer.
    player->setObserver(newObserver(journal));
    // Requests are counted, so the engine must not add one of its own.
    player->setProperty("SarnexKeySetKernelOpenFailRetry", 0);
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteArray);
}

Json PlayerTest::stopAndReport() {
    player->stop();
    EXPECT_TRUE(await({"event play_stop"}));
    const std::vector<Json> stops = journal->events("play_stop");
    // A test may stop more than once, and the latest report is meant. If none came, the failed
    // wait is already noted and an empty object keeps the test from crashing.
    return stops.empty() ? Json() : stops.back();
}

void PlayerTest::release() {
    if (!player) return;
    Orvane::release(player);
    // The observer may be deleted after the call has returned, so the test waits for its last line
    // before taking anything away that the player could still use.
    EXPECT_TRUE(await({"deleted"}));
}

std::string PlayerTest::describe(const Lines& resolutions, const std::string& settings,
                                 const Lines& levels) const {
    Json data;
    for (const std::string& resolution : resolutions) {
        Json lines;
        for (const std::string& level : levels) {
            // The path names both choices, such as /main/hd/live/ and the sample. From a request
            // the tests can thus tell which line and resolution the player took.
            const std::string url = origin.url("/" + level + "/" + resolution + "/live/" + kSample);
            lines.put(level, Json().put("flv", url).put("sdk_params", Json(settings)));
        }
        data.put(resolution, lines);
    }
    return Json(R"({"common": {"stream": "1", "lines": {"main": "A", "backup": "B"}}})")
        .put("data", data)
        .toString();
}

void PlayerTest::playSample(const std::string& settings, const std::string& name) {
    OrvaneStream stream(origin.url("/live/" + name).c_str());
    stream.setExtraParams(settings.c_str());
    // The configuration is handed over at each play, so a test can change a field of it between
    // two plays.
    player->setConfig(config);
    player->setPlayStreamData(OrvaneStreamData(&stream, 1, nullptr, 0));
    player->play();
}

void PlayerTest::playDescription(const std::string& description, OrvaneResolution resolution) {
    player->setConfig(config);
    player->prepare(description.c_str(), resolution, nullptr);
    player->play();
}

void PlayerTest::onPlayerThread(const std::function<void(PlayerContext&)>& work) {
    PlayerContext& context = static_cast<OrvaneImpl*>(player)->context();
    // Posting from the player's own thread and then waiting would block it forever, so the work
    // runs at once.
    if (context.thread.isCurrent()) return work(context);
    std::latch done(1);
    // The task refers to locals of this call, which is sound only because the call doesn't return
    // before the latch opens.
    context.thread.post([&] {
        work(context);
        done.count_down();
    });
    done.wait();
}

void PlayerTest::settle() {
    // The empty task queues up behind the work already posted, so its end means that the earlier
    // calls have taken effect.
    onPlayerThread([](PlayerContext&) {});
}

void PlayerTest::engineSays(int32_t what, int64_t code, const std::string& info) {
    // The temporary pointer keeps the media player alive through the call, since a notice such as
    // an error can make the player replace it.
    onPlayerThread(
        [&](PlayerContext& context) { std::shared_ptr(context.mediaPlayer)->onNotify(what, code, info); });
}

std::string PlayerTest::text(const char* key, const char* defaultValue) {
    // The block has to be freed with std::free. Its text is copied into the returned string before
    // the temporary owner lets go of it.
    return std::unique_ptr<char, decltype(&std::free)>(player->getStringProperty(key, defaultValue),
                                                       std::free)
        .get();
}

// Cuts each request down to its line and resolution: /main/hd/live/ and what follows becomes
// /main/hd. A sample played by its own address gives an empty path, and a target without /live
// stays whole.
Lines PlayerTest::requestedPaths() const {
    Lines paths;
    for (const auto& request : origin.requests())
        paths.push_back(request.target.substr(0, request.target.find("/live")));
    return paths;
}

}  // namespace tesselplayer::orvane
