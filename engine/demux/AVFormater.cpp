/*
 * Reads a stream on the node's own thread and sorts its packets into one queue for video and one
 * for sound, which other nodes empty through read() and readOrWait(). process() opens the address,
 * and readUntilStopped() then seeks, waits for room or reads the next packet until mInterrupter is
 * set. Once the tracks are known the player is told, and a track that turns up later is reported
 * in the same way. Seeks come in through write() on the caller's side and are passed to the thread
 * in mSeek under mMutex. A serial on packets and control packs tells what belongs to the latest
 * seek from what is left of an earlier one.
 */
#include "engine/demux/AVFormater.h"

#include <sstream>

#include "engine/demux/LibraryObjects.h"
#include "engine/demux/NalUnits.h"
#include "engine/player/AVClock.h"
#include "engine/player/AVSetting.h"
#include "engine/player/PipelineLoader.h"
#include "engine/player/TextValues.h"
#include "runtime/engine/AVCtlPack.h"
#include "runtime/engine/AVFormat.h"
#include "runtime/engine/StreamParameter.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_formater";
// For both queues together, whatever time they cover.
constexpr int64_t kMaxCachedBytes = 64 << 20;
constexpr int64_t kTrackWaitMs = 500;  // of stream time, for a track that was announced
constexpr int32_t kDefaultJumpMs = 10000;
constexpr int64_t kFallMs = 1000;  // time stamps that fall further have jumped
constexpr int64_t kLateVideoMs = 1000;
constexpr int64_t kLateCheckMs = 200;
constexpr int64_t kLongestSoundPauseMs = 5000;  // after it, no sound is waiting behind the pictures

// Splits at line feeds, cuts each line at its first carriage return and drops lines without a
// colon. Where there is no carriage return, find() gives npos and min() keeps the full size. "A:
// 1\r\nabc\n" gives just "A: 1".
std::vector<std::string> headerLines(const std::string& text) {
    std::vector<std::string> lines;
    std::istringstream stream(text);
    for (std::string line; std::getline(stream, line);) {
        line.resize(std::min(line.size(), line.find('\r')));
        if (line.find(':') != line.npos) lines.push_back(line);
    }
    return lines;
}

}  // namespace

AVFormater::AVFormater(const NodeContext& context) : AVNode(node::kFormater, kFormater, "AVForm2", context) {}

int32_t AVFormater::createPads() {
    createOutputPad(kVideo);
    createOutputPad(kAudio);
    createOutputPad(kVideo, pad_index::kFormaterToBasePlayer);
    createInputPad(kVideo);
    return 0;
}

int32_t AVFormater::linkTargetResponder(const Strong<AVStreamResponder>& player) {
    return linkToPlayer(player, AVStreamPad::kMainIndex, mVideoInputPad);
}

int32_t AVFormater::start() {
    // An ended node still has its thread, which waits for a seek, so it counts as running.
    if (isRunning() || getState() == kEnded) return 0;
    // The former thread has to be gone before the interrupter is reset. Otherwise it could miss
    // that it was told to stop, and go on with the fields that are cleared below.
    waitForThread();
    mInterrupter.reset();
    // Throws away a seek that was left over from the former run.
    takeSeek();
    mIsPrepared = mIsSeekable = false;
    mTimesAgree = true;
    mIsRadioMode = panelInt(key::kRadioModeWanted) > 0;
    mMaxCachedMs = int64_t{kDefaultMaxCacheSeconds} * 1000;
    mBytesDemuxed = mBytesPlayed = 0;
    for (FormaterTrack* track : {&mVideo, &mAudio}) {
        track->reset();
        track->queue.start();
    }
    return AVNode::start();
}

int32_t AVFormater::stop() {
    const int32_t before = AVNode::stop();
    mVideo.queue.clear();
    mAudio.queue.clear();
    return before;
}

// The flag is set before anyone is woken, so that the reading thread finds it set when it leaves
// its wait.
void AVFormater::interrupt() {
    mInterrupter.set();
    mVideo.queue.stop();
    mAudio.queue.stop();
    wakeUp();
}

int AVFormater::process() {
    const auto* address = static_cast<const char*>(getPtrValue(key::kUrl));
    const std::string url = address ? address : "";
    const InputContext context = makeInputContext(url);

    mOpenBeginTime = av_gettime_wallclock_ms();
    // One limit for all the servers that it leads through. A single one may have its time-out to connect, and
    // again to answer.
    limitOpening(2 * context.http.timeout);
    mReporter.onOpenBegun(static_cast<AVLibraryCallbacks*>(getPtrValue(key::kLibraryCallbacks)));
    Run run;
    const int32_t result = Demuxer::open(url, context, &run.demuxer);
    mReporter.onOpenEnded();
    if (result != 0) {
        // Failures reach the player as a message. The return value is 0 either way.
        fail(result);
        return 0;
    }
    mOpenedTime = av_gettime_wallclock_ms();
    beginReading(run);
    readUntilStopped(run);
    return 0;
}

InputContext AVFormater::makeInputContext(const std::string& url) {
    InputContext context{httpSettingsOf(*this), mInterrupter, mReporter};
    context.http.headers = headerLines(getStrConfigValue(option::kHttpHeaders).toStdString());
    context.http.origin = url;
    const std::string liveFormat = getStrConfigValue(option::kStreamFormat).toStdString();
    context.takesPlaylists = liveFormat != "flv";
    context.takesOnlyHttp = !liveFormat.empty();
    context.liveStartIndex = getIntValue(option::kLiveStartIndex, context.liveStartIndex);
    // An answer starts the limit anew, now without the minimum that connecting was given.
    context.onAnswered = [this] { limitOpening({}); };
    context.nextSegment = mNextSegment = configInt(option::kPlaylistSegment);
    context.playlistEnd = configInt(option::kPlaylistEnd);
    context.awaitedEnd = configInt(option::kPlaylistAwaited);
    context.onSegment = [this](int32_t next) { mNextSegment = next; };
    context.onPlaylist = [this](int32_t end) { mMetrics->setIntValue(option::kPlaylistEnd, end); };
    context.onAwaited = [this](int32_t end) { mMetrics->setIntValue(option::kPlaylistAwaited, end); };
    return context;
}

// A buffering timeout of 0 or less means no deadline. Otherwise the larger value counts: a timeout
// of 5000 ms with atLeast at 8000 ms gives 8000, and with an empty atLeast 5000.
void AVFormater::limitOpening(std::chrono::milliseconds atLeast) {
    const std::chrono::milliseconds limit(panelInt(option::kBufferingTimeout));
    if (limit.count() > 0) mInterrupter.setAfter(std::max(limit, atLeast));
}

void AVFormater::beginReading(Run& run) {
    run.serial = mSerial;
    run.dropsCorrupt = panel().intField(option::kEnableCheckPacketCorrupt) > 0;
    run.dropsRollback = panel().intField(option::kEnableDroppingDtsRollback) > 0;
    run.jumpMs = positiveOr(panel().intField(option::kAvNoSyncThreshold), kDefaultJumpMs);
    if (panel().intField(option::kEnableOptimizeLivePtsRollback) > 0)
        run.timeline.emplace(run.jumpMs, run.demuxer->isInterleaved());
    // Both tracks start one segment behind, which admit() takes as still to follow. With 7 as the
    // next segment they get 6, and a track isn't taken for absent before its first packet had a
    // chance to come.
    mVideo.segment = mAudio.segment = mNextSegment - 1;
    mVideo.isDiscarded = configInt(option::kForceCloseVideo) != 0;
    mAudio.isDiscarded = configInt(option::kForceCloseAudio) != 0;
}

// One step a turn, in order of urgency. The seek is looked at first because it is also what ends
// the waiting after the end of the stream or after a seek that was broken off. Before the node is
// prepared a full cache doesn't lead to waiting, as it settles the question of the tracks instead.
void AVFormater::readUntilStopped(Run& run) {
    while (!mInterrupter.isSet()) {
        if (const std::optional<Seek> request = takeSeek()) {
            seek(run, *request);
        } else if (getState() == kEnded || run.awaitsSeek) {
            waitForWake();
        } else if (mIsPrepared && isFull() && !dropsLateVideo(run)) {
            // The flag is raised before the cache is checked again. A reader that makes room
            // between the two checks sees it in afterRead() and wakes the thread; with a single
            // check that wake-up could be lost. The wait is also limited, so that late pictures
            // are looked for every 200 ms.
            mAwaitsRoom = true;
            if (isFull()) waitForWake(kLateCheckMs);
            mAwaitsRoom = false;
            // The pause was made here and not by the input, so it isn't held against the tracks.
            mVideo.stalls.forgive();
            mAudio.stalls.forgive();
        } else {
            const int32_t result = readPacket(run);
            // What a read returns after an interruption says nothing about the stream, so it is
            // not reported as an error or an end.
            if (mInterrupter.isSet()) break;
            if (!mIsPrepared) {
                if (result < 0) return fail(result);
                // At the end of the stream or with a full cache no further track is waited for.
                // One known format is enough then, and none at all is an error.
                const bool isOver = result == Demuxer::kEnd || isFull();
                if (isOver && !mVideo.format && !mAudio.format) return fail(error::kInvalidData);
                if (isOver || knowsTracks(*run.demuxer)) becomePrepared(run);
            }
            // Comes after becomePrepared(), so that a stream that is over at once still announces
            // its tracks before its end. The min() keeps a negative error code and turns a regular
            // end into 0.
            if (result < 0 || result == Demuxer::kEnd) endStreams(run, std::min(result, 0));
        }
    }
    // A deadline that ran out ends the loop just as a stop does, but only the deadline is
    // reported.
    if (mInterrupter.isOverdue()) fail(error::kBufferingTimeout);
}

// Takes a buffer from the pool, which is then either pushed to a queue or released. The result is
// that of the demuxer even when admit() refused the packet, so the caller simply reads on.
int32_t AVFormater::readPacket(Run& run) {
    FFPktBuffer* buffer = mPackets->take();
    auto* packet = static_cast<AVPacket*>(buffer->getPtrValue(key::kPacket));
    const int32_t result = run.demuxer->read(packet);
    // Formats are compared after every read, also when no packet came, and before the packet is
    // queued, so that a changed format is announced ahead of the packets that need it.
    for (FormaterTrack* track : {&mVideo, &mAudio}) {
        const std::optional<TrackFormat>& format = run.demuxer->format(track->kind);
        if (!format || track->format == format) continue;
        track->announce(*format);
        if (track->kind == kVideo) reportConfiguration(run, format->extradata);
        // Its packets never come, and the decoder is to report that.
        if (track->isMissing && format->codecId == CodecId::kUnknown) takeOn(*track);
    }
    // The order matters: admit() counts bytes and moves the time stamps, so it may see only real
    // packets of the two tracks.
    if (result != Demuxer::kPacket || packet->stream_index > kAudio || !admit(run, packet)) {
        buffer->release();
        return result;
    }

    FormaterTrack& track = packet->stream_index == kVideo ? mVideo : mAudio;
    // Has to precede the push below, as it queues the parameter that the decoder needs before the
    // first packet.
    if (track.isMissing) takeOn(track);
    buffer->setIntValue(key::kMediaType, track.kind);
    buffer->setIntValue(key::kCodecId, track.codecId);
    buffer->setIntValue(key::kSerial, run.serial);
    // afterRead() publishes this tag when the packet is taken out, so the metrics follow what was
    // read from the queue and not what was demuxed.
    buffer->setIntValue(key::kPacketTag, mNextSegment);
    if (const auto live = panel().traits().get<AVLiveCallback>()) live->onPacketInfo(buffer);
    track.queue.push(buffer);
    return result;
}

void AVFormater::reportConfiguration(Run& run, Bytes configuration) {
    // A server could fill the reports with them.
    constexpr size_t kLongestBytes = 4096;
    constexpr int32_t kMostOfARun = 100;
    if (configuration.empty() || configuration.size() > kLongestBytes) return;
    // Only configurations that passed the length check are counted. Each byte becomes two digits,
    // so the longest text has 8192 characters.
    if (++run.reportedConfigurations > kMostOfARun) return;
    std::string text(2 * configuration.size(), '0');
    av_hex_encode(text.data(), configuration.data(), static_cast<int>(configuration.size()), true);
    notify(notice::kStreamInfo, 0, makeTextBuffer(text));
}

// Puts the packet's times right and counts it. False when no decoder is to get it.
bool AVFormater::admit(Run& run, AVPacket* packet) {
    // Steps that compare with track.lastDts come before measure(), so they still see the packet
    // before this one. Bytes are counted ahead of all checks, so refused packets are included.
    FormaterTrack& track = packet->stream_index == kVideo ? mVideo : mAudio;
    mBytesDemuxed += packet->size;
    // seek() sets this time back to 0, so it is taken once for each completed seek.
    if (mSeekFirstPacketTime == 0 && mSeekDoneTime != 0) mSeekFirstPacketTime = av_gettime_wallclock_ms();
    if (run.dropsCorrupt && packet->flags & AV_PKT_FLAG_CORRUPT) return false;

    track.mendPts(packet);
    if (run.timeline && !run.demuxer->isSeekable()) {
        // Both stamps move by the same offset, which keeps the distance between decoding and
        // showing. With a timeline at work jumps are evened out here, so noteJump() is left for
        // the other streams.
        const int64_t offsetMs = run.timeline->offsetFor(track.kind, packet->dts);
        packet->pts += offsetMs;
        packet->dts += offsetMs;
    } else {
        noteJump(run, track, packet->dts);
    }
    compareTracks(run, track, packet->dts);
    track.stalls.step(*this, packet->dts - track.lastDts.value_or(packet->dts));
    run.presence.add(track.kind, packet->dts);
    track.segment = mNextSegment;
    for (FormaterTrack* each : {&mVideo, &mAudio}) {
        // Where tracks come in separate segments, a track one segment behind is merely waiting for
        // its turn. With 8 as the next segment, a track last seen at 7 is still to follow, while
        // one last seen at 6 may be found absent.
        each->isToFollow = !run.demuxer->isInterleaved() && mNextSegment - each->segment <= 1;
        each->isAbsent = !each->isToFollow && run.presence.isAbsent(each->kind);
    }
    // A packet with the same time stamp as the last one passes; only an earlier one is dropped.
    if (run.dropsRollback && track.lastDts && packet->dts < *track.lastDts) return false;
    track.measure(packet);

    // Packets are held back until a key frame comes or the wait is used up. A wait of 100 ms with
    // packets of 40 ms goes to 60, 20 and 0, and the third packet passes even without a key frame.
    // The min() keeps it from going below 0.
    track.keyFrameWaitMs -= std::min(track.keyFrameWaitMs, packet->duration);
    if (packet->flags & AV_PKT_FLAG_KEY) track.keyFrameWaitMs = 0;
    return !track.isDiscarded && track.keyFrameWaitMs == 0;
}

void AVFormater::noteJump(Run& run, const FormaterTrack& track, int64_t dts) {
    if (!track.lastDts) return;
    // An empty optional is less than any value, so max() finds the stamp of the one track that has
    // it. The check above makes sure there is one.
    const int64_t newestDts = std::max(mVideo.lastDts, mAudio.lastDts).value();
    // With a last stamp of 5000, 4000 still passes and 3999 is a jump. Forward it is measured from
    // the newer track: at 6000 and a jumpMs of 10000, a jump begins at 16001. Once set, the flag
    // stays until the next seek.
    run.hasJumped |= dts < *track.lastDts - kFallMs || dts > newestDts + run.jumpMs;
}

void AVFormater::compareTracks(Run& run, const FormaterTrack& track, int64_t dts) {
    const FormaterTrack& other = track.kind == kVideo ? mAudio : mVideo;
    // Only where they take turns: one of them may pause for long.
    if (std::exchange(run.lastKind, track.kind) != track.kind && other.lastDts)
        run.isApart = std::abs(dts - *other.lastDts) > run.jumpMs;
    mTimesAgree = !run.hasJumped && !run.isApart;
}

// A video decoder that has stood still, or is too slow, must not let the sound run dry behind its packets.
bool AVFormater::dropsLateVideo(Run& run) {
    // True means that the video queue was changed and the caller should look at the cache again
    // before it waits. A missing, unset or paused clock rules that out, since lateness can't be
    // told without it.
    const auto clock = panel().ref<AVClock>(key::kPlayerClock);
    if (!clock || !clock->isSet() || clock->isPaused() || panelInt(option::kSetFramesDrop) <= 0) return false;
    if (mVideo.queue.count() == 0 || mAudio.queue.durationMs() >= kLateVideoMs) return false;
    if (const int64_t timeMs = clock->getTime(); mTimesAgree) {
        // Newest stamp less queued time gives about the oldest picture in the queue. With 9000 and
        // 3000 that is 6000; at a clock of 6900 it is less than 1000 ms late and nothing is
        // dropped.
        if (mVideo.newestPts - mVideo.queue.durationMs() > timeMs - kLateVideoMs) return false;
        if (mVideo.queue.goOnNear(timeMs)) return true;
    } else if (!clock->isFollowing(kLongestSoundPauseMs) ||
               run.presence.isAbsent(kAudio, kLongestSoundPauseMs)) {
        return false;  // the cache of a recording is full of pictures that are in time
    }
    // One above the current serial, so that packets of this run go as well. The flush pack then
    // carries the unchanged serial, under which the packets that follow are queued.
    mVideo.queue.dropOlderThan(run.serial + 1);
    mVideo.queue.push(new AVCtlPack1(pack::kFlush, key::kSerial, run.serial));
    return true;
}

bool AVFormater::knowsTracks(const Demuxer& demuxer) const {
    // Servers that announce one track only still send the configurations of both first.
    if (mVideo.firstPacketTime == 0 && mAudio.firstPacketTime == 0) return false;
    // A track is settled when its format is known or the demuxer doesn't expect it.
    if ((mVideo.format || !demuxer.expects(kVideo)) && (mAudio.format || !demuxer.expects(kAudio)))
        return true;
    // Brings the option down to milliseconds by dividing by 1000: 800000 gives 800. Anything below
    // 1000 becomes 0 and leaves the default of 500 ms.
    const int64_t probeMs = panel().intField(option::kFindStreamInfoProbeDuration) / 1000;
    const FormaterTrack& known = mVideo.format ? mVideo : mAudio;
    return known.newestPts - known.firstPts >= (probeMs > 0 ? probeMs : kTrackWaitMs);
}

void AVFormater::becomePrepared(Run& run) {
    const Demuxer& demuxer = *run.demuxer;
    mInterrupter.cancelDeadline();  // the base player has one of its own from here on
    for (FormaterTrack* track : {&mVideo, &mAudio}) {
        track->isMissing = !track->format;
        describe(*track);
    }
    // Should video turn up later, it is to begin with a key frame. admit() counts this wait down
    // by the duration of the packets it gets.
    if (mVideo.isMissing) mVideo.keyFrameWaitMs = kLongestGroupMs;
    {
        std::lock_guard lock(mMutex);
        mMetaData = demuxer.metaData();
    }
    int32_t seconds = positiveOr(panel().intField(option::kMaxCacheSeconds), kDefaultMaxCacheSeconds);
    // No duration is taken as a live stream, whose own limit goes first. Without one, the general
    // limit holds.
    if (demuxer.durationMs() == 0)
        seconds = positiveOr(panel().intField(option::kLiveStreamMaxCacheSeconds), seconds);
    mMaxCachedMs = int64_t{seconds} * 1000;
    mMetrics->setIntValue(option::kDuration, static_cast<int32_t>(demuxer.durationMs()));
    mIsSeekable = demuxer.isSeekable();
    mStreamInfo.hasLength = demuxer.hasLength();
    mTracksKnownTime = av_gettime_wallclock_ms();
    // Set after the fields above, because getPtrValue() lends mStreamInfo and hasTrack() answers
    // from it as soon as this is true. The player is told last, when it can ask for everything.
    mIsPrepared = true;
    AV_LOGI(this, "prepared, video codec:%d, audio codec:%d", mVideo.codecId.load(), mAudio.codecId.load());
    reportPrepared();
}

// Its packets wait in the cache until the player has made the nodes for them.
void AVFormater::takeOn(FormaterTrack& track) {
    AV_LOGI(this, "track %d begins, codec:%d", track.kind, track.codecId.load());
    track.isMissing = false;
    // First in the queue, ahead of the packet that readPacket() pushes next.
    track.queue.push(track.format->toParameter(track.kind));
    describe(track);
    reportPrepared();
}

void AVFormater::describe(const FormaterTrack& track) {
    (track.kind == kVideo ? mStreamInfo.hasVideo : mStreamInfo.hasAudio) = track.format.has_value();
    if (!track.format) return;
    if (track.kind == kVideo) {
        mRotation = track.format->rotation;
    } else {
        mSampleRate = track.format->sampleRate;
        mChannels = track.format->channels;
    }
}

void AVFormater::reportPrepared() {
    if (panelInt(key::kStagedStartUp) == 0) {
        postToBasePlayer(MessageKind::kFormaterPrepared);
    } else if (const auto loader = panel().ref<PipelineLoader>(key::kPipelineLoader)) {
        loader->onFormaterPrepared();
    }
}

// Puts an end pack behind the last packet of each track that is read, so readers still get all
// that was queued. The thread stays alive in the ended state, from which a seek can bring it back.
// A code of 0 is a regular end.
void AVFormater::endStreams(Run& run, int32_t code) {
    if (code != 0) AV_NODE_ERROR("read failed: %d", code);
    for (FormaterTrack* track : {&mVideo, &mAudio}) {
        if (!track->hasReader()) continue;
        track->queue.push(new AVCtlPack3(pack::kEnd, key::kEndCode, code, key::kSerial, run.serial,
                                         key::kStreamIndex, track->kind));
    }
    setState(kEnded);
}

void AVFormater::seek(Run& run, const Seek& request) {
    mSeekBegunTime = av_gettime_wallclock_ms();
    // Otherwise the loop would go on waiting after the seek instead of reading.
    if (getState() == kEnded) setState(kStarted);
    run.serial = request.serial;
    run.hasJumped = run.isApart = false;
    run.presence = {};
    beginSeek();
    const int32_t result = run.demuxer->seek(request.timeMs);
    run.awaitsSeek = endSeek();
    if (mInterrupter.isSet()) return;
    mSeekDoneTime = av_gettime_wallclock_ms();
    mSeekFirstPacketTime = 0;

    // requestSeek() has emptied the queues already, but the thread may have pushed packets of the
    // old serial since then. They go now, and the flush pack comes before the first packet from
    // the new position.
    for (FormaterTrack* track : {&mVideo, &mAudio}) {
        track->restart();
        track->queue.dropOlderThan(run.serial);
        if (track->hasReader()) track->queue.push(new AVCtlPack1(pack::kFlush, key::kSerial, run.serial));
    }
    post(MessageKind::kBufferSeekComplete);
    // Some containers can't seek to their very end.
    if (result != 0 && !run.awaitsSeek)
        endStreams(run, request.timeMs >= run.demuxer->durationMs() ? 0 : result);
}

void AVFormater::beginSeek() {
    std::lock_guard lock(mMutex);
    mIsSeeking = true;
    // The newer seek may have been announced after takeSeek() but before mIsSeeking was set.
    // breakSeekOff() set no deadline then, so it is made up for here.
    if (mIsSeekOutdated) mInterrupter.setAfter({});
}

// True when a newer one is coming.
bool AVFormater::endSeek() {
    std::lock_guard lock(mMutex);
    mIsSeeking = false;
    // A deadline that broke off only the seek must not go on to end the reading loop.
    mInterrupter.cancelDeadline();
    // The newer seek may be just announced, or it may be here already, in which case requestSeek()
    // has cleared the first flag and filled mSeek.
    return mIsSeekOutdated || mSeek;
}

void AVFormater::fail(int32_t code) {
    // An overdue deadline also shows as a set interrupter, so it has to be asked about first. What
    // fails because of a plain stop is not reported.
    if (mInterrupter.isOverdue())
        code = error::kBufferingTimeout;
    else if (mInterrupter.isSet())
        return;
    AV_NODE_ERROR("open input failed: %d", code);
    post(MessageKind::kError, code, failure::kStop);
}

int32_t AVFormater::write(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kSeek:
            return requestSeek(*buffer);
        case pack::kNewerSeek:
            breakSeekOff();
            return 0;
        case pack::kSwitchStream:
            return -1;
        case pack::kRadioMode:
            mIsRadioMode = buffer->getIntValue(key::kRadioMode, 0) > 0;
            return 0;
        default:
            return AVNode::write(buffer);
    }
}

// Runs on the caller's side and leaves the seek itself to the thread. The queues are emptied at
// once, so that readers don't get more of the old position in the meantime. A request that comes
// before the thread took the former one replaces it.
int32_t AVFormater::requestSeek(AVBuffer& pack) {
    if (!mIsSeekable || mInterrupter.isSet()) return -1;
    const Seek request = {std::max(pack.getIntValue(key::kSeekPosition, 0), 0),
                          pack.getIntValue(key::kSerial, mSerial)};
    mVideo.queue.dropOlderThan(request.serial);
    mAudio.queue.dropOlderThan(request.serial);
    {
        std::lock_guard lock(mMutex);
        mSeek = request;
        mIsSeekOutdated = false;
    }
    return AVNode::write(&pack);
}

void AVFormater::breakSeekOff() {
    std::lock_guard lock(mMutex);
    mIsSeekOutdated = true;
    if (mIsSeeking) mInterrupter.setAfter({});
}

std::optional<AVFormater::Seek> AVFormater::takeSeek() {
    std::lock_guard lock(mMutex);
    return std::exchange(mSeek, std::nullopt);
}

int32_t AVFormater::read(AVBuffer** out, uint32_t key) {
    const int32_t result = trackOf(key).queue.read(out, keyId(key));
    return afterRead(result, *out);
}

int32_t AVFormater::readOrWait(AVBuffer** out, AVBufferCallback* callback, uint32_t key) {
    const int32_t result = trackOf(key).queue.readOrWait(out, callback, keyStream(key));
    return afterRead(result, *out);
}

int32_t AVFormater::afterRead(int32_t result, AVBuffer* buffer) {
    if (buffer && buffer->kind() == AVBuffer::kPacket) {
        mBytesPlayed += buffer->size();
        mMetrics->setIntValue(option::kPlaylistSegment, buffer->getIntValue(key::kPacketTag, 0));
    }
    // The counterpart of the wait in readUntilStopped(), which raises mAwaitsRoom before its last
    // check.
    if (mAwaitsRoom && !isFull()) wakeUp();
    return result;
}

bool AVFormater::isFull() const {
    // The braces matter: minmax() of a list returns values, while the form with two arguments
    // would return references to temporaries.
    const auto [shorterMs, longerMs] = std::minmax({mVideo.queue.durationMs(), mAudio.queue.durationMs()});
    // A segment may be longer than the cache, and what comes last in it is needed as well.
    const bool comeInTurn = mVideo.isToFollow && mAudio.isToFollow;
    // With a limit of 10000 ms, 12000 ms of video and 3000 ms of sound are full, unless both
    // tracks come in turn. Then the shorter one decides, and only the limit in bytes still holds
    // for both together.
    return (comeInTurn ? shorterMs : longerMs) >= mMaxCachedMs ||
           mVideo.queue.bytes() + mAudio.queue.bytes() >= kMaxCachedBytes;
}

bool AVFormater::hasTrack(int32_t kind) const {
    if (configInt(kind == kVideo ? option::kForceCloseVideo : option::kForceCloseAudio) != 0) return false;
    if (!mIsPrepared || kind > kAudio) return false;
    return (kind == kVideo ? mStreamInfo.hasVideo : mStreamInfo.hasAudio).load();
}

// Playback can go on only as far as both tracks reach, so the shorter one counts. In radio mode
// the video queue has no say.
int64_t AVFormater::cachedMs() const {
    if (!hasTrack(kVideo) || mIsRadioMode) return mAudio.queue.durationMs();
    if (!hasTrack(kAudio)) return mVideo.queue.durationMs();
    return std::min(mVideo.queue.durationMs(), mAudio.queue.durationMs());
}

// An absent track is left out, as its last time stamp would hold the result back for as long as it
// pauses.
int64_t AVFormater::reachedPts() const {
    const bool playsVideo = hasTrack(kVideo) && !mIsRadioMode && !mVideo.isAbsent;
    const bool playsAudio = hasTrack(kAudio) && !mAudio.isAbsent;
    if (playsVideo && playsAudio) return std::min(mVideo.newestPts.load(), mAudio.newestPts.load());
    return playsAudio ? mAudio.newestPts : mVideo.newestPts;
}

int32_t AVFormater::getIntValue(uint32_t key, int32_t defaultValue) {
    switch (keyId(key)) {
        case key::kHasTrack:
            return hasTrack(keyStream(key));
        case key::kVideoCodecId:
            return mVideo.codecId;
        case key::kAudioCodecId:
            return mAudio.codecId;
        case key::kDisplayWidth:
            return mDisplayWidth;
        case key::kDisplayHeight:
            return mDisplayHeight;
        case key::kRotation:
            return mRotation;
        case key::kSocketBufferSize:
            return positiveOr(mReporter.receiveBufferBytes(), defaultValue);
        case key::kSampleRate:
            return mSampleRate;
        case key::kChannels:
            return mChannels;
        case key::kFull:
            // Here 0 stands for yes and -1 for no, as with kEmpty, while kIsCacheFull gives 1 or
            // 0.
            return isFull() ? 0 : -1;
        case key::kIsCacheFull:
            return isFull();
        case key::kEmpty:
            return trackOf(key).queue.isEmpty() ? 0 : -1;
        case key::kQueuedCount:
            return trackOf(key).queue.count();
        case key::kQueuedBytes:
            return static_cast<int32_t>(trackOf(key).queue.bytes());
        case key::kMaxQueuedBytes:
            return kMaxCachedBytes;
        case key::kTimesAgree:
            return mTimesAgree;
        case key::kIsAbsent:
            return trackOf(key).isAbsent;
        case key::kIsToFollow:
            return trackOf(key).isToFollow;
        case option::kAudioCacheIsEmpty:
            return mAudio.queue.isEmpty();
        case option::kVideoCacheIsEmpty:
            return mVideo.queue.isEmpty();
        default:
            return AVNode::getIntValue(key, defaultValue);
    }
}

int AVFormater::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kDisplayWidth:
            mDisplayWidth = value;
            return 0;
        case key::kDisplayHeight:
            mDisplayHeight = value;
            return 0;
        case key::kSampleRate:
            mSampleRate = value;
            return 0;
        case key::kChannels:
            mChannels = value;
            return 0;
        // Unknown keys are refused here and not passed on to AVNode, unlike in the getters.
        default:
            return -1;
    }
}

int64_t AVFormater::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kCachedVideoMs:
        case key::kCachedVideoSpanMs:
            return mVideo.queue.durationMs();
        case key::kCachedAudioMs:
        case key::kCachedAudioSpanMs:
            return mAudio.queue.durationMs();
        case key::kCachedMs:
            return cachedMs();
        case key::kVideoCacheRoom:
            // The cache can be full by bytes or by the other track while video is still short of
            // its time, so isFull() is asked first.
            return isFull() ? 0 : mMaxCachedMs - mVideo.queue.durationMs();
        case key::kQueuedAudioPackets:
            return mAudio.queue.count();
        case key::kKeyFrameNearClock: {
            const auto clock = panel().ref<AVClock>(key::kPlayerClock);
            return clock ? mVideo.queue.keyFrameNear(clock->getTime()).value_or(defaultValue) : defaultValue;
        }
        case key::kNewestPts:
            return hasTrack(kAudio) ? mAudio.newestPts : mVideo.newestPts;
        case key::kReachedPts:
            return reachedPts();
        case key::kNewestAudioPts:
            return mAudio.newestPts;
        case key::kNewestVideoPts:
            return mVideo.newestPts;
        case key::kBitrate:
            return mVideo.meanBitrate + mAudio.meanBitrate;
        case key::kPreviousGopBitrate:
            return mVideo.previousGopBitrate;
        case key::kBytesLoaded:
            return std::max(mReporter.bytesReceived(), mBytesDemuxed.load());  // a file is not received
        case key::kDurationMs:
            return mMetrics->getIntValue(option::kDuration, 0);
        case key::kBytesPlayed:
            return mBytesPlayed;
        case key::kInputOpenBeginTime:
            return mOpenBeginTime;
        case key::kInputOpenedTime:
            return mOpenedTime;
        case key::kTracksKnownTime:
            return mTracksKnownTime;
        case key::kFirstVideoPacketReadTime:
        case key::kFirstVideoPacketTime:
            return mVideo.firstPacketTime;
        case key::kFirstAudioPacketReadTime:
        case key::kFirstAudioPacketTime:
            return mAudio.firstPacketTime;
        case key::kFirstVideoPosition:
            return mVideo.firstPosition;
        case key::kFirstAudioPosition:
            return mAudio.firstPosition;
        case key::kFirstVideoPts:
            return mVideo.firstPts;
        case key::kFirstAudioPts:
            return mAudio.firstPts;
        case key::kSeekBegunTime:
            return mSeekBegunTime;
        case key::kSeekInputDoneTime:
        case key::kSeekCompletedTime:
            return mSeekDoneTime;
        case key::kSeekFirstPacketTime:
            return mSeekFirstPacketTime;
        case option::kLastVideoDemuxTime:
            return mVideo.stalls.lastStepTime();
        case option::kLastAudioDemuxTime:
            return mAudio.stalls.lastStepTime();
        default:
            return AVNode::getInt64Value(key, defaultValue);
    }
}

void* AVFormater::getPtrValue(uint32_t key) {
    // Null until the tracks are known, so a caller can't see a description that is half filled in.
    if (keyId(key) == key::kStreamInfo) return mIsPrepared ? &mStreamInfo : nullptr;
    if (keyId(key) != key::kMetaData) return AVNode::getPtrValue(key);
    // becomePrepared() writes the text on the reading thread under the same lock.
    std::lock_guard lock(mMutex);
    return lendText(mMetaData);
}

}  // namespace com::zq::qxm::player
