#include "runtime/engine/AVOsWrapper.h"

#include <cstring>
#include <mutex>

#include "runtime/engine/AVLogger.h"

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/log.h>
}

namespace com::zq::qxm {

namespace ffmpeg {

constexpr char kLogFile[] = "ff_logger.cpp";

// The library adds a codec's offset to the levels of its lines. This one lies above the bits that hold level
// and colour, and so marks the lines of our codecs.
constexpr int kOwnCodecMark = 1 << 16;

static thread_local bool tLogsToEngine = false;

// What the library's helpers say names the codec only as their parent, and has no mark.
static bool hasOwnCodecAsParent(void* context) {
    const auto* own = context ? *static_cast<AVClass**>(context) : nullptr;
    if (!own || own->parent_log_context_offset == 0) return false;
    auto* parent =
        *reinterpret_cast<uint8_t**>(static_cast<uint8_t*>(context) + own->parent_log_context_offset);
    const auto* codec = parent ? *reinterpret_cast<AVClass**>(parent) : nullptr;
    return codec && codec->log_level_offset_offset != 0 &&
           *reinterpret_cast<int*>(parent + codec->log_level_offset_offset) == kOwnCodecMark;
}

// The media library has one callback for the process, so threads that never worked for a player keep its
// default.
static void ff_tls_callback(void* context, int level, const char* format, va_list arguments) {
    if (level >= kOwnCodecMark) {
        level -= kOwnCodecMark;
    } else if (!tLogsToEngine && !hasOwnCodecAsParent(context)) {
        av_log_default_callback(context, level, format, arguments);
        return;
    }
    if (level > AV_LOG_ERROR) return;
    if (strstr(format, "not on whitelist")) return;  // probing is to open no decoder for pictures
    char line[512];
    int printPrefix = 1;
    av_log_format_line2(context, level, format, arguments, line, sizeof(line), &printPrefix);
    if (const auto wrapper = av_tls_get_log_callback()) {
        // What is worse than an error ends playback, but the library gives no code with it.
        const int kind = level == AV_LOG_ERROR ? AVOsWrapper::kErrorText : AVOsWrapper::kErrorWithCode;
        av_invoke_log_callback(wrapper.get(), kind, 0, line);
    }
    AV_LOGE(context, "%.*s", static_cast<int>(strcspn(line, "\n")), line);
}

static void installCallback() {
    static std::once_flag installed;
    std::call_once(installed, [] { av_log_set_callback(ff_tls_callback); });
}

}  // namespace ffmpeg

void AVOsWrapper::attachThread() {
    ffmpeg::installCallback();
    ffmpeg::tLogsToEngine = true;
}

void attachCodecLog(AVCodecContext* context) {
    ffmpeg::installCallback();
    context->log_level_offset = ffmpeg::kOwnCodecMark;
}

std::string playerNameSuffix(int32_t playerType, int32_t number, char firstTag, char secondTag) {
    constexpr std::string_view kTypeLetters = "LVR";
    const bool isKnown = playerType >= 0 && playerType < std::ssize(kTypeLetters);
    std::string suffix = {'-', isKnown ? kTypeLetters[playerType] : 'N'};
    suffix += std::to_string(number);
    if (firstTag && secondTag) suffix += {firstTag, secondTag};
    return suffix;
}

int64_t av_invoke_log_callback(AVOsWrapper* wrapper, int kind, int value, const char* text) {
    const plinthkit::RefPtr<AVOsWrapper> pinned(wrapper);
    if (kind == AVOsWrapper::kErrorWithCode) wrapper->lastErrorCode = value;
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
