/*
 * Wraps tasks and codes into messages for a looper that it holds weakly and locks when needed;
 * once the looper is gone, messages are dropped and queries report nothing left. Ordinary posts
 * and blocking sends meet in deliver(), whereas the high-priority calls and sendEmptyMessage() go
 * straight to the looper. On the looper's thread handleMessage() then picks the function, the
 * runnable or the callback. The closed flag and the waiter count together decide whether messages
 * are refused.
 */
#include "core/base/TesselHandler.h"

#include <algorithm>

#include "core/base/TesselCppLooper.h"
#include "core/base/TesselInstanceId.h"
#include "core/base/TesselLogLine.h"
#include "platform/mutex.h"
#include "platform/per_process.h"

namespace tesselplayer::base {

TesselHandler::Callback::~Callback() = default;

// The name appears only in the log line below and isn't stored; later log lines identify the
// handler by mThizId.
TesselHandler::TesselHandler(const std::shared_ptr<TesselLooper>& looper, Callback* callback,
                             const std::string& name, bool logFlag)
    : mThizId(nextInstanceId()),
      mLooper(looper ? looper : TesselCppLooper::getMainLooper()),
      mCallback(callback),
      mLogFlag(logFlag) {
    if (!looper && mLogFlag)
        TESSEL_LOGD(mThizId, "'%s' use cpp 'main' looper: %p", name.c_str(),
                    static_cast<void*>(TesselCppLooper::getMainLooper().get()));
}

TesselHandler::TesselHandler(Callback* callback, const std::string& name, bool logFlag)
    : TesselHandler(std::shared_ptr<TesselLooper>(), callback, name, logFlag) {}

TesselHandler::~TesselHandler() { removeCallbacksAndMessages(false); }

std::shared_ptr<TesselHandler> TesselHandler::getCppMain() {
    const platform::HostWaits untilItIsThere;
    // Here nullptr is the callback, since two arguments fit only the shorter constructor. The
    // handler thus takes the main looper, and a message without a function or runnable does
    // nothing.
    return platform::onePerProcess<[] {
        return new std::shared_ptr<TesselHandler>(std::make_shared<TesselHandler>(nullptr, "CppMainHandler"));
    }>();
}

std::shared_ptr<TesselHandler> TesselHandler::getJsMain() {
    TESSEL_CHECK_FAILED_MSG("nullptr", "JsMainHandler is not supported on this platform");
    return nullptr;
}

// Both overloads draw from one atomic counter, so threads making tasks at once get different
// numbers: a first function gets 0, a runnable after it 1.
TesselMessage TesselHandler::makeTask(std::function<void()>&& task) {
    return {*this, mNextIndex++, std::move(task)};
}

TesselMessage TesselHandler::makeTask(std::shared_ptr<TesselRunnable> runnable) {
    return {*this, mNextIndex++, std::move(runnable)};
}

TesselMessage TesselHandler::obtainMessage(int32_t what, int32_t arg1, int32_t arg2,
                                           std::shared_ptr<void> obj) {
    return {*this, what, arg1, arg2, std::move(obj)};
}

void TesselHandler::deliver(const char* operation, TesselMessage&& message, int64_t delayMs, bool blocking) {
    // The locked pointer keeps the looper alive through the call. If it is already gone, even a
    // blocking send returns at once and its task doesn't run.
    const auto looper = mLooper.lock();
    if (!looper) return;
    const TesselLooper::Delivery delivery{
        .delayMs = std::max<int64_t>(delayMs, 0), .blocking = blocking, .sender = this};
    // A failed delivery is logged only if the handler refuses messages at this moment; any other
    // failure passes silently. The log line reads the message after std::move, so its text relies
    // on the looper leaving a refused message intact.
    if (looper->deliver(std::move(message), delivery) || !refusesMessages() || !mLogFlag) return;
    TESSEL_LOGW(mThizId, "%s on closed handler, msg: %s", operation, message.toString().c_str());
}

void TesselHandler::post(std::function<void()> task) { postMessage(makeTask(std::move(task))); }
void TesselHandler::postDelayed(int64_t delayMs, std::function<void()> task) {
    postMessageDelayed(makeTask(std::move(task)), delayMs);
}
void TesselHandler::send(std::function<void()> task) { sendMessage(makeTask(std::move(task))); }

void TesselHandler::postRunnable(std::shared_ptr<TesselRunnable> runnable) {
    postMessage(makeTask(std::move(runnable)));
}
void TesselHandler::postRunnableDelayed(int64_t delayMs, std::shared_ptr<TesselRunnable> runnable) {
    postMessageDelayed(makeTask(std::move(runnable)), delayMs);
}
void TesselHandler::sendRunnable(std::shared_ptr<TesselRunnable> runnable) {
    sendMessage(makeTask(std::move(runnable)));
}

// __func__ gives the log this method's name, so a refused post() or postRunnable() shows up as
// postMessage.
void TesselHandler::postMessage(TesselMessage message) { deliver(__func__, std::move(message), 0, false); }
void TesselHandler::postMessageDelayed(TesselMessage message, int64_t delayMs) {
    deliver(__func__, std::move(message), delayMs, false);
}
void TesselHandler::sendMessage(TesselMessage message) { deliver(__func__, std::move(message), 0, true); }
void TesselHandler::postEmptyMessage(int32_t what) { postMessage(obtainMessage(what)); }
void TesselHandler::postEmptyMessageDelayed(int32_t what, int64_t delayMs) {
    postMessageDelayed(obtainMessage(what), delayMs);
}

void TesselHandler::postMessageHighPriority(TesselMessage message) {
    if (const auto looper = mLooper.lock()) looper->postMessageHighPriority(std::move(message));
}
void TesselHandler::sendMessageHighPriority(TesselMessage message) {
    if (const auto looper = mLooper.lock()) looper->sendMessageHighPriority(std::move(message));
}
void TesselHandler::postEmptyMessageAtFront(int32_t what) { postMessageHighPriority(obtainMessage(what)); }
// Calls the looper's sendMessage(), not this class's own, which would go through deliver() and be
// subject to refusal.
void TesselHandler::sendEmptyMessage(int32_t what) {
    if (const auto looper = mLooper.lock()) looper->sendMessage(obtainMessage(what));
}

bool TesselHandler::hasMessages(int32_t what) const {
    const auto looper = mLooper.lock();
    return looper && looper->hasMessages(*this, what);
}

void TesselHandler::removeMessages(int32_t what) {
    if (const auto looper = mLooper.lock()) looper->removeMessages(*this, what);
}

// A looper that is gone counts as an empty queue, so empty() is then true.
uint64_t TesselHandler::size() const {
    if (const auto looper = mLooper.lock()) return looper->size(this);
    if (mLogFlag) TESSEL_LOGW(mThizId, "looper is null");
    return 0;
}

void TesselHandler::close() { mClosed = true; }

void TesselHandler::removeCallbacksAndMessages(bool wait) {
    const auto looper = mLooper.lock();
    if (!looper) return;
    looper->removeCallbacksAndMessages(this);
    // Waiting on the looper's own thread would block the thread that has to finish the running
    // message.
    if (!wait || looper->isCurrentThread()) return;
    // With three messages queued and one running, the removal leaves 1 and the caller waits for
    // that one. Posts from other threads can still slip in before the wait starts unless close()
    // came first.
    const uint64_t left = looper->size(this);
    if (left == 0) return;
    if (mLogFlag) TESSEL_LOGD(mThizId, "start wait, size: %zu", static_cast<size_t>(left));
    waitForMessages(*looper);
}

// False also means that the looper is gone. An idle handler gives true without raising the waiter
// count.
bool TesselHandler::waitAllMessagesHandled() {
    const auto looper = mLooper.lock();
    if (!looper) return false;
    if (looper->isCurrentThread()) {
        if (mLogFlag) TESSEL_LOGW(mThizId, "on current thread");
        return false;
    }
    if (looper->size(this) == 0) return true;
    if (mLogFlag) TESSEL_LOGD(mThizId, "start wait");
    waitForMessages(*looper);
    return true;
}

// A count instead of a flag lets several threads wait: when the first of two is done it drops from
// 2 to 1, and messages stay refused until the second is done. It goes up before the wait so that
// new posts can't keep prolonging it.
void TesselHandler::waitForMessages(TesselLooper& looper) {
    ++mWaiters;
    looper.waitAllMessagesHandled(this);
    --mWaiters;
    if (mLogFlag) TESSEL_LOGD(mThizId, "done wait");
}

// A function wins over a runnable, and both over the callback. A message with none of them is
// dropped silently.
void TesselHandler::handleMessage(const TesselMessage& message) const {
    if (message.mFunction)
        message.mFunction();
    else if (message.mRunnable)
        message.mRunnable->run();
    else if (mCallback)
        mCallback->handleMessage(message);
}

}  // namespace tesselplayer::base
