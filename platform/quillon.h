// The crash and log reporting library. On this system it keeps the log lines in a file of its own.
#pragma once

#include <cstdio>
#include <memory>
#include <mutex>
#include <string>

enum RIVLOG_LEVEL { RIVLOG_VERBOSE, RIVLOG_DEBUG, RIVLOG_INFO, RIVLOG_WARNING, RIVLOG_ERROR };

namespace quillon {

class QuillonWrapperBase {
public:
    // Opens "directory/processName.rivlog" for appending and makes the directory when it is missing. Lines
    // written before, or after a failure, are dropped.
    bool InitRivlog(const std::string& directory, const std::string& processName);
    void WriteRivlog(RIVLOG_LEVEL level, const char* tag, const char* message);  // any thread

private:
    struct CloseFile {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };

    std::mutex mMutex;  // guards mFile
    std::unique_ptr<std::FILE, CloseFile> mFile;
};

}  // namespace quillon
