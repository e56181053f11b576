#include "platform/quillon.h"

#include <signal.h>
#include <time.h>

#include <cassert>
#include <chrono>
#include <filesystem>
#include <set>

#include "platform/lock_check.h"
#include "platform/process_service.h"

namespace quillon {

namespace {

namespace fs = std::filesystem;

constexpr size_t kKeptLogs = 10;
constexpr const char* kEnding = ".rivlog";

pid_t readMarker(const std::string& path) { return std::atoi(platform::readSmallFile(path).c_str()); }

struct Marker {
    explicit Marker(std::string path) : path(std::move(path)) {
        platform::writeSmallFile(this->path, std::to_string(getpid()) + "\n");
    }
    ~Marker() {
        if (readMarker(path) == getpid()) unlink(path.c_str());  // else a later process has taken it over
    }

    const std::string path;
};

// The names begin with the time, so they sort by age.
void keepNewestLogs(const std::string& directory) {
    std::set<fs::path> logs;
    std::error_code error;
    for (fs::directory_iterator entry(directory, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().extension() == kEnding) logs.insert(entry->path());
    for (; logs.size() > kKeptLogs; logs.erase(logs.begin())) fs::remove(*logs.begin(), error);
}

}  // namespace

bool QuillonWrapperBase::InitRivlog(const std::string& directory, const std::string& processName) {
    const std::string stem = directory + "/" + processName;
    std::lock_guard lock(mMutex);
    mProcessName = processName;
    mMarkerPath = stem + ".pid";
    return mFile.emplace(stem + kEnding, stem + ".1" + kEnding).open();
}

void QuillonWrapperBase::WriteRivlog(RIVLOG_LEVEL level, const char* tag, const char* message) {
    const std::string line =
        std::to_string(time(nullptr)) + " " + "VDIWE"[level] + " " + tag + ": " + message + "\n";
    std::lock_guard lock(mMutex);
    if (mFile) mFile->append(line);  // unbuffered: what led to a crash must be in the file
}

void QuillonWrapperBase::LaunchReport() {
    ExitReport();
    std::lock_guard lock(mMutex);
    if (mFile) platform::ProcessService<Marker>::start(std::make_shared<Marker>(mMarkerPath));
}

void QuillonWrapperBase::ExitReport() { platform::ProcessService<Marker>::stop(); }

void QuillonWrapperBase::UploadRivlogIfCrashed(const std::string& crashDirectory) {
    std::lock_guard lock(mMutex);
    const pid_t process = readMarker(mMarkerPath);
    if (process <= 0 || kill(process, 0) == 0 || errno != ESRCH) return;
    moveLogInto_l(crashDirectory);
    unlink(mMarkerPath.c_str());
}

QuillonWrapperBase::UploadResult QuillonWrapperBase::UploadRivlog(const std::string& outboxDirectory) {
    std::lock_guard lock(mMutex);
    return moveLogInto_l(outboxDirectory);
}

QuillonWrapperBase::UploadResult QuillonWrapperBase::moveLogInto_l(const std::string& directory) {
    assert(platform::isHeld(mMutex));
    std::error_code error;
    if (!mFile || fs::is_empty(mFile->path(), error) || error) return {};
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto timeUs = std::chrono::duration_cast<std::chrono::microseconds>(now).count();
    platform::makePrivateDirectories(directory);
    if (!mFile->moveTo(directory + "/" + std::to_string(timeUs) + "_" + mProcessName + kEnding))
        return {0, std::generic_category().message(errno)};
    keepNewestLogs(directory);
    return {1, ""};
}

}  // namespace quillon
