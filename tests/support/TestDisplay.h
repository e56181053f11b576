// A real X11 window for a test to hand to a player, on a display of the test's own.
#pragma once

#include <cstdint>
#include <functional>
#include <ostream>
#include <string>
#include <vector>

namespace test {

struct Color {
    int red = 0, green = 0, blue = 0;

    bool isNear(const Color& other, int tolerance = 8) const;
    friend std::ostream& operator<<(std::ostream& out, const Color& color) {
        return out << '(' << color.red << ", " << color.green << ", " << color.blue << ')';
    }
};

struct Screenshot {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels;  // 0xRRGGBB, row by row

    Color at(int x, int y) const;
    bool isUniform() const;  // a new window is
    bool save(const std::string& ppmPath) const;
    bool operator==(const Screenshot&) const = default;
};

// The first one starts Xvfb and points DISPLAY at it; the server ends with the process. Make it before the
// test has other threads. Windows don't overlap, as long as they fit on the screen together.
class TestWindow {
public:
    static constexpr Color kBackground{64, 0, 64};

    enum Request { kSent, kHeldBack };  // as a toolkit does until its next turn
    enum Visual { kOpaque, kWithAlpha };

    TestWindow(int width, int height, Request request = kSent,
               Visual visual = kOpaque);  // throws when there is no Xvfb
    ~TestWindow() { destroy(); }
    TestWindow(const TestWindow&) = delete;
    TestWindow& operator=(const TestWindow&) = delete;

    void* handle() const { return reinterpret_cast<void*>(mId); }  // stays the same after destroy()

    void send();  // what was held back; the window is mapped on return
    void resize(int width, int height);
    void erase();                                                 // as when another window has covered it
    void minimise();                                              // and restore
    void paint(const Color& color);                               // as the host would
    void addControl(int x, int y, int size, const Color& color);  // a window of the host's in this one
    void destroy();

    bool hasChildren() const;  // seen or not
    Screenshot screenshot() const;
    // Looks again and again; false when it hasn't come true after a very generous time.
    bool waitFor(const std::function<bool(const Screenshot&)>& condition) const;
    bool waitForPicture() const {
        return waitFor([](const Screenshot& shot) { return !shot.isUniform(); });
    }

private:
    unsigned long mId = 0;
    int mWidth, mHeight;
    bool mDestroyed = false;
};

void setScreenDepth(int bits);   // before the first window; 24 or 30
void movePointer(int x, int y);  // on the screen, once it has a window

}  // namespace test
