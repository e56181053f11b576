/*
 * Answers the host's reads and applies its option changes through two light handles. Metric reads
 * go straight to the metrics object that QueryImpl keeps, so they need no player. Dynamic reads
 * first check that the id belongs to the family of the asked type, then pin the player, and then
 * try special cases, the engine's key for the id and, for numbers, a fixed answer, before they
 * fall back on the default. Events pass through sendEvent, which checks the key against a list for
 * the value's type and pins the player while the change is made.
 */
#include "engine/front/QxAVQuery.h"

#include "engine/front/DynamicKeys.h"
#include "engine/front/PlayerImpl.h"

namespace nimbrel::qxplayer {

namespace {

namespace key = com::zq::qxm::key;
using com::zq::qxm::AVSource;
using com::zq::qxm::KeyRange;

constexpr char kLogFile[] = "stateless_ctrl";

// Each family has a thousand ids.
enum Family : uint32_t {
    // Each value is the first id of its family and serves playerToAsk as the lower bound.
    kInts = option::kAudioTrackEnableOption,
    kFloats = option::kGetHostFloat1,
    kInt64s = option::kIsCurrentPosition,
    kStrings = 21000,
};
// The upper bound is exclusive: strings run from 21000 to 21999, and 22000 is refused.
constexpr uint32_t kFamilySize = 1000;

// The options that may change while the player runs.
// clang-format off
constexpr KeyRange kIntEvents[] = {
#define QX_INT_EVENT(id, ...) {id},
#include "runtime/engine/numbers/Options.def"
    // The live layer sets these before a play only.
    {option::kAudioSourceRoute, option::kAudioSourceAedScene},
    // Without a meaning here:
    {22023, 22024}, {22028, 22029}, {22032},
};
constexpr KeyRange kLongEvents[] = {
#define QX_LONG_EVENT(id, ...) {id},
#include "runtime/engine/numbers/Options.def"
};
constexpr KeyRange kFloatEvents[] = {
#define QX_FLOAT_EVENT(id, ...) {id},
#include "runtime/engine/numbers/Options.def"
};
constexpr KeyRange kStringEvents[] = {
#define QX_TEXT_EVENT(id, ...) {id},
#include "runtime/engine/numbers/Options.def"
};
// clang-format on

// The nodes take these texts as bytes.
constexpr KeyRange kByteEvents[] = {
    {option::kTavroAbrFunctionCall, option::kAudioStereoPlaybackParameterUpdated}};

// The conversion to unsigned turns a negative key into a huge id, -1 into 4294967295 for example,
// which lies above each family's range.
template <class Key>
uint32_t idOf(Key key) {
    return static_cast<uint32_t>(key);
}

// Null also for an id of another family.
EnginePlayer playerToAsk(const QueryImpl* query, Family family, uint32_t id) {
    // The query may be null, so callers can pass impl() of an empty handle unchecked. Null comes
    // back as well once the query has been detached.
    return query && id >= family && id < family + kFamilySize ? query->player() : nullptr;
}

// Runs the action if the key is accepted and there still is a player.
template <class Action>
int sendEvent(PlayerImpl* impl, std::span<const KeyRange> accepted, DynEventKey key, Action action) {
    // The result tells only whether the key is accepted. After the release an accepted key still
    // answers 0, though the action is skipped.
    if (!impl || !isIn(accepted, idOf(key))) return -1;
    // The local reference keeps the player alive until the action has returned, even if another
    // thread releases it meanwhile.
    if (const EnginePlayer player = impl->player()) action(*player);
    return 0;
}

}  // namespace

QxAVQuery::QxAVQuery(QueryImpl* impl) : mImpl(impl) {}

// The handle stores the base type, so that its header needs no definition of QueryImpl. The
// constructor takes nothing but a QueryImpl, which makes the cast back valid; an empty handle
// gives null.
QueryImpl* QxAVQuery::impl() const { return static_cast<QueryImpl*>(mImpl.get()); }

int32_t QxAVQuery::getIntMetric(IntMetricKey key, int32_t defaultValue) const {
    return mImpl ? impl()->metrics().getIntValue(idOf(key), defaultValue) : defaultValue;
}

int64_t QxAVQuery::getInt64Metric(Int64MetricKey key, int64_t defaultValue) const {
    return mImpl ? impl()->metrics().getInt64Value(idOf(key), defaultValue) : defaultValue;
}

float QxAVQuery::getFloatMetric(FloatMetricKey key, float defaultValue) const {
    // The parameter doubles as the output buffer: if the lookup writes nothing, the caller's
    // default is still in it.
    if (mImpl) impl()->metrics().getFloatValue(idOf(key), &defaultValue, sizeof(defaultValue));
    return defaultValue;
}

String QxAVQuery::getStringMetric(StringMetricKey key) const {
    return mImpl ? impl()->metrics().getStringValue(idOf(key)) : String();
}

String QxAVQuery::getStyledString(StyledStringKey) const { return {}; }

int32_t QxAVQuery::getDynamicInt(IntDynamicKey key, int32_t defaultValue) const {
    const EnginePlayer player = playerToAsk(impl(), kInts, idOf(key));
    if (!player) return defaultValue;
    // This id is answered ahead of the table, from the stereo layout.
    if (idOf(key) == option::kIsVideoType) return player->getIntValue(key::kStereoLayout, defaultValue);
    if (const auto engineKey = engineKeyOf(idOf(key)))
        return player->getIntValueLocked(*engineKey, defaultValue);
    // An id without an engine key may still have a constant answer; the caller's default comes
    // last.
    return fixedAnswerOf(idOf(key)).value_or(defaultValue);
}

int64_t QxAVQuery::getDynamicInt64(Int64DynamicKey key, int64_t defaultValue) const {
    const EnginePlayer player = playerToAsk(impl(), kInt64s, idOf(key));
    if (!player) return defaultValue;
    // The resolved time is kept in the metrics once per stream, so the stream has to be folded
    // into the key.
    const auto resolvedTime = [&](uint32_t stream) {
        return impl()->metrics().getInt64Value(com::zq::qxm::streamKey(option::kHostResolvedTime, stream),
                                               defaultValue);
    };
    // These ids are computed or read from other places than the player's int64 values, so they
    // must be handled before the key table is asked.
    switch (idOf(key)) {
        case option::kIsCurrentPosition:
            return player->getCurrentPosition_l();
        case option::kAudioSavedHostTime:
            return resolvedTime(AVSource::kAudio);
        case option::kSavedHostTime:
            return resolvedTime(AVSource::kVideo);
        case option::kDownloadSpeed:
            return player->network().downloadSpeed();
    }
    if (const auto engineKey = engineKeyOf(idOf(key))) return player->getInt64Value(*engineKey, defaultValue);
    const auto fixed = fixedAnswerOf(idOf(key));
    // The conditional leaves the default at its full width; value_or would first convert it to the
    // type that the optional holds.
    return fixed ? *fixed : defaultValue;
}

float QxAVQuery::getDynamicFloat(FloatDynamicKey key, float defaultValue) const {
    const EnginePlayer player = playerToAsk(impl(), kFloats, idOf(key));
    if (!player) return defaultValue;
    if (const auto engineKey = engineKeyOf(idOf(key)))
        return com::zq::qxm::player::floatValue(*player, *engineKey, defaultValue);
    const auto fixed = fixedAnswerOf(idOf(key));
    return fixed ? static_cast<float>(*fixed) : defaultValue;
}

String QxAVQuery::getDynamicString(StringDynamicKey key) const {
    const EnginePlayer player = playerToAsk(impl(), kStrings, idOf(key));
    const auto engineKey = engineKeyOf(idOf(key));
    // Strings have no fixed answers, so an id without an engine key reads as empty, just as a
    // released player does.
    if (!player || !engineKey) return {};
    // Some texts are shared strings, the others pointers; no key is both.
    com::zq::qxm::Strong<com::zq::qxm::RefStr> shared;
    // If shared stays null after this call, the text is fetched as a pointer text instead, through
    // a call that returns a copy.
    player->getStringValue(*engineKey, &shared);
    return String::fromStd(shared ? shared->text : player->copyPtrTextLocked(*engineKey));
}

StatelessCtrl::StatelessCtrl(PlayerImpl* impl) : mImpl(impl) {}

// Null for a default-constructed handle, which sendEvent answers with -1.
PlayerImpl* StatelessCtrl::impl() const { return static_cast<PlayerImpl*>(mImpl.get()); }

int StatelessCtrl::dynIntEvent(DynEventKey key, int32_t value) const {
    return sendEvent(impl(), kIntEvents, key, [&](auto& player) {
        AV_LOGI(this, "k:%d, v:%d", idOf(key), value);
        player.setIntValueLocked(idOf(key), value);
    });
}

int StatelessCtrl::dynLongEvent(DynEventKey key, int64_t value) const {
    return sendEvent(impl(), kLongEvents, key,
                     [&](auto& player) { player.setInt64Value_l(idOf(key), value); });
}

int StatelessCtrl::dynFloatEvent(DynEventKey key, float value) const {
    return sendEvent(impl(), kFloatEvents, key, [&](auto& player) {
        AV_LOGI(this, "k:%d, v:%f", idOf(key), value);
        // The setter takes an address and a size, so the float is handed over as its raw bytes.
        player.setFloatValue(idOf(key), &value, sizeof(value));
    });
}

int StatelessCtrl::dynStringEvent(DynEventKey key, String value) const {
    return sendEvent(impl(), kStringEvents, key, [&](auto& player) {
        // Byte texts go through the same address-and-size setter as floats, with the text's own
        // length. kIgnoredText is accepted with 0 but reaches no setter.
        if (isIn(kByteEvents, idOf(key)))
            player.setFloatValue(idOf(key), value.data(), value.size());
        else if (idOf(key) != option::kIgnoredText)
            player.setString_l(idOf(key), value);
    });
}

// With no consumer to wait for, the data is let go at once.
int StatelessCtrl::dynDataEvent(DynEventKey key, RefPtr<com::zq::plinthkit::BaseRef> /*data*/) const {
    // Only the handle and the key are checked, not the player, so the answer stays 0 after a
    // release.
    return mImpl && idOf(key) == option::kDataEvent ? 0 : -1;
}

}  // namespace nimbrel::qxplayer
