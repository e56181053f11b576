// A small host of the player library, to be copied from. See kUsage in Options.h.
#include <orvane/Orvane.h>
#include <orvane/core/base/TesselLog.h>
#include <orvane/runtime/engine/QxGlobalSettings.h>
#include <poll.h>
#include <sys/signalfd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "Options.h"
#include "Printer.h"
#include "VideoWindow.h"

using namespace tesselplayer::orvane;
using com::zq::qxm::QxGlobalKeys, com::zq::qxm::setGlobalIntValue;

namespace {

// The exit status of the process: 0, 1 and 2. Quitting by key or signal counts as ended.
enum ExitStatus { kEnded, kGivenUp, kWrongArguments };
constexpr Mailbox::Size kSizeUntilVideo{640, 360};

// Before any thread starts, so that all inherit the mask.
int openEndSignals() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGALRM}) sigaddset(&signals, signal);
    // Blocked signals stay pending and can be read from the descriptor. Unblocked, they would end
    // the process at once, without releasing the player.
    sigprocmask(SIG_BLOCK, &signals, nullptr);
    return signalfd(-1, &signals, SFD_CLOEXEC);
}

// Runs before the player is created. A log that can't be written ends the program like a wrong
// argument.
void keepRecords(const Options& options) {
    if (!options.logFile.empty()) {
        using tesselplayer::base::TesselLog;
        TesselLog::setFile(options.logFile);
        if (!TesselLog::isWanted(TesselLog::LogLevel::Fatal))  // as nothing else takes lines here
            throw std::invalid_argument(options.logFile + " can't be written");
    }
    if (!options.reportFolder.empty()) {
        OrvaneDesktopConfig config;
        config.setTemporaryDirectory(options.reportFolder.c_str()).setAppName("orvane-play");
        Orvane::setDesktopConfig(config.setAid(1).setUniqueid("orvane-play"));
    }
}

// Settings and the target of the pictures are in place before prepare. Pictures go to the window
// or, without one, to Printer's callback as RGBA in memory.
void startPlaying(Orvane& player, const Options& options, const VideoWindow* window) {
    OrvaneConfiguration config;
    config.enableSei = true;
    config.enableStatisticsCallback = true;
    config.statisticsCallbackInterval = 1;
    player.setConfig(config);

    if (window) {
        player.setSurface(window->handle());
    } else {
        player.enableVideoFrameObserver(true, OrvanePixelFormatRGBA32, OrvaneVideoBufferTypeByteBuffer);
    }
    player.prepare(options.description.c_str(), options.resolution, nullptr);
    player.play();
}

void switchToNextResolution(Orvane& player) {
    char* name = player.getStringProperty("SarnexKeyGetCurPlayResolution", "");
    const size_t current = std::ranges::find(kResolutionNames, name) - kResolutionNames.begin();
    // The string belongs to the caller and is freed once it has been looked up.
    std::free(name);
    // Tries the others in the table's order and wraps round: from hd, index 4, it goes 5 to 8,
    // then 0 to 3. A name that isn't listed gives index 9, and the search starts at 1, as from
    // origin.
    for (size_t step = 1; step < kResolutionNames.size(); ++step) {
        const auto next = static_cast<OrvaneResolution>((current + step) % kResolutionNames.size());
        if (player.isSupportResolutionSwitch(next, OrvaneResolutionSwitchMethodReplay) ==
            OrvaneSupportResolutionSwitchErrorNoError) {
            player.switchResolution(next, OrvaneResolutionSwitchMethodReplay);
            return;
        }
    }
    std::puts("the stream has no other resolution");
}

// Any state but paused is asked to pause.
void togglePause(Orvane& player) {
    if (player.getPlayerStatus() == OrvaneStatusPaused) {
        player.play();
    } else {
        player.pause();
    }
}

// False for the key that quits.
bool obeyKeys(Orvane& player, VideoWindow& window) {
    // Handles all waiting keys in one go; those without a meaning are dropped.
    while (const auto key = window.nextKey()) {
        if (key == 'q') return false;
        if (key == 'm') player.setMute(!player.isMute());
        if (key == 'r') switchToNextResolution(player);
        if (key == ' ') togglePause(player);
    }
    return true;
}

ExitStatus waitForEnd(Orvane& player, VideoWindow* window, bool fitsWindow, Mailbox& mailbox,
                      int endSignals) {
    // poll skips an entry whose descriptor is -1, so the loop is the same without a window.
    pollfd sources[] = {
        {endSignals, POLLIN, 0}, {mailbox.bell, POLLIN, 0}, {window ? window->descriptor() : -1, POLLIN, 0}};
    while (!mailbox.hasGivenUp) {
        // Once only: from then on the size is the user's.
        if (const Mailbox::Size size = mailbox.videoSize;
            window && fitsWindow && size.width > 0 && size.height > 0) {
            window->resize(size.width, size.height);
            fitsWindow = false;
        }
        // Keys are taken before sleeping, since events that Xlib has already queued wouldn't wake
        // poll.
        if (window && !obeyKeys(player, *window)) return kEnded;
        poll(sources, std::size(sources), -1);
        if (sources[0].revents != 0) {
            signalfd_siginfo signal = {};
            const bool isTimeUp =
                read(endSignals, &signal, sizeof(signal)) > 0 && signal.ssi_signo == SIGALRM;
            // Ctrl+C and SIGTERM count as a normal end. The timer does so only if something has
            // played.
            if (!isTimeUp || mailbox.hasPlayed) return kEnded;
            std::fputs("orvane-play: nothing has played in that time\n", stderr);
            return kGivenUp;
        }
        eventfd_t rings;
        // Sets the bell back, or poll would return at once forever. It doesn't block if something
        // else woke the loop. The flags are read again after it, so a ring that comes in between
        // isn't lost.
        eventfd_read(mailbox.bell, &rings);
    }
    return kGivenUp;
}

ExitStatus run(const Options& options) {
    const int endSignals = openEndSignals();
    // Comes after the signals are blocked, as SIGALRM would otherwise kill the process. The time
    // includes the setting up.
    alarm(options.seconds);
    keepRecords(options);

    const bool fitsWindow = options.width == 0;
    const Mailbox::Size size = fitsWindow ? kSizeUntilVideo : Mailbox::Size{options.width, options.height};
    // Stays null without a display, and playing goes on through the callback.
    const auto window = options.wantsWindow ? VideoWindow::open(size.width, size.height) : nullptr;
    if (options.wantsWindow && !window) std::puts("there is no display; the pictures go to the callback");

    const auto mailbox = std::make_shared<Mailbox>();
    Orvane* player = Orvane::create();
    if (options.logsEngine) setGlobalIntValue(QxGlobalKeys::kLoggerRefactor, 1);
    // The player takes the observer over and deletes it, so it isn't freed here.
    player->setObserver(new Printer(mailbox));
    startPlaying(*player, options, window.get());
    const ExitStatus status = waitForEnd(*player, window.get(), fitsWindow, *mailbox, endSignals);

    // The player deletes its observer last. Only then may the window go.
    Orvane::release(player);
    // Returns at once if the observer is gone already. The window closes when run returns, after
    // this wait.
    mailbox->playerGone.wait();
    Orvane::cleanDesktopConfig();
    return status;
}

}  // namespace

int main(int count, char** arguments) {
    const std::vector<std::string> words(arguments + 1, arguments + count);
    // --help wins over whatever else is given. No words at all is a mistake, so the same text goes
    // to stderr with status 2.
    if (words.empty() || std::ranges::find(words, "--help") != words.end()) {
        std::fputs(kUsage, words.empty() ? stderr : stdout);
        return words.empty() ? kWrongArguments : kEnded;
    }
    // Catches complaints from parse and from keepRecords alike.
    try {
        return run(Options::parse(words));
    } catch (const std::invalid_argument& complaint) {
        std::fprintf(stderr, "orvane-play: %s. See orvane-play --help.\n", complaint.what());
        return kWrongArguments;
    }
}
