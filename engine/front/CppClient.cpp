/*
 * Takes what the engine's player reports to the host's listener, by way of a task that the host's
 * forward may run later and elsewhere. A notification is dropped when the facade is gone, and the
 * listener is looked up on delivery, so a change of listener also affects tasks that are still
 * queued. The release has a path of its own: retainPlayer() holds the facade, and the end of
 * UnWrapper sends the last notice and lets go.
 */
#include "engine/front/CppClient.h"

#include "engine/front/PlayerImpl.h"

namespace nimbrel::qxplayer {

namespace {
constexpr char kLogFile[] = "cpp_client";
}

// One notification on its way. It keeps the facade alive until it has been delivered or dropped.
class CppClient {
public:
    CppClient(RefPtr<QxFlexPlayer> facade, RefPtr<CppClientWeak> record)
        : mFacade(std::move(facade)), mRecord(std::move(record)) {}

    void deliver(int32_t what, int32_t code, String& info) {
        // A host may keep the task that has run.
        RefPtr<QxFlexPlayer> facade = std::move(mFacade);
        const RefPtr<CppClientWeak> record = std::move(mRecord);
        // A task that is run again finds its references moved out and does nothing.
        if (!record) return;
        if (record->mForward->isInline()) record->impl().handleNotify(what, code);

        const RefPtr<NotifyListener> listener = record->mListener.get();
        if (!listener) return;
        if (what == notice::kPlayerReleased) {
            // mRelease has a value only after retainPlayer(), so this notice must not be sent
            // before that.
            record->mRelease->endHere();
            QxAVQuery query = facade->getQuery();
            listener->onReleased(facade, query);
        } else {
            platform::callHost([&] { listener->onNotify(facade, what, code, info); });
        }
    }

private:
    RefPtr<QxFlexPlayer> mFacade;
    RefPtr<CppClientWeak> mRecord;
};

CppClientWeak::CppClientWeak(com::zq::plinthkit::WeakPtr<QxFlexPlayer> facade,
                             std::unique_ptr<OsForward> forward)
    : mFacade(std::move(facade)), mForward(std::move(forward)) {}

CppClientWeak::~CppClientWeak() { AV_LOGI(this, "dealloc"); }

void CppClientWeak::attach(PlayerImpl& impl) { mImpl = RefPtr(&impl); }

void CppClientWeak::notify(int32_t what, int32_t code, const String& info) {
    RefPtr<QxFlexPlayer> facade = mFacade.lock();
    if (!facade) return;
    const auto forward = [&] {
        // The task takes its own copy of the text and a reference to this, as both may be needed
        // after the caller has returned. The facade is moved in, so forward may run only once.
        mForward->osForwardNotify([client = CppClient(std::move(facade), RefPtr(this)), what, code,
                                   text = info]() mutable { client.deliver(what, code, text); });
    };
    what == notice::kPlayerReleased ? forward() : platform::callHost(forward);
}

void CppClientWeak::retainPlayer() {
    mRetained.exchange(mFacade.lock());
    mRelease.emplace();
}

void CppClientWeak::released() {
    // The taken reference lasts until notify() has returned, or the weak facade might be gone by
    // then. A second call takes nothing and stays silent.
    if (const RefPtr<QxFlexPlayer> retained = mRetained.take()) notify(notice::kPlayerReleased, 0, {});
}

UnWrapper::UnWrapper(RefPtr<CppClientWeak> client) : mClient(std::move(client)) {
    notifyCallback = onNotify;
    textCallback = metricsCallback;
}

UnWrapper::~UnWrapper() {
    AV_LOGI(this, "dealloc");
    if (mLoopThread == std::this_thread::get_id()) {
        mClient->released();
        return;
    }
    // A call of the host has outlasted the loop, and the host may be holding a lock that its listener takes.
    try {
        std::thread([client = mClient] { client->released(); }).detach();
    } catch (const std::system_error&) {
        mClient->released();
    }
}

void UnWrapper::attachThread() {
    AVOsWrapper::attachThread();
    std::thread::id none;
    mLoopThread.compare_exchange_strong(none, std::this_thread::get_id());  // the loop's comes first
}

void UnWrapper::onNotify(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t /*lifeId*/,
                         const char* info) {
    CppClientWeak& client = *static_cast<UnWrapper*>(wrapper)->mClient;
    // Marked before the host hears of it, so that a listener finds the player opened.
    if (what == notice::kPlayerOpened) client.impl().markOpened();
    client.notify(what, code, String::fromChars(info));
}

int64_t UnWrapper::metricsCallback(AVOsWrapper* wrapper, int kind, int value, const char* text) {
    if (text) static_cast<UnWrapper*>(wrapper)->mClient->impl().onMetricsUpdate(kind, value, text);
    return 0;
}

}  // namespace nimbrel::qxplayer
