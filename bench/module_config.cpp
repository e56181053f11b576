// What a player pays for its whole configuration, and for reading a stream description of 60 kB through it.
#include <benchmark/benchmark.h>

#include "bench/StreamDocument.h"
#include "core/base/TesselCppLooper.h"
#include "module/config/TesselPlayerOnceConfig.h"
#include "player/TesselPlayerConfig.h"

namespace {

using namespace tesselplayer;
using module::TesselPlayerConfig;

// Built on the first call and kept until the process ends, so the configurations share one looper
// instead of each creating its own.
const std::shared_ptr<base::TesselLooper>& looper() {
    static const std::shared_ptr<base::TesselLooper> looper =
        std::make_shared<base::TesselCppLooper>("Bench");
    return looper;
}

void makeConfig(benchmark::State& state) {
    module::TesselPlayerOnceConfig onceConfig;
    // The unique_ptr is a temporary that dies with its iteration, so the time covers allocation,
    // construction and destruction.
    for (auto _ : state)
        benchmark::DoNotOptimize(std::make_unique<TesselPlayerConfig>(looper(), &onceConfig));
    // The size of the object alone, without what its members allocate on the heap.
    state.counters["bytes"] = sizeof(TesselPlayerConfig);
}
BENCHMARK(makeConfig);

void resetConfig(benchmark::State& state) {
    module::TesselPlayerOnceConfig onceConfig;
    TesselPlayerConfig config(looper(), &onceConfig);
    // Reuses one configuration, so after the first round this measures the reset of one that was
    // just reset.
    for (auto _ : state) config.reset();
}
BENCHMARK(resetConfig);

void parseDocument(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(base::TesselJSONObject(documentText()));
}
BENCHMARK(parseDocument);

void makeConfigAndRead(benchmark::State& state) {
    module::TesselPlayerOnceConfig onceConfig;
    for (auto _ : state) {
        // A new configuration in each iteration, so no description or choice is left from the one
        // before, and its destruction is timed too.
        TesselPlayerConfig config(looper(), &onceConfig);
        config.setStreamData(documentText());
        config.setResolution(module::TesselResolution::HD, false);
        config.setFormat(module::TesselFormat::FLV, false);
        // Copied into a local so that DoNotOptimize has a plain value to keep alive.
        int32_t seconds = config.getCurrentSDKParam()->MaxCacheSeconds.value();
        benchmark::DoNotOptimize(seconds);
    }
}
BENCHMARK(makeConfigAndRead);

}  // namespace
