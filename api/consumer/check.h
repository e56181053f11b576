// Tells which of a program's checks failed.
#pragma once

#include <cstdio>

inline bool check(bool passed, const char* what) {
    if (!passed) std::fprintf(stderr, "failed: %s\n", what);
    return passed;
}
