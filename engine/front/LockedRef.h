// One reference that any thread may read and replace.
#pragma once

#include <mutex>
#include <utility>

namespace nimbrel::qxplayer {

// Holder is a RefPtr or a Strong. The object is used, and released, outside the lock.
template <class Holder>
class LockedRef {
public:
    LockedRef() = default;
    explicit LockedRef(Holder object) : mObject(std::move(object)) {}

    Holder get() const {
        std::lock_guard lock(mMutex);
        return mObject;
    }
    Holder exchange(Holder object) {
        std::lock_guard lock(mMutex);
        mObject.swap(object);
        return object;
    }
    Holder take() { return exchange(nullptr); }

private:
    mutable std::mutex mMutex;
    Holder mObject;
};

}  // namespace nimbrel::qxplayer
