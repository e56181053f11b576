#include "platform/quillon.h"

#include <signal.h>
#include <time.h>

#include <chrono>
#include <filesystem>
#include <set>

#include "platform/process_service.h"

namespace quillon {

namespace {

namespace fs = std::filesystem;

constexpr size_t kKeptLogs = 10;
constexpr const char* kEnding = ".rivlog";

// Whether no other process has left the marker there that still runs. In a container every run may have the
// same id.
bool isForThisProcess(const std::string& markerPath) {
    const pid_t process = std::atoi(platform::readSmallFile(markerPath).c_str());
    return process == getpid() || (process > 0 && kill(process, 0) != 0 && errno == ESRCH);
}

struct Marker {
    Marker(std::string path, std::shared_ptr<platform::LogFile> log)
        : path(std::move(path)), log(std::move(log)) {
        platform::writeSmallFile(this->path, std::to_string(getpid()) + "\n");
    }
    ~Marker() {
        log->flush();
        // The disk may never answer.
        platform::RecordQueue remover(
            "Rivlog",
            [](platform::RecordQueue::Records& paths, const auto&) {
                for (; !paths.empty(); paths.pop_front())
                    if (isForThisProcess(paths.front()))  // else a later one has taken it over
                        unlink(paths.front().c_str());
                return "";
            },
            nullptr);
        remover.push(path);
    }

    const std::string path;
    const std::shared_ptr<platform::LogFile> log;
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

bool QuillonWrapperBase::InitRivlog(const std::string& directory, const std::string& processName,
                                    platform::RecordQueue::Log log) {
    const std::string stem = directory + "/" + processName;
    mProcessName = processName;
    mMarkerPath = stem + ".pid";
    mFile = std::make_shared<platform::RollingFile>(stem + kEnding, stem + ".1" + kEnding);
    if (!mFile->open()) return false;
    mLog = std::make_shared<platform::LogFile>("Rivlog", mFile, std::move(log));
    return true;
}

void QuillonWrapperBase::WriteRivlog(RIVLOG_LEVEL level, const char* tag, const char* message) {
    if (!mLog) return;
    using Kind = platform::LogFile::Kind;
    mLog->write(std::to_string(time(nullptr)) + " " + "VDIWE"[level] + " " + tag + ": " + message + "\n",
                level == RIVLOG_ERROR  ? Kind::kError
                : level >= RIVLOG_INFO ? Kind::kStep
                                       : Kind::kDetail);
}

void QuillonWrapperBase::LaunchReport() {
    ExitReport();
    if (mLog) platform::ProcessService<Marker>::start(std::make_shared<Marker>(mMarkerPath, mLog));
}

void QuillonWrapperBase::ExitReport() { platform::ProcessService<Marker>::stop(); }

void QuillonWrapperBase::UploadRivlogIfCrashed(const std::string& crashDirectory) {
    if (!isForThisProcess(mMarkerPath)) return;
    UploadRivlog(crashDirectory);
    unlink(mMarkerPath.c_str());
}

QuillonWrapperBase::UploadResult QuillonWrapperBase::UploadRivlog(const std::string& directory) {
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
