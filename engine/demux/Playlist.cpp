#include "engine/demux/Playlist.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "engine/demux/ByteReader.h"
#include "engine/demux/ByteSource.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm::player {

namespace {

constexpr std::string_view kSignature = "#EXTM3U";
constexpr std::string_view kVariant = "#EXT-X-STREAM-INF:", kRendition = "#EXT-X-MEDIA:";
constexpr std::string_view kKey = "#EXT-X-KEY:", kHeader = "#EXT-X-MAP:";
constexpr std::string_view kSequence = "#EXT-X-MEDIA-SEQUENCE:", kRange = "#EXT-X-BYTERANGE:";
constexpr std::string_view kDuration = "#EXTINF:";

constexpr size_t kMaxPlaylistBytes = 4 << 20;
constexpr size_t kEntryBytes = 256;  // the library's record of a segment

// Takes the next line off the text.
std::string_view takeLine(std::string_view* text) {
    std::string_view line = text->substr(0, text->find('\n'));
    text->remove_prefix(std::min(line.size() + 1, text->size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return line;
}

bool isAddress(std::string_view line) { return !line.empty() && line.front() != '#'; }

std::string valueOf(std::string_view line, std::string_view tag) {
    return std::string(line.substr(tag.size()));
}

}  // namespace

PlaylistGuard::Verdict PlaylistGuard::judge(std::string_view playlist, size_t addressSize, Role role) {
    if (role == Role::kReload) {  // what it told before is forgotten
        mVariantsLeft = 0;
        mBytesLeft = kMaxKeptBytes;
    }
    size_t keySize = 0;
    bool hasSegments = false, hasVariants = false;
    while (!playlist.empty() && mVariantsLeft >= 0 && mBytesLeft >= 0) {
        const std::string_view line = takeLine(&playlist);
        hasSegments |= line.starts_with(kDuration);
        hasVariants |= line.starts_with(kVariant);
        mHasRenditions |= line.starts_with(kRendition);
        if (line.starts_with(kVariant) || line.starts_with(kRendition)) {
            --mVariantsLeft;
        } else if (line.starts_with(kKey)) {
            keySize = line.size() + addressSize;
        } else if (isAddress(line) || line.starts_with(kHeader)) {
            mBytesLeft -= static_cast<int64_t>(kEntryBytes + line.size() + addressSize + keySize);
        }
    }
    if (mVariantsLeft < 0 || mBytesLeft < 0) return Verdict::kTooMuch;
    // The library crashes when a rendition has no segments.
    const bool mayBeEmpty = role != Role::kNested || (hasVariants && !mHasRenditions);
    return hasSegments || mayBeEmpty ? Verdict::kAccept : Verdict::kRefuse;
}

bool isPlaylist(ByteSource& source) {
    uint8_t start[kSignature.size()] = {};
    return source.peek(start) > 0 && asText(start) == kSignature;
}

int32_t readPlaylist(ByteSource& source, std::string* text) {
    text->clear();
    uint8_t buffer[16 * 1024];
    for (;;) {
        const int64_t count = source.read(buffer);
        if (count <= 0) return static_cast<int32_t>(count);
        text->append(asText(Bytes(buffer, count)));
        if (text->size() > kMaxPlaylistBytes) return error::kInvalidData;
    }
}

PlaylistRest playlistFrom(std::string_view playlist, int64_t timeMs) {
    PlaylistRest rest;
    if (playlist.find(kDuration) == playlist.npos) return {std::string(playlist), INT64_MAX};
    std::string segment;  // the lines that tell of the next address alone
    double beginMs = 0, durationMs = 0;
    int64_t sequence = 0, rangeSize = -1, rangeBegin = 0;
    while (!playlist.empty()) {
        const std::string_view line = takeLine(&playlist);
        if (line.starts_with(kSequence)) {
            sequence = strtoll(valueOf(line, kSequence).c_str(), nullptr, 10);
        } else if (line.starts_with(kDuration)) {
            durationMs = std::max(strtod(valueOf(line, kDuration).c_str(), nullptr) * 1000, 0.0);
            segment.append(line) += '\n';
        } else if (line.starts_with(kRange)) {
            // Without a beginning it goes on where the range before it ends, which may be cut off.
            const std::string range = valueOf(line, kRange);
            rangeSize = strtoll(range.c_str(), nullptr, 10);
            if (const size_t at = range.find('@'); at != range.npos)
                rangeBegin = strtoll(range.c_str() + at + 1, nullptr, 10);
            segment.append(kRange).append(std::to_string(rangeSize)) += '@';
            segment.append(std::to_string(rangeBegin)) += '\n';
        } else if (!isAddress(line)) {
            rest.text.append(line) += '\n';
        } else if (beginMs + durationMs > static_cast<double>(timeMs) ||
                   playlist.find(kDuration) == playlist.npos) {
            // The default key material of a segment is its number.
            rest.text.append(kSequence).append(std::to_string(sequence)) += '\n';
            rest.text.append(segment).append(line) += '\n';
            rest.text.append(playlist);
            break;
        } else {
            beginMs += durationMs;
            ++sequence;
            rangeBegin = rangeSize >= 0 ? rangeBegin + rangeSize : 0;
            rangeSize = -1;
            segment.clear();
        }
    }
    rest.beginMs = std::llround(std::min(beginMs, 1e12));
    return rest;
}

}  // namespace com::zq::qxm::player
