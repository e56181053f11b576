// What there is to play: a live stream's addresses, by resolution and line.
//
// In all value classes a text is cut to fit its field, and a null text empties it. What toString() answers is
// valid until the next call for the same class on the same thread.
#pragma once

#include <cstdint>

#include "api/include/OrvaneTypes.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

// One address.
class ORVANE_EXPORT OrvaneStream {
public:
    OrvaneStream() = default;
    explicit OrvaneStream(const char* url);
    OrvaneStream(const OrvaneStream& other);
    OrvaneStream& operator=(const OrvaneStream& other);
    ~OrvaneStream();
    bool operator==(const OrvaneStream& other) const;  // url and extraParams take no part

    void setUrl(const char* text);
    void setExtraParams(const char* json);  // the address's own settings ("sdk_params"); copied
    const char* toString() const;

    char url[512] = "";
    OrvaneResolution resolution = OrvaneResolutionOrigin;
    int64_t bitrate = 0;
    OrvaneFormat format = OrvaneFormatFLV;
    OrvaneProtocol protocol = OrvaneProtocolTCP;
    OrvaneStreamType streamType = OrvaneStreamTypeMain;
    char* extraParams = nullptr;  // owned; set it with setExtraParams()
};

// All addresses, and what to start with.
class ORVANE_EXPORT OrvaneStreamData {
public:
    OrvaneStreamData() = default;
    // Copies both lists; either may be null.
    OrvaneStreamData(const OrvaneStream* mainStreams, uint64_t mainCount, const OrvaneStream* backupStreams,
                     uint64_t backupCount);
    OrvaneStreamData(const OrvaneStreamData& other);
    OrvaneStreamData& operator=(const OrvaneStreamData& other);
    ~OrvaneStreamData();
    bool operator==(const OrvaneStreamData& other) const;

    const char* toString() const;

    bool enableABR = false;
    // Also changes lines when one stalls too often. It demands a backup list. After an error the player takes
    // the other line in any case.
    bool enableMainBackupSwitch = false;
    OrvaneResolution defaultResolution = OrvaneResolutionOrigin;
    OrvaneFormat defaultFormat = OrvaneFormatFLV;
    OrvaneProtocol defaultProtocol = OrvaneProtocolTCP;
    OrvaneStream* mainStreamList = nullptr;  // both lists are owned, and made with new[]
    uint64_t mainStreamCount = 0;
    OrvaneStream* backupStreamList = nullptr;
    uint64_t backupStreamCount = 0;
};

class ORVANE_EXPORT OrvaneStreamInfo {
public:
    OrvaneStreamInfo() = default;
    explicit OrvaneStreamInfo(const char* url);
    bool operator==(const OrvaneStreamInfo& other) const;

    const char* toString() const;

    int32_t width = 0;
    int32_t height = 0;
    int32_t bandwidth = 0;
    char url[512] = "";
};

}  // namespace tesselplayer::orvane
