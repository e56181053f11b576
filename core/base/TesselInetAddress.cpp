/*
 * Looks hosts up with getaddrinfo() and turns the answers into numeric text with getnameinfo(), so
 * callers get strings and no socket structures. A failed lookup gives an empty list and an error
 * code, whereas a single answer that can't be converted is logged and left out.
 */
#include "core/base/TesselInetAddress.h"

#include <netdb.h>

#include <cerrno>
#include <cstring>
#include <memory>

#include "core/base/TesselLogLine.h"
#include "core/base/TesselScopeTimer.h"
#include "core/base/TesselUtils.h"

namespace tesselplayer::base {
namespace {

int systemFamily(int32_t family) {
    if (family == TesselInetAddress::kIPv4) return AF_INET;
    return family == TesselInetAddress::kIPv6 ? AF_INET6 : AF_UNSPEC;
}

// EAI_SYSTEM only says that the cause is in errno, so call this before anything else can change
// errno.
const char* errorText(int code) { return code == EAI_SYSTEM ? strerror(errno) : gai_strerror(code); }

}  // namespace

bool TesselInetAddress::isIPv4() const { return TesselUtils::isIPv4(ip); }

std::vector<TesselInetAddress> TesselInetAddress::resolve(const std::string& host, int32_t family,
                                                          int32_t* error) {
    return posixGetAddressInfo(host, family, false, error);
}

std::vector<TesselInetAddress> TesselInetAddress::posixGetAddressInfo(const std::string& host, int32_t family,
                                                                      bool firstOnly, int32_t* error) {
    const TesselScopeTimer timer(TesselScopeTimer::Unit::Us, TESSEL_LOG_INFO(nullptr), host);
    addrinfo hints{};
    hints.ai_family = systemFamily(family);
    // Without a socket type the resolver may list the same address once per type, such as stream
    // and datagram.
    hints.ai_socktype = SOCK_STREAM;
    // The second flag leaves out families that this machine can't reach. It must not keep a literal from
    // resolving while the network is down.
    hints.ai_flags = TesselUtils::isIP(host) ? AI_NUMERICHOST : AI_ADDRCONFIG;

    addrinfo* answers = nullptr;
    *error = getaddrinfo(host.c_str(), nullptr, &hints, &answers);
    if (*error != 0) {
        TESSEL_LOGE(nullptr, "getaddrinfo '%s' fail: %s", host.c_str(), errorText(*error));
        return {};
    }
    // Takes ownership only after a successful lookup; the loop copies the text out before the list
    // is freed.
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owned(answers, freeaddrinfo);

    std::vector<TesselInetAddress> addresses;
    for (const addrinfo* answer = answers; answer; answer = answer->ai_next) {
        char ip[NI_MAXHOST];
        const int code =
            getnameinfo(answer->ai_addr, answer->ai_addrlen, ip, sizeof ip, nullptr, 0, NI_NUMERICHOST);
        if (code != 0) {
            TESSEL_LOGW(nullptr, "getnameinfo: %s", errorText(code));
            continue;
        }
        // Only converted answers count for firstOnly: if the first fails, the second is taken. If
        // all fail, the list is empty although the error is 0.
        addresses.push_back({host, ip});
        if (firstOnly) break;
    }
    return addresses;
}

}  // namespace tesselplayer::base
