// Threads as the operating system sees them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace platform {

uint32_t currentThreadId();                          // asked from the system once per thread
void setCurrentThreadName(const std::string& name);  // an empty name changes nothing; long ones are cut

// For a thread that may be there before the host has arranged who gets its signals.
void leaveSignalsToHost();

// Runs the function on a thread that nobody joins. 0, or the system's error code. A stack size of 0 or less
// is the default. A stack never grows beyond its size here, and codecs need about 1 MiB, so none gets less.
int startDetachedThread(int64_t stackSize, void* (*function)(void*), void* argument);

// The same with the default stack. False when the system refuses: then nothing runs.
bool startDetachedThread(std::function<void()> work);

}  // namespace platform
