// The codec wrappers: what a decoder node has the module factory make for the format of its stream.
#pragma once

#include <optional>

#include "engine/decode/CodecBackend.h"
#include "engine/decode/PictureTimes.h"
#include "engine/demux/NalUnits.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// Belongs to its decoder's thread. The decoder is its owner (setNotifyer) and answers its options.
class AVCodecer : public AVSource {
public:
    class Output {
    public:
        virtual void onFrame(AVFrame* frame) = 0;  // may take its references, and may wait for room
        virtual void onSei(uint32_t /*type*/, Bytes /*payload*/, int64_t /*ptsMs*/) {}

    protected:
        ~Output() = default;
    };

    AVCodecer(int32_t id, int32_t ownerKind) : AVSource(id, kCodec, ownerKind, nullptr) {}

    virtual bool openCodec(AVBuffer& parameter) = 0;

    // For an open codec. Frames have their times in milliseconds.
    virtual bool decode(const AVPacket& packet, Output& output) = 0;  // false: the packet was damaged
    virtual void passOver(const AVPacket&, Output&) {}                // for a packet whose frame isn't wanted
    // After a flush, for each packet in turn: whether frames can come from there on.
    virtual bool canBeginAt(const AVPacket&) { return true; }
    virtual void drain(Output& output) = 0;  // hands out all that waits, then flushes
    virtual void flush() = 0;

    DecoderKind kind() const { return mBackend->kind(); }
    int32_t profile() const { return mBackend->profile(); }

protected:
    std::unique_ptr<CodecBackend> mBackend;
};

class FFACodecer final : public AVCodecer {
public:
    explicit FFACodecer(int32_t ownerKind) : AVCodecer(node::kAudioDecoder, ownerKind) {}

    bool openCodec(AVBuffer& parameter) override;
    bool decode(const AVPacket& packet, Output& output) override;
    void drain(Output& output) override;
    void flush() override;

private:
    void deliver(AVFrame* frame, Output& output);

    std::optional<int64_t> mLastStamp;
    double mNextPts = 0;  // for frames without a time of their own
};

// Software decoding. It begins at a key frame, whose picture comes at once. Where an encoder refreshes the
// picture piece by piece instead, it begins with a refresh, whose pictures are shown once they are whole. In
// H.264 and H.265 it can do without such a mark, since not all encoders set it.
class FFVCodecer : public AVCodecer {
public:
    explicit FFVCodecer(int32_t ownerKind) : AVCodecer(node::kVideoDecoder, ownerKind) {}

    bool openCodec(AVBuffer& parameter) override;
    bool decode(const AVPacket& packet, Output& output) override;
    bool canBeginAt(const AVPacket& packet) override;
    void drain(Output& output) override;
    void flush() override;

protected:
    std::optional<NalFraming> mFraming;

private:
    bool openBackend();
    bool hasNewFormat(const AVPacket& keyFrame);
    bool isCodec(int32_t id) const;
    bool decodeFirst(const AVPacket& packet, Output& output);
    void deliver(AVFrame* frame, Output& output);

    std::unique_ptr<AVBuffer> mParameter;
    std::vector<uint8_t> mFormat;  // as the stream's parameter sets tell it
    bool mIsSettled = false;       // which back end decodes that format

    // Since the last flush.
    struct Run {
        bool hasBegun = false;
        int64_t awaitedMs = 0;            // of packets that it could not begin at
        bool hasPaused = false;           // the packets, since the last key frame
        std::optional<int64_t> lastDts;   // of them
        std::optional<int64_t> firstPts;  // until a later picture has come
        int64_t hiddenToPts = INT64_MIN;  // a file may begin with pictures that only others refer to
        int32_t unfinished = 0;           // pictures to come that aren't whole
        PictureTimes pictureTimes;
        StrayTimes strayTimes;
    } mRun;
};

// A video codecer that also hands out the SEI messages of each packet, before it decodes it.
class AVVCodecerEx final : public FFVCodecer {
public:
    using FFVCodecer::FFVCodecer;

    bool decode(const AVPacket& packet, Output& output) override {
        passOver(packet, output);
        return FFVCodecer::decode(packet, output);
    }

    void passOver(const AVPacket& packet, Output& output) override {
        if (!mFraming) return;
        mFraming->forEachSeiMessage(
            bytesOf(packet), [&](uint32_t type, Bytes payload) { output.onSei(type, payload, packet.pts); });
    }
};

}  // namespace com::zq::qxm::player
