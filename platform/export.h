// Marks what liborvane.so exports; everything else stays inside.
#pragma once

#define ORVANE_EXPORT __attribute__((visibility("default")))
