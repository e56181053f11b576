// The records of the event transport, in the wire format of Protocol Buffers. The tags are in the source.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace rtcora {

// Who is sending. A field that is present goes out even when it is empty.
struct Header {
    std::optional<std::string> appId;
    std::optional<std::string> deviceId;
    std::optional<std::string> md5Id;
    std::optional<std::string> randomId;
    std::optional<int64_t> kcpMtu;
    std::optional<std::string> instanceId;
    std::optional<int64_t> client;
    std::optional<std::string> userId;
    std::optional<std::string> appVersion;
    std::optional<std::string> osName;
    std::optional<std::string> osVersion;
    std::optional<std::string> deviceModel;
    std::optional<std::string> deviceBrand;

    bool operator==(const Header&) const = default;
    std::string encode() const;
};

// What every event carries.
struct Common {
    std::optional<int64_t> type;
    std::optional<std::string> clientIp;
    std::optional<int64_t> eventTime;  // by the server's clock; 0 while that is unknown
    std::optional<std::string> networkAccess;

    std::string encode() const;
};

struct EventRecord {
    Common common;
    std::optional<std::string> parameters;  // JSON

    std::string encode() const;
};

}  // namespace rtcora
