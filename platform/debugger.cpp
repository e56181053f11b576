#include "platform/debugger.h"

#include <time.h>

#include <atomic>
#include <cstdio>
#include <fstream>
#include <string>

namespace platform {
namespace {

bool readTracerPid() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        int pid = 0;
        if (word == "TracerPid:") return (status >> pid) && pid != 0;
    }
    return false;
}

}  // namespace

bool isDebuggerAttached() {
    static std::atomic<time_t> lastLook = -1;
    static std::atomic<bool> attached = false;

    timespec now{};
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    if (lastLook != now.tv_sec) {
        lastLook = now.tv_sec;
        attached = readTracerPid();
    }
    return attached;
}

void writeToDebugger(std::string_view text) {
    if (isDebuggerAttached()) std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace platform
