// The host that bench/soak.py drives: one player in a window, and guests that come and go beside it.
//
//     soak-host ORIGIN [LOG]
//
// It obeys these lines on its standard input and answers each with a line; at the input's end it exits,
// playing.
//     switch | pause | play | stop    for the player in the window
//     told                            "stall" or "error" when that is the last that the host has heard of it
//     guests N                        N new muted players of the small stream, in place of the present ones
//     count                           the pictures that the guests have shown and missed since the last count
//     clock SECONDS                   sets the process's wall clock that far off
#include <X11/Xlib.h>
#include <dlfcn.h>

#include <atomic>
#include <iostream>
#include <string>
#include <vector>

#include "api/include/Orvane.h"
#include "core/base/TesselLog.h"

namespace {

using namespace tesselplayer::orvane;

constexpr int64_t kPictureMs = 33;

std::atomic<int64_t> picturesShown, picturesMissed, wallClockOffsetSeconds;

// What a host knows that goes by the notices.
class Listener final : public OrvaneObserver {
public:
    std::string_view trouble() const { return mIsStalled ? "stall" : mHasFailed ? "error" : ""; }

private:
    void onStallStart(Orvane*) override { mIsStalled = true; }
    void onStallEnd(Orvane*) override { mIsStalled = false; }
    void onError(Orvane*, const OrvaneError&) override { mHasFailed = true; }
    void onPlayerStatusUpdate(Orvane*, const OrvaneStatus& status) override {
        if (status == OrvaneStatusPlaying) mHasFailed = false;
    }

    std::atomic<bool> mIsStalled = false, mHasFailed = false;
};

class Guest final : public OrvaneObserver {
    void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame& frame) override {
        if (mLastPts > 0 && frame.pts > mLastPts)
            picturesMissed += (frame.pts - mLastPts - kPictureMs / 2) / kPictureMs;
        mLastPts = frame.pts;
        ++picturesShown;
    }

    int64_t mLastPts = 0;
};

Orvane* startGuest(const std::string& origin) {
    Orvane* player = Orvane::create();
    player->setObserver(new Guest);
    player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    player->setMute(true);
    player->setPlayUrl((origin + "/guest/live/h264_360.flv").c_str());
    player->play();
    return player;
}

OrvaneStreamData describe(const std::string& origin) {
    const auto stream = [&](const std::string& path, OrvaneResolution resolution) {
        OrvaneStream stream((origin + path).c_str());
        stream.resolution = resolution;
        stream.setExtraParams(R"({"NetworkAdapt": {"Enabled": 1, "HurryMillisecond": 1500}})");
        return stream;
    };
    const OrvaneStream main[] = {stream("/main/live/h264_720.flv", OrvaneResolutionHD),
                                 stream("/main/live/h264_360.flv", OrvaneResolutionSD)};
    const OrvaneStream backup[] = {stream("/backup/live/h264_720.flv", OrvaneResolutionHD),
                                   stream("/backup/live/h264_360.flv", OrvaneResolutionSD)};
    OrvaneStreamData data(main, std::size(main), backup, std::size(backup));
    data.enableMainBackupSwitch = true;
    data.defaultResolution = OrvaneResolutionHD;
    return data;
}

}  // namespace

// Stands in for the C library's, for every library of the process.
extern "C" __attribute__((visibility("default"))) int clock_gettime(clockid_t clock,
                                                                    timespec* time) noexcept {
    static const auto real = reinterpret_cast<decltype(&clock_gettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
    const int result = real(clock, time);
    if (clock == CLOCK_REALTIME) time->tv_sec += wallClockOffsetSeconds;
    return result;
}

int main(int count, char** arguments) {
    Display* display = XOpenDisplay(nullptr);
    if (count < 2 || !display) return 2;
    const std::string origin = arguments[1];
    if (count > 2) tesselplayer::base::TesselLog::setFile(arguments[2]);
    const Window window = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1280, 720, 0, 0, 0);
    XMapWindow(display, window);
    XSync(display, False);

    Orvane* player = Orvane::create();
    auto* const listener = new Listener;  // the player, which lives as long as the process, deletes it
    player->setObserver(listener);
    player->setConfig(OrvaneConfiguration());
    player->setSurface(reinterpret_cast<void*>(window));
    player->setPlayStreamData(describe(origin));

    std::vector<Orvane*> guests;
    bool isSmall = false;
    for (std::string command; std::cin >> command; std::cout << std::endl) {
        std::cout << "ok";
        if (command == "play") player->play();
        if (command == "pause") player->pause();
        if (command == "stop") player->stop();
        if (command == "told") std::cout << ' ' << listener->trouble();
        if (command == "switch") {
            isSmall = !isSmall;
            player->switchResolution(isSmall ? OrvaneResolutionSD : OrvaneResolutionHD,
                                     OrvaneResolutionSwitchMethodReplay);
        }
        if (size_t wanted = 0; command == "guests" && std::cin >> wanted) {
            for (Orvane*& guest : guests) Orvane::release(guest);
            guests.resize(wanted);
            for (Orvane*& guest : guests) guest = startGuest(origin);
        }
        if (int64_t seconds = 0; command == "clock" && std::cin >> seconds) wallClockOffsetSeconds = seconds;
        if (command == "count")
            std::cout << ' ' << picturesShown.exchange(0) << ' ' << picturesMissed.exchange(0);
    }
}
