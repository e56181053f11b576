// For tests: keeps the messages that are logged while it lives.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/TesselLog.h"

namespace tesselplayer::base {

class TesselLogCapture {
public:
    explicit TesselLogCapture(TesselLog::LogLevel minLevel = TesselLog::LogLevel::Debug) {
        // mSink is made by its member initializer before this body runs, so it can be registered
        // here.
        TesselLog::addCallback(mSink, minLevel);
    }
    ~TesselLogCapture() { TesselLog::removeCallback(mSink.get()); }
    // A copy would share mSink, and the first of the two to be destroyed would end the capture for
    // both.
    TesselLogCapture(const TesselLogCapture&) = delete;
    TesselLogCapture& operator=(const TesselLogCapture&) = delete;

    // The messages since the last call, without their bracketed prefix.
    std::vector<std::string> take() {
        std::lock_guard lock(mSink->mutex);
        return std::exchange(mSink->messages, {});
    }

private:
    struct Sink : TesselLog::Callback {
        void onLog(const TesselLog::LogLevel&, const char*, const char*, const char*, int32_t,
                   const char* message, int32_t, int64_t) override {
            const std::string_view text = message;
            // Lines may arrive from several threads at once, and while take() empties the list.
            std::lock_guard lock(mutex);
            messages.emplace_back(text.substr(std::min(text.size(), text.find("] ") + 2)));
        }

        std::mutex mutex;
        std::vector<std::string> messages;
    };

    // Shared with the logger, so that a thread still delivering a line while the capture ends
    // writes into a living object.
    const std::shared_ptr<Sink> mSink = std::make_shared<Sink>();
};

}  // namespace tesselplayer::base
