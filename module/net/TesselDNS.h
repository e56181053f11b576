// Chooses the server address for a player's next open, from what other services have found already. Each
// choice goes into the reports with its source. The player asks in the order of the two operations, and turns
// to TesselLocalDNSHelp when neither has an address.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tesselplayer::module {

class TesselConfig;

// On the player's thread. Nothing here waits for the network.
class TesselDNS {
public:
    struct Result {
        std::string host;     // as asked for
        std::string ip;       // empty when nobody knows one
        std::string port;     // empty: the address keeps its own
        std::string newArgs;  // query parameters to add
    };

    TesselDNS(int32_t instanceId, TesselConfig* config) : mInstanceId(instanceId), mConfig(config) {}
    TesselDNS(const TesselDNS&) = delete;
    TesselDNS& operator=(const TesselDNS&) = delete;

    // The server's answer to the pre-redirect, else the node optimizer's choice, as the stream allows.
    Result requestNodeOptimizer(const std::string& url, const std::string& host);
    // The host's "SarnexKeySetRealtimeIP" or the nodes in the stream data; empty when there is none.
    std::string getRealtimeIP(const std::string& host);

    // Lists from outside may hold anything, and the choice becomes the host of an address.
    static std::vector<std::string> ipsAmong(const std::vector<std::string>& texts);

private:
    bool usePreRedirect(const std::string& url, Result& result);
    const char* useNodeOptimizer(Result& result);  // answers the source's name in the reports
    std::string processPreNodeSelection(const std::string& host);
    void reportChoice(const std::string& ip, const char* symbol);

    const int32_t mInstanceId;
    TesselConfig* const mConfig;  // owns this object
};

}  // namespace tesselplayer::module
