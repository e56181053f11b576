// A log that makes nobody wait for a slow disk, or for whoever reads it from a pipe.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "platform/private_file.h"
#include "platform/record_queue.h"

namespace platform {

// Any thread.
class LogFile {
public:
    LogFile(const std::string& threadName, std::shared_ptr<RollingFile> file, RecordQueue::Log log);

    // What led to a crash must be in the file. So a thread waits until a step is there, with all that came
    // before it, if the disk was quick the last time. For an error it waits in any case, and longer, but once
    // only while the disk hangs.
    enum class Kind { kDetail, kStep, kError };
    void write(std::string line, Kind kind);
    void flush() { mQueue.flush(); }

private:
    const std::shared_ptr<RollingFile> mFile;
    const std::shared_ptr<std::atomic<bool>> mIsQuick = std::make_shared<std::atomic<bool>>(true);
    RecordQueue mQueue;
};

}  // namespace platform
