// Pixels in memory that can be put into an X11 window.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/x11_window.h"

namespace platform {

// Has the size that the window had when it was made, and is black at first. The memory is shared with the
// server where that is possible. It uses the window's connection, so no other canvas ever waits for it, and
// the window outlives it.
class X11Canvas {
public:
    enum class Format {
        kUnknown,
        kXrgb8888,
        kXbgr8888,
        kXrgb2101010,
        kXbgr2101010,
        kRgb565
    };  // of a pixel as a number

    static std::unique_ptr<X11Canvas> create(const X11Window& window);  // null when it can't be made
    virtual ~X11Canvas() = default;

    virtual Format format() const = 0;
    virtual int stride() const = 0;
    virtual uint8_t* pixelAt(int x, int y) = 0;
    virtual void clear() = 0;    // to black
    virtual void present() = 0;  // the pixels may be changed again on return
};

}  // namespace platform
