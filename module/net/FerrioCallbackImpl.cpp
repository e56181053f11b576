#include "module/net/FerrioCallbackImpl.h"

#include <algorithm>

#include "api/include/OrvaneGlobalObserver.h"
#include "core/base/TesselLog.h"
#include "platform/library_call.h"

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
    if (observer) platform::callHost([&] { observer->onGlobalEvent(event, context); });
}

void FerrioCallbackImpl::onLog(int32_t level, const char* tag, const char* text) {
    using Level = base::TesselLog::LogLevel;
    const auto given = static_cast<Level>(level);
    if (given < Level::Verbose || given > Level::Fatal || !tag || !text) return;
    base::TesselLog::rivlogPrint(std::min(given, Level::Error), tag, text);
}

}  // namespace tesselplayer::module
