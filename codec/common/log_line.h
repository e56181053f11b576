// The form that both decoders give their messages.
#pragma once

#include <cstdarg>

class LOG_LINE {
public:
    // The module, unless it is null, goes in front together with the level's name.
    LOG_LINE(const char* module, const char* level_name, const char* format, va_list arguments);

    const char* text() const { return mText; }
    void print() const;  // to standard output, for callers without a callback

private:
    char mText[1024];  // what is longer is cut
};
