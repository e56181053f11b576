// Lenient conversions of one JSON value: numbers in texts, booleans as numbers or words, integers as doubles.
#pragma once

#include "core/json/TesselJSONAccess.h"

namespace tesselplayer::base {

// Each answers whether the value could be converted. When not, out keeps its value, apart from toString,
// which empties it for an empty object or array, and from toObject, which leaves what it parsed from a text.
struct TesselJSONValueConvert {
    static bool toBool(const Json& value, bool& out);
    static bool toDouble(const Json& value, double& out);
    static bool toFloat(const Json& value, float& out);
    static bool toInt(const Json& value, int32_t& out);
    static bool toLong(const Json& value, int64_t& out);
    static bool toString(const Json& value, std::string& out);

    // These take the value as a part of what holder refers to, and share its document.
    static bool toArray(const TesselJSONValue& holder, const Json& value, TesselJSONArray& out);
    static bool toObject(const TesselJSONValue& holder, const Json& value, TesselJSONObject& out);
};

}  // namespace tesselplayer::base
