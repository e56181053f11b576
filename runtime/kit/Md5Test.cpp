/*
 * Compares digests with known values, for text given at once and in pieces.
 */
#include "runtime/kit/Md5.h"

#include <gtest/gtest.h>

namespace com::zq::plinthkit {
namespace {

TEST(Md5, MatchesKnownDigests) {
    // With 55 bytes the padding still fits into the block, with 56 and 63 it needs another, and 64
    // fill one exactly.
    const struct {
        std::string text;
        const char* digest;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72"},
        {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65"},
        {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218"},
        {std::string(63, 'a'), "b06521f39153d618550606be297466d5"},
        {std::string(64, 'a'), "014842d480b571495a4a0363793f7367"},
        {std::string(200, 'a'), "887f30b43b2867f4a9accceee7d16e6c"},
    };
    for (const auto& c : cases) {
        Md5 whole, pieces;
        whole.update(c.text);
        EXPECT_EQ(whole.hexDigest(), c.digest) << c.text;
        // Pieces of 60 cross block borders: the second one completes a block with 4 bytes and
        // leaves 56.
        for (size_t i = 0; i < c.text.size(); i += 60) {
            pieces.hexDigest();  // leaves the message open
            pieces.update(c.text.substr(i, 60));
        }
        EXPECT_EQ(pieces.hexDigest(), c.digest) << c.text;
    }
}

}  // namespace
}  // namespace com::zq::plinthkit
