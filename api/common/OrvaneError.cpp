#include "api/include/OrvaneError.h"

#include "api/common/ValueText.h"

namespace tesselplayer::orvane {

namespace {

constexpr auto kFields = [](auto visit) {
    using Value = OrvaneError;
    VISIT_FIELD(errorCode);
    VISIT_FIELD(errorMsg);
    VISIT_FIELD(subCode);
};

}  // namespace

OrvaneError::OrvaneError(const OrvaneErrorCode& code) : errorCode(code) {}

OrvaneError::OrvaneError(const OrvaneErrorCode& code, int32_t subCode) : errorCode(code), subCode(subCode) {}

OrvaneError::OrvaneError(const OrvaneErrorCode& code, const char* message)
    : OrvaneError(code, kNoSubCode, message) {}

OrvaneError::OrvaneError(const OrvaneErrorCode& code, int32_t subCode, const char* message)
    : OrvaneError(code, subCode) {
    storeText(errorMsg, message);
}

bool OrvaneError::operator==(const OrvaneError& other) const { return sameFields(*this, other, kFields); }

const char* OrvaneError::toString() const { return fieldsToString("SarnexError{ ", *this, kFields); }

}  // namespace tesselplayer::orvane
