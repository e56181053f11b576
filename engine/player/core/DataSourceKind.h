// What an address looks like, for reports (key::kDataSourceKind). It is too rough to choose a demuxer by.
#pragma once

#include <cstdint>
#include <string_view>

namespace com::zq::qxm::player {

enum class DataSourceKind : int32_t {
    kFile = 0,
    kHttp = 1,
    kHttps = 2,
    kRtmp = 3,
    kRtmps = 4,
    kHls = 5,
    kDash = 6,
    kMemory = 7,
    kHttpk = 8,
    kLodar = 9,
    kProxied = 10,
    kProxiedSecure = 11,
    kLive = 12,
    kOtherScheme = 13,
};

DataSourceKind dataSourceKind(std::string_view url);

}  // namespace com::zq::qxm::player
