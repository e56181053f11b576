/*
 * Drives one engine player at a time through prepare, start, pause, resume and stop, with mStatus
 * deciding which step is allowed. Mute, volume, speed and radio mode are kept in members as well
 * as sent, so that start() can give them to a new engine. Notifications leave the engine through a
 * notifier, which posts them to the handler, and a listener, which passes them to the callback;
 * both hold their target weakly. Options are checked against their key before they reach the
 * engine, and traits are tied to the host's callbacks by links that can be cut at any time.
 */
#include "player/TesselPlayer.h"

#include <algorithm>
#include <chrono>

#include "core/base/TesselDeviceInfo.h"
#include "core/base/TesselHandler.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "core/base/TesselSnapshot.h"
#include "core/base/TesselURL.h"
#include "engine/front/QxFlexPlayer.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "module/stream/TesselSecrets.h"
#include "player/TesselEngineOptions.h"
#include "player/TesselQxPlayerTraits.h"

namespace tesselplayer::module {

namespace {

using base::TesselScopeTimer;
using base::TesselURL;
using com::zq::plinthkit::RefPtr;
using com::zq::plinthkit::String;
using namespace nimbrel::qxplayer;

constexpr auto kMicroseconds = TesselScopeTimer::Unit::Us;

// Takes the engine's notifications from its threads to the player's.
class TesselPlayerNotifier final : public QxNotifier {
public:
    explicit TesselPlayerNotifier(const std::shared_ptr<base::TesselHandler>& handler) : mHandler(handler) {}

    void notify(const com::zq::plinthkit::Function<void()>& task, int64_t delayNs) override {
        // The cast cuts off fractions: 1,999,999 ns becomes 1 ms, and anything below a millisecond
        // is posted with no delay.
        const auto delay = duration_cast<std::chrono::milliseconds>(std::chrono::nanoseconds(delayNs));
        // Once the handler is gone the task is dropped.
        if (const auto handler = mHandler.lock()) handler->postDelayed(delay.count(), task);
    }

private:
    const std::weak_ptr<base::TesselHandler> mHandler;
};

// Holds the callback for the length of a call, in which its owner may well drop it.
class QxPlayerListener final : public NotifyListener {
public:
    QxPlayerListener(int32_t instanceId, const std::shared_ptr<TesselPlayer::Callback>& callback)
        : mInstanceId(instanceId), mCallback(callback) {}

    void onNotify(RefPtr<QxFlexPlayer>&, int32_t what, int64_t code, String& info) override {
        if (const auto callback = mCallback.lock()) callback->onNotify(what, code, info.toStdString());
    }

    void onReleased(RefPtr<QxFlexPlayer>&, QxAVQuery&) override {
        TESSEL_LOGD(mInstanceId, "onReleased");
        if (const auto callback = mCallback.lock()) callback->onReleased();
    }

private:
    const int32_t mInstanceId;
    const std::weak_ptr<TesselPlayer::Callback> mCallback;
};

bool hasType(const TesselOptionKey& key, const TesselPlayer::Value& value) {
    // This relies on the alternatives of Value standing in the same order as the numbers of the
    // key's value types. The names in typeName() follow that order too.
    return value.index() == static_cast<size_t>(key.valueType());
}

const char* typeName(const TesselPlayer::Value& value) {
    constexpr const char* kNames[] = {"int", "float", "long", "string", "data"};
    return kNames[value.index()];
}

std::string textOf(const TesselPlayer::Value& value) {
    return std::visit(
        []<class T>(const T& content) -> std::string {
            if constexpr (std::is_arithmetic_v<T>) return std::to_string(content);
            // Strings go through textForLog before they reach a log line, and binary data is never
            // printed.
            if constexpr (std::is_same_v<T, std::string>) return module::textForLog(content);
            return "data";
        },
        value);
}

}  // namespace

// The player stays set after stop() until the next prepare() replaces it. A null check therefore
// tells only whether an engine was ever made; mStatus tells whether it still runs.
struct TesselPlayer::Engine {
    struct OpenTrait {
        // Needed on closing, to tell the engine which of its trait objects to replace with null.
        int32_t nativeType;
        std::shared_ptr<TesselTraitLink> link;
    };

    RefPtr<QxFlexPlayer> player;
    StatelessCtrl control;
    base::TesselSnapshot<QxAVQuery> query;  // null before prepare; other threads read it
    QxWindowClient window;
    std::map<TesselTraitType, OpenTrait> traits;
};

TesselPlayer::TesselPlayer(int32_t instanceId)
    : mInstanceId(instanceId), mEngine(std::make_unique<Engine>()) {}

TesselPlayer::~TesselPlayer() {
    // The engine may hold the native trait objects longer than this player lives, so the links to
    // the host's callbacks are cut first.
    for (const auto& [type, trait] : mEngine->traits) trait.link->unbindCallback();
    // After stop() the engine has been released already and must not be released again.
    if (mEngine->player && mStatus != Status::kStopped) mEngine->player->release();
}

std::string TesselPlayer::getEngineVersion() { return QxFlexPlayer::version(); }

bool TesselPlayer::registerFerrio(int64_t) {
    TESSEL_LOGW(nullptr, "registerFerrio, not support");
    return false;
}

const void* TesselPlayer::getEnginePlayer() const { return mEngine->player.get(); }

void TesselPlayer::setDataSource(const std::string& url, const Headers& headers) {
    mUrl = TesselURL::escapeForRequest(url);  // parts of it come from servers
    mHeaders = headers;
}

int32_t TesselPlayer::setWindow(const QxWindowClient& window) {
    TESSEL_LOGD(mInstanceId, "window: %d", window.getWid());
    // The window is kept even where -1 is returned: prepare() binds it to the next engine if it is
    // valid.
    mEngine->window = window;
    if (!window.isValid()) {
        TESSEL_LOGW(mInstanceId, "window is null.");
        return -1;
    }
    if (!mEngine->player) return -1;  // it takes the window when it is made
    bindWindow();
    return 0;
}

// Needs an existing engine; both callers make sure of that.
void TesselPlayer::bindWindow() {
    mEngine->window.bindPlayer(mEngine->player, BindMode::kExclusive);
    TESSEL_LOGD(mInstanceId, "bind window id: %d, mode: Exclusive", mEngine->window.getWid());
}

int32_t TesselPlayer::addExtraWindow() {
    TESSEL_LOGW(mInstanceId, "os: %s, addExtraWindow not support",
                base::TesselDeviceInfo::getOsName().c_str());
    return 0;
}

// The address, the headers, the traits and the waiting options are not taken over. The window is
// only stored here, and prepare() binds it.
void TesselPlayer::copySettingsFrom(const TesselPlayer& other) {
    mEngine->window = other.mEngine->window;
    setMute(other.isMuted());
    setVolume(other.getVolume());
    setSpeed(other.getSpeed());
    setRadioMode(other.isRadioMode());
}

void TesselPlayer::logRefusal(const char* reason) const {
    TESSEL_LOGE(mInstanceId, "%s. url: %s", reason, TesselURL::withoutCredentials(mUrl).c_str());
}

bool TesselPlayer::prepare(const std::shared_ptr<base::TesselHandler>& handler,
                           const TesselPlayerOnceConfig& onceConfig) {
    const TesselScopeTimer timer(kMicroseconds, TESSEL_LOG_INFO(mInstanceId));
    // A stopped player may be prepared again and then gets a new engine. In the other states the
    // present engine would be lost without a release.
    if (mStatus != Status::kIdle && mStatus != Status::kStopped) {
        logRefusal("prepare, status is not idel, can not prepare");
        return false;
    }
    if (mUrl.empty()) {
        logRefusal("prepare, url is empty");
        return false;
    }
    TESSEL_LOGD(mInstanceId, "prepare, url: %s", TesselURL::withoutCredentials(mUrl).c_str());
    // An entry left over from the earlier engine would make openTrait() answer that the trait is
    // open, although the new engine never received it.
    closeAllTraits();  // those of an earlier engine

    QxOnceConfig config = makeEngineConfig(onceConfig, mHeaders, mInstanceId);
    mEngine->player =
        QxFlexPlayer::create(config, handler ? new TesselPlayerNotifier(handler) : nullptr, nullptr);
    mEngine->control = mEngine->player->getStatelessCtrl();
    // Other threads may be reading the earlier query, so a new object takes its place and the old
    // one is left unchanged.
    mEngine->query.set(std::make_shared<const QxAVQuery>(mEngine->player->getQuery()));
    mStatus = Status::kPreparing;

    // The options that may change in play are also sent as events, before the engine learns the
    // address. One that is refused is logged and doesn't make prepare() fail.
    const auto sendDynamic = [this](const auto& options) {
        for (const auto& [key, value] : options)
            if (key.mayChangeInPlay()) sendOption(key, value);
    };
    sendDynamic(onceConfig.getIntOptions());
    sendDynamic(onceConfig.getLongOptions());
    sendDynamic(onceConfig.getFloatOptions());
    sendDynamic(onceConfig.getStringOptions());

    mEngine->player->setDataSource(String::fromStd(mUrl));
    if (mEngine->window.isValid()) bindWindow();
    return true;
}

int32_t TesselPlayer::start(const std::shared_ptr<Callback>& callback) {
    const TesselScopeTimer timer(kMicroseconds, TESSEL_LOG_INFO(mInstanceId));
    if (mStatus != Status::kPreparing) {
        logRefusal("start, status is not preparing, can not start");
        return -1;
    }
    // Values set before this engine existed are only in the members, so all four are sent again.
    setMute(mMuted);
    setVolume(mVolume);
    setSpeed(mSpeed);
    setRadioMode(mRadioMode);
    // The listener is in place before the engine prepares, so that no early notification is
    // missed.
    mEngine->player->setListener(com::zq::plinthkit::makeRef<QxPlayerListener>(mInstanceId, callback));
    // These follow the options of the configuration, so for a key found in both, the waiting value
    // is sent last. The exchange empties the map, and as mStatus never returns to kIdle, it isn't
    // filled again.
    for (const auto& [key, value] : std::exchange(mPendingOptions, {})) sendOption(key, value);
    mEngine->player->prepare();
    mEngine->player->play();
    mStatus = Status::kPlaying;
    return 0;
}

void TesselPlayer::stop() {
    const TesselScopeTimer timer(kMicroseconds, TESSEL_LOG_INFO(mInstanceId));
    if (mStatus == Status::kIdle || mStatus == Status::kStopped)
        return logRefusal("status is not playing, can not stop");
    // Only the engine is muted. mMuted keeps the host's wish, which the next start() sends.
    if (!mMuted) mEngine->player->setMute(true);  // the release takes a while
    // The engine reports the end of its release later, through the listener's onReleased.
    mEngine->player->release();
    mStatus = Status::kStopped;
}

void TesselPlayer::pause() {
    const TesselScopeTimer timer(kMicroseconds, TESSEL_LOG_INFO(mInstanceId));
    if (mStatus != Status::kPlaying) return logRefusal("status is not playing, can not pause");
    mEngine->player->pause();
    mStatus = Status::kPaused;
}

void TesselPlayer::resume() {
    const TesselScopeTimer timer(kMicroseconds, TESSEL_LOG_INFO(mInstanceId));
    if (mStatus != Status::kPaused) return logRefusal("status is not paused, can not resume");
    mEngine->player->play();
    mStatus = Status::kPlaying;
}

void TesselPlayer::setMute(bool mute) {
    TESSEL_LOGD(mInstanceId, "setMute, isMuted: %d", mute);
    mMuted = mute;
    if (mEngine->player) mEngine->player->setMute(mute);
}

void TesselPlayer::setVolume(float volume) {
    TESSEL_LOGD(mInstanceId, "volume: %f", volume);
    // Limits the volume to 0 through 1: 1.5 becomes 1 and -0.2 becomes 0. NaN also becomes 0,
    // because the comparison with it is false.
    mVolume = volume > 0 ? std::min(volume, 1.0f) : 0;
    if (mEngine->player) mEngine->player->setVolume(mVolume);
}

void TesselPlayer::setSpeed(float speed) {
    TESSEL_LOGD(mInstanceId, "speed: %f", speed);
    mSpeed = speed;
    if (mEngine->player) mEngine->player->setSpeed(speed);
}

void TesselPlayer::setRadioMode(bool enable) {
    TESSEL_LOGD(mInstanceId, "enable: %d", enable);
    mRadioMode = enable;
    if (mEngine->player) mEngine->player->setRadioMode(enable);
}

bool TesselPlayer::setOption(const TesselOptionKey& key, const Value& value) {
    const auto refuse = [&](const std::string& what) {
        TESSEL_LOGE(mInstanceId, "key is not %s. key: %s, value: %s", what.c_str(), key.liveName(),
                    textOf(value).c_str());
        return false;
    };
    if (key.key() == -1) return refuse("supported");
    if (!key.canSet()) return refuse("setable");
    if (!hasType(key, value)) return refuse(typeName(value) + std::string(" type"));
    // Such an option takes effect only through the configuration given to prepare().
    if (!key.mayChangeInPlay()) {
        TESSEL_LOGW(mInstanceId, "key is not dyn %s type. key: %s, value: %s", typeName(value),
                    key.liveName(), textOf(value).c_str());
        return false;
    }
    // Before the first prepare() there is no engine to ask, so true means only that the value is
    // waiting. A later value for the same key replaces it, and a refusal by the engine in start()
    // is just logged.
    if (mStatus != Status::kIdle) return sendOption(key, value);
    mPendingOptions.insert_or_assign(key, value);
    return true;
}

bool TesselPlayer::sendOption(const TesselOptionKey& key, const Value& value) const {
    if (sendEvent(mEngine->control, key.key(), value)) return true;
    TESSEL_LOGW(mInstanceId, "failed, key: %s(%s), value: %s", key.liveName(), key.qxName(),
                textOf(value).c_str());
    return false;
}

// The default value has two roles: it is the answer whenever nothing can be read, and its type
// says which type the caller expects of the key.
TesselPlayer::Value TesselPlayer::getOption(const TesselOptionKey& key, Value defaultValue) const {
    using Level = base::TesselLog::LogLevel;
    const auto refuse = [&](Level level, const std::string& reason) {
        base::TesselLog::printf(level, TESSEL_LOG_INFO(mInstanceId), "%s. key: %s, defaultValue: %s",
                                reason.c_str(), key.liveName(), textOf(defaultValue).c_str());
        return defaultValue;
    };
    if (key.key() == -1) return refuse(Level::Error, "key is not supported");
    if (!key.canGet()) return refuse(Level::Error, "key is not getable");
    if (!hasType(key, defaultValue))
        return refuse(Level::Error, std::string("key is not ") + typeName(defaultValue) + " type");
    // The local pointer keeps this query alive to the end of the read, even if prepare() sets
    // another one meanwhile.
    const auto query = mEngine->query.get();
    if (!query) return refuse(Level::Warning, "AVQuery is empty");
    auto value = readValue(*query, key.key(), defaultValue);
    return value ? std::move(*value) : refuse(Level::Warning, "key is not supported");
}

bool TesselPlayer::openTrait(TesselTraitType type, TraitCallback* callback) {
    if (!mEngine->player) {
        TESSEL_LOGW(mInstanceId, "player is null. type: %s", traitTypeName(type));
        return false;
    }
    // The new callback is ignored here although the answer is true; to change it, close the trait
    // first.
    if (mEngine->traits.contains(type)) {
        TESSEL_LOGD(mInstanceId, "trait '%s' is already opened.", traitTypeName(type));
        return true;
    }
    if (!callback) {
        TESSEL_LOGW(mInstanceId, "callback is null. type = %s", traitTypeName(type));
        return false;
    }
    const TesselTrait trait = makeTrait(type, callback);
    // A type that makeTrait() has no native object for is refused before anything is recorded.
    if (!trait.native) {
        TESSEL_LOGW(mInstanceId, "unsupported '%s' trait type.", traitTypeName(type));
        return false;
    }
    QxTraitObject object(trait.native->type(), trait.native);
    // The link is stored so that closing can cut off the callback without the engine's help.
    mEngine->traits[type] = {object.type(), trait.link};
    mEngine->player->setTraitObject(object.type(), object);
    return true;
}

void TesselPlayer::closeTrait(TesselTraitType type) {
    const auto trait = mEngine->traits.extract(type);
    if (!trait) {
        TESSEL_LOGD(mInstanceId, "trait '%s' is not opened.", traitTypeName(type));
        return;
    }
    // Cutting the link first ends the calls to the host, whenever the engine lets go of its own
    // object.
    trait.mapped().link->unbindCallback();
    // An object of the same native type with a null trait takes the place of the one the engine
    // has.
    QxTraitObject none(trait.mapped().nativeType, static_cast<QxNativeTrait*>(nullptr));
    mEngine->player->setTraitObject(none.type(), none);
}

// The engine stops next, and keeps the objects until then: without the host's voice it would open a device.
void TesselPlayer::closeAllTraits() {
    for (const auto& [type, trait] : std::exchange(mEngine->traits, {})) trait.link->unbindCallback();
}

}  // namespace tesselplayer::module
