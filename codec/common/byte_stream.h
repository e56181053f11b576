// The Annex B byte stream, which H.265 and H.266 have in common: start codes and emulation prevention.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

constexpr int kStartCodeSize = 3;

// The position of the next 00 00 01 at or after from, or end.
int find_start_code(const uint8_t* data, int from, int end);

// Walks through the NAL units of a packet. One that doesn't begin with a start code is a single unit.
class NAL_SPLITTER {
public:
    explicit NAL_SPLITTER(std::span<const uint8_t> packet);

    // A unit from its header on, without the zeros that follow it. Damaged data may leave it empty.
    std::optional<std::span<const uint8_t>> next();

private:
    std::span<const uint8_t> mRest;
    bool mHasStartCodes = false;
    bool mIsAtEnd = false;
};

// Copies a NAL unit's payload without its emulation prevention bytes and returns the size of the copy. For
// each byte left out, appends to escape_positions how many bytes of the copy precede it.
int unescape_payload(const uint8_t* payload, int size, uint8_t* rbsp, std::vector<int>* escape_positions);
