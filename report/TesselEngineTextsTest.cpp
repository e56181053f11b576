#include "report/TesselEngineTexts.h"

#include <gtest/gtest.h>

namespace tesselplayer::module {
namespace {

using base::TesselJSONObject;

TEST(EngineTexts, ReadsAbrRecordsUpToTheFirstIncompleteOne) {
    const std::pair<const char*, const char*> cases[] = {
        {"", "[]"},
        {"index:3,pts_diff: -20,drop_dur:x,key:1",
         R"([{"drop_dur":0,"index":3,"key_frame":1,"pts_diff":-20}])"},
        {"index:1,pts_diff:2,drop_dur:3,key:0,index:4,pts_diff:5,key:1,index:6,pts_diff:7,drop_dur:8,key:0",
         R"([{"drop_dur":3,"index":1,"key_frame":0,"pts_diff":2}])"},
    };
    for (const auto& [text, records] : cases)
        EXPECT_EQ(formatABRStreamInfoToJSONArray(text).toString(), records);
}

TEST(EngineTexts, ReadsTheKnownItemsOfEachStream) {
    EXPECT_EQ(splitMirvStreamInfo("video_key:7,foo:1,av_dts_diff=5;b;audio_cur_dts").toString(),
              R"([{"av_dts_diff":5,"video_key":7},{"audio_cur_dts":0}])");
}

TEST(EngineTexts, AveragesTheTimesOutOfStep) {
    const std::pair<const char*, int64_t> cases[] = {{"[2|a,10,20;b,5,5]", 20}, {"[1|a,10]", 0}, {"none", 0},
                                                     {"[0|a,1,1]", 0},          {"|", 0},        {"[1|", 0}};
    for (const auto& [text, average] : cases) EXPECT_EQ(averageUnsyncDuration(text), average) << text;
}

TEST(EngineTexts, RegroupsAMeasurementOfSound) {
    const TesselJSONObject summary =
        summarizeAudioMetric(TesselJSONObject(R"({"timestamp": 1700000000000, "other": 1,
        "loudness": {"integrated_loudness": -23.5}, "rms_stats": {"left_right_diff": 0.5}, "phase_check": {}})"));
    EXPECT_EQ(summary.keys(), (std::vector<std::string>{"detecting_timestamp", "loudness"}));
    EXPECT_EQ(TesselJSONObject(summary.getString("loudness")).toString(),
              R"({"integrated_loudness":-23.5,"left_right_rms_diff":0.5})");
}

}  // namespace
}  // namespace tesselplayer::module
