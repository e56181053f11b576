#include "platform/x11_window.h"

#include <X11/Xlib.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <mutex>

#include "platform/library_call.h"

namespace platform {

namespace {

thread_local int ignoringScopes = 0;
thread_local unsigned errorCount = 0;
std::atomic<XErrorHandler> hostHandler{nullptr};

int onError(Display* display, XErrorEvent* error) {
    ++errorCount;
    const XErrorHandler host = hostHandler;
    return ignoringScopes > 0 || !host ? 0 : host(display, error);
}

}  // namespace

IgnoreX11Errors::IgnoreX11Errors() : mErrorsBefore(errorCount) {
    static std::once_flag installed;
    std::call_once(installed, [] { hostHandler = XSetErrorHandler(onError); });
    ++ignoringScopes;
}

IgnoreX11Errors::~IgnoreX11Errors() { --ignoringScopes; }

bool IgnoreX11Errors::occurred() const { return errorCount != mErrorsBefore; }

X11Window::X11Window(void* handle) : mId(reinterpret_cast<uintptr_t>(handle)) {
    const LibraryCall call;
    if (!handle || !call) return;
    const IgnoreX11Errors ignore;
    mDisplay = XOpenDisplay(nullptr);
    if (!mDisplay) return;
    XSelectInput(mDisplay, mId, ExposureMask | StructureNotifyMask);
    XWindowAttributes attributes;
    mExists = XGetWindowAttributes(mDisplay, mId, &attributes) != 0;
    if (mExists) mSize = {attributes.width, attributes.height};
}

X11Window::~X11Window() {
    const LibraryCall call;
    if (!mDisplay || !call) return;
    const IgnoreX11Errors ignore;
    XCloseDisplay(mDisplay);
}

bool X11Window::update() {
    const LibraryCall call;
    if (!call) return false;
    const IgnoreX11Errors ignore;
    const Size before = mSize;
    bool exposed = false;
    while (mExists && XPending(mDisplay) > 0) {
        XEvent event;
        XNextEvent(mDisplay, &event);
        if (event.type == Expose) exposed = true;
        if (event.type == ConfigureNotify) mSize = {event.xconfigure.width, event.xconfigure.height};
        if (event.type == DestroyNotify) mExists = false;
    }
    return mExists && (exposed || mSize != before);
}

bool hasGraphicsCard() {
    return access("/dev/dri/renderD128", R_OK | W_OK) == 0 || access("/dev/nvidiactl", R_OK | W_OK) == 0;
}

}  // namespace platform
