#include "codec/vvc/api/log.h"

#include <atomic>
#include <cstdarg>
#include <mutex>

#include "codec/common/log_line.h"

namespace {

struct log_sink {
    vvrix_log_callback callback = nullptr;
    void* user_data = nullptr;
};

std::atomic<int> threshold = VVRIX_LOG_FULL;
std::mutex sink_lock;  // keeps a callback and its user data together
log_sink sink;

const char* level_name(int level) {
    static constexpr struct {
        int level;
        const char* name;
    } kLevels[] = {{VVRIX_LOG_NONE, "none"}, {VVRIX_LOG_ERROR, "error"}, {VVRIX_LOG_WARNING, "warning"},
                   {VVRIX_LOG_INFO, "info"}, {VVRIX_LOG_DEBUG, "debug"}, {VVRIX_LOG_FULL, "full"}};
    for (const auto& entry : kLevels)
        if (entry.level >= level) return entry.name;
    return "";
}

void write_line(const char* tag, int level, const char* format, va_list arguments) {
    if (level > threshold.load(std::memory_order_relaxed)) return;
    const LOG_LINE line(tag, level_name(level), format, arguments);

    std::unique_lock lock(sink_lock);
    const log_sink to = sink;
    lock.unlock();
    if (to.callback) return to.callback(to.user_data, level, "%s", line.text());
    line.print();
}

}  // namespace

void vvrix_set_log_callback(vvrix_log_callback callback, void* user_data, int level) {
    std::lock_guard lock(sink_lock);
    sink = {callback, user_data};
    threshold = level;
}

void vvrix_log(const char* tag, int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_line(tag, level, format, arguments);
    va_end(arguments);
}

int vvrix_fault(const char* tag, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    write_line(tag, VVRIX_LOG_ERROR, format, arguments);
    va_end(arguments);
    return VVRIX_FAULTY;
}
