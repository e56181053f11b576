// Files that only their owner may read: reports and logs hold addresses, whose queries may be signed.
#pragma once

#include <sys/types.h>

#include <deque>
#include <string>
#include <string_view>

namespace platform {

void makePrivateDirectories(const std::string& path);  // those that are missing, with mode 0700

// Grows at its end, and not beyond a limit: a full file is renamed, over the one that was full before.
// Several processes may write to it, and move it away, and the host may close its descriptor. A process that
// has changed its user or its root may be unable to rename it, or to make a new one. Then it goes on in the
// one that it has, without the limit. One thread at a time.
class RollingFile {
public:
    static constexpr off_t kDefaultLimit = 16 << 20;

    RollingFile(const std::string& path, const std::string& fullPath, off_t limit = kDefaultLimit);
    // A file that the host has named: it grows without a limit, may be a link, and its folder has to be
    // there.
    explicit RollingFile(const std::string& path) : RollingFile(path, {}, 0) {}
    ~RollingFile() { close(); }
    RollingFile(const RollingFile&) = delete;
    RollingFile& operator=(const RollingFile&) = delete;

    const std::string& path() const { return mPath; }
    const std::string& fullPath() const { return mFullPath; }

    // These leave the reason of a failure in errno.
    bool open();                           // with its directory; append does it when needed
    bool append(std::string_view record);  // in one write, whole or not at all
    // Removes what it has written. Answers what the trouble is, or nothing.
    std::string appendAll(std::deque<std::string>& records);
    bool moveTo(const std::string& path) const;  // the next record begins a new file; any thread

private:
    void close();
    bool isOpen() const;
    bool isElsewhere() const;  // the file has been moved or deleted
    bool rollOver();

    const std::string mPath;
    const std::string mFullPath;
    const off_t mLimit;
    int mDescriptor = -1;
    dev_t mDevice = 0;  // with mNode, tells the file that was opened
    ino_t mNode = 0;
};

// For files of a few bytes.
std::string readSmallFile(const std::string& path);  // empty when it can't be read
bool writeSmallFile(const std::string& path, std::string_view content);

}  // namespace platform
