// Plain functions of the analytics service, which Orvane::setDesktopConfig starts. Any thread may call.
#pragma once

#include <cstdint>

#include "platform/export.h"

extern "C" {
ORVANE_EXPORT int64_t getDeviceId();  // the id in the kept events; 0 until the service has started
ORVANE_EXPORT void Tallyx_Flush();    // returns when the events so far are written, or after two seconds
}
