#include "codec/common/byte_stream.h"

#include <cstring>

namespace {

// The position of the next 00 00 last at or after from, or end.
int find_after_two_zeros(uint8_t last, const uint8_t* data, int from, int end) {
    // memchr is the fastest way over the long runs without a match.
    for (int i = from + 2; i < end; ++i) {
        const void* found = memchr(data + i, last, end - i);
        if (!found) return end;
        i = static_cast<int>(static_cast<const uint8_t*>(found) - data);
        if (data[i - 1] == 0 && data[i - 2] == 0) return i - 2;
    }
    return end;
}

}  // namespace

int find_start_code(const uint8_t* data, int from, int end) {
    return find_after_two_zeros(1, data, from, end);
}

int unescape_payload(const uint8_t* payload, int size, uint8_t* rbsp, std::vector<int>* escape_positions) {
    int written = 0;
    for (int at = 0; at < size;) {
        const int escape = find_after_two_zeros(3, payload, at, size);
        const int count = (escape < size ? escape + 2 : size) - at;
        memcpy(rbsp + written, payload + at, count);
        written += count;
        if (escape < size) escape_positions->push_back(written);
        at += count + 1;
    }
    return written;
}
