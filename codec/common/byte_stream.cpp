/*
 * Cuts packets into NAL units and strips emulation prevention, both with one search for two zeros
 * followed by a given byte. NAL_SPLITTER searches for 1 and returns views into the packet, which
 * must outlive them. unescape_payload() searches for 3 and copies the stretches between the
 * matches.
 */
#include "codec/common/byte_stream.h"

#include <algorithm>
#include <cstring>

namespace {

// The position of the next 00 00 last at or after from, or end.
int find_after_two_zeros(uint8_t last, const uint8_t* data, int from, int end) {
    // memchr is the fastest way over the long runs without a match.
    for (int i = from + 2; i < end; ++i) {
        const void* found = memchr(data + i, last, end - i);
        if (!found) return end;
        i = static_cast<int>(static_cast<const uint8_t*>(found) - data);
        // In 7 0 0 1 the search starts at index 2, finds the 1 at index 3 and returns 1. After a
        // miss the loop goes on behind the byte found.
        if (data[i - 1] == 0 && data[i - 2] == 0) return i - 2;
    }
    return end;
}

}  // namespace

int find_start_code(const uint8_t* data, int from, int end) {
    return find_after_two_zeros(1, data, from, end);
}

NAL_SPLITTER::NAL_SPLITTER(std::span<const uint8_t> packet) : mRest(packet) {
    const auto first = std::ranges::find_if(packet, [](uint8_t byte) { return byte != 0; });
    // Empty packets and those of zeros alone have no units at all.
    mIsAtEnd = first == packet.end();
    // At least two zeros and then a one, so longer start codes count too, while 0 1 9 remains a
    // single unit.
    mHasStartCodes = !mIsAtEnd && first - packet.begin() >= kStartCodeSize - 1 && *first == 1;
    if (mHasStartCodes) mRest = {first + 1, packet.end()};
}

std::optional<std::span<const uint8_t>> NAL_SPLITTER::next() {
    if (mIsAtEnd) return std::nullopt;
    const int size = static_cast<int>(mRest.size());
    const int end = mHasStartCodes ? find_start_code(mRest.data(), 0, size) : size;
    std::span<const uint8_t> unit = mRest.first(end);
    while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);
    // A start code as the last bytes leaves end below size, so one more call follows and returns
    // an empty unit.
    mIsAtEnd = end == size;
    if (!mIsAtEnd) mRest = mRest.subspan(end + kStartCodeSize);
    return unit;
}

// rbsp needs room for size bytes and must not overlap the payload, because of memcpy.
int unescape_payload(const uint8_t* payload, int size, uint8_t* rbsp, std::vector<int>* escape_positions) {
    int written = 0;
    for (int at = 0; at < size;) {
        const int escape = find_after_two_zeros(3, payload, at, size);
        // Includes the two zeros but not the 3. For 0 0 3 0 0 3 1 the counts are 2, 2 and 1, and
        // the positions 2 and 4.
        const int count = (escape < size ? escape + 2 : size) - at;
        memcpy(rbsp + written, payload + at, count);
        written += count;
        if (escape < size) escape_positions->push_back(written);
        // Steps over the 3. The next search starts behind it, so in 0 0 3 3 the second 3 is kept
        // as data.
        at += count + 1;
    }
    return written;
}
