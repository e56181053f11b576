/*
 * Passes an MP4 file on to the media library box by box. Media goes through unread, while any
 * other box is loaded whole into mTables, checked by Mp4Claims and then served from memory.
 * readSome stays within mBoxEnd and calls enterBox when it gets there. A refusal lasts until a
 * seek leaves the box. On seekable files mBoxes remembers where boxes lie, so that seekTo can tell
 * a position inside a known box from the start of a new one.
 */
#include "engine/demux/Mp4Source.h"

#include <algorithm>
#include <bit>

#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr int64_t kMaxRecords = 4'000'000;  // 14 hours of pictures and sound
constexpr int64_t kMaxTableBytes = 24 << 20;
constexpr size_t kNameSize = 4, kSizeSize = 4, kLongSizeSize = 8;

constexpr std::string_view kTopLevelNames[] = {"ftyp", "styp", "moov", "moof", "mdat", "sidx",
                                               "free", "skip", "wide", "uuid", "emsg", "prft",
                                               "mfra", "pnot", "udta", "junk"};

// Those that begin with their number of entries, and an entry's size. Then the others.
constexpr struct Table {
    std::string_view name;
    int64_t entrySize;
} kTables[] = {{"stts", 8}, {"ctts", 8},  {"stsc", 12}, {"stco", 4}, {"co64", 8}, {"stss", 4},
               {"stps", 4}, {"elst", 12}, {"keys", 8},  {"stsz", 0}, {"stz2", 0}, {"trun", 0},
               {"senc", 0}, {"saiz", 0},  {"sidx", 0},  {"tfra", 0}, {"cmov", 0}};
constexpr uint64_t kLeastTableSize = 16;
constexpr uint8_t kNoLetter = 0x7F;

}  // namespace

// With 100 chunks of 4096 samples, groups is 100 * (4096 / 1024 + 1) = 500. This replaces the
// count of samples only if all times fit plain sound and the track has no other kind of handler;
// in doubt the larger number counts.
int64_t Mp4Claims::Track::records() const {
    // The library keeps plain samples of sound in groups.
    constexpr int64_t kGroupSize = 1024;
    const int64_t groups = mayBePcm ? chunks * (samplesPerChunk / kGroupSize + 1) : 0;
    const int64_t records = isPcm && hasSound && !hasOther ? groups : std::max(samples, groups);
    // Each edit may name all of them again. Most files have one, and an empty one before it.
    return std::min(records, kMaxRecords + 1) * std::max<int64_t>(edits - 1, 1);
}

// Tries each byte as the begin of a name, with the four bytes before it as the size. What it
// overwrites is the caller's buffer, so the library reads the changed names.
bool Mp4Claims::accept(std::span<uint8_t> box, uint64_t wholeSize) {
    const std::string_view text = asText(box);
    for (size_t at = 0; at + kNameSize <= box.size(); ++at) {
        if (text[at] < 'c' || text[at] > 't') continue;  // no name begins so
        // Wherever it stands: the library finds them in boxes where nobody would look.
        const std::string_view name = text.substr(at, kNameSize);
        ByteReader body(box.subspan(at + kNameSize));
        uint64_t size = at >= kSizeSize ? ByteReader(box.subspan(at - kSizeSize)).u32() : 0;
        // A size of 1 means that a long one follows the name. Reading it also moves the body on to
        // the contents, where the checks expect it to begin.
        if (size == 1) size = body.number(kLongSizeSize);
        // Rather a word in the film's title. But the library might read a table there, so it shall see none.
        const bool canBeTable = size >= kLeastTableSize && size <= wholeSize + kSizeSize - at;
        if (!canBeTable && std::ranges::count(kTables, name, &Table::name) > 0) {
            std::fill_n(box.begin() + at, kNameSize, kNoLetter);
            continue;
        }
        if (name == "cmov") return false;                     // compressed, which would hide the others
        if (name == "sidx" && at != kSizeSize) return false;  // noteFragments wouldn't see it
        countRecords(name, body);
        // Both get their own copy of the reader and start at the same byte. The open track is
        // added to the sum here, as mRecords doesn't have it yet.
        if (!acceptTable(name, size, body) || mRecords + mTrack.records() > kMaxRecords) return false;
    }
    return true;
}

void Mp4Claims::countRecords(std::string_view name, ByteReader body) {
    const uint32_t versionAndFlags = body.u32();
    // A new track closes the one before: its records move to the sum, and its tables no longer mix
    // with the next one's.
    if (name == "trak") {
        mRecords += mTrack.records();
        mTrack = {};
        ++mTracks;
    } else if (name == "hdlr") {
        body.take(kNameSize);
        const std::string_view kind = asText(body.take(kNameSize));
        mTrack.hasSound |= kind == "soun";
        mTrack.hasOther |= kind == "vide" || kind == "subp" || kind == "clcp";
    } else if (name == "moof") {
        // One for the fragment and one for each track seen so far.
        mRecords += 1 + mTracks;
    } else if (name == "sidx") {
        // Two identifying words, then a time and an offset of 4 bytes each in version 0, of 8 in
        // version 1. The number of entries is the lower half of the next word.
        body.take(versionAndFlags >> 24 == 0 ? 16 : 24);
        mRecords += (body.u32() & 0xFFFF) * (1 + mTracks);
    } else if (name == "tfra") {
        body.take(8);
        mRecords += body.u32() * (1 + mTracks);
    } else if (name == "senc" || name == "saiz") {
        constexpr int64_t kEncryptionRecords = 4;  // one is that much larger
        // The lowest flag adds a type and its parameter, 8 bytes, before the default size of one
        // byte.
        if (name == "saiz") body.take(versionAndFlags & 1 ? 9 : 1);
        mRecords += body.u32() * kEncryptionRecords;
    }
}

// A name outside kTables keeps entryBits at 0, so it passes and nothing is noted. For the others,
// count entries must fit in the rest: 1000 of stts need 8000 bytes.
bool Mp4Claims::acceptTable(std::string_view name, uint64_t size, ByteReader body) {
    const uint32_t versionAndFlags = body.u32();
    const uint32_t sampleSize = name == "stsz" || name == "stz2" ? body.u32() : 0;
    const int64_t count = body.u32();
    int64_t entryBits = 0;
    for (const auto& table : kTables)
        if (name == table.name) entryBits = table.entrySize * 8;
    // If all samples share one size there is no list, and the count alone is noted.
    if (name == "stsz" && sampleSize == 0) entryBits = 32;
    if (name == "stz2") entryBits = sampleSize & 0xFF;
    // Each of these four flags gives every sample one more word. With 0x300 that is 2 * 32 bits,
    // so 100 samples need 800 bytes.
    if (name == "trun") entryBits = std::popcount(versionAndFlags & 0xF00) * 32;
    if (count * entryBits / 8 > std::ssize(body.rest())) return false;

    if (name == "trun" || name == "stsc") mRecords += count;
    // A table that comes twice in a track counts by its larger claim, not by the sum.
    if (name == "stsz" || name == "stz2") mTrack.samples = std::max(mTrack.samples, count);
    if (name == "stco" || name == "co64") mTrack.chunks = std::max(mTrack.chunks, count);
    if (name == "elst") {  // the library goes by the box's size
        // The subtraction can't wrap, as accept lets no table through whose size is below
        // kLeastTableSize.
        const uint64_t bytes = std::min<uint64_t>(size - 16, body.rest().size());
        mTrack.edits = std::max<int64_t>(mTrack.edits, bytes / (versionAndFlags >> 24 == 1 ? 20 : 12));
    }
    if (name == "stts") {
        body.take(4);
        const uint32_t duration = body.u32();
        mTrack.isPcm &= count == 1 && duration == 1;
        mTrack.mayBePcm |=
            count == 1 && (duration == 1 || duration > INT32_MAX);  // a negative one counts as 1
    }
    // Finds the largest chunk; the other two words of an entry don't matter. Past the limit it can
    // stop, since accept refuses the box then.
    for (int64_t i = 0; name == "stsc" && i < count && mRecords <= kMaxRecords; ++i) {
        body.take(4);
        mTrack.samplesPerChunk = std::max<int64_t>(mTrack.samplesPerChunk, body.u32());
        body.take(4);
    }
    return true;
}

bool Mp4Source::isIn(ByteSource& source) {
    uint8_t start[2 * kNameSize] = {};
    if (source.peek(start) < std::ssize(start)) return false;
    return std::ranges::count(kTopLevelNames, asText(start).substr(kNameSize)) > 0;
}

int64_t Mp4Source::readSome(std::span<uint8_t> out) {
    if (mRefusal != 0) return mRefusal;
    if (mNext == mBoxEnd)
        if (const int64_t result = enterBox(); result <= 0) return result;
    // Not past the box's end, so that the next header goes through enterBox.
    const auto wanted = std::min<int64_t>(std::ssize(out), mBoxEnd - mNext);
    int64_t count = wanted;
    if (mTables.empty())
        count = mFile->read(out.first(wanted));
    else
        std::copy_n(mTables.end() - (mBoxEnd - mNext), count, out.begin());
    // An error must not move the position back.
    mNext += std::max<int64_t>(count, 0);
    return count;
}

// Positive, or as read().
int64_t Mp4Source::enterBox() {
    mTables.clear();
    uint8_t start[16] = {};
    // Only peeked: the header is still to be passed on with media, or read into mTables.
    const int64_t count = mFile->peek(start);
    if (count <= 0) return count;
    ByteReader header{Bytes(start)};
    uint64_t size = header.u32();
    const std::string_view name = asText(header.take(kNameSize));
    if (size == 1) size = header.number(8);
    const bool isMedia = name == "mdat", isIndex = name == "sidx";
    // Size 0 means up to the file's end.
    if (size == 0 && isMedia) size = INT64_MAX;
    if (size < 2 * kNameSize) return 0;  // the library stops there, too
    if (isMedia) {
        // The size is limited to what is left below INT64_MAX, so adding mNext can't overflow.
        mBoxEnd = static_cast<int64_t>(std::min<uint64_t>(size, INT64_MAX - mNext)) + mNext;
        // If a fragment is known to begin amid the media, the box ends there for readSome, and the
        // fragment's tables get checked.
        mBoxEnd = std::min(mBoxEnd, nextBox(mNext));
    } else {
        // Before the resize, which would otherwise take whatever memory the header claims.
        if (size > kMaxTableBytes) return mRefusal = error::kInvalidData;
        mTables.resize(size);
        const int64_t filled = mFile->readFully(mTables);
        if (filled < 0) return filled;
        mTables.resize(filled);
        mBoxEnd = mNext + filled;
        // If the file ended early, a claim that doesn't fit may come from the missing bytes, so
        // the error is another one.
        const bool isCut = filled < static_cast<int64_t>(size);
        if (!mClaims.accept(mTables, size))
            return mRefusal = isCut ? error::kReceiveFailed : error::kInvalidData;
    }
    if (isSeekable()) noteBox();
    if (isSeekable() && isIndex) noteFragments();
    return 1;
}

// Boxes that touch become one row. With 0 to 100 known, a box from 100 to 250 makes it 0 to 250.
void Mp4Source::noteBox() {
    const auto next = mBoxes.upper_bound(mNext);
    const bool goesOn = next != mBoxes.begin() && std::prev(next)->second == mNext;
    (goesOn ? std::prev(next)->second : mBoxes[mNext]) = mBoxEnd;
}

// Once an index reaches to the file's end, or to a box there that tells its own size last, the library looks
// for boxes wherever any index says that a fragment begins, be it amid media. It passes over other indexes,
// which may be out of date.
void Mp4Source::noteFragments() {
    ByteReader index(mTables);
    const bool hasLongSize = index.u32() == 1;
    index.take(kNameSize + (hasLongSize ? kLongSizeSize : 0));
    const size_t timeSize = index.u32() >> 24 == 0 ? 4 : 8;
    index.take(8 + timeSize);
    // Offsets count from the end of the index. If that is 1000, with an offset of 0 and sizes of
    // 500 and 700, fragments begin at 1000 and 1500, and begin ends up at 2200.
    uint64_t begin = mBoxEnd + index.number(timeSize);
    for (uint32_t left = index.u32() & 0xFFFF; left > 0 && index.ok(); --left) {
        mFragments.push_back(static_cast<int64_t>(begin));
        begin += index.u32();
        index.take(8);
    }
    const int64_t left = size() - static_cast<int64_t>(begin);
    mIsIndexed = mIsIndexed || left == 0 || left == lastNumber();
    if (!mIsIndexed) return;
    // An empty row: it stops media there through nextBox, but has no end that seekTo could take
    // for a box already entered. A row that exists keeps its end.
    for (const int64_t fragment : mFragments) mBoxes.try_emplace(fragment, fragment);
    mFragments.clear();
}

int64_t Mp4Source::lastNumber() {
    if (mLastNumber) return *mLastNumber;
    uint8_t bytes[4] = {};
    const int64_t position = mFile->position();
    if (mFile->seek(size() - std::ssize(bytes)) == 0) mFile->readFully(bytes);
    // readSome goes on from the old position, behind the index.
    mFile->seek(position);
    return *(mLastNumber = ByteReader{Bytes(bytes)}.u32());
}

int64_t Mp4Source::nextBox(int64_t position) const {
    const auto next = mBoxes.upper_bound(position);
    return next != mBoxes.end() ? next->first : INT64_MAX;
}

int32_t Mp4Source::seekTo(int64_t position) {
    // The file stands behind the box in memory, so moving within it needs no seek. Its very end
    // counts too: the next read then enters the box that follows.
    if (!mTables.empty() && position <= mBoxEnd && position >= mBoxEnd - std::ssize(mTables)) {
        mNext = position;
        return 0;
    }
    mTables.clear();
    mRefusal = 0;
    // With both equal, the next read enters a box here, unless the position turns out below to lie
    // inside something.
    mNext = mBoxEnd = position;
    const int32_t result = mFile->seek(position);
    const auto next = mBoxes.upper_bound(position);
    const int64_t knownEnd = next != mBoxes.begin() ? std::prev(next)->second : -1;
    // With a row from 0 to 5000, a seek to 3000 reads on to 5000, or to a row that begins sooner.
    // At exactly 5000 nothing changes, and enterBox takes the next header.
    if (position < knownEnd)
        mBoxEnd = std::min(knownEnd, nextBox(position));
    else if (position > knownEnd && result == 0 && !isIn(*mFile))  // between the boxes that are known
        mBoxEnd = nextBox(position);
    return result;
}

}  // namespace com::zq::qxm::player
