// The way in which a stream that nobody can trust is decoded, taken from its last four bytes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

class CHOICES {
public:
    static constexpr size_t kSize = 4;

    explicit CHOICES(std::span<const uint8_t> stream) {
        int shift = 0;
        for (const uint32_t byte : stream.last(std::min(stream.size(), kSize)))
            mBits |= byte << shift, shift += 8;
    }

    // One of count; always 0 where the bytes are zero.
    uint32_t choose(uint32_t count) {
        const uint32_t choice = mBits % count;
        mBits /= count;
        return choice;
    }

private:
    uint32_t mBits = 0;
};
