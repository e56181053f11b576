// One of the three decoders that can do a codecer's work: libavcodec, our H.265 decoder, our H.266 decoder.
#pragma once

#include <functional>
#include <memory>

#include "engine/demux/LibraryObjects.h"
#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm::player {

// What key::kVideoDecoderKind and key::kAudioDecoderKind answer.
enum class DecoderKind : int32_t {
    kNone = 0,
    kLibraryH264 = 3,  // also any other video codec
    kLibraryHevc = 4,
    kOwnHevc = 8,
    kOwnVvc = 9,
    kLibraryAac = 4096,
    kLibraryAacLatm = 4097,
};

// Belongs to one thread. Frames share the decoder's memory, may go to any thread and may outlive the back
// end.
class CodecBackend {
public:
    // May take the frame's references.
    using FrameHandler = std::function<void(AVFrame*)>;

    virtual ~CodecBackend() = default;
    virtual DecoderKind kind() const = 0;

    // False when this packet, or with threads an earlier one, could not be decoded.
    virtual bool decode(const AVPacket& packet, const FrameHandler& onFrame) = 0;
    // The same for the key frame that a video begins with. Its picture comes at once, not after the packets
    // that reordering and threads would wait for, and it may come a second time later.
    virtual bool decodeFirst(const AVPacket& packet, const FrameHandler& onFrame) = 0;
    virtual void drain(const FrameHandler& onFrame) = 0;  // only flush() may follow
    virtual void flush() = 0;
    // Whether pictures are handed out that refer to missing ones, where the decoder would hide them.
    virtual void showUnfinished(bool /*shows*/) {}

    virtual int32_t profile() const { return 0; }
};

// Null when the codec is unknown or the parameter's extra data damaged. The options are the player's.
std::unique_ptr<CodecBackend> openLibraryBackend(AVBuffer& parameter);
std::unique_ptr<CodecBackend> openHevcBackend(AVBuffer& parameter, AVValue& options);
std::unique_ptr<CodecBackend> openVvcBackend(AVBuffer& parameter, AVValue& options);

inline Bytes extradataOf(const AVBuffer& parameter) {
    return {static_cast<const uint8_t*>(parameter.data()), static_cast<size_t>(parameter.size())};
}

// That many threads, as far as the machine has cores.
int usableThreads(int64_t wanted);
int threadsFor(int64_t width, int64_t height);

}  // namespace com::zq::qxm::player
