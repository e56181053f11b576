// Weak references. An object that allows them has a member WeakHolder<Itself> mWeakHolder{this}; others make
// WeakPtr<Itself> from that holder and lock() it when they need the object.
#pragma once

#include <cstdint>

#include "runtime/kit/Mutex.h"
#include "runtime/kit/RefPtr.h"

namespace com::zq::plinthkit {

// Shared by one holder and its weak pointers, and outlives the object as long as these remain.
class ORVANE_EXPORT WeakBox final : public BaseRef {
public:
    WeakBox(uint64_t typedObject, BaseRef* object) : mTypedObject(typedObject), mObject(object) {}

    // The object's typed address with a new reference for the caller, or 0 when it is gone or going.
    uint64_t lock();
    void markDead();

private:
    const uint64_t mTypedObject;
    BaseRef* const mObject;

    Mutex mMutex;  // keeps the object's memory in place during lock()
    bool mAlive = true;
};

template <class T>
class WeakHolder;
template <class T>
class WeakPtr;

template <>
class ORVANE_EXPORT WeakHolder<BaseRef> {
public:
    WeakHolder(uint64_t typedThis, BaseRef* baseThis) : mBox(makeRef<WeakBox>(typedThis, baseThis)) {}
    ~WeakHolder() { mBox->markDead(); }
    WeakHolder(const WeakHolder&) = delete;
    WeakHolder& operator=(const WeakHolder&) = delete;

    const RefPtr<WeakBox>& box() const { return mBox; }

private:
    const RefPtr<WeakBox> mBox;
};

template <>
class ORVANE_EXPORT WeakPtr<BaseRef> {
public:
    WeakPtr() = default;
    explicit WeakPtr(const RefPtr<WeakBox>& box) : mBox(box) {}

    uint64_t lock() const { return mBox ? mBox->lock() : 0; }

private:
    RefPtr<WeakBox> mBox;
};

template <class T>
class WeakHolder : public WeakHolder<BaseRef> {
public:
    explicit WeakHolder(T* self) : WeakHolder<BaseRef>(reinterpret_cast<uint64_t>(self), self) {}
};

template <class T>
class WeakPtr {
public:
    WeakPtr() = default;
    WeakPtr(const WeakHolder<T>& holder) : mWeak(holder.box()) {}

    // Empty when the object is gone, or when its last reference has just been dropped.
    RefPtr<T> lock() const { return RefPtr<T>::adopt(reinterpret_cast<T*>(mWeak.lock())); }

private:
    WeakPtr<BaseRef> mWeak;
};

}  // namespace com::zq::plinthkit
