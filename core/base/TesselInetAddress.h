// Turns host names into numeric addresses through the system's resolver, which may block for seconds.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace tesselplayer::base {

struct TesselInetAddress {
    static constexpr int32_t kIPv4 = 0, kIPv6 = 1;  // any other family means both

    std::string hostName;  // as it was asked for
    std::string ip;

    bool isIPv4() const;

    // The error receives the resolver's code, 0 on success. The addresses come in the resolver's order.
    static std::vector<TesselInetAddress> resolve(const std::string& host, int32_t family, int32_t* error);
    static std::vector<TesselInetAddress> posixGetAddressInfo(const std::string& host, int32_t family,
                                                              bool firstOnly, int32_t* error);
};

}  // namespace tesselplayer::base
