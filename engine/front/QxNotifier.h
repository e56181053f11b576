// What a host implements to hear from its player.
#pragma once

#include <cstdint>

#include "platform/export.h"
#include "runtime/kit/Function.h"
#include "runtime/kit/String.h"

namespace nimbrel::qxplayer {

class QxAVQuery;
class QxFlexPlayer;

// The player may be called from inside both operations, release included.
class ORVANE_EXPORT NotifyListener : public com::zq::plinthkit::BaseRef {
public:
    // `what` is one of Notice.h.
    virtual void onNotify(com::zq::plinthkit::RefPtr<QxFlexPlayer>& player, int32_t what, int64_t code,
                          com::zq::plinthkit::String& info) = 0;
    // Comes once after QxFlexPlayer::release, when the pipeline is gone. The query's metrics still answer.
    virtual void onReleased(com::zq::plinthkit::RefPtr<QxFlexPlayer>& player, QxAVQuery& query) = 0;
};

// Brings notifications to a thread of the host's choosing.
class ORVANE_EXPORT QxNotifier {
public:
    // Called on the engine's threads. The host runs the task once after the delay, or drops it.
    virtual void notify(const com::zq::plinthkit::Function<void()>& task, int64_t delayNs) = 0;
    virtual void releaseObj() { delete this; }  // the player is done with it

protected:
    virtual ~QxNotifier() = default;
};

// Whatever a host wants to keep with its player.
class ORVANE_EXPORT QxUserData {
public:
    virtual void releaseObj() { delete this; }  // the player is done with it

protected:
    virtual ~QxUserData() = default;
};

}  // namespace nimbrel::qxplayer
