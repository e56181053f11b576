// One HTTP or HTTPS request on a connection of its own, with limits that no server can get round.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/base/TesselURL.h"

namespace tesselplayer::module {

struct TesselHttpExchange {
    using Headers = std::vector<std::pair<std::string, std::string>>;

    static constexpr int32_t kOk = 200;

    struct Response {
        int32_t status = 0;
        std::string reason;
        Headers headers;
        std::string body;  // unpacked; read only for status 200
    };

    static bool supports(const base::TesselURL& url);

    // Blocks. There is no response when the connection, the check of a TLS peer or a limit fails. Redirects
    // are not followed.
    std::optional<Response> run(const base::TesselURL& url) const;

    std::string method = "GET";  // or "POST", with the body
    std::string host;  // for the header "Host"; also the name that a server given by its IP has to prove
    Headers headers;
    std::string body;

    std::chrono::milliseconds stepTimeout{5000};  // to connect, and for each read and write
    std::chrono::milliseconds totalTimeout{10000};
    size_t maxBodyBytes = 1 << 20;
};

}  // namespace tesselplayer::module
