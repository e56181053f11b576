// The numbers by which the reports tell how far a play's start has come.
#pragma once

#include <cstdint>

namespace tesselplayer::orvane {

// "prepare_error_code"
enum PrepareResult : int32_t {
    kPrepareOpened = 0,
    kPrepareNoResolution = 2,
    kPrepareDegraded = 4,
    kPrepareProcessFailed = 5,
    kPrepareEngineFailed = 6,
    kPrepareBadStreamData = 13,
};

// "pre_io_error_code"
enum PreIOResult : int32_t { kPreIOUsed = 1, kPreIOTimedOut, kPreIOVantel, kPreIONoProxy, kPreIONotAsked };

inline constexpr int64_t kPrepareNeverEnded = -2;  // in place of the time

}  // namespace tesselplayer::orvane
