// The way of a notification from the engine's player to the host's listener:
//
//     QxPlayer -> UnWrapper -> CppClientWeak -> OsForward -> CppClient -> NotifyListener
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <thread>

#include "engine/front/LockedRef.h"
#include "engine/front/OsForward.h"
#include "engine/front/QxFlexPlayer.h"
#include "platform/library_call.h"
#include "runtime/engine/AVMetrics.h"
#include "runtime/engine/AVOsWrapper.h"

namespace nimbrel::qxplayer {

using com::zq::plinthkit::RefPtr;
using com::zq::plinthkit::String;

// One for each player. It knows the facade only weakly, so that a host which drops the facade ends the
// player. Any thread may call.
class CppClientWeak final : public com::zq::plinthkit::BaseRef {
public:
    CppClientWeak(com::zq::plinthkit::WeakPtr<QxFlexPlayer> facade, std::unique_ptr<OsForward> forward);
    ~CppClientWeak() override;

    void attach(PlayerImpl& impl);  // before the first notification; it lives as long as this from then on
    PlayerImpl& impl() const { return *mImpl; }
    void setListener(RefPtr<NotifyListener> listener) { mListener.exchange(std::move(listener)); }

    void notify(int32_t what, int32_t code, const String& info);  // dropped when the facade is gone
    void retainPlayer();                                          // until released()
    void released();

private:
    friend class CppClient;

    const com::zq::plinthkit::WeakPtr<QxFlexPlayer> mFacade;
    const std::unique_ptr<OsForward> mForward;
    RefPtr<PlayerImpl> mImpl;
    LockedRef<RefPtr<NotifyListener>> mListener;
    LockedRef<RefPtr<QxFlexPlayer>> mRetained;
    std::optional<platform::HostRelease> mRelease;  // onReleased keeps this alive until it has returned
};

// The engine's end of the way. Its destruction is the news that the engine has let go of everything.
class UnWrapper final : public com::zq::qxm::AVOsWrapper {
public:
    explicit UnWrapper(RefPtr<CppClientWeak> client);
    ~UnWrapper() override;

    void attachThread() override;

private:
    static void onNotify(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t lifeId, const char* info);
    static int64_t metricsCallback(AVOsWrapper* wrapper, int kind, int value, const char* text);

    const RefPtr<CppClientWeak> mClient;
    std::atomic<std::thread::id> mLoopThread;
};

}  // namespace nimbrel::qxplayer
