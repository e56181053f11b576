// The audio outlet's thread: from a buffer that it has read to the voice and the clock.
#include <algorithm>
#include <cmath>

#include "engine/audio/AudioOutlet.h"
#include "runtime/engine/TimedWait.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";

constexpr int64_t kDeviceRetryMs = 5000, kLongestOutageMs = 10'000;
constexpr int32_t kBackOffStepMs = 50, kMaxBackOffMs = 200;
constexpr int64_t kMaxWaitForVideoMs = 3000;
constexpr int64_t kPollMs = 10;          // for what no event announces
constexpr int64_t kPlayOutSliceMs = 30;  // also the longest rest after a failed write

}  // namespace

// The thread's loop. Frames go to render() and packs to checkBuffer(), and both pass on or release
// what they get. The device is closed here too, after the last write.
int AudioOutlet::process() {
    AV_LOGI(this, "------------->audio outlet prepareModule started.<-----------------");
    // Everything that holds for one run starts afresh. missingAudioMs begins at the least duration
    // wanted, and onFrameWritten() takes off what was played.
    mRun = {.missingAudioMs = configInt(option::kMinAudioDuration)};
    mLastRenderTimeMs = -1;

    while (isRunning()) {
        AVBuffer* buffer = getNextFrame();
        if (!buffer) {
            AV_LOGI(this, " read audio stream is eof.");
            // No buffer also comes back when a stop breaks off the read. Only while the outlet is
            // still running does it mean the end.
            if (isRunning()) setState(kEnded);
        } else if (buffer->kind() == AVBuffer::kAudioFrame) {
            render(buffer);
        } else {
            checkBuffer(buffer);
        }
    }

    writeUpstream(pack::kModuleStopped);
    mDropPolicy.onStop();
    closeDevice();
    AV_LOGI(this, "--------------->audio outlet stopModule ended.<-----------------");
    return 0;
}

AVBuffer* AudioOutlet::getNextFrame() {
    mReading = true;
    // Buffers pushed in directly come first, and without waiting. Only when there are none does
    // the thread turn to the upstream pad.
    AVBuffer* buffer = mPushedBuffers.popTimed(utils::kNoWait);
    if (!buffer && mUpstreamPad->read(&buffer, readKey(kAudio)) != 0) return nullptr;
    mReading = false;
    return buffer;
}

void AudioOutlet::checkBuffer(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kEnd:
            // checkEnd() releases the pack or hands it on itself, so it must not reach the call at
            // the bottom as well.
            return checkEnd(buffer);
        case pack::kParameter:
            setFormat(*buffer);
            // A format without a data rate is not enough to open a device with. The first complete
            // frame does it then.
            if (mFormat.samples.bytesPerSecond() > 0) keepDeviceOpen();
            break;
        case pack::kAudioPaused:
            // The pause may have been withdrawn before the pack got here.
            if (mPauseRequested) pausing(mSerial);
            break;
    }
    AVOutlet::checkBuffer(buffer);
}

void AudioOutlet::checkEnd(AVBuffer* pack) {
    const bool endsLoop = pack->getIntValue(key::kEndCode, -1) == kEndOfLoop;
    const int32_t serial = pack->getIntValue(key::kSerial, mSerial);
    waitForSeekPack(serial);
    // An end from before a seek must not end what plays now.
    if (pack->getIntValue(key::kEndExpired, 0) || !isCurrent(serial)) {
        pack->release();
        return;
    }

    int64_t waitMs = 0;
    if (!panelInt(option::kNoAudioEndWait) && !(endsLoop && configInt(option::kNoAudioWaitAtLoopEnd))) {
        const int64_t latencyMs = askVoice(key::kAudioLatency, 0);
        // With a latency of 200 ms and 50 percent this waits 100 ms, and the limit, if one is set,
        // is applied after that.
        waitMs = latencyMs * configInt(option::kAudioEndWaitPercent, 100) / 100;
        if (const int32_t limitMs = configInt(option::kMaxAudioEndWait); limitMs > 0)
            waitMs = std::min<int64_t>(waitMs, limitMs);
        AV_LOGI(this, "eos delay ms = %ld", waitMs);
    }
    // A stream that is too short is followed by silence, which passes a little faster than sound would.
    constexpr double kSilencePace = 0.8;
    // If 400 ms are still to come up to the least duration, 320 ms are added. Without a voice
    // there is no silence to wait for.
    if (mRun.missingAudioMs > 0 && mVoices.voice())
        waitMs += std::llround(static_cast<double>(mRun.missingAudioMs) * kSilencePace);
    playOut(waitMs);

    // A seek during playOut() makes the stream's end obsolete, hence the second look at the
    // serial. The end of a loop goes on below in either case.
    if (!endsLoop && isCurrent(serial)) return AVOutlet::checkBuffer(pack);
    pack->release();
    if (!endsLoop) return;
    mClockDriver.restart();
    mDropPolicy.onLoop();
    endofStream(kEndOfLoop);
    if (mSyncClock) mSyncClock->reset();
}

// Lets the voice play for so long; pauses don't count.
void AudioOutlet::playOut(int64_t durationMs) {
    // Remembered so that a seek, which changes mSerial, ends the wait.
    const int32_t serial = mSerial;
    const bool advancesClock = panelInt(key::kAdvanceClockAtEnd) != 0;
    while (durationMs > 0 && isCurrent(serial)) {
        const int64_t startMs = av_gettime_ms();
        // Short slices keep the clock moving where it has to be advanced, as no frames do it any
        // more.
        waitForWake(std::min(durationMs, kPlayOutSliceMs));
        // Takes off the time that really passed, since a wake can end the wait early. It is
        // measured before pausing(), which is why a pause costs nothing.
        durationMs -= av_gettime_ms() - startMs;
        if (mPauseRequested) pausing(serial);
        if (advancesClock && mClock->isSet()) setClockTime(mClock->getTime());
    }
}

// Holds the thread for as long as the pause lasts. writeFrame() also calls it when the voice
// answers kAgain, and if no pause is wanted by then, just the resume is written. A seek ends the
// wait even in a pause, and admit() enters it again with the next current frame.
void AudioOutlet::pausing(int32_t serial) {
    AV_LOGI(this, "audio stream pause start");
    mDropPolicy.onPause();
    if (mPauseRequested) {
        if (mVoices.isPooled()) closeDevice();  // another player may use it meanwhile
        writeToVoice(pack::kPause);
        if (mVoiceOperationOpt) post(MessageKind::kPaused, notice::kPaused);
    }
    while (mPauseRequested && isCurrent(serial)) waitForWake();
    // After a stop the voice is about to be closed and isn't set going again.
    if (isRunning()) writeToVoice(pack::kResume);
    AV_LOGI(this, "audio stream pause end");
}

// --- The device ---

void AudioOutlet::setFormat(AVBuffer& source) {
    AudioFormat samples = AudioFormat::of(source);
    samples.layout = 0;  // voices know of none
    if (samples == mFormat.samples) return;
    // Asked before the format changes, as it is the old sound that still has to play out.
    const int32_t delayMs = askVoice(key::kAudioLatency, 0);
    {
        // This thread reads mFormat without the lock, which works only as long as it is the one
        // thread that writes it.
        std::lock_guard lock(mFormatMutex);
        mFormat = {samples, source.getIntValue(key::kSamplesPerFrame, 0),
                   source.getInt64Value(key::kDurationMs, mFormat.durationMs)};
    }
    if (!mVoices.voice()) return;
    AV_LOGI(this, "change delay %dms", delayMs);
    const int64_t endMs = av_gettime_ms() + delayMs;
    const auto playUntil = [this](int64_t timeMs) { playOut(timeMs - av_gettime_ms()); };
    // The voice for the new format is opened while the old one plays out, to keep the gap short.
    // If that can't be done, the old sound plays to its end and the device is closed, and
    // keepDeviceOpen() opens the next.
    if (panelInt(key::kReleaseInvoked) <= 0 && mVoices.openForTheNext(endMs, playUntil))
        return onDeviceOpen();
    playUntil(endMs);
    closeDevice();
}

void AudioOutlet::keepDeviceOpen() {
    mVoices.closeFinished(av_gettime_ms());
    if (panelInt(key::kReleaseInvoked) > 0)
        return;  // the host's voice has gone, and nothing is to replace it
    // The exchange takes the notice of a change, so that one change closes the device once.
    const bool changed = mDeviceChanged.exchange(false) || (mVoices.voice() && mVoices.isOtherVoiceWanted());
    if (changed) {
        AV_LOGI(this, "device changed: %d -> %d", panelInt(option::kTargetVoiceType, -1),
                mVoices.openedKind());
        closeDevice();
    }
    const bool retryIsDue = mVoices.isStandIn() && av_gettime_ms() >= mRun.deviceRetryMs;
    if (!isRunning() || (mVoices.voice() && !retryIsDue)) return;
    testDevice();
    if (changed && configInt(option::kDeviceChangeFadeIn))
        setIntValue(key::kVolumeFadeMode, AVVoice::kFadeIn);
}

void AudioOutlet::testDevice() {
    if (mDeviceOpenTimeMs == 0) mDeviceOpenTimeMs = av_gettime_wallclock_ms();
    const bool insists = configInt(option::kBoundedVoiceRetry) != 0;
    const int64_t beginMs = av_gettime_ms();
    // One attempt, or many with growing pauses if retries are bounded. The time it took goes to
    // the drop policy, as sound was held up for that long.
    if (insists ? insistOnDevice() : mVoices.open()) {
        mDropPolicy.onOpened(av_gettime_ms() - beginMs);
        return onDeviceOpen();
    }
    if (!isRunning()) return;
    // Later retries fail without a word, so the host hears of it once in a run.
    if (!std::exchange(mRun.hasReportedNoDevice, true)) openDeviceFail();
    // Counted from the end of the attempt, so that a slow failure doesn't make the next one due at
    // once.
    mRun.deviceRetryMs = av_gettime_ms() + kDeviceRetryMs;
    if (insists) {
        setState(kEnded);
    } else if (!mVoices.isStandIn()) {
        AV_LOGW(this, "no audio device, playing on in silence");
        // A device that was lost has left frames unheard, or has held this thread up while the clock went on.
        const int64_t aheadMs = mClock->isSet() ? mLastPts - mClock->getTime() : 0;
        const bool isPlausible = std::abs(aheadMs) < kLongestOutageMs;
        mVoices.openStandIn(av_gettime_ns() + (isPlausible ? aheadMs * 1'000'000 : 0));
    }
}

void AudioOutlet::onDeviceOpen() {
    AV_LOGI(this, "start device ok");
    mClockDriver.reset();
    notifyDeviceOpened();
}

bool AudioOutlet::insistOnDevice() {
    const int32_t maxRetries = configInt(option::kMaxVoiceRetryCount);
    for (int64_t retries = 0; isRunning(); ++retries) {
        AV_LOGI(this, "to open audio device.try_open_count:%ld", retries);
        if (mVoices.open()) return true;
        // A limit of 0 or less means no limit, and then only success or a stop ends the loop. With
        // a limit of 3 the fourth failed attempt is the last.
        if (maxRetries > 0 && retries >= maxRetries) break;
        // The waits grow from 50 to 100, 150 and 200 ms and stay there.
        mSleep.sleep(std::min<int64_t>(kBackOffStepMs * (retries + 1), kMaxBackOffMs), this);
    }
    return false;
}

void AudioOutlet::closeDevice(bool force) {
    mVoices.close(force);
    // The clock driver counts what the voice has been given, which means nothing for the next
    // voice.
    mClockDriver.reset();
}

// --- A frame ---

void AudioOutlet::render(AVBuffer* frame) {
    // The default of -1 marks a frame without a serial.
    const int32_t serial = frame->getIntValue(key::kSerial, -1);
    if (!admit(*frame, serial)) {
        frame->release();
        return;
    }
    // 1024 samples at 44100 Hz last 23.2 ms. The rate can't be 0 here, as admit() has refused
    // formats without a data rate and taken over the frame's own.
    const WrittenFrame written{
        .ptsMs = frame->getInt64Value(key::kPts, -1),
        .durationMs = 1000.0 * frame->getIntValue(key::kSamplesPerFrame, 0) / mFormat.samples.sampleRate,
        .speed = floatValue(*frame, key::kSpeed, 1)};
    checkLoopEnd(written.ptsMs);
    // Has to come before announce(), which replaces the last timestamp that the stall check
    // measures its step from.
    checkRenderStall(written);
    announce(*frame, written.ptsMs);
    mMeters.measure(*frame);
    if (const int32_t operation = panelInt(key::kChannelOperation); operation > 0) {
        frame->setIntValue(key::kChannelOperation, operation);
    }
    // A voice that answers kKept has taken the frame over and will release it. After any other
    // answer it still belongs to this method.
    if (writeFrame(*frame, written, serial) != AVVoice::kKept) frame->release();
}

// Waits until the frame may be played; false when it never will be.
bool AudioOutlet::admit(AVBuffer& frame, int32_t serial) {
    if (mFirstRenderTimeMs <= 0) waitForVideo();
    waitForSeekPack(serial);
    // After the end of a loop all frames of the same serial are refused. Only a seek, with its new
    // serial, opens the way again.
    if (mRun.isPastLoopEnd && serial == mRun.serial) return false;
    if (!isCurrent(serial) || AudioFormat::of(frame).bytesPerSecond() <= 0) return false;
    setFormat(frame);
    keepDeviceOpen();
    // The device is opened before this, so a pause at the very start finds a voice that it can
    // stop.
    if (mPauseRequested) pausing(serial);
    if (!std::exchange(mRun.hasWaitedForStart, true)) waitForStartPlaySync();
    // Any of the waits above may have lasted until a seek or a stop, so the frame is checked once
    // more.
    if (!isCurrent(serial)) return false;

    // The first frame of a run also changes the serial, from -1, but that is no seek for the drop
    // policy.
    if (const int32_t previous = std::exchange(mRun.serial, serial); previous != serial) {
        mRun.isPastLoopEnd = false;
        mClockDriver.restart();
        mMeters.restartSilenceCheck();
        if (previous != -1) mDropPolicy.onSeek();
    }
    // Reported with the first frame that may be played after the seek, not when the seek's pack
    // arrives.
    if (mSeekPending.exchange(false)) {
        AV_LOGI(this, "send renderSeekComplete msg from audio outlet");
        seekComplete();
    }
    return true;
}

// What follows a seek can overtake the pack that announces it.
void AudioOutlet::waitForSeekPack(int32_t serial) {
    while (isRunning() && serial > mSerial) waitForWake();
}

void AudioOutlet::waitForVideo() {
    const auto isVideoReady = [this] {
        return getInt64Value(key::kFirstVideoDecodedTime, 0) != 0 &&
               getInt64Value(key::kVideoDeviceOpenedTime, 0) != 0;
    };
    while (isRunning() && panelInt(key::kAudioWaitsForVideo) && !isVideoReady()) {
        const int64_t startMs = getInt64Value(key::kPlayStartTime, -1);
        // Without a start time there is nothing to measure from, so the sound doesn't wait at all.
        // Otherwise it gives up on the video after 3 s.
        if (startMs < 0 || av_gettime_ms() >= startMs + kMaxWaitForVideoMs) break;
        waitForWake(kPollMs);
    }
}

void AudioOutlet::waitForStartPlaySync() {
    auto* semaphore = static_cast<sem_t*>(mPanel->getPtrValue(key::kStartPlaySemaphore));
    if (!semaphore || !panelInt(key::kStartPlaySync) ||
        mUpstreamPad->getIntValue(key::kNeedsStartPlaySync, -1) == 0)
        return;
    // Waits in steps of 10 ms, since a stop doesn't post the semaphore and has to be looked for.
    while (isRunning() && semTimedWaitMs(semaphore, kPollMs) != 0) {
    }
    AV_LOGI(this, "startPlaySync: finished");
}

void AudioOutlet::checkLoopEnd(int64_t ptsMs) {
    const int32_t endMs = panelInt(option::kLoopEndTime);
    // The latency is added because a frame is heard that much after it is written. With an end at
    // 30 ms and no latency, frames at 0 and 23 pass and the one at 46 is over; with 50 ms of
    // latency the limit is 80.
    if (endMs == 0 || ptsMs <= int64_t{endMs} + askVoice(key::kAudioLatency, 0)) return;
    if (configInt(option::kNotifyLoopEnd)) {
        if (mUpstreamPad->getIntValue(key::kLooping, 0) == 0) return;
        // Makes admit() refuse the frames that follow. The frame at hand is still played.
        mRun.isPastLoopEnd = true;
    } else if (const int32_t loops = panelInt(option::kLoopCount);
               loops > 0 && mUpstreamPad->getIntValue(key::kLoopsDone, 0) >= loops) {
        return;
    }
    notifyLoopEnd();
}

void AudioOutlet::checkRenderStall(const WrittenFrame& frame) {
    // Voices without a queue take as long to take a frame as it lasts.
    const int64_t beginMs = watchedMs() + askVoice(key::kVoiceDelay, 0);
    const int64_t endMs = beginMs + std::lround(frame.durationMs);
    // Stores when this frame will have been played, and takes the gap to the previous one's end.
    // If that was 323 and this one begins at 1323, 1000 ms are missing. The first frame of a run
    // has no predecessor and gives 0.
    const int64_t missingMs = beginMs - std::exchange(mRun.playedAtMs, endMs).value_or(beginMs);
    mLastRenderTimeMs = av_gettime_wallclock_ms();
    // Some codecs have frames that last longer than the threshold, and some streams pause their sound.
    const int64_t stepMs = mLastPts < 0 ? 0 : frame.ptsMs - mLastPts;
    // The largest of the three counts. A step backwards after a seek is negative and so has no
    // effect.
    const int64_t toleratedMs =
        std::max<int64_t>({mRenderStallThresholdMs, std::lround(2 * frame.durationMs), 2 * stepMs});
    if (!mEnableRenderStall || missingMs <= toleratedMs) return;
    AV_LOGI(this, "audio render stall, interval larger than %d ms", mRenderStallThresholdMs.load());
    notifyRenderStall(missingMs);
}

// Tells the host of the frame, and of the texts that are due with it.
void AudioOutlet::announce(AVBuffer& frame, int64_t ptsMs) {
    if (mFirstPts < 0) mFirstPts = ptsMs;
    // Swapped in one step with the old value, which the two checks below still need.
    const int64_t lastPts = mLastPts.exchange(ptsMs);
    if (mCheckPtsBack && lastPts != -1 && lastPts - ptsMs > mPtsBackThresholdMs)
        notifyPtsBack(lastPts - ptsMs);
    deliverTimedPacks(&frame);
    const bool isRepeated = lastPts > 0 && ptsMs == lastPts;
    if (!isRepeated || !configInt(option::kEnableAudioRenderCallbackOpt)) deliverFrameToHost(&frame);
}

// Sends one frame to the voice. The loop goes round again only after kAgain, and every other
// answer ends it. A frame that is dropped or overtaken by a seek returns kDone, which tells
// render() to release it.
int32_t AudioOutlet::writeFrame(AVBuffer& frame, const WrittenFrame& written, int32_t serial) {
    while (isCurrent(serial)) {
        if (!mVoices.voice()) keepDeviceOpen();  // a pause may have given it to the pool
        // The strong reference keeps the voice alive through the write, even if mVoices lets go of
        // it meanwhile.
        const Strong<AVVoice> voice = mVoices.voice();
        if (!voice) break;
        voice->setIntValue(key::kSerial, mSerial);  // one that was opening has missed the seek's pack
        mVoices.applyGlobalMute();

        const AudioDropPolicy::Timing timing{written.ptsMs, static_cast<int64_t>(written.durationMs),
                                             voice->getLatency(), mClock->getTime(), av_gettime_ms()};
        if (mDropPolicy.dropsInPhase(timing)) break;
        // The frame is late, so it isn't waited for but written over the oldest one in the queue.
        if (mDropPolicy.skipsExpired(timing)) return replaceOldest(frame, *voice);

        const int32_t result = voice->write(&frame);
        const int64_t waitedMs = av_gettime_ms() - timing.now;
        if (result == AVVoice::kAgain) {
            // The voice has not taken the frame, so the same one is tried again after the pause.
            pausing(serial);
            continue;
        }
        // When the policy has had enough time-outs it returns false, and the time-out is then
        // handled below like any failed write.
        if (result == AVVoice::kTimedOut && mDropPolicy.onTimeout(timing, waitedMs)) {
            AV_LOGI(this, "aclock test: timeout drop buffer pts: %ld, write pts: %ld, current time: %ld",
                    timing.pts, timing.pts + timing.duration - timing.latency, timing.clock);
            return replaceOldest(frame, *voice);
        }
        if (result == AVVoice::kDone || result == AVVoice::kKept) {
            mDropPolicy.onWritten(waitedMs);
            onFrameWritten(written, *voice, serial);
        } else if (isRunning() && !mPauseRequested) {
            onWriteFailed(written);
        }
        return result;
    }
    return AVVoice::kDone;
}

int32_t AudioOutlet::replaceOldest(AVBuffer& frame, AVVoice& voice) {
    mClockDriver.restart();  // it counts back through all that was written
    // The answer goes back to render(), which needs it to know whether the voice has kept the
    // frame.
    return voice.forceWrite(frame);
}

void AudioOutlet::onFrameWritten(const WrittenFrame& written, AVVoice& voice, int32_t serial) {
    mMetrics->setInt64Value(option::kLastVoiceWriteTime, av_gettime_wallclock_ms());
    // Whole milliseconds only, so a frame of 23.2 ms counts as 23.
    mRun.missingAudioMs -= static_cast<int64_t>(written.durationMs);

    // A paused clock stays where it has stopped.
    const auto heard = mClockDriver.update(written, voice);
    // A seek during the write makes the position obsolete. A clock that was never set gets its
    // first value even in a pause, so that others have a time to go by.
    if (heard && isCurrent(serial) && !(mPauseRequested && mClock->isSet())) {
        mClock->setSpeed(heard->speed);
        setClockTime(heard->ptsMs);
        if (mSyncMonitor.isEnabled()) mSyncMonitor.check(getInt64Value(key::kVideoPts, -1), heard->ptsMs);
    }
    // True once for the first frame played, whose time also ends the wait for the video in
    // admit().
    if (mFirstRenderTimeMs <= 0) {
        mMetrics->audioFirstRenderTime = mFirstRenderTimeMs = av_gettime_wallclock_ms();
        AV_LOGI(this, "a_render_f_t:%ld", mFirstRenderTimeMs.load());
        post(MessageKind::kAudioRenderStart);
    }
    updateAndNotifyStall();
}

void AudioOutlet::updateAndNotifyStall() {
    if (mRenderStallCounter.threshold() == StallCounter::kOff) return;
    mRenderStallCounter.restart(watchedMs());
    if (mRenderStallCounter.report(*this, notice::kAudioRenderStallMetric)) {
        AV_LOGI(this, "stall metrics, audio render stall, time %ld, threshold: %d", mRenderStallCounter.gap(),
                mRenderStallCounter.threshold());
    }
}

// The frame that failed isn't written again, as render() releases it. Either the same voice is
// told to resume, or it is closed by force.
void AudioOutlet::onWriteFailed(const WrittenFrame& written) {
    const bool restarts = configInt(option::kRestartVoiceOnFailure) != 0;
    AV_NODE_ERROR("write failed : %ld, %d, degradeRestart: %d", mClock->anchorPts(), mVoices.openedKind(),
                  restarts);
    if (restarts) {
        writeToVoice(pack::kResume);
    } else {
        closeDevice(true);  // the next frame opens one again
    }
    // The count isn't set back by a successful write here, so the limit is one for failures in
    // all, not in a row. A limit of 0 turns it off.
    const int32_t failures = ++mWriteFailCount, limit = configInt(option::kMaxAudioWriteFailCount);
    if (limit > 0 && failures >= limit) {
        AV_NODE_ERROR("audio write fail times:%d, more than max count: %d", failures, limit);
        openDeviceFail();
        setState(kEnded);
    }
    // A device that keeps failing would otherwise use up the stream at full speed. Resting for the
    // frame's length, 30 ms at most, keeps to roughly its pace.
    mSleep.sleep(std::min(static_cast<int64_t>(written.durationMs), kPlayOutSliceMs), this);
}

}  // namespace com::zq::qxm::player
