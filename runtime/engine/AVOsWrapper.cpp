#include "runtime/engine/AVOsWrapper.h"

#include <cstring>
#include <mutex>

#include "runtime/engine/AVLogger.h"

extern "C" {
#include <libavutil/log.h>
}

namespace com::zq::qxm {

namespace ffmpeg {

constexpr char kLogFile[] = "ff_logger.cpp";

static thread_local bool tLogsToEngine = false;

// The media library has one callback for the process, so threads that never worked for a player keep its
// default.
static void ff_tls_callback(void* context, int level, const char* format, va_list arguments) {
    if (!tLogsToEngine) {
        av_log_default_callback(context, level, format, arguments);
        return;
    }
    if (level > AV_LOG_ERROR) return;
    char line[512];
    int printPrefix = 1;
    av_log_format_line2(context, level, format, arguments, line, sizeof(line), &printPrefix);
    // Kind 0 is an error that ends playback. The library gives no error code with its lines.
    if (const auto wrapper = av_tls_get_log_callback()) {
        av_invoke_log_callback(wrapper.get(), level == AV_LOG_ERROR ? 1 : 0, 0, line);
    }
    AV_LOG(4, context, "%.*s", static_cast<int>(strcspn(line, "\n")), line);
}

}  // namespace ffmpeg

void AVOsWrapper::attachThread() {
    static std::once_flag installed;
    std::call_once(installed, [] { av_log_set_callback(ffmpeg::ff_tls_callback); });
    ffmpeg::tLogsToEngine = true;
}

int64_t av_invoke_log_callback(AVOsWrapper* wrapper, int kind, int value, const char* text) {
    const plinthkit::RefPtr<AVOsWrapper> pinned(wrapper);
    if (kind == 0) wrapper->lastErrorCode = value;
    const AVOsWrapper::TextCallback callback = wrapper->textCallback;
    return callback ? callback(wrapper, kind, value, text) : 0;
}

void av_invoke_notify_callback(AVOsWrapper* wrapper, int32_t what, int32_t code, int32_t lifeId,
                               const char* info) {
    if (!wrapper) return;
    const plinthkit::RefPtr<AVOsWrapper> pinned(wrapper);
    if (const AVOsWrapper::NotifyCallback callback = wrapper->notifyCallback)
        callback(wrapper, what, code, lifeId, info);
}

}  // namespace com::zq::qxm
