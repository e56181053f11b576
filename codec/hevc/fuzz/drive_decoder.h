// Drives a decoder as callers do, from start to end and in the middle of a stream, for streams that nobody
// can trust. Nothing is checked but that it comes back; the sanitizers see the rest.
#pragma once

#include <cstdint>
#include <span>

// Every value of choices is a way of its own: threads, interface, options, and what happens in the middle.
// 0 decodes the stream from start to end on this thread.
void drive_decoder(std::span<const uint8_t> stream, uint32_t choices);
