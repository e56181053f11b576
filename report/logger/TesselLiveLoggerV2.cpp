#include "report/logger/TesselLiveLoggerV2.h"

namespace tesselplayer::module {

struct TesselLoggerState {
    TesselLoggerMutex mutex;
    TesselLoggerPropertyBundle property;
    TesselLogBundle log;
};

TesselLiveLoggerV2::TesselLiveLoggerV2(TesselConfig*, int32_t id)
    : mId(id), mState(std::make_unique<TesselLoggerState>()) {}

TesselLiveLoggerV2::~TesselLiveLoggerV2() = default;

TesselLocked<TesselLoggerPropertyBundle> TesselLiveLoggerV2::getPropertyBundle() {
    return {mState->mutex, mState->property};
}

TesselLocked<TesselLogBundle> TesselLiveLoggerV2::getLogBundle() { return {mState->mutex, mState->log}; }

}  // namespace tesselplayer::module
