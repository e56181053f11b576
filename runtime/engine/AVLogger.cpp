/*
 * Decides which trace lines are written, builds their text in a fixed buffer and passes it to the
 * singleton logger. A scope checks its level word and category once, when it is made; its
 * constructor writes the entry line, append() collects text, and the destructor writes the exit
 * line through the same flush(). The wrapper for log callbacks is kept per thread, so it has to be
 * set on the thread that uses it.
 */
#include "runtime/engine/AVLogger.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <utility>

#include "platform/thread.h"

namespace com::zq::qxm {

namespace {

constexpr char kTag[] = "qxmn";
// Serves twice: as the lowest level word that is enabled and as the category bit that switches a
// scope off. 0x028F0000 passes the level test, 0x01FFFFFF fails it.
constexpr uint32_t kTraceFilter = 0x02000000;

thread_local plinthkit::RefPtr<AVOsWrapper> tCurrentWrapper;

// What the buffer holds afterwards, given the result of a bounded print into it.
size_t printedLength(int result, size_t room) {
    // vsnprintf returns the length that the whole text would have had, so a cut text counts as the
    // room: 600 characters into 511 give 511.
    return result < 0 ? 0 : std::min(static_cast<size_t>(result), room);
}

}  // namespace

AVLogger::AVLogger() : Logger(kTag) {
    setConsoleOutput(false);
    setEnableRivlog(true);
    setRivlogLevel(plinthkit::kLogError);
}

void AVLogger::enableConsoleOutput(int value) {
    av_set_logger_enable_refactor(true);
    setConsoleOutput(value & 0xFF);
}

bool AVLogger::isCategoryEnabled(uint32_t category) { return (category & kTraceFilter) == 0; }

bool AVLogger::isEnabled(int32_t levelWord, uint32_t category) {
    return levelWord >= static_cast<int32_t>(kTraceFilter) && isCategoryEnabled(category);
}

std::string demangledName(const std::type_info& type) {
    const std::unique_ptr<char, decltype(&free)> name(
        abi::__cxa_demangle(type.name(), nullptr, nullptr, nullptr), free);
    return name ? name.get() : type.name();
}

AVTraceScope::AVTraceScope(uint8_t flags, int32_t levelWord, uint32_t category, const void* object,
                           const char* file, const char* function, int line, const char* format, ...)
    : mEnabled(AVLogger::isEnabled(levelWord, category)),
      mFlags(flags),
      mLevelWord(levelWord),
      mObject(object),
      mFile(file),
      mFunction(function),
      mLine(line) {
    if (!mEnabled) return;
    if (format) {
        va_list arguments;
        va_start(arguments, format);
        appendFormatted(format, arguments);
        va_end(arguments);
    }
    // The flush empties the buffer, so with both flags the format's text stands in the entry line
    // alone; with kExit alone it stays and opens the exit line.
    if (mFlags & kEntry) flush(mFlags & kExit ? '{' : '^');
}

AVTraceScope::~AVTraceScope() {
    if (mFlags & kExit) flush(mFlags & kEntry ? '}' : '$');
}

void AVTraceScope::append(const char* format, ...) {
    if (!mEnabled || !(mFlags & kExit)) return;
    // The separator goes in only if a character can still follow it: at 510 of 511 it is left out.
    if (mLength > 0 && mLength < kMaxText - 1) mText[1 + mLength++] = '.';
    va_list arguments;
    va_start(arguments, format);
    appendFormatted(format, arguments);
    va_end(arguments);
}

void AVTraceScope::appendFormatted(const char* format, va_list arguments) {
    const size_t room = kMaxText - mLength;
    mLength += printedLength(vsnprintf(mText + 1 + mLength, room + 1, format, arguments), room);
}

void AVTraceScope::flush(char mark) {
    if (!mEnabled) return;
    mText[0] = mark;
    mText[1 + mLength] = '\0';
    AVLogger::GetInstance().log(mFile, mLine, mFunction, mLevelWord >> 24, mObject, "%s", mText);
    mLength = 0;
}

plinthkit::RefPtr<AVOsWrapper> av_tls_get_log_callback() { return tCurrentWrapper; }

// The swap leaves the previous reference in the parameter, which lets it go on return.
void av_tls_set_log_callback(plinthkit::RefPtr<AVOsWrapper> wrapper) { tCurrentWrapper.swap(wrapper); }

void av_set_logger_enable_refactor(bool enable) {
    AVLogger& logger = AVLogger::GetInstance();
    plinthkit_logf(plinthkit::kLogWarning, kTag, "av_logger", "av_set_logger_enable_refactor", __LINE__,
                   "logger_enbale_refactor:%d, curr: %d, level: %d", enable, logger.enableRivlog(),
                   logger.rivlogLevel());
    // Off is stricter than the level that the constructor sets: errors are then held back too.
    logger.setRivlogLevel(enable ? plinthkit::kLogInfo : plinthkit::kLogFatal);
}

void av_set_thread_name(const char* name) { platform::setCurrentThreadName(name); }

void av_log_to_callback(const plinthkit::RefPtr<AVOsWrapper>* holder, int level, int flag, const char* format,
                        ...) {
    if (!holder || !*holder || !format) return;
    char text[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    av_invoke_log_callback(holder->get(), level, flag, text);
}

}  // namespace com::zq::qxm
