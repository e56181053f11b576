#include "core/base/TesselMessage.h"

#include <sstream>

#include "core/base/TesselHandler.h"

namespace tesselplayer::base {

TesselRunnable::~TesselRunnable() = default;

TesselMessage::TesselMessage(TesselHandler& handler, int32_t index, std::function<void()>&& function)
    : mIndex(index),
      mHandler(handler.weak_from_this()),
      mHandlerId(handler.getThizId()),
      mFunction(std::move(function)) {
    if (mHandler.expired()) throw std::bad_weak_ptr();
}

TesselMessage::TesselMessage(TesselHandler& handler, int32_t index, std::shared_ptr<TesselRunnable> runnable)
    : TesselMessage(handler, index, std::function<void()>()) {
    mRunnable = std::move(runnable);
}

TesselMessage::TesselMessage(TesselHandler& handler, int32_t what, int32_t arg1, int32_t arg2,
                             std::shared_ptr<void> obj)
    : TesselMessage(handler, 0, std::function<void()>()) {
    mWhat = what;
    mArg1 = arg1;
    mArg2 = arg2;
    mObj = std::move(obj);
}

bool TesselMessage::operator==(const TesselMessage& other) const {
    return mWhat == other.mWhat && mArg1 == other.mArg1 && mArg2 == other.mArg2 && mObj == other.mObj &&
           mIndex == other.mIndex && mHandlerId == other.mHandlerId && mRunnable == other.mRunnable;
}

bool TesselMessage::isFor(const TesselHandler& handler, int32_t what) const {
    const bool isTask = mFunction || mRunnable;
    return !isTask && mWhat == what && mHandlerId == handler.getThizId();
}

std::string TesselMessage::toString() const {
    std::ostringstream text;
    text.imbue(std::locale::classic());  // the host's may group digits with commas
    text << "{ what:" << mWhat << ",arg1:" << mArg1 << ",arg2:" << mArg2 << ",";
    if (mObj) text << "obj:set,";
    if (mRunnable) text << "function:set,";
    text << "handler:0x" << std::hex << mHandlerId << std::dec << ",async:" << mAsync << ",index:" << mIndex
         << " }";
    return text.str();
}

}  // namespace tesselplayer::base
