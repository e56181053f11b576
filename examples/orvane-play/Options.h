// What the command line asks for.
#pragma once

#include <orvane/Orvane.h>

#include <array>
#include <string>
#include <string_view>
#include <vector>

// Printed as it stands by main. An option added to Options::parse needs its line here too, as
// nothing ties the two together.
inline constexpr char kUsage[] = R"(orvane-play [OPTION...] URL | DESCRIPTION.json

Plays a live stream. In the window, space pauses, m mutes, r takes the next resolution and q quits.

  --backup URL       the same stream on another server
  --settings JSON    settings for the stream ("sdk_params")
  --resolution NAME  origin, xuhd, uhd, fhd, hd, sd, ld, md or ao; for a description
  --geometry WxH     the window's size, in place of the video's
  --seconds N        end after that time; the status is 1 if nothing has played by then
  --no-window        take the pictures through the callback, as without a display
  --log FILE         keep the library's log
  --log-engine       with what the media engine does in it
  --reports DIR      keep the quality reports
)";

// By OrvaneResolution.
inline constexpr std::array<std::string_view, 9> kResolutionNames = {"origin", "xuhd", "uhd", "fhd", "hd",
                                                                     "sd",     "ld",   "md",  "ao"};

// Filled by parse and only read afterwards. Empty texts and zeros stand for options that weren't
// given.
struct Options {
    // Throws std::invalid_argument, which says what is wrong.
    static Options parse(const std::vector<std::string>& arguments);

    std::string description;  // of the stream, in JSON, with its settings
    // Also what a bare URL is filed under, so it needs no --resolution.
    tesselplayer::orvane::OrvaneResolution resolution = tesselplayer::orvane::OrvaneResolutionOrigin;
    // parse sets both sides or neither, so run tests the width alone.
    int width = 0;  // 0: as the video
    int height = 0;
    // Goes to alarm(), where 0 sets no timer.
    int seconds = 0;  // 0: no limit
    bool wantsWindow = true;
    std::string logFile;
    // Accepted only together with logFile.
    bool logsEngine = false;
    // Created by parse if need be; empty means that no reports are set up.
    std::string reportFolder;
};
