// What the JSON objects cost over the library inside them, on a stream description of about 60 kB: six
// resolutions, two lines each, addresses and per-stream settings.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "core/json/TesselJSON.h"

namespace {

using nlohmann::json;
using tesselplayer::base::TesselJSONObject;

// The builder and both readers walk these same lists, so each path that is read exists in the
// document.
const std::vector<std::string> kResolutions = {"origin", "uhd", "hd", "sd", "ld", "ao"};
const std::vector<std::string> kLines = {"main", "backup"};
constexpr int kSettings = 190;

// Scatters the names so that they are not in sorted order: 0, 919, 838, 757 for the first four.
// 7919 and 1000 share no factor, so no name comes twice below i = 1000.
std::string settingKey(int i) { return "EnableSetting" + std::to_string(i * 7919 % 1000); }

std::string makeDocument() {
    using json = nlohmann::ordered_json;  // keeps the keys unsorted, as other programs write them
    json document;
    document["common"] = {{"stream_name", "stream-7300412345678901234"}, {"session_id", "a3b1-20260101"}};
    for (const auto& resolution : kResolutions) {
        for (const auto& line : kLines) {
            json settings = {{"VCodec", "h265"},
                             {"resolution", "1920x1080"},
                             {"NNSR", {{"Enable", 1}, {"FrameRate", 30.5}, {"Models", {"a", "b", "c"}}}}};
            // Every fifth setting is a text and the others are numbers: 5 gives "text-5", 7 gives
            // 700. Of the 190, 38 are texts and 152 numbers.
            for (int i = 0; i < kSettings; ++i)
                settings[settingKey(i)] = i % 5 ? json(i * 100) : json("text-" + std::to_string(i));
            const std::string address = "https://pull-" + line +
                                        ".example.com/live/stream-7300412345678901234_" + resolution +
                                        ".flv?expire=1893456000&sign=0123456789abcdef0123456789abcdef";
            document["data"][resolution][line] = {
                {"flv", address},
                {"hls", address},
                {"sdk_params", settings},
            };
        }
    }
    return document.dump();
}

// Builds the text at the first call and hands out the same string from then on, so all benchmarks
// share one input.
const std::string& documentText() {
    static const std::string text = makeDocument();
    return text;
}

// The printing benchmarks count the length of this source text too, which makes their rate
// comparable with that of parsing.
void setBytes(benchmark::State& state) {
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * documentText().size()));
}

void parseLibrary(benchmark::State& state) {
    // The parsed value is a temporary, so freeing it is part of the time, here as in the wrapper's
    // loop.
    for (auto _ : state) benchmark::DoNotOptimize(json::parse(documentText()));
    setBytes(state);
}
BENCHMARK(parseLibrary);

void parseWrapper(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(TesselJSONObject(documentText()));
    setBytes(state);
}
BENCHMARK(parseWrapper);

void printLibrary(benchmark::State& state) {
    // Parsed ahead of the loop, which leaves only the printing in the time.
    const json document = json::parse(documentText());
    for (auto _ : state) benchmark::DoNotOptimize(document.dump());
    setBytes(state);
}
BENCHMARK(printLibrary);

void printWrapper(benchmark::State& state) {
    const TesselJSONObject document(documentText());
    for (auto _ : state) benchmark::DoNotOptimize(document.toString(-1));
    setBytes(state);
}
BENCHMARK(printWrapper);

// Leaves out the texts, for which value(key, 0) would throw a type error in the library. That
// leaves 152 keys.
std::vector<std::string> settingKeys() {
    std::vector<std::string> keys;
    for (int i = 0; i < kSettings; ++i)
        if (i % 5) keys.push_back(settingKey(i));
    return keys;
}

// Walks to every line and reads its settings one by one. The library walks by reference; the wrapper hands
// out objects of their own.
void readLibrary(benchmark::State& state) {
    const json document = json::parse(documentText());
    const auto keys = settingKeys();
    for (auto _ : state) {
        int64_t sum = 0;
        for (const auto& resolution : kResolutions) {
            for (const auto& line : kLines) {
                // Bound by reference, so no subtree is copied. at() throws if a step is absent
                // rather than adding it.
                const json& settings = document.at("data").at(resolution).at(line).at("sdk_params");
                // 152 keys on 12 lines make 1824 lookups an iteration. The numbers of one line add
                // up to 1,444,000, so the sum is 17,328,000.
                for (const auto& key : keys) sum += settings.value(key, 0);
            }
        }
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(readLibrary);

void readWrapper(benchmark::State& state) {
    const TesselJSONObject document(documentText());
    const auto keys = settingKeys();
    for (auto _ : state) {
        int64_t sum = 0;
        for (const auto& resolution : kResolutions) {
            for (const auto& line : kLines) {
                // Fetched once for each line and not for each key, so the four steps down are paid
                // 12 times an iteration against 1824 lookups.
                const auto settings = document.optJSONObject("data")
                                          .optJSONObject(resolution)
                                          .optJSONObject(line)
                                          .optJSONObject("sdk_params");
                for (const auto& key : keys) sum += settings.optInt(key, 0);
            }
        }
        benchmark::DoNotOptimize(sum);
    }
}
BENCHMARK(readWrapper);

void copyLibrary(benchmark::State& state) {
    const json document = json::parse(documentText());
    // Round brackets matter: with braces the library may take the document as the single element
    // of a new array.
    for (auto _ : state) benchmark::DoNotOptimize(json(document));
}
BENCHMARK(copyLibrary);

void copyWrapper(benchmark::State& state) {
    const TesselJSONObject document(documentText());
    for (auto _ : state) benchmark::DoNotOptimize(TesselJSONObject(document));
}
BENCHMARK(copyWrapper);

}  // namespace
