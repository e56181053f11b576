// Reference-counted closures: what threads, message loops, the daemon and resource pools run.
#pragma once

#include <concepts>
#include <type_traits>
#include <utility>

#include "runtime/kit/RefPtr.h"

namespace com::zq::plinthkit {

class ORVANE_EXPORT Callable : public BaseRef {
public:
    virtual void invoke() = 0;
};

// Holds one closure; its captures are released with the last reference.
template <class Lambda>
class Functor final : public Callable {
public:
    explicit Functor(Lambda closure) : mClosure(std::move(closure)) {}
    void invoke() override { mClosure(); }

private:
    Lambda mClosure;
};

template <class Signature>
class Function;

// Copies share the closure and its captured state.
template <>
class Function<void()> {
public:
    Function() = default;
    Function(RefPtr<Callable> callable) : mCallable(std::move(callable)) {}
    template <std::invocable Lambda,
              class = std::enable_if_t<!std::is_same_v<std::remove_cvref_t<Lambda>, Function>>>
    Function(Lambda&& closure)
        : mCallable(makeRef<Functor<std::decay_t<Lambda>>>(std::forward<Lambda>(closure))) {}

    // An empty function does nothing.
    void operator()() const {
        if (mCallable) mCallable->invoke();
    }
    explicit operator bool() const { return static_cast<bool>(mCallable); }

private:
    RefPtr<Callable> mCallable;
};

}  // namespace com::zq::plinthkit
