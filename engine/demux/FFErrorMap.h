// The engine's error codes for what goes wrong in its input.
#pragma once

#include <cstdint>

#include "platform/http_stream.h"

namespace com::zq::qxm::player {

// For an error of the media library; 0 stays 0.
int32_t mapFFErrorCode(int libraryError);
int32_t mapHttpFailure(platform::HttpFailure failure, long status);

}  // namespace com::zq::qxm::player
