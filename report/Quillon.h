// The process's front over the crash and log reporting library.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "platform/quillon.h"

namespace tesselplayer::depend {

class Quillon {
public:
    static Quillon& getInstance();  // never destroyed: threads may log while the process exits

    // From here on log lines are kept below the directory.
    bool initRivlog(const std::string& directory, const std::string& processName);
    // Levels other than 0 to 4 are written as 1. Does nothing before initRivlog. Any thread.
    void writeRivlog(int32_t level, const std::string& tag, const std::string& message);

private:
    Quillon() = default;

    std::mutex mMutex;  // guards mWrapper, not the calls on it
    std::shared_ptr<quillon::QuillonWrapperBase> mWrapper;
};

}  // namespace tesselplayer::depend
