// The traits that the bridge gives to the engine. Each turns the engine's calls through a table of functions
// into calls of one of the interfaces in TesselTraitCallbacks.h.
#pragma once

#include <memory>
#include <mutex>

#include "engine/player/QxNativeTrait.h"
#include "platform/mutex.h"
#include "player/TesselTraitCallbacks.h"

namespace tesselplayer::module {

// The way from a trait to its listener. The engine owns the trait and drops it when it likes, so the bridge
// holds this and never the trait. Any thread.
class TesselTraitLink {
public:
    explicit TesselTraitLink(TraitCallback* callback) : mCallback(callback) {}

    void unbindCallback() {  // no call runs or comes once this returns
        std::lock_guard lock(mMutex);
        mCallback = nullptr;
    }

    template <class Callback, class Call>
    void call(Call&& call) {
        std::lock_guard lock(mMutex);
        if (mCallback) call(static_cast<Callback&>(*mCallback));
    }

private:
    platform::Mutex mMutex;  // held during a call
    TraitCallback* mCallback;
};

struct TesselTrait {
    nimbrel::qxplayer::QxNativeTrait* native = nullptr;  // for the engine to take over
    std::shared_ptr<TesselTraitLink> link;
};

// Empty for a type that can't be opened, and for a callback that lacks the type's interface.
TesselTrait makeTrait(TesselTraitType type, TraitCallback* callback);

}  // namespace tesselplayer::module
