// The text of HLS playlists. It is checked and cut here before the media library reads it, because the
// library follows it wherever it leads.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace com::zq::qxm::player {

class ByteSource;

// Judges the playlists of one input by what they would make the library keep and open.
class PlaylistGuard {
public:
    // One that only loads again may bring no variants.
    enum class Role { kFirst, kNested, kReload };
    enum class Verdict {
        kAccept,
        kRefuse,   // this one; the others may do
        kTooMuch,  // all together
    };

    // The library keeps the playlist's own address with each of its segments.
    Verdict judge(std::string_view playlist, size_t addressSize, Role role);

private:
    static constexpr int kMaxVariants = 256;
    static constexpr int64_t kMaxKeptBytes = 64 << 20;

    int mVariantsLeft = kMaxVariants;
    int64_t mBytesLeft = kMaxKeptBytes;
    bool mHasRenditions = false;
};

bool isPlaylist(ByteSource& source);
int32_t readPlaylist(ByteSource& source, std::string* text);  // 0, or the error

// A finished playlist without the segments that end before the time. The last one always stays.
struct PlaylistRest {
    std::string text;
    int64_t beginMs = 0;  // of the first segment left; INT64_MAX for a list of variants
};
PlaylistRest playlistFrom(std::string_view playlist, int64_t timeMs);

}  // namespace com::zq::qxm::player
