// Keeps what may happen with every picture from flooding the log.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <utility>

namespace com::zq::qxm::utils {

// Ten lines come at once, further ones one a second. Belongs to one thread; `nowMs` is monotonic.
class LogQuota {
public:
    // How many lines were left out since the last one; nothing when this one is to be left out as well.
    std::optional<int32_t> take(int64_t nowMs) {
        constexpr int64_t kLineMs = 1000, kMostMs = 10 * kLineMs;
        mSavedMs = mLastMs ? std::min(mSavedMs + nowMs - *mLastMs, kMostMs) : kMostMs;
        mLastMs = nowMs;
        if (mSavedMs < kLineMs) {
            ++mLeftOut;
            return std::nullopt;
        }
        mSavedMs -= kLineMs;
        return std::exchange(mLeftOut, 0);
    }

private:
    std::optional<int64_t> mLastMs;
    int64_t mSavedMs = 0;
    int32_t mLeftOut = 0;
};

}  // namespace com::zq::qxm::utils
