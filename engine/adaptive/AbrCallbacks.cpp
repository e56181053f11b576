/*
 * Fills the function tables with captureless lambdas that forward to the player passed as first
 * argument, so the tables hold no state and one constant copy serves all players. Each larger
 * table begins with a copy of the smaller one, and the initializers must keep the order of the
 * header's fields.
 */
#include "engine/adaptive/AbrCallbacks.h"

namespace com::zq::qxm::player {

namespace {

constexpr AbrCallbacks kValues = {
    [](AVAbrHooks* player, uint32_t key) { return player->getPtrValueLocked(key); },
    [](AVAbrHooks* player, uint32_t key, int64_t otherwise) {
        return player->getInt64ValueLocked(key, otherwise);
    },
    [](AVAbrHooks* player, uint32_t key, float otherwise) {
        // The getter answers 0 on success; any other result gives the caller's default.
        float value = 0;
        return player->getFloatValueLocked(key, &value, sizeof(value)) == 0 ? value : otherwise;
    },
    [](AVAbrHooks* player) { return player->downloadSpeed(); },
};

// A null text becomes an empty one, but the report is dereferenced and must not be null.
constexpr LiveAbrCallbacks kLive = {
    kValues,
    [](AVAbrHooks* player, const AbrSwitchReport* report) { player->reportAbrSwitch(*report); },
    [](AVAbrHooks* player, const char* text) { player->reportAbrRecord(text ? text : ""); },
};

constexpr LiveAbrCallbacksV2 kLiveV2 = {
    kLive,
    [](AVAbrHooks* player, const void* input) { return player->queryAbrText(input); },
    [](AVAbrHooks* player, int32_t type) { return player->getTrait(type); },
    [](AVAbrHooks* player) { return player->osWrapper(); },
};

}  // namespace

const AbrCallbacks& getAbrCallbacks() { return kValues; }
const LiveAbrCallbacks& getLiveAbrCallbacks() { return kLive; }
const LiveAbrCallbacksV2& getLiveAbrCallbacksV2() { return kLiveV2; }

}  // namespace com::zq::qxm::player
