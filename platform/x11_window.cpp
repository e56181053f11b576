#include "platform/x11_window.h"

#include <unistd.h>

#include <cstdint>

#include "platform/library_call.h"

#include <X11/Xlibint.h>  // last, for it defines min and max

namespace platform {

namespace {

constexpr int kLastErrorCode = 255;

thread_local int errorCount = 0;

// Stands before the process's handler, which is the host's. Answers that the error has been dealt with.
Bool takeError(Display*, XErrorEvent*, xError*) {
    ++errorCount;
    return False;
}

}  // namespace

X11Window::X11Window(void* handle) : mId(reinterpret_cast<uintptr_t>(handle)) {
    const LibraryCall call;
    if (!call) return;
    mDisplay = XOpenDisplay(nullptr);
    if (!mDisplay) return;
    for (int code = 1; code <= kLastErrorCode; ++code) XESetWireToError(mDisplay, code, takeError);
    find();
}

X11Window::~X11Window() {
    const LibraryCall call;
    if (mDisplay && call) XCloseDisplay(mDisplay);
}

int X11Window::errorCount() const { return platform::errorCount; }

bool X11Window::find() {
    XSelectInput(mDisplay, mId, ExposureMask | StructureNotifyMask);
    XWindowAttributes attributes;
    if (!XGetWindowAttributes(mDisplay, mId, &attributes)) return false;
    mState = kExists;
    mSize = {attributes.width, attributes.height};
    return true;
}

bool X11Window::update() {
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
