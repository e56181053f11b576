// Where a demuxer gets its bytes: a server or a file.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/http_stream.h"

struct AVIOInterruptCB;

namespace com::zq::qxm {
class AVValue;
}

namespace com::zq::qxm::player {

// The time-outs and the trust that a player's options ask for; no headers.
platform::HttpSettings httpSettingsOf(AVValue& options);

class ByteSource;

// What all the sources of one input share. It outlives them.
struct InputContext {
    platform::HttpSettings http;
    const platform::Interrupter& interrupter;
    platform::HttpObserver& observer;
    bool takesPlaylists = true;
    bool takesOnlyHttp = false;
    bool wantsSubtitles = false;            // and nothing else
    int32_t liveStartIndex = -3;            // the segment of a live playlist to begin with
    int32_t nextSegment = 0;                // the low bits of its number, where others were played; or 0
    int32_t playlistEnd = 0;                // likewise, if another playlist has counted them
    int32_t awaitedEnd = 0;                 // where this one ended when it was awaited before; or 0
    std::function<void()> onAnswered = {};  // before the first byte of the media is awaited
    std::function<void(int32_t nextSegment)> onSegment = {};   // another one begins
    std::function<void(int32_t playlistEnd)> onPlaylist = {};  // as far as that is known
    std::function<void(int32_t awaitedEnd)> onAwaited = {};    // it has to go on before it plays
    // Stands in for the network and the disk, in tests.
    std::function<int32_t(const std::string& url, std::unique_ptr<ByteSource>* out)> openInstead = {};

    AVIOInterruptCB libraryInterrupt() const;  // the interrupter, as the media library asks it
};

enum class Scheme { kFile, kHttp, kRtmp, kUnknown };
Scheme schemeOf(const std::string& url);

// Belongs to one thread. Failures are the engine's error codes, all negative.
class ByteSource {
public:
    // 0, or the error.
    static int32_t open(const std::string& url, const InputContext& context,
                        std::unique_ptr<ByteSource>* out);
    virtual ~ByteSource() = default;

    // Some bytes: their number, 0 at the end, or the error.
    int64_t read(std::span<uint8_t> out);
    // The same, but fewer than asked for only at the end.
    int64_t readFully(std::span<uint8_t> out);
    // As readFully, and the next read has the same bytes again.
    int64_t peek(std::span<uint8_t> out);
    int32_t seek(int64_t position);  // 0, or the error

    int64_t position() const { return mPosition; }
    bool isSeekable() const { return size() >= 0; }
    virtual int64_t size() const = 0;     // -1 when it is unknown
    virtual std::string url() const = 0;  // after redirects
    // Whether it is a server that sends any part of a file at once.
    virtual bool takesRanges() const { return false; }

protected:
    virtual int64_t readSome(std::span<uint8_t> out) = 0;
    virtual int32_t seekTo(int64_t position) = 0;

private:
    std::vector<uint8_t> mPeeked;
    int64_t mPosition = 0;
    bool mHasFailed = false;  // and must be opened again
};

}  // namespace com::zq::qxm::player
