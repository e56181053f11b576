/*
 * Filters log lines by a threshold, formats them, and prints them or hands them to the one
 * registered callback. A thread with an active held log queues its lines there instead, and
 * hand_out delivers them later without a lock. The threshold, the callback and its user data are
 * shared between threads, while the choice of held log belongs to each thread.
 */
#include "codec/vvc/api/log.h"

#include <atomic>
#include <cstdarg>
#include <new>
#include <utility>

#include "codec/common/log_line.h"

namespace {

struct log_sink {
    vvrix_log_callback callback = nullptr;
    void* user_data = nullptr;
};

std::atomic<int> threshold = VVRIX_LOG_FULL;
std::mutex sink_lock;  // keeps a callback and its user data together
log_sink sink;

thread_local vvrix_held_log* held_log = nullptr;

const char* level_name(int level) {
    static constexpr struct {
        int level;
        const char* name;
    } kLevels[] = {{VVRIX_LOG_NONE, "none"}, {VVRIX_LOG_ERROR, "error"}, {VVRIX_LOG_WARNING, "warning"},
                   {VVRIX_LOG_INFO, "info"}, {VVRIX_LOG_DEBUG, "debug"}, {VVRIX_LOG_FULL, "full"}};
    // The table must ascend, because the first entry at or above the level wins: a value between
    // two levels takes the higher one's name.
    for (const auto& entry : kLevels)
        if (entry.level >= level) return entry.name;
    return "";
}

// Returns a copy, so the callback runs without sink_lock and may itself call
// vvrix_set_log_callback.
log_sink current_sink() {
    std::lock_guard lock(sink_lock);
    return sink;
}

void write_line(const char* tag, int level, const char* format, va_list arguments) {
    if (level > threshold.load(std::memory_order_relaxed)) return;
    const LOG_LINE line(tag, level_name(level), format, arguments);
    const log_sink to = current_sink();
    if (!to.callback)
        line.print();
    else if (held_log)
        held_log->add(level, line.text());
    else
        to.callback(to.user_data, level, "%s", line.text());
}

}  // namespace

vvrix_held_log::scope::scope(vvrix_held_log* log) : mOuter(std::exchange(held_log, log)) {}
vvrix_held_log::scope::~scope() { held_log = mOuter; }

void vvrix_held_log::add(int level, const char* text) try {
    std::lock_guard lock(mLock);
    mEntries.push_back({level, text});
} catch (const std::bad_alloc&) {
    // Then this line is lost.
}

void vvrix_held_log::hand_out() {
    std::unique_lock lock(mLock);
    // Moved into a local first, since a callback may destroy this object: nothing of it is touched
    // after the unlock.
    const std::vector<entry> entries = std::move(mEntries);
    mEntries.clear();
    lock.unlock();
    for (const entry& line : entries)
        if (const log_sink to = current_sink(); to.callback)
            to.callback(to.user_data, line.level, "%s", line.text.c_str());
}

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
