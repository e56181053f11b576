// Takes over the objects of one kind that a host hands to a player. Their destructors may call the player, so
// it waits for those that others still use: a request takes long, or a thread is about to leave its last
// notice.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <vector>

namespace tesselplayer::orvane {

template <class T>
class HostObjects {
public:
    ~HostObjects() { end(); }

    // On the caller's thread, so that the object is deleted also when the call is dropped. One that is owned
    // already gets no second owner.
    std::shared_ptr<T> adopt(T* object, bool isAwaited = true) {
        if (!object) return nullptr;
        std::lock_guard lock(mMutex);
        std::erase_if(mOwned, [](const Entry& entry) { return entry.owner.expired(); });
        for (const Entry& entry : mOwned) {
            if (entry.object != object) continue;
            if (auto owner = entry.owner.lock()) return owner;
        }
        std::shared_ptr<T> owner(object, [this, isAwaited](T* owned) {
            delete owned;
            if (!isAwaited) return;
            std::lock_guard lock(mMutex);
            --mAwaited;
            mDeleted.notify_all();  // under the lock: whoever waits may delete this
        });
        mAwaited += isAwaited;
        mOwned.push_back({object, owner});
        return owner;
    }

    // These two on the player's thread only. The old object goes when the new one is in its place, since its
    // destructor may call the player.
    void replace(std::shared_ptr<T> next) { mCurrent.swap(next); }
    const std::shared_ptr<T>& current() const { return mCurrent; }

    // All that are awaited have been deleted when this returns. The player's thread is gone.
    void end() {
        replace(nullptr);
        std::unique_lock lock(mMutex);
        mDeleted.wait(lock, [this] { return mAwaited == 0; });
    }

private:
    struct Entry {
        const T* object;
        std::weak_ptr<T> owner;
    };

    std::mutex mMutex;  // guards the members up to mCurrent
    std::condition_variable mDeleted;
    std::vector<Entry> mOwned;
    int mAwaited = 0;
    std::shared_ptr<T> mCurrent;
};

}  // namespace tesselplayer::orvane
