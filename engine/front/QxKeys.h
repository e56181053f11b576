// The keys that the facade takes, in families of one type each, and the numbers beside them:
//     config.setLegacyInt(LegacyIntKey::BUFFERING_TIMEOUT_MS, 2000);
// Options.def lists them all. An option without a name in a family has one in the engine:
//     config.setLegacyInt(LegacyIntKey(option::kLoopCount), 3);
#pragma once

#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/HostKeys.h"
#include "runtime/engine/numbers/Notice.h"
#include "runtime/engine/numbers/Option.h"

namespace nimbrel::qxplayer {

namespace error = com::zq::qxm::error;
namespace notice = com::zq::qxm::notice;

}  // namespace nimbrel::qxplayer
