#include "platform/x11_window.h"

#include <unistd.h>

#include <csetjmp>
#include <cstdint>
#include <mutex>

#include "platform/broken_pipe.h"
#include "platform/library_call.h"

#include <X11/Xlibint.h>  // last, for it defines min and max
#include <X11/extensions/XShm.h>
#include <X11/extensions/shape.h>

namespace platform {

namespace {

constexpr int kLastErrorCode = 255;

thread_local int errorCount = 0;
thread_local std::jmp_buf* opening = nullptr;  // where to go on when its connection is lost

// Stands before the process's handler, which is the host's. Answers that the error has been dealt with.
Bool takeError(Display*, XErrorEvent*, xError*) {
    ++errorCount;
    return False;
}

}  // namespace

struct X11Window::Connection {
    // Null also when it is lost on the way, which Xlib and its extensions wouldn't get over.
    static Display* open() {
        hostsHandler();
        std::jmp_buf lost;
        if (setjmp(lost) != 0) {
            opening = nullptr;
            return nullptr;
        }
        opening = &lost;
        Display* const display = XOpenDisplay(nullptr);
        if (display) {
            int event, error;
            XShmQueryExtension(display);
            XShapeQueryExtension(display, &event, &error);
        }
        opening = nullptr;
        return display;
    }

    // What libXext keeps for all connections it frees with the last of them, also while another thread adds
    // its own. So one stays open.
    static bool keepOne() {
        static std::mutex mutex;
        static Display* first = nullptr;
        std::lock_guard lock(mutex);
        if (!first) first = open();
        return first;
    }

    // Xlib goes on with its call then, and more calls follow until all is closed. They still need ids, and
    // room for what they ask for, though nobody gets that any more. And Xlib has locked other threads out.
    static void lose(Display* display, void* window) {
        static_cast<X11Window*>(window)->mState = kDestroyed;
        display->resource_alloc = [](Display*) -> XID { return None; };
        display->bufptr = display->buffer;
        display->bufmax = display->buffer + BUFSIZE;
        XUnlockDisplay(display);
        LockDisplay(display);
    }

    // That one ends the process. Ours stands before it.
    static XIOErrorHandler hostsHandler() {
        static const XIOErrorHandler handler = XSetIOErrorHandler([](Display* display) {
            if (opening) std::longjmp(*opening, 1);
            return display->exit_handler == lose ? 0 : hostsHandler()(display);
        });
        return handler;
    }
};

X11Window::X11Window(void* handle) : mId(reinterpret_cast<uintptr_t>(handle)) {
    const BrokenPipeGuard guard;
    const LibraryCall call;
    if (!call) return;
    if (!Connection::keepOne()) return;
    mDisplay = Connection::open();
    if (!mDisplay) return;
    XSetIOErrorExitHandler(mDisplay, Connection::lose, this);
    for (int code = 1; code <= kLastErrorCode; ++code) XESetWireToError(mDisplay, code, takeError);
    find();
}

X11Window::~X11Window() {
    const BrokenPipeGuard guard;
    const LibraryCall call;
    if (mDisplay && call) XCloseDisplay(mDisplay);
}

int X11Window::errorCount() const { return platform::errorCount; }

bool X11Window::find() {
    XSelectInput(mDisplay, mId, ExposureMask | StructureNotifyMask);
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(mDisplay, mId, &attributes)) return false;
    if (attributes.your_event_mask == 0) return false;  // it has come since the request for its events
    mState = kExists;
    mSize = {attributes.width, attributes.height};
    return true;
}

bool X11Window::update() {
    const BrokenPipeGuard guard;
    const LibraryCall call;
    if (!mDisplay || !call) return false;
    if (mState == kAwaited) return find();
    const Size before = mSize;
    bool exposed = false;
    while (exists() && XPending(mDisplay) > 0) {
        XEvent event;
        XNextEvent(mDisplay, &event);
        if (event.type == Expose) exposed = true;
        if (event.type == ConfigureNotify) mSize = {event.xconfigure.width, event.xconfigure.height};
        if (event.type == DestroyNotify) mState = kDestroyed;
    }
    return exists() && (exposed || mSize != before);
}

bool hasGraphicsCard() {
    return access("/dev/dri/renderD128", R_OK | W_OK) == 0 || access("/dev/nvidiactl", R_OK | W_OK) == 0;
}

}  // namespace platform
