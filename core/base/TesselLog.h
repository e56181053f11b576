// The logger of the live layer. One call makes one line, which reaches the host's callbacks, the log file,
// the debugger console and the reporting library, in this order. A slow disk holds up no line but an error.
#pragma once

#include <concepts>
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <type_traits>

#include "platform/export.h"

namespace tesselplayer::base {

// Where a line was written, and for which object.
struct TesselLogInfo {
    const void* id = nullptr;  // an address, or a numeric instance id
    const char* file = nullptr;
    const char* function = nullptr;
    int32_t line = 0;
};

class ORVANE_EXPORT TesselLog {
public:
    enum class LogLevel : int32_t { Verbose, Debug, Info, Warning, Error, Fatal, Off };

    // Called on the thread that logs, by several threads at once. It may log itself, and may wait for a
    // thread that calls the library, since none of the library's locks is held. A line that was logged under
    // one comes when the thread lets go of it: still in the thread's order and with its own time, but after
    // it has reached the file and the console. After a crash under a lock such lines are found there only.
    class ORVANE_EXPORT Callback {
    public:
        virtual ~Callback();
        // The texts are valid during the call only; file and function may be null. timeMs is wall-clock time.
        virtual void onLog(const LogLevel& level, const char* tag, const char* file, const char* function,
                           int32_t line, const char* message, int32_t threadId, int64_t timeMs) = 0;
    };

    // Without file and function a message begins with the short prefix "[id] ".
    __attribute__((format(printf, 3, 4))) static void printf(LogLevel level, const char* tag,
                                                             const char* format, ...);
    __attribute__((format(printf, 3, 4))) static void printf(LogLevel level, const TesselLogInfo& info,
                                                             const char* format, ...);
    __attribute__((format(printf, 4, 5))) static void printf(LogLevel level, const char* tag,
                                                             const TesselLogInfo& info, const char* format,
                                                             ...);

    // Takes any object but a text, which is the format of a line with arguments of its own.
    template <class Object>
    requires(!std::same_as<std::remove_const_t<Object>, char>)
        __attribute__((format(printf, 7, 8))) static void printf(LogLevel level, const char* tag, Object* id,
                                                                 const char* file, const char* function,
                                                                 int32_t line, const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        vprintfInternal(level, tag, {id, file, function, line}, format, arguments);
        va_end(arguments);
    }

    __attribute__((format(printf, 7, 8))) static void printf(LogLevel level, const char* tag, std::nullptr_t,
                                                             const char* file, const char* function,
                                                             int32_t line, const char* format, ...);

    // False when no destination would take a line of this level, so that its text need not be made.
    static bool isWanted(LogLevel level);

    // A line reaches the debugger console from the smaller of these two levels on.
    static void setLogLevel(LogLevel level);
    static LogLevel getLogLevel();
    static void setSDKLogLevel(LogLevel level);
    static LogLevel getSDKLogLevel();

    // In bytes with the terminating NUL; longer lines are cut. Values are kept between 1 and 64 KiB.
    static void setMaxLogLength(int32_t length);
    static int32_t getMaxLogLength();

    // A callback that is registered already only gets the new level.
    static void addCallback(std::shared_ptr<Callback> callback, LogLevel minLevel);
    static void removeCallback(const Callback* callback);

    // Opens the file for appending, in place of the one before. An empty path means a new file in the data
    // directory. Only its owner may read it, and one of another user isn't taken. When it is moved or
    // deleted, a new one begins, if the process may still make one. The lines are written on a thread of the
    // library's own. Since a crash may follow, those from Info on wait for that, some 50 us, but once the
    // disk is slow only errors do, for up to 0.1 s. flushFile waits for up to 2 s.
    static void setFile(const std::string& path);
    static void flushFile();
    static void setFileLevel(LogLevel level);
    static LogLevel getFileLevel();
    static std::string makeLogFilePath(const std::string& directory, const std::string& name);

    static void setEnableRivlog(bool enable);
    static bool isEnableRivlog();
    static void setRivlogLevel(LogLevel level);
    static LogLevel getRivlogLevel();
    static void setRivlogAsync(bool async);  // no effect: Rivlog is written like the file
    static bool isRivlogAsync();
    static void rivlogPrint(LogLevel level, const char* tag, const char* message);

    static std::string formatTime(int64_t timeMs);  // local time; a negative value means now

private:
    friend class TesselLogStream;

    static void vprintfInternal(LogLevel level, const char* tag, const TesselLogInfo& info,
                                const char* format, va_list arguments);
    static void print(LogLevel level, const char* tag, const TesselLogInfo& info, const char* message);
};

}  // namespace tesselplayer::base
