#include "tests/support/StuckResolver.h"

#include <dlfcn.h>
#include <netdb.h>

#include <condition_variable>
#include <mutex>

namespace {

constexpr std::string_view kName = "stuck.invalid";
constexpr std::chrono::seconds kPatience(120);

std::mutex gMutex;  // guards the two values below
std::condition_variable gChanged;
bool gIsStuck = false;
int gWaitingLookups = 0;

}  // namespace

// Visible, so that the libraries' calls arrive here too.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* name, const char* service,
                                                          const addrinfo* hints, addrinfo** out) {
    if (!name || name != kName) {
        const auto resolve = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
        return resolve(name, service, hints, out);
    }
    std::unique_lock lock(gMutex);
    ++gWaitingLookups;
    gChanged.notify_all();
    gChanged.wait(lock, [] { return !gIsStuck; });
    --gWaitingLookups;
    gChanged.notify_all();
    return EAI_NONAME;
}

namespace test {

StuckResolver::StuckResolver() {
    std::lock_guard lock(gMutex);
    gIsStuck = true;
}

StuckResolver::~StuckResolver() {
    std::unique_lock lock(gMutex);
    gIsStuck = false;
    gChanged.notify_all();
    gChanged.wait(lock, [] { return gWaitingLookups == 0; });
}

std::string StuckResolver::name() const { return std::string(kName); }

bool StuckResolver::awaitLookup() const {
    std::unique_lock lock(gMutex);
    return gChanged.wait_for(lock, kPatience, [] { return gWaitingLookups > 0; });
}

}  // namespace test
