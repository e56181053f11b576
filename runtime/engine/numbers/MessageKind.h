// The kinds of messages that nodes post to their player's loop.
#pragma once

#include <cstdint>

namespace com::zq::qxm::MessageKind {

// clang-format off
enum : int32_t {
};
// clang-format on

}  // namespace com::zq::qxm::MessageKind
