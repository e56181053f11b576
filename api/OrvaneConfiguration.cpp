#include "api/include/OrvaneConfiguration.h"

#include <cstring>
#include <sstream>
#include <string>
#include <tuple>

namespace tesselplayer::orvane {

namespace {

// All fields but the project key.
auto numbersOf(auto& c) {
    return std::tie(c.enableSei, c.enableBinarySei, c.enableHardwareDecode, c.networkTimeoutMs,
                    c.retryIntervalTimeMs, c.retryMaxCount, c.enableLiveDNS, c.enableStatisticsCallback,
                    c.statisticsCallbackInterval, c.stallRetryTimeout, c.enablePlaySpiltStream);
}

}  // namespace

OrvaneConfiguration::OrvaneConfiguration(const char* projectKey) { setProjectKey(projectKey); }

OrvaneConfiguration::OrvaneConfiguration(const OrvaneConfiguration& other) { *this = other; }

OrvaneConfiguration& OrvaneConfiguration::operator=(const OrvaneConfiguration& other) {
    numbersOf(*this) = numbersOf(other);
    return setProjectKey(other.projectKey);
}

bool OrvaneConfiguration::operator==(const OrvaneConfiguration& other) const {
    return numbersOf(*this) == numbersOf(other) &&
           std::strncmp(projectKey, other.projectKey, sizeof(projectKey)) == 0;
}

OrvaneConfiguration& OrvaneConfiguration::setProjectKey(const char* key) {
    const size_t length = key ? strnlen(key, sizeof(projectKey) - 1) : 0;
    if (length > 0) std::memmove(projectKey, key, length);
    projectKey[length] = '\0';
    return *this;
}

const char* OrvaneConfiguration::toString() const {
    std::ostringstream out;
    out.imbue(std::locale::classic());
    out << "SarnexConfiguration{ enableSei:" << enableSei << ",enableHardwareDecode:" << enableHardwareDecode
        << ",networkTimeoutMs:" << networkTimeoutMs << ",retryIntervalTimeMs:" << retryIntervalTimeMs
        << ",retryMaxCount:" << retryMaxCount << ",enableLiveDNS:" << enableLiveDNS
        << ",enableStatisticsCallback:" << enableStatisticsCallback
        << ",statisticsCallbackInterval:" << statisticsCallbackInterval << ",projectKey:" << projectKey
        << ",stallRetryTimeout:" << stallRetryTimeout << ",enablePlaySpiltStream:" << enablePlaySpiltStream
        << " }";
    thread_local std::string text;
    text = out.str();
    return text.c_str();
}

}  // namespace tesselplayer::orvane
