// Reads the syntax elements of parameter sets and headers and checks their ranges.
#pragma once

#include <bit>
#include <cstdint>

#include "codec/common/bit_reader.h"
#include "codec/vvc/api/log.h"

constexpr char kSyntaxTag[] = "hls_dec";

// Logs an element or a variable that is out of its range and returns VVRIX_FAULTY.
inline int vvrix_invalid_value(const char* name, int value) {
    return vvrix_fault(kSyntaxTag, "%s invalid: %d\n", name, value);
}

// A value out of range is logged and replaced by the lowest that is allowed, so that a parser can go on to
// its end and look at the result once.
class vvrix_syntax_reader : public RBSP_READER {
public:
    using RBSP_READER::RBSP_READER;

    void refuse(const char* name, int value) { mResult = vvrix_invalid_value(name, value); }
    int checked(const char* name, int64_t value, int min, int max) {
        if (value >= min && value <= max) return static_cast<int>(value);
        refuse(name, static_cast<int>(value));
        return min;
    }
    int ue_up_to(const char* name, int max) { return checked(name, ue(), 0, max); }
    // For an element that is coded as its value minus min.
    int ue_between(const char* name, int min, int max) {
        return checked(name, int64_t{ue()} + min, min, max);
    }
    int se_between(const char* name, int min, int max) { return checked(name, se(), min, max); }
    // One of count values, in as many bits as the largest takes.
    uint32_t index_among(int count) { return u(std::bit_width(static_cast<unsigned>(count - 1))); }
    void skip_ue(int count) {
        while (count-- > 0) ue();
    }

    int result() const { return mResult; }
    // The result after rbsp_trailing_bits() or byte_alignment(), which also fail beyond the payload's end.
    int finish(const char* structure) {
        return trailing_bits() ? mResult : vvrix_fault(kSyntaxTag, "invalid %s trailing bits\n", structure);
    }

private:
    int mResult = VVRIX_OK;
};
