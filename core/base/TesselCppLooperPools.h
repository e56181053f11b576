// Keeps the loopers that finished players gave back, so that a new player needs no new thread.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "core/base/TesselCppLooper.h"
#include "platform/export.h"

namespace tesselplayer::base {

class ORVANE_EXPORT TesselCppLooperPools {
public:
    static TesselCppLooperPools& getInstance();  // never destroyed

    // The looper that has been idle longest, renamed and taking tasks again, else a new one.
    std::shared_ptr<TesselCppLooper> obtain(const std::string& name);

    // Keeps the looper and returns true, or stops it when enough are idle. The caller has refused new tasks
    // on it and waited until it was empty. The pointer is empty afterwards.
    bool recycle(std::shared_ptr<TesselCppLooper>&& looper);

    int32_t size() const;  // idle loopers
    int32_t maxSize() const;
    void setMaxSize(int32_t maxSize);  // 0 or less means no limit; loopers that are idle already stay

private:
    TesselCppLooperPools() = default;
    ~TesselCppLooperPools() = default;

    mutable std::mutex mMutex;  // guards the members below
    std::deque<std::shared_ptr<TesselCppLooper>> mIdle;
    int32_t mMaxSize = -1;
};

}  // namespace tesselplayer::base
