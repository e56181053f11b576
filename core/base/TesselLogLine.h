// How the live layer's own sources write log lines:
//   TESSEL_LOGW(this, "url is empty, line: %s", name.c_str());
// The first argument is the object's address, its instance id or nullptr. Arguments are evaluated only when
// some destination takes the line.
#pragma once

#include <concepts>
#include <cstdint>
#include <sstream>
#include <string>

#include "core/base/TesselLog.h"

namespace tesselplayer::base {

inline const void* logId(const void* object) { return object; }
inline const void* logId(std::integral auto instanceId) {
    return reinterpret_cast<const void*>(static_cast<uintptr_t>(instanceId));
}

// The name of a source file without its ending.
struct SourceName {
    char text[64]{};

    template <size_t N>
    consteval SourceName(const char (&file)[N]) {
        for (size_t i = 0; file[i] != '.' && file[i] != '\0'; ++i) text[i] = file[i];
    }
};
template <SourceName name>
constexpr const char* sourceName() {
    return name.text;
}

// Collects one line from pieces and logs it when committed or destroyed. Such a line carries no prefix and
// may be longer than others.
class TesselLogStream {
public:
    TesselLogStream(TesselLog::LogLevel level, const char* tag, const void* id, const char* file,
                    const char* function, int32_t line)
        : mLevel(level), mTag(tag), mInfo{id, file, function, line} {}
    ~TesselLogStream() { commit(); }
    TesselLogStream(const TesselLogStream&) = delete;
    TesselLogStream& operator=(const TesselLogStream&) = delete;

    std::ostringstream& stream() { return mText; }
    void commit();  // a second call does nothing

private:
    const TesselLog::LogLevel mLevel;
    const char* const mTag;
    const TesselLogInfo mInfo;
    std::ostringstream mText;
    bool mCommitted = false;
};

}  // namespace tesselplayer::base

#define TESSEL_LOG_INFO(id)                                                                           \
    ::tesselplayer::base::TesselLogInfo {                                                             \
        ::tesselplayer::base::logId(id), ::tesselplayer::base::sourceName<__FILE_NAME__>(), __func__, \
            __LINE__                                                                                  \
    }
#define TESSEL_LOG(level, id, ...)                                                                       \
    do {                                                                                                 \
        if (::tesselplayer::base::TesselLog::isWanted(::tesselplayer::base::TesselLog::LogLevel::level)) \
            ::tesselplayer::base::TesselLog::printf(::tesselplayer::base::TesselLog::LogLevel::level,    \
                                                    TESSEL_LOG_INFO(id), __VA_ARGS__);                   \
    } while (false)

#define TESSEL_LOGV(id, ...) TESSEL_LOG(Verbose, id, __VA_ARGS__)
#define TESSEL_LOGD(id, ...) TESSEL_LOG(Debug, id, __VA_ARGS__)
#define TESSEL_LOGI(id, ...) TESSEL_LOG(Info, id, __VA_ARGS__)
#define TESSEL_LOGW(id, ...) TESSEL_LOG(Warning, id, __VA_ARGS__)
#define TESSEL_LOGE(id, ...) TESSEL_LOG(Error, id, __VA_ARGS__)

// Reports a broken expectation; the program goes on. The second form adds a message:
//   if (!onThread) TESSEL_CHECK_FAILED_MSG("mLooper->isCurrentThread()", "called on a wrong thread");
#define TESSEL_CHECK_FAILED(condition) TESSEL_LOG(Fatal, nullptr, "CHECK failed: (%s)", condition)
#define TESSEL_CHECK_FAILED_MSG(condition, format, ...) \
    TESSEL_LOG(Fatal, nullptr, "CHECK failed: (%s): " format, condition __VA_OPT__(, ) __VA_ARGS__)
