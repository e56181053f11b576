/*
 * Follows a video frame by its pts through three calls and measures each against the time at which
 * the sender stamped it. The packet opens an entry, the SEI message adds the stamp, and rendering
 * turns the entry into a sample, so the calls for a frame have to come in this order. The averages
 * are taken from the newest samples. One mutex guards it all, as the calls may come from different
 * threads.
 */
#include "report/TesselFrameDelayMetrics.h"

#include <algorithm>
#include <cassert>
#include <cinttypes>
#include <ranges>

#include "core/base/TesselLogLine.h"
#include "core/json/TesselJSON.h"
#include "module/net/TesselNTPClient.h"
#include "module/quality/TesselSeiText.h"
#include "platform/lock_check.h"

namespace tesselplayer::module {

namespace {

constexpr size_t kMaxFrames = 300;
constexpr int64_t kSenderTimeSeiType = 100;
// A stamp further ahead than this (some 70 years) is no time. Leaving it out keeps the sums within 64 bits.
constexpr int64_t kMaxLeadMs = int64_t{1} << 41;

}  // namespace

void TesselFrameDelayMetrics::setMaxSampleCount(int32_t count) {
    std::lock_guard lock(mMutex);
    if (count > 0) mMaxSampleCount = count;
}

void TesselFrameDelayMetrics::setWindowMs(int32_t windowMs) {
    std::lock_guard lock(mMutex);
    if (windowMs > 0) mWindowMs = windowMs;
}

// Searches from the newest frame, so of two packets with the same pts the later one is found. The
// pointer is good only while the lock is held and the frame is in the list.
TesselFrameDelayMetrics::Frame* TesselFrameDelayMetrics::find_l(int64_t pts) {
    assert(platform::isHeld(mMutex));
    const auto frame = std::ranges::find(mFrames.rbegin(), mFrames.rend(), pts, &Frame::pts);
    return frame == mFrames.rend() ? nullptr : &*frame;
}

void TesselFrameDelayMetrics::onPacketDidReceive(int64_t pts, int64_t nowMs) {
    std::lock_guard lock(mMutex);
    mFrames.push_back({.pts = pts, .receiveTimeMs = nowMs});
    // Rendering doesn't remove a frame, so this limit alone bounds the list during play.
    if (mFrames.size() > kMaxFrames) mFrames.pop_front();
}

void TesselFrameDelayMetrics::onSeiDataParsed(int64_t pts, int64_t type, const std::string& content,
                                              int64_t nowMs) {
    if (type != kSenderTimeSeiType) return;
    const base::TesselJSONObject sei(seiJson(content));
    if (!sei.has("pts")) return;
    const int64_t senderTimeMs = sei.optLong("pts", 0);
    TESSEL_LOGD(this, "pts:%" PRId64 ", sei_pts:%" PRId64 ", stream_delay:%" PRId64, pts, senderTimeMs,
                sei.optLong("stream_delay", 0));
    if (senderTimeMs > nowMs + kMaxLeadMs) return;

    std::lock_guard lock(mMutex);
    if (Frame* frame = find_l(pts)) {
        frame->senderTimeMs = senderTimeMs;
        frame->seiParseTimeMs = nowMs;
    }
}

void TesselFrameDelayMetrics::onFrameWillRender(int64_t pts, int64_t nowMs) {
    std::unique_lock lock(mMutex);
    if (const int64_t lastPts = std::exchange(mLastRenderPts, pts); lastPts != -1 && pts < lastPts) {
        // reset() takes the same mutex, which can't be locked twice by one thread. The frame that
        // went back is forgotten with the rest and gives no sample.
        lock.unlock();
        TESSEL_LOGW(this, "render pts rollback pts:%" PRId64 " last_pts:%" PRId64 ", do reset", pts, lastPts);
        return reset();
    }
    const Frame* frame = find_l(pts);
    // A stamp of 0 means that no SEI message was matched to the frame; negative stamps are dropped
    // here too.
    if (!frame || frame->senderTimeMs <= 0) return;

    // With an offset of 200, a stamp of 10000 is 9800 by our clock, and a frame shown at 10050 is
    // 250 ms late.
    const int64_t sentMs = frame->senderTimeMs - TesselNTPClient::getInstance().getOffset();  // by our clock
    mSamples.push_back(
        {nowMs, {frame->receiveTimeMs - sentMs, frame->seiParseTimeMs - sentMs, nowMs - sentMs}});
    // The sample just added is within both limits, which are at least 1, so the list can't run
    // empty here.
    while (std::ssize(mSamples) > mMaxSampleCount || mSamples.front().timeMs < nowMs - mWindowMs)
        mSamples.pop_front();
}

int32_t TesselFrameDelayMetrics::getAverageDelay(Delays& average, int64_t nowMs) const {
    std::lock_guard lock(mMutex);
    Delays sum;
    int32_t count = 0;
    for (const Sample& sample : std::views::reverse(mSamples)) {
        // Checked again, since samples age after the last frame and the limits may have been
        // lowered.
        if (count == mMaxSampleCount || sample.timeMs < nowMs - mWindowMs) break;
        sum.receiveMs += sample.delays.receiveMs;
        sum.seiParseMs += sample.delays.seiParseMs;
        sum.renderMs += sample.delays.renderMs;
        ++count;
    }
    average = count == 0 ? sum : Delays{sum.receiveMs / count, sum.seiParseMs / count, sum.renderMs / count};
    return count;
}

void TesselFrameDelayMetrics::reset() {
    std::lock_guard lock(mMutex);
    mLastRenderPts = -1;
    mFrames.clear();
    mSamples.clear();
}

}  // namespace tesselplayer::module
