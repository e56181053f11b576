/*
 * Hands a segment on box by box. readSome() has enterBox() look at the next header, then gives out
 * no more bytes than that box has left. If the file ends or fails inside a box, zeros complete it,
 * and enterBox() then reports the end.
 */
#include "engine/demux/BoxSource.h"

#include <algorithm>

#include "engine/demux/ByteReader.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMaxBoxBytes = 24 << 20;

}  // namespace

int64_t BoxSource::readSome(std::span<uint8_t> out) {
    if (mBoxLeft == 0)
        if (const int64_t result = enterBox(); result <= 0) return result;
    const std::span<uint8_t> wanted = out.first(std::min<int64_t>(std::ssize(out), mBoxLeft));
    int64_t count = mIsCut ? 0 : mFile->read(wanted);
    if (count <= 0) {
        // Only a box within the limit is filled up; for a longer one the end or error is passed
        // on. A 1000-byte box cut after 600 bytes gets 400 zeros.
        if (mBoxLeft > kMaxBoxBytes) return count;
        mIsCut = true;
        std::ranges::fill(wanted, 0);
        count = std::ssize(wanted);
    }
    mBoxLeft -= count;
    return count;
}

// Positive, or as read().
int64_t BoxSource::enterBox() {
    constexpr int64_t kHeaderSize = 8;
    uint8_t start[kHeaderSize] = {};
    if (mIsCut) return 0;
    if (const int64_t count = mFile->peek(start); count <= 0) return count;
    ByteReader header{Bytes(start)};
    const int64_t size = header.u32();
    if (size >= kHeaderSize && size <= kMaxBoxBytes && asText(header.rest()) != "mdat") {
        std::vector<uint8_t> tables(size);
        // A short count becomes 0, the end, while an error keeps its negative code.
        if (const int64_t count = mFile->peek(tables); count < size) return std::min<int64_t>(count, 0);
    }
    return mBoxLeft = size < kHeaderSize ? INT64_MAX : size;  // to the end, or very long
}

int32_t BoxSource::seekTo(int64_t /*position*/) { return error::kInvalidData; }

}  // namespace com::zq::qxm::player
