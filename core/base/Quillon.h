// The process's front over the crash and log reporting library.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "platform/quillon.h"

namespace tesselplayer::depend {

// Any thread. The log writes through this class, so writeRivlog itself never logs.
class Quillon {
public:
    struct QuillonConfig {
        std::string host;
        std::string rootPathName;  // required, as are the process name, the three ids and the version
        std::string crashSubDir = "crash";
        std::string rivlogSubDir;  // appended to the root as it is
        std::string crashHandlerPath;
        std::string processName;
        int64_t aid = -1;
        std::string did;
        std::string uid;
        std::string appVersion;
        std::string appMinorVersion;
        std::string channel;
        int64_t rivlogUpdateIntervalMs = 0;  // above 0: the log is handed in this often
        int32_t reportInterval = 60000;
        std::string buildId;
        std::string sessionId;
        bool interruptUploadIfExit = true;
    };

    static Quillon& getInstance();  // never destroyed: threads may log while the process exits

    bool init(const QuillonConfig& config);  // false for an incomplete record; does nothing while it runs
    void uninit();
    void launchReport();
    void openCloudMessage() {}  // the library has no server on this system to take orders from

    // From here on log lines are kept below the directory.
    bool initRivlog(const std::string& directory, const std::string& processName);
    // Levels other than 0 to 4 are written as 1. Does nothing before initRivlog.
    void writeRivlog(int32_t level, const std::string& tag, const std::string& message);

private:
    Quillon() = default;

    std::shared_ptr<quillon::QuillonWrapperBase> getWrapper();

    std::mutex mMutex;  // guards mWrapper, not the calls on it
    std::shared_ptr<quillon::QuillonWrapperBase> mWrapper;
};

}  // namespace tesselplayer::depend
