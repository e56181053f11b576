/*
 * Hands out a new reference only while the object lives and its count can rise.
 */
#include "runtime/kit/WeakPtr.h"

namespace com::zq::plinthkit {

uint64_t WeakBox::lock() {
    ScopedLock lock(mMutex);
    return mAlive && mObject->tryIncRef() ? mTypedObject : 0;
}

void WeakBox::markDead() {
    ScopedLock lock(mMutex);
    mAlive = false;
}

}  // namespace com::zq::plinthkit
