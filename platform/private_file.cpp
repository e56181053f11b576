#include "platform/private_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <utility>

namespace platform {

namespace {

constexpr mode_t kFileMode = S_IRUSR | S_IWUSR;

// The directory may be one that others can write to, so a link in the file's place is refused.
int openPrivate(const std::string& path, int flags) {
    makePrivateDirectories(std::filesystem::path(path).parent_path());
    const int descriptor =
        ::open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC | O_NOFOLLOW | flags, kFileMode);
    if (descriptor >= 0) fchmod(descriptor, kFileMode);
    return descriptor;
}

}  // namespace

void makePrivateDirectories(const std::string& path) {
    std::filesystem::path directory;
    for (const auto& name : std::filesystem::path(path)) mkdir((directory /= name).c_str(), S_IRWXU);
}

bool RollingFile::open() {
    if (mDescriptor < 0) mDescriptor = openPrivate(mPath, O_APPEND);
    return mDescriptor >= 0;
}

void RollingFile::close() {
    if (mDescriptor >= 0) ::close(std::exchange(mDescriptor, -1));
}

bool RollingFile::append(std::string_view record) {
    const auto length = static_cast<off_t>(record.size());
    if (!open()) return false;
    if (lseek(mDescriptor, 0, SEEK_END) + length > mLimit) {
        close();  // another process may have begun the next file already
        if (!open()) return false;
        if (lseek(mDescriptor, 0, SEEK_END) + length > mLimit && !(moveTo(mFullPath) && open())) return false;
    }
    const ssize_t written = write(mDescriptor, record.data(), record.size());
    if (written == length) return true;
    if (written > 0 && ftruncate(mDescriptor, lseek(mDescriptor, 0, SEEK_CUR) - written) == 0) errno = ENOSPC;
    return false;
}

bool RollingFile::moveTo(const std::string& path) {
    close();
    return std::rename(mPath.c_str(), path.c_str()) == 0;
}

std::string readSmallFile(const std::string& path) {
    std::string content;
    std::getline(std::ifstream(path), content, '\0');
    return content;
}

bool writeSmallFile(const std::string& path, std::string_view content) {
    const int descriptor = openPrivate(path, O_TRUNC);
    if (descriptor < 0) return false;
    const bool isWhole =
        write(descriptor, content.data(), content.size()) == static_cast<ssize_t>(content.size());
    return ::close(descriptor) == 0 && isWhole;
}

}  // namespace platform
