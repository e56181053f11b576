// Lets a stream's settings leave a mark in the host's own error reporting.
#pragma once

#include "platform/export.h"

namespace tesselplayer::orvane {

class ORVANE_EXPORT ILiveEnsurerListener {
public:
    virtual ~ILiveEnsurerListener() = default;

    // On the player's thread, at each open of a stream whose settings have "EnableNoReachCrash": 1, with
    // their "NoReachCrashStr".
    virtual void ensureNotReachHere(const char* text) = 0;
};

}  // namespace tesselplayer::orvane
