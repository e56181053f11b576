// A segment of MP4 boxes. Each is whole, even if the server has cut the segment short.
#pragma once

#include "engine/demux/ByteSource.h"

namespace com::zq::qxm::player {

// The library would take the next segment for the rest of a box that was cut, and never find a box again. So
// media is filled up with zeros, and tables are left out.
class BoxSource final : public ByteSource {
public:
    explicit BoxSource(std::unique_ptr<ByteSource> file) : mFile(std::move(file)) {}

    int64_t size() const override { return -1; }
    std::string url() const override { return mFile->url(); }

private:
    int64_t readSome(std::span<uint8_t> out) override;
    int32_t seekTo(int64_t position) override;
    int64_t enterBox();

    const std::unique_ptr<ByteSource> mFile;
    int64_t mBoxLeft = 0;
    bool mIsCut = false;
};

}  // namespace com::zq::qxm::player
