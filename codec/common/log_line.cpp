/*
 * Formats prefix and message into one fixed buffer; printing flushes at once, so a message
 * survives a later crash.
 */
#include "codec/common/log_line.h"

#include <cstdio>

LOG_LINE::LOG_LINE(const char* module, const char* level_name, const char* format, va_list arguments) {
    const int prefix = module ? snprintf(mText, sizeof(mText), "%-4s [%s]: ", module, level_name) : 0;
    vsnprintf(mText + prefix, sizeof(mText) - prefix, format, arguments);
}

void LOG_LINE::print() const {
    fputs(mText, stdout);
    fflush(stdout);
}
