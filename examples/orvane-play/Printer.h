// The observer: prints a line for each thing that the player tells.
#pragma once

#include <orvane/Orvane.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>

#include "Mailbox.h"

using namespace tesselplayer::orvane;

// Created by run and handed to the player, which deletes it. Its callbacks come on the player's
// threads, so whatever the main thread needs goes through the Mailbox.
class Printer : public OrvaneObserver {
public:
    explicit Printer(std::shared_ptr<Mailbox> mailbox) : mMailbox(std::move(mailbox)) {}
    // Lets run go on and close the window. The main thread may drop its own reference as soon as
    // this counts down; the shared pointer here keeps the mailbox alive until the destructor is
    // through.
    ~Printer() override { mMailbox->playerGone.count_down(); }

    void onPlayerStatusUpdate(Orvane*, const OrvaneStatus& status) override;
    void onError(Orvane*, const OrvaneError& error) override;
    void onRetryExhausted(Orvane*, int32_t code, const char* reason) override;
    void onVideoSizeChanged(Orvane*, int32_t width, int32_t height) override;
    void onFirstVideoFrameRender(Orvane*, bool isFirstFrame) override;
    void onFirstAudioFrameRender(Orvane*, bool isFirstFrame) override;
    void onStallStart(Orvane*) override;
    void onStallEnd(Orvane*) override;
    void onVideoRenderStall(Orvane*, int64_t stallTimeMs) override;
    void onAudioRenderStall(Orvane*, int64_t stallTimeMs) override;
    void onMainBackupSwitch(Orvane*, const OrvaneStreamType& line, const OrvaneError&) override;
    void onResolutionSwitch(Orvane*, const OrvaneResolution& resolution, const OrvaneError& error,
                            const int32_t&) override;
    void onResolutionDegrade(Orvane*, const OrvaneResolution& resolution) override;
    void onReceiveSeiMessage(Orvane*, const char* message) override;
    void onStatistics(Orvane*, const OrvaneStatistics& statistics) override;
    // A host without a window would draw frame.buffer here.
    void onRenderVideoFrame(Orvane*, const OrvaneVideoFrame&) override { ++mFramesTaken; }

private:
    // Lets the compiler check arguments against the format. The numbers are 2 and 3 because the
    // hidden this is argument 1.
    __attribute__((format(printf, 2, 3))) void say(const char* format, ...) const;

    const std::shared_ptr<Mailbox> mMailbox;
    // The zero of the times that say prints.
    const std::chrono::steady_clock::time_point mStart = std::chrono::steady_clock::now();
    // Stands until the first error is explained, for a player that gives up without having
    // reported one.
    std::string mLastTrouble = "the stream has stalled for too long";
    // Atomic because onStatistics reads it while pictures are being counted.
    std::atomic<long> mFramesTaken = 0;  // on the video thread
};
