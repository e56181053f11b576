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

void Quillon::writeRivlog(int32_t level, const std::string& tag, const std::string& message) {
    std::unique_lock lock(mMutex);
    const auto wrapper = mWrapper;
    lock.unlock();
    if (!wrapper) return;
    const bool isKnown = level >= RIVLOG_VERBOSE && level <= RIVLOG_ERROR;
    wrapper->WriteRivlog(isKnown ? static_cast<RIVLOG_LEVEL>(level) : RIVLOG_DEBUG, tag.c_str(),
                         message.c_str());
}

}  // namespace tesselplayer::depend
