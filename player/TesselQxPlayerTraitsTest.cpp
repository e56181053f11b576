#include "player/TesselQxPlayerTraits.h"

#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

namespace tesselplayer::module {
namespace {

using namespace nimbrel::qxplayer;

struct Listener : TesselVoiceTraitCallback {
    int32_t onAudioOpen(const AudioMediaInfo&) override { return 0; }
    int32_t onAudioWrite(AudioFrameInfo&& frame) override {
        last.emplace(std::move(frame));
        ++writes;
        return 0;
    }
    void onAudioClose() override {}

    std::optional<AudioFrameInfo> last;
    std::atomic<int32_t> writes = 0;
};

TEST(Traits, CopySoundUntilTheyAreUnbound) {
    auto listener = std::make_unique<Listener>();
    EXPECT_FALSE(makeTrait(TesselTraitType::kLiveCallbackTrait, listener.get()).native);
    const TesselTrait trait = makeTrait(TesselTraitType::kExtVoiceCallbackTrait, listener.get());
    const auto& voice = *static_cast<const VoiceFunctions*>(trait.native->table());

    uint8_t samples[] = {1, 2, 3, 4};
    uint8_t* planes[AudioFrameRecord::kMaxPlanes] = {samples, nullptr, samples};
    const AudioFormatRecord interleaved{.channels = 2, .sampleFormat = 1};
    const AudioFormatRecord planar{.channels = 12, .sampleFormat = 6};  // more than there are planes
    AudioFrameRecord frame{.planes = planes, .planeBytes = sizeof samples, .samples = 1};
    AudioFrameRecord empty{.planes = planes};
    EXPECT_EQ(voice.open(trait.native, &interleaved), 0);
    EXPECT_EQ(voice.write(trait.native, &frame), 0);
    EXPECT_EQ(listener->last->planeCount, 1);
    EXPECT_EQ(voice.open(trait.native, &planar), 0);
    EXPECT_EQ(voice.write(trait.native, &empty), -1);

    std::thread engine([&] {
        while (voice.write(trait.native, &frame) == 0) std::this_thread::yield();
        trait.native->releaseNativeObj();
    });
    while (listener->writes == 1) std::this_thread::yield();
    trait.link->unbindCallback();
    const AudioFrameInfo last = *listener->last;
    listener.reset();
    engine.join();

    EXPECT_EQ(last.planeCount, 8);
    EXPECT_EQ(last.planes[1], nullptr);
    EXPECT_NE(last.planes[2], samples);
    EXPECT_EQ(last.planes[2][3], 4);
}

}  // namespace
}  // namespace tesselplayer::module
