#include "api/include/OrvaneStatistics.h"

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

// All but the resolution.
constexpr auto kFields = [](auto visit) {
    using Value = OrvaneStatistics;
    VISIT_FIELD(url);
    VISIT_FIELD(isHardwareDecode);
    VISIT_FIELD(videoCodec);
    VISIT_FIELD(codecName);
    VISIT_FIELD(stallTimeMs);
    VISIT_FIELD(delayMs);
    VISIT_FIELD(width);
    VISIT_FIELD(height);
    VISIT_FIELD(fps);
    VISIT_FIELD(bitrate);
    VISIT_FIELD(videoBufferMs);
    VISIT_FIELD(audioBufferMs);
    VISIT_FIELD(format);
    VISIT_FIELD(protocol);
    VISIT_FIELD(bandwidthEstimation);
    VISIT_FIELD(pushClientSdkVersion);
    VISIT_FIELD(pushClientPlatform);
    VISIT_FIELD(pushClientModel);
    VISIT_FIELD(pushClientOsVersion);
    VISIT_FIELD(pushClientIsHardwareEncode);
    VISIT_FIELD(pushClientPushProtocol);
    VISIT_FIELD(pushClientQid);
    VISIT_FIELD(pushClientBitrate);
    VISIT_FIELD(pushClientFps);
    VISIT_FIELD(hitNodeOptimizer);
    VISIT_FIELD(dnsResolver);
    VISIT_FIELD(firstFrameTimeMs);
    VISIT_FIELD(firstLiveFrameTimeMs);
    VISIT_FIELD(downloadSpeed);
    VISIT_FIELD(errorCode);
    VISIT_FIELD(cdnIp);
    VISIT_FIELD(domain);
    VISIT_FIELD(isUseSr);
    VISIT_FIELD(isUseSharpen);
    VISIT_FIELD(enableFastFirstFrame);
    VISIT_FIELD(tavroFallback);
    VISIT_FIELD(tavroFallbackType);
    VISIT_FIELD(ferrioPlay);
    VISIT_FIELD(videoRequestCDNCached);
    VISIT_FIELD(useDrmLive);
};

}  // namespace

OrvaneStatistics::OrvaneStatistics(const char* url, const char* videoCodec) {
    storeText(this->url, url);
    storeText(this->videoCodec, videoCodec);
}

bool OrvaneStatistics::operator==(const OrvaneStatistics& other) const {
    return sameFields(*this, other, kFields);
}

const char* OrvaneStatistics::toString() const {
    return fieldsToString("SarnexStatistics{ ", *this, kFields);
}

}  // namespace tesselplayer::orvane
