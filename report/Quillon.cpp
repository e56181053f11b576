#include "report/Quillon.h"

namespace tesselplayer::depend {

Quillon& Quillon::getInstance() {
    static Quillon& instance = *new Quillon;
    return instance;
}

bool Quillon::initRivlog(const std::string& directory, const std::string& processName) {
    auto wrapper = std::make_shared<quillon::QuillonWrapperBase>();
    if (!wrapper->InitRivlog(directory, processName)) return false;
    std::lock_guard lock(mMutex);
    mWrapper = std::move(wrapper);
    return true;
}

std::shared_ptr<quillon::QuillonWrapperBase> Quillon::getWrapper() {
    std::lock_guard lock(mMutex);
    return mWrapper;
}

void Quillon::writeRivlog(int32_t level, const std::string& tag, const std::string& message) {
    const auto wrapper = getWrapper();
    if (!wrapper) return;
    const bool isKnown = level >= RIVLOG_VERBOSE && level <= RIVLOG_ERROR;
    wrapper->WriteRivlog(isKnown ? static_cast<RIVLOG_LEVEL>(level) : RIVLOG_DEBUG, tag.c_str(),
                         message.c_str());
}

}  // namespace tesselplayer::depend
