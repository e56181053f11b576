// A name server that doesn't answer. A program that links this has getaddrinfo replaced; other names resolve
// as ever.
#pragma once

#include <string>

namespace test {

// Lookups of its name block for as long as it lives, and then fail. One at a time.
class StuckResolver {
public:
    StuckResolver();
    ~StuckResolver();  // waits until the lookups have returned

    std::string name() const;
    bool awaitLookup() const;  // false after a very generous time
};

}  // namespace test
