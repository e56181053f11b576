/*
 * Formats a message with its module and level name and hands it to the callback, or prints it when
 * there is none. Both entry points go through write_line, where a null log means no level limit
 * and no callback.
 */
#include "codec/hevc/log.h"

#include "codec/common/log_line.h"

namespace {

void write_line(const char* module, int level, const HEVRIX_LOG_CONTEXT* log, const char* format,
                va_list arguments) {
    // Indexed by level, 0 to 4; HEVRIX_LOG_ALL is a limit for the log and has no name here.
    static constexpr const char* kLevelNames[] = {"", "error", "warning", "info", "debug"};
    if (log && level > log->level) return;
    const LOG_LINE line(module, kLevelNames[level], format, arguments);
    // Loaded once, since another thread may set it to null between the test and the call.
    if (const HEVRIX_LOG_CALLBACK callback = log ? log->callback.load() : nullptr)
        callback(log->user_data, level, "%s\n", line.text());
    else
        line.print();
}

}  // namespace

void hevrix_log(const char* module, int level, const HEVRIX_LOG_CONTEXT* log, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_line(module, level, log, format, arguments);
    va_end(arguments);
}

int hevrix_fail(const HEVRIX_LOG_CONTEXT* log, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_line("hevrix", HEVRIX_LOG_ERROR, log, format, arguments);
    va_end(arguments);
    return 1;
}
