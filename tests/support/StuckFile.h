// A file whose writes never return, as on a disk that doesn't answer: a full pipe that nobody empties.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <string>

namespace test {

class StuckFile {
public:
    explicit StuckFile(const std::filesystem::path& path) {
        std::filesystem::create_directories(path.parent_path());
        mkfifo(path.c_str(), S_IRUSR | S_IWUSR);
        mDescriptor = open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
        const std::string page(getpagesize(), '.');
        while (write(mDescriptor, page.data(), page.size()) > 0) {
        }
    }
    ~StuckFile() { close(mDescriptor); }  // now they fail
    StuckFile(const StuckFile&) = delete;
    StuckFile& operator=(const StuckFile&) = delete;

private:
    int mDescriptor;
};

}  // namespace test
