#include "platform/log_file.h"

#include <utility>

namespace platform {

LogFile::LogFile(const std::string& threadName, std::shared_ptr<RollingFile> file, RecordQueue::Log log)
    : mFile(std::move(file)),
      mQueue(
          threadName,
          [file = mFile](RecordQueue::Records& lines, const auto&) { return file->appendAll(lines); },
          std::move(log)) {}

void LogFile::write(std::string line, bool mayBeLast) {
    if (!mQueue.hasThread()) {
        RollingFile(mFile->path(), mFile->fullPath()).append(line);  // one thread at a time has a file
        return;
    }
    mQueue.push(std::move(line));
    if (mayBeLast || SharedWait::isAny()) mQueue.flush(SharedWait::kShortest);
}

}  // namespace platform
