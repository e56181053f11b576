/*
 * Computes the digest incrementally: update() gathers bytes in a block of 64 and addBlock() mixes
 * each full block into the four words of state. hexDigest() pads and finishes a copy, so the
 * original can take more text.
 */
#include "runtime/kit/Md5.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace com::zq::plinthkit {

static_assert(std::endian::native == std::endian::little);  // words are copied as they lie in memory

void Md5::update(std::string_view text) {
    while (!text.empty()) {
        // The bytes waiting are those since the last full block, so mLength alone tells where to
        // go on. A block is mixed in as soon as it fills, which keeps fewer than 64 waiting.
        const size_t pending = mLength % mPending.size();
        const size_t n = text.copy(reinterpret_cast<char*>(&mPending[pending]), mPending.size() - pending);
        mLength += n;
        text.remove_prefix(n);
        if (pending + n == mPending.size()) addBlock();
    }
}

std::string Md5::hexDigest() const {
    Md5 end = *this;
    // One bit, zeros up to 8 bytes before the end of a block, the length in bits.
    std::string padding(1 + (119 - mLength % 64) % 64, '\0');
    // At length 55 the padding is 1 byte and 55 + 1 + 8 = 64; at 56 it is 64 bytes, and the end
    // moves to 128.
    padding[0] = '\x80';
    const uint64_t bits = mLength * 8;
    padding.append(reinterpret_cast<const char*>(&bits), sizeof bits);
    end.update(padding);

    // The lowest byte of each word comes first, and the high half of each byte.
    std::string digest;
    // The word 0x67452301 comes out as 01234567.
    for (uint32_t word : end.mState) {
        for (int shift : {4, 0, 12, 8, 20, 16, 28, 24}) digest += "0123456789abcdef"[word >> shift & 15];
    }
    return digest;
}

void Md5::addBlock() {
    static const auto kSines = [] {
        std::array<uint32_t, 64> sines;
        for (int i = 0; i < 64; ++i) sines[i] = static_cast<uint32_t>(std::fabs(std::sin(i + 1)) * 0x1p32);
        return sines;
    }();
    static constexpr int kRotations[4][4] = {
        {7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

    uint32_t words[16];
    std::memcpy(words, mPending.data(), sizeof words);
    // These are copies; the old state is still needed for the sums at the end.
    auto [a, b, c, d] = mState;
    for (int i = 0; i < 64; ++i) {
        uint32_t mix;
        int word;
        switch (i / 16) {
            case 0:
                mix = (b & c) | (~b & d);
                word = i;
                break;
            case 1:
                mix = (b & d) | (c & ~d);
                word = 5 * i + 1;
                break;
            case 2:
                mix = b ^ c ^ d;
                word = 3 * i + 5;
                break;
            default:
                mix = c ^ (b | ~d);
                word = 7 * i;
                break;
        }
        // Unsigned sums wrap at 32 bits, as the algorithm requires. The word index is reduced
        // here: step 17 gives 5 * 17 + 1 = 86, so word 6.
        const uint32_t sum = a + mix + words[word % 16] + kSines[i];
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, kRotations[i / 16][i % 4]);
    }
    mState = {mState[0] + a, mState[1] + b, mState[2] + c, mState[3] + d};
}

}  // namespace com::zq::plinthkit
