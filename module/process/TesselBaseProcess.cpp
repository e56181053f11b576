/*
 * Runs one step of the processing between two optional callbacks and logs what each part cost.
 */
#include "module/process/TesselBaseProcess.h"

#include <cinttypes>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"

namespace tesselplayer::module {

using base::TesselTime;

const char* TesselBaseProcess::name() const {
    // Indexed by mType, so the order must match the enum's and a new type needs its name here.
    constexpr const char* kNames[] = {"Process",  "Config",       "Resolution", "MainBackup",
                                      "Protocol", "StreamFormat", "DNS"};
    return kNames[static_cast<size_t>(mType)];
}

bool TesselBaseProcess::process(TesselConfig* config) {
    const int64_t startMs = TesselTime::nowMs();
    if (mCallback) mCallback->onBeforeProcess(this, config);
    TESSEL_LOGD(mId, "%s beforeProcess cost: %" PRId64 " ms", name(), TesselTime::nowMs() - startMs);
    // A failed step skips onAfterProcess and leaves mCostMs as it was.
    if (!doProcess(config)) return false;

    const int64_t doneMs = TesselTime::nowMs();
    if (mCallback) mCallback->onAfterProcess(this, config);
    TESSEL_LOGD(mId, "%s afterProcess cost: %" PRId64 " ms", name(), TesselTime::nowMs() - doneMs);
    // Counted from before the first callback, so both callbacks are included.
    mCostMs = TesselTime::nowMs() - startMs;
    TESSEL_LOGD(mId, "%s cost: %" PRId64 " ms", name(), mCostMs);
    return true;
}

}  // namespace tesselplayer::module
