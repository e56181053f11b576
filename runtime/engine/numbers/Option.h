// The ids of options, metrics and events: the keys that hosts of the engine use too. Options.def lists them,
// with their types, their defaults and what they mean.
#pragma once

#include <cstdint>

namespace com::zq::qxm::option {

enum : uint32_t {
#define QX_ID(id, name, ...) name = id,
#define QX_INT_OPTION QX_ID
#define QX_TEXT_OPTION QX_ID
#define QX_LONG_OPTION QX_ID
#define QX_FLOAT_OPTION QX_ID
#define QX_CONFIG_OPTION QX_ID
#define QX_INT_EVENT QX_ID
#define QX_LONG_EVENT QX_ID
#define QX_FLOAT_EVENT QX_ID
#define QX_TEXT_EVENT QX_ID
#define QX_INT_METRIC QX_ID
#define QX_LONG_METRIC QX_ID
#define QX_TEXT_METRIC QX_ID
#define QX_INT_VALUE QX_ID
#define QX_FLOAT_VALUE QX_ID
#define QX_LONG_VALUE QX_ID
#define QX_TEXT_VALUE QX_ID
#define QX_NODE_VALUE QX_ID
#include "runtime/engine/numbers/Options.def"
#undef QX_ID
};

}  // namespace com::zq::qxm::option
