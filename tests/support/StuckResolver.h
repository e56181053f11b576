// A name server that doesn't answer, and hosts with several addresses. A program that links this has
// getaddrinfo replaced; other names resolve as ever.
#pragma once

#include <chrono>
#include <string>
#include <vector>

namespace test {

// Lookups of its name block for as long as it lives, and then fail. One at a time.
class StuckResolver {
public:
    StuckResolver();
    ~StuckResolver();  // waits until the lookups have returned

    std::string name() const;
    bool awaitLookup() const;  // false after a very generous time
};

// A name with these addresses, in this order, for as long as it lives. One at a time, and each with a name of
// its own, since the player remembers addresses. Each lookup takes the delay.
class KnownHost {
public:
    explicit KnownHost(std::vector<std::string> ips, std::chrono::milliseconds delay = {});
    ~KnownHost();

    std::string name() const;
};

// An IP of this machine that no test of the process has had: the library remembers where a server has failed.
std::string newIp();

// An address that neither accepts connections nor refuses them.
class BlackHole {
public:
    BlackHole(const std::string& ip, int port);
    ~BlackHole();

private:
    int mListener, mClient;  // the one client that it has room for
};

}  // namespace test
