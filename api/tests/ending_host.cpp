// A host that ends while its player is busy: ending_host WAY DELAY_MS URL [WINDOW]
// The way is "return", "exit" (on another thread) or "notice" (inside the next one). The status is to be 42.
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <string>
#include <thread>

#include "api/include/Orvane.h"

using namespace tesselplayer::orvane;

namespace {

constexpr int kStatus = 42;

std::atomic<bool> endsInNotice = false;

struct Viewer final : OrvaneObserver {
    void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) override {
        if (endsInNotice.exchange(false)) std::exit(kStatus);
    }
};

}  // namespace

int main(int count, char** arguments) {
    const std::string way = arguments[1];
    Orvane* player = Orvane::create();
    player->setObserver(new Viewer);
    if (count > 4) player->setSurface(reinterpret_cast<void*>(std::stoul(arguments[4])));
    if (way == "notice")
        player->enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    player->setPlayUrl(arguments[3]);
    player->play();
    std::this_thread::sleep_for(std::chrono::milliseconds(std::stoi(arguments[2])));
    if (way == "return") return kStatus;
    if (way == "exit") std::thread([] { std::exit(kStatus); }).detach();
    endsInNotice = way == "notice";
    for (;;) pause();
}
