// Turns a container into the packets of at most one track of each media kind.
#pragma once

#include <array>
#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "engine/demux/ByteSource.h"
#include "engine/demux/TrackFormat.h"

struct AVPacket;

namespace com::zq::qxm::player {

// Belongs to one thread. Tracks are named by their AVSource::MediaKind; times are milliseconds.
class Demuxer {
public:
    static constexpr int32_t kMediaKinds = 3;

    // What read() answers when it doesn't answer an error.
    enum Result : int32_t {
        kPacket = 0,
        kFormat = 1,  // a track has got a format, or another one
        kEnd = 2,
    };

    // Chooses the demuxer by the first bytes, never by the address. 0, or the error.
    static int32_t open(const std::string& url, const InputContext& context, std::unique_ptr<Demuxer>* out);
    virtual ~Demuxer() = default;

    // Fills the empty packet; its stream_index is the media kind.
    virtual int32_t read(AVPacket* packet) = 0;
    // To the last key frame at or before that time. 0, or the error.
    virtual int32_t seek(int64_t timeMs) = 0;
    virtual bool isSeekable() const = 0;
    virtual bool hasLength() const { return isSeekable(); }
    // Whether the tracks come side by side. A segment of MP4 may have all of one before the other.
    virtual bool isInterleaved() const { return true; }

    // Whether the container announces the track; its format may still be missing.
    bool expects(int32_t kind) const { return mExpects[kind]; }
    const std::optional<TrackFormat>& format(int32_t kind) const { return mFormats[kind]; }
    int64_t durationMs() const { return mDurationMs; }         // 0 when live or unknown
    const std::string& metaData() const { return mMetaData; }  // a JSON object, or empty

protected:
    // A server that is too slow for a seek's target gets as far as it can: else the player would give up.
    static constexpr std::chrono::seconds kLongestSeek{10};

    using Formats = std::array<std::optional<TrackFormat>, kMediaKinds>;

    std::array<bool, kMediaKinds> mExpects = {};
    Formats mFormats;
    int64_t mDurationMs = 0;
    std::string mMetaData;
};

}  // namespace com::zq::qxm::player
