// The input of the subtitle source: one subtitle file at a time, read on its caller's thread.
#pragma once

#include <optional>

#include "engine/demux/Demuxer.h"
#include "engine/demux/NetworkReporter.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// Its owner (setNotifyer) answers the network options. Only stop() may come from another thread.
class SubStream final : public AVSource {
public:
    static constexpr int32_t kEndOfTrack = 0xFFFFFFF;

    explicit SubStream(int32_t ownerKind) : AVSource(ownerKind, kSubStream, ownerKind, nullptr) {}

    int setFloatValue(uint32_t key, const void* data, size_t size) override;  // key::kSubtitleUrl

    int32_t open() override;   // 0, or the error
    int32_t start() override;  // undoes a stop
    int32_t stop() override;   // breaks a blocked open or read, and fails the next ones
    int32_t close() override;  // another file can be opened afterwards

    // 0 with a packet (its text, key::kPts and key::kFrameDurationMs), kEndOfTrack, or the error.
    int32_t read(AVBuffer** out, uint32_t key) override;

private:
    std::string mUrl;
    platform::Interrupter mInterrupter;
    NetworkReporter mReporter;
    std::optional<InputContext> mContext;
    std::unique_ptr<Demuxer> mDemuxer;
};

}  // namespace com::zq::qxm::player
