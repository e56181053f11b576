// How the decoder reports: its log, and the result that every decoding step returns.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "codec/vvc/vvrixdec.h"

// Bits, combined with | as steps follow each other.
enum {
    VVRIX_OK = 0,
    VVRIX_CORRECTED = 1,  // decoding goes on with a substitute
    VVRIX_FAULTY = 2,     // damaged or unsupported data
    VVRIX_NO_MEMORY = 4,
};

constexpr bool vvrix_failed(int result) { return (result & (VVRIX_FAULTY | VVRIX_NO_MEMORY)) != 0; }

// The lines that a decoder's threads log while it is locked. A callback may ask the decoder anything, so it
// gets them when the lock is free again.
class vvrix_held_log {
public:
    // Takes the thread's lines while it lives.
    class scope {
    public:
        explicit scope(vvrix_held_log* log);
        ~scope();
        scope(const scope&) = delete;

    private:
        vvrix_held_log* const mOuter;
    };

    void add(int level, const char* text);
    // Without any lock. The callback may even destroy the decoder.
    void hand_out();

private:
    struct entry {
        int level;
        std::string text;
    };

    std::mutex mLock;
    std::vector<entry> mEntries;
};

// One line, with its own newline, behind the tag of the module (may be null) and the name of the level.
void vvrix_log(const char* tag, int level, const char* format, ...) __attribute__((format(printf, 3, 4)));

// Logs an error and returns VVRIX_FAULTY.
int vvrix_fault(const char* tag, const char* format, ...) __attribute__((format(printf, 2, 3), cold));
