// The engine's options, metrics and values by the names that hosts know, in families of one type each. Their
// members stand in Options.def.
#pragma once

#include <cstdint>

#include "runtime/engine/numbers/Option.h"

namespace nimbrel::qxplayer {

namespace option = com::zq::qxm::option;

// clang-format off
// A row has no member here when its name for hosts is left out.
#define QX_MEMBER(id, name, ...) QX_NAMED(id, name)
#define QX_NAMED(id, ...) __VA_OPT__(__VA_ARGS__ = id,)

// Options of a QxOnceConfig.
enum class LegacyIntKey : int32_t {
#define QX_INT_OPTION(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class QxAVStringKey : int32_t {
#define QX_TEXT_OPTION(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class QxAVLongKey : int32_t {
#define QX_LONG_OPTION(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class QxAVFloatKey : int32_t {
#define QX_FLOAT_OPTION(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};

// Metrics, which outlive the release of their player.
enum class IntMetricKey : int32_t {
#define QX_INT_METRIC(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class FloatMetricKey : int32_t {};  // from 12000
enum class Int64MetricKey : int32_t {
#define QX_LONG_METRIC(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class StringMetricKey : int32_t {
#define QX_TEXT_METRIC(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class StyledStringKey : int32_t {};

// Values of a running player.
enum class IntDynamicKey : int32_t {
#define QX_INT_VALUE(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class FloatDynamicKey : int32_t {
#define QX_FLOAT_VALUE(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class Int64DynamicKey : int32_t {
#define QX_LONG_VALUE(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};
enum class StringDynamicKey : int32_t {
#define QX_TEXT_VALUE(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};

// Options that may change while it plays.
enum class DynEventKey : int32_t {
#define QX_INT_EVENT(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#define QX_LONG_EVENT(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#define QX_FLOAT_EVENT(id, name, initial, rights, ...) QX_MEMBER(id, __VA_ARGS__)
#define QX_TEXT_EVENT(id, name, ...) QX_MEMBER(id, __VA_ARGS__)
#include "runtime/engine/numbers/Options.def"
};

#undef QX_MEMBER
#undef QX_NAMED
// clang-format on

}  // namespace nimbrel::qxplayer
