// The decoder's messages: to the caller's callback, or to standard output while there is none.
#pragma once

#include <atomic>

enum { HEVRIX_LOG_ERROR = 1, HEVRIX_LOG_WARNING, HEVRIX_LOG_INFO, HEVRIX_LOG_DEBUG };

// Always called with the format "%s\n" and the finished message, from any thread of the decoder.
using HEVRIX_LOG_CALLBACK = int (*)(void* user_data, int level, const char* format, ...);

struct HEVRIX_LOG_CONTEXT {
    HEVRIX_LOG_CALLBACK callback = nullptr;
    void* user_data = nullptr;
    std::atomic<int> level = 5;  // 0 to 5; messages with a level above it are dropped
};

// module is put in front of the message together with the level's name; both module and log may be null.
void hevrix_log(const char* module, int level, const HEVRIX_LOG_CONTEXT* log, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
