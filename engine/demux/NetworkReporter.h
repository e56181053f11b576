// Passes what an input's HTTP requests do on to its player's statistics.
#pragma once

#include <atomic>

#include "engine/player/AVLibraryCallbacks.h"
#include "platform/http_stream.h"

namespace com::zq::qxm::player {

// Used by the input's thread. Without callbacks it only counts.
class NetworkReporter final : public platform::HttpObserver {
public:
    void onOpenBegun(AVLibraryCallbacks* callbacks);
    // The timings are those of the start: the further requests of a playlist or a seek only count their
    // bytes.
    void onOpenEnded();  // successful or not

    void onHttpStep(Step step, const std::string& text) override;
    void onHttpBytes(size_t count) override;
    void onSocketError(SocketUse use, int error) override;
    void onReceiveBuffer(int bytes) override { mReceiveBufferBytes = bytes; }

    // Any thread.
    int64_t bytesReceived() const { return mBytes; }                    // since the open
    int32_t receiveBufferBytes() const { return mReceiveBufferBytes; }  // 0 without a socket

private:
    void report(SocketEvent event) { mCallbacks->socketLogCallback(event, 0); }

    AVLibraryCallbacks* mCallbacks = nullptr;
    std::atomic<int64_t> mBytes = 0;
    std::atomic<int32_t> mReceiveBufferBytes = 0;
    bool mIsOpen = false;
    std::string mServerIp;
    int64_t mResolvedTime = 0;
};

}  // namespace com::zq::qxm::player
