#include "runtime/engine/AVHandler.h"

#include <cctype>
#include <cstdio>

#include "runtime/kit/Thread.h"

namespace com::zq::qxm {

namespace {

std::atomic<int32_t> gLastId{0};

}  // namespace

AVHandler::AVHandler(Strong<AVLooper> looper) : mLooper(std::move(looper)), mId(++gLastId) {}

bool AVHandler::isRefused() const {
    const uint32_t bound = mBoundThread;
    return bound != 0 && bound != plinthkit::currentThreadId();
}

int32_t AVHandler::postMessage(AVMessage* message, int32_t flags) {
    if (isRefused()) return -1;
    if (message->what == AVMessage::kNotify) {
        notify(message);
        return 0;
    }
    return mLooper ? mLooper->postMessage(message, flags) : -1;
}

int32_t AVHandler::sendMessageEx(AVMessage* message, int32_t timeoutMs, bool forceTimeout) {
    return isRefused() || !mLooper ? -1 : mLooper->sendMessage_l(message, timeoutMs, forceTimeout);
}

void AVHandler::notify(AVMessage* message) {
    if (mLooper) mLooper->notifyDirect(message);
}

void AVHandler::bindCurrentThread() { mBoundThread = plinthkit::currentThreadId(); }

void AVHandler::setTag(char first, char second) {
    if (isprint(static_cast<unsigned char>(first))) mTag[0] = first;
    if (isprint(static_cast<unsigned char>(second))) mTag[1] = second;
}

void AVHandler::formatName(char out[kNameSize], const char* name) const {
    snprintf(out, kNameSize, "%s%s", name, playerNameSuffix(mLoopKind, mId, mTag[0], mTag[1]).c_str());
}

void AVHandler::setStopMarker(int32_t step) {
    if (mLooper) mLooper->setStopMarker(step);
}

}  // namespace com::zq::qxm
