#include "module/stream/TesselStreamInfoWrapper.h"

#include <gmock/gmock.h>

#include <atomic>
#include <fstream>
#include <iterator>
#include <thread>

#include "core/base/TesselLogCapture.h"

namespace tesselplayer::module {
namespace {

using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using ::testing::StartsWith;

using base::TesselJSONObject;
using enum TesselResolution;
constexpr auto kMain = TesselLevel::MAIN;
constexpr auto kBackup = TesselLevel::BACKUP;

// A description as a platform sends it: two lines, several formats, settings as objects and as texts.
const std::string& streamText() {
    static const std::string text = [] {
        std::ifstream file(TEST_DATA_DIR "/stream.json");
        return std::string(std::istreambuf_iterator<char>(file), {});
    }();
    return text;
}

class StreamInfoWrapper : public ::testing::Test {
protected:
    void SetUp() override { ASSERT_TRUE(mInfo.setStreamData(streamText())); }

    TesselStreamInfoWrapper mInfo;
};

TEST_F(StreamInfoWrapper, TakesADocumentOnce) {
    base::TesselLogCapture log(base::TesselLog::LogLevel::Warning);
    const std::pair<std::string, std::string> refused[] = {
        {"", "stream info is empty"},
        {streamText(), "stream info is same"},
        {"{}", "parse stream info failed, stream info: 2 bytes, an empty JSON object"},
        {"{\"data\":", "parse stream info failed, stream info: 8 bytes, error at byte 9"},
        {"[1,2,3,4]", "parse stream info failed, stream info: 9 bytes, a JSON array"},
    };
    for (const auto& [text, message] : refused) {
        EXPECT_FALSE(mInfo.setStreamData(text)) << text;
        EXPECT_THAT(log.take(), Contains(message));
    }
    EXPECT_EQ(mInfo.getStreamInfo()->getStreamDataText(), streamText());

    // Nothing of one document survives in the next.
    EXPECT_TRUE(mInfo.setStreamData(R"({"data":{"hd":{"backup":{"hls":"http://h/x.m3u8"}}}})"));
    EXPECT_EQ(mInfo.getUrl(HD, kBackup, TesselFormat::HLS), "http://h/x.m3u8");
    EXPECT_EQ(mInfo.getUrl(HD, kMain, TesselFormat::FLV), "");
    EXPECT_FALSE(mInfo.hasResolution(ORIGIN, TesselLevel::NONE));
    EXPECT_EQ(mInfo.getSDKParam(ORIGIN, kMain)->MaxCacheSeconds, -1);
    EXPECT_EQ(mInfo.getCommonTrace().BusinessType.value(), "none");
    EXPECT_THAT(mInfo.getStreamInfo()->common.pre_node_selection.node_infos.hosts, IsEmpty());

    mInfo.reset();
    EXPECT_TRUE(mInfo.empty());
    EXPECT_EQ(mInfo.getUrl(HD, kBackup, TesselFormat::HLS), "http://h/x.m3u8");
    EXPECT_TRUE(mInfo.setStreamData(R"({"data":{"hd":{"backup":{"hls":"http://h/x.m3u8"}}}})"));
}

TEST_F(StreamInfoWrapper, PrintsADocumentWithoutLoss) {
    mInfo.getSDKParam(HD, kMain);
    TesselStreamInfo info = *mInfo.getStreamInfo();
    EXPECT_EQ(info.toJSON(true).toString(), TesselJSONObject(streamText()).toString());
}

// A host's own description becomes a document by assigning what it holds.
TEST(StreamInfo, WritesWhatWasAssigned) {
    TesselStreamInfo info;
    info.common.auto_.enable = 1;
    StreamDataResolutionLevel& line = info.data.at("hd").main;
    line.flv = "http://h/x.flv";
    auto settings = std::make_shared<StreamDataResolutionLevelSDKParam>();
    settings->vbitrate = 2500;
    line.setSDKParam(settings);
    EXPECT_EQ(info.toJSON(true).toString(),
              R"({"common":{"auto":{"enable":1}},)"
              R"("data":{"hd":{"main":{"flv":"http://h/x.flv","sdk_params":{"vbitrate":2500}}}}})");
}

TEST_F(StreamInfoWrapper, ChoosesAnAddress) {
    const auto unknownLevel = static_cast<TesselLevel>(3);
    const struct {
        TesselResolution resolution;
        TesselLevel level;
        TesselFormat format;
        const char* part;  // of the address; null when there is none
        const char* warning;
    } cases[] = {
        {ORIGIN, kMain, TesselFormat::FLV, "l1.live.example.com/third/stream-118790342_or4.flv", nullptr},
        {HD, kMain, TesselFormat::BREVAN, "hd5.flv", nullptr},
        {HD, kMain, TesselFormat::LIVE, "hd5.flv", nullptr},
        {HD, kMain, TesselFormat::DRAVIK, "hd5.dvk", nullptr},
        {HD, unknownLevel, TesselFormat::HLS, "hd5.m3u8", nullptr},
        {SD, kMain, TesselFormat::HLS, "sd5.m3u8", nullptr},
        {MD, kMain, TesselFormat::FLV, "md.flv", nullptr},
        {static_cast<TesselResolution>(12), kBackup, TesselFormat::HLS, "or4.m3u8", nullptr},
        {AO, kMain, TesselFormat::HLS, "ao.flv", nullptr},
        {AO, kMain, TesselFormat::NONE, "ao.flv", nullptr},
        {HD, kMain, TesselFormat::RTMP, nullptr, nullptr},
        {HD, kMain, TesselFormat::CMAF, nullptr, nullptr},
        {UHD, kMain, TesselFormat::FLV, nullptr, nullptr},
        {NONE, kMain, TesselFormat::FLV, nullptr, "resolution is NONE"},
        {HD, TesselLevel::NONE, TesselFormat::FLV, nullptr, "level is NONE"},
        {HD, kMain, TesselFormat::NONE, nullptr, "format is NONE"},
    };
    base::TesselLogCapture log(base::TesselLog::LogLevel::Warning);
    for (const auto& c : cases) {
        const std::string url = mInfo.getUrl(c.resolution, c.level, c.format);
        if (c.part)
            EXPECT_THAT(url, HasSubstr(c.part));
        else
            EXPECT_EQ(url, "");
        const auto messages = log.take();
        if (c.warning)
            EXPECT_THAT(messages, ElementsAre(c.warning));
        else
            EXPECT_THAT(messages, IsEmpty());
    }
}

TEST(StreamInfo, KnowsWhatCanBePlayed) {
    const struct {
        const char* data;
        bool main, backup;
    } cases[] = {
        {R"({"main":{"flv":"http://h/x"}})", true, false},
        {R"({"backup":{"hls":"http://h/x"}})", false, true},
        {R"({"main":{"vantel":"http://h/x"},"backup":"{\"flv\":\"http://h/x\"}"})", true, true},
        {R"({"main":{"dravik":"http://h/x"}})", false, false},
        {R"({"main":{"flv":"/no/host","hls":"http://h/x"}})", false, false},
        {R"({"main":{},"backup":5})", false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.data);
        TesselStreamInfoWrapper info;
        ASSERT_TRUE(info.setStreamData(R"({"data":{"hd":)" + std::string(c.data) + "}}"));
        EXPECT_EQ(info.hasResolution(HD, kMain), c.main);
        EXPECT_EQ(info.hasResolution(HD, kBackup), c.backup);
        EXPECT_EQ(info.hasResolution(HD, TesselLevel::NONE), c.main || c.backup);
        EXPECT_EQ(info.hasAnyStream(), c.main || c.backup);
        EXPECT_FALSE(info.hasResolution(NONE, kMain));
    }
}

TEST_F(StreamInfoWrapper, DisablesAResolutionUntilTheNextDocument) {
    EXPECT_TRUE(mInfo.disableResolution(HD));
    EXPECT_FALSE(mInfo.disableResolution(HD));
    EXPECT_FALSE(mInfo.disableResolution(NONE));
    EXPECT_FALSE(mInfo.disableResolution(static_cast<TesselResolution>(10)));
    EXPECT_FALSE(mInfo.hasResolution(HD, TesselLevel::NONE));
    EXPECT_THAT(mInfo.getUrl(HD, kMain, TesselFormat::FLV), HasSubstr("hd5.flv"));
    EXPECT_TRUE(mInfo.setStreamData(streamText() + " "));
    EXPECT_TRUE(mInfo.hasResolution(HD, TesselLevel::NONE));
}

TEST_F(StreamInfoWrapper, LayersTheSettingsOfALine) {
    // The line's own value, then the common one, then the default.
    const auto origin = mInfo.getSDKParam(ORIGIN, kMain);
    EXPECT_EQ(origin->MaxCacheSeconds, 4);
    EXPECT_EQ(origin->EnableTcpFastOpen, 1);
    EXPECT_EQ(origin->FrameNumsInMediaCodec, 7);
    EXPECT_EQ(mInfo.getSDKParam(HD, kMain)->MaxCacheSeconds, 8);
    EXPECT_EQ(mInfo.getSDKParam(UHD, kBackup)->MaxCacheSeconds, 8) << "also for lines that aren't listed";
    EXPECT_EQ(mInfo.getSDKParam(ORIGIN, kMain), origin) << "read once";

    EXPECT_THAT(origin->SeiSource.value(), ElementsAre("codec", "algo"));
    EXPECT_TRUE(origin->avSyncCheck.Enabled);
    EXPECT_TRUE(origin->netTypeStrategy.status1.BufferingTimeout.hasValue());
    EXPECT_FALSE(origin->netTypeStrategy.status0.isValid());
    EXPECT_EQ(origin->vantelConfig.MinJitterBuffer, 200);
    EXPECT_EQ(origin->vantelConfig.rtcProfileParameter.enable_abr, 1);
    EXPECT_EQ(origin->globalTavroConfig.jitterBuffer.publicParams.video.jitterbuffer_mode.value(), "1");
    EXPECT_EQ(origin->designatedNodeInfoMap.hosts.at("pull-flv-l1.live.example.com").ip.value(),
              "203.0.113.20");
    EXPECT_EQ(origin->nnsr.strategies.count("common"), 0);
    EXPECT_EQ(origin->directlyKeyJson.object().getJSONObject("cache").getInt("value"), 20);

    EXPECT_EQ(mInfo.getVBitrate(ORIGIN, kMain), 6000);
    EXPECT_EQ(mInfo.getVBitrate(ORIGIN, kBackup), 5000);
    EXPECT_EQ(mInfo.getVBitrate(HD, kBackup), -1) << "the line's own settings are empty";
    EXPECT_EQ(mInfo.getGop(HD, kBackup), 0);
    EXPECT_EQ(mInfo.getGop(HD, kMain), 2);
    EXPECT_EQ(mInfo.getVCodec(HD, kMain), "h264");
    EXPECT_EQ(mInfo.getResolutionText(HD, kMain), "1280x720");
    EXPECT_TRUE(mInfo.isSDKParamFlagSet(ORIGIN, kMain));
    EXPECT_FALSE(mInfo.isSDKParamFlagSet(HD, kMain));
}

TEST(StreamInfo, SpreadsCommonSettingsByLine) {
    TesselStreamInfoWrapper info;
    for (const char* levels : {"{}", R"({"hd":{"backup":{"sdk_params":{"fps":60}}}})"}) {
        // The second document's settings are read too, after the first ones were used.
        ASSERT_TRUE(info.setStreamData(R"({"common":{"common_sdk_params":"{\"main\":{\"gop\":7}}"},"data":)" +
                                       std::string(levels) + "}"));
        EXPECT_EQ(info.getSDKParam(HD, kMain)->gop, 7);
        EXPECT_EQ(info.getSDKParam(HD, kBackup)->gop, 4);
    }
    EXPECT_EQ(info.getSDKParam(HD, kBackup)->fps, 60);
}

TEST(StreamInfo, ReadsWhatALineCarriesFromTheCommonSettingsToo) {
    TesselStreamInfoWrapper info;
    ASSERT_TRUE(info.setStreamData(R"({"common": {"common_sdk_params": {
        "VCodec": "vvrix", "drType": "hdr", "vbitrate": 2000, "resolution": "1280x720"}},
        "data": {"hd": {"main": {"flv": "http://h/a.flv"}}}})"));
    EXPECT_EQ(info.getVCodec(HD, kMain), "vvrix");
    EXPECT_TRUE(info.isSDKParamFlagSet(HD, kMain));
    EXPECT_EQ(info.getVBitrate(HD, kMain), 2000);
    EXPECT_EQ(info.getResolutionText(HD, kMain), "1280x720");
}

TEST_F(StreamInfoWrapper, ReadsTheCommonSection) {
    EXPECT_EQ(mInfo.getQuery(), "a=1&room=7301");
    EXPECT_EQ(mInfo.getTs(), 1893369600);
    EXPECT_THAT(mInfo.getCommonTrace().mirelle_device_policy_ids.value(), ElementsAre(17, 42));
    EXPECT_EQ(mInfo.getLine(kBackup), "l6");
    EXPECT_EQ(mInfo.getLine(TesselLevel::NONE), "");
    EXPECT_EQ(mInfo.getPushId(kBackup), 503);
    EXPECT_EQ(mInfo.getPushId(TesselLevel::NONE), 479);

    const auto info = mInfo.getStreamInfo();
    EXPECT_TRUE(info->common.auto_.isEnabled());
    EXPECT_EQ(info->common.auto_.getDefaultResolution(), HD);
    EXPECT_THAT(info->common.pre_node_selection.node_infos.hosts.at("pull-flv-l6.live.example.com"),
                ElementsAre("198.51.100.7"));

    const struct {
        TesselFormat format;
        TesselLevel level;
        TesselProtocol protocol;
        int32_t port;
    } ports[] = {
        {TesselFormat::FLV, kMain, TesselProtocol::KCP, 8000},
        {TesselFormat::FLV, kBackup, TesselProtocol::TCP, 8080},
        {TesselFormat::RTMP, kBackup, TesselProtocol::TCP, 1936},
        {TesselFormat::RTMP, kMain, TesselProtocol::UDPSDP, -1},
        {TesselFormat::FLV, TesselLevel::NONE, TesselProtocol::TCP, -1},
    };
    for (const auto& c : ports) EXPECT_EQ(mInfo.getPort(c.format, c.level, c.protocol), c.port);
}

TEST_F(StreamInfoWrapper, DerivesValues) {
    EXPECT_EQ(mInfo.getResolutionTypeFromTemplate("sd5"), SD);
    EXPECT_EQ(mInfo.getResolutionTypeFromTemplate("ld5"), LD) << "only the backup line names it";
    EXPECT_EQ(mInfo.getResolutionTypeFromTemplate("hd5.dvk"), NONE);
    EXPECT_EQ(mInfo.getFirstPathSegment(TesselFormat::FLV, kMain), "third");
    EXPECT_EQ(mInfo.getFirstPathSegment(TesselFormat::HLS, kBackup), "third");
    EXPECT_EQ(mInfo.getPushClientInfo(kBackup).toString(),
              R"({"push_client_codec_type":"h265","push_client_resolution":"1920*1080"})");
    EXPECT_TRUE(mInfo.getPushClientInfo(TesselLevel::NONE).empty());

    const std::pair<const char*, int32_t> sizes[] = {{"1280x720", 720}, {"720x1280", 720}, {"1280x", 0},
                                                     {"1280", -1},      {"", -1},          {"1x2x3", -1}};
    for (const auto& [size, edge] : sizes) {
        TesselStreamInfoWrapper info;
        info.setStreamData(R"({"data":{"hd":{"main":{"sdk_params":{"resolution":")" + std::string(size) +
                           R"("}}}}})");
        EXPECT_EQ(info.getShortEdgeForResolution(HD), edge) << size;
    }
}

TEST_F(StreamInfoWrapper, ARepresentationKeepsTheKeysOfItsOwnAddress) {
    ASSERT_TRUE(mInfo.setStreamData(
        R"({"data": {"hd": {"main": {"flv": "http://h/a.flv?t_id=1", "sdk_params": "{\"gop\": 2}"}}}})"));
    TesselURLInfo player;
    player.setUrl("http://h/b.flv?t_id=2&abr_pts=3");
    std::string url;
    mInfo.getBrevanMPD(HD, kMain, player, url, false, -1);
    EXPECT_EQ(url, "http://h:80/a.flv?t_id=1");
}

TEST_F(StreamInfoWrapper, WritesTheBrevanManifest) {
    TesselURLInfo player;
    player.setUrl("http://pull-flv-l1.live.example.com:81/x.flv");
    player.setIp("192.0.2.9");
    player.appendQuery("t_id=5&room=7&expire=0", true);
    std::string defaultUrl = "unchanged";
    const TesselJSONObject manifest(mInfo.getBrevanMPD(HD, kMain, player, defaultUrl, false, -1));
    EXPECT_EQ(manifest.getString("version"), "1.0");
    const TesselJSONObject set = manifest.getJSONObject("adaptationSet");
    EXPECT_EQ(set.getInt("defaultIndex"), 1);
    EXPECT_EQ(set.getInt("gopDuration"), 2);
    EXPECT_FALSE(set.has("defaultAbrPts"));

    const auto list = set.getJSONArray("representation");
    const std::tuple<const char*, int32_t, int32_t> expected[] = {
        {"origin", 6000, 0}, {"hd", 2000, 1}, {"sd", 1000, 0}};  // neither md nor ao
    ASSERT_EQ(list.length(), std::size(expected));
    for (size_t i = 0; i < std::size(expected); ++i) {
        const TesselJSONObject item = list.getJSONObject(i);
        EXPECT_EQ(
            std::tuple(item.getString("qualityType"), item.getInt("bitrate"), item.getInt("defaultSelect")),
            expected[i]);
        EXPECT_EQ(item.getInt("id"), static_cast<int32_t>(i));
        const std::string url = item.getString("url");
        EXPECT_THAT(url, StartsWith("http://192.0.2.9:81/third/"));
        EXPECT_THAT(url, HasSubstr("room=7"));
        EXPECT_THAT(url, HasSubstr("expire=1893456000"));
        EXPECT_THAT(url, Not(HasSubstr("t_id")));
    }
    EXPECT_EQ(defaultUrl, list.getJSONObject(1).getString("url"));

    defaultUrl = "unchanged";
    const TesselJSONObject proxied(mInfo.getBrevanMPD(AO, kBackup, player, defaultUrl, true, 0));
    EXPECT_EQ(defaultUrl, "unchanged");
    EXPECT_EQ(proxied.getJSONObject("adaptationSet").optInt("defaultAbrPts", -1), 0);
    const auto only = proxied.getJSONObject("adaptationSet").getJSONArray("representation");
    ASSERT_EQ(only.length(), 1) << "hd has no settings at its backup line, ld no flv address";
    EXPECT_THAT(only.getJSONObject(0).getString("url"),
                StartsWith("live://127.0.0.1?u0=http%3A%2F%2Fpull-flv-l6.live.example.com%3A81%2Fthird%2F"));
}

TEST(StreamInfo, KnowsAStreamThatIsDescribedAnew) {
    const auto describe = [](const std::string& stream, const std::string& main, const std::string& backup) {
        return R"({"common": {"stream": ")" + stream + R"("}, "data": {"hd": {"main": {"flv": ")" + main +
               R"("}, "backup": {"flv": ")" + backup + R"("}}}})";
    };
    const std::string main = "http://a.test/1.flv", backup = "http://b.test/1.flv";
    const struct {
        std::string text;
        bool isSame;
    } cases[] = {
        {describe("1", main + "?token=2", backup + "?token=3"), true},
        {describe("1", backup, main), true},
        {describe("1", "http://user:key@a.test/1.flv", "http://c.test/1.flv"), true},
        {describe("1", "http://a.test/2.flv", "http://b.test/2.flv"), false},
        {describe("1", "http://a.test:81/1.flv", ""), false},
        {describe("2", main, backup), false},
        {"{}", false},
    };
    TesselStreamInfoWrapper known;
    ASSERT_TRUE(known.setStreamData(describe("1", main + "?token=1", backup)));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        TesselStreamInfoWrapper next;
        next.setStreamData(c.text);
        EXPECT_EQ(next.isSameStream(known), c.isSame);
    }
}

// Loggers read while the player's thread takes new documents.
TEST(StreamInfo, MayBeReadOnAnyThread) {
    TesselStreamInfoWrapper info;
    info.setStreamData(streamText());
    std::atomic<bool> stop{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&] {
            while (!stop) {
                const auto settings = info.getSDKParam(ORIGIN, kMain);
                EXPECT_EQ(settings->VCodec.value(), "h265");
                EXPECT_EQ(info.getStreamName(), "stream-118790342");
                EXPECT_TRUE(info.hasAnyStream());
            }
        });
    }
    for (int i = 1; i <= 50; ++i) {
        EXPECT_TRUE(info.setStreamData(streamText() + std::string(i, ' ')));
        info.disableResolution(HD);
        auto settings = std::make_shared<StreamDataResolutionLevelSDKParam>(*info.getSDKParam(ORIGIN, kMain));
        settings->vantelConfig.rtcFilterParameter.miniSdpType = 2;
        info.setSDKParam(ORIGIN, kMain, settings);
        EXPECT_EQ(info.getSDKParam(ORIGIN, kMain)->vantelConfig.rtcFilterParameter.miniSdpType, 2);
    }
    stop = true;
    for (std::thread& reader : readers) reader.join();
}

}  // namespace
}  // namespace tesselplayer::module
