// What a host sets for a player as a whole.
#pragma once

#include <cstdint>

#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneConfiguration {
public:
    OrvaneConfiguration() = default;
    explicit OrvaneConfiguration(const char* projectKey);
    OrvaneConfiguration(const OrvaneConfiguration& other);
    OrvaneConfiguration& operator=(const OrvaneConfiguration& other);
    bool operator==(const OrvaneConfiguration& other) const;

    OrvaneConfiguration& setProjectKey(const char* key);  // cut to 63 bytes; null empties it

    // Valid until the next call for a configuration on the same thread.
    const char* toString() const;

    bool enableSei = false;        // messages in the stream reach the observer
    bool enableBinarySei = false;  // the binary ones too
    bool enableHardwareDecode = true;
    int32_t networkTimeoutMs = 5000;
    int32_t retryIntervalTimeMs = 5000;
    int32_t retryMaxCount = 5;
    bool enableLiveDNS = false;
    bool enableStatisticsCallback = false;
    int32_t statisticsCallbackInterval = 5;  // in seconds
    char projectKey[64] = "";
    int64_t stallRetryTimeout = 60000;  // in milliseconds
    bool enablePlaySpiltStream = false;
};

}  // namespace tesselplayer::orvane
