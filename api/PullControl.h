// Carries out the message "pull_restart", by which a service moves its viewers: to new stream data, off a
// line, or off some resolutions.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "api/PlayControl.h"
#include "api/PlayPreparation.h"
#include "api/PlayerContext.h"
#include "api/StreamSwitcher.h"

namespace tesselplayer::orvane {

// On the player's thread, possibly inside a notice: so a message is checked at once, and the stream is
// reopened by the next call. A message that is refused leaves the play as it is.
class PullControl {
public:
    // The host's answer. It is true only for a message that is well-formed but can't be followed.
    static constexpr bool kDone = false;
    static constexpr bool kIgnored = false;
    static constexpr bool kNotPossible = true;

    PullControl(PlayerContext& player, PlayPreparation& preparation, PlayControl& control,
                StreamSwitcher& switcher)
        : mPlayer(player), mPreparation(preparation), mControl(control), mSwitcher(switcher) {}

    bool handle(const std::string& message);

private:
    // As the reports have it.
    enum Outcome : int32_t {
        kFollowed = 0,
        kTooOld = -1,
        kNoAddress = -2,
        kNoSuchTemplate = -10,
        kTemplateNotInUse = -11,
        kBackupLineStays = -20,
        kMainLineStays = -21,
        kNoOtherLine = -22,
    };

    bool isForThisStream(const base::TesselJSONObject& params) const;
    bool switchLine(const base::TesselJSONObject& config);
    bool disableTemplates(const base::TesselJSONObject& config);
    module::TesselResolution chooseCandidate(const module::TesselStreamInfoWrapper& rest,
                                             const std::string& suggested) const;
    bool switchCdn(const std::string& streamData);
    void takeStreamData(const std::string& streamData);
    void restart(const char* callApi, std::function<void()> change);
    void report(Outcome outcome, const std::string& reason = {});

    PlayerContext& mPlayer;
    PlayPreparation& mPreparation;
    PlayControl& mControl;
    StreamSwitcher& mSwitcher;
};

}  // namespace tesselplayer::orvane
