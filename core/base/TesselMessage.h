// What travels through a looper: a code with arguments for the handler's callback, or a task that the handler
// runs itself. Handlers make messages; everyone else reads, compares and prints them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "platform/export.h"

namespace tesselplayer::base {

class TesselHandler;

class ORVANE_EXPORT TesselRunnable {
public:
    virtual ~TesselRunnable();
    virtual void run() = 0;  // on the looper's thread
};

class ORVANE_EXPORT TesselMessage {
public:
    int32_t what() const { return mWhat; }  // -1 for tasks
    int32_t arg1() const { return mArg1; }
    int32_t arg2() const { return mArg2; }
    const std::shared_ptr<void>& obj() const { return mObj; }  // the payload, may be empty

    // Equal messages have the same handler, code, arguments, payload object, task number and runnable.
    bool operator==(const TesselMessage& other) const;
    bool operator<(const TesselMessage& other) const { return mWhat < other.mWhat; }
    bool operator>(const TesselMessage& other) const { return mWhat > other.mWhat; }
    std::string toString() const;

private:
    friend class TesselHandler;
    friend class TesselCppLooper;

    // These throw std::bad_weak_ptr when no shared pointer owns the handler.
    TesselMessage(TesselHandler& handler, int32_t index, std::function<void()>&& function);
    TesselMessage(TesselHandler& handler, int32_t index, std::shared_ptr<TesselRunnable> runnable);
    TesselMessage(TesselHandler& handler, int32_t what, int32_t arg1, int32_t arg2,
                  std::shared_ptr<void> obj);

    bool isFor(const TesselHandler& handler, int32_t what) const;  // whatever its arguments

    int32_t mWhat = -1;
    int32_t mArg1 = 0;
    int32_t mArg2 = 0;
    std::shared_ptr<void> mObj;
    int32_t mIndex = 0;  // counts the tasks of a handler
    std::weak_ptr<TesselHandler> mHandler;
    int32_t mHandlerId;  // tells whose message it is without taking a reference
    std::function<void()> mFunction;
    std::shared_ptr<TesselRunnable> mRunnable;
    bool mAsync = true;  // false while its sender waits
};

}  // namespace tesselplayer::base
