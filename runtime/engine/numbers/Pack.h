// The codes of control packs: commands that nodes write to each other or send along with a stream.
#pragma once

#include <cstdint>

namespace com::zq::qxm::pack {

// clang-format off
enum : int32_t {
};
// clang-format on

}  // namespace com::zq::qxm::pack
