// The function tables through which an adaptive-bitrate algorithm reaches its player. No algorithm comes with
// the engine; one that is plugged into the media library gets a table and the player's hooks as its context.
#pragma once

#include "engine/player/AVAbrHooks.h"

namespace com::zq::qxm::player {

// For on-demand streams: the player's values, which are the default while the pipeline is taken down.
struct AbrCallbacks {
    void* (*getPointer)(AVAbrHooks*, uint32_t key);
    int64_t (*getInt64)(AVAbrHooks*, uint32_t key, int64_t defaultValue);
    float (*getFloat)(AVAbrHooks*, uint32_t key, float defaultValue);
    int64_t (*getDownloadSpeed)(AVAbrHooks*);  // bytes per second
};

// For live streams: reports too.
struct LiveAbrCallbacks : AbrCallbacks {
    void (*reportSwitch)(AVAbrHooks*, const AbrSwitchReport*);
    void (*reportRecord)(AVAbrHooks*, const char* text);
};

// And the way to the host.
struct LiveAbrCallbacksV2 : LiveAbrCallbacks {
    std::string (*queryText)(AVAbrHooks*, const void* input);
    plinthkit::RefPtr<nimbrel::qxplayer::TraitObject> (*getTrait)(AVAbrHooks*, int32_t type);
    plinthkit::RefPtr<AVOsWrapper> (*getOsWrapper)(AVAbrHooks*);
};

const AbrCallbacks& getAbrCallbacks();
const LiveAbrCallbacks& getLiveAbrCallbacks();
const LiveAbrCallbacksV2& getLiveAbrCallbacksV2();

}  // namespace com::zq::qxm::player
