// Takes the events of the live transport proxy to the host.
#pragma once

#include <memory>
#include <mutex>

namespace tesselplayer::orvane {
class OrvaneGlobalObserver;
}

namespace tesselplayer::module {

// One object serves the process. Any thread.
class FerrioCallbackImpl {
public:
    // The observer stays the host's and may go at any time; an empty one ends the events.
    void setGlobalObserver(const std::shared_ptr<orvane::OrvaneGlobalObserver>& observer);

    void onEvent(void* context, const char* event);  // called by the proxy; the event is a JSON text

private:
    std::mutex mMutex;  // guards mObserver
    std::weak_ptr<orvane::OrvaneGlobalObserver> mObserver;
};

}  // namespace tesselplayer::module
