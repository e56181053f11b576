// A segment of a playlist that is encrypted as a whole: AES-128 with chained blocks and padding (RFC 8216).
#pragma once

#include <array>

#include "engine/demux/ByteSource.h"
#include "engine/demux/LibraryObjects.h"

struct AVAES;

namespace com::zq::qxm::player {

class DecryptingSource final : public ByteSource {
public:
    static constexpr size_t kBlockSize = 16;
    using Block = std::array<uint8_t, kBlockSize>;

    // It begins at the file's position, and ends at `end`; 0 means that it ends with the file.
    DecryptingSource(std::unique_ptr<ByteSource> encrypted, const Block& key, const Block& iv, int64_t end);

    int64_t size() const override { return -1; }
    std::string url() const override { return mEncrypted->url(); }

private:
    int64_t readSome(std::span<uint8_t> out) override;
    int32_t seekTo(int64_t position) override;

    int32_t decryptMore();
    size_t readyBytes() const;

    const std::unique_ptr<ByteSource> mEncrypted;
    const int64_t mEnd;
    const std::unique_ptr<AVAES, LibraryDeleter<av_freep>> mCipher;
    Block mIv;
    std::vector<uint8_t> mPlain;  // not yet read; until the end its last block may be the padding
    bool mIsAtEnd = false;
};

}  // namespace com::zq::qxm::player
