// The player's values and reports, and the small rules around it. How it plays is tested through the facade.
#include "engine/player/core/QxPlayer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/player/JsonText.h"
#include "engine/player/core/DataSourceKind.h"
#include "engine/player/core/SampleWindow.h"
#include "engine/player/core/SdkParams.h"
#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class PlayerValues : public testing::Test {
protected:
    struct Host final : AVOsWrapper {
        Host() {
            notifyCallback = [](AVOsWrapper* self, int32_t what, int32_t, int32_t, const char* info) {
                static_cast<Host*>(self)->infos[what] = info ? info : "";
            };
        }
        std::map<int32_t, std::string> infos;
    };

    // Reports count only while a player is open.
    PlayerValues() { player->setState(QxPlayer::kOpened); }
    ~PlayerValues() override { player->release_l(false); }

    const plinthkit::RefPtr<Host> host = plinthkit::makeRef<Host>();
    const Strong<QxPlayer> player = QxPlayer::create(host, nullptr, nullptr);
    AVInteractionPanel& panel = player->panel();
    NetworkStatistics& network = player->network();
};

TEST_F(PlayerValues, IntsReadBackByTheRuleOfTheirKey) {
    const struct {
        const char* name;
        uint32_t written;
        int32_t value, result;
        uint32_t read;
        int32_t expected;
    } cases[] = {
        {"unknown", 999, 1, -1, 999, -1},
        {"whatever the stream", option::kBufferingTimeout, 7, 0, streamKey(option::kBufferingTimeout, 1), 7},
        {"capped", option::kEmbellishVolumeTime, 5000, 0, option::kEmbellishVolumeTime, 1000},
        {"for the video outlet", option::kBackgroundStatus, 1, 0, option::kBackgroundStatus, 1},
        {"read only", key::kMute, 1, -1, key::kMute, 0},
        {"another's field", key::kSocketBufferSize, 64000, 0, option::kSetSocketRecvBufferSize, 64000},
        {"an event's field", option::kBufferingDataOfMilliseconds, 800, 0, option::kBufferingEndMs, 800},
        {"raised", option::kPositionUpdateInterval, 50, 0, option::kPositionUpdateInterval, 200},
        {"one bit", key::kFeatureBits, 0x0300, 0, key::kFeatureBits, 0xFFFFFF7},
        {"refused", key::kEglVersion, 1, -1, key::kEglVersion, 2},
        {"kept for a node to come", key::kFormaterOption, 3, 0, key::kFormaterOption, 3},
        {"by stream", streamKey(key::kSwitchInfoId, 1), 4, 0, key::kSwitchInfoId, -1},
        {"no such stream", streamKey(key::kSwitchInfoId, 9), 4, 0, streamKey(key::kSwitchInfoId, 9), -1},
        {"out of range", key::kEnableNotice, -5, 0, key::kEnableNotice, -1},
        {"the configuration's", option::kMultiWindow, 1, 0, option::kMultiWindow, 1},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(player->setIntValueLocked(c.written, c.value), c.result) << c.name;
        EXPECT_EQ(player->getIntValueLocked(c.read, 5), c.expected) << c.name;
    }
}

TEST_F(PlayerValues, ThePositionIsTheStartsUntilThereIsAnother) {
    EXPECT_EQ(player->getCurrentPosition_l(), 0);
    player->setIntValue(option::kStartPosition, 5000);
    EXPECT_EQ(player->getCurrentPosition_l(), 5000);
}

TEST_F(PlayerValues, ACloseForgetsTheOptionsOfOnePlay) {
    player->setIntValue(option::kHurryInterval, 5);
    player->setIntValue(option::kBufferingTimeout, 5);
    network.networkInfoCallBack(NetworkInfo::kResponseHeaders, 0, "Server: origin");
    EXPECT_EQ(player->copyPtrTextLocked(key::kResponseHeaders), "Server: origin");
    player->close_l(false);
    network.networkInfoCallBack(NetworkInfo::kRedirectUrl, 0, "too late");

    EXPECT_EQ(player->getIntValue(option::kHurryInterval, 0), 1000);
    EXPECT_EQ(player->getIntValue(option::kBufferingTimeout, 0), 5);
    EXPECT_EQ(player->copyPtrTextLocked(key::kResponseHeaders), "");
    EXPECT_EQ(player->copyPtrTextLocked(key::kRedirectUrl), "");
}

TEST_F(PlayerValues, AHistoryGrowsAtItsEndAndIsConsumedFromItsStart) {
    for (const int64_t value : {5, 66, 7}) player->setInt64Value(key::kVideoHistory, value);
    for (const auto& [length, rest] : {std::pair{-1, "5,66,7"}, {1, "66,7"}, {1, "6,7"}, {99, ""}}) {
        player->setIntValue(option::kConsumeVideoHistory, length);
        EXPECT_EQ(player->copyPtrTextLocked(key::kVideoHistory), rest);
    }
}

TEST_F(PlayerValues, TheFirstCodecNameThatFitsStays) {
    for (const std::string& text :
         {std::string("1"), "1:" + std::string(200, 'x'), std::string("1:abc"), std::string("1:def")}) {
        player->setFloatValue(option::kPrivCodecName, text.data(), text.size());
    }
    EXPECT_EQ(player->copyPtrTextLocked(key::kPrivateCodecName2), "abc");
}

TEST_F(PlayerValues, SdkParametersBecomeOptions) {
    const struct {
        std::string text;
        int result, mtu;
    } cases[] = {
        {R"({"InitMTU": 1450})", 0, 1450},
        {R"({"InitMTU": 1451})", 0, 1450},
        {R"({"InitMTU": 7.9, "QuicConfigJson": "x"})", 0, 7},
        {R"({"InitMTU": true})", 0, 7},
        {R"({"InitMTU": 18446744073709551615, "InitRtt": 1e300})", 0, 7},
        {"{}", -1, 7},
        {"[1]", -1, 7},
        {"12", -1, 7},
        {"no JSON", -1, 7},
        {std::string(5000, '['), -1, 7},
    };
    constexpr uint32_t kInitMtu = 25212, kQuicConfigJson = 696;
    for (const auto& c : cases) {
        EXPECT_EQ(parseSDKParams(*player, panel, key::kQuicParams, c.text), c.result) << c.text;
        EXPECT_EQ(panel.intField(kInitMtu), c.mtu) << c.text;
    }
    parseSDKParams(*player, panel, key::kQuicParams, R"({"QuicConfigJson": {"a": 1}})");
    EXPECT_EQ(panel.text(kQuicConfigJson), R"({"a":1})");
}

TEST_F(PlayerValues, ReportsAreKeptByTrack) {
    constexpr int32_t kConnected = 4003, kSegmentOpened = 1011;
    const struct {
        int32_t type;
        int64_t value;
        const char* track;
        uint32_t key;
        int64_t expected;
    } cases[] = {
        {kConnected, 5, "1", streamKey(key::kConnectedTime, 1), 5},
        {kConnected, 6, "100", key::kAllConnectedTime, 6},
        {kConnected, 7, "7", streamKey(key::kConnectedTime, 7), -9},
        {kConnected, 8, "-1", key::kConnectedTime, 0},
        {kSegmentOpened, -4, "0", key::kVideoSegmentOpenTime, -1},
        {kSegmentOpened, 4, "1", key::kAudioSegmentOpenTime, 4},
    };
    for (const auto& c : cases) {
        network.networkInfoCallBack(c.type, c.value, c.track);
        EXPECT_EQ(player->getInt64Value(c.key, -9), c.expected) << c.type << " " << c.track;
    }

    network.infoTextCallback(std::string(200, 'a').c_str(), 0);
    network.infoTextCallback("second", 9);
    EXPECT_EQ(panel.metrics().getStringValue(option::kHostIpAddr).toStdString(), std::string(131, 'a'));
}

TEST_F(PlayerValues, ASwitchReportIsJsonWhateverItsTexts) {
    AbrSwitchReport report;
    report.requestParameters = "a=\"b\"\\\n";
    report.videoStreamAvailable = 0;
    network.reportAbrSwitch(report);
    const Json::Value json = parseJson(host->infos[notice::kAbrSwitchReport]);
    EXPECT_EQ(json["req_params"].asString(), report.requestParameters);
    EXPECT_EQ(json["tran_connect_cost"].asInt(), -1);
    EXPECT_EQ(panel.intField(key::kVideoStreamAvailable), 0);
}

TEST_F(PlayerValues, AFrameIsAnnouncedWithTheDetailsThatTheHostHasAskedFor) {
    static std::string announced;
    const ExternInfoCallback callback = [](const auto*, AVBuffer*, const char* text) { announced = text; };
    player->setPtrValue(key::kExternInfoCallback, reinterpret_cast<void*>(callback));
    player->setIntValueLocked(option::kStatisticsIntervalMs, INT32_MAX);
    const struct {
        int32_t details;
        const char* input;
        std::vector<std::string> members;
    } cases[] = {
        {0, R"({"OriginalPts":5})", {}},
        {1, R"({"OriginalPts":5})", {"PictType", "SeiPayLoadType", "StreamExternInfo"}},
        {6, R"({"OriginalPts":5})", {"OriginalPts", "StatisticsInfo"}},
        {6, "[no JSON", {}},  // and the statistics are not due again
    };
    AVBlankBuffer sei(pack::kSeiText, key::kPts, 0, key::kSeiType, 100, key::kSerial, 0);
    sei.assign(reinterpret_cast<const uint8_t*>("{}"), 2, 1);
    for (const auto& c : cases) {
        player->setIntValueLocked(option::kFrameRenderCallbackRenderInfo, c.details);
        player->handleExternInfo(&sei, plinthkit::String::fromChars(c.input));
        EXPECT_EQ(parseJson(announced).getMemberNames(), c.members) << c.details << c.input;
    }
}

TEST_F(PlayerValues, AGapInTheDownloadIsReported) {
    player->setIntValue(option::kStallMetricsEnableDownloadStall, 1);
    for (const auto& [thresholdMs, reports] : {std::pair{INT32_MAX, 0u}, {0, 1u}}) {
        player->setIntValue(option::kStallMetricsDownloadStallThreshold, thresholdMs);
        network.beginPlay();
        network.dataCallback(AVLibraryCallbacks::kDownloadedData, 700);
        EXPECT_EQ(host->infos.count(notice::kDownloadStallMetric), reports);
    }
    EXPECT_EQ(player->getInt64Value(key::kBytesLoaded, 0), 1400);
}

TEST_F(PlayerValues, TheHolderForgetsTheMediaBeforeAndReachesTheOptions) {
    constexpr int32_t kHoldersBufferingTimeout = 21;
    player->setFloatValue(key::kMediaId, "first", 5);
    AVPlayerHolder& holder = *panel.holder();
    holder.setBitrate(AVSource::kAudio, 128);
    holder.setBitrate(7, 1);
    holder.sendEvent(AVPlayerHolder::kPause);
    holder.setMediaId("first", true);
    EXPECT_EQ(holder.getIntValue(AVPlayerHolder::kAudioBitrate, -1), 128);
    EXPECT_EQ(holder.getIntValue(AVPlayerHolder::kPlaybackState, -1), AVPlayerHolder::kPaused);
    holder.setMediaId("second", true);
    EXPECT_EQ(holder.getIntValue(AVPlayerHolder::kAudioBitrate, -1), 0);
    EXPECT_EQ(holder.getStringValue(AVPlayerHolder::kMediaId), "second");

    holder.setIntValue(kHoldersBufferingTimeout, 1234);
    EXPECT_EQ(player->getIntValue(option::kBufferingTimeout, 0), 1234);
}

TEST(AVMetrics, DerivesAveragesAndJsonTexts) {
    AVMetrics metrics;
    const auto text = [&](uint32_t key) { return metrics.getStringValue(key).toStdString(); };
    EXPECT_EQ(metrics.getIntValue(key::kAverageCount, -1), 0);
    EXPECT_EQ(text(key::kCostAndDataJson) + text(key::kCountersJson), "{}");

    for (const int sample : {1, 2, 3, 4}) metrics.addToAverage(key::kAverageCount, sample);
    for (const int sample : {-1, -2}) metrics.addToAverage(key::kAverageTime, sample);
    metrics.setCounter(7, 8);
    metrics.setCostAndData("[1]", "");
    EXPECT_EQ(metrics.getIntValue(key::kAverageCount, -1), 2);
    EXPECT_EQ(metrics.getInt64Value(key::kAverageTime, 0), -1);
    EXPECT_EQ(text(key::kCostAndDataJson) + text(key::kCountersJson), R"({"cost":[1]}{"7":8})");

    for (int line = 0; line < 3; ++line) metrics.appendErrorLog(std::string(600, 'x'));
    EXPECT_EQ(text(option::kPlayLogInfo).size(), 1024u);
}

TEST(DataSourceKind, TheFirstRuleThatMatchesCounts) {
    using enum DataSourceKind;
    const std::pair<const char*, DataSourceKind> cases[] = {
        {"MEM://a.m3u8", kMemory},   {"http://a/b.m3u8", kHls},
        {"HTTPS://a/b.flv", kHttps}, {"file:///a.mpd", kDash},
        {"rtmps://a", kRtmps},       {"cfphs://a", kProxiedSecure},
        {"udp://a", kOtherScheme},   {"ht", kFile},
    };
    for (const auto& [url, kind] : cases) EXPECT_EQ(dataSourceKind(url), kind) << url;
}

TEST(PipelineBuilder, ParsesTheLayerString) {
    PipelineLayers pipeline;
    pipeline.text = "AVFormater;MyADecoder2,,ADec;;AVBasePlayer,VDecoder;VGraph;";
    PipelineBuilder::parseConfigLayers(pipeline);
    EXPECT_THAT(pipeline.layerTypes, ElementsAre(AVSource::kFormater, AVSource::kCodec, -1, AVSource::kCodec,
                                                 AVSource::kAudioGraph));
    EXPECT_THAT(pipeline.layers[1], ElementsAre(node::kAudioDecoder, 0, 0));
    EXPECT_THAT(pipeline.layers[2], IsEmpty());
}

TEST(PipelineLoader, AStageStartsWhenRequestAndReportHaveMet) {
    std::string started;
    const auto step = [&](char name) { return [&started, name] { started += name; }; };
    PipelineLoader loader({step('f'), step('d'), step('v'), step('a'), step('p'), step('r'), step('s')});
    loader.onDecoderPrepared(AVSource::kAudio);
    loader.onPlayerOpen();
    loader.load({.enableStartOutletBlocker = true});
    loader.onFormaterPrepared();
    loader.onFormaterPrepared();
    EXPECT_EQ(started, "fdd");
    loader.load({});
    loader.reset();
    loader.onFormaterPrepared();
    EXPECT_EQ(started, "fdda");
}

TEST(SampleWindow, DropsOutliersAndStaleSamples) {
    EXPECT_THAT(SampleWindow::filterOutliers({1, 2, 3, 4, 100}), ElementsAre(1, 2, 3, 4, 100));
    EXPECT_THAT(SampleWindow::filterOutliers({100, 6, 1, 2, 3, 4, 5}), ElementsAre(6, 1, 2, 3, 4, 5));
    EXPECT_THAT(SampleWindow::filterOutliers({1, 2}), IsEmpty());

    SampleWindow window;
    window.configure(0, 10, 1000);
    for (const auto& [value, timeMs] : {std::pair{9, 0}, {2, 1500}, {2, 1600}, {2, 1700}, {14, 1800}})
        window.add(value, timeMs);
    EXPECT_EQ(window.latest(2000), 14);
    EXPECT_EQ(window.mean(2000), 5);
    EXPECT_EQ(window.filteredDeviation(2000), 0);
    EXPECT_EQ(window.mean(9000), SampleWindow::kUnknown);
}

}  // namespace
}  // namespace com::zq::qxm::player
