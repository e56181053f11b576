// HLS playlists (RFC 8216). We read them ourselves: the media library would follow a server's lists wherever
// they lead, and crashes over some.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "engine/demux/ByteSource.h"

namespace com::zq::qxm::player {

// Either has segments, or leads to others that do. Addresses are as the server wrote them.
struct Playlist {
    // Of a file, perhaps encrypted.
    struct Part {
        std::string address;
        int64_t begin = 0, size = -1;            // -1: to the end
        std::shared_ptr<const std::string> key;  // its address; null when nothing is encrypted
        std::array<uint8_t, 16> iv = {};

        bool isSameFile(const Part& other) const { return address == other.address && begin == other.begin; }
    };
    struct Segment {
        Part media;
        std::shared_ptr<const Part> header;  // what MP4 segments have in common, or null
        double durationMs = 0;
        bool isDiscontinuous = false;  // its format may be another one than before, and its times
    };
    struct Variant {
        std::string address = {}, soundGroup = {};
        int64_t bitrate = 0;
    };
    struct Sound {
        std::string address, group;
        bool isDefault = false;
    };

    static bool isIn(ByteSource& source);
    // 0, or the error; kInvalidData also for a list that can't be played.
    static int32_t read(ByteSource& source, Playlist* out);
    // The same for what the list names.
    int32_t open(const std::string& address, const InputContext& context,
                 std::unique_ptr<ByteSource>* out) const;
    int32_t openList(const std::string& address, const InputContext& context, Playlist* out) const;

    int64_t endNumber() const { return firstNumber + static_cast<int64_t>(segments.size()); }
    // Whether the segment with that number is the next at most. If not, the publisher has started again and
    // counts anew, or the list was cut on its way.
    bool reaches(int32_t number) const;
    // Whether it seems to count like another one, which has stood still before that number, and has gone on.
    bool goesOnFrom(int32_t number) const;
    // The same list, a little later. This one if it can't be had.
    Playlist askAgain(const InputContext& context) const;
    // How many segments from the first on were played, as the context tells.
    int64_t countPlayed(const InputContext& context) const;
    // In full; empty when the list may not name it.
    std::string resolve(const std::string& address) const;

    std::string url;  // after redirects
    std::vector<Segment> segments = {};
    int64_t firstNumber = 0;  // of the first segment
    double targetMs = 0;      // no segment is longer
    bool isFinished = false;  // else it is live: the server takes segments off and adds others
    std::vector<Variant> variants = {};
    std::vector<Sound> sounds = {};
};

}  // namespace com::zq::qxm::player
