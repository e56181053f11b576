// Takes over the objects of one kind that a host hands to a player.
#pragma once

#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace tesselplayer::orvane {

template <class T>
class HostObjects {
public:
    // On the caller's thread, so that the object is deleted also when the call is dropped. One that is owned
    // already gets no second owner. The survivor goes after it.
    std::shared_ptr<T> adopt(T* object, std::shared_ptr<void> survivor = nullptr) {
        if (!object) return nullptr;
        std::lock_guard lock(mMutex);
        std::erase_if(mOwned, [](const Entry& entry) { return entry.owner.expired(); });
        for (const Entry& entry : mOwned) {
            if (entry.object != object) continue;
            if (auto owner = entry.owner.lock()) return owner;
        }
        std::shared_ptr<T> owner(object, [survivor = std::move(survivor)](T* owned) mutable {
            delete owned;
            survivor.reset();
        });
        mOwned.push_back({object, owner});
        return owner;
    }

    // These two on the player's thread only. The old object goes when the new one is in its place, since its
    // destructor may call the player.
    void replace(std::shared_ptr<T> next) { mCurrent.swap(next); }
    const std::shared_ptr<T>& current() const { return mCurrent; }

private:
    struct Entry {
        const T* object;
        std::weak_ptr<T> owner;
    };

    std::mutex mMutex;  // guards mOwned
    std::vector<Entry> mOwned;
    std::shared_ptr<T> mCurrent;
};

}  // namespace tesselplayer::orvane
