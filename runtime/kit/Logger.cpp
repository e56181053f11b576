/*
 * Turns log calls into finished lines and hands each to one sink, which passes it to the host's
 * function or prints it with a time stamp. A Logger call goes through the filter, is formatted if
 * it has a format, gets a header with its call site and object, and is cut into pieces that each
 * repeat the header. The plain C functions skip filter and header and go straight to the sink.
 * Settings shared between threads are atomics; no lock is taken here.
 */
#include "runtime/kit/Logger.h"

#include <algorithm>
#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string>

#include "runtime/kit/LogSink.h"
#include "runtime/kit/Thread.h"
#include "runtime/kit/Time.h"

namespace com::zq::plinthkit {

namespace {

constexpr char kNullText[] = "(null)";

std::atomic<LogSink> gSink = nullptr;
std::atomic<bool> gConsoleLog = false;

// Formats into `buffer`, or into `longText` when it doesn't fit. Null when the format is no good.
template <size_t N>
__attribute__((format(printf, 3, 0))) const char* formatText(char (&buffer)[N], std::string& longText,
                                                             const char* format, va_list args) {
    // The first vsnprintf uses up args, so the second pass over a long text needs a copy taken
    // before it.
    va_list again;
    va_copy(again, args);
    const int length = std::vsnprintf(buffer, N, format, args);
    const char* text = length < 0 ? nullptr : buffer;
    // The length leaves out the terminator: with N = 513 a text of 512 characters still fits, and
    // one of 513 goes to longText. The result points into one of the caller's two buffers and
    // lives no longer than they do.
    if (length >= static_cast<int>(N)) {
        longText.resize(length);
        std::vsnprintf(longText.data(), longText.size() + 1, format, again);
        text = longText.c_str();
    }
    va_end(again);
    return text;
}

}  // namespace

// Borrows its pointers for the length of one call. Callers set either object or the pair of prefix
// and id, and logm_impl picks the form of the header by that.
struct Logger::Site {
    const char* file;
    int line;
    const char* function;
    const void* object = nullptr;
    const char* prefix = nullptr;
    int id = 0;
};

// Atomics can't be copied, so each setting is loaded on its own. Later changes to one logger don't
// reach the other.
Logger::Logger(const Logger& other)
    : mTag(other.mTag),
      mConsoleOutput(other.mConsoleOutput.load(std::memory_order_relaxed)),
      mEnabled(other.enableRivlog()),
      mLevel(other.rivlogLevel()) {}

Logger::~Logger() = default;

void Logger::setConsoleLog(bool enable) { gConsoleLog.store(enable, std::memory_order_relaxed); }

void Logger::logm(const char* file, int line, const char* function, unsigned level, const void* object,
                  const char* message) {
    logm_impl({file, line, function, object}, level, message);
}

void Logger::logmId(const char* file, int line, const char* function, unsigned level, const char* prefix,
                    int id, const char* message) {
    logm_impl({file, line, function, nullptr, prefix, id}, level, message);
}

void Logger::logv(const char* file, int line, const char* function, unsigned level, const void* object,
                  const char* format, va_list args) {
    logv_impl({file, line, function, object}, level, format, args);
}

void Logger::logvId(const char* file, int line, const char* function, unsigned level, const char* prefix,
                    int id, const char* format, va_list args) {
    logv_impl({file, line, function, nullptr, prefix, id}, level, format, args);
}

void Logger::log(const char* file, int line, const char* function, unsigned level, const void* object,
                 const char* format, ...) {
    va_list args;
    va_start(args, format);
    logv(file, line, function, level, object, format, args);
    va_end(args);
}

void Logger::logId(const char* file, int line, const char* function, unsigned level, const char* prefix,
                   int id, const char* format, ...) {
    va_list args;
    va_start(args, format);
    logvId(file, line, function, level, prefix, id, format, args);
    va_end(args);
}

void Logger::logv_impl(const Site& site, unsigned level, const char* format, va_list args) {
    // Tested before formatting, so a filtered call doesn't pay for it; logm_impl tests again
    // because logm reaches it directly.
    if (!passes(level)) return;
    char buffer[513];
    std::string longText;
    if (const char* message = formatText(buffer, longText, format, args)) {
        logm_impl(site, level, message);
    } else {
        // Filtered as a warning, whatever level the call had: a threshold of 4 drops it.
        logm_impl(site, kLogWarning, "String formatting error.");
    }
}

void Logger::logm_impl(const Site& site, unsigned level, const char* message) {
    if (!passes(level)) return;
    constexpr size_t kLongestMessage = 2047, kLongestPiece = 2048;
    char text[2176];
    const auto write = [&](int lineLevel, const char* line) {
        Singleton<RivlogWrapper>::GetInstance().write(site.file, site.line, site.function, lineLevel,
                                                      mTag.c_str(), line);
    };

    const int printed =
        site.id > 0 && site.prefix
            ? std::snprintf(text, sizeof text, "[%s%04d,%s:%d,%s] ", site.prefix, site.id, site.file,
                            site.line, site.function)
            : std::snprintf(text, sizeof text, "[0x%" PRIxPTR ",%s:%d,%s] ",
                            reinterpret_cast<uintptr_t>(site.object), site.file, site.line, site.function);
    // A header that fills a piece leaves no room for text, so only a notice without header goes
    // out. Below that limit the room is at least 1.
    if (printed < 0 || static_cast<size_t>(printed) >= kLongestPiece)
        return write(kLogWarning, "Header's too big");
    const size_t header = printed;

    StringView rest = message ? message : kNullText;
    // With a header of 21 bytes, a message of 2047 makes 2068 and goes out whole, while one of
    // 3000 is cut into 2027 and 973. With a header of 129, even 2047 is cut, since 2176 bytes
    // would leave no place for the terminator.
    const bool isOneLine = rest.size() <= kLongestMessage && header + rest.size() < sizeof text;
    const size_t room = isOneLine ? rest.size() : kLongestPiece - header;
    // Runs at least once, so an empty message still gives a line with its header.
    do {
        const size_t n = lineLength(rest, room);
        // Going on with a length of 0 would never end.
        if (n == 0 && !rest.empty()) return write(kLogWarning, "The length is abnormal after splitting");
        text[header + rest.copy(text + header, n)] = 0;
        // The filter has seen the real level; the sink gets at least 2, so verbose and debug lines
        // appear as [I].
        write(static_cast<int>(std::max(level, 2u)), text);
        rest.remove_prefix(n);
    } while (!rest.empty());
}

// A thread that has already loaded the old pointer may still call it once after this returns.
void setLogSink(LogSink sink) { gSink = sink; }

// A cut is bad when the byte after it is a continuation byte (10xxxxxx), so the length steps back
// until it isn't. For "a" and a euro sign (E2 82 AC) with room 3, the bytes at 3 and 2 are AC and
// 82, so the result is 1. Text that fits is returned whole, unexamined.
size_t lineLength(std::string_view text, size_t room) {
    size_t length = std::min(text.size(), room);
    while (length > 0 && length < text.size() && (text[length] & 0xC0) == 0x80) --length;
    return length;
}

int RivlogWrapper::write(const char* /*file*/, int /*line*/, const char* /*function*/, int level,
                         const char* tag, const char* message) {
    if (!tag) tag = kNullText;
    if (!message) message = kNullText;
    // Loaded once, so the pointer tested is the one called. The count covers the bare message
    // here, but stamp, tag and newline too when printf writes the line.
    if (const LogSink sink = gSink) {
        sink(level, tag, message);
        return static_cast<int>(std::strlen(message));
    }

    using namespace std::chrono;
    // Indexed by LogLevel, so both must keep the same order.
    static constexpr const char* kLevels[] = {"[V]", "[D]", "[I]", "[W]", "[E]", "[F]", "[S]"};
    const char* levelText =
        level >= 0 && level < static_cast<int>(std::size(kLevels)) ? kLevels[level] : "[?]";

    // Shifting the clock and then reading it as UTC needs no time zone data: 20:30 on 31 December
    // becomes 04:30 on 1 January.
    const sys_time<milliseconds> now{milliseconds(av_gettime_wallclock_ms()) + hours(8)};
    const auto day = floor<days>(now);
    const year_month_day date(day);
    const hh_mm_ss time(now - day);
    return std::printf("[%04d-%02u-%02u %02d:%02d:%02d.%03d] %s [Tid: %05lu] [%s] %s\n", int(date.year()),
                       unsigned(date.month()), unsigned(date.day()), int(time.hours().count()),
                       int(time.minutes().count()), int(time.seconds().count()),
                       int(time.subseconds().count()), levelText,
                       static_cast<unsigned long>(currentThreadId()), tag, message);
}

}  // namespace com::zq::plinthkit

using com::zq::plinthkit::kNullText;
using com::zq::plinthkit::Logger;
using com::zq::plinthkit::RivlogWrapper;
using com::zq::plinthkit::Singleton;

namespace {
constexpr int kLongestLine = 4096;
}

int plinthkit_logm(int level, const char* tag, const char* file, const char* function, int line,
                   const char* message) {
    return Singleton<RivlogWrapper>::GetInstance().write(file, line, function, level, tag, message);
}

int plinthkit_logs(int level, const char* tag, const char* file, const char* function, int line,
                   const char* format, va_list args) {
    char text[kLongestLine] = "";
    std::vsnprintf(text, sizeof text, format, args);
    return plinthkit_logm(level, tag, file, function, line, text);
}

int plinthkit_logf(int level, const char* tag, const char* file, const char* function, int line,
                   const char* format, ...) {
    va_list args;
    va_start(args, format);
    const int written = plinthkit_logs(level, tag, file, function, line, format, args);
    va_end(args);
    return written;
}

int plinthkit_logl(int level, const char* tag, const char* file, const char* function, int line,
                   const char* format, va_list args) {
    char buffer[kLongestLine];
    std::string longText;
    const char* text = com::zq::plinthkit::formatText(buffer, longText, format, args);
    // longText stays empty when the text fits, up to 4095 characters, or when formatting fails;
    // the latter gives an empty line.
    if (longText.empty()) return plinthkit_logm(level, tag, file, function, line, text ? text : "");

    // The lines leave room for the call site, although this sink doesn't print it.
    const bool hasSite = file || function || line != 0;
    // With no buffer snprintf only measures. "[a,b,7]" takes 7 characters, so the room is 4089 and
    // 10000 characters become 4089, 4089 and 1822.
    const int site = hasSite ? std::snprintf(nullptr, 0, "[%s,%s,%d]", file ? file : kNullText,
                                             function ? function : kNullText, line)
                             : 0;
    // A site as long as a whole line is ignored, which keeps the room above 0 and the loop moving.
    const size_t room = site < kLongestLine ? kLongestLine - site : kLongestLine;
    int written = 0;
    for (size_t start = 0; start < longText.size(); start += room) {
        written += plinthkit_logm(level, tag, file, function, line, longText.substr(start, room).c_str());
    }
    return written;
}

int plinthkit_init_logger_wrapper() {
    Singleton<RivlogWrapper>::GetInstance();
    return 1;
}

void plinthkit_clogger_logm(Logger* logger, const char* file, int line, const char* function, unsigned level,
                            const void* object, const char* message) {
    if (logger) logger->logm(file, line, function, level, object, message);
}

// plinthkit_clogger_logf relies on the null test here.
void plinthkit_clogger_logv(Logger* logger, const char* file, int line, const char* function, unsigned level,
                            const void* object, const char* format, va_list args) {
    if (logger) logger->logv(file, line, function, level, object, format, args);
}

void plinthkit_clogger_logf(Logger* logger, const char* file, int line, const char* function, unsigned level,
                            const void* object, const char* format, ...) {
    va_list args;
    va_start(args, format);
    plinthkit_clogger_logv(logger, file, line, function, level, object, format, args);
    va_end(args);
}
