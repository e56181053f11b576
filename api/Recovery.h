// What a player does when its engine fails or the stream ends. It tells the host, looks for a way around
// (another codec, a stream without HDR, the other line), and else leaves it to the retry processor, whose
// decisions it carries out.
#pragma once

#include <cstdint>

#include "api/PlayControl.h"
#include "api/PlayerContext.h"
#include "api/StreamSwitcher.h"

namespace tesselplayer::orvane {

// On the player's thread.
class Recovery final : public module::TesselRetryProcessor::Callback {
public:
    Recovery(PlayerContext& player, PlayControl& control, StreamSwitcher& switcher)
        : mPlayer(player), mControl(control), mSwitcher(switcher) {}

    void onError(int64_t code, int64_t detail);
    void onCompleted();

private:
    bool takeFailure(int32_t code);
    void noteRealTimeError(int64_t code);
    bool hasReachedServer() const;
    bool judgeServer(int64_t code);
    bool avoidCodec(int64_t code);
    void considerOrigin(int64_t code);
    bool maySwitchLineInThisFormat();
    bool mayLeaveLine();
    bool tryOtherLine(const char* callApi);
    void retry(const char* callApi, OrvaneSessionReason reason);

    void onRetryResetPlayer(bool rightNow) override;
    void onRetryNextPlayURL() override;
    void onRetryResolutionDegrade(bool alreadyDegraded) override;
    void onRetryReportOutside(const module::TesselErrorRecord& error) override;
    void onTavroFallBack() override;
    void onRetryStarted() override;
    void onSwitchNetwork() override;
    void onToMuchRetry() override;
    void onSwitchLine(const module::TesselErrorRecord& error) override;

    PlayerContext& mPlayer;
    PlayControl& mControl;
    StreamSwitcher& mSwitcher;
};

}  // namespace tesselplayer::orvane
