#include "engine/player/core/DataSourceKind.h"

#include <strings.h>

namespace com::zq::qxm::player {

DataSourceKind dataSourceKind(std::string_view url) {
    using enum DataSourceKind;
    enum Test { kBegins, kContains };  // only the first ignores case
    static constexpr struct {
        Test test;
        std::string_view text;
        DataSourceKind kind;
    } kRules[] = {
        {kBegins, "mem", kMemory},          {kContains, "m3u8", kHls},
        {kContains, "mpd", kDash},          {kBegins, "https", kHttps},
        {kBegins, "httpk", kHttpk},         {kBegins, "http", kHttp},
        {kBegins, "file", kFile},           {kBegins, "pipe", kFile},
        {kBegins, "rtmps", kRtmps},         {kBegins, "rtmp", kRtmp},
        {kBegins, "lodar", kLodar},         {kBegins, "cnphs", kProxiedSecure},
        {kBegins, "cfphs", kProxiedSecure}, {kBegins, "crphs", kProxiedSecure},
        {kBegins, "cnph", kProxied},        {kBegins, "cfph", kProxied},
        {kBegins, "crph", kProxied},        {kBegins, "live", kLive},
        {kContains, "://", kOtherScheme},
    };
    for (const auto& [test, text, kind] : kRules) {
        const bool matches = test == kContains ? url.find(text) != url.npos
                                               : url.size() >= text.size() &&
                                                     strncasecmp(url.data(), text.data(), text.size()) == 0;
        if (matches) return kind;
    }
    return kFile;
}

}  // namespace com::zq::qxm::player
