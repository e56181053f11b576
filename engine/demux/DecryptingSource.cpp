/*
 * Decrypts AES in CBC mode as it is read. readSome() calls decryptMore() until plain bytes can be
 * given out; mPlain carries them between calls, and the updated mIv carries the chain from batch
 * to batch. The last block stays back until the end is known, because only then can its padding be
 * cut off.
 */
#include "engine/demux/DecryptingSource.h"

#include <algorithm>

#include "runtime/engine/AVNumbers.h"

extern "C" {
#include <libavutil/aes.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kBatchSize = 256 * DecryptingSource::kBlockSize;
constexpr int kKeyBits = 128, kDecrypt = 1;

}  // namespace

DecryptingSource::DecryptingSource(std::unique_ptr<ByteSource> encrypted, const Block& key, const Block& iv,
                                   int64_t end)
    : mEncrypted(std::move(encrypted)), mEnd(end > 0 ? end : INT64_MAX), mCipher(av_aes_alloc()), mIv(iv) {
    if (mCipher) av_aes_init(mCipher.get(), key.data(), kKeyBits, kDecrypt);
}

int64_t DecryptingSource::readSome(std::span<uint8_t> out) {
    while (readyBytes() == 0 && !mIsAtEnd)
        if (const int32_t result = decryptMore()) return result;
    const auto count = static_cast<int64_t>(std::min(out.size(), readyBytes()));
    std::copy_n(mPlain.begin(), count, out.begin());
    mPlain.erase(mPlain.begin(), mPlain.begin() + count);
    return count;
}

int32_t DecryptingSource::seekTo(int64_t /*position*/) { return error::kInvalidData; }

// Of 48 plain bytes 32 are ready before the end, and of 16 none; the minimum keeps an empty buffer
// from wrapping below 0.
size_t DecryptingSource::readyBytes() const {
    return mIsAtEnd ? mPlain.size() : mPlain.size() - std::min(mPlain.size(), kBlockSize);
}

int32_t DecryptingSource::decryptMore() {
    if (!mCipher) return AVERROR(ENOMEM);
    uint8_t batch[kBatchSize];
    const int64_t wanted = std::clamp<int64_t>(mEnd - mEncrypted->position(), 0, kBatchSize);
    const int64_t count = mEncrypted->readFully(std::span(batch).first(wanted));
    if (count < 0) return static_cast<int32_t>(count);
    if (count % kBlockSize != 0) return error::kDamagedStream;
    av_aes_crypt(mCipher.get(), batch, batch, static_cast<int>(count / kBlockSize), mIv.data(), kDecrypt);
    mPlain.insert(mPlain.end(), batch, batch + count);
    if (count > 0) return 0;

    // The last byte counts the padding. With a wrong key it is as good as random.
    if (mPlain.empty() || mPlain.back() == 0 || mPlain.back() > kBlockSize) return error::kDamagedStream;
    // readSome() asks for more only when nothing is ready, so just the one block kept back is
    // here: a last byte of 5 leaves 11.
    mPlain.erase(mPlain.end() - mPlain.back(), mPlain.end());
    mIsAtEnd = true;
    return 0;
}

}  // namespace com::zq::qxm::player
