/*
 * Turns the player's commands into messages stamped with its current life, and queues them on a
 * looper through one handler. The posting calls end in the private post(), which also gives up the
 * payload, while send() waits for the result. Commands need open() to have run, and quit() lets
 * what is queued before it finish.
 */
#include "engine/player/core/PlayerLoop.h"

#include "engine/player/TextValues.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::player {

// Only the lowest bit of the setting counts, so 3 acts as 1 and 2 as 0. The handler is made from
// the looper, which must stay declared before it.
PlayerLoop::PlayerLoop(AVInteractionPanel& panel)
    : mPanel(panel),
      mLooper(makeStrong<AVLooper>(getGlobalIntValue(QxGlobalConfig::kDirectSend, 0) & 1)),
      mHandler(plinthkit::makeRef<AVHandler>(mLooper)) {}

int32_t PlayerLoop::open(AVSource& owner, AVDispatcher& dispatcher) {
    mLooper->setOwner(&owner);
    mLooper->setMessageNameFunction(AVMessage::kindName);
    return mLooper->open(&dispatcher, nullptr);
}

void PlayerLoop::quit() {
    post({.lifeId = 0, .what = AVMessage::kQuit, .from = 0, .to = AVMessage::kEveryNode}, AVLooper::kExit);
}

// The life is read when the message is made. One made in life 4 still says 4 after a close has
// raised the player to 5, and so can be told from new ones.
AVMessage PlayerLoop::message(int32_t what, int32_t code, int32_t parameter, AVBuffer* payload) const {
    return {.lifeId = mPanel.intField(key::kLifeId),
            .what = what,
            .from = node::kPlayer,
            .to = node::kPlayer,
            .code = code,
            .parameter = parameter,
            .payload = payload};
}

int32_t PlayerLoop::post(AVMessage message, int32_t flags) {
    const int32_t result = mHandler->postMessage(&message, flags);
    // Dropped whatever the result, so a refused message doesn't leak its payload and a caller must
    // not touch it after posting.
    message.releaseObject();
    return result;
}

int32_t PlayerLoop::post(Operation operation, int32_t parameter, AVBuffer* payload) {
    return postMessage(MessageKind::kLoopBack, static_cast<int32_t>(operation), parameter, payload);
}

int32_t PlayerLoop::postUrgent(Operation operation, int32_t parameter) {
    return post(message(MessageKind::kLoopBack, static_cast<int32_t>(operation), parameter, nullptr),
                AVLooper::kUrgent);
}

int32_t PlayerLoop::send(Operation operation, int32_t parameter, AVBuffer* payload, int32_t timeoutMs) {
    AVMessage sent = message(MessageKind::kLoopBack, static_cast<int32_t>(operation), parameter, payload);
    // A wait here would be for this very thread. The result then tells only that the command was
    // queued, not how it went.
    if (isLoopThread()) return post(sent, AVLooper::kUrgent);
    const int32_t result = mHandler->sendMessageEx(&sent, timeoutMs, operation == Operation::kSetWindow);
    sent.releaseObject();
    return result;
}

int32_t PlayerLoop::postMessage(int32_t what, int32_t code, int32_t parameter, AVBuffer* payload) {
    return post(message(what, code, parameter, payload), 0);
}

// It goes to the player's dispatcher like the rest and is written to the base player from there,
// which sees the given node as its sender.
int32_t PlayerLoop::postToBasePlayer(int32_t what, int32_t from) {
    AVMessage posted = message(what, 0, 0, nullptr);
    posted.from = from;
    posted.to = node::kBasePlayer;
    return post(posted, 0);
}

int32_t PlayerLoop::notifyText(int32_t notice, std::string_view text) {
    return postMessage(MessageKind::kNotify, notice, 0, makeTextBuffer(text));
}

}  // namespace com::zq::qxm::player
