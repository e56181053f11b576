#include "platform/log_file.h"

#include <utility>

namespace platform {

namespace {

using Clock = std::chrono::steady_clock;

// Mostly both take less than 0.1 ms. On a busy machine a host that starts many players writes hundreds of
// lines meanwhile, and would be slow to return from its calls.
constexpr std::chrono::milliseconds kLongestQuickWrite{1}, kLongestWaitForOne{1};

}  // namespace

LogFile::LogFile(const std::string& threadName, std::shared_ptr<RollingFile> file, RecordQueue::Log log)
    : mFile(std::move(file)),
      mQueue(
          threadName,
          [file = mFile, isQuick = mIsQuick](RecordQueue::Records& lines, const auto&) {
              const auto longest = kLongestQuickWrite * lines.size();
              const auto start = Clock::now();
              std::string trouble = file->appendAll(lines);
              *isQuick = trouble.empty() && Clock::now() - start < longest;
              return trouble;
          },
          std::move(log)) {}

void LogFile::write(std::string line, Kind kind) {
    if (!mQueue.hasThread()) {
        RollingFile(mFile->path(), mFile->fullPath()).append(line);  // one thread at a time has a file
        return;
    }
    mQueue.push(std::move(line));
    if (kind == Kind::kError || SharedWait::isAny())
        mQueue.flush(SharedWait::kShortest);
    else if (kind == Kind::kStep && *mIsQuick)
        mQueue.flush(kLongestWaitForOne);
}

}  // namespace platform
