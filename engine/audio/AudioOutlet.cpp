/*
 * Handles what other threads want from the outlet while its own thread renders: control packs,
 * pushed frames, settings and queries. A pack goes through the base class and, depending on its
 * code, to the voice or back upstream, while pushed frames only join a queue. Queries are answered
 * from atomics, from a copy of the format made under its lock, or by the voice. The voice can be
 * absent or replaced at any time, so each use takes a strong reference first and does without it
 * if there is none. Keys not known here go on to the base class.
 */
#include "engine/audio/AudioOutlet.h"

#include "runtime/engine/AVCtlPack.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_outlet";
// Only this value of the option hands pausing and resuming to the outlet's thread; any other
// leaves them to the caller of write().
constexpr int32_t kVoiceOperationOn = 2;
constexpr int32_t kMusicStream = 3;

}  // namespace

// The members get a node that is still under construction. The base class is complete by then,
// which the clock and the option queries in this list rely on.
AudioOutlet::AudioOutlet(const NodeContext& context)
    : AVOutlet(node::kAudioOutlet, "AOutle2", context),
      mVoices(*this),
      mClockDriver(*this, *mClock),
      mDropPolicy(AudioDropPolicy::Settings::of(*this)),
      mMeters(*this),
      mSyncMonitor(*this, "after render", notice::kOutOfSyncAtOutlet, notice::kInSyncAtOutlet),
      mVoiceOperationOpt(configInt(option::kVoiceOperationOpt) == kVoiceOperationOn),
      mStreamType(kMusicStream) {}

int32_t AudioOutlet::createPads() {
    AVOutlet::createPads();
    createInputPad(kAudio, pad_index::kAudioOutletFromBasePlayer);
    return 0;
}

int32_t AudioOutlet::open() {
    const int32_t result = AVOutlet::open();
    // Unless the panel asks for this metric, the counter keeps its initial state. If it asks but
    // names no threshold, kOff is what the counter gets.
    if (panelInt(option::kStallMetricsEnableRenderStall) == 1) {
        mRenderStallCounter.init(
            panelInt(option::kStallMetricsAudioRenderStallThreshold, StallCounter::kOff));
    }
    return result;
}

int32_t AudioOutlet::stop() {
    const int32_t before = AVOutlet::stop();
    // Cleared only after the base class has stopped, so that frames pushed before the stop are not
    // left for the next start.
    mPushedBuffers.clear();
    return before;
}

void AudioOutlet::interrupt() {
    writeToVoice(pack::kPause);
    wakeUp();
}

// The order around the base class's write() matters: a resume reaches the voice before it, while
// pause, seek and volume follow it. With mVoiceOperationOpt neither pause nor resume goes to the
// voice from here.
int32_t AudioOutlet::write(AVBuffer* buffer) {
    const int32_t code = packCode(*buffer);
    // The voice runs before the thread may write again, and stops after the thread knows why.
    if (code == pack::kResume && !mVoiceOperationOpt && isRunning()) writeToVoice(code);
    const int32_t result = AVOutlet::write(buffer);
    if (code == pack::kPause && mVoiceOperationOpt) {
        writeUpstream(pack::kAudioPaused);  // it comes back, and so wakes a thread that waits for frames
    } else if (code == pack::kPause) {
        writeToVoice(code);
        post(MessageKind::kPaused, notice::kPaused);
    } else if (code == pack::kSeek || code == pack::kVolume) {
        // The original pack is passed on, not a new one with the same code, because a seek or a
        // volume change carries values with it.
        if (const Strong<AVVoice> voice = mVoices.voice()) voice->write(buffer);
    }
    return result;
}

int32_t AudioOutlet::dataPushed(const Pad&, AVBuffer* buffer) {
    return mPushedBuffers.pushBackAndSignal(buffer);
}

void AudioOutlet::writeToVoice(int32_t packCode) {
    AVCtlPack0 pack(packCode);
    // The strong reference keeps the voice alive through the call even if the outlet's thread
    // changes voices meanwhile. Without a voice the pack is dropped. The pack itself lives on the
    // stack and ends with this method.
    if (const Strong<AVVoice> voice = mVoices.voice()) voice->write(&pack);
}

void AudioOutlet::writeUpstream(int32_t packCode) {
    AVCtlPack0 pack(packCode);
    if (mUpstreamPad) mUpstreamPad->writeLinked(&pack);
}

int32_t AudioOutlet::askVoice(uint32_t key, int32_t defaultValue) {
    const Strong<AVVoice> voice = mVoices.voice();
    return voice ? voice->getIntValue(key | kKeyLocalOnly, defaultValue) : defaultValue;
}

// Returns 0 without a voice, which a caller can't tell from a voice turned down to 0.
float AudioOutlet::getVolume() const {
    const Strong<AVVoice> voice = mVoices.voice();
    return voice ? voice->getVolume() : 0;
}

AudioOutlet::StreamFormat AudioOutlet::format() const {
    // Copied whole under the lock, so rate, channels and duration in one copy belong to the same
    // format.
    std::lock_guard lock(mFormatMutex);
    return mFormat;
}

int AudioOutlet::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kMute:
            // Goes to the holder and not to the present voice, unlike the next key, whose effect
            // ends with that voice.
            mVoices.setIsMute(value);
            break;
        case key::kMuteAndAsyncPause:  // for this voice only
            if (const Strong<AVVoice> voice = mVoices.voice()) voice->setIsMute(value);
            break;
        case key::kVolumeFadeMode:
            if (const Strong<AVVoice> voice = mVoices.voice()) voice->updateVolumeFadeMode(value);
            break;
        case key::kDeviceChanged:
            mDeviceChanged = value != 0;
            break;
        case key::kSessionId:
            AV_LOGI(this, "sessionId: %d", value);
            // Negative ids are ignored, as -1 stands for no session yet.
            if (value >= 0) mSessionId = value;
            break;
        case option::kAudioStreamType:
            AV_LOGI(this, "streamtype: %d", value);
            mStreamType = value;
            break;
        case key::kReportPaused:
            post(MessageKind::kPaused, notice::kPaused);
            break;
        case key::kReportVoiceEvent:
            notify(notice::kVoiceEvent, value);
            break;
        case key::kPauseAudioNow:
            // Zero does nothing: this key can ask for a pause but not take one back.
            if (value == 0) break;
            // The caller only leaves a request here and stops the clock at once, so the player's
            // time stands still before the request has been carried out.
            mPauseRequested = true;
            mClock->pause();
            post(MessageKind::kAudioPausedItself, 0, 1);
            break;
        case option::kEnableRenderStall:
            mEnableRenderStall = value != 0;
            break;
        case option::kAudioRenderStallThreshold:
            mRenderStallThresholdMs = value;
            break;
        // Accepted for hosts that set them; this platform has no sink object and no voice with such a clock.
        case key::kHostFrameSink:
        case key::kSmoothClock:
            break;
        default:
            return AVOutlet::setIntValue(key, value);
    }
    return 0;
}

int32_t AudioOutlet::getIntValue(uint32_t key, int32_t defaultValue) {
    // A sample rate of 0 means that no format is known yet, and the caller gets its default. Each
    // query takes its own copy, so two queries in a row, say for rate and channels, can fall on
    // either side of a format change.
    const auto ofFormat = [&](auto field) {
        const StreamFormat known = format();
        return known.samples.sampleRate > 0 ? field(known) : defaultValue;
    };
    switch (keyId(key)) {
        case key::kSampleFormat:
            return ofFormat([](const StreamFormat& f) { return f.samples.sampleFormat; });
        case key::kSampleRate:
            return ofFormat([](const StreamFormat& f) { return f.samples.sampleRate; });
        case key::kChannels:
            return ofFormat([](const StreamFormat& f) { return f.samples.channels; });
        case key::kSamplesPerFrame:
            return ofFormat([](const StreamFormat& f) { return f.frameSamples; });
        case key::kAudioLatency:
            return mClockDriver.latencyMs();
        case key::kEmpty:
            // Gives -1 while the thread isn't reading, so 0 can mean that it is reading and the
            // voice was not asked. The voice's own answer comes only if the panel wants it.
            if (!mReading) return -1;
            return panelInt(key::kAskVoiceIfEmpty) ? askVoice(key, 0) : 0;
        case key::kVoiceDelay:
        case key::kSoundGaps:
        case key::kDeviceDelay:
            // Without a voice these are 0 whatever default the caller passed, whereas the next two
            // keys return that default.
            return askVoice(key, 0);
        case key::kVoiceUnderruns:
        case key::kVoiceMode:
            return askVoice(key, defaultValue);
        case key::kVoiceError:
            // The recorded error is the fallback, so the query still has an answer when there is
            // no voice to ask.
            return askVoice(key, mMetrics->voiceError);
        case key::kAudioDropCount:
            return mDropPolicy.dropCount();
        case key::kSessionId:
        case key::kVoiceSessionId:
            return mSessionId;
        case key::kOpenedVoiceType:
            return mVoices.openedKind();
        case key::kVoiceDb:
            return mMeters.levelDb();
        case key::kVoicePool:
            return mVoices.usesPool();
        case key::kVoiceReused:
            return mVoices.isFirstVoiceReused();
        case key::kAudioWriteFailCount:
            return mWriteFailCount;
        case key::kAudioOutletRms:
            return mMeters.rms() ? mMeters.rms()->takeLastRmsDb() : AVRmsCalculator::kNoValue;
        case option::kEnableRenderStall:
            return mEnableRenderStall;
        case option::kAudioStreamType:
            return mStreamType;
        default:
            return AVOutlet::getIntValue(key, defaultValue);
    }
}

int64_t AudioOutlet::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kDurationMs:
            return format().durationMs;
        case key::kAudioDeviceOpenTime:
            return mDeviceOpenTimeMs;
        case key::kAudioDeviceOpenedTime:
            return mDeviceOpenedTimeMs;
        case key::kAudioFirstRenderTime:
            return mFirstRenderTimeMs;
        case key::kAudioLastRenderTime:
            return mLastRenderTimeMs;
        case key::kAudioFirstPts:
            // Before the first frame this is the initial -1 and not the caller's defaultValue,
            // which here serves only keys left to the base class.
            return mFirstPts;
        case key::kAudioPts:
            return mLastPts;
        case option::kLastAudioRenderMark:
            return mRenderStallCounter.currentMark();
        default:
            return AVOutlet::getInt64Value(key, defaultValue);
    }
}

int AudioOutlet::getStringValue(uint32_t key, Strong<RefStr>* out) {
    std::string text;
    switch (keyId(key)) {
        case key::kAudioOutletRmsList:
            if (mMeters.rms()) text = mMeters.rms()->getRmsListJson();
            break;
        case key::kAdaptiveDropReport:
            text = mDropPolicy.report();
            break;
        default:
            return AVOutlet::getStringValue(key, out);
    }
    // With an empty text *out is left as it was, yet the result is still 0. A caller has to look
    // at the string itself to learn whether there was a report.
    if (!text.empty()) *out = makeStrong<RefStr>(std::move(text));
    return 0;
}

}  // namespace com::zq::qxm::player
