// A lock for hosts; no player uses it. A thread that holds it may take it again, and must release it as
// often. Works with std::lock_guard and its kin.
#pragma once

#include <mutex>

#include "platform/export.h"

namespace tesselplayer::base {

class ORVANE_EXPORT TesselRecursiveMutex {
public:
    TesselRecursiveMutex();
    ~TesselRecursiveMutex();

    void lock();
    void unlock();
    void checkLock();    // no effect
    void checkUnlock();  // no effect

private:
    std::recursive_mutex mMutex;
};

}  // namespace tesselplayer::base
