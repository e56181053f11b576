// Drives a decoder as callers do, from start to end and in the middle of a stream, for streams that nobody
// can trust. Nothing is checked but that it comes back; the sanitizers see the rest.
#pragma once

#include <cstdint>
#include <span>

// The stream's last four bytes choose the way: threads, interface, options, and what happens in the middle.
// Zeros decode it from start to end on this thread.
void vvrix_drive_decoder(std::span<const uint8_t> stream);
