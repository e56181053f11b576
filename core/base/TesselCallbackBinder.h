// Lets long-lived services call back into objects that may go first.
#pragma once

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

namespace tesselplayer::base {

// The implementer of T holds one binder for itself and registers it with every service. A binder keeps itself
// alive but not its implementer, which therefore removes it from the lists before it goes.
template <class T>
struct TesselCallbackBinder {
    explicit TesselCallbackBinder(T* callback) : callback(callback) {}
    T* const callback;
};

// What a service keeps. Binders that went without being removed are dropped by the next operation.
template <class T>
class TesselCallbackList {
public:
    using Binder = std::shared_ptr<TesselCallbackBinder<T>>;

    bool add(const Binder& binder) {  // false when it is there already
        std::lock_guard lock(mMutex);
        if (find(binder) != mEntries.end()) return false;
        mEntries.push_back(binder);
        return true;
    }

    // False when it isn't there. No callback runs any more once this returns.
    bool remove(const Binder& binder) {
        std::lock_guard lock(mMutex);
        const auto entry = find(binder);
        if (entry == mEntries.end()) return false;
        mEntries.erase(entry);
        return true;
    }

    // Calls back with the lock held, so that remove can promise the above: a callback must not change this
    // list.
    template <class Call>
    void notify(Call&& call) {
        std::lock_guard lock(mMutex);
        std::erase_if(mEntries, [&](const std::weak_ptr<TesselCallbackBinder<T>>& entry) {
            const Binder binder = entry.lock();
            if (binder && binder->callback) call(*binder->callback);
            return !binder;
        });
    }

    // Calls back with no lock held, so a callback may change the list or notify it again. For a service that
    // shares its thread with those who remove their binders.
    template <class Call>
    void notifyUnlocked(Call&& call) {
        std::unique_lock lock(mMutex);
        const auto entries = mEntries;
        lock.unlock();
        for (const auto& entry : entries)
            if (const Binder binder = entry.lock(); binder && binder->callback) call(*binder->callback);
    }

private:
    auto find(const Binder& binder) {  // lock held
        std::erase_if(mEntries, [](const auto& entry) { return entry.expired(); });
        return std::ranges::find_if(mEntries, [&](const auto& entry) { return entry.lock() == binder; });
    }

    std::mutex mMutex;
    std::vector<std::weak_ptr<TesselCallbackBinder<T>>> mEntries;  // in order of registration
};

}  // namespace tesselplayer::base
