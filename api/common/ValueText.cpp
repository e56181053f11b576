#include "api/common/ValueText.h"

#include <cinttypes>
#include <cstdio>

#include "core/base/TesselUtils.h"

namespace tesselplayer::orvane {

void ValueText::append(float value) {
    constexpr int kSignificantDigits = 6;
    mText += base::TesselUtils::printDouble(value, std::chars_format::general, kSignificantDigits);
}

void ValueText::append(const void* address) {
    char digits[2 * sizeof(address) + 1];
    std::snprintf(digits, sizeof(digits), "%016" PRIXPTR, reinterpret_cast<uintptr_t>(address));
    mText += digits;
}

}  // namespace tesselplayer::orvane
