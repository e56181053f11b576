/*
 * Starts an Xvfb server at the first need and makes, changes and reads windows on it through Xlib.
 * Everything goes through the one connection of display(), so the screen depth has to be set
 * before anything else touches it. Changes end with XSync, so the server has carried them out when
 * the method returns; a window that wasn't requested as sent is the exception, until send() or
 * another sync. Tests then look at the result in screenshots, once or repeatedly with waitFor.
 */
#include "tests/support/TestDisplay.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <fcntl.h>
#include <spawn.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <utility>

namespace test {

namespace {

using namespace std::chrono_literals;

constexpr int kScreenWidth = 2560, kScreenHeight = 1440;
constexpr auto kPatience = 60s;

// Eight bits for each channel, red on top: 255, 128, 0 becomes 0xFF8000.
constexpr unsigned long pixelOf(const Color& color) {
    return color.red << 16 | color.green << 8 | color.blue;
}
constexpr unsigned long kBackgroundPixel = pixelOf(TestWindow::kBackground);

int screenDepth = 24;

// Answers the display's name, once the server takes connections.
std::string startServer() {
    int numberPipe[2];
    // Close-on-exec keeps both ends out of the server; the copy that adddup2 makes as its standard
    // output lacks the flag and stays open.
    if (pipe2(numberPipe, O_CLOEXEC) != 0) return {};
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, numberPipe[1], STDOUT_FILENO);
    posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
    const std::string screen = std::to_string(kScreenWidth) + "x" + std::to_string(kScreenHeight) + "x" +
                               std::to_string(screenDepth);
    // With -displayfd the server picks a free display number itself and writes it to descriptor 1,
    // the pipe, when it is ready.
    const char* arguments[] = {"Xvfb", "-displayfd", "1", "-terminate",   "-nolisten",
                               "tcp",  "-screen",    "0", screen.c_str(), nullptr};
    pid_t server = 0;
    posix_spawnp(&server, arguments[0], &files, nullptr, const_cast<char**>(arguments), environ);
    posix_spawn_file_actions_destroy(&files);
    // Without this the read below would wait forever if the server didn't start, since the pipe
    // would still have a writer.
    close(numberPipe[1]);

    std::string number;
    // Ends at the line break or at the end of the pipe. "99" and a line break give ":99"; a server
    // that fails gives an empty name.
    for (char digit; read(numberPipe[0], &digit, 1) == 1 && digit != '\n';) number += digit;
    close(numberPipe[0]);
    return number.empty() ? number : ":" + number;
}

// Never closed: the server ends when its last client has gone.
Display* display() {
    // If this throws, the static stays uninitialised and the next call tries again.
    static Display* const connection = [] {
        const std::string name = startServer();
        Display* opened = name.empty() ? nullptr : XOpenDisplay(name.c_str());
        if (!opened) throw std::runtime_error("Xvfb doesn't start");
        // For libraries in this process that open a connection of their own: they reach the same
        // server.
        setenv("DISPLAY", name.c_str(), 1);
        // With a display, SDL would have a session bus launched for it, and the bus library leaks in that.
        setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
        return opened;
    }();
    return connection;
}

// Row by row, and from the top again when the screen is full.
XPoint placeFor(int width, int height) {
    // Windows mustn't cover each other, as the contents of a covered part are undefined in a
    // screenshot. Two windows of 1000 by 500 go to (0, 0) and (1000, 0); a third would end at
    // 3000, beyond 2560, and goes to (0, 500).
    static int x = 0, y = 0, rowHeight = 0;
    if (x + width > kScreenWidth) {
        y += std::exchange(rowHeight, 0);
        x = 0;
    }
    // From here on, new windows may cover old ones that are still there.
    if (y + height > kScreenHeight) x = y = rowHeight = 0;
    rowHeight = std::max(rowHeight, height);
    return {static_cast<short>(std::exchange(x, x + width)), static_cast<short>(y)};
}

}  // namespace

bool Color::isNear(const Color& other, int tolerance) const {
    // The channel that differs most decides, and the tolerance itself still counts as near: 10,
    // 20, 30 and 12, 20, 25 are near from 5 on.
    return std::max({std::abs(red - other.red), std::abs(green - other.green),
                     std::abs(blue - other.blue)}) <= tolerance;
}

Color Screenshot::at(int x, int y) const {
    // In a picture 100 wide, (5, 2) is pixel 205. Only the index as a whole is checked, so x has
    // to be below the width.
    const int pixel = static_cast<int>(pixels.at(y * width + x));
    return {pixel >> 16 & 0xFF, pixel >> 8 & 0xFF, pixel & 0xFF};
}

bool Screenshot::isUniform() const {
    // Looks for two neighbours that differ. A picture without pixels counts as uniform.
    return std::ranges::adjacent_find(pixels, std::not_equal_to()) == pixels.end();
}

bool Screenshot::save(const std::string& ppmPath) const {
    std::ofstream file(ppmPath, std::ios::binary);
    file << "P6\n" << width << ' ' << height << "\n255\n";
    for (const uint32_t pixel : pixels) {
        for (const int shift : {16, 8, 0}) file.put(static_cast<char>(pixel >> shift));
    }
    // Also false if the file couldn't be opened, since the stream keeps its error through the
    // writes.
    return file.flush().good();
}

TestWindow::TestWindow(int width, int height, Request request, Visual visual)
    : mWidth(width), mHeight(height) {
    const XPoint place = placeFor(width, height);
    const int screen = DefaultScreen(display());
    const Window root = RootWindow(display(), screen);
    XVisualInfo chosen{};
    XMatchVisualInfo(display(), screen, visual == kWithAlpha ? 32 : DefaultDepth(display(), screen),
                     TrueColor, &chosen);
    // The window's depth may differ from the root's. X then refuses a border or colormap taken
    // over from the parent, so both are given here, the border pixel as 0.
    XSetWindowAttributes attributes{};
    attributes.background_pixel = kBackgroundPixel;
    attributes.colormap = XCreateColormap(display(), root, chosen.visual, AllocNone);
    mId = XCreateWindow(display(), root, place.x, place.y, width, height, 0, chosen.depth, InputOutput,
                        chosen.visual, CWBackPixel | CWBorderPixel | CWColormap, &attributes);
    XMapWindow(display(), mId);
    if (request == kSent) send();
}

void TestWindow::send() { XSync(display(), False); }

void TestWindow::resize(int width, int height) {
    mWidth = width;
    mHeight = height;
    // A new place, since at the old one the larger window could cover its neighbours.
    const XPoint place = placeFor(width, height);
    XMoveResizeWindow(display(), mId, place.x, place.y, width, height);
    XSync(display(), False);
}

void TestWindow::erase() {
    // Width and height 0 mean up to the edges, and True asks for Expose events. Children aren't
    // cleared along with their parent, hence the loop.
    XClearArea(display(), mId, 0, 0, 0, 0, True);
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    XQueryTree(display(), mId, &root, &parent, &children, &count);
    for (unsigned i = 0; i < count; ++i) {  // they have no background of their own
        // Clearing does nothing in a window without a background, so each child gets one for the
        // moment and loses it again.
        XSetWindowBackground(display(), children[i], kBackgroundPixel);
        XClearArea(display(), children[i], 0, 0, 0, 0, True);
        XSetWindowBackgroundPixmap(display(), children[i], None);
    }
    if (children) XFree(children);
    XSync(display(), False);
}

void TestWindow::minimise() {
    XUnmapWindow(display(), mId);
    // Mapped again at once: the window is back when this returns, and its owner has to draw it
    // anew where the server kept no contents.
    XMapWindow(display(), mId);
    XSync(display(), False);
}

void TestWindow::addControl(int x, int y, int size, const Color& color) {
    // The colour is the child's background, which the server paints by itself when the window is
    // mapped.
    const Window control = XCreateSimpleWindow(display(), mId, x, y, size, size, 0, 0, pixelOf(color));
    XSetWindowAttributes attributes{};
    attributes.override_redirect = True;  // as some toolkits make all of theirs
    XChangeWindowAttributes(display(), control, CWOverrideRedirect, &attributes);
    XMapWindow(display(), control);
    XSync(display(), False);
}

void TestWindow::paint(const Color& color) {
    XGCValues values{};
    values.foreground = pixelOf(color);
    const GC context = XCreateGC(display(), mId, GCForeground, &values);
    // Leaves out the areas of mapped children, as a graphics context does by default.
    XFillRectangle(display(), mId, context, 0, 0, mWidth, mHeight);
    XFreeGC(display(), context);
    XSync(display(), False);
}

void TestWindow::destroy() {
    // A second XDestroyWindow would be an X error, which by default ends the process.
    if (std::exchange(mDestroyed, true)) return;
    XDestroyWindow(display(), mId);
    XSync(display(), False);
}

Screenshot TestWindow::screenshot() const {
    Screenshot shot{mWidth, mHeight, {}};
    XImage* image = XGetImage(display(), mId, 0, 0, mWidth, mHeight, AllPlanes, ZPixmap);
    for (int y = 0; y < mHeight; ++y) {
        // Rows may be padded, so each starts at a multiple of bytes_per_line rather than of the
        // width.
        const auto* row = reinterpret_cast<const uint32_t*>(image->data + y * image->bytes_per_line);
        shot.pixels.insert(shot.pixels.end(), row, row + mWidth);
    }
    const bool hasTenBits = image->red_mask == 0x3FF00000;
    image->f.destroy_image(image);
    for (uint32_t& pixel : shot.pixels) {
        // Keeps the upper eight of each channel's ten bits: 0x3FF00000, full red, becomes
        // 0xFF0000.
        if (hasTenBits) pixel = (pixel >> 6 & 0xFF0000) | (pixel >> 4 & 0xFF00) | (pixel >> 2 & 0xFF);
        // Drops the alpha byte, so that windows with and without alpha compare alike.
        pixel &= 0xFFFFFF;
    }
    return shot;
}

bool TestWindow::hasChildren() const {
    Window root, parent, *children = nullptr;
    unsigned count = 0;
    XQueryTree(display(), mId, &root, &parent, &children, &count);
    if (children) XFree(children);
    return count > 0;
}

bool TestWindow::waitFor(const std::function<bool(const Screenshot&)>& condition) const {
    const auto deadline = std::chrono::steady_clock::now() + kPatience;
    // The condition is tested before the clock, so it gets at least one screenshot.
    while (!condition(screenshot())) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(10ms);
    }
    return true;
}

// Read once, when the server starts; a later call doesn't change the running screen.
void setScreenDepth(int bits) { screenDepth = bits; }

void movePointer(int x, int y) {
    // The target is the root window, so x and y count from the corner of the screen, not of a test
    // window.
    XWarpPointer(display(), None, DefaultRootWindow(display()), 0, 0, 0, 0, x, y);
    XSync(display(), False);
}

}  // namespace test
