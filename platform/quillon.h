// The crash and log reporting library. On this system it keeps the log lines in a file of its own, and what
// it would upload in folders beside it, for the host or the user to pass on. It installs no signal handlers
// and uses no network.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/log_file.h"

enum RIVLOG_LEVEL { RIVLOG_VERBOSE, RIVLOG_DEBUG, RIVLOG_INFO, RIVLOG_WARNING, RIVLOG_ERROR };

namespace quillon {

class QuillonWrapperBase {
public:
    struct UploadResult {
        int32_t fileCount = 0;
        std::string error;  // empty on success
    };

    // Opens "directory/processName.rivlog" for appending and makes the directory when it is missing. At 16 MB
    // the file becomes "processName.1.rivlog". Lines written before are dropped.
    bool InitRivlog(const std::string& directory, const std::string& processName,
                    platform::RecordQueue::Log log);

    // Any thread, once that has returned. It waits for the disk as LogFile says, and whoever ends the report
    // does for up to two seconds.
    void WriteRivlog(RIVLOG_LEVEL level, const char* tag, const char* message);

    // From the launch to ExitReport or a normal exit, a marker beside the log holds the process id. One that
    // is left behind tells of a crash.
    void LaunchReport();
    void ExitReport();

    // These move the log into a folder, which keeps its newest ten: the first one only after a crash.
    void UploadRivlogIfCrashed(const std::string& crashDirectory);
    UploadResult UploadRivlog(const std::string& directory);

private:
    std::string mProcessName;
    std::string mMarkerPath;
    std::shared_ptr<platform::RollingFile> mFile;
    std::shared_ptr<platform::LogFile> mLog;
};

}  // namespace quillon
