/*
 * Plays one source through the facade and records what comes out. The listener appends notices and
 * pictures to a record under its mutex and signals each change, and the await functions sleep on
 * that signal until their condition holds. Tests get copies of the record, so they can read it
 * without the lock while the engine goes on writing. The destructor releases the player and waits
 * for the end, because the picture callback holds a bare pointer to the listener.
 */
#include "engine/front/TestPlay.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <thread>

#include "tests/support/FlvFile.h"

namespace nimbrel::qxplayer {

namespace {

using namespace std::chrono_literals;

constexpr auto kPatience = 240s;
// Ids up to and including this one go through setLegacyInt, higher ones through setIntValue.
constexpr int32_t kLastLegacyId = 30000;

// SDL's dummy driver has one device only.
[[maybe_unused]] const bool kSoundGoesNowhere =
    setenv("SDL_AUDIODRIVER", "disk", 1) == 0 && setenv("SDL_DISKAUDIOFILE", "/dev/null", 1) == 0;

RefPtr<QxFlexPlayer> makePlayer(const TestOptions& options) {
    QxOnceConfig config = makeConfig(options);
    return QxFlexPlayer::create(config);
}

}  // namespace

QxOnceConfig makeConfig(const TestOptions& options) {
    QxOnceConfig config;
    for (const auto& [id, value] : options) {
        id <= kLastLegacyId ? config.setLegacyInt(LegacyIntKey(id), value) : config.setIntValue(id, value);
    }
    return config;
}

// Insert leaves existing keys alone, so what the caller passes wins: with kMaxCacheSeconds at 5 in
// the argument, the 30 below is ignored.
TestOptions liveOptions(TestOptions more) {
    more.insert({{option::kVodPlayer, 0},
                 {option::kBusinessType, 0},
                 {option::kHardwareDecodeEnable, 1},
                 {option::kDesiredRenderType, 9},
                 {option::kFastopenLiveStream, 1},
                 {option::kMaxCacheSeconds, 30},
                 {option::kLiveStreamMaxCacheSeconds, 30},
                 {option::kNotifyCompletedImmediately, 1},
                 {option::kEnableOptimizeLivePtsRollback, 1},
                 {option::kMaxBufferingDataOfMilliseconds, 5000},
                 {option::kEnablePtsSyncedSeiNotification, 1},
                 {option::kFrameRenderCallbackRenderInfo, 7},
                 {option::kEnableDemuxerStall, 1},
                 {option::kEnableDecoderStall, 1},
                 {option::kEnableRenderStall, 1},
                 {option::kSetTrackVolume, 1},
                 {option::kEnableSetAudioProcessorAfterPlay, 1},
                 {option::kEnableCheckUnbindAudioProcessor, 1},
                 {option::kAudioRmsMonitorEnable, 1},
                 {option::kRjCodecLowLatency, 0}});
    return more;
}

std::string mediaPath(const std::string& name) { return TEST_MEDIA_DIR "/" + name; }

// The condition is checked before the clock, so one that already holds returns at once, and one
// that comes true during the last sleep still counts.
bool eventually(const std::function<bool()>& condition) {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(5ms);
    }
    return true;
}

// The process id keeps test programs that run side by side from writing to the same file.
SoundFile::SoundFile() : mPath(testing::TempDir() + "sound-" + std::to_string(getpid()) + ".raw") {
    setenv("SDL_DISKAUDIOFILE", mPath.c_str(), 1);
}

SoundFile::~SoundFile() { std::filesystem::remove(mPath); }

std::vector<int16_t> SoundFile::samples() const {
    const std::string bytes = test::readFile(mPath);
    // The player may still be writing, so the file can end in half a sample. The division drops
    // it: 7 bytes give 3 samples, and 6 bytes are copied.
    std::vector<int16_t> samples(bytes.size() / sizeof(int16_t));
    std::copy_n(bytes.data(), samples.size() * sizeof(int16_t), reinterpret_cast<char*>(samples.data()));
    return samples;
}

std::vector<int64_t> TestPlay::Record::codes(int32_t what) const {
    std::vector<int64_t> found;
    for (const Notice& notice : notices) {
        if (notice.what == what) found.push_back(notice.code);
    }
    return found;
}

// Keeps the order of arrival and repeats, not the order of the arguments, so a test can compare
// the result with the sequence it expects.
std::vector<int32_t> TestPlay::Record::order(std::initializer_list<int32_t> whats) const {
    std::vector<int32_t> found;
    for (const Notice& notice : notices) {
        if (std::ranges::count(whats, notice.what) > 0) found.push_back(notice.what);
    }
    return found;
}

struct TestPlay::Listener final : NotifyListener {
    explicit Listener(Hook function) : hook(std::move(function)) {}

    void onNotify(RefPtr<QxFlexPlayer>& player, int32_t what, int64_t code, String& info) override {
        // Recorded before the hook runs, so the hook finds its own notice in the record. The hook
        // runs outside the lock, since it may call the player or read the record, which takes the
        // same mutex.
        change([&] { record.notices.push_back({what, code, info.toStdString()}); });
        if (hook) hook(*player, what);
    }
    void onReleased(RefPtr<QxFlexPlayer>&, QxAVQuery& query) override {
        change([&] {
            ++record.releases;
            // The copy lets a test question the query after this call has returned.
            record.lastQuery = query;
        });
    }
    static void onPicture(void* self, const QxVideoFrame& frame) {
        // A row through the frame counter tells the pictures apart.
        const auto* row = reinterpret_cast<const char*>(frame.pixels) + frame.height / 2 * frame.stride;
        // Hashes the middle row at 4 bytes a pixel; the stride is used only to find the row, so
        // padding doesn't count.
        const size_t hash = std::hash<std::string_view>()({row, frame.width * 4});
        auto& listener = *static_cast<Listener*>(self);
        listener.change([&] {
            listener.record.pictures.push_back({frame.ptsMs, frame.width, frame.height, hash});
        });
    }

    void change(const std::function<void()>& edit) {
        std::lock_guard lock(mutex);
        edit();
        changed.notify_all();
    }

    const Hook hook;
    std::mutex mutex;
    std::condition_variable changed;
    Record record;
};

TestPlay::TestPlay(const std::string& url, const TestOptions& options, Hook hook)
    : TestPlay(url, makePlayer(options), std::move(hook)) {}

// Members are initialised in the order of their declaration, so the listener exists before the
// window takes its pointer.
TestPlay::TestPlay(const std::string& url, RefPtr<QxFlexPlayer> player, Hook hook)
    : mListener(makeRef<Listener>(std::move(hook))),
      mPlayer(std::move(player)),
      mWindow(QxWindowFactory::fromVideoFrameCallback(mListener.get(), Listener::onPicture)) {
    mPlayer->setListener(mListener);
    mPlayer->setDataSource(String::fromStd(url));
    mWindow.bindPlayer(mPlayer);
}

TestPlay::~TestPlay() {
    mPlayer->release();
    // Returning earlier would let the listener go while the engine could still call it.
    EXPECT_TRUE(awaitReleased());
    EXPECT_EQ(record().releases, 1);
}

TestPlay& TestPlay::start() {
    mPlayer->prepare();
    mPlayer->play();
    return *this;
}

TestPlay::Record TestPlay::record() const {
    std::lock_guard lock(mListener->mutex);
    return mListener->record;
}

// The condition runs with the mutex held, so it must use the record it is given; calling record()
// inside would lock twice.
bool TestPlay::await(const std::function<bool(const Record&)>& condition) const {
    const Record& record = mListener->record;
    const auto hasEnded = [&] {
        return record.count(notice::kError) > 0 && record.count(notice::kPlayerStopped) > 0;
    };
    std::unique_lock lock(mListener->mutex);
    // An error followed by the stop ends the wait early, as nothing more will come.
    mListener->changed.wait_for(lock, kPatience, [&] { return condition(record) || hasEnded(); });
    // Asked again, because the wait also ends on a failure or at the limit.
    if (condition(record)) return true;
    std::string seen;
    for (const Notice& notice : record.notices)
        seen += testing::PrintToString(std::pair(notice.what, notice.code));
    ADD_FAILURE() << "gave up after " << record.pictures.size() << " pictures and the notices " << seen;
    return false;
}

bool TestPlay::await(int32_t what, size_t count) const {
    // Counts from the beginning of the play: a notice that came earlier satisfies this at once.
    return await([=](const Record& record) { return record.count(what) >= count; });
}

bool TestPlay::awaitMorePictures(size_t count) const {
    // Makes the count absolute: with 12 pictures so far, asking for 5 more waits for 17.
    count += record().pictures.size();
    return await([=](const Record& record) { return record.pictures.size() >= count; });
}

bool TestPlay::awaitReleased() const {
    std::unique_lock lock(mListener->mutex);
    // Unlike await, this adds no test failure of its own, so callers must check the result.
    return mListener->changed.wait_for(lock, kPatience, [&] { return mListener->record.releases > 0; });
}

}  // namespace nimbrel::qxplayer
