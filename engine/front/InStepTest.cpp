// Whether pictures and sound that were recorded together are played together, whatever a server sends.
#include <gtest/gtest.h>

#include <algorithm>
#include <list>

#include "engine/front/TestPlay.h"
#include "tests/support/LiveOrigin.h"

namespace nimbrel::qxplayer {
namespace {

using namespace std::chrono_literals;
using test::FlvTag;

// These index the arrays below and have to agree with the stream numbers that the engine passes to
// receive().
constexpr int32_t kVideo = 0, kAudio = 1;
constexpr int64_t kInStepMs = 60;  // a picture's duration, and the test's own delay
constexpr size_t kPictures = 15;   // in a row

// A live play that knows when each picture and each sound was recorded, whatever the origin has stamped on
// it.
class Recording {
public:
    using Edit = std::function<bool(FlvTag& tag, int64_t sinceStartMs)>;

    // The edit is the origin's trouble.
    explicit Recording(TestOptions options = {}, Edit edit = nullptr, test::LiveOrigin::Habits habits = {})
        : mEdit(std::move(edit)) {
        // The habits, the edit and the trait have to be in place before start() asks for the
        // stream. A packet that only one side has counted would shift the pairing of sent and
        // received ones for good.
        mOrigin.setHabits("/live/", habits);
        mOrigin.setEdit([this](FlvTag& tag) { return send(tag); });
        mPlay.emplace(mOrigin.url("/live/h264_aac.flv"), liveOptions(std::move(options)));
        QxTraitObject trait(kLiveTrait, new Trait(*this));
        (*mPlay)->setTraitObject(kLiveTrait, trait);
        mWindow = QxWindowFactory::fromVideoFrameCallback(this, onPicture);
        mWindow.bindPlayer(mPlay->player());
        mPlay->start();
    }
    // A stuck window would hold onPicture() in its loop, so it is let go first. The play then ends
    // while the members that its callbacks use still exist.
    ~Recording() {
        isWindowStuck = false;
        mPlay.reset();
    }

    QxFlexPlayer* operator->() const { return mPlay->player().get(); }
    TestPlay& play() { return *mPlay; }

    int64_t newestMs() const {  // of the pictures shown, since the first one sent
        std::lock_guard lock(mMutex);
        return mNewestMs;
    }
    // Of what the origin has sent.
    int64_t behindMs() const {
        std::lock_guard lock(mMutex);
        // With a picture of 3000 ms sent last and one of 2200 ms shown last, this is 800. It is 0
        // until a picture has been sent.
        return mSent[kVideo].empty() ? 0 : mSent[kVideo].back() - mNewestMs;
    }
    bool awaitPictureOf(int64_t ms) const {
        return eventually([=, this] { return newestMs() >= ms; });
    }
    // How far the pictures were ahead of what was heard, since the last call of the next operation.
    std::vector<int64_t> leadsMs() const {
        std::lock_guard lock(mMutex);
        return mLeadsMs;
    }
    void forgetLeads() {
        std::lock_guard lock(mMutex);
        mLeadsMs.clear();
    }
    // Answers once so many pictures in a row have kept step.
    bool getsInStep() {
        // Only leads from after this call count, so an earlier good stretch can't answer for a
        // later one.
        forgetLeads();
        return eventually([this] {
            const std::vector<int64_t> leads = leadsMs();
            // One bad lead only delays the answer. Of 20 leads with the fourth out of step, the
            // last 15 are the sixth to the twentieth, and they pass.
            return leads.size() >= kPictures && std::all_of(leads.end() - kPictures, leads.end(), isInStep);
        });
    }
    // Answers once sound is played that much later.
    bool isHeardFor(int64_t ms) {
        // Compares times of the wall clock, not stamps of the stream, so it holds even when those
        // jump.
        const int64_t endMs = av_gettime_wallclock_ms() + ms;
        return eventually([=, this] {
            return (*mPlay)->getQuery().getDynamicInt64(Int64DynamicKey(option::kLastAudioRenderTime), 0) >=
                   endMs;
        });
    }
    // Too early counts like too late: 60 and -60 pass, 61 and -61 don't.
    static bool isInStep(int64_t leadMs) { return std::abs(leadMs) <= kInStepMs; }

    // Atomic, because the test sets these while onPicture() reads them outside the lock.
    std::atomic<bool> isWindowStuck = false;
    std::atomic<int64_t> pictureCostMs = 0;

private:
    // Ties the stamp under which a packet reached the player to the time at which it was really
    // recorded.
    struct Packet {
        int64_t pts, recordedMs;
    };

    // Leads the engine's plain function pointers back to the recording, which has to outlive it.
    struct Trait final : QxNativeTrait {
        static const LiveFunctions kFunctions;

        explicit Trait(Recording& owner) : QxNativeTrait(kLiveTrait, 1, &kFunctions), recording(owner) {}
        Recording& recording;
    };

    bool send(FlvTag& tag) {
        // Passed on but not counted, since mSent may hold only what receive() will see as a
        // packet.
        if (tag.isConfiguration() || tag.type == FlvTag::kScript) return true;
        std::lock_guard lock(mMutex);
        if (!mFirstMs) mFirstMs = tag.timeMs;
        // Taken before the edit, which may change the stamp. This is how the true time survives
        // the trouble.
        const int64_t recordedMs = tag.timeMs - *mFirstMs;
        // A tag that the edit holds back never arrives, so it must not be noted as sent.
        if (mEdit && !mEdit(tag, recordedMs)) return false;
        mSent[tag.type == FlvTag::kVideo ? kVideo : kAudio].push_back(recordedMs);
        return true;
    }
    void receive(int32_t stream, int64_t dts, int64_t pts) {
        std::lock_guard lock(mMutex);
        std::vector<Packet>& received = mReceived[stream];
        // The nth packet received is the nth one sent. When two are there already, the new one
        // takes entry 2 of mSent; with 80 ms there and a pts 40 ms after the dts, it was recorded
        // for 120 ms. The index is read before the packet is added.
        received.push_back({pts, mSent[stream].at(received.size()) + pts - dts});
    }
    // The caller holds the lock and makes sure that the stream has a packet. A position between
    // packets is reckoned from the nearest: if that has pts 1000 and was recorded at 400, then
    // 1020 means 420.
    int64_t recordedMs(int32_t stream, int64_t pts) const {
        const std::vector<Packet>& packets = mReceived[stream];
        // Searched from the newest packet back, so that among equally near ones the latest wins.
        // Stamps come twice when a publisher starts anew.
        const auto nearest =
            std::ranges::min_element(packets.rbegin(), packets.rend(), {},
                                     [=](const Packet& packet) { return std::abs(packet.pts - pts); });
        return nearest->recordedMs + pts - nearest->pts;
    }

    static void onPicture(void* self, const QxVideoFrame& frame) {
        auto& recording = *static_cast<Recording*>(self);
        // Read before the lock is taken, so that waiting for it doesn't count as a lead.
        const int64_t heardPts = (*recording.mPlay)->getCurrentPosition();
        {
            std::lock_guard lock(recording.mMutex);
            recording.mNewestMs = recording.recordedMs(kVideo, frame.ptsMs);
            // A picture of 2040 ms shown while sound of 2000 ms is heard leads by 40. Negative
            // values are late pictures.
            if (!recording.mReceived[kAudio].empty())  // the first picture doesn't wait for the sound
                recording.mLeadsMs.push_back(recording.mNewestMs - recording.recordedMs(kAudio, heardPts));
        }
        // Outside the lock, or a slow window would also hold up send() and receive().
        std::this_thread::sleep_for(std::chrono::milliseconds(recording.pictureCostMs));
        while (recording.isWindowStuck) std::this_thread::sleep_for(5ms);
    }

    const Edit mEdit;
    mutable std::mutex mMutex;  // guards the members below
    std::optional<int64_t> mFirstMs;
    std::vector<int64_t> mSent[2];
    std::vector<Packet> mReceived[2];
    int64_t mNewestMs = -1;
    std::vector<int64_t> mLeadsMs;

    // Declared after the members that send() uses, and so destroyed before them.
    test::LiveOrigin mOrigin{{.joinAfterMs = 900}};
    std::optional<TestPlay> mPlay;
    QxWindowClient mWindow;
};

// Only the function that reports packets is given; it gets the trait itself and finds the
// recording through it.
const LiveFunctions Recording::Trait::kFunctions = {
    nullptr,
    [](QxNativeTrait* self, int32_t stream, int64_t dts, int64_t pts, const String&) {
        static_cast<Trait*>(self)->recording.receive(stream, dts, pts);
    },
    nullptr, nullptr, nullptr};

TEST(InStep, WhateverTheTimeStampsDo) {
    struct Case {
        const char* name;
        Recording::Edit edit;
    };
    constexpr int64_t kTrouble = 2000;
    // Shifts a single tag, the first of its type from kTrouble on. The flag is shared because
    // copies of a std::function must agree on whether it has happened.
    const auto stray = [](uint8_t type, int64_t byMs) {
        return [=, isOver = std::make_shared<bool>()](FlvTag& tag, int64_t ms) {
            if (tag.type == type && ms >= kTrouble && !std::exchange(*isOver, true)) tag.timeMs += byMs;
            return true;
        };
    };
    const Case cases[] = {
        {"a picture from the future", stray(FlvTag::kVideo, 3000)},
        {"a picture from the past", stray(FlvTag::kVideo, -3000)},
        {"a picture that is to be shown hours after it is decoded",
         [isOver = std::make_shared<bool>()](FlvTag& tag, int64_t ms) {
             // In the body of an FLV video tag, the three bytes from here on hold the offset from
             // decoding to showing. 0x7FFFFF is 8,388,607 ms, about two hours and twenty minutes.
             constexpr size_t kOffsetAt = 2;
             if (tag.type == FlvTag::kVideo && ms >= kTrouble && !std::exchange(*isOver, true))
                 tag.body.replace(kOffsetAt, 3, "\x7F\xFF\xFF");
             return true;
         }},
        {"a sound from the future", stray(FlvTag::kAudio, 3000)},
        {"a sound from the past", stray(FlvTag::kAudio, -3000)},
        {"a publisher that starts anew after a time without pictures",
         [](FlvTag& tag, int64_t ms) {
             // From 2000 to 4000 ms only sound is sent. Then the stamps begin at 0 again, so a tag
             // recorded at 4500 carries 500.
             if (ms < kTrouble) return true;
             if (ms < kTrouble + 2000) return tag.type == FlvTag::kAudio;
             tag.timeMs = ms - kTrouble - 2000;
             return true;
         }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Recording recording({}, c.edit);
        ASSERT_TRUE(recording.awaitPictureOf(kTrouble + 500));
        EXPECT_TRUE(recording.getsInStep()) << testing::PrintToString(recording.leadsMs());
        EXPECT_GT(recording->getCurrentPosition(), recording.newestMs() - 1000) << "time must go on";
    }
}

// A clock that has yet to get there, or a picture from before, must hold up nothing.
TEST(InStep, WhenTheTimesOfBothTracksMeetAgain) {
    constexpr int64_t kTrouble = 2000, kHourMs = 3'600'000;
    const std::pair<const char*, Recording::Edit> cases[] = {
        {"a publisher without sound starts anew, and its sound comes first",
         [](FlvTag& tag, int64_t ms) {
             // A picture recorded at 1000 carries 3,601,000, and sound recorded at 2100 carries
             // 100. The pictures follow 300 ms after the first sound.
             tag.timeMs = ms < kTrouble ? ms + kHourMs : ms - kTrouble;
             return tag.type == FlvTag::kVideo ? ms < kTrouble || ms >= kTrouble + 300 : ms >= kTrouble;
         }},
        {"the sound is an hour behind at first",
         [](FlvTag& tag, int64_t ms) {
             // For two seconds the sound carries its plain time and the pictures an hour more.
             // From then on both carry the hour.
             tag.timeMs = ms + (tag.type == FlvTag::kAudio && ms < kTrouble ? 0 : kHourMs);
             return true;
         }},
    };
    for (const auto& [name, edit] : cases) {
        SCOPED_TRACE(name);
        Recording recording({}, edit);
        ASSERT_TRUE(recording.awaitPictureOf(kTrouble + 500));
        EXPECT_TRUE(recording.getsInStep()) << testing::PrintToString(recording.leadsMs());
    }
}

// Late pictures still belong to their sound, however late they are.
TEST(InStep, AfterTheWindowHasBeenStuck) {
    Recording recording({{option::kAvNoSyncThreshold, 1000}});
    ASSERT_TRUE(recording.getsInStep());
    recording.isWindowStuck = true;
    const int64_t positionMs = recording->getCurrentPosition();
    // Three times the threshold set above, so that the pictures are late beyond it.
    ASSERT_TRUE(eventually([&] { return recording->getCurrentPosition() > positionMs + 3000; }));
    recording.isWindowStuck = false;
    EXPECT_TRUE(recording.getsInStep()) << testing::PrintToString(recording.leadsMs());
}

// The cache is full of late pictures by then. The encoder marks where it begins to refresh them instead.
TEST(InStep, AfterTheWindowHasBeenStuckAlsoWithoutKeyFrames) {
    // The length is given because the text starts with zero bytes, at which a plain C string would
    // end.
    const std::string refresh("\0\0\0\5\6\6\1\x84\x80", 9);
    Recording recording({{option::kLiveStreamMaxCacheSeconds, 2}},
                        [&, hasBegun = false](FlvTag& tag, int64_t) mutable {
                            if (tag.type != FlvTag::kVideo) return true;
                            // Lets the first key frame through, without which nothing could be
                            // decoded, and holds back the later ones.
                            if (tag.isKeyFrame()) return !std::exchange(hasBegun, true);
                            tag.body.insert(5, refresh);
                            return true;
                        });
    ASSERT_TRUE(recording.getsInStep());
    recording.isWindowStuck = true;
    // Longer than the two seconds that the cache may hold.
    ASSERT_TRUE(recording.isHeardFor(5000));
    recording.isWindowStuck = false;
    EXPECT_TRUE(recording.getsInStep()) << testing::PrintToString(recording.leadsMs());
}

// Sound that goes on after a gap waits for its pictures, but not for a window.
TEST(InStep, SoundGoesOnWhileTheWindowIsStuck) {
    // The first 300 ms of each second have no sound.
    Recording recording(
        {}, [](FlvTag& tag, int64_t ms) { return tag.type != FlvTag::kAudio || ms % 1000 >= 300; });
    // Here the pictures are stamped an hour ahead, and sound comes only in the last 500 ms of
    // every two seconds.
    Recording ofOtherTimes({{option::kLiveStreamMaxCacheSeconds, 2}}, [](FlvTag& tag, int64_t ms) {
        if (tag.type == FlvTag::kVideo) tag.timeMs += 3'600'000;
        return tag.type != FlvTag::kAudio || ms % 2000 >= 1500;
    });
    for (Recording* each : {&recording, &ofOtherTimes}) {
        ASSERT_TRUE(each->awaitPictureOf(1000));
        each->isWindowStuck = true;
        EXPECT_TRUE(each->isHeardFor(5000));
    }
}

TEST(InStep, WithoutWaitingForAFirstPictureFromTheFuture) {
    constexpr int64_t kSoundAloneMs = 1500, kAheadMs = 0x1300;
    Recording recording({}, [isFirst = true](FlvTag& tag, int64_t ms) mutable {
        if (tag.type != FlvTag::kVideo || !isFirst) return true;
        // Sound goes alone for at least 1500 ms, and the first picture has to be a key frame to be
        // decodable.
        if (ms < kSoundAloneMs || !tag.isKeyFrame()) return false;
        isFirst = false;
        // This is the middle byte of the offset that starts at 2. 0x1300 is 4864, so the byte
        // becomes 0x13.
        tag.body[3] = kAheadMs >> 8;  // to be shown that much later than it is decoded
        return true;
    });
    ASSERT_TRUE(eventually([&] { return !recording.leadsMs().empty(); }));
    // A picture that had waited for its time would have a lead near 0 rather than above 2432.
    EXPECT_GT(recording.leadsMs().front(), kAheadMs / 2) << "it comes before its time";
    EXPECT_TRUE(recording.getsInStep());
}

TEST(InStep, HoweverLongAPictureTakesToShow) {
    // Both are more than a picture lasts, so such a window can't show every one in time.
    for (const int64_t costMs : {100, 300}) {
        Recording recording;
        recording.pictureCostMs = costMs;
        ASSERT_TRUE(recording.awaitPictureOf(3000));
        EXPECT_TRUE(recording.getsInStep()) << costMs << testing::PrintToString(recording.leadsMs());
    }
}

TEST(InStep, WhenPicturesLeaveTheServerLaterThanTheirSound) {
    const std::pair<int64_t, TestOptions> cases[] = {
        {1800, {}},
        {1800, {{option::kHurryType, 0}, {option::kHurryMillisecond, 1500}}},
        {4000, {{option::kHurryType, 1}, {option::kHurryMillisecond, 1500}}},
    };
    // A list, since the callbacks hold the address of a recording and it can't be moved. All of
    // them play at once, which shortens the test.
    std::list<Recording> recordings;
    for (const auto& [lateMs, options] : cases)
        recordings.emplace_back(options, nullptr, test::LiveOrigin::Habits{.picturesLateMs = lateMs});
    for (Recording& recording : recordings) {
        ASSERT_TRUE(recording.awaitPictureOf(7000));
        EXPECT_TRUE(recording.getsInStep()) << testing::PrintToString(recording.leadsMs());
        EXPECT_EQ(recording.play().record().count(notice::kFramesSkipped), 0u);
    }
}

#ifdef NDEBUG
// The most that the best of several plays may be behind after the pauses.
constexpr int64_t kOrdinaryDelayMs = 1500;
#else
constexpr int64_t kOrdinaryDelayMs = 2000;  // slow builds start later
#endif

// One that waited would fall behind by as much.
TEST(InStep, WithoutWaitingForATrackThatPauses) {
    constexpr int64_t kTrouble = 2000, kOver = 8000;
    const auto pauses = [](uint8_t type, int64_t lengthMs) {
        return [=](FlvTag& tag, int64_t ms) {
            // Between 2000 and 8000 ms, the first lengthMs of every two seconds are left out. 1500
            // leaves 500 ms of sound in each; 2000 leaves nothing for the whole six seconds.
            return tag.type != type || ms < kTrouble || ms >= kOver || ms % 2000 >= lengthMs;
        };
    };
    const std::pair<const char*, Recording::Edit> cases[] = {
        {"no sound at all", [](FlvTag& tag, int64_t) { return tag.type != FlvTag::kAudio; }},
        {"short pauses of the sound", pauses(FlvTag::kAudio, 300)},
        {"long pauses of the sound", pauses(FlvTag::kAudio, 1500)},
        {"pictures that stay away for long", pauses(FlvTag::kVideo, 2000)},
        {"a first sound from the future",
         [isFirst = true](FlvTag& tag, int64_t) mutable {
             if (tag.type == FlvTag::kAudio && std::exchange(isFirst, false)) tag.timeMs += 7000;
             return true;
         }},
    };
    // A busy machine may hold up a play as well, but not all of them.
    constexpr int kPlays = 4;
    for (const auto& [name, edit] : cases) {
        SCOPED_TRACE(name);
        std::list<Recording> recordings;
        for (int i = 0; i < kPlays; ++i) recordings.emplace_back(TestOptions(), edit);
        int64_t leastBehindMs = INT64_MAX;
        for (Recording& recording : recordings) {
            // A second after the last pause, when a wait would still show as delay.
            ASSERT_TRUE(recording.awaitPictureOf(kOver + 1000));
            leastBehindMs = std::min(leastBehindMs, recording.behindMs());
        }
        EXPECT_LT(leastBehindMs, kOrdinaryDelayMs);
        // Told by address, which works because the loop refers to the array's elements and doesn't
        // copy them. Without sound there are no leads, and getsInStep() would wait in vain.
        const bool hasSound = &edit != &cases[0].second;
        EXPECT_TRUE(!hasSound || recordings.front().getsInStep());
    }
}

TEST(InStep, WithoutWaitingTwiceForPicturesThatPauseWithoutSound) {
    constexpr int64_t kPauseAt = 5000, kPauseMs = 4800;
    // With 0 there is no sound at all, with 2000 it ends three seconds before the pictures pause.
    for (const int64_t mutedAtMs : {0, 2000}) {
        SCOPED_TRACE(mutedAtMs);
        Recording recording({}, [=](FlvTag& tag, int64_t ms) {
            if (tag.type == FlvTag::kAudio) return ms < mutedAtMs;
            return ms < kPauseAt || ms >= kPauseAt + kPauseMs;
        });
        ASSERT_TRUE(recording.awaitPictureOf(kPauseAt - 1500));
        const int64_t behindMs = recording.behindMs();
        ASSERT_TRUE(recording.awaitPictureOf(kPauseAt + kPauseMs + 500));
        // The pause itself may not be added to the delay: measured before and after, it may grow
        // by less than 2400 of the 4800 ms.
        EXPECT_LT(recording.behindMs(), behindMs + kPauseMs / 2);
    }
}

TEST(InStep, WhenPicturesAreWantedAgain) {
    Recording recording({{option::kVideoRenderStallThreshold, 1500}});
    ASSERT_TRUE(recording.getsInStep());
    // With 0 the pause ends at once, with 4000 only when that much sound is cached, so pictures
    // return both from a short and from a well-filled cache.
    for (const int64_t cachedMs : {0, 4000}) {
        SCOPED_TRACE(cachedMs);
        recording->pause();
        const auto cached = [&] {
            return recording->getQuery().getDynamicInt64(Int64DynamicKey(option::kAudioBufferLength), 0);
        };
        ASSERT_TRUE(eventually([&] { return cached() >= cachedMs; }));
        recording->play();
        ASSERT_TRUE(recording.getsInStep());

        const auto plays = [&](int64_t ms) {
            const int64_t positionMs = recording->getCurrentPosition();
            return eventually([&] { return recording->getCurrentPosition() > positionMs + ms; });
        };
        recording->setRadioMode(true);
        // Gives pictures that were already under way time to arrive before the leads are cleared.
        ASSERT_TRUE(plays(100));
        recording.forgetLeads();
        ASSERT_TRUE(plays(2000));
        EXPECT_TRUE(recording.leadsMs().empty()) << "pictures that nobody wants";
        recording->setRadioMode(false);
        ASSERT_TRUE(eventually([&] { return recording.leadsMs().size() >= kPictures; }));
        // Stricter than getsInStep(): no lead has been recorded since the clearing, so the very
        // first picture to return has to be in step as well.
        EXPECT_TRUE(std::ranges::all_of(recording.leadsMs(), Recording::isInStep))
            << testing::PrintToString(recording.leadsMs());
        // The two seconds without pictures exceed the threshold of 1500, yet were asked for and
        // are no stall.
        EXPECT_EQ(recording.play().record().count(notice::kVideoRenderStall), 0u);
    }
}

}  // namespace
}  // namespace nimbrel::qxplayer
