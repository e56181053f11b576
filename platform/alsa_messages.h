// ALSA writes its complaints to standard error, which is the host's: eight lines for each attempt to open a
// sound card that isn't there.
#pragma once

#include <cstdarg>
#include <string>

namespace platform {

// Takes the messages of its own thread while it lives. A handler that the host has installed still gets them
// instead.
class AlsaMessages {
public:
    AlsaMessages();
    ~AlsaMessages();
    AlsaMessages(const AlsaMessages&) = delete;
    AlsaMessages& operator=(const AlsaMessages&) = delete;

    const std::string& first() const;  // it names the cause; empty when there was none

private:
    using Handler = void (*)(const char*, int, const char*, int, const char*, va_list);

    const Handler mEarlierHandler;
};

}  // namespace platform
