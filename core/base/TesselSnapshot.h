// A value that any thread may read while another one replaces it:
//   TesselSnapshot<Settings> settings;
//   settings.set(std::make_shared<const Settings>(...));
//   auto current = settings.get();  // stays as it is, whatever is set later
#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace tesselplayer::base {

// A copy starts with the same value.
template <class T>
class TesselSnapshot {
public:
    TesselSnapshot() = default;
    explicit TesselSnapshot(std::shared_ptr<const T> value) : mValue(std::move(value)) {}
    TesselSnapshot(const TesselSnapshot& other) : mValue(other.get()) {}
    TesselSnapshot& operator=(const TesselSnapshot& other) {
        set(other.get());
        return *this;
    }

    std::shared_ptr<const T> get() const {  // null until something was set
        std::lock_guard lock(mMutex);
        return mValue;
    }
    void set(std::shared_ptr<const T> value) {
        std::lock_guard lock(mMutex);
        mValue.swap(value);  // the old value goes with the argument, after the lock
    }

private:
    mutable std::mutex mMutex;
    std::shared_ptr<const T> mValue;
};

}  // namespace tesselplayer::base
