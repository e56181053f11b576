// A log that makes nobody wait for a slow disk, or for whoever reads it from a pipe.
#pragma once

#include <memory>
#include <string>

#include "platform/private_file.h"
#include "platform/record_queue.h"

namespace platform {

// Any thread.
class LogFile {
public:
    LogFile(const std::string& threadName, std::shared_ptr<RollingFile> file, RecordQueue::Log log);

    // What led to a crash must be in the file. So a thread waits a moment for a line that may be its last,
    // but once only while the disk hangs.
    void write(std::string line, bool mayBeLast);
    void flush() { mQueue.flush(); }

private:
    const std::shared_ptr<RollingFile> mFile;
    RecordQueue mQueue;
};

}  // namespace platform
