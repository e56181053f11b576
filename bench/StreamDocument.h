// A stream description of 60 kB: six resolutions, two lines each, addresses and per-stream settings.
#pragma once

#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "module/stream/StreamDataResolutionLevelSDKParam.h"

// Settings under the keys that the records know, so that each of them is looked up and converted.
inline std::string makeDocument() {
    using Settings = tesselplayer::module::StreamDataResolutionLevelSDKParam;
    const std::vector<std::string> keys = Settings().toJSON(false).keys();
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

inline const std::string& documentText() {
    static const std::string text = makeDocument();
    return text;
}
