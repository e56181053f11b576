#include "platform/quillon.h"

#include <time.h>

#include <filesystem>

namespace quillon {

bool QuillonWrapperBase::InitRivlog(const std::string& directory, const std::string& processName) {
    std::error_code ignored;  // the file tells whether the directory can be used
    std::filesystem::create_directories(directory, ignored);
    std::lock_guard lock(mMutex);
    mFile.reset(std::fopen((directory + "/" + processName + ".rivlog").c_str(), "ae"));
    return mFile != nullptr;
}

void QuillonWrapperBase::WriteRivlog(RIVLOG_LEVEL level, const char* tag, const char* message) {
    std::lock_guard lock(mMutex);
    if (!mFile) return;
    std::fprintf(mFile.get(), "%lld %c %s: %s\n", static_cast<long long>(time(nullptr)), "VDIWE"[level], tag,
                 message);
    std::fflush(mFile.get());  // what led to a crash must be in the file
}

}  // namespace quillon
