#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

const char* TesselOptionKey::nameOf(ValueType type) {
    static constexpr const char* kNames[] = {"int", "float", "long", "string", "data"};
    return kNames[static_cast<int>(type)];
}

std::string TesselOptionKey::toString() const {
    static constexpr const char* kMethods[] = {"get", "set", "all"};
    return std::string("{ liveName=") + mLiveName + ", qxName=" + mQxName + ", key=" + std::to_string(mKey) +
           ", priority=" + std::to_string(mPriority) + ", method=" + kMethods[static_cast<int>(mMethod)] +
           ", type=" + nameOf(mValueType) + " }";
}

}  // namespace tesselplayer::module
