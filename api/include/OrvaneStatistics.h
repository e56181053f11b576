// How a play is going. See OrvaneConfiguration::enableStatisticsCallback.
#pragma once

#include <cstdint>

#include "api/include/OrvaneTypes.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneStatistics {
public:
    OrvaneStatistics() = default;
    OrvaneStatistics(const char* url, const char* videoCodec);
    bool operator==(const OrvaneStatistics& other) const;  // the resolution takes no part

    // Valid until the next call for statistics on the same thread.
    const char* toString() const;

    char url[512] = "";
    bool isHardwareDecode = false;
    char videoCodec[64] = "";
    char codecName[64] = "";  // of the decoder
    int64_t stallTimeMs = 0;
    int64_t delayMs = 0;  // behind the publisher, if the stream's SEI carries its clock
    int32_t width = 0;
    int32_t height = 0;
    float fps = 0;        // pictures shown; -1: not known yet
    int64_t bitrate = 0;  // received, in kbit/s
    int64_t videoBufferMs = 0;
    int64_t audioBufferMs = 0;
    OrvaneFormat format = OrvaneFormatFLV;
    OrvaneProtocol protocol = OrvaneProtocolTCP;
    OrvaneResolution resolution = OrvaneResolutionOrigin;
    int64_t bandwidthEstimation = 0;

    // What the publisher says of itself in the stream.
    char pushClientSdkVersion[64] = "";
    char pushClientPlatform[64] = "";
    char pushClientModel[64] = "";
    char pushClientOsVersion[64] = "";
    int32_t pushClientIsHardwareEncode = 0;
    char pushClientPushProtocol[64] = "";
    char pushClientQid[64] = "";
    int64_t pushClientBitrate = 0;
    int64_t pushClientFps = 0;

    int32_t hitNodeOptimizer = 0;
    char dnsResolver[64] = "";
    int64_t firstFrameTimeMs = 0;  // how long it was waited for since the start of the play
    int64_t firstLiveFrameTimeMs = 0;
    int64_t downloadSpeed = 0;
    int32_t errorCode = 0;
    char cdnIp[64] = "";
    char domain[64] = "";
    int32_t isUseSr = 0;
    int32_t isUseSharpen = 0;
    int32_t enableFastFirstFrame = 0;
    int32_t tavroFallback = 0;
    int32_t tavroFallbackType = -1;
    int32_t ferrioPlay = 0;
    int32_t videoRequestCDNCached = 0;
    int32_t useDrmLive = 0;
};

}  // namespace tesselplayer::orvane
