#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "api/common/OrvaneNames.h"
#include "api/include/Orvane.h"

namespace tesselplayer::orvane {
namespace {

TEST(ValueClasses, WriteTheirTexts) {
    OrvaneStream streams[] = {OrvaneStream("a"), OrvaneStream("b")};
    streams[1].setExtraParams("{}");
    OrvaneEffectParamsPanorama panorama;
    panorama.spaceOrientationPitch = -1;
    panorama.zoom = 2;
    panorama.rotateWithPitchYawRoll = 0;

    const std::pair<std::string, const char*> cases[] = {
        {OrvaneError(OrvaneErrorCodeNetwork, 7, "no").toString(),
         "SarnexError{ errorCode:-201,errorMsg:no,subCode:7 }"},
        {OrvaneStreamData(streams, 2, nullptr, 3).toString(),
         "SarnexStreamData{ enableABR:0,enableMainBackupSwitch:0,defaultResolution:0,defaultFormat:0,"
         "defaultProtocol:0,mainStreamList:["
         "SarnexStream{ url:'a',resolution:0,bitrate:0,format:0,protocol:0,streamType:0 }, "
         "SarnexStream{ url:'b',resolution:0,bitrate:0,format:0,protocol:0,streamType:0,extraParams:{} }"
         "],backupStreamList:[] }"},
        {OrvaneLogConfig("d", nullptr, "q").toString(),
         "SarnexLogConfig{ deviceID:'d',logPath:'',maxLogSizeM:100,singleLogSizeM:2,logExpireTimeS:604800,"
         "enableConsole:1,enableLogFile:1,queryUrl:'q',enableThreadLoop:1,intervalMS:120000,logLevel:0 }"},
        {OrvaneVideoArea(0.5f, -10000, 1, 1.0f / 3).toString(),
         "SarnexVideoArea{ x:0.5,y:-10000,width:1,height:0.333333 }"},
        {OrvaneVideoFrame().toString(),
         "SarnexVideoFrame{ bufferType:0,pixelFormat:0,width:0,height:0,stride:0,pts:0,"
         "texture:SarnexVideoTexture{ texId:-1,eglContext:0 },buffer:0000000000000000,bufferLength:0 }"},
        {OrvaneEffectParamsPanorama().toString(), "SarnexEffectParamsPanorama{}"},
        {panorama.toString(),
         "SarnexEffectParamsPanorama{,spaceOrientationPitch=-1,zoom=2,rotateWithPitchYawRoll=0,rotatePitch=0,"
         "rotateYaw=0,rotateRoll=0}"},
        {switchResolutionErrorName(OrvaneSupportResolutionSwitchErrorSameRes), "SameRes"},
        {resolutionName(static_cast<OrvaneResolution>(-1)), "none"},
        {videoEffectTypeName(static_cast<OrvaneVideoEffectType>(10)), "none"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
}

TEST(ValueClasses, CopiesShareNoMemory) {
    OrvaneStream stream(std::string(600, 'u').c_str());
    stream.setExtraParams("{}");
    stream.setExtraParams(stream.extraParams);
    OrvaneStreamData copy(&stream, 1, &stream, 1);
    copy = OrvaneStreamData(&stream, 1, nullptr, 0);
    stream.setExtraParams("");
    EXPECT_EQ(stream.extraParams, nullptr);
    EXPECT_EQ(copy.mainStreamList[0].url, std::string(511, 'u'));
    EXPECT_STREQ(copy.mainStreamList[0].extraParams, "{}");
    EXPECT_EQ(copy.backupStreamCount, 0u);

    const uint8_t pixels[] = {1, 2, 3, 4};
    const OrvaneVideoFrame frame(pixels, sizeof(pixels));
    OrvaneVideoFrame other = frame;
    EXPECT_EQ(frame, other);
    other.buffer[3] = 0;
    EXPECT_NE(frame, other);
    other = OrvaneVideoFrame();
    EXPECT_EQ(other.buffer, nullptr);
}

TEST(ValueClasses, CopyAlsoWhatTheyDoNotCompare) {
    OrvaneDesktopConfig config;
    config.setRivlogUpdateIntervalMs(3000);
    EXPECT_EQ(OrvaneDesktopConfig(config).rivlogUpdateIntervalMs, 3000);
    EXPECT_EQ(config, OrvaneDesktopConfig());

    OrvaneStatistics statistics;
    statistics.resolution = OrvaneResolutionHD;
    EXPECT_EQ(OrvaneStatistics(statistics).resolution, OrvaneResolutionHD);
    EXPECT_EQ(statistics, OrvaneStatistics());
}

}  // namespace
}  // namespace tesselplayer::orvane
