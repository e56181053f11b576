// Where code announces static plugin records and their consumers meet them, in either order.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace com::zq::plinthkit {

// Two words that the registry passes on unread.
struct StaticMemGuard {
    uint64_t words[2] = {};
};

using PluginTarget = int;
constexpr PluginTarget kResourcePoolPlugins = 3;  // words: 0 and the address of a ResourcePoolPlugin

namespace PlinthRegistry {

using Callback = void(StaticMemGuard guard);

// Each record reaches its target's callback once: now, or as soon as there is one.
ORVANE_EXPORT void addPlugin(PluginTarget target, StaticMemGuard guard);

// The first callback for a target stays; later ones are ignored. Targets other than 1 to 3 share their
// records, and a callback for them receives only those that are waiting. Callbacks may use the registry.
ORVANE_EXPORT void addRegistry(PluginTarget target, Callback* callback);

}  // namespace PlinthRegistry

}  // namespace com::zq::plinthkit
