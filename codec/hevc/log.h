// The decoder's messages: to the caller's callback, or to standard output while there is none.
//
// Many begin with a function's name and a number. The number is no line of the source: it stays as it is, so
// that a message reads the same in the logs of all versions.
#pragma once

#include <atomic>

enum {
    HEVRIX_LOG_SILENT,
    HEVRIX_LOG_ERROR,
    HEVRIX_LOG_WARNING,
    HEVRIX_LOG_INFO,
    HEVRIX_LOG_DEBUG,
    HEVRIX_LOG_ALL
};

// Always called with the format "%s\n" and the finished message, from any thread of the decoder.
using HEVRIX_LOG_CALLBACK = int (*)(void* user_data, int level, const char* format, ...);

// The caller may change it while frame threads log.
struct HEVRIX_LOG_CONTEXT {
    std::atomic<HEVRIX_LOG_CALLBACK> callback = nullptr;
    std::atomic<void*> user_data = nullptr;
    std::atomic<int> level = HEVRIX_LOG_ALL;  // messages with a level above it are dropped
};

// module is put in front of the message together with the level's name; both module and log may be null.
[[gnu::format(printf, 4, 5)]] void hevrix_log(const char* module, int level, const HEVRIX_LOG_CONTEXT* log,
                                              const char* format, ...);

// Logs an error of the module "hevrix" and returns 1, the result of whatever fails.
[[gnu::cold, gnu::format(printf, 2, 3)]] int hevrix_fail(const HEVRIX_LOG_CONTEXT* log, const char* format,
                                                         ...);
