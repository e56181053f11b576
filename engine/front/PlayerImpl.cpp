/*
 * Stands between the host and the engine: it builds the engine from the host's options, passes
 * calls on and adds some notices of its own. The constructor ties the client to this object,
 * creates the engine and then applies the configuration. Methods that need the engine fetch it
 * once through player() and do nothing when release has already taken it out. In the other
 * direction handleNotify looks at the engine's notices, and may change a code or send a further
 * notice through the client.
 */
#include "engine/front/PlayerImpl.h"

#include <algorithm>

#include "engine/player/core/NativeTraits.h"

namespace nimbrel::qxplayer {

namespace {

namespace key = com::zq::qxm::key;
namespace node = com::zq::qxm::node;
using com::zq::qxm::AVMetrics;
using com::zq::qxm::player::QxPlayer;

constexpr char kLogFile[] = "player_impl";

// How the facade runs the engine. Of the host's options only the legacy ints go over these.
constexpr std::pair<uint32_t, int32_t> kFixedOptions[] = {
    {option::kOutletFetchesWindow, 1},
    {option::kResetAllStrings, 1},
    {option::kEnableCpphevrixcodecOpt, 1},
    {option::kTargetVoiceType, node::kSdl2Voice},
    {option::kMuteOnClose, 2},
    {key::kPostPrepare, 1},
    {key::kPostStart, 1},
    {option::kPostRadioMode, 1},
    {option::kNotifyErrorsInAnyState, 1},
    {option::kFacadePlayer, 1},
    {option::kNotifyLoopEnd, 1},
    {option::kEnableOpenOtherCodec, 1},
};

// Hosts know the floats of the channel expansion by other ids than the filter does.
constexpr std::pair<uint32_t, uint32_t> kChannelExpandFloats[] = {
    {option::kAudioChannelExpandMixRatio, option::kChannelExpandRatio},
    {option::kAudioChannelExpandCalculateTime, key::kChannelExpandAnalysisTime},
    {option::kAudioChannelExpandLeftRightDiff, key::kChannelExpandLevelDiff},
};

// The events of notice::kVoiceEvent after which the sound can't go on: the player pauses, and says so in the
// code.
constexpr int32_t kPausingVoiceEvents[] = {1, 2, 11};
// Lies above the event numbers, so the host can still read the event from the low bits: event 2
// becomes 0x10002.
constexpr int32_t kPausedByEvent = 0x10000;

// An id that isn't in the table is returned as it came, so all other floats reach the engine under
// the host's own id.
uint32_t engineFloatKey(uint32_t hostKey) {
    for (const auto& [host, engine] : kChannelExpandFloats) {
        if (host == hostKey) return engine;
    }
    return hostKey;
}

}  // namespace

PlayerImpl::PlayerImpl(RefPtr<OnceConfigImpl> config, RefPtr<CppClientWeak> client, QxUserData* userData)
    : mUserData(userData), mConfig(std::move(config)), mClient(client) {
    // Comes before the engine is created, because the engine is given a wrapper around this client
    // and would otherwise notify one that knows no player.
    client->attach(*this);
    const EnginePlayer player =
        QxPlayer::create(com::zq::plinthkit::makeRef<UnWrapper>(client), mConfig, mConfig->strings);
    mPlayerId = player->getIntValueLocked(key::kPlayerId, 0);
    mQuery = com::zq::plinthkit::makeRef<QueryImpl>(player);
    mPlayer.exchange(player);
    applyConfig(*player);
    AV_LOGI(this, "qxplayer:%p, apiRefactor:%d", player.get(), player->isStaged());
}

PlayerImpl::~PlayerImpl() {
    // The user data lives as long as this object and not just as long as the engine: release
    // leaves it alone.
    if (mUserData) mUserData->releaseObj();
    AV_LOGI(this, "dealloc");
}

void PlayerImpl::applyConfig(QxPlayer& player) {
    const String mediaId = mConfig->strings->getStringValue(option::kMediaId);
    // setFloatValue takes a pointer and a length, so it can carry the text of the id as well as a
    // float.
    player.setFloatValue(key::kMediaId, mediaId.data(), mediaId.size());
    for (const auto& [key, value] : kFixedOptions) player.setIntValueLocked(key, value);
    if (mConfig->getIntValue(option::kStartMuted, 0)) player.setIsMute_l(true);
    // Only a positive count turns looping on here. setLoop, on the other hand, steps back for any
    // count other than 0.
    if (valueOr(mConfig->legacyInts, option::kLoopCount, 0) > 0) player.setLooping_l(true);

    for (const auto& [key, value] : mConfig->int64s) player.setInt64Value_l(key, value);
    for (const auto& [key, value] : mConfig->legacyInts) player.setIntValueLocked(key, value);
    for (const auto& [key, value] : mConfig->floats)
        player.setFloatValue(engineFloatKey(key), &value, sizeof(value));
    // The expansion's one int has changed places with its first float.
    const int32_t side = mConfig->getIntValue(option::kChannelExpandSide, 0);
    // kAudioLeftRmsBigger wins if the host has set it; otherwise the value of kChannelExpandSide
    // is written back as it was, or 0 if there was none. It goes into the configuration, which the
    // engine was given when it was created.
    mConfig->setIntValue(option::kChannelExpandSide, mConfig->getIntValue(option::kAudioLeftRmsBigger, side));
}

void PlayerImpl::setDataSource(const String& url) {
    // Once the player is open, a new address is ignored without a word.
    if (const EnginePlayer engine = player(); engine && !mOpened) engine->setDataSource(url.c_str());
}

void PlayerImpl::prepare() {
    const EnginePlayer engine = player();
    if (!engine) return;
    if (mOpened) {
        AV_LOGI(this, "already opend");
        return;
    }
    prepareEngine(*engine);
    // A staged engine waits for play. Any other is started right away with mPreStart, which play
    // clears, so a prepare that follows a play passes false just as play does.
    if (!engine->isStaged()) engine->start_l(mPreStart);
}

void PlayerImpl::play() {
    const EnginePlayer engine = player();
    if (!engine) return;
    // Cleared before the engine is prepared, so that a prepare arriving after this no longer asks
    // for a mere pre-start.
    mPreStart = false;
    if (!mOpened) prepareEngine(*engine);
    engine->start_l(false);
}

// A start that overtook the prepare of another thread would find a closed player, and be lost.
void PlayerImpl::prepareEngine(QxPlayer& player) {
    std::unique_lock lock(mPrepareMutex);
    const bool isPosted = player.prepareWithLoader({}) == 0;
    // Let go before the client is notified: a listener that answers the error with another play or
    // prepare would otherwise wait for a lock its own thread holds.
    lock.unlock();
    // The engine's loop has no thread, or has just been told to end: then there is no client either.
    if (const auto client = getClient(); client && !isPosted)
        client->notify(notice::kError, com::zq::qxm::error::kStartFailed, {});
}

void PlayerImpl::setLoop(bool loop) {
    // A loop count among the options takes precedence, and calls to setLoop then have no effect.
    const bool hasLoopCount = valueOr(mConfig->legacyInts, option::kLoopCount, 0) != 0;
    if (const EnginePlayer engine = player(); engine && !hasLoopCount) engine->setLooping_l(loop);
}

void PlayerImpl::setTraitObject(int32_t type, QxTraitObject& trait) {
    const EnginePlayer engine = player();
    if (!engine) return;
    // The wrapper is made on first use and kept in the trait. Setting the same trait again passes
    // on the same wrapper, and doesn't take the native object out a second time.
    if (!trait.getRecycleObj())
        trait.saveRecycleObj(com::zq::qxm::player::wrapNativeTrait(type, trait.takeNativeObj()));
    engine->setTrait(type, trait.getRecycleObj());
}

void PlayerImpl::release(bool tellsListener) {
    // Taking the engine out makes a second release find nothing and return, and turns the other
    // calls into no-ops.
    const EnginePlayer engine = mPlayer.take();
    AV_LOGI(this, "dying:%d,player:%p", tellsListener, engine.get());
    if (!engine) return;
    const RefPtr<CppClientWeak> client = mClient.take();
    // The order counts: the client retains the player and the query lets go of the engine before
    // release_l ends it.
    if (tellsListener) client->retainPlayer();
    mQuery->detach();
    engine->release_l(true);
}

// The code is a reference, so what is changed here is what the caller goes on with.
void PlayerImpl::handleNotify(int32_t what, int32_t& code) {
    switch (what) {
        case notice::kVideoRenderStart:
        case notice::kAudioRenderStart:
            announceRendering(code);
            break;
        case notice::kPlayerStopped:
            mStopSeen = true;
            break;
        case notice::kVoiceEvent:
            if (const EnginePlayer engine = player();
                engine && std::ranges::count(kPausingVoiceEvents, code) > 0) {
                // The code is marked only if there is an engine to pause, so the host isn't told
                // of a pause that didn't take place.
                engine->pause_l(true);
                code |= kPausedByEvent;
            }
            break;
    }
}

// Sound and picture both report their start, but the host is to hear of it once. The first report
// sends kPlayerStarted; later ones are silent until a stop has been seen, after which the next
// sends kPlayerReadyToPlay. Each exchange tests and sets in one step, so two reports at the same
// time can't both win.
void PlayerImpl::announceRendering(int32_t code) {
    const RefPtr<CppClientWeak> client = getClient();
    if (!client) return;
    if (!mFirstFrameNotified.exchange(true)) {
        client->notify(notice::kPlayerStarted, code, {});
    } else if (mStopSeen.exchange(false)) {
        client->notify(notice::kPlayerReadyToPlay, code, {});
    }
}

void PlayerImpl::onMetricsUpdate(int kind, int value, const char* text) {
    const EnginePlayer engine = player();
    if (!engine) return;
    AVMetrics& metrics = engine->panel().metrics();
    if (kind == com::zq::qxm::AVOsWrapper::kNote) {
        // A note goes to one of two slots, 1 to the first and 0 to the second. Any other value is
        // dropped, and no note reaches the error log.
        if (value == 0 || value == 1)
            metrics.setLogText(value ? AVMetrics::kFirstNote : AVMetrics::kSecondNote, text);
        return;
    }
    // Only this kind brings a code with it. The others add their text to the log and leave the
    // last code in place.
    if (kind == com::zq::qxm::AVOsWrapper::kErrorWithCode) metrics.errorCode = value;
    metrics.appendErrorLog(text);
}

}  // namespace nimbrel::qxplayer
