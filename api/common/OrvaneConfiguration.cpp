#include "api/include/OrvaneConfiguration.h"

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kPrintedFields = [](auto visit) {
    using Value = OrvaneConfiguration;
    VISIT_FIELD(enableSei);
    VISIT_FIELD(enableHardwareDecode);
    VISIT_FIELD(networkTimeoutMs);
    VISIT_FIELD(retryIntervalTimeMs);
    VISIT_FIELD(retryMaxCount);
    VISIT_FIELD(enableLiveDNS);
    VISIT_FIELD(enableStatisticsCallback);
    VISIT_FIELD(statisticsCallbackInterval);
    VISIT_FIELD(projectKey);
    VISIT_FIELD(stallRetryTimeout);
    VISIT_FIELD(enablePlaySpiltStream);
};

}  // namespace

OrvaneConfiguration::OrvaneConfiguration(const char* projectKey) { setProjectKey(projectKey); }

bool OrvaneConfiguration::operator==(const OrvaneConfiguration& other) const {
    return enableBinarySei == other.enableBinarySei && sameFields(*this, other, kPrintedFields);
}

OrvaneConfiguration& OrvaneConfiguration::setProjectKey(const char* key) {
    storeText(projectKey, key);
    return *this;
}

const char* OrvaneConfiguration::toString() const {
    return fieldsToString("SarnexConfiguration{ ", *this, kPrintedFields);
}

}  // namespace tesselplayer::orvane
