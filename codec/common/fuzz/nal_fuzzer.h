// What the fuzz target has to know of a codec. Each fuzz program defines kFuzzedCodec.
#pragma once

#include <cstdint>
#include <span>

// A unit is the two bytes of a NAL unit's header and its payload without emulation prevention.
struct FUZZED_CODEC {
    int type_byte, type_shift, type_bits;  // where nal_unit_type lies in the header
    int type_count;                        // the types from here on are of no interest
    bool (*is_parameter_set)(int type);
    // The luma samples of the pictures that a unit announces, or 0.
    int64_t (*picture_size)(int type, std::span<const uint8_t> payload);
    // Decodes a stream whose last four bytes choose the way.
    void (*drive)(std::span<const uint8_t> stream);
};

extern const FUZZED_CODEC kFuzzedCodec;
