/*
 * Ties one player to the windows it draws into, held as members of one AVMultiWindow. bind checks
 * the window, drops the members that must give way and adds the new one. The getters ask the set
 * directly and don't take mBindMutex, so bind can call window() while holding it. Stopping and
 * resuming go through the set too.
 */
#include "engine/player/core/WindowBinding.h"

#include <algorithm>

#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";

// b may be null and then matches only a null a; a must not be null when b is set.
bool isSame(const AVWindow::Ref& a, const AVWindow::Ref& b) { return a == b || (b && a->equals(b)); }

}  // namespace

WindowBinding::WindowBinding(int32_t playerId, bool allowSeveral)
    : mPlayerId(playerId), mAllowSeveral(allowSeveral), mSet(plinthkit::makeRef<AVMultiWindow>(playerId)) {}

bool WindowBinding::bind(const AVWindow::Ref& window, bool append) {
    AV_LOGI(this, "multi-window: %d, mode:%d, wid:%d", mAllowSeveral, append, window ? window->getWid() : 0);
    std::lock_guard lock(mBindMutex);
    // The set's id doubles as a version: comparing it with the id at the end tells whether
    // anything changed.
    const int32_t versionBefore = mSet->getWid();
    mSet->retainConsumer(mPlayerId);

    const AVWindow::Ref wanted = window && window->isValid() ? window : nullptr;
    AV_LOGI(this, "new:%p, old:%p", wanted.get(), this->window().get());
    // Only a valid window, appended where several are allowed, leaves the others alone. With
    // wanted null no member matches, so all go.
    if (!wanted || !append || !mAllowSeveral) letGoOfAllBut(wanted);
    if (wanted && !holds(wanted)) {
        wanted->removeConsumer(mPlayerId);
        mSet->add(wanted);
    }
    return mSet->getWid() != versionBefore;
}

bool WindowBinding::holds(const AVWindow::Ref& window) const {
    return std::ranges::any_of(mSet->members(), [&](const auto& member) { return isSame(member, window); });
}

void WindowBinding::letGoOfAllBut(const AVWindow::Ref& kept) {
    for (const AVWindow::Ref& member : mSet->members()) {
        if (isSame(member, kept)) continue;
        mSet->remove(member->getWid());
        if (kept) {
            member->signalConsumer(mPlayerId);
            member->setTurnedTo(0);  // the new one may be another client of the same window
        } else {
            member->removeConsumer(0);
        }
    }
}

AVWindow::Ref WindowBinding::window() const {
    const std::vector<AVWindow::Ref> members = mSet->members();
    return members.empty() ? nullptr : members.front();
}

// No member gives null, one gives that window itself, and two or more give the set.
AVWindow::Ref WindowBinding::windowOrSet() const { return mSet->count() > 1 ? set() : window(); }

void WindowBinding::stopDrawing() { mSet->signalConsumer(mPlayerId); }

void WindowBinding::resumeDrawing() { mSet->restartPlay(mPlayerId); }

}  // namespace com::zq::qxm::player
