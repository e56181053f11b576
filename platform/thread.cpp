#include "platform/thread.h"

#include <pthread.h>
#include <unistd.h>

namespace platform {

uint32_t currentThreadId() {
    thread_local const auto id = static_cast<uint32_t>(gettid());
    return id;
}

void setCurrentThreadName(const std::string& name) {
    constexpr size_t kLongestName = 15;  // the system refuses longer ones
    if (!name.empty()) pthread_setname_np(pthread_self(), name.substr(0, kLongestName).c_str());
}

}  // namespace platform
