// The engine options as constants: MEDIA_PLAYER_OPTION_CATCHUP_SPEED and some 500 more.
#pragma once

#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

// clang-format off
#define KEY(name, method, type, id, engineName, mayChange) \
    inline constexpr TesselOptionKey name(TesselOptionKey::Method::method, TesselOptionKey::ValueType::type, \
                                          id, #name, engineName, mayChange);
// A value may have two names here. Where an option has none for hosts, its number serves as the engine's.
#define LIVE_KEYS(family, type, mayChange, id, hostName, method, name, ...)     \
    KEY(name, method, type, id, *#hostName ? family #hostName : #id, mayChange) \
    __VA_OPT__(KEY(__VA_ARGS__, method, type, id, *#hostName ? family #hostName : #id, mayChange))
#define KEYS(family, type, mayChange, id, ...) __VA_OPT__(LIVE_KEYS(family, type, mayChange, id, __VA_ARGS__))

#define QX_INT_OPTION(id, name, initial, rights, ...) KEYS("LegacyIntKey::", kInt, false, id, __VA_ARGS__)
#define QX_TEXT_OPTION(id, name, ...) KEYS("QxAVStringKey::", kString, false, id, __VA_ARGS__)
#define QX_LONG_OPTION(id, name, initial, rights, ...) KEYS("QxAVLongKey::", kLong, false, id, __VA_ARGS__)
#define QX_FLOAT_OPTION(id, name, initial, rights, ...) KEYS("QxAVFloatKey::", kFloat, false, id, __VA_ARGS__)
#define QX_CONFIG_OPTION(id, name, type, ...) __VA_OPT__(KEYS("", type, false, id, , __VA_ARGS__))
#define QX_INT_EVENT(id, name, initial, rights, ...) KEYS("DynEventKey::", kInt, true, id, __VA_ARGS__)
#define QX_LONG_EVENT(id, name, initial, rights, ...) KEYS("DynEventKey::", kLong, true, id, __VA_ARGS__)
#define QX_FLOAT_EVENT(id, name, initial, rights, ...) KEYS("DynEventKey::", kFloat, true, id, __VA_ARGS__)
#define QX_TEXT_EVENT(id, name, ...) KEYS("DynEventKey::", kString, true, id, __VA_ARGS__)
#define QX_INT_METRIC(id, name, ...) KEYS("IntMetricKey::", kInt, false, id, __VA_ARGS__)
#define QX_LONG_METRIC(id, name, ...) KEYS("Int64MetricKey::", kLong, false, id, __VA_ARGS__)
#define QX_TEXT_METRIC(id, name, ...) KEYS("StringMetricKey::", kString, false, id, __VA_ARGS__)
#define QX_INT_VALUE(id, name, ...) KEYS("IntDynamicKey::", kInt, false, id, __VA_ARGS__)
#define QX_FLOAT_VALUE(id, name, ...) KEYS("FloatDynamicKey::", kFloat, false, id, __VA_ARGS__)
#define QX_LONG_VALUE(id, name, ...) KEYS("Int64DynamicKey::", kLong, false, id, __VA_ARGS__)
#define QX_TEXT_VALUE(id, name, ...) KEYS("StringDynamicKey::", kString, false, id, __VA_ARGS__)
#define QX_MISSING_OPTION(type, name) KEY(name, kSet, type, -1, "INVALID_VALUE", false)
#include "runtime/engine/numbers/Options.def"
#undef KEY
#undef LIVE_KEYS
#undef KEYS
// clang-format on

}  // namespace tesselplayer::module
