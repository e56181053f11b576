#include "platform/alsa_messages.h"

#include <cstdio>

// The header declares the local handler's call outside its own extern "C" block.
extern "C" {
#include <alsa/asoundlib.h>
}

namespace platform {

namespace {

thread_local std::string firstMessage;

[[gnu::format(printf, 5, 0)]] void keepFirst(const char* /*file*/, int /*line*/, const char* /*function*/,
                                             int /*error*/, const char* format, va_list arguments) {
    constexpr size_t kLongestMessage = 256;
    if (!firstMessage.empty()) return;
    char text[kLongestMessage];
    vsnprintf(text, sizeof text, format, arguments);
    firstMessage = text;
}

}  // namespace

AlsaMessages::AlsaMessages() : mEarlierHandler(snd_lib_error_set_local(keepFirst)) { firstMessage.clear(); }

AlsaMessages::~AlsaMessages() { snd_lib_error_set_local(mEarlierHandler); }

const std::string& AlsaMessages::first() const { return firstMessage; }

}  // namespace platform
