// The families of ids that the facade takes. Their values are listed in Option.h:
//     config.setLegacyInt(LegacyIntKey(option::kBufferingTimeout), 2000);
#pragma once

#include <cstdint>

#include "runtime/engine/numbers/Error.h"
#include "runtime/engine/numbers/Notice.h"
#include "runtime/engine/numbers/Option.h"

namespace nimbrel::qxplayer {

namespace error = com::zq::qxm::error;
namespace notice = com::zq::qxm::notice;
namespace option = com::zq::qxm::option;

// Options of a QxOnceConfig.
enum class LegacyIntKey : int32_t {};   // 22000 to 30000
enum class QxAVStringKey : int32_t {};  // from 30001
enum class QxAVLongKey : int32_t {};    // from 34001
enum class QxAVFloatKey : int32_t {};   // from 37001

// Metrics, which outlive the release of their player.
enum class IntMetricKey : int32_t {};     // from 10000
enum class FloatMetricKey : int32_t {};   // from 12000
enum class Int64MetricKey : int32_t {};   // from 13997
enum class StringMetricKey : int32_t {};  // from 16000
enum class StyledStringKey : int32_t {};

// Values of a running player.
enum class IntDynamicKey : int32_t {};     // from 18000
enum class FloatDynamicKey : int32_t {};   // from 19000
enum class Int64DynamicKey : int32_t {};   // from 20000
enum class StringDynamicKey : int32_t {};  // from 21000

// Options that may change while it plays.
enum class DynEventKey : int32_t {};

}  // namespace nimbrel::qxplayer
