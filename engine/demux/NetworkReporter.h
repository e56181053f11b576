// Passes what an input's HTTP requests do on to its player's statistics.
#pragma once

#include "engine/player/AVLibraryCallbacks.h"
#include "platform/http_stream.h"

namespace com::zq::qxm::player {

// Without callbacks it reports nothing.
class NetworkReporter final : public platform::HttpObserver {
public:
    explicit NetworkReporter(AVLibraryCallbacks* callbacks = nullptr) : mCallbacks(callbacks) {}

    void onOpenBegun();
    // The timings are those of the start: the further requests of a playlist or a seek only count their
    // bytes.
    void onOpened() { mIsOpen = true; }

    void onHttpStep(Step step, const std::string& text) override;
    void onHttpBytes(size_t count) override;

private:
    void report(SocketEvent event) { mCallbacks->socketLogCallback(event, 0); }

    AVLibraryCallbacks* const mCallbacks;
    bool mIsOpen = false;
};

}  // namespace com::zq::qxm::player
