/*
 * Passes a file on part by part, where a part is a tag, a frame of AAC or all the rest. Whenever
 * mPartLeft is 0, readSome() has enterPart() peek at the next bytes and set the length of what
 * begins there. Tags are zeroed, not cut out, so positions stay those of the file, and size and
 * seeks go straight to it. A seek drops the current part, and the next read looks afresh.
 */
#include "engine/demux/SoundSource.h"

#include <algorithm>

#include "engine/demux/ByteReader.h"

namespace com::zq::qxm::player {

namespace {

constexpr size_t kTagHeaderSize = 10, kFrameHeaderSize = 7;

bool isTag(Bytes bytes) { return asText(bytes).starts_with("ID3"); }
bool isAacFrame(Bytes bytes) { return bytes[0] == 0xFF && (bytes[1] & 0xF6) == 0xF0; }

}  // namespace

bool SoundSource::isIn(ByteSource& source) {
    uint8_t start[kTagHeaderSize] = {};
    return source.peek(start) > 0 && (isTag(start) || isAacFrame(start));
}

int64_t SoundSource::readSome(std::span<uint8_t> out) {
    if (mPartLeft == 0)
        if (const int64_t result = enterPart(); result <= 0) return result;
    // A read stops where the tag's header ends, so that the header passes unchanged and only the
    // bytes after it are zeroed.
    const int64_t step = mHeaderLeft > 0 ? mHeaderLeft : mPartLeft;
    const int64_t count = mFile->read(out.first(std::min<int64_t>(step, std::ssize(out))));
    if (count <= 0) return count;
    if (mPart == Part::kTag && mHeaderLeft == 0) std::ranges::fill(out.first(count), 0);
    mHeaderLeft -= std::min(count, mHeaderLeft);
    mPartLeft -= count;
    return count;
}

// Positive, or as read().
int64_t SoundSource::enterPart() {
    uint8_t start[kTagHeaderSize] = {};
    const int64_t count = mFile->peek(start);
    if (count <= 0) return count;
    mHeaderLeft = 0;
    if (isTag(start)) {
        mPart = Part::kTag;
        mHeaderLeft = mPartLeft = kTagHeaderSize;
        constexpr size_t kSizeAt = 6;  // four times seven bits
        int64_t size = 0;
        // The bytes 0, 0, 2, 1 give 2 << 7 | 1 = 257, and with its header the part has 267 bytes.
        for (size_t i = kSizeAt; i < kTagHeaderSize; ++i) size = size << 7 | (start[i] & 0x7F);
        mPartLeft += size;
    } else if (isAacFrame(start)) {
        mPart = Part::kFrame;
        // Thirteen bits across three bytes, header included: 0x80, 0x2E, 0x7F give 46 << 3 | 3 =
        // 371. The minimum keeps a length of 0 from making a part without bytes.
        const int64_t size = (start[3] & 3) << 11 | start[4] << 3 | start[5] >> 5;
        mPartLeft = std::max<int64_t>(size, kFrameHeaderSize);
    } else if (mPart == Part::kFrame) {
        mPartLeft = 1;  // the library, too, looks for the next frame byte by byte
    } else {
        mPart = Part::kRest;
        mPartLeft = INT64_MAX;
    }
    return 1;
}

int32_t SoundSource::seekTo(int64_t position) {
    mPartLeft = mHeaderLeft = 0;
    return mFile->seek(position);
}

}  // namespace com::zq::qxm::player
