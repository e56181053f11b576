// The keys that the facade takes, in families of one type each, and the numbers beside them:
//     config.setLegacyInt(LegacyIntKey::BUFFERING_TIMEOUT_MS, 2000);
// Options without a name in a family have one in Option.h: LegacyIntKey(option::kBufferingTimeout).
#pragma once

#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/HostKeys.h"
#include "runtime/engine/numbers/Notice.h"
#include "runtime/engine/numbers/Option.h"

namespace nimbrel::qxplayer {

namespace error = com::zq::qxm::error;
namespace notice = com::zq::qxm::notice;

}  // namespace nimbrel::qxplayer
