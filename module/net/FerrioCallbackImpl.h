// Takes the events of the live transport proxy to the host, and its lines to the log library.
#pragma once

#include <memory>
#include <mutex>

#include "module/net/FerrioWrapper.h"

namespace tesselplayer::orvane {
class OrvaneGlobalObserver;
}

namespace tesselplayer::module {

// One object serves the process. Any thread.
class FerrioCallbackImpl final : public FerrioWrapper::FerrioCallback {
public:
    // The observer stays the host's and may go at any time; an empty one ends the events.
    void setGlobalObserver(const std::shared_ptr<orvane::OrvaneGlobalObserver>& observer);

    void onEvent(void* context, const char* event) override;
    void onLog(int32_t level, const char* tag, const char* text) override;

private:
    std::mutex mMutex;  // guards mObserver
    std::weak_ptr<orvane::OrvaneGlobalObserver> mObserver;
};

}  // namespace tesselplayer::module
