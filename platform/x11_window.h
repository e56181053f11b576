// Watches a window of the host, which may be resized, uncovered or destroyed at any moment.
#pragma once

struct _XDisplay;

namespace platform {

// Has a connection of its own, so it takes none of the host's events, and its errors reach nobody. Belongs to
// one thread.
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

    // Takes in what has happened, without waiting for the server once the window exists. True when it has
    // lost its content, or has none yet.
    bool update();

    bool hasDisplay() const { return mDisplay; }
    // An id may be known before the host's connection has sent the request that makes the window.
    bool exists() const { return mState == kExists; }
    bool isAwaited() const { return mState == kAwaited; }
    bool isGone() const { return !mDisplay || mState == kDestroyed; }  // for good, perhaps with its display
    Size size() const { return mSize; }
    int errorCount() const;  // of its connection, and of the thread's others
    _XDisplay* display() const { return mDisplay; }
    unsigned long id() const { return mId; }

private:
    enum State { kAwaited, kExists, kDestroyed };

    struct Connection;
    bool find();

    const unsigned long mId;
    _XDisplay* mDisplay = nullptr;
    State mState = kAwaited;
    Size mSize;
};

// Whether the machine has a graphics card that this process may use.
bool hasGraphicsCard();

}  // namespace platform
