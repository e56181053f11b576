#include "core/base/TesselRecursiveMutex.h"

namespace tesselplayer::base {

TesselRecursiveMutex::TesselRecursiveMutex() = default;
TesselRecursiveMutex::~TesselRecursiveMutex() = default;
void TesselRecursiveMutex::lock() { mMutex.lock(); }
void TesselRecursiveMutex::unlock() { mMutex.unlock(); }
void TesselRecursiveMutex::checkLock() {}
void TesselRecursiveMutex::checkUnlock() {}

}  // namespace tesselplayer::base
