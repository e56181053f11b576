// The engine's error codes.
#pragma once

#include <cstdint>

namespace com::zq::qxm::error {

// clang-format off
enum : int32_t {
};
// clang-format on

}  // namespace com::zq::qxm::error
