// One play through the facade, for tests: it records what the host would see and lets the test wait for it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/front/QxFlexPlayer.h"

namespace nimbrel::qxplayer {

using com::zq::plinthkit::makeRef;
using com::zq::plinthkit::RefPtr;
using com::zq::plinthkit::String;

// Legacy ints and the configuration's ints alike, by their ids.
using TestOptions = std::map<int32_t, int32_t>;

QxOnceConfig makeConfig(const TestOptions& options);
TestOptions liveOptions(TestOptions more = {});  // what the live layer hands in by default
std::string mediaPath(const std::string& name);

// Polls; false when it hasn't come true after a very generous time.
bool eventually(const std::function<bool()>& condition);

// Without this, sound goes nowhere. For the rest of the process, before its first player.
class SoundFile {
public:
    SoundFile();
    ~SoundFile();
    std::vector<int16_t> samples() const;  // what has been played so far

private:
    std::string mPath;
};

class TestPlay {
public:
    struct Notice {
        int32_t what;
        int64_t code;
        std::string info;
    };
    struct Picture {
        int64_t ptsMs;
        uint32_t width, height;
        size_t hash;
    };
    struct Record {
        std::vector<Notice> notices;
        std::vector<Picture> pictures;
        int releases = 0;
        std::optional<QxAVQuery> lastQuery;  // of onReleased

        size_t count(int32_t what) const { return codes(what).size(); }
        std::vector<int64_t> codes(int32_t what) const;
        std::vector<int32_t> order(std::initializer_list<int32_t> whats) const;  // of these notices only
    };
    using Hook = std::function<void(QxFlexPlayer&, int32_t what)>;

    // Pictures go to a callback window. The hook runs inside each notification.
    explicit TestPlay(const std::string& url, const TestOptions& options = {}, Hook hook = {});
    TestPlay(const std::string& url, RefPtr<QxFlexPlayer> player, Hook hook = {});
    ~TestPlay();  // releases, and expects onReleased once

    QxFlexPlayer* operator->() const { return mPlayer.get(); }
    const RefPtr<QxFlexPlayer>& player() const { return mPlayer; }
    const QxWindowClient& window() const { return mWindow; }
    TestPlay& start();  // prepare and play

    Record record() const;
    // False after a very generous time, and as soon as an error makes it hopeless.
    bool await(const std::function<bool(const Record&)>& condition) const;
    bool await(int32_t what, size_t count = 1) const;
    bool awaitMorePictures(size_t count) const;
    bool awaitReleased() const;

private:
    struct Listener;

    const RefPtr<Listener> mListener;
    const RefPtr<QxFlexPlayer> mPlayer;
    const QxWindowClient mWindow;
};

}  // namespace nimbrel::qxplayer
