/*
 * Passes a handle's calls on to the engine window that its copies share, once it has checked that
 * there is one. The factory makes that window from a native handle or a callback, and binding
 * hands it to the player's engine. Destroying resets the shared window itself, so the other copies
 * of the handle feel it too.
 */
#include "engine/front/QxWindowClient.h"

#include "engine/front/PlayerImpl.h"
#include "engine/player/AVWindow.h"
#include "platform/gl_canvas.h"

namespace nimbrel::qxplayer {

using com::zq::qxm::player::ShellWindow;

namespace {
constexpr char kLogFile[] = "window_client";
}

AVWindow* QxWindowClient::window() const { return static_cast<AVWindow*>(mWindow.get()); }

bool QxWindowClient::isValid() const { return mWindow && window()->isValid(); }
int32_t QxWindowClient::getWid() const { return mWindow ? window()->getWid() : 0; }
int32_t QxWindowClient::getViewWidth() const { return mWindow ? window()->getViewWidth() : 0; }
int32_t QxWindowClient::getViewHeight() const { return mWindow ? window()->getViewHeight() : 0; }

// Consumer id 0 stands for a free window.
bool QxWindowClient::testPlayer(int32_t playerId) const {
    return isValid() && (window()->getConsumerId() == 0 || window()->isConsumer(playerId));
}

void QxWindowClient::bindPlayer(const RefPtr<QxFlexPlayer>& player, BindMode mode) const {
    // A null player, an invalid window or a player without an engine leaves everything as it was.
    const EnginePlayer engine = player && isValid() ? player->impl().player() : nullptr;
    if (!engine) return;
    engine->setVideoWindow2(AVWindow::Ref(window()), mode == BindMode::kAppend, 0);
    AV_LOGI(player.get(), "type:%d, window:%p", window()->kind(), window());
}

void QxWindowClient::unbindPlayer() const {
    if (isValid()) window()->removeConsumer(0);
}

void QxWindowClient::setTurnedTo(int64_t timeNs) const {
    if (isValid()) window()->setTurnedTo(timeNs);
}

bool QxWindowClient::operator==(const QxWindowClient& other) const {
    // Without a window on both sides only the pointers count: two empty handles are equal, an
    // empty and a filled one are not.
    if (!mWindow || !other.mWindow) return mWindow == other.mWindow;
    return window()->equals(AVWindow::Ref(other.window()));
}

QxWindowClient QxWindowFactory::fromWin32Window(void* handle, int32_t width, int32_t height) {
    if (handle) platform::GlCanvas::warmUp();
    return QxWindowClient(ShellWindow::fromHandle(handle, width, height));
}

QxWindowClient QxWindowFactory::fromVideoFrameCallback(void* userData, VideoFrameCallback callback) {
    return QxWindowClient(ShellWindow::fromCallback(userData, callback));
}

void QxWindowFactory::destroy(QxWindowClient client) {
    if (client.mWindow) client.window()->reset();
}

}  // namespace nimbrel::qxplayer
