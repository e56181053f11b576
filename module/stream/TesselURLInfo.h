// The address that a player opens, in parts: chosen from the stream data, then given another scheme, port or
// IP address and more query parameters and request headers on its way to the engine.
#pragma once

#include <string>

#include "core/base/TesselURL.h"

namespace tesselplayer::module {

// Belongs to the player's thread; copies are independent.
class TesselURLInfo {
public:
    using Values = base::TesselURLQuery;

    // Takes the parts of the URL; the port is 80 when it names none. Query parameters join those that are
    // already here. The IP address and the headers stay.
    void setUrl(const std::string& url);
    const std::string& getOriginUrl() const { return mOriginUrl; }

    // The address to connect to in place of the host, which then goes into the header "Host", with the port
    // unless that is the scheme's own. So set these two first.
    void setIp(const std::string& ip);
    const std::string& getIp() const { return mIp; }
    const std::string& getHost() const { return mHost; }

    // An empty text changes nothing.
    void setPort(const std::string& port);
    const std::string& getPort() const { return mPort; }
    void setScheme(const std::string& scheme);
    const std::string& getScheme() const { return mScheme; }

    // Without overwrite a key that is there keeps its value.
    void appendQuery(const std::string& key, const std::string& value, bool overwrite);
    void appendQuery(const Values& parameters, bool overwrite);
    void appendQuery(const std::string& query, bool overwrite);  // "a=1&b=2"; a piece without "=" is skipped
    void removeQuery(const std::string& key);
    void clearQueries() { mQueries.clear(); }
    const Values& getQueries() const { return mQueries; }

    void appendHeader(const std::string& key, const std::string& value, bool overwrite);
    const Values& getHeaders() const { return mHeaders; }

    // Without the query the fragment is left out too.
    const std::string& buildUrl(bool useIp, bool withQuery, bool withPort);
    void reset() { *this = {}; }

private:
    std::string mIp;
    std::string mHost;
    std::string mPort;
    std::string mScheme;
    std::string mOriginUrl;  // as given to setUrl
    std::string mUrl;        // as built last
    Values mQueries;
    Values mHeaders;
};

// The address under which the transport proxy serves that stream on this machine.
std::string proxyUrlOf(const std::string& url);

}  // namespace tesselplayer::module
