// The keys by which nodes, buffers and packs are asked for values (AVValue).
#pragma once

#include <cstdint>

namespace com::zq::qxm::key {

// clang-format off
enum : uint32_t {
};
// clang-format on

}  // namespace com::zq::qxm::key
