// The forwarders decide on which thread a notification reaches the listener.
#pragma once

#include "engine/front/QxNotifier.h"
#include "runtime/kit/MsgLoop.h"

namespace nimbrel::qxplayer {

class OsForward {
public:
    using Task = com::zq::plinthkit::Function<void()>;

    virtual ~OsForward() = default;
    // The task owns all that it needs, so it may be dropped.
    virtual void osForwardNotify(const Task& task) = 0;
    // Whether the player looks at a notification where it is delivered, and may add to it.
    virtual bool isInline() const { return true; }
};

class FakeForward final : public OsForward {
public:
    void osForwardNotify(const Task& task) override { task(); }
};

class MsgLoopForward final : public OsForward {
public:
    explicit MsgLoopForward(com::zq::plinthkit::RefPtr<com::zq::plinthkit::MsgLoop> loop)
        : mLoop(std::move(loop)) {}
    void osForwardNotify(const Task& task) override { mLoop->postTask(task, {}); }

private:
    const com::zq::plinthkit::RefPtr<com::zq::plinthkit::MsgLoop> mLoop;
};

class NotifyForward final : public OsForward {
public:
    NotifyForward(QxNotifier* notifier, bool isInline) : mNotifier(notifier), mIsInline(isInline) {}
    ~NotifyForward() override { mNotifier->releaseObj(); }
    NotifyForward(const NotifyForward&) = delete;
    NotifyForward& operator=(const NotifyForward&) = delete;

    void osForwardNotify(const Task& task) override { mNotifier->notify(task, 0); }
    bool isInline() const override { return mIsInline; }

private:
    QxNotifier* const mNotifier;
    const bool mIsInline;
};

}  // namespace nimbrel::qxplayer
