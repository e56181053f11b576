// Sound without a container, whose ID3 tags are emptied on their way to the media library. Nobody reads them,
// and the library compares each of their entries with all others.
#pragma once

#include "engine/demux/ByteSource.h"

namespace com::zq::qxm::player {

class SoundSource final : public ByteSource {
public:
    explicit SoundSource(std::unique_ptr<ByteSource> file) : mFile(std::move(file)) {}

    static bool isIn(ByteSource& source);

    int64_t size() const override { return mFile->size(); }
    std::string url() const override { return mFile->url(); }

private:
    // Tags stand between the frames of AAC, and before everything else.
    enum class Part { kTag, kFrame, kRest };

    int64_t readSome(std::span<uint8_t> out) override;
    int32_t seekTo(int64_t position) override;
    int64_t enterPart();

    const std::unique_ptr<ByteSource> mFile;
    Part mPart = Part::kRest;
    int64_t mHeaderLeft = 0;  // of a tag
    int64_t mPartLeft = 0;
};

}  // namespace com::zq::qxm::player
