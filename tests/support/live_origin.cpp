// The tests' origin as a program, for trying the player out and for the benchmarks.
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <iostream>
#include <iterator>
#include <sstream>
#include <utility>

#include "tests/support/LiveOrigin.h"

namespace {

constexpr char kUsage[] =
    R"(live-origin [--port N] [--join-after MS] [--first-timestamp MS] [--clock-rate R] [FOLDER]

Prints its address, then serves ADDRESS/live/NAME.flv in a loop and ADDRESS/file/NAME until it is killed.
It obeys these lines on its standard input, and answers each with a line:
  drop | end | silence | garbage    for the clients that are there
  refuse | accept                   new connections
  status PATH CODE                  what requests below a path get
  files PATH NAME...                the same: the first of these files, then the next, at last always the last
  tracks PATH FLAGS SOUND PICTURES  new live clients there: FLV's header flags (-1: the truth), and how many ms
                                    after the first tag each track begins
  within PATH                       new live clients there begin between two key frames
  late PATH MS                      new live clients there get the pictures that much later than their sound
  brief PATH MS                     new live clients there get so much, at once if it is there, and no more
  spoil PATH                        new live clients there get one picture that can be decoded
  redirect PATH MS                  requests below a path are sent there again, each after so long
  heal                              ends these eight
  pace P                            0 stalls, 0.5 falls behind, 1 sends what was kept back
  shift MS                          moves the time stamps
  restart                           the time stamps begin again from 0
  stray video|sound MS              moves one time stamp
  without video|sound|nothing       leaves a track out
  preload NAME                      reads a stream's file ahead of its first client
  requests                          the monotonic times of all requests, in seconds
)";

// Moves the time stamp of the next packet of that type.
test::LiveOrigin::Edit strayStamp(uint8_t type, int64_t byMs) {
    return [=](test::FlvTag& tag) mutable {
        if (tag.type == type && !tag.isConfiguration()) tag.timeMs += std::exchange(byMs, 0);
        return true;
    };
}

uint8_t trackNamed(const std::string& name) {
    return name == "video" ? test::FlvTag::kVideo : name == "sound" ? test::FlvTag::kAudio : 0;
}

std::string obey(test::LiveOrigin& origin, const std::string& line) {
    std::istringstream words(line);
    std::string command, path;
    double number = 0;
    words >> command;
    constexpr std::string_view kWithPath[] = {"status", "files", "preload",  "tracks", "within", "late",
                                              "brief",  "spoil", "redirect", "stray",  "without"};
    if (std::ranges::find(kWithPath, command) != std::end(kWithPath)) words >> path;
    if (command != "files") words >> number;

    std::string answer = "ok";
    const std::map<std::string, std::function<void()>> commands = {
        {"drop", [&] { origin.dropClients(); }},
        {"end", [&] { origin.endClients(); }},
        {"silence", [&] { origin.silenceClients(); }},
        {"garbage", [&] { origin.sendGarbage(); }},
        {"refuse", [&] { origin.setRefusing(true); }},
        {"accept", [&] { origin.setRefusing(false); }},
        {"status", [&] { origin.setAnswer(path, {.status = static_cast<int>(number)}); }},
        {"files",
         [&] {
             const std::istream_iterator<std::string> names(words), end;
             origin.setAnswer(path, {.files = {names, end}});
         }},
        {"preload", [&] { origin.preload(path); }},
        {"tracks",
         [&] {
             test::LiveOrigin::Habits habits{.headerFlags = static_cast<int>(number)};
             words >> habits.soundAfterMs >> habits.picturesAfterMs;
             origin.setHabits(path, habits);
         }},
        {"within", [&] { origin.setHabits(path, {.beginsAnywhere = true}); }},
        {"late", [&] { origin.setHabits(path, {.picturesLateMs = static_cast<int64_t>(number)}); }},
        {"brief", [&] { origin.setHabits(path, {.endsAfterMs = static_cast<int64_t>(number)}); }},
        {"spoil", [&] { origin.setHabits(path, {.spoilsPictures = true}); }},
        {"redirect",
         [&] {
             const std::chrono::milliseconds delay(static_cast<int64_t>(number));
             origin.setAnswer(path, {.status = 302, .location = origin.url(path), .delay = delay});
         }},
        {"heal", [&] { origin.clearAnswers(); }},
        {"pace", [&] { origin.setPace(number); }},
        {"shift", [&] { origin.shiftTimestamps(static_cast<int64_t>(number)); }},
        {"restart", [&] { origin.restartTimestamps(); }},
        {"stray", [&] { origin.setEdit(strayStamp(trackNamed(path), static_cast<int64_t>(number))); }},
        {"without", [&] { origin.setMissingTrack(trackNamed(path)); }},
        {"requests",
         [&] {
             for (const auto& request : origin.requests())
                 answer += ' ' + std::to_string(
                                     std::chrono::duration<double>(request.time.time_since_epoch()).count());
         }},
    };
    if (!commands.contains(command)) return "unknown";
    commands.at(command)();
    return answer;
}

std::optional<test::OriginOptions> parseOptions(const std::vector<std::string>& arguments) {
    test::OriginOptions options;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const std::string& name = arguments[i];
        if (!name.starts_with('-')) {
            options.folder = name;
            continue;
        }
        if (++i == arguments.size()) return {};
        const double value = atof(arguments[i].c_str());
        if (name == "--port") {
            options.port = static_cast<int>(value);
        } else if (name == "--join-after") {
            options.joinAfterMs = static_cast<int64_t>(value);
        } else if (name == "--first-timestamp") {
            options.firstTimestampMs = static_cast<int64_t>(value);
        } else if (name == "--clock-rate") {
            options.clockRate = value;
        } else {
            return {};
        }
    }
    return options;
}

}  // namespace

int main(int count, char** arguments) {
    const auto options = parseOptions({arguments + 1, arguments + count});
    if (!options) {
        std::cerr << kUsage;
        return 2;
    }
    test::LiveOrigin origin(*options);
    std::cout << origin.url("") << std::endl;
    for (std::string line; std::getline(std::cin, line);) std::cout << obey(origin, line) << std::endl;
    for (;;) pause();
}
