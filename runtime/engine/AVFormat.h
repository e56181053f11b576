// Numbers and bytes as text, written into the caller's buffer.
#pragma once

#include <cstdint>

void av_format_u64(char* out, int size, uint64_t value);

// Two characters per byte and no terminator. Returns `out`.
char* av_hex_encode(char* out, const uint8_t* bytes, int length, bool lowercase);
