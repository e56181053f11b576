// The ids of pipeline nodes, by which messages name their sender and target, and the types of renders and voices.
#pragma once

#include <cstdint>

namespace com::zq::qxm::node {

// clang-format off
enum : int32_t {
};
// clang-format on

}  // namespace com::zq::qxm::node
