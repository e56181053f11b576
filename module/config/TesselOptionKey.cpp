#include "module/config/TesselOptionKey.h"

namespace tesselplayer::module {

std::string TesselOptionKey::toString() const {
    static constexpr const char* kTypes[] = {"int", "float", "long", "string", "data"};
    static constexpr const char* kMethods[] = {"get", "set", "all"};
    return std::string("{ liveName=") + mLiveName + ", qxName=" + mQxName + ", key=" + std::to_string(mKey) +
           ", priority=" + std::to_string(mPriority) + ", method=" + kMethods[static_cast<int>(mMethod)] +
           ", type=" + kTypes[static_cast<int>(mValueType)] + " }";
}

}  // namespace tesselplayer::module
