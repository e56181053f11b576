/*
 * Decides which player may draw into a window and passes pictures to a host's callback. The claim
 * is one atomic number: a player's id lets it draw, the negated id stops it but keeps the claim,
 * and another id or 0 ends it. A set passes signals, restarts and resets on to its members,
 * working on a snapshot so that its own lock isn't held meanwhile. Drawing, delivery and reset
 * share one recursive lock per window, so whoever takes that lock has waited for the picture in
 * hand.
 */
#include "engine/player/AVWindow.h"

#include <algorithm>

#include "platform/library_call.h"
#include "runtime/engine/AVLogger.h"

using com::zq::plinthkit::RefPtr;

namespace nimbrel::qxplayer {

namespace {

constexpr char kLogFile[] = "window_impl";

std::atomic<int32_t> nextWid{1};

}  // namespace

AVWindow::AVWindow(Kind kind, int32_t consumerId) : mKind(kind), mWid(nextWid++), mConsumerId(consumerId) {}

void AVWindow::removeConsumer(int32_t newId) {
    AV_LOGI(this, "id:%d", newId);
    // Stored before the lock is taken: from here on drawAs() refuses the former player, and the
    // lock below waits out a drawing already under way.
    mConsumerId = newId;
    // A frame callback is not waited for: the host may be waiting in it for this very thread.
    if (mKind == kCallback) return;
    std::lock_guard drawingHasEnded(mDrawMutex);
    if (newId == 0) leaveToHost();
}

void AVWindow::signalConsumer(int32_t id) {
    int32_t expected = id;
    // With id 7, 7 becomes -7 and drawAs(7) no longer matches. If player 9 has taken the window
    // meanwhile, it stays at 9.
    if (mConsumerId.compare_exchange_strong(expected, -id)) AV_LOGI(this, "pid: %d", id);
}

void AVWindow::restartPlay(int32_t id) {
    int32_t expected = -id;
    const bool restored = mConsumerId.compare_exchange_strong(expected, id);
    AV_LOGI(this, "playerId:%d, mPlayerId:%d", id, restored ? id : 0);
}

bool AVWindow::isConsumer(int32_t id) const {
    // Read once: if -7 turned into 7 between two reads, both comparisons could fail for player 7.
    const int32_t consumer = mConsumerId;
    return consumer == id || consumer == -id;
}

std::vector<AVWindow::Ref> AVMultiWindow::snapshot() const {
    std::lock_guard lock(mMutex);
    std::vector<Ref> windows;
    for (const auto& [wid, window] : mWindows) windows.push_back(window);
    return windows;
}

bool AVMultiWindow::isValid() const {
    // An empty set counts as valid.
    return std::ranges::all_of(snapshot(), [](const Ref& window) { return window->isValid(); });
}

bool AVMultiWindow::equals(const Ref& other) const {
    std::lock_guard lock(mMutex);
    return other && mWindows.contains(other->getWid());
}

void AVMultiWindow::reset() {
    for (const Ref& window : snapshot()) window->reset();
}

void AVMultiWindow::signalConsumer(int32_t id) {
    for (const Ref& window : snapshot()) window->signalConsumer(id);
}

void AVMultiWindow::restartPlay(int32_t id) {
    for (const Ref& window : snapshot()) window->restartPlay(id);
}

void AVMultiWindow::add(const Ref& window) {
    if (!window) return;
    std::lock_guard lock(mMutex);
    // A window that is already a member is stored again, and the version still goes up.
    mWindows[window->getWid()] = window;
    ++mVersion;
}

int32_t AVMultiWindow::remove(int32_t wid) {
    std::lock_guard lock(mMutex);
    if (mWindows.erase(wid) == 0) return -1;
    ++mVersion;
    return 0;
}

int32_t AVMultiWindow::count() const {
    std::lock_guard lock(mMutex);
    return static_cast<int32_t>(mWindows.size());
}

void AVMultiWindow::retainConsumer(int32_t id) {
    std::lock_guard lock(mMutex);
    // Rises by the number of windows removed, so getWid() stays the same when none goes. Signalled
    // windows stay too.
    mVersion += static_cast<int32_t>(
        std::erase_if(mWindows, [id](const auto& entry) { return !entry.second->isConsumer(id); }));
}

RefPtr<AVMultiWindow> AVMultiWindow::clone() const {
    auto copy = com::zq::plinthkit::makeRef<AVMultiWindow>(getConsumerId());
    std::lock_guard lock(mMutex);
    // Only the references are copied. Both sets share the windows and report the same getWid()
    // until one of them changes.
    copy->mWindows = mWindows;
    copy->mVersion = mVersion.load();
    return copy;
}

}  // namespace nimbrel::qxplayer

namespace com::zq::qxm::player {

AVWindow::Ref ShellWindow::fromHandle(void* handle, int32_t width, int32_t height) {
    if (!handle) return nullptr;
    return Ref::adopt(::new ShellWindow(kNative, handle, width, height));
}

AVWindow::Ref ShellWindow::fromCallback(void* userData, nimbrel::qxplayer::VideoFrameCallback callback) {
    if (!callback) return nullptr;
    auto* window = ::new ShellWindow(kCallback, nullptr, 1, 1);
    window->mUserData = userData;
    window->mCallback = callback;
    return Ref::adopt(window);
}

bool ShellWindow::equals(const Ref& other) const {
    // A callback window after reset() is no longer valid, and so equals null.
    if (!other) return !isValid();
    // Must come before the cast, since a set is no ShellWindow.
    if (other->kind() != kind()) return false;
    const auto& shell = static_cast<const ShellWindow&>(*other);
    return mHandle == shell.mHandle && mWidth == shell.mWidth && mHeight == shell.mHeight &&
           mUserData == shell.mUserData && mCallback == shell.mCallback && !isGone() && !shell.isGone();
}

bool ShellWindow::isGone() const {
    // Answered without the lock, so that comparing callback windows doesn't wait for a callback
    // under way.
    if (kind() != kNative) return false;
    std::lock_guard lock(mDrawMutex);
    return mRender && mRender->hasLostWindow();
}

void ShellWindow::reset() {
    // Waits for a deliver() on another thread. The lock is recursive, so the callback itself may
    // get here.
    std::lock_guard lock(mDrawMutex);
    mUserData = nullptr;
    mCallback = nullptr;
}

void ShellWindow::deliver(const nimbrel::qxplayer::QxVideoFrame& frame) {
    std::lock_guard lock(mDrawMutex);
    if (mUserData && mCallback) platform::callHost([&] { mCallback.load()(mUserData, frame); });
}

}  // namespace com::zq::qxm::player
