// Carries an object with the base kit's count through the engine's value interface.
#pragma once

#include "runtime/kit/RefPtr.h"

namespace com::zq::plinthkit {

template <class T>
class RefDyn;

// What the interface passes: the key tells which class the object has.
template <>
class RefDyn<BaseRef> {
public:
    RefDyn() = default;

    // Takes a reference of its own.
    void assign(BaseRef* object) { mTarget = RefPtr<BaseRef>(object); }
    void moveFrom(RefDyn& other) { mTarget = std::move(other.mTarget); }
    void reset() { mTarget.reset(); }
    explicit operator bool() const { return static_cast<bool>(mTarget); }

protected:
    RefPtr<BaseRef> mTarget;
};

// What the caller declares and reads.
template <class T>
class RefDyn : public RefDyn<BaseRef> {
public:
    RefDyn() = default;
    explicit RefDyn(T* object) { assign(object); }

    T* get() const { return static_cast<T*>(mTarget.get()); }
    T* operator->() const { return get(); }
    RefPtr<T> ref() const { return RefPtr<T>(get()); }
};

}  // namespace com::zq::plinthkit
