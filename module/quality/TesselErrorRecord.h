// An error on its way from the player to the retry processor and the reports.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "core/base/TesselTime.h"
#include "core/json/TesselJSON.h"

namespace tesselplayer::module {

struct TesselErrorRecord {
    // What the live layer itself finds. The engine's codes are in runtime/engine/numbers/Error.h.
    enum Code : int32_t {
        kPlayerError = -100003,  // an engine error; extra holds its code as "internalCode"
        kStallTimeout = -100007,
        kStreamDryUp = -100009,  // the server ended the stream
        kLocalDnsEmpty = -100011,
        kStall = -100015,
        kFollowUpError = -100016,  // counts only while no other error has
        kInstantStallRetry = -100018,
        kAudioDecodeErrorConsumed = -100026,
    };

    // Also writes "code", "message" and "timestamp" into extra.
    TesselErrorRecord(int32_t code, std::string message, base::TesselJSONObject extra = {})
        : code(code), message(std::move(message)), extra(std::move(extra)) {
        this->extra.put("code", code).put("message", this->message).put("timestamp", timestampMs);
    }

    std::string toString() const { return extra.toString(4); }

    int32_t code;
    std::string message;
    base::TesselJSONObject extra;
    int64_t timestampMs = base::TesselTime::currentTimeMs();
};

}  // namespace tesselplayer::module
