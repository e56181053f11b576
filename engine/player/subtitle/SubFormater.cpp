/*
 * Loads subtitle tracks whole into memory and hands the host the cue that is due at the playback
 * position. open() turns the JSON list into tracks; process() then loads the first one and loops:
 * it takes in added tracks, switches if another is requested, renders, and sleeps until the next
 * change. The setters and write() only leave requests in flags and strings and wake that loop,
 * which does the loading and rendering. Strings shared between the two sides are guarded by
 * mMutex.
 */
#include "engine/player/subtitle/SubFormater.h"

#include <cstring>

#include "engine/player/JsonText.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sub_formater";

constexpr int64_t kLongestSleepMs = 300;  // the clock may be set, or stand, meanwhile
constexpr int64_t kDefaultDurationMs = 1000;
// Keeps cue times within int32_t, to which render() casts them.
constexpr int64_t kLongestTimeMs = INT32_MAX;
constexpr int32_t kDefaultProtectionMs = 100;
constexpr int64_t kMaxTrackBytes = 16 << 20;  // an endless file is no subtitle track

std::atomic<int64_t> lastProtectedStepMs{0};  // of all players

}  // namespace

SubFormater::SubFormater(const NodeContext& context)
    : AVNode(node::kSubtitleSource, kSubStream, "subtitle", context),
      mSubStream(makeStrong<SubStream>(node::kSubtitleSource)) {
    mSubStream->setNotifyer(static_cast<AVSource*>(this));
}

int32_t SubFormater::createPads() {
    createInputPad(kVideo);
    return 0;
}

int32_t SubFormater::linkTargetResponder(const Strong<AVStreamResponder>& basePlayer) {
    if (basePlayer) {
        AVStreamPad::linkPads(basePlayer->findOutputPad(kVideo, pad_index::kBasePlayerToSubtitles, true),
                              mUpstreamPad);
    }
    return 0;
}

int32_t SubFormater::open() {
    AVNode::open();
    std::unique_lock lock(mMutex);
    // Copied under the lock, as setFloatValue() may replace the list, so that parsing runs without
    // it.
    const std::string list = mTrackList;
    lock.unlock();

    mTracks.clear();
    // It points at an element of mTracks, which has just been cleared.
    mShownTrack = nullptr;
    const Json::Value root = parseJson(list);
    if (root.isNull()) {
        AV_NODE_ERROR("%s", list.empty() ? "set url error.path is null" : "set url error.path len is zore.");
        return -1;
    }
    if (!root.isObject() || !root["list"].isArray()) {
        AV_NODE_ERROR("subtitle list not a array structure");
        return -1;
    }
    // Elements that can't be parsed are skipped; open() fails only if none is left.
    for (const Json::Value& element : root["list"]) pushBackSubtitleObject(element);
    if (mTracks.empty()) AV_LOGI(this, "subtitle: valied sub info count is 0, end");
    return mTracks.empty() ? -1 : 0;
}

// The address stays out of the log: it may carry credentials.
bool SubFormater::pushBackSubtitleObject(const Json::Value& object) {
    std::optional<SubtitleTrack> track = SubtitleTrack::parse(object);
    if (!track) {
        AV_LOGW(this, "subtitle: sub info result parse failed");
        return false;
    }
    AV_LOGW(this, "subtitle: sub id: %ld, language_id: %ld, langauge: %s, format: %s", track->subId,
            track->languageId, track->language.c_str(), track->format.c_str());
    mTracks.push_back(std::move(*track));
    return true;
}

int32_t SubFormater::start() {
    if (isRunning()) return 0;
    mPaused = false;
    // Makes the first step send its cue even if it is the one that was shown last.
    mRenderAgain = true;
    mSubStream->start();
    return AVNode::start();
}

void SubFormater::interrupt() {
    // The stream is stopped as well as the loop woken, since the loop may be inside a read during
    // load().
    mSubStream->stop();
    wakeUp();
}

int32_t SubFormater::write(AVBuffer* buffer) {
    switch (packCode(*buffer)) {
        case pack::kSeek:
            // After a seek the same cue may be due again, and render() would otherwise take it for
            // already sent. The flag also lets one step render while paused.
            mRenderAgain = true;
            break;
        case pack::kSwitchStream:
            switchSubtitle(buffer->getIntValue(key::kSwitchStreamType, -1));
            break;
        case pack::kPause:
            mPaused = true;
            break;
        case pack::kResume:
            mPaused = false;
            break;
    }
    wakeUp();
    return AVNode::write(buffer);
}

// Takes text, in spite of its name: the bytes up to the first NUL or to size, so data needn't be
// terminated. Null or empty data is refused.
int SubFormater::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (!data || size == 0) return -1;
    const auto* characters = static_cast<const char*>(data);
    const std::string text(characters, strnlen(characters, size));
    std::lock_guard lock(mMutex);
    switch (keyId(key)) {
        case key::kSubtitlePath:
            mTrackList = text;
            return 0;
        case key::kAdditionalSubtitle:
            // Only queued here; processAdditionInfo() parses it in the loop, which walks mTracks
            // without a lock.
            mAdditions.push_back(text);
            wakeUp();
            return 0;
        default:
            return -1;
    }
}

int SubFormater::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kSubtitleEnabled:
            mShowing = value != 0;
            mRenderAgain = true;
            wakeUp();
            return 0;
        case key::kSubtitleId:
            switchSubtitle(value);
            return 0;
        case key::kRadioMode:
            return 0;
        default:
            return -1;
    }
}

int64_t SubFormater::getInt64Value(uint32_t key, int64_t defaultValue) {
    switch (keyId(key)) {
        case key::kSubtitleBytes:
            return mLoadedBytes;
        case key::kSubtitleLoadedTime:
            return mLoadedTimeMs;
        default:
            return AVNode::getInt64Value(key, defaultValue);
    }
}

int SubFormater::getStringValue(uint32_t key, Strong<RefStr>* out) {
    if (keyId(key) != key::kSubtitleFormat) return AVNode::getStringValue(key, out);
    std::lock_guard lock(mMutex);
    *out = makeStrong<RefStr>(mFormat);
    return 0;
}

void SubFormater::switchSubtitle(int32_t subId) {
    AV_LOGI(this, "switchSubtitle,subId:%d", subId);
    // Just a request: the loop loads the track in its next step, and of several requests made
    // before that the last one counts.
    mRequestedSubId = subId;
    wakeUp();
}

AVSubtitleCallback* SubFormater::callback() const {
    return static_cast<AVSubtitleCallback*>(mPanel->getPtrValue(key::kSubtitleCallback));
}

int SubFormater::process() {
    while (isRunning() && !mShowing && panelInt(option::kSubtitleLazyLoading) != 0) waitForWake();
    // If the first track can't be loaded, the loop below is never entered.
    const bool loaded = isRunning() && loadFirstTrack();
    while (loaded && isRunning()) {
        protectCpu();
        if (!mShowing) {
            waitForWake();
            continue;
        }
        processAdditionInfo();
        checkSubNeedLoad();
        // While paused nothing is rendered unless it was asked for. Otherwise a change due in 120
        // ms gives a sleep of 120, one due in 2000 a sleep of 300, after which the position is
        // read anew.
        waitForWake(mPaused && !mRenderAgain ? kLongestSleepMs : std::min(rendering(), kLongestSleepMs));
    }
    // The loop ends only when the node stops, so a node still running here is one whose first
    // track failed.
    if (isRunning()) setState(kEnded);
    AV_LOGI(this, " --------------------->end subtitle process.<---------------------");
    return 0;
}

// Spaces out the steps of all players together. With a distance of 100, a step at 1030 after one
// at 1000 sleeps for 70 ms. The time stored is that of the step before its sleep.
void SubFormater::protectCpu() {
    if (configInt(option::kSubtitleCpuProtection) == 0) return;
    const int64_t nowMs = av_gettime_ms();
    const int64_t sinceMs = nowMs - lastProtectedStepMs.exchange(nowMs);
    const int64_t distanceMs = configInt(option::kSubtitleCpuProtectionMs, kDefaultProtectionMs);
    if (sinceMs < distanceMs) mSleep.sleep(distanceMs - sinceMs, this);
}

void SubFormater::processAdditionInfo() {
    std::unique_lock lock(mMutex);
    // Taken out in one go, so that parsing runs without the lock and texts added meanwhile wait
    // for the next step.
    const std::vector<std::string> additions = std::exchange(mAdditions, {});
    lock.unlock();
    for (const std::string& text : additions) {
        if (pushBackSubtitleObject(parseJson(text))) {
            // An added track is requested at once; of several the last valid one wins.
            mRequestedSubId = static_cast<int32_t>(mTracks.back().subId);
        } else {
            AV_NODE_ERROR("subtitle: parse and push back added sub info failed");
        }
    }
}

// An id that no track has changes nothing.
SubtitleTrack* SubFormater::requestedTrack() {
    const int32_t subId = mRequestedSubId;
    for (SubtitleTrack& track : mTracks) {
        if (static_cast<int32_t>(track.subId) == subId) return &track;
    }
    // Falls back to the shown track, or to the first while none is shown. Null only if there are
    // no tracks.
    return mShownTrack || mTracks.empty() ? mShownTrack : &mTracks.front();
}

bool SubFormater::loadFirstTrack() {
    processAdditionInfo();
    SubtitleTrack* track = requestedTrack();
    const int32_t code = track ? load(*track) : -1;
    if (code >= 0) {
        mShownTrack = track;
        mLoadedTimeMs = av_gettime_wallclock_ms();
    }
    if (AVSubtitleCallback* host = callback(); host && isRunning()) {
        AV_LOGI(this, "subtitle: onSubLoadFinished, code: %d", code);
        // front() is valid here, because load() returns 0 or more only for a track that has cues.
        host->onLoadFinished(code, code >= 0 ? track->cues.front().ptsMs : -1);
        host->onLoadEnd(code);
    }
    return code >= 0;
}

void SubFormater::checkSubNeedLoad() {
    SubtitleTrack* track = requestedTrack();
    if (track == mShownTrack) return;
    const int32_t code = load(*track);
    if (code >= 0) {
        mShownTrack = track;
        mRenderAgain = true;
    } else {
        AV_LOGI(this, "subtitle: sub switching failed!");
        auto failedId = static_cast<int32_t>(track->subId);  // unless the host has asked for another since
        // Puts the request back to the shown track, or each step would try the failed one again.
        // With 1 shown and 2 failed, 2 becomes 1, but a 3 that was requested meanwhile stays.
        mRequestedSubId.compare_exchange_strong(failedId, static_cast<int32_t>(mShownTrack->subId));
    }
    if (AVSubtitleCallback* host = callback(); host && isRunning()) {
        const auto subId = static_cast<int32_t>(mShownTrack->subId);
        AV_LOGI(this, "subtitle: onSubSwitchCompleted, code: %d, current subId: %d", code, subId);
        host->onSwitchCompleted(code, subId);
    }
}

// 0 when the track was loaded before, kEndOfTrack when it is now, else the error.
int32_t SubFormater::load(SubtitleTrack& track) {
    // Cues stay with their track, so switching back to it reads nothing.
    if (!track.cues.empty()) return 0;
    {
        std::lock_guard lock(mMutex);
        mFormat = track.format;
    }
    mSubStream->setFloatValue(key::kSubtitleUrl, track.url.data(), track.url.size());
    int32_t result = mSubStream->open();
    if (result < 0) AV_NODE_ERROR("Could not open input file of subtitle %ld, code:%d", track.subId, result);

    std::vector<SubtitleTrack::Cue> cues;
    int64_t bytes = 0;
    while (result >= 0 && result != SubStream::kEndOfTrack) {
        AVBuffer* packet = nullptr;
        result = mSubStream->read(&packet, 0);
        // A read may bring no packet without being the end. A packet that comes together with
        // kEndOfTrack is still kept, as the result is looked at only afterwards.
        if (!packet) continue;
        const auto* text = static_cast<const char*>(packet->data());
        const int64_t durationMs = packet->getInt64Value(key::kFrameDurationMs, kDefaultDurationMs);
        // A negative time becomes -1, which render() doesn't show.
        cues.push_back({std::clamp<int64_t>(packet->getInt64Value(key::kPts, 0), -1, kLongestTimeMs),
                        std::clamp<int64_t>(durationMs, 0, kLongestTimeMs),
                        text ? std::string(text, strnlen(text, packet->size())) : ""});
        bytes += packet->size();
        packet->release();
        // The records count as well as the text, so that endless cues without text reach the limit
        // too.
        if (bytes + static_cast<int64_t>(cues.size() * sizeof cues[0]) > kMaxTrackBytes) result = -1;
    }
    mSubStream->close();
    // A track that breaks off is discarded whole, and one without cues is an error. track.cues
    // stays empty then, so a later request reads it again.
    if (result < 0 || cues.empty()) {
        AV_LOGI(this, "subtitle: recive packet error, ret:%d!", result);
        return result < 0 ? result : -1;
    }
    AV_LOGI(this, "subtitle: load new language stream successed, size: %zu", cues.size());
    track.cues = std::move(cues);
    mLoadedBytes += bytes;
    return result;
}

// Shows what is due and returns the real time until that changes, at least 1 ms. At 5000, a cue
// from 4000 that lasts 3000 has 2000 left, which is 1000 at double speed. For a cue that is yet to
// come, the screen is cleared and the time until its start is returned.
int64_t SubFormater::rendering() {
    const int64_t nowMs = std::max(mUpstreamPad->getIntValue(key::kPosition, 0), 0);
    const SubtitleTrack::Cue* cue = mShownTrack->cueAt(nowMs);
    const bool isDue = cue && cue->ptsMs <= nowMs;
    render(isDue ? cue : nullptr);
    if (!cue) return kLongestSleepMs;
    const float speed = positiveOr(floatValue(*mPanel, key::kSpeed, 0), 1.f);
    const int64_t changeMs = cue->ptsMs + (isDue ? cue->durationMs : 0) - nowMs;
    return std::max<int64_t>(static_cast<int64_t>(static_cast<float>(changeMs) / speed), 1);
}

void SubFormater::render(const SubtitleTrack::Cue* cue) {
    // Both exchanges come before the host is looked up, so the request and the change of cue are
    // used up even without one.
    const bool again = mRenderAgain.exchange(false);
    const bool isNew = std::exchange(mShownCue, cue) != cue;
    AVSubtitleCallback* host = callback();
    if (!host) return;
    if (!cue) {
        // An empty screen is reported once, until a cue has been sent again.
        if (!std::exchange(mEmptySent, true)) host->onRender(0, {});
    } else if ((isNew || again) && cue->ptsMs >= 0) {
        mEmptySent = false;
        // The text pointer leads into the cue itself, which belongs to its track.
        host->onRender(0, {static_cast<int32_t>(cue->ptsMs), cue->text.c_str(), cue->durationMs});
    }
}

}  // namespace com::zq::qxm::player
