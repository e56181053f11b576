/*
 * Wraps one X11 connection with one window: the caller waits on the descriptor, then empties the
 * event queue through nextKey, which turns closing into the key 'q'.
 */
#include "VideoWindow.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

std::unique_ptr<VideoWindow> VideoWindow::open(int width, int height) {
    Display* display = XOpenDisplay(nullptr);
    return std::unique_ptr<VideoWindow>(display ? new VideoWindow(display, width, height) : nullptr);
}

VideoWindow::VideoWindow(Display* display, int width, int height) : mDisplay(display) {
    const unsigned long black = BlackPixel(display, DefaultScreen(display));
    mWindow = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, width, height, 0, black, black);
    mCloseRequest = XInternAtom(display, "WM_DELETE_WINDOW", False);
    // Makes the close button send a message. Otherwise the window manager may cut the connection,
    // and Xlib would end the program.
    XSetWMProtocols(display, mWindow, &mCloseRequest, 1);
    XStoreName(display, mWindow, "orvane-play");
    // StructureNotifyMask brings the DestroyNotify that nextKey looks for.
    XSelectInput(display, mWindow, KeyPressMask | StructureNotifyMask);
    XMapWindow(display, mWindow);
    XSync(display, False);  // the player has a connection of its own, and must find the window there
}

// Closing the connection destroys the window too.
VideoWindow::~VideoWindow() { XCloseDisplay(mDisplay); }

int VideoWindow::descriptor() const { return ConnectionNumber(mDisplay); }

void VideoWindow::resize(int width, int height) {
    XResizeWindow(mDisplay, mWindow, width, height);
    // Sends the request now instead of leaving it in Xlib's buffer.
    XFlush(mDisplay);
}

std::optional<char> VideoWindow::nextKey() {
    // Call until it returns nothing: events that Xlib has already read no longer make the
    // descriptor readable.
    while (XPending(mDisplay) > 0) {
        XEvent event;
        XNextEvent(mDisplay, &event);
        char key = 0;
        if (event.type == KeyPress && XLookupString(&event.xkey, &key, 1, nullptr, nullptr) == 1) return key;
        if (event.type == DestroyNotify) return 'q';
        if (event.type == ClientMessage && static_cast<Atom>(event.xclient.data.l[0]) == mCloseRequest)
            return 'q';
    }
    return std::nullopt;
}
