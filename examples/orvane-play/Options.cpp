/*
 * Turns the words of the command line into an Options that is ready to play. One pass collects the
 * raw texts; checks and conversions follow once all words are read, so the order of the options
 * doesn't matter. A URL is wrapped into the same JSON form that a description file has, and both
 * then go through the same merge of settings. The first complaint ends the parsing with
 * std::invalid_argument, whose text main prints.
 */
#include "Options.h"

#include <orvane/core/json/TesselJSON.h>

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

using Json = tesselplayer::base::TesselJSONObject;

namespace {

// Plays faster while more than 2 s are buffered, to get back to the live edge, and slower while less than 1 s
// is, which puts a stall off. From further behind, as after a sleep of the machine, that would take minutes:
// it skips.
constexpr char kCatchUp[] = R"({"NetworkAdapt":
    {"Enabled": 1, "HurryMillisecond": 2000, "HurryStartMs": 6000, "SlowMillisecond": 1000, "SlowSpeed": 0.9}})";

// The complaint is built at the call even when the condition holds, so it must not depend on the
// condition having failed.
void require(bool holds, const std::string& complaint) {
    if (!holds) throw std::invalid_argument(complaint);
}

bool isUrl(const std::string& text) {
    return strncasecmp(text.c_str(), "http://", 7) == 0 || strncasecmp(text.c_str(), "https://", 8) == 0;
}

// The query is cut off first, so live.m3u8?t=1 counts as a playlist. Without a '?', find gives
// npos and substr keeps the whole text.
bool isPlaylist(const std::string& url) { return url.substr(0, url.find('?')).ends_with(".m3u8"); }

// Builds data > origin > main > flv, and a backup line beside main if there is one. The name
// origin matches the default of Options::resolution.
Json describeUrls(const std::string& main, const std::string& backup) {
    Json lines;
    lines.put("main", Json().put("flv", main));
    if (!backup.empty()) lines.put("backup", Json().put("flv", backup));
    return Json().put("data", Json().put("origin", lines));
}

Json readDescription(const std::string& path) {
    std::ifstream file(path);
    require(file.is_open(), path + " is no http:// or https:// address, and can't be read as a file");
    // Leading blanks are skipped, and peek leaves the brace in the stream for the read below. An
    // empty file gives end-of-file here and is refused as well.
    require((file >> std::ws).peek() == '{',  // else it may be a film, and too long to be read
            path + " describes no stream in JSON, and other files aren't played");
    const Json description((std::ostringstream() << file.rdbuf()).str());
    require(!description.empty(), path + " holds no JSON object");
    return description;
}

// Each line of each resolution gets the catch-up, over that its own settings, and over those the user's.
Json withSettings(Json description, const Json& settings) {
    // What is changed is put back into its parent at each level: the line into its resolution, the
    // resolution into data, and data into the description.
    Json resolutions = description.optJSONObject("data");
    for (const std::string& name : resolutions.keys()) {
        Json lines = resolutions.optJSONObject(name);
        for (const std::string& level : lines.keys()) {
            Json line = lines.optJSONObject(level);
            // Later merges win. With SlowSpeed 0.9 here, 0.8 in the line and 0.95 from the user,
            // 0.95 is what remains.
            Json merged(kCatchUp);
            merged.merge(line.optJSONObject("sdk_params"), true);
            merged.merge(settings, true);
            lines.put(level, line.put("sdk_params", merged));
        }
        resolutions.put(name, lines);
    }
    return description.put("data", resolutions);
}

}  // namespace

Options Options::parse(const std::vector<std::string>& arguments) {
    Options options;
    std::string source, backup, settings, resolution, geometry, seconds;
    // Options that take a value, and where it goes. The log file and report folder land in the
    // result directly; the others are texts that are converted below. If an option is repeated,
    // its last value counts.
    const std::map<std::string, std::string*> values = {
        {"--backup", &backup},
        {"--settings", &settings},
        {"--resolution", &resolution},
        {"--geometry", &geometry},
        {"--seconds", &seconds},
        {"--log", &options.logFile},
        {"--reports", &options.reportFolder},
    };
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& word = arguments[i];
        if (word == "--no-window") {
            options.wantsWindow = false;
        } else if (word == "--log-engine") {
            options.logsEngine = true;
        } else if (values.contains(word)) {
            // The value is the next word, even one that starts with a dash. word still refers to
            // the option after i has moved on, so the complaint names the right one.
            require(++i < arguments.size() && !arguments[i].empty(), word + " needs a value");
            *values.at(word) = arguments[i];
        } else {
            // Tested before the word is taken as the stream, so that a mistyped option isn't
            // opened as a file.
            require(!word.starts_with('-'), "there is no option " + word);
            require(source.empty(), "only one stream can be played");
            source = word;
        }
    }

    // Catches a character left over after the number: sscanf then counts one conversion more than
    // expected.
    char rest = 0;
    if (!geometry.empty()) {
        // 1280x720 gives 2 conversions, 1280x720p gives 3 and is refused. 12800x720 gives 1, since
        // four digits are read and then a 0 stands where the x should be.
        require(std::sscanf(geometry.c_str(), "%4dx%4d%c", &options.width, &options.height, &rest) == 2 &&
                    options.width > 0 && options.height > 0,
                "--geometry needs a size such as 1280x720");
    }
    if (!seconds.empty()) {
        // 30 gives 1 conversion, 30s gives 2. The limit of eight digits keeps the number within an
        // int.
        require(std::sscanf(seconds.c_str(), "%8d%c", &options.seconds, &rest) == 1 && options.seconds > 0,
                "--seconds needs a whole number above 0");
    }
    if (!resolution.empty()) {
        const auto name = std::ranges::find(kResolutionNames, resolution);
        require(name != kResolutionNames.end(), "there is no resolution " + resolution);
        // The position in the table is the value of the enum, so hd, at index 4, becomes
        // resolution 4.
        options.resolution =
            static_cast<tesselplayer::orvane::OrvaneResolution>(name - kResolutionNames.begin());
    }
    const Json ownSettings = settings.empty() ? Json() : Json(settings);
    // Text that yields no members is refused, but {} is let through as a valid way to say nothing.
    require(settings.empty() || settings == "{}" || !ownSettings.empty(), "--settings needs a JSON object");

    require(!options.logsEngine || !options.logFile.empty(), "--log-engine goes with --log");
    if (!options.reportFolder.empty()) {
        // A folder that exists already is no error. Creating files in it takes both the right to
        // write and the right to search, hence both flags.
        std::error_code error;
        std::filesystem::create_directories(options.reportFolder, error);
        require(!error && access(options.reportFolder.c_str(), W_OK | X_OK) == 0,
                options.reportFolder + " can't be written");
    }

    require(!source.empty(), "there is nothing to play");
    // A backup can't be combined with a description file, which names its own lines.
    require(backup.empty() || (isUrl(source) && isUrl(backup)),
            "--backup needs an http:// or https:// address, and goes with one");
    require(!isUrl(source) || !isPlaylist(source), "HLS plays only as the time shift of a live stream");
    const Json description = isUrl(source) ? describeUrls(source, backup) : readDescription(source);
    options.description = withSettings(description, ownSettings).toString();
    return options;
}
