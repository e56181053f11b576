// Logs how long a block took when the block ends:
//   TesselScopeTimer timer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(this), host);
#pragma once

#include <cstdint>
#include <string>

#include "core/base/TesselLogLine.h"

namespace tesselplayer::base {

class TesselScopeTimer {
public:
    enum class Unit { Us, Ms };

    TesselScopeTimer(Unit unit, const TesselLogInfo& place, std::string name = {});
    ~TesselScopeTimer();
    TesselScopeTimer(const TesselScopeTimer&) = delete;
    TesselScopeTimer& operator=(const TesselScopeTimer&) = delete;

    int64_t elapsed() const;  // in the timer's unit

private:
    int64_t now() const;

    const Unit mUnit;
    const TesselLogInfo mPlace;
    const std::string mName;
    const int64_t mStart;
};

}  // namespace tesselplayer::base
