#include "core/base/TesselScopeTimer.h"

#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {

TesselScopeTimer::TesselScopeTimer(Unit unit, const TesselLogInfo& place, std::string name)
    : mUnit(unit), mPlace(place), mName(std::move(name)), mStart(now()) {}

TesselScopeTimer::~TesselScopeTimer() {
    constexpr auto kLevel = TesselLog::LogLevel::Debug;
    if (!TesselLog::isWanted(kLevel)) return;
    const std::string time = TesselUtils::groupDigits(elapsed(), '\'');
    const char* const unit = mUnit == Unit::Ms ? "ms" : "\u03BCs";
    if (mName.empty())
        TesselLog::printf(kLevel, mPlace, "Scope time %s %s", time.c_str(), unit);
    else
        TesselLog::printf(kLevel, mPlace, "Scope [%s] time %s %s", mName.c_str(), time.c_str(), unit);
}

int64_t TesselScopeTimer::now() const {
    return mUnit == Unit::Ms ? TesselTime::nowMs() : TesselTime::nowUs();
}
int64_t TesselScopeTimer::elapsed() const { return now() - mStart; }

}  // namespace tesselplayer::base
