/*
 * Prints what the player reports as lines with the time since the start, and passes on the few
 * facts that the main thread acts on. Those go through the shared Mailbox: for the video's size
 * and for giving up, the value is stored first and the bell rung after, so that the woken thread
 * finds it. Errors that the player may recover from are printed and remembered, and the last one
 * is named if it gives up in the end.
 */
#include "Printer.h"

#include <algorithm>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <limits>
#include <map>

#include "Options.h"

namespace {

// Takes the most exact text there is: the player's own message, then the sub code, then the
// general code, then a fixed sentence. A network error with sub code -499896 thus reads as HTTP
// 404 and not as a refused request.
std::string explain(const OrvaneError& error) {
    static const std::map<int32_t, const char*> kReasons = {
        {OrvaneErrorCodeStream, "the stream has ended"},
        {OrvaneErrorCodeDNS, "the server's name is unknown"},
        {OrvaneErrorCodeNetwork, "the server refuses the request"},
        {OrvaneErrorCodeDemux, "this is no stream that can be played"},
        {OrvaneErrorCodeDecode, "the stream can't be decoded"},
        // The engine's sub codes say more.
        {-499793, "the server has fallen silent"},
        {-499794, "the connection has broken"},
        {-499795, "there is no connection to the server"},
        {-499893, "the server has failed (HTTP 5xx)"},
        {-499896, "the server has no such stream (HTTP 404)"},
        {-499897, "the server forbids it (HTTP 403)"},
        {-499898, "the server wants a login (HTTP 401)"},
        {-499985, "the stream is damaged"},
    };
    if (*error.errorMsg) return error.errorMsg;
    // The cast gives both elements one type, which the braced list needs.
    for (const int32_t code : {error.subCode, int32_t{error.errorCode}}) {
        if (kReasons.contains(code)) return kReasons.at(code);
    }
    return "the stream can't be played";
}

}  // namespace

// Lines longer than 1023 characters are cut by vsnprintf, which still ends them with a null.
void Printer::say(const char* format, ...) const {
    char line[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line, sizeof(line), format, arguments);
    va_end(arguments);
    // Text from the stream must not steer the terminal.
    std::ranges::replace_if(
        line, [](unsigned char c) { return c != 0 && std::iscntrl(c); }, ' ');
    std::printf("%8.3f  %s\n",
                std::chrono::duration<double>(std::chrono::steady_clock::now() - mStart).count(), line);
    // Without this, lines would sit in the buffer while the output goes to a pipe or a file.
    std::fflush(stdout);
}

void Printer::onPlayerStatusUpdate(Orvane* player, const OrvaneStatus& status) {
    // Indexed by the status, so the names must keep the order of OrvaneStatus.
    constexpr const char* kNames[] = {"idle",   "initialized", "preparing", "prepared", "playing",
                                      "paused", "stopped",     "completed", "error"};
    say("status: %s", kNames[status]);
    // exchange returns the former value, so what follows runs at the first playing only and not
    // after each pause. The main thread reads the same flag when the time is up.
    if (status != OrvaneStatusPlaying || mMailbox->hasPlayed.exchange(true)) return;
    // An address that never plays may be wrong. From now on it is right, and worth waiting for.
    OrvaneConfiguration patient;
    // The largest values make the player retry practically without end.
    patient.retryMaxCount = std::numeric_limits<int32_t>::max();
    patient.stallRetryTimeout = std::numeric_limits<int64_t>::max();
    player->setConfig(patient);  // takes the retry settings only, since a stream plays
}

void Printer::onError(Orvane*, const OrvaneError& error) {
    // Once given up, later errors are neither printed nor acted on.
    if (mMailbox->hasGivenUp) return;
    // The error that reports giving up isn't itself a cause, so mLastTrouble keeps the one before
    // it for the message below.
    if (error.errorCode != OrvaneErrorCodeGivenUp) {
        mLastTrouble = explain(error);
        say("error %d (%d): %s", error.errorCode, error.subCode, mLastTrouble.c_str());
    }
    // After any other error the player tries again by itself.
    const bool cannotStart =
        error.errorCode == OrvaneErrorCodeInvalidArgument ||
        (error.errorCode == OrvaneErrorCodeSetUp && error.subCode == OrvaneError::kNoSubCode);
    if (cannotStart || error.errorCode == OrvaneErrorCodeGivenUp) {
        std::fprintf(stderr, "orvane-play: giving up: %s\n", mLastTrouble.c_str());
        // The flag must be set before the bell rings. The other way round, the main thread could
        // wake, empty the bell, find no flag and sleep on.
        mMailbox->hasGivenUp = true;
        mMailbox->ring();
    }
}

// May come again when the stream changes; the main thread fits its window to the first usable size
// only.
void Printer::onVideoSizeChanged(Orvane*, int32_t width, int32_t height) {
    say("the video has %dx%d pixels", width, height);
    mMailbox->videoSize = Mailbox::Size{width, height};
    mMailbox->ring();
}

// Just a notice: the program ends through onError, not from here.
void Printer::onRetryExhausted(Orvane*, int32_t, const char* reason) {
    say("the network is poor (%s)", reason);
}
void Printer::onFirstVideoFrameRender(Orvane*, bool isFirstFrame) {
    say(isFirstFrame ? "first picture" : "picture again");
}
// Sound may be decoded with no device to play it, so the player is asked which it is.
void Printer::onFirstAudioFrameRender(Orvane* player, bool) {
    const bool isHeard = player->getIntProperty("SarnexKeyGetHasAudioDevice", 0) == 1;
    say(isHeard ? "sound starts" : "there is no sound device");
}
void Printer::onStallStart(Orvane*) { say("waiting for the stream"); }
void Printer::onStallEnd(Orvane*) { say("no longer waiting"); }
void Printer::onVideoRenderStall(Orvane*, int64_t stallTimeMs) {
    say("the picture stood still for %ld ms", stallTimeMs);
}
void Printer::onAudioRenderStall(Orvane*, int64_t stallTimeMs) {
    say("the sound was missing for %ld ms", stallTimeMs);
}
void Printer::onReceiveSeiMessage(Orvane*, const char* message) { say("SEI: %s", message); }

// Anything but the backup type is printed as main.
void Printer::onMainBackupSwitch(Orvane*, const OrvaneStreamType& line, const OrvaneError&) {
    say("taking the %s line", line == OrvaneStreamTypeBackup ? "backup" : "main");
}

void Printer::onResolutionSwitch(Orvane*, const OrvaneResolution& resolution, const OrvaneError& error,
                                 const int32_t&) {
    // The names come from string literals, so data() ends with the null that %s needs.
    say("the switch to %s has %s", kResolutionNames[resolution].data(),
        error.errorCode == OrvaneErrorCodeNone ? "succeeded" : "failed");
}

void Printer::onResolutionDegrade(Orvane*, const OrvaneResolution& resolution) {
    say("falling back to %s", kResolutionNames[resolution].data());
}

void Printer::onStatistics(Orvane*, const OrvaneStatistics& s) {
    // Counts since the start, not since the last line. It stays at 0, and out of the line, while
    // no pictures come through the callback.
    const std::string taken = mFramesTaken > 0 ? ", " + std::to_string(mFramesTaken) + " pictures taken" : "";
    say("%s %dx%d, %.1f fps, %ld kbit/s, buffered %ld ms of video and %ld ms of sound, stalled for %ld ms%s",
        s.videoCodec, s.width, s.height, s.fps, s.bitrate, s.videoBufferMs, s.audioBufferMs, s.stallTimeMs,
        taken.c_str());
}
