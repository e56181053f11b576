// Tells the host about each frame that is about to be played, with as much detail as it has asked for.
#pragma once

#include <json/value.h>

#include <atomic>

#include "engine/player/AVInteractionPanel.h"

namespace com::zq::qxm::player {

// What a host without a live trait may set with setPtrValue under key::kExternInfoCallback.
using ExternInfoCallback = void (*)(const plinthkit::RefPtr<AVOsWrapper>*, AVBuffer* buffer,
                                    const char* text);

// A member of its player. Any thread may call.
class ExternInfo {
public:
    ExternInfo(AVValue& player, AVInteractionPanel& panel) : mPlayer(player), mPanel(panel) {}

    // The buffer is a frame or an SEI text; the input is JSON from the outlet, or empty.
    void deliver(AVBuffer& buffer, std::string_view input);
    Json::Value statistics() const;

private:
    std::string describe(AVBuffer& buffer, std::string_view input);
    bool statisticsAreDue();

    AVValue& mPlayer;
    AVInteractionPanel& mPanel;
    std::atomic<int64_t> mLastStatisticsMs{-1};
};

}  // namespace com::zq::qxm::player
