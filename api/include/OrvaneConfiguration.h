// What a host sets for a player as a whole.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneConfiguration {
public:
    OrvaneConfiguration() = default;
    explicit OrvaneConfiguration(const char* projectKey);
    bool operator==(const OrvaneConfiguration& other) const;

    OrvaneConfiguration& setProjectKey(const char* key);  // cut to 63 bytes; null empties it

    // Valid until the next call for a configuration on the same thread.
    const char* toString() const;

    bool enableSei = false;        // messages in the stream reach the observer
    bool enableBinarySei = false;  // with enableSei: the binary ones too
    bool enableHardwareDecode = true;
    int32_t networkTimeoutMs = 5000;
    int32_t retryIntervalTimeMs = 5000;  // the first three retries don't wait
    int32_t retryMaxCount = 5;           // in a row, without 5 s of play in between
    bool enableLiveDNS = false;          // the library resolves host names ahead, and keeps the answers
    bool enableStatisticsCallback = false;
    int32_t statisticsCallbackInterval = 5;  // in seconds
    char projectKey[64] = "";
    int64_t stallRetryTimeout = 60000;  // a stall of so many milliseconds is given up
    bool enablePlaySpiltStream = false;
};

}  // namespace tesselplayer::orvane
