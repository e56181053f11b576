#include "module/stream/TesselURLInfo.h"

#include <algorithm>
#include <string_view>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselURL.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::module {

using base::TesselURL;

constexpr const char* kDefaultPort = "80";

void TesselURLInfo::setUrl(const std::string& url) {
    mOriginUrl = url;
    mUrl = url;
    const TesselURL parsed(url);
    mHost = parsed.host;
    mPort = parsed.port.empty() ? kDefaultPort : parsed.port;
    mScheme = parsed.scheme;
    for (auto& [key, value] : parsed.parseQuery()) mQueries[key] = value;
}

void TesselURLInfo::setIp(const std::string& ip) {
    if (ip.empty()) {
        TESSEL_LOGW(this, "ip is empty");
        return;
    }
    mIp = ip;
    const bool isDefaultPort =
        mPort == (base::TesselUtils::equalsIgnoreCase(mScheme, "https") ? "443" : "80");
    mHeaders["Host"] = mHost + (isDefaultPort || mPort.empty() ? "" : ':' + mPort);
}

void TesselURLInfo::setPort(const std::string& port) {
    if (!port.empty()) mPort = port;
}

void TesselURLInfo::setScheme(const std::string& scheme) {
    if (!scheme.empty()) mScheme = scheme;
}

void TesselURLInfo::appendQuery(const std::string& key, const std::string& value, bool overwrite) {
    if (!overwrite && mQueries.contains(key)) {
        TESSEL_LOGW(this, "key %s already exists", key.c_str());
        return;
    }
    mQueries[key] = value;
}

void TesselURLInfo::appendQuery(const Values& parameters, bool overwrite) {
    for (const auto& [key, value] : parameters) appendQuery(key, value, overwrite);
}

void TesselURLInfo::appendQuery(const std::string& query, bool overwrite) {
    std::string_view rest = query;
    while (!rest.empty()) {
        std::string_view piece = rest.substr(0, rest.find('&'));
        rest.remove_prefix(std::min(piece.size() + 1, rest.size()));
        piece.remove_prefix(std::min(piece.find_first_not_of('='), piece.size()));  // a key isn't empty
        const size_t equals = piece.find('=');
        if (equals != piece.npos)
            appendQuery(std::string(piece.substr(0, equals)), std::string(piece.substr(equals + 1)),
                        overwrite);
    }
}

void TesselURLInfo::removeQuery(const std::string& key) {
    if (mQueries.erase(key) == 0) TESSEL_LOGD(this, "key %s not found", key.c_str());
}

void TesselURLInfo::appendHeader(const std::string& key, const std::string& value, bool overwrite) {
    if (!overwrite && mHeaders.contains(key)) {
        TESSEL_LOGW(this, "key %s already exists", key.c_str());
        return;
    }
    mHeaders[key] = value;
}

const std::string& TesselURLInfo::buildUrl(bool useIp, bool withQuery, bool withPort) {
    TesselURL url(mOriginUrl);
    url.setScheme(mScheme);
    if (useIp && !mIp.empty()) url.setHost(mIp);
    if (withQuery) url.setQuery(mQueries);
    if (withPort) url.setPort(mPort);
    mUrl = url.toString(true, withPort, withQuery);
    return mUrl;
}

std::string proxyUrlOf(const std::string& url) {
    return "live://127.0.0.1?u0=" + base::TesselURL::escape(url);
}

}  // namespace tesselplayer::module
