// Logging to standard output: one line per call, stamped with the time at UTC+8, level, thread and tag.
// Any thread may log.
#pragma once

#include <atomic>
#include <cstdarg>

#include "platform/export.h"
#include "runtime/kit/Singleton.h"
#include "runtime/kit/String.h"

namespace com::zq::plinthkit {

enum LogLevel { kLogVerbose, kLogDebug, kLogInfo, kLogWarning, kLogError, kLogFatal, kLogSilent };

// Writes what is switched on and has at least the threshold's level. Each line starts with the call site and
// the address or the number of the object it is about; long messages are split into several lines.
class ORVANE_EXPORT Logger {
public:
    explicit Logger(const char* tag) : mTag(String::fromChars(tag)) {}
    Logger(const Logger& other);
    Logger& operator=(const Logger&) = delete;
    virtual ~Logger();

    void setEnableRivlog(bool enable) { mEnabled.store(enable, std::memory_order_relaxed); }
    bool enableRivlog() const { return mEnabled.load(std::memory_order_relaxed); }
    void setRivlogLevel(unsigned level) { mLevel.store(level, std::memory_order_relaxed); }
    unsigned rivlogLevel() const { return mLevel.load(std::memory_order_relaxed); }

    // Stored only: every line reaches the console already.
    void setConsoleOutput(bool enable) { mConsoleOutput.store(enable, std::memory_order_relaxed); }
    static void setConsoleLog(bool enable);

    void logm(const char* file, int line, const char* function, unsigned level, const void* object,
              const char* message);
    void log(const char* file, int line, const char* function, unsigned level, const void* object,
             const char* format, ...) __attribute__((format(printf, 7, 8)));
    void logv(const char* file, int line, const char* function, unsigned level, const void* object,
              const char* format, va_list args) __attribute__((format(printf, 7, 0)));

    // The same for an object known by a prefix and a number above 0.
    void logmId(const char* file, int line, const char* function, unsigned level, const char* prefix, int id,
                const char* message);
    void logId(const char* file, int line, const char* function, unsigned level, const char* prefix, int id,
               const char* format, ...) __attribute__((format(printf, 8, 9)));
    void logvId(const char* file, int line, const char* function, unsigned level, const char* prefix, int id,
                const char* format, va_list args) __attribute__((format(printf, 8, 0)));

private:
    struct Site;  // where a line comes from and which object it is about

    bool passes(unsigned level) const { return enableRivlog() && level >= rivlogLevel(); }
    void logm_impl(const Site& site, unsigned level, const char* message);
    void logv_impl(const Site& site, unsigned level, const char* format, va_list args)
        __attribute__((format(printf, 4, 0)));

    const String mTag;
    std::atomic<bool> mConsoleOutput = false;
    std::atomic<bool> mEnabled = false;
    std::atomic<unsigned> mLevel = kLogInfo;
};

// The sink of all lines.
class ORVANE_EXPORT RivlogWrapper {
public:
    // Returns the number of characters written.
    int write(const char* file, int line, const char* function, int level, const char* tag,
              const char* message);
};

}  // namespace com::zq::plinthkit

// Logging without a Logger. Nothing is filtered. They return the number of characters written.
extern "C" {
ORVANE_EXPORT int plinthkit_logm(int level, const char* tag, const char* file, const char* function, int line,
                                 const char* message);
// Cut after 4095 characters.
ORVANE_EXPORT int plinthkit_logs(int level, const char* tag, const char* file, const char* function, int line,
                                 const char* format, va_list args) __attribute__((format(printf, 6, 0)));
ORVANE_EXPORT int plinthkit_logf(int level, const char* tag, const char* file, const char* function, int line,
                                 const char* format, ...) __attribute__((format(printf, 6, 7)));
// Longer text goes into several lines.
ORVANE_EXPORT int plinthkit_logl(int level, const char* tag, const char* file, const char* function, int line,
                                 const char* format, va_list args) __attribute__((format(printf, 6, 0)));

ORVANE_EXPORT int plinthkit_init_logger_wrapper();  // 1

// The Logger's operations for code that can't use the class. A null logger does nothing.
ORVANE_EXPORT void plinthkit_clogger_logm(com::zq::plinthkit::Logger* logger, const char* file, int line,
                                          const char* function, unsigned level, const void* object,
                                          const char* message);
ORVANE_EXPORT void plinthkit_clogger_logv(com::zq::plinthkit::Logger* logger, const char* file, int line,
                                          const char* function, unsigned level, const void* object,
                                          const char* format, va_list args)
    __attribute__((format(printf, 7, 0)));
ORVANE_EXPORT void plinthkit_clogger_logf(com::zq::plinthkit::Logger* logger, const char* file, int line,
                                          const char* function, unsigned level, const void* object,
                                          const char* format, ...) __attribute__((format(printf, 7, 8)));
}
