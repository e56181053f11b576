// What went wrong, as an observer is told.
#pragma once

#include <cstdint>

#include "api/include/OrvaneTypes.h"
#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT OrvaneError {
public:
    static constexpr int32_t kNoSubCode = -1;

    explicit OrvaneError(const OrvaneErrorCode& code);
    OrvaneError(const OrvaneErrorCode& code, int32_t subCode);
    OrvaneError(const OrvaneErrorCode& code, const char* message);
    OrvaneError(const OrvaneErrorCode& code, int32_t subCode, const char* message);
    bool operator==(const OrvaneError& other) const;

    // Valid until the next call for an error on the same thread.
    const char* toString() const;

    OrvaneErrorCode errorCode;
    char errorMsg[256] = "";       // the engine's errors have none, but for a refused certificate
    int32_t subCode = kNoSubCode;  // the media engine's own code, such as -499896 for HTTP status 404
};

}  // namespace tesselplayer::orvane
