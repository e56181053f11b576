/*
 * Turns a log call into one line of text and offers it to four destinations. The printf overloads
 * pack the place into a TesselLogInfo and meet in vprintfInternal, which drops unwanted levels,
 * formats within the length limit and hands the text to print. There each destination is tested
 * and served in turn. Levels and switches are atomics, read without a lock, while the callback
 * list and the open file share one mutex, which is released before a callback or a file write
 * runs. setFile opens the new file first and then swaps it in, so threads may go on logging
 * meanwhile.
 */
#include "core/base/TesselLog.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

#include "core/base/Quillon.h"
#include "core/base/TesselLogLine.h"
#include "core/base/TesselTime.h"
#include "core/base/TesselUtils.h"
#include "platform/debugger.h"
#include "platform/library_call.h"
#include "platform/log_file.h"
#include "platform/mutex.h"
#include "platform/shared_wait.h"
#include "platform/thread.h"

namespace tesselplayer::base {
namespace {

using Level = TesselLog::LogLevel;

constexpr char kDefaultTag[] = "Orvane";
constexpr int32_t kLongestLine = 64 * 1024;

// Both start at Off and consoleWants takes the smaller of the two, so lowering either one is
// enough to open the console.
std::atomic<Level> sLogLevel = Level::Off;
std::atomic<Level> sSdkLogLevel = Level::Off;
std::atomic<Level> sFileLevel = Level::Debug;
std::atomic<Level> sRivlogLevel = Level::Info;
std::atomic<bool> sRivlogEnabled = false;
std::atomic<bool> sFileOpen = false;
std::atomic<int32_t> sMaxLogLength = 1024;

struct CallbackEntry {
    std::shared_ptr<TesselLog::Callback> callback;
    Level minLevel;
};
using Callbacks = std::vector<CallbackEntry>;
// Lies above each named level, so that without a callback even a line of level Off, which is 6,
// isn't wanted.
constexpr Level kNoCallback{INT32_MAX};
// The smallest minLevel in the callback list, kept apart so that a level check needs no lock. It
// is right only as long as each change of the list goes through replaceCallbacks.
std::atomic<Level> sLowestCallbackLevel = kNoCallback;

// Never destroyed: other threads may log while the process exits.
struct Sinks {
    std::mutex mutex;  // held for no call out of this file
    std::shared_ptr<const Callbacks> callbacks = std::make_shared<Callbacks>();  // replaced, never changed
    std::shared_ptr<platform::LogFile> file;
};
Sinks& sinks() {
    static Sinks& instance = *new Sinks;
    return instance;
}

bool callbackWants(Level level) { return level >= sLowestCallbackLevel; }
// sFileOpen tells whether sinks().file is set. A line that passes here while setFile swaps may
// still find no file, so writeToFile checks the pointer again.
bool fileWants(Level level) { return sFileOpen && level >= sFileLevel; }
bool rivlogWants(Level level) { return sRivlogEnabled && level >= sRivlogLevel; }
bool consoleWants(Level level) {
    // The levels are compared first, so the debugger is asked about only for lines that the
    // console would take.
    return level >= std::min<Level>(sSdkLogLevel, sLogLevel) && platform::isDebuggerAttached();
}

// The caller holds sinks().mutex. A new list is published instead of changing the old one, which a
// thread in tellCallbacks may be walking through. Entries at Warning (3) and Debug (1) make the
// lowest level 1; an empty list leaves it at kNoCallback.
void replaceCallbacks(Sinks& locked, Callbacks callbacks) {
    Level lowest = kNoCallback;
    for (const auto& entry : callbacks) lowest = std::min(lowest, entry.minLevel);
    locked.callbacks = std::make_shared<Callbacks>(std::move(callbacks));
    sLowestCallbackLevel = lowest;
}

// "month-day hour:minute:second.milliseconds"
struct TimeText {
    char text[32];

    explicit TimeText(int64_t timeMs) {
        const time_t seconds = timeMs / 1000;
        tm local{};
        localtime_r(&seconds, &local);
        const size_t length = strftime(text, sizeof text, "%m-%d %H:%M:%S", &local);
        // strftime returns the length without the NUL, so the milliseconds overwrite that NUL. A
        // time of 1234567 ms is split into 1234 seconds and ".567".
        std::snprintf(text + length, sizeof text - length, ".%03d", static_cast<int>(timeMs % 1000));
    }
};

const char* levelLetter(Level level) {
    // Indexed by the enum's value, so the letters must keep the order of LogLevel.
    constexpr const char* kLetters[] = {"V", "D", "I", "W", "E", "F"};
    return level >= Level::Verbose && level <= Level::Fatal ? kLetters[static_cast<int>(level)] : "";
}

// What the file and the console put before a line. Empty for level Off, and cut when the tag is long.
struct LinePrefix {
    // Zeroed, so that the early return for Off leaves an empty string, which writeToFile looks
    // for.
    char text[128]{};

    LinePrefix(Level level, const char* tag, int threadId, int64_t timeMs) {
        if (level == Level::Off) return;
        // The tag comes last, so a cut after 127 characters takes the end of the tag and leaves
        // time, ids and level whole.
        std::snprintf(text, sizeof text, "%s %d %d %s %s", TimeText(timeMs).text, getpid(), threadId,
                      levelLetter(level), tag);
    }
};

std::shared_ptr<platform::LogFile> openFile() {
    std::lock_guard lock(sinks().mutex);
    // The counted reference keeps the file alive for the caller, even when setFile swaps it out
    // right after the lock is released.
    return sinks().file;
}

void writeToFile(Level level, const char* tag, const char* message, int threadId, int64_t timeMs) {
    std::string line = LinePrefix(level, tag, threadId, timeMs).text;
    // fileWants lets a line of level Off through, since 6 is not below any file level up to Off.
    // It ends here because it has no prefix.
    if (line.empty()) return;
    using Kind = platform::LogFile::Kind;
    // Error and Fatal go as kError, Info and Warning as kStep, and lower levels as kDetail.
    if (const auto file = openFile())
        file->write(line.append(": ").append(message).append("\n"), level >= Level::Error  ? Kind::kError
                                                                    : level >= Level::Info ? Kind::kStep
                                                                                           : Kind::kDetail);
}

void writeToConsole(Level level, const char* tag, const char* message, int threadId, int64_t timeMs) {
    std::string line = LinePrefix(level, tag, threadId, timeMs).text;
    platform::writeToDebugger(line.append(" ").append(message).append("\n"));
}

void tellCallbacks(Level level, const char* tag, const TesselLogInfo& place, const char* message,
                   int32_t threadId, int64_t timeMs) {
    platform::callHost([&] {
        // Only the pointer to the list is fetched under the lock. The callbacks run without it, so
        // they may log, add or remove callbacks themselves. The price is that a callback removed
        // in the meantime may still get this line.
        std::unique_lock lock(sinks().mutex);
        const auto callbacks = sinks().callbacks;
        lock.unlock();
        // sLowestCallbackLevel let the line in for at least one callback; the others still have to
        // be compared one by one.
        for (const auto& [callback, minLevel] : *callbacks)
            if (level >= minLevel)
                callback->onLog(level, tag, place.file, place.function, place.line, message, threadId,
                                timeMs);
    });
}

// Calls back at once unless mustHostWait tells that this thread has to put it off. Then
// runUnlocked gets a closure that owns copies of tag, message and place, because the caller's
// texts may be gone when it runs. Thread id and time are those of the original call.
void tellCallbacksUnlocked(Level level, const char* tag, const TesselLogInfo& place, const char* message,
                           int32_t threadId, int64_t timeMs) {
    if (!platform::mustHostWait()) return tellCallbacks(level, tag, place, message, threadId, timeMs);
    // Keeps null apart from an empty text, so that the callback sees a null file or function in a
    // delayed line, too.
    const auto copy = [](const char* text) { return text ? std::optional<std::string>(text) : std::nullopt; };
    platform::runUnlocked([=, tag = std::string(tag), file = copy(place.file),
                           function = copy(place.function), line = place.line,
                           message = std::string(message)] {
        // The id is left out because tellCallbacks doesn't read it. The pointers lead into the
        // closure's own strings, which live as long as this call.
        tellCallbacks(level, tag.c_str(),
                      {nullptr, file ? file->c_str() : nullptr, function ? function->c_str() : nullptr, line},
                      message.c_str(), threadId, timeMs);
    });
}

}  // namespace

TesselLog::Callback::~Callback() = default;

// An empty TesselLogInfo has neither file nor function, so the line gets the short prefix with a
// null id.
void TesselLog::printf(LogLevel level, const char* tag, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vprintfInternal(level, tag, {}, format, arguments);
    va_end(arguments);
}

// The way of the TESSEL_LOG macros, which give no tag and so log under kDefaultTag.
void TesselLog::printf(LogLevel level, const TesselLogInfo& info, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vprintfInternal(level, kDefaultTag, info, format, arguments);
    va_end(arguments);
}

void TesselLog::printf(LogLevel level, const char* tag, const TesselLogInfo& info, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vprintfInternal(level, tag, info, format, arguments);
    va_end(arguments);
}

// Needed beside the template in the header, which can't deduce Object from a literal nullptr.
void TesselLog::printf(LogLevel level, const char* tag, std::nullptr_t, const char* file,
                       const char* function, int32_t line, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    vprintfInternal(level, tag, {nullptr, file, function, line}, format, arguments);
    va_end(arguments);
}

void TesselLog::vprintfInternal(LogLevel level, const char* tag, const TesselLogInfo& info,
                                const char* format, va_list arguments) {
    // The macros have asked already, but direct callers of printf have not. Asking here saves them
    // the formatting.
    if (!isWanted(level)) return;

    // Formats the whole line into size bytes and returns the length that it would have uncut.
    const auto formatLine = [&](char* line, size_t size) -> size_t {
        const bool hasPlace = info.file && info.function;
        const int prefix = hasPlace ? std::snprintf(line, size, "[%p,%s:%d,%s] ", info.id, info.file,
                                                    info.line, info.function)
                                    : std::snprintf(line, size, "[%p] ", info.id);
        size_t length = std::max(prefix, 0);
        if (!format) return length;
        va_list copy;
        // vsnprintf uses up the list that it reads, and formatLine may run twice, so each run
        // takes a copy.
        va_copy(copy, arguments);
        // A prefix that fills the buffer leaves no room. With size 1 and the prefix "[(nil)] ",
        // length is 8 and used is 1, so vsnprintf gets size 0, writes nothing and still returns
        // the length of the message.
        const size_t used = std::min(length, size);
        length += std::max(std::vsnprintf(line + used, size - used, format, copy), 0);
        va_end(copy);
        return length;
    };

    // Only a line longer than this buffer costs an allocation. The buffer is no thread-local one: a callback
    // may log again, and threads log while they end.
    char buffer[1024];
    // Read once, so that both passes obey the same limit when setMaxLogLength is called in
    // between.
    const size_t limit = sMaxLogLength;
    const size_t length = formatLine(buffer, std::min(limit, sizeof buffer));
    // The buffer is enough when the whole line fits with its NUL, or when the limit asks for a cut
    // within the buffer anyway. A 3000-byte line ends here under a limit of 1024, but goes on
    // under 2048.
    if (length < sizeof buffer || limit <= sizeof buffer) return print(level, tag, info, buffer);
    // The limit includes the NUL: for a length of 3008 and a limit of 2048 the string gets 2047
    // characters, for a limit of 4096 all 3008.
    std::string longLine(std::min(length, limit - 1), '\0');
    // The extra byte is the string's own terminator, which gets overwritten with the same NUL.
    formatLine(longLine.data(), longLine.size() + 1);
    print(level, tag, info, longLine.c_str());
}

void TesselLog::print(LogLevel level, const char* tag, const TesselLogInfo& info, const char* message) {
    if (!tag) tag = kDefaultTag;
    // Thread and time are taken once, before the first destination, so that all of them show the
    // same values however long a callback takes.
    const auto threadId = static_cast<int32_t>(platform::currentThreadId());
    const int64_t timeMs = TesselTime::currentTimeMs();

    if (callbackWants(level)) tellCallbacksUnlocked(level, tag, info, message, threadId, timeMs);
    if (fileWants(level)) writeToFile(level, tag, message, threadId, timeMs);
    if (consoleWants(level)) writeToConsole(level, tag, message, threadId, timeMs);
    if (rivlogWants(level)) rivlogPrint(level, tag, message);
}

bool TesselLog::isWanted(LogLevel level) {
    return callbackWants(level) || fileWants(level) || rivlogWants(level) || consoleWants(level);
}

void TesselLog::setLogLevel(LogLevel level) { sLogLevel = level; }
TesselLog::LogLevel TesselLog::getLogLevel() { return sLogLevel; }
void TesselLog::setSDKLogLevel(LogLevel level) { sSdkLogLevel = level; }
TesselLog::LogLevel TesselLog::getSDKLogLevel() { return sSdkLogLevel; }
void TesselLog::setFileLevel(LogLevel level) { sFileLevel = level; }
TesselLog::LogLevel TesselLog::getFileLevel() { return sFileLevel; }
void TesselLog::setEnableRivlog(bool enable) { sRivlogEnabled = enable; }
bool TesselLog::isEnableRivlog() { return sRivlogEnabled; }
void TesselLog::setRivlogLevel(LogLevel level) { sRivlogLevel = level; }
TesselLog::LogLevel TesselLog::getRivlogLevel() { return sRivlogLevel; }
void TesselLog::setRivlogAsync(bool) {}
bool TesselLog::isRivlogAsync() { return false; }
// The lower bound matters to vprintfInternal, which subtracts 1 from the limit as an unsigned
// number. A limit of 1 leaves room for the NUL alone and gives empty lines.
void TesselLog::setMaxLogLength(int32_t length) { sMaxLogLength = std::clamp(length, 1, kLongestLine); }
int32_t TesselLog::getMaxLogLength() { return sMaxLogLength; }

void TesselLog::addCallback(std::shared_ptr<Callback> callback, LogLevel minLevel) {
    if (!callback) return;
    std::lock_guard lock(sinks().mutex);
    Callbacks callbacks = *sinks().callbacks;
    // Compares addresses, so an object that is added twice stays one entry and hears a line once.
    const auto known = std::ranges::find(callbacks, callback, &CallbackEntry::callback);
    if (known != callbacks.end())
        known->minLevel = minLevel;
    else
        callbacks.push_back({std::move(callback), minLevel});
    replaceCallbacks(sinks(), std::move(callbacks));
}

void TesselLog::removeCallback(const Callback* callback) {
    std::shared_ptr<const Callbacks> previous;  // outlives the lock: the callback may be destroyed with it
    std::lock_guard lock(sinks().mutex);
    // replaceCallbacks drops the logger's reference under the lock. This one keeps the callback
    // alive until the mutex is free, so that a destructor that logs doesn't wait for a mutex held
    // by its own thread.
    previous = sinks().callbacks;
    Callbacks callbacks = *previous;
    // A null or unknown pointer matches no entry, since addCallback lets no null in.
    std::erase_if(callbacks, [&](const CallbackEntry& entry) { return entry.callback.get() == callback; });
    replaceCallbacks(sinks(), std::move(callbacks));
}

// A new file in the data directory, named after the current time. Empty when there is no such directory.
static std::string defaultLogFile() {
    const std::string directory = TesselUtils::dataPath();
    if (directory.empty()) {
        TESSEL_LOGE(nullptr, "file is empty and create default file failed");
        return {};
    }
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    char name[32];
    // The name takes 23 characters of the 32. It is exact to the second, so two calls within one
    // second give the same path.
    strftime(name, sizeof name, "%Y_%m_%d_%H_%M_%S.txt", &local);
    const std::string path = TesselLog::makeLogFilePath(directory, name);
    TESSEL_LOGI(nullptr, "file is empty, use default file '%s'", path.c_str());
    return path;
}

static void logTrouble(const std::string& line) { TESSEL_LOGW(nullptr, "log file: %s", line.c_str()); }

// Runs when the process ends through exit or a return from main. _exit and a deadly signal skip
// it.
static void flushAtExit() {
    platform::SharedWait::untilExit();
    TesselLog::flushFile();
}

// Null when it can't be opened. A pipe may still lack its reader, who then gets the lines.
static std::shared_ptr<platform::LogFile> openLogFile(const std::string& path) {
    auto file = std::make_shared<platform::RollingFile>(path);
    std::error_code error;
    // errno has to be read right after open(). ENXIO is what a pipe without a reader gives; for
    // anything but a FIFO it counts as a failure like others.
    if (!file->open() && !(errno == ENXIO && std::filesystem::is_fifo(path, error))) return nullptr;
    // The static registers the handler once, at the first file that opens, however often setFile
    // is called.
    [[maybe_unused]] static const int once = std::atexit(flushAtExit);  // forked children have it, too
    return std::make_shared<platform::LogFile>("Log", std::move(file), logTrouble);
}

void TesselLog::setFile(const std::string& givenPath) {
    std::string path = givenPath;
    // Written before the swap, so this line and the next ones go to the file that was open before.
    TESSEL_LOGI(nullptr, "file: %s", path.c_str());
    if (path.empty()) path = defaultLogFile();
    if (sFileOpen) TESSEL_LOGW(nullptr, "'%s' is open", path.c_str());

    flushFile();  // it may be the same file
    // The path is still empty when there is no data directory. Then nothing is opened, and the
    // swap below merely closes the old file.
    auto file = path.empty() ? nullptr : openLogFile(path);
    const bool isOpen = file != nullptr;
    {
        std::lock_guard lock(sinks().mutex);
        sinks().file.swap(file);  // the old one ends unlocked
        // Changed under the same lock as the pointer, so that two calls of setFile at once can't
        // leave the flag of one with the file of the other.
        sFileOpen = isOpen;
    }
    if (!path.empty() && !isOpen) TESSEL_LOGE(nullptr, "'%s' can not open", path.c_str());
}

void TesselLog::flushFile() {
    // The wait happens outside the mutex, so other threads can log meanwhile.
    if (const auto file = openFile()) file->flush();
}

std::string TesselLog::makeLogFilePath(const std::string& directory, const std::string& name) {
    return directory + "/" + name;
}

void TesselLog::rivlogPrint(LogLevel level, const char* tag, const char* message) {
    // Callers may come here without print, so the range is checked again. Off ends here, and Fatal
    // (5) is lowered to Error (4) below.
    if (level < LogLevel::Verbose || level > LogLevel::Fatal || !message) return;
    const auto rivlogLevel = static_cast<int32_t>(std::min(level, LogLevel::Error));
    depend::Quillon::getInstance().writeRivlog(rivlogLevel, tag ? tag : kDefaultTag, message);
}

std::string TesselLog::formatTime(int64_t timeMs) {
    return TimeText(timeMs < 0 ? TesselTime::currentTimeMs() : timeMs).text;
}

void TesselLogStream::commit() {
    if (std::exchange(mCommitted, true)) return;
    // Goes past vprintfInternal, which is why the text gets no prefix and setMaxLogLength doesn't
    // apply.
    TesselLog::print(mLevel, mTag, mInfo, mText.str().c_str());
}

}  // namespace tesselplayer::base
