// What a player pays for its stream records and for a description of 60 kB: six resolutions, two lines each,
// addresses and per-stream settings. parseLibrary is the measure for the others.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "module/stream/TesselStreamInfoWrapper.h"

namespace {

using namespace tesselplayer;
using module::TesselFormat;
using module::TesselLevel;
using module::TesselResolution;
using module::TesselStreamInfoWrapper;

// Settings under the keys that the records know, so that each of them is looked up and converted.
std::string makeDocument() {
    const std::vector<std::string> keys = module::StreamDataResolutionLevelSDKParam().toJSON(false).keys();
    nlohmann::ordered_json document;  // keeps the keys unsorted, as other programs write them
    document["common"] = {{"stream_name", "stream-7300412345678901234"},
                          {"common_sdk_params", {{"MaxCacheSeconds", 8}, {"EnableTcpFastOpen", 1}}}};
    for (const std::string resolution : {"origin", "uhd", "hd", "sd", "ld", "ao"}) {
        for (const std::string line : {"main", "backup"}) {
            nlohmann::ordered_json settings = {{"VCodec", "h265"}, {"resolution", "1920x1080"}};
            for (size_t i = 0; i < 160; ++i) {
                const std::string& key = keys[i * 211 % keys.size()];
                if (!settings.contains(key)) settings[key] = i;
            }
            settings["NNSR"] = {{"Enabled", 1}, {"StrategyConfig", {{"sharp", {{"SharpLevel", 2}}}}}};
            const std::string address = "https://pull-" + line +
                                        ".example.com/live/stream-7300412345678901234_" + resolution +
                                        ".flv?expire=1893456000&sign=0123456789abcdef0123456789abcdef";
            document["data"][resolution][line] = {
                {"flv", address}, {"hls", address}, {"sdk_params", settings}};
        }
    }
    return document.dump();
}

const std::string& documentText() {
    static const std::string text = makeDocument();
    return text;
}

void parseLibrary(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(documentText()));
    state.counters["bytes"] = static_cast<double>(documentText().size());
}
BENCHMARK(parseLibrary);

void makeRecords(benchmark::State& state) {
    for (auto _ : state) {
        TesselStreamInfoWrapper info;
        benchmark::DoNotOptimize(info);
    }
    state.counters["bytes"] = sizeof(module::TesselStreamInfo);
}
BENCHMARK(makeRecords);

void makeRecordsAndReadDocument(benchmark::State& state) {
    for (auto _ : state) {
        TesselStreamInfoWrapper info;
        benchmark::DoNotOptimize(info.setStreamData(documentText()));
    }
}
BENCHMARK(makeRecordsAndReadDocument);

// The same, and the settings of one line, as when it is played.
void makeRecordsAndPlay(benchmark::State& state) {
    for (auto _ : state) {
        TesselStreamInfoWrapper info;
        info.setStreamData(documentText());
        benchmark::DoNotOptimize(info.getUrl(TesselResolution::HD, TesselLevel::MAIN, TesselFormat::FLV));
        benchmark::DoNotOptimize(info.getSDKParam(TesselResolution::HD, TesselLevel::MAIN)->MaxCacheSeconds);
    }
    state.counters["bytes"] = sizeof(module::StreamDataResolutionLevelSDKParam);
}
BENCHMARK(makeRecordsAndPlay);

void getSettings(benchmark::State& state) {
    static TesselStreamInfoWrapper info;
    if (state.thread_index() == 0) info.setStreamData(documentText());
    for (auto _ : state)
        benchmark::DoNotOptimize(info.getSDKParam(TesselResolution::HD, TesselLevel::MAIN)->MaxCacheSeconds);
}
BENCHMARK(getSettings)->Threads(1)->Threads(3);

}  // namespace
