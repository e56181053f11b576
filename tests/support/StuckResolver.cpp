/*
 * Replaces getaddrinfo for the whole process and steers its answers by globals under one mutex.
 * The stuck name waits on the condition variable until the StuckResolver goes, names with the
 * known suffix get the KnownHost's addresses, and other names go on to the system. Neither object
 * has members of its own, so a second one of its kind would overwrite the first one's state. Apart
 * from that, the code hands out loopback addresses and keeps a listener's queue full.
 */
#include "tests/support/StuckResolver.h"

#include <arpa/inet.h>
#include <dlfcn.h>
#include <netdb.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>

namespace {

constexpr std::string_view kName = "stuck.invalid", kKnownNames = ".known.invalid";
constexpr std::chrono::seconds kPatience(120);

std::mutex gMutex;  // guards the values below
std::condition_variable gChanged;
bool gIsStuck = false;
int gWaitingLookups = 0;
std::string gKnownName;
std::vector<std::string> gKnownIps;
std::chrono::milliseconds gDelay;

// RTLD_NEXT finds the definition that follows this one in the search order. A plain call of
// getaddrinfo would come back here and recurse.
auto systemResolver() { return reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo")); }

// Each answer is a block of its own, so that freeaddrinfo takes a joined list too.
int answerKnownName(std::string_view name, const char* service, const addrinfo* hints, addrinfo** out) {
    // The lock is free during the sleep, so that other lookups and the objects' constructors can
    // go on. The name is compared afterwards: a host that went away during the delay is no longer
    // found.
    std::unique_lock lock(gMutex);
    const auto delay = gDelay;
    lock.unlock();
    std::this_thread::sleep_for(delay);
    lock.lock();
    if (name != gKnownName) return EAI_NONAME;
    for (const std::string& ip : gKnownIps) {
        // The address is numeric, so no name server is asked. Afterwards `out` moves on to the
        // null ai_next at the end of the list, where the next address hangs its answer.
        if (const int error = systemResolver()(ip.c_str(), service, hints, out)) return error;
        while (*out) out = &(*out)->ai_next;
    }
    return 0;
}

}  // namespace

// Visible, so that the libraries' calls arrive here too.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* name, const char* service,
                                                          const addrinfo* hints, addrinfo** out) {
    if (name && std::string_view(name).ends_with(kKnownNames))
        return answerKnownName(name, service, hints, out);
    if (!name || name != kName) return systemResolver()(name, service, hints, out);
    std::unique_lock lock(gMutex);
    // Counted before the wait, so that awaitLookup sees the lookup while it blocks. Without a
    // living StuckResolver the wait ends at once, and the name just fails.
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

// The wait gives up the lock, which the woken lookups need to count themselves out.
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

KnownHost::KnownHost(std::vector<std::string> ips, std::chrono::milliseconds delay) {
    std::lock_guard lock(gMutex);
    static int count = 0;
    gKnownName = std::to_string(++count) + std::string(kKnownNames);
    gDelay = delay;
    gKnownIps = std::move(ips);
}

KnownHost::~KnownHost() {
    std::lock_guard lock(gMutex);
    gKnownName.clear();
}

std::string KnownHost::name() const {
    std::lock_guard lock(gMutex);
    return gKnownName;
}

std::string newIp() {
    static std::atomic<int> count = 0;
    const int number = ++count;
    return "127.1." + std::to_string(number / 250) + '.' + std::to_string(number % 250 + 1);
}

BlackHole::BlackHole(const std::string& ip, int port)
    : mListener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      mClient(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const sockaddr_in address = {AF_INET, htons(port), {inet_addr(ip.c_str())}, {}};
    const auto* target = reinterpret_cast<const sockaddr*>(&address);
    // A queue of length 0 has room for one connection; the system ignores the next.
    if (bind(mListener, target, sizeof(address)) != 0 || listen(mListener, 0) != 0 ||
        connect(mClient, target, sizeof(address)) != 0)
        throw std::system_error(errno, std::generic_category(), "black hole");
}

BlackHole::~BlackHole() {
    close(mClient);
    close(mListener);
}

}  // namespace test
