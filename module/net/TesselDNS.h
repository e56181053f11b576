// Chooses the server address for a player's next open. These are asked, in this order:
//
//   1. the addresses that the host fixed for all players, then those for this one, then the stream's own
//   2. the stream's server, where it would redirect to; else the node optimizer
//   3. the nodes in the stream data, and the host's "SarnexKeySetRealtimeIP"
//   4. the system's resolver, if the player is to look names up
//
// Each passes over the addresses that have failed the play. When none is left the URL keeps none, and the
// engine goes by the host's name. When that fails too all count again, since one may have come back. Those of
// the first kind count again as soon as all have failed, unless none could be reached: no others are wanted.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace tesselplayer::module {

class TesselConfig;

// On the player's thread. The choice goes into the player's URL record, and into the reports with its source.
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

    // They answer whether there is an address. The first is asked by the preparation, the second at each open
    // that has none yet; nothing here waits for the network.
    bool useFixedAddress();
    bool useFoundAddress();
    // Waits up to waitMs for a look-up that is under way, while that is wanted, and answers whether the name
    // has resolved.
    bool useResolvedAddress(int64_t waitMs, const std::function<bool()>& isWanted);

    // After an open that reached nobody. What led to that server is forgotten, and the next open chooses
    // anew. True when it is to follow at once, and not to count as a retry: each address gets its attempt.
    bool onConnectFailed(bool wasReached);
    // After an open of whose server nothing is to be hoped, though it can be reached. The next one chooses
    // anew. False where no address was chosen, and thus none is left out.
    bool passOverServer(bool wasReached);
    void forgetFailures() {
        mDead.clear();
        mUncountedAttempts = kMostUncountedAttempts;
    }
    // What is cached of how to reach the host. The play's address stays until the preparation runs again.
    void forgetServer(const std::string& host);
    // Whether the stream's own server has sent the play to this one. It is asked anew once its answer is
    // forgotten.
    bool isRedirected() const;
    void forgetRedirect();

    // The server's answer to the pre-redirect, else the node optimizer's choice, as the stream allows.
    Result requestNodeOptimizer(const std::string& url, const std::string& host);
    // The host's "SarnexKeySetRealtimeIP" or the nodes in the stream data; empty when there is none.
    std::string getRealtimeIP(const std::string& host);

private:
    bool useFixed(const std::vector<std::string>& texts, const char* symbol);
    bool usePreRedirect(const std::string& url, Result& result);
    const char* useNodeOptimizer(Result& result);  // answers the source's name in the reports
    std::string processPreNodeSelection(const std::string& host);
    void reportChoice(const std::string& ip, const char* symbol);

    std::string firstAlive(const std::vector<std::string>& ips) const;  // empty when all are dead
    bool isDead(const std::string& ip, const std::string& port) const { return mDead.contains({ip, port}); }
    std::vector<std::string> deadIps() const;  // on the URL's port

    static constexpr int32_t kMostUncountedAttempts = 16;  // a server could name dead addresses for ever

    const int32_t mInstanceId;
    TesselConfig* const mConfig;                                // owns this object
    std::map<std::pair<std::string, std::string>, bool> mDead;  // by IP and port: whether it was reached
    bool mIsFixed = false;                                      // the address that the preparation chose
    int32_t mUncountedAttempts = kMostUncountedAttempts;        // that are left to this play
    std::string mRedirectedIp;                                  // the last that a redirect gave
};

}  // namespace tesselplayer::module
