// The notifications that the engine's listener receives as "what".
#pragma once

#include <cstdint>

namespace com::zq::qxm::notice {

// clang-format off
enum : int32_t {
};
// clang-format on

}  // namespace com::zq::qxm::notice
