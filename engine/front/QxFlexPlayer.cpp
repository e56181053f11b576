/*
 * Turns the host's calls into calls on the engine's player. The create functions differ in the
 * forward they choose, which decides how notifications travel: to nobody, to a notifier or to a
 * message loop. The constructor freezes the configuration, wraps the forward in a client that
 * knows this object only weakly, and builds the PlayerImpl from both. Calls made directly on the
 * engine fetch a counted reference first and do nothing, or answer a default, once the player has
 * been released. Reads of duration and position go through the same query handle that the host can
 * get.
 */
#include "engine/front/QxFlexPlayer.h"

#include <cmath>

#include "engine/front/PlayerImpl.h"
#include "platform/library_call.h"

namespace nimbrel::qxplayer {

namespace {

constexpr char kLogFile[] = "qx_flex_player";

// Volumes and speeds count to the thousandth.
float thousandths(float value) { return std::trunc(value * 1000) / 1000; }

}  // namespace

RefPtr<QxFlexPlayer> QxFlexPlayer::create(QxOnceConfig& config, QxUserData* userData) {
    // The new object starts with a reference of its own, which the returned pointer takes over.
    return RefPtr<QxFlexPlayer>::adopt(::new QxFlexPlayer(config, new FakeForward, userData));
}

RefPtr<QxFlexPlayer> QxFlexPlayer::create(QxOnceConfig& config, QxNotifier* notifier, QxUserData* userData) {
    // Without a notifier there is nobody to tell, so the plain variant is used, as it is below for
    // a missing loop.
    if (!notifier) return create(config, userData);
    // Inline unless the option is set to something other than 0. It has to be read here, since the
    // forward is built before the player.
    const bool isInline = config.getIntValue(option::kDeferNotifyProcessing, 0) == 0;
    return RefPtr<QxFlexPlayer>::adopt(
        ::new QxFlexPlayer(config, new NotifyForward(notifier, isInline), userData));
}

RefPtr<QxFlexPlayer> QxFlexPlayer::create(QxOnceConfig& config, RefPtr<com::zq::plinthkit::MsgLoop> loop,
                                          QxUserData* userData) {
    if (!loop) return create(config, userData);
    return RefPtr<QxFlexPlayer>::adopt(
        ::new QxFlexPlayer(config, new MsgLoopForward(std::move(loop)), userData));
}

const char* QxFlexPlayer::version() { return "1.0"; }

QxFlexPlayer::QxFlexPlayer(QxOnceConfig& config, OsForward* forward, QxUserData* userData) {
    platform::prepareExit();
    // Frozen before the implementation takes its reference, because both share one object and a
    // later setter would otherwise change a running player's options.
    config.impl().frozen = true;
    const auto client =
        com::zq::plinthkit::makeRef<CppClientWeak>(mWeakHolder, std::unique_ptr<OsForward>(forward));
    mImpl = com::zq::plinthkit::makeRef<PlayerImpl>(RefPtr<OnceConfigImpl>(&config.impl()), client, userData);
    AV_LOGI(this, "bot impl:%p qx:%p weak:%p fwd:%p ud:%p", mImpl.get(), impl().player().get(), client.get(),
            forward, userData);
}

// Dropping the last reference ends the player too, without telling the listener.
QxFlexPlayer::~QxFlexPlayer() { impl().release(false); }

PlayerImpl& QxFlexPlayer::impl() const { return static_cast<PlayerImpl&>(*mImpl); }

void QxFlexPlayer::setListener(RefPtr<NotifyListener> listener) {
    // The client is gone after the release, and a listener set then is dropped.
    if (const auto client = impl().getClient()) client->setListener(std::move(listener));
}

void QxFlexPlayer::setTraitObject(int32_t type, QxTraitObject& trait) { impl().setTraitObject(type, trait); }

void QxFlexPlayer::setDataSource(const String& url) { impl().setDataSource(url); }

void QxFlexPlayer::prepare() { impl().prepare(); }

void QxFlexPlayer::play() { impl().play(); }

void QxFlexPlayer::pause() {
    if (const EnginePlayer player = impl().player()) player->pause_l(true);
}

// The mode has no influence; -1 means that the player has been released.
int32_t QxFlexPlayer::seek(int64_t positionMs, QxFlexSeekMode /*mode*/) {
    const EnginePlayer player = impl().player();
    return player ? player->seek_l(static_cast<int32_t>(positionMs), 0) : -1;
}

void QxFlexPlayer::release() {
    // onReleased may come before this returns, and drop the host's reference.
    const RefPtr<QxFlexPlayer> self(this);
    impl().release(true);
}

void QxFlexPlayer::setMute(bool mute) {
    if (const EnginePlayer player = impl().player()) player->setIsMute_l(mute);
}

void QxFlexPlayer::setVolume(float volume) {
    // Cut, not rounded: 0.1239 becomes 0.123. Both arguments get the same level.
    if (const EnginePlayer player = impl().player())
        player->setVolume_l(thousandths(volume), thousandths(volume));
}

void QxFlexPlayer::setSpeed(float speed) {
    speed = thousandths(speed);
    if (const EnginePlayer player = impl().player())
        player->setFloatValue(com::zq::qxm::key::kSpeed, &speed, sizeof(speed));
}

void QxFlexPlayer::setLoop(bool loop) { impl().setLoop(loop); }

void QxFlexPlayer::setRadioMode(bool soundOnly) {
    if (const EnginePlayer player = impl().player()) player->setRadioMode_l(soundOnly);
}

int32_t QxFlexPlayer::getPlayerId() const { return impl().playerId(); }

// Read from the metrics, so the duration is still available after the release, while the position
// below then reads 0.
int64_t QxFlexPlayer::getDuration() const {
    return getQuery().getIntMetric(IntMetricKey(option::kDuration), 0);
}

int64_t QxFlexPlayer::getCurrentPosition() const {
    return getQuery().getDynamicInt64(Int64DynamicKey(option::kIsCurrentPosition), 0);
}

bool QxFlexPlayer::isPlaying() const {
    const EnginePlayer player = impl().player();
    // A play state of 0 means playing; a released player counts as not playing.
    return player && player->checkPlayState() == 0;
}

QxUserData* QxFlexPlayer::userData() const { return impl().userData(); }

// Each call makes a new handle on the same QueryImpl, which the handle keeps alive even when this
// object is gone.
QxAVQuery QxFlexPlayer::getQuery() const { return QxAVQuery(&impl().query()); }

StatelessCtrl QxFlexPlayer::getStatelessCtrl() const { return StatelessCtrl(&impl()); }

}  // namespace nimbrel::qxplayer
