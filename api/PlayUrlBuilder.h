// Makes the request of an open: chooses the address, finds a server for it, and adds what the server shall
// know.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "api/PlayerContext.h"
#include "module/process/TesselProcess.h"

namespace tesselplayer::orvane {

// On the player's thread. The result grows in the configuration's URL record.
class PlayUrlBuilder {
public:
    // The query parameter that names the parameter which carries a time shift.
    static constexpr const char* kTimeShiftFormat = "TimeShiftFormat";

    // For the transport proxy, where there is one.
    struct Transport {
        bool callByUser = false;
        bool prepare = true;
        bool connect = true;
        int32_t preIOWindowSize = -1;
    };

    struct Request {
        std::string url;
        std::string reportedUrl;
        module::TesselURLInfo::Values headers;
    };

    explicit PlayUrlBuilder(PlayerContext& player) : mPlayer(player) {}

    int32_t processId() const { return mProcess.getInstanceId(); }  // for the log
    bool chooseAddress();                                           // runs the preparation's stages
    // Starts from what they chose, so that no server, parameter or header of an earlier open remains. False
    // when the play is given up for want of a server; the host has been told then.
    bool updateUrlInfo(const Transport& transport);
    std::optional<Request> makeRequest();  // none for a format that can't be played

    std::string getBrevanRequestParams(bool renewSessionId);
    std::string makeStreamLogInfo() const;

private:
    enum class Lookup { kGoOn, kGivenUp, kLineSwitched };

    Lookup findServer(bool maySwitchLine);
    Lookup askSystemResolver(bool maySwitchLine);
    void reportUnresolved();
    void completeQuery();
    int32_t chooseStartPosition() const;
    void prepareTransport(const Transport& transport);

    void addHostHeaders();
    void keepForeignScheme();
    void addTimeShift();
    Request makeBrevanRequest();
    std::string makeVantelUrl();
    void setOption(const module::TesselOptionKey& key, const std::string& value);

    PlayerContext& mPlayer;
    module::TesselProcess mProcess;
    module::TesselURLInfo mChosen;  // as the stages left it
};

// What the address "http://host/app/stream-123_sd.flv" names: "app", "123" and "sd". Empty for other paths.
struct StreamPath {
    static StreamPath of(std::string_view url);

    std::string app;
    std::string id;
    std::string suffix;
};

// Always false on this platform; the log says why.
bool isEnableSwitchNetwork(const PlayerContext& player);

}  // namespace tesselplayer::orvane
