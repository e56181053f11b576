// How the decoder reports: its log, and the result that every decoding step returns.
#pragma once

#include "codec/vvc/vvrixdec.h"

// Bits, combined with | as steps follow each other.
enum {
    VVRIX_OK = 0,
    VVRIX_CORRECTED = 1,  // decoding goes on with a substitute
    VVRIX_FAULTY = 2,     // damaged or unsupported data
    VVRIX_NO_MEMORY = 4,
};

constexpr bool vvrix_failed(int result) { return (result & (VVRIX_FAULTY | VVRIX_NO_MEMORY)) != 0; }

// One line, with its own newline, behind the tag of the module (may be null) and the name of the level.
void vvrix_log(const char* tag, int level, const char* format, ...) __attribute__((format(printf, 3, 4)));

// Logs an error and returns VVRIX_FAULTY.
int vvrix_fault(const char* tag, const char* format, ...) __attribute__((format(printf, 2, 3), cold));
