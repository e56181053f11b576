// Watches a window of the host, which may be resized, uncovered or destroyed at any moment.
#pragma once

struct _XDisplay;

namespace platform {

// While one lives, X errors on this thread are ignored; Xlib would end the process. The errors of the host's
// threads still reach the host's handler.
class IgnoreX11Errors {
public:
    IgnoreX11Errors();
    ~IgnoreX11Errors();
    IgnoreX11Errors(const IgnoreX11Errors&) = delete;
    IgnoreX11Errors& operator=(const IgnoreX11Errors&) = delete;

    bool occurred() const;  // since it was made

private:
    const unsigned mErrorsBefore;
};

// Has a connection of its own, so it takes none of the host's events. Belongs to one thread.
class X11Window {
public:
    struct Size {
        int width = 0, height = 0;
        bool operator==(const Size&) const = default;
    };

    explicit X11Window(void* handle);  // the window's id
    ~X11Window();
    X11Window(const X11Window&) = delete;
    X11Window& operator=(const X11Window&) = delete;

    // Takes in what has happened, without waiting for the server. True when the window has lost its content.
    bool update();

    bool exists() const { return mExists; }  // false without a display, too
    Size size() const { return mSize; }
    _XDisplay* display() const { return mDisplay; }
    unsigned long id() const { return mId; }

private:
    const unsigned long mId;
    _XDisplay* mDisplay = nullptr;
    bool mExists = false;
    Size mSize;
};

// Whether the machine has a graphics card that this process may use.
bool hasGraphicsCard();

}  // namespace platform
