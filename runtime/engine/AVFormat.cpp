#include "runtime/engine/AVFormat.h"

#include <cinttypes>
#include <cstdio>

void av_format_u64(char* out, int size, uint64_t value) { std::snprintf(out, size, "%" PRIu64, value); }

char* av_hex_encode(char* out, const uint8_t* bytes, int length, bool lowercase) {
    const char* digits = lowercase ? "0123456789abcdef" : "0123456789ABCDEF";
    for (int i = 0; i < length; ++i) {
        out[2 * i] = digits[bytes[i] >> 4];
        out[2 * i + 1] = digits[bytes[i] & 15];
    }
    return out;
}
