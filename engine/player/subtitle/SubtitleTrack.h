// One track of external subtitles: where it comes from and, once it is loaded, its texts.
#pragma once

#include <json/value.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

namespace com::zq::qxm::player {

struct SubtitleTrack {
    struct Cue {
        int64_t ptsMs = 0, durationMs = 0;
        std::string text;
    };

    // From an object with "sub_id", "url" and "format", and perhaps "language" and "language_id".
    static std::optional<SubtitleTrack> parse(const Json::Value& object) {
        if (!object.isObject() || !object["sub_id"].isInt64()) return std::nullopt;
        const auto text = [&](const char* name) {
            return object[name].isString() ? object[name].asString() : "";
        };
        SubtitleTrack track;
        track.subId = object["sub_id"].asInt64();
        track.languageId = object["language_id"].isInt64() ? object["language_id"].asInt64() : 0;
        track.language = text("language");
        track.url = text("url");
        track.format = text("format");
        if (track.url.empty() || track.format.empty()) return std::nullopt;
        return track;
    }

    // The first cue that isn't over; null when all are.
    const Cue* cueAt(int64_t timeMs) const {
        const auto found =
            std::ranges::find_if(cues, [&](const Cue& cue) { return cue.ptsMs + cue.durationMs > timeMs; });
        return found == cues.end() ? nullptr : &*found;
    }

    int64_t subId = 0, languageId = 0;
    std::string language, url, format;
    std::vector<Cue> cues;  // empty until it is loaded
};

}  // namespace com::zq::qxm::player
