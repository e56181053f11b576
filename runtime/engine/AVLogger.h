// The engine's log, and the trace lines that its operations write on entry and exit.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <typeinfo>

#include "runtime/engine/AVOsWrapper.h"
#include "runtime/kit/Logger.h"

namespace com::zq::qxm {

// Only errors are written until the refactored output is switched on.
class AVLogger : public plinthkit::Logger, public plinthkit::Singleton<AVLogger> {
public:
    // Switches the refactored output on, then stores the console flag.
    void enableConsoleOutput(int value);

    // Whether trace scopes of this level word and category write anything.
    static bool isEnabled(int32_t levelWord, uint32_t category);
    static bool isCategoryEnabled(uint32_t category);

private:
    friend struct plinthkit::Singleton<AVLogger>;
    AVLogger();
};

// Function names as the log shows them: __PRETTY_FUNCTION__ without result type and arguments.
template <size_t N>
struct AVFunctionName {
    consteval AVFunctionName(const char (&pretty)[N]) {
        constexpr std::string_view kVirtual = "virtual ";
        const std::string_view text(pretty, N - 1);
        const size_t end = text.find('(');
        const size_t blank = text.rfind(' ', end);
        size_t length = 0;
        if (text.starts_with(kVirtual)) {
            for (char c : kVirtual) name[length++] = c;
        }
        for (size_t i = blank == text.npos ? 0 : blank + 1; i < end; ++i) name[length++] = pretty[i];
    }

    char name[N] = {};
};

std::string demangledName(const std::type_info& type);

// A template argument as the log shows it: "class com::zq::qxm::AVMessage *".
template <class T>
std::string loggedTypeName() {
    if constexpr (std::is_pointer_v<T>) {
        return loggedTypeName<std::remove_pointer_t<T>>() + " *";
    } else {
        return std::string(std::is_class_v<T> ? "class " : "") + demangledName(typeid(T));
    }
}

// Writes one formatted line; a source file that uses it defines kLogFile, its name in the log.
#define AV_LOG(level, object, ...)                                                                    \
    do {                                                                                              \
        static constexpr ::com::zq::qxm::AVFunctionName function(__PRETTY_FUNCTION__);                \
        ::com::zq::qxm::AVLogger::GetInstance().log(kLogFile, __LINE__, function.name, level, object, \
                                                    __VA_ARGS__);                                     \
    } while (0)
#define AV_LOGI(...) AV_LOG(::com::zq::plinthkit::kLogInfo, __VA_ARGS__)
#define AV_LOGW(...) AV_LOG(::com::zq::plinthkit::kLogWarning, __VA_ARGS__)
#define AV_LOGE(...) AV_LOG(::com::zq::plinthkit::kLogError, __VA_ARGS__)

// Writes a line when it is made and one when it ends, as the flags ask. Lives on the stack of the operation
// that it traces.
class AVTraceScope {
public:
    enum Flags : uint8_t { kEntry = 1, kExit = 2, kBoth = 3 };
    // Level words, both of lines at the level of information.
    static constexpr int32_t kOperation = 0x028E0000, kLifetime = 0x028F0000;

    // The top byte of the level word is the level of the lines. The format may be null.
    [[gnu::format(printf, 9, 10)]] AVTraceScope(uint8_t flags, int32_t levelWord, uint32_t category,
                                                const void* object, const char* file, const char* function,
                                                int line, const char* format, ...);
    ~AVTraceScope();
    AVTraceScope(const AVTraceScope&) = delete;
    AVTraceScope& operator=(const AVTraceScope&) = delete;

    // Adds to the line that is written at the end.
    [[gnu::format(printf, 2, 3)]] void append(const char* format, ...);
    // Writes what has been collected now, marked with the character.
    void flush(char mark);

private:
    static constexpr size_t kMaxText = 511;

    void appendFormatted(const char* format, va_list arguments);

    const bool mEnabled;
    const uint8_t mFlags;
    const int32_t mLevelWord;
    const void* const mObject;
    const char* const mFile;
    const char* const mFunction;
    const int mLine;
    size_t mLength = 0;
    char mText[1 + kMaxText + 1];  // the mark, mLength characters, the end
};

// Open a trace scope named `trace` in a member function: one that writes both lines, or the first one only.
#define AV_TRACE(...) AV_TRACE_WITH(kBoth, __VA_ARGS__)
#define AV_TRACE_ENTRY(...) AV_TRACE_WITH(kEntry, __VA_ARGS__)
#define AV_TRACE_WITH(flags, ...)                                                                   \
    static constexpr ::com::zq::qxm::AVFunctionName tracedFunction(__PRETTY_FUNCTION__);            \
    ::com::zq::qxm::AVTraceScope trace(::com::zq::qxm::AVTraceScope::flags,                         \
                                       ::com::zq::qxm::AVTraceScope::kOperation, 0, this, kLogFile, \
                                       tracedFunction.name, __LINE__, __VA_ARGS__)

// The wrapper of the player that the calling thread works for; null on threads that no player started.
plinthkit::RefPtr<AVOsWrapper> av_tls_get_log_callback();
void av_tls_set_log_callback(plinthkit::RefPtr<AVOsWrapper> wrapper);

void av_set_logger_enable_refactor(bool enable);
void av_set_thread_name(const char* name);  // names the calling thread; the platform keeps 15 bytes

// Formats a line of at most 511 bytes and hands it to the wrapper's text callback. Players hand out the
// address of their wrapper reference as key::kLogCallback; nothing happens when it or the reference is null.
[[gnu::format(printf, 4, 5)]] void av_log_to_callback(const plinthkit::RefPtr<AVOsWrapper>* holder, int level,
                                                      int flag, const char* format, ...);

}  // namespace com::zq::qxm
