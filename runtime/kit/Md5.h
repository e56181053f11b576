// The MD5 digest of RFC 1321 as a hexadecimal text.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/export.h"

namespace com::zq::plinthkit {

class ORVANE_EXPORT Md5 {
public:
    void update(std::string_view text);
    // Of all text so far; more may follow.
    std::string hexDigest() const;

private:
    void addBlock();

    std::array<uint32_t, 4> mState = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
    std::array<uint8_t, 64> mPending = {};
    uint64_t mLength = 0;  // in bytes
};

}  // namespace com::zq::plinthkit
