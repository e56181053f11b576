// Measures how far the local wall clock is from network time (SNTP, RFC 5905), so that delays taken from a
// sender's time stamps can be corrected.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "core/base/TesselHandler.h"
#include "core/base/TesselSocket.h"
#include "platform/mutex.h"

namespace tesselplayer::module {

// Any thread. The library knows no servers of its own. A silent server gives way to the next, round the list;
// when sending has failed for the last one, the client falls silent and keeps its offset.
class TesselNTPClient final : private base::TesselSocket::Callback, private base::TesselHandler::Callback {
public:
    struct Settings {
        int32_t port = 123;
        int64_t replyTimeoutMs = 2000;
        int64_t updateIntervalMs = 300000;
        int64_t pauseAfterSilenceMs = 5000;
        int64_t pauseAfterFailureMs = 30000;
    };

    static TesselNTPClient& getInstance();  // with the default settings; never destroyed

    explicit TesselNTPClient(const Settings& settings) : mSettings(settings) {}
    ~TesselNTPClient() override;

    void setNtpServers(std::vector<std::string> servers);  // names or IPv4 addresses; before the start
    bool start();                                          // false without servers
    bool isStarted() const { return mStarted; }
    int64_t getOffset() const { return mOffsetMs; }  // network time minus local time, 0 until it is known

private:
    void handleMessage(const base::TesselMessage& message) override;
    void onStatusChanged(base::TesselSocket* socket, int32_t status) override;
    void onDataReceived(base::TesselSocket* socket, const char* data, size_t length, const std::string& ip,
                        int32_t port) override;
    void onError(base::TesselSocket* socket, int32_t errorCode, const std::string& errorMessage) override;

    void measure();
    void checkReply();
    bool sendData();
    void closeSocket();
    void moveToNextServer(const char* reason, bool wrapAround, int64_t pauseMs);

    const Settings mSettings;
    std::atomic<bool> mStarted = false;
    std::atomic<bool> mSocketError = false;
    std::atomic<int64_t> mOffsetMs = 0;
    std::shared_ptr<base::TesselSocket> mSocket;  // the handler's thread only, and never under mMutex

    platform::Mutex mMutex;  // guards the members below
    std::shared_ptr<base::TesselHandler> mHandler;
    std::vector<std::string> mServers;
    size_t mServerIndex = 0;
    std::string mServerIp;               // empty: resolve the name before the next request
    std::optional<int64_t> mSendTimeMs;  // while a reply is awaited
    bool mHasRefused = false;            // a packet since then; the others aren't logged
};

}  // namespace tesselplayer::module
