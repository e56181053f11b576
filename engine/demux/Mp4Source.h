// An MP4 file from a server, whose tables are checked before the media library reads them. The library takes
// memory and time for all that they claim, and a few bytes can claim millions of samples.
#pragma once

#include <map>
#include <optional>

#include "engine/demux/ByteReader.h"
#include "engine/demux/ByteSource.h"

namespace com::zq::qxm::player {

// Counts the records that the library keeps for good: of samples, fragments and encryption.
class Mp4Claims {
public:
    // Of a box of that size, which may have been cut. False when a table claims more than its bytes can hold,
    // or all boxes together claim too much. What only looks like a table loses its name.
    bool accept(std::span<uint8_t> box, uint64_t wholeSize);

private:
    struct Track {
        int64_t samples = 0, chunks = 0, samplesPerChunk = 0, edits = 0;
        bool hasSound = false, hasOther = false;
        bool isPcm = true, mayBePcm = false;  // as far as all its times tell, or some

        int64_t records() const;
    };

    void countRecords(std::string_view name, ByteReader body);
    bool acceptTable(std::string_view name, uint64_t size, ByteReader body);

    Track mTrack;  // the last one
    int64_t mTracks = 0;
    int64_t mRecords = 0;  // without those of the last track
};

class Mp4Source final : public ByteSource {
public:
    explicit Mp4Source(std::unique_ptr<ByteSource> file) : mFile(std::move(file)) {}

    static bool isIn(ByteSource& source);

    int64_t size() const override { return mFile->size(); }
    std::string url() const override { return mFile->url(); }

private:
    int64_t readSome(std::span<uint8_t> out) override;
    int32_t seekTo(int64_t position) override;
    int64_t enterBox();
    void noteBox();
    void noteFragments();
    int64_t lastNumber();
    int64_t nextBox(int64_t position) const;

    const std::unique_ptr<ByteSource> mFile;
    Mp4Claims mClaims;
    std::map<int64_t, int64_t> mBoxes;   // begin and end of each row that was entered, or is to come
    std::vector<int64_t> mFragments;     // that indexes tell of, until one of them counts
    bool mIsIndexed = false;             // one does
    std::optional<int64_t> mLastNumber;  // in the file
    int64_t mNext = 0;                   // the position that readSome goes on with
    int64_t mBoxEnd = 0;                 // of the box that it lies in
    int32_t mRefusal = 0;                // of that box
    std::vector<uint8_t> mTables;        // that box, unless it is media; the file is behind it then
};

}  // namespace com::zq::qxm::player
