#include "codec/hevc/log.h"

#include <cstdarg>
#include <cstdio>

void hevrix_log(const char* module, int level, const HEVRIX_LOG_CONTEXT* log, const char* format, ...) {
    static constexpr const char* kLevelNames[] = {"", "error", "warning", "info", "debug"};
    if (level > (log ? log->level.load() : 5)) return;

    char message[1024];
    int length = 0;
    if (module) length = snprintf(message, sizeof(message), "%-4s [%s]: ", module, kLevelNames[level]);
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(message + length, sizeof(message) - length, format, arguments);
    va_end(arguments);

    if (log && log->callback) {
        log->callback(log->user_data, level, "%s\n", message);
        return;
    }
    fputs(message, stdout);
    fflush(stdout);
}
