#include "engine/demux/SegmentSource.h"

#include <algorithm>
#include <cmath>

#include "engine/demux/BoxSource.h"
#include "engine/demux/DecryptingSource.h"
#include "engine/demux/FFErrorMap.h"
#include "engine/demux/Mp4Source.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr int kMaxLostInARow = 3, kMoreAfterARetry = 6;
constexpr int kMaxIdleLoads = 100;    // then the stream counts as over
constexpr int kMaxLoadsForSound = 2;  // then its pictures go on
constexpr int kMaxSegmentsAtOnce = 30;
constexpr std::chrono::milliseconds kLaterPause{100};

}  // namespace

SegmentSource::SegmentSource(const InputContext& context, Playlist playlist, int64_t fromMs,
                             std::optional<double> picturesLeftMs)
    : mContext(context), mIsCounted(!picturesLeftMs), mPlaylist(std::move(playlist)) {
    // What is missing for good must not end each retry, or a seek.
    if (mPlaylist.isFinished || context.nextSegment != 0) mLostInARow = -kMoreAfterARetry;
    const auto count = static_cast<int64_t>(mPlaylist.segments.size());
    int64_t index = context.liveStartIndex;
    if (mPlaylist.isFinished) {
        double beginMs = 0;
        const auto endMs = [&] { return beginMs + mPlaylist.segments[index].durationMs; };
        for (index = 0; index + 1 < count && endMs() <= static_cast<double>(fromMs); ++index)
            beginMs = endMs();
        mBeginMs = std::llround(beginMs);
    } else if (index < 0) {
        index += count;
    }
    index = std::clamp<int64_t>(index, 0, std::max<int64_t>(count - 1, 0));
    if (!mPlaylist.isFinished && !picturesLeftMs) {
        index = std::max(index, mPlaylist.countPlayed(context));
    } else if (!mPlaylist.isFinished) {
        const auto durationMs = [&] { return mPlaylist.segments[index - 1].durationMs; };
        const auto takesMore = [&] { return index == count || *picturesLeftMs > durationMs() / 2; };
        for (index = count; index > 0 && takesMore(); --index) *picturesLeftMs -= durationMs();
    }
    mNumber = mPlaylist.firstNumber + index;
}

double SegmentSource::leftMs() const {
    double leftMs = 0;
    for (int64_t number = mNumber; number < mPlaylist.endNumber(); ++number)
        leftMs += mPlaylist.segments[number - mPlaylist.firstNumber].durationMs;
    return leftMs;
}

int64_t SegmentSource::readSome(std::span<uint8_t> out) {
    int64_t result = 0;
    for (; mLostInARow < kMaxLostInARow; mLostInARow += result < 0) {
        if (mContext.interrupter.isSet()) return AVERROR_EXIT;
        if (!mPart) {
            Playlist::Segment* segment = nullptr;
            result = findSegment(&segment);
            if (result != 0) continue;
            if (!segment || (mHasBegun && (segment->isDiscontinuous || needsHeader(*segment)))) {
                mHasBegun = false;
                mHeader.reset();
                return 0;
            }
            result = open(*segment);
            continue;
        }
        const auto wanted = std::min<int64_t>(std::ssize(out), mPartBytesLeft);
        result = wanted > 0 ? mPart->read(out.first(wanted)) : 0;
        if (result >= 0 && !mIsHeader) notePlace(result);
        if (result > 0) {
            mPartBytesLeft -= result;
            mHasBegun = true;
            return result;
        }
        mPart.reset();
    }
    mLostInARow = 0;
    return result;
}

// A segment begins to play when more of it comes than may end the one before. What can't be had now may be
// there for a retry.
void SegmentSource::notePlace(int64_t bytesRead) {
    constexpr int64_t kMayEndAnother = 8 * 1024;
    mPartBytesRead += bytesRead;
    if (bytesRead > 0) mLostInARow = 0;
    const bool hasBegun = mSegmentsOpened == 1 || bytesRead == 0 || mPartBytesRead > kMayEndAnother;
    if (hasBegun && mIsCounted && mContext.onSegment) mContext.onSegment(static_cast<int32_t>(mNumber));
}

int32_t SegmentSource::seekTo(int64_t /*position*/) { return error::kInvalidData; }

bool SegmentSource::needsHeader(const Playlist::Segment& segment) const {
    return segment.header && !(mHeader && mHeader->isSameFile(*segment.header));
}

// 0 or the error; null at the end, too.
int32_t SegmentSource::findSegment(Playlist::Segment** segment) {
    constexpr int64_t kToCome = 3;  // while the list grows: as much as is left when another one is begun
    for (int loads = 0; loads < (mIsCounted ? kMaxIdleLoads : kMaxLoadsForSound); ++loads) {
        if (mNumber < mPlaylist.firstNumber) {  // what lay between is gone, and perhaps a discontinuity
            mNumber = mPlaylist.firstNumber;
            if (!mPlaylist.segments.empty()) mPlaylist.segments.front().isDiscontinuous = true;
        }
        const bool isThere = mNumber < mPlaylist.endNumber();
        const bool isGrowing = !mPlaylist.isFinished && (isThere || loads == 0);
        if (mIsCounted && mContext.onPlaylist)
            mContext.onPlaylist(static_cast<int32_t>(mPlaylist.endNumber() + (isGrowing ? kToCome : 0)));
        if (isThere) {
            *segment = &mPlaylist.segments[mNumber - mPlaylist.firstNumber];
            return 0;
        }
        if (mPlaylist.isFinished) break;
        if (const int32_t result = reload()) return result;
    }
    return 0;
}

// Its header first, where that is another one.
int32_t SegmentSource::open(Playlist::Segment& segment) {
    segment.isDiscontinuous = false;  // it will follow its header
    mIsHeader = needsHeader(segment);
    if (mIsHeader) {
        const int32_t result = open(*segment.header);
        if (result == 0) mHeader = segment.header;
        return result;
    }
    // Segments of next to nothing would make us flood their server.
    if (++mSegmentsOpened > kMaxSegmentsAtOnce) mContext.interrupter.sleepFor(kLaterPause);
    ++mNumber;
    return open(segment.media);
}

int32_t SegmentSource::open(const Playlist::Part& part) {
    std::unique_ptr<ByteSource> source;
    if (const int32_t result = mPlaylist.open(part.address, mContext, &source)) return result;
    if (const int32_t result = source->seek(part.begin)) return result;
    if (part.key) {
        std::unique_ptr<ByteSource> keySource;
        DecryptingSource::Block key = {};
        if (const int32_t result = mPlaylist.open(*part.key, mContext, &keySource)) return result;
        if (const int64_t count = keySource->readFully(key); count < std::ssize(key))
            return count < 0 ? static_cast<int32_t>(count) : int32_t{error::kDamagedStream};
        const int64_t end = part.size >= 0 ? part.begin + part.size : 0;
        source = std::make_unique<DecryptingSource>(std::move(source), key, part.iv, end);
    }
    mPartBytesLeft = part.size >= 0 && !part.key ? part.size : INT64_MAX;
    mPartBytesRead = 0;
    mPart = Mp4Source::isIn(*source) ? std::make_unique<BoxSource>(std::move(source)) : std::move(source);
    return 0;
}

bool SegmentSource::isReady() {
    const auto isThere = [this] { return mNumber < mPlaylist.endNumber() || mPlaylist.isFinished; };
    if (isThere()) return true;
    if (Clock::now() < nextLoadTime()) return false;
    if (reload() != 0) return true;
    constexpr int64_t kInTime = 2;  // the pictures being played may be past what is older
    mNumber = std::max(mNumber, mPlaylist.endNumber() - kInTime);
    return isThere();
}

SegmentSource::Clock::time_point SegmentSource::nextLoadTime() const {
    using std::chrono::milliseconds;
    // The least keeps a server with empty segments from being flooded, the most is for times that make no
    // sense.
    constexpr milliseconds kLeast{500}, kMost{10'000};
    const bool hasSegments = !mPlaylist.segments.empty();
    const double pauseMs = !mHasBroughtNews ? mPlaylist.targetMs / 2
                           : hasSegments    ? mPlaylist.segments.back().durationMs
                                            : mPlaylist.targetMs;
    return mLoadedTime + std::clamp(milliseconds(std::llround(pauseMs)), kLeast, kMost);
}

int32_t SegmentSource::reload() {
    mContext.interrupter.sleepFor(
        std::chrono::ceil<std::chrono::milliseconds>(nextLoadTime() - Clock::now()));
    if (mContext.interrupter.isSet()) return AVERROR_EXIT;

    mLoadedTime = Clock::now();
    mHasBroughtNews = false;
    std::unique_ptr<ByteSource> source;
    Playlist next;
    if (const int32_t result = ByteSource::open(mPlaylist.url, mContext, &source)) return result;
    if (const int32_t result = Playlist::read(*source, &next)) return result;
    if (!next.variants.empty()) return error::kInvalidData;
    const auto number = static_cast<int32_t>(mNumber);
    if (!next.isFinished && !next.reaches(number)) next = next.askAgain(mContext);
    mLoadedTime = Clock::now();
    mHasBroughtNews = next.endNumber() != mPlaylist.endNumber();
    // The publisher has started again, and the number that was to come next may be hours away. Where a server
    // is only behind the others, most of the list is there.
    const bool isBehind =
        next.endNumber() > mPlaylist.firstNumber && 2 * next.segments.size() > mPlaylist.segments.size();
    if (!next.segments.empty() && !next.reaches(number) && !isBehind) {
        mNumber = next.firstNumber;
        next.segments.front().isDiscontinuous = true;
    }
    mPlaylist = std::move(next);
    return 0;
}

}  // namespace com::zq::qxm::player
