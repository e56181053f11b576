// What a player pays for its stream records and for a description of 60 kB. parseLibrary is the measure for
// the others.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "bench/StreamDocument.h"
#include "module/stream/TesselStreamInfoWrapper.h"

namespace {

using namespace tesselplayer;
using module::TesselFormat;
using module::TesselLevel;
using module::TesselResolution;
using module::TesselStreamInfoWrapper;

void parseLibrary(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(documentText()));
    // Here "bytes" is the length of the text, not the size of an object as in the other
    // benchmarks.
    state.counters["bytes"] = static_cast<double>(documentText().size());
}
BENCHMARK(parseLibrary);

void makeRecords(benchmark::State& state) {
    for (auto _ : state) {
        TesselStreamInfoWrapper info;
        // Tells the compiler that the object is used; otherwise it might drop the construction of
        // a record that nobody reads.
        benchmark::DoNotOptimize(info);
    }
    state.counters["bytes"] = sizeof(module::TesselStreamInfo);
}
BENCHMARK(makeRecords);

void makeRecordsAndReadDocument(benchmark::State& state) {
    for (auto _ : state) {
        TesselStreamInfoWrapper info;
        // The wrapper is new in each iteration, so the document is read into empty records and
        // their destruction is timed as well.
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
        int32_t seconds = info.getSDKParam(TesselResolution::HD, TesselLevel::MAIN)->MaxCacheSeconds.value();
        benchmark::DoNotOptimize(seconds);
    }
    // The size of the settings of one resolution and level, to set beside the time that it takes
    // to get at them.
    state.counters["bytes"] = sizeof(module::StreamDataResolutionLevelSDKParam);
}
BENCHMARK(makeRecordsAndPlay);

void getSettings(benchmark::State& state) {
    // Static because the benchmark library calls this function once in each thread: the threads
    // have to read the same object for their contention to show.
    static TesselStreamInfoWrapper info;
    // One thread writes, before its loop. The library holds all threads at the start of the loop
    // until the last has arrived, so none reads while the description is being set.
    if (state.thread_index() == 0) info.setStreamData(documentText());
    for (auto _ : state) {
        int32_t seconds = info.getSDKParam(TesselResolution::HD, TesselLevel::MAIN)->MaxCacheSeconds.value();
        benchmark::DoNotOptimize(seconds);
    }
}
// One thread gives the cost without contention, to compare with three.
BENCHMARK(getSettings)->Threads(1)->Threads(3);

}  // namespace
