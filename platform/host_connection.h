// Finds a host and connects to it, past those of its addresses and of the system's name servers that are
// dead.
#pragma once

#include <sys/socket.h>

#include <chrono>
#include <functional>
#include <string>
#include <vector>

#include "platform/interrupter.h"

namespace platform {

struct HostAddress {
    sockaddr_storage storage = {};
    socklen_t size = 0;

    std::string ip() const;
};

// For a name or an IP, in the order in which to try them. None when the name is unknown, when nobody has
// answered in time, and after an interrupt.
std::vector<HostAddress> findHost(const std::string& host, const std::string& port,
                                  std::chrono::milliseconds timeout, const Interrupter& interrupter);

// A server that accepts connections may still be of no use: it hangs, or the way to it loses large packets.
// For some minutes its address then comes behind the others of a name, in the whole process.
void noteFailure(const std::string& ip, const std::string& port);
// As findHost does. The one that has failed last comes last, so that all of them get their turn.
void putFailedLast(std::vector<std::string>& ips, const std::string& port);

// Has the system's resolver ask the next name server after a second of silence, not 5, on the calling thread.
void askNameServersEverySecond();

struct HostConnection {
    int socket = -1;  // the caller's, and non-blocking; -1 after a failure
    std::string ip;   // of the server
    int error = 0;    // errno; ECANCELED after an interrupt
};

// Takes the address that answers first. A silent one holds the next up for a moment only; all have to answer
// within the time-out. Only the first few are tried: a name may have thousands. `prepare` sees each socket
// before it connects.
HostConnection connectToHost(const std::vector<HostAddress>& addresses, std::chrono::milliseconds timeout,
                             const Interrupter& interrupter,
                             const std::function<void(int socket)>& prepare = {});

}  // namespace platform
