#include "module/net/FerrioCallbackImpl.h"

#include "api/include/OrvaneGlobalObserver.h"

namespace tesselplayer::module {

void FerrioCallbackImpl::setGlobalObserver(const std::shared_ptr<orvane::OrvaneGlobalObserver>& observer) {
    std::lock_guard lock(mMutex);
    mObserver = observer;
}

void FerrioCallbackImpl::onEvent(void* context, const char* event) {
    std::shared_ptr<orvane::OrvaneGlobalObserver> observer;
    {
        std::lock_guard lock(mMutex);
        observer = mObserver.lock();
    }
    // Unlocked: the host may set another observer from here.
    if (observer) observer->onGlobalEvent(event, context);
}

}  // namespace tesselplayer::module
