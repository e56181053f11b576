/*
 * Draws pictures of known colours into real X11 windows and into a host's callback, and compares
 * the pixels that arrive. The parameterised tests run once with the "x11" canvas and once with
 * "gl", chosen through an environment variable. Their usual path is to claim a window, open a
 * render for it, call prepare and then present, and wait for a colour in a screenshot. Two library
 * functions are replaced here, so that a test can act or hold the driver at an exact moment. Other
 * tests cut the display connection, fork, or change the process's environment.
 */
#include "engine/video/AVRender.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/shm.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <functional>
#include <thread>
#include <utility>

#include "engine/video/PictureConverter.h"
#include "platform/gl_canvas.h"
#include "tests/support/TestDisplay.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

#include <EGL/egl.h>
#include <X11/Xlib.h>  // last, for it defines None and Bool

// An action to run once, just before the attributes of this window are queried.
static struct {
    Window window;
    std::function<void(Display*)> run;
} beforeItIsLookedAt;
static std::atomic<bool> isDriverHeldUp = false;

extern "C" {
// Code that looked up the OpenGL function by this name across the whole program could find this
// null variable instead and call into data.
void* glCreateProgram;  // as in a program that loads OpenGL by itself

// These two stand before the libraries' own.
Status XGetWindowAttributes(Display* display, Window window, XWindowAttributes* attributes) {
    // The slot is emptied before the action runs, so a query made by the action itself goes
    // straight through. The check for None keeps an empty slot, whose window is 0, from matching.
    if (window != None && window == beforeItIsLookedAt.window)
        std::exchange(beforeItIsLookedAt, {}).run(display);
    // RTLD_NEXT skips this definition and finds the library's function; a plain lookup could
    // return this one and recurse.
    static const auto next =
        reinterpret_cast<decltype(&XGetWindowAttributes)>(dlsym(RTLD_NEXT, "XGetWindowAttributes"));
    return next(display, window, attributes);
}
EGLBoolean eglInitialize(EGLDisplay display, EGLint* major, EGLint* minor) {
    // Blocks as long as the flag is true and returns at once otherwise.
    isDriverHeldUp.wait(true);
    static const auto next = reinterpret_cast<decltype(&eglInitialize)>(dlsym(RTLD_NEXT, "eglInitialize"));
    return next(display, major, minor);
}
}

namespace com::zq::qxm::player {
namespace {

using nimbrel::qxplayer::QxVideoFrame;
using test::Color;
using test::TestWindow;

constexpr Color kBlack{0, 0, 0}, kOrange{220, 120, 30}, kBlue{20, 40, 220};

// One colour in different codings. With the wrong matrix or range it comes out more than 8 steps off.
const struct Coding {
    const char* name;
    AVPixelFormat format;
    // Where the matrix is unspecified, the size has to decide: the samples of the 330 by 186 case
    // are those of 601, the ones of 1280 by 720 those of 709.
    AVColorSpace matrix;
    AVColorRange range;
    int width, height;
    // Y, Cb and Cr of kOrange. For 601 the luma is 0.299 * 220 + 0.587 * 120 + 0.114 * 30 = 139.6,
    // which is 140 in full range; in limited range it is 139.6 * 219 / 255 + 16 = 136. Ten bits
    // take four times the unrounded 709 value: 131.74 * 4 = 527.
    uint16_t samples[3];
} kCodings[] = {
    {"601", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT470BG, AVCOL_RANGE_MPEG, 1280, 720, {136, 74, 178}},
    {"709", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, AVCOL_RANGE_MPEG, 320, 180, {132, 78, 176}},
    {"small and unnamed",
     AV_PIX_FMT_YUV420P,
     AVCOL_SPC_UNSPECIFIED,
     AVCOL_RANGE_UNSPECIFIED,
     330,
     186,
     {136, 74, 178}},
    {"large and unnamed",
     AV_PIX_FMT_YUV420P,
     AVCOL_SPC_UNSPECIFIED,
     AVCOL_RANGE_UNSPECIFIED,
     1280,
     720,
     {132, 78, 176}},
    {"601 full", AV_PIX_FMT_YUVJ420P, AVCOL_SPC_SMPTE170M, AVCOL_RANGE_UNSPECIFIED, 320, 180, {140, 66, 185}},
    {"709 full", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, AVCOL_RANGE_JPEG, 320, 180, {135, 72, 182}},
    {"ten bits", AV_PIX_FMT_YUV420P10LE, AVCOL_SPC_BT709, AVCOL_RANGE_MPEG, 320, 180, {527, 314, 702}},
    {"full chroma, odd size",
     AV_PIX_FMT_YUV444P,
     AVCOL_SPC_BT709,
     AVCOL_RANGE_MPEG,
     321,
     181,
     {132, 78, 176}},
};

FramePtr orangePicture(const Coding& coding = kCodings[1]) {
    FramePtr picture(av_frame_alloc());
    picture->format = coding.format;
    picture->colorspace = coding.matrix;
    picture->color_range = coding.range;
    picture->width = coding.width;
    picture->height = coding.height;
    // Format and size must be set by now, as the planes are laid out from them.
    av_frame_get_buffer(picture.get(), 0);
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(coding.format);
    for (int plane = 0; plane < 3; ++plane) {
        // Chroma rows are rounded up, and the line size includes padding, so the fill covers whole
        // rows. A height of 180 gives 90 chroma rows in 4:2:0, while 181 stays 181 in 4:4:4.
        const int bytes =
            picture->linesize[plane] * AV_CEIL_RSHIFT(coding.height, plane ? format.log2_chroma_h : 0);
        // Deeper samples take two bytes each, hence half as many elements as bytes.
        if (format.comp[0].depth > 8) {
            std::fill_n(reinterpret_cast<uint16_t*>(picture->data[plane]), bytes / 2, coding.samples[plane]);
        } else {
            std::fill_n(picture->data[plane], bytes, coding.samples[plane]);
        }
    }
    return picture;
}

FramePtr blackPicture(int width = 320, int height = 180) {
    return orangePicture(
        {"", AV_PIX_FMT_YUV420P, AVCOL_SPC_BT709, AVCOL_RANGE_MPEG, width, height, {16, 128, 128}});
}

void draw(AVRender& render, const AVFrame& picture) {
    render.prepare(picture);
    render.present();
}

AVWindow::Ref claim(const TestWindow& window) {
    const auto claimed = ShellWindow::fromHandle(window.handle(), 0, 0);
    // This gives the window to consumer 1, whatever the name suggests: the last test draws as 7
    // right after removeConsumer(7). The tests pass 0 to take the window back from its player.
    claimed->removeConsumer(1);
    return claimed;
}

// With the card at once, where that is to be tested.
Strong<AVRender> openRender(const AVWindow::Ref& window) {
    platform::GlCanvas::warmUp();
    // With a vendor file set, the driver may be missing or stuck, and waiting for it could last
    // for ever.
    const bool usesCard =
        std::getenv("ORVANE_CANVAS") == std::string("gl") && !std::getenv("__EGL_VENDOR_LIBRARY_FILENAMES");
    while (usesCard && !platform::GlCanvas::isReady())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const auto render = createRender(RenderType::kAccelerated, window);
    EXPECT_TRUE(render->open());
    return render;
}
Strong<AVRender> openRender(const TestWindow& window) { return openRender(claim(window)); }

bool shows(const TestWindow& window, int x, int y, const Color& color) {
    // The server draws in its own time, so one screenshot right after present could come too
    // early.
    return window.waitFor([&](const test::Screenshot& shot) { return shot.at(x, y).isNear(color, 5); });
}

// That the next connection gets.
int nextDescriptor() {
    // dup returns the lowest free number, and close frees it again. The next descriptor opened
    // gets that number, provided that no other thread opens one in between.
    const int descriptor = dup(STDERR_FILENO);
    close(descriptor);
    return descriptor;
}

void awaitRedraw(AVRender& render) {
    while (!render.needsRedraw()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

class WindowRender : public testing::TestWithParam<const char*> {
    void SetUp() override { setenv("ORVANE_CANVAS", GetParam(), 1); }
};
INSTANTIATE_TEST_SUITE_P(, WindowRender, testing::Values("x11", "gl"),
                         [](const auto& info) { return std::string(info.param); });

TEST_P(WindowRender, ShowsTheStreamsColoursBetweenBlackBars) {
    // A picture 320 wide is 180 high and fills rows 60 to 240 of 300; at 330 it is about 186 high,
    // from 57 to 243. So rows 50 and 250 are bars in both, and row 150 is picture.
    for (const int width : {320, 330}) {
        TestWindow window(width, 300, TestWindow::kSent,
                          width == 320 ? TestWindow::kOpaque : TestWindow::kWithAlpha);
        const auto render = openRender(window);
        for (const Coding& coding : kCodings) {
            SCOPED_TRACE(coding.name);
            // All codings give the same orange, so the picture before would pass for the new one
            // if it stayed.
            window.erase();
            draw(*render, *orangePicture(coding));
            ASSERT_TRUE(shows(window, width / 2, 50, kBlack));
            const test::Screenshot shot = window.screenshot();
            // Both outer columns count too, as the picture has to reach the edges.
            for (const int x : {0, width / 2, width - 1}) {
                EXPECT_TRUE(shot.at(x, 150).isNear(kOrange, 5)) << x << ": " << shot.at(x, 150);
            }
            EXPECT_TRUE(shot.at(0, 250).isNear(kBlack));
        }
    }
}

TEST_P(WindowRender, SurvivesWhatTheHostDoesToItsWindow) {
    TestWindow window(320, 180);
    const auto render = openRender(window);
    const FramePtr picture = orangePicture();
    draw(*render, *picture);

    window.erase();
    awaitRedraw(*render);
    window.resize(640, 360);
    awaitRedraw(*render);
    draw(*render, *picture);
    EXPECT_TRUE(shows(window, 639, 359, kOrange));

    render->prepare(*picture);
    window.resize(200, 180);
    draw(*render, *picture);  // not the one that was ready
    // In 200 by 180 the picture is about 112 rows high, from 34 to 146, so row 144 is orange and
    // 148 black. One made for 640 by 360 would have no bar there.
    EXPECT_TRUE(shows(window, 199, 144, kOrange));
    EXPECT_TRUE(shows(window, 199, 148, kBlack));
    window.resize(640, 360);
    draw(*render, *picture);

    // Another process has shown its pictures there.
    platform::GlCanvas::clearSight(platform::X11Window(window.handle()));
    window.erase();
    awaitRedraw(*render);
    draw(*render, *picture);
    EXPECT_TRUE(shows(window, 639, 359, kOrange));

    // The next player takes the window before this one has gone.
    auto next = openRender(window);
    draw(*next, *picture);
    // The window passes through another render's opening and closing while the first one lives.
    // After the erase, the orange can come only from the first.
    next.reset();
    window.erase();
    draw(*render, *picture);
    EXPECT_TRUE(shows(window, 639, 359, kOrange));

    render->prepare(*picture);
    // The window goes between prepare and present. Xlib's default handler ends the process on an
    // error, so getting past the next lines is the test.
    window.destroy();
    render->present();
    draw(*render, *picture);
}

TEST_P(WindowRender, LeavesItsLastPictureToTheNextPlayerAndToTheHost) {
    TestWindow window(320, 180);
    const AVWindow::Ref claimed = claim(window);
    // The render is a temporary and is gone at the end of this line, so the picture has to outlast
    // it.
    draw(*openRender(claimed), *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    // Opened and closed without a picture, it must not blank what is there.
    openRender(claimed);
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange));
    claimed->removeConsumer(0);
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange));
    // A uniform window shows that nothing of the player's is left lying over what the host paints.
    window.paint(kBlack);
    EXPECT_TRUE(window.screenshot().isUniform());
}

TEST_P(WindowRender, DrawsBehindTheHostsControlsAndInPlaceOfOtherPlayers) {
    TestWindow window(320, 180);
    window.addControl(10, 10, 20, kBlue);
    const AVWindow::Ref older = claim(window), newer = claim(window);
    // The newer claim comes second, so its render is the one to be seen as long as neither is
    // turned to.
    const auto before = openRender(older), render = openRender(newer);
    const FramePtr black = blackPicture(), orange = orangePicture();
    draw(*before, *black);
    draw(*render, *orange);
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    EXPECT_TRUE(before->open());  // after an error
    draw(*before, *black);
    window.resize(400, 225);
    // Both renders are asked to redraw after the resize. The older one draws last, and its black
    // must still stay hidden.
    for (AVRender* paused : {render.get(), before.get()}) {
        awaitRedraw(*paused);
        draw(*paused, paused == before.get() ? *black : *orange);
    }
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));

    // Being turned to changes nothing on the screen until the older player draws.
    older->setTurnedTo(av_gettime_ns());  // it plays again
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));
    draw(*before, *black);
    EXPECT_TRUE(shows(window, 160, 90, kBlack));
    EXPECT_TRUE(shows(window, 20, 20, kBlue));
    older->setTurnedTo(0);
    older->setTurnedTo(av_gettime_ns());  // the host sets it up for another time
    draw(*render, *orange);
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    // The picture of the player that leaves stays up, and the older one is asked to redraw so that
    // it can take over.
    newer->removeConsumer(0);
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));
    EXPECT_TRUE(before->needsRedraw());
    draw(*before, *black);
    EXPECT_TRUE(shows(window, 160, 90, kBlack));
}

TEST_P(WindowRender, DrawsWhatIsTooLargeForTheCard) {
    const TestWindow window(320, 180);
    const AVWindow::Ref older = claim(window);
    const auto kept = openRender(older), render = openRender(window);
    draw(*kept, *orangePicture());
    draw(*render, *orangePicture());
    kept->endPlay();
    // Common cards take no texture 40000 wide, yet the picture must replace the orange, and the
    // next one of ordinary size must appear as well.
    draw(*render, *blackPicture(40000, 16));
    EXPECT_TRUE(shows(window, 160, 90, kBlack));
    draw(*render, *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));

    older->setTurnedTo(av_gettime_ns());
    draw(*kept, *blackPicture());
    EXPECT_TRUE(shows(window, 160, 90, kBlack));
    older->setTurnedTo(0);
    draw(*render, *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
}

TEST_P(WindowRender, DrawsOnceTheHostsConnectionHasSentTheWindow) {
    TestWindow window(320, 180, TestWindow::kHeldBack);
    const auto render = openRender(window);
    draw(*render, *orangePicture());
    window.send();
    // Drawing is repeated inside the wait, since the render has to find the window that has
    // arrived after it was opened.
    EXPECT_TRUE(window.waitFor([&](const test::Screenshot& shot) {
        draw(*render, *orangePicture());
        return shot.at(160, 90).isNear(kOrange, 5);
    }));
}

TEST_P(WindowRender, HearsOfAWindowThatArrivesWhileItLooksForIt) {
    TestWindow window(320, 180, TestWindow::kHeldBack);
    beforeItIsLookedAt = {reinterpret_cast<Window>(window.handle()), [&](Display* display) {
                              // XSync has the server handle what the render has sent so far, while
                              // it doesn't know the window. The window then arrives just before
                              // the query.
                              XSync(display, False);
                              window.send();
                          }};
    const auto render = openRender(window);
    // An empty slot proves that the action ran; otherwise the test would have missed its moment.
    ASSERT_FALSE(beforeItIsLookedAt.run);
    draw(*render, *orangePicture());
    // The far corner turns orange only if the render has learned the new size.
    window.resize(640, 360);
    EXPECT_TRUE(window.waitFor([&](const test::Screenshot& shot) {
        draw(*render, *orangePicture());
        return shot.at(639, 359).isNear(kOrange, 5);
    }));
}

TEST_P(WindowRender, MayLoseItsWindowWhileItOpens) {
    const bool isSlow = GetParam() == std::string("gl");
    for (int i = 0; i < (isSlow ? 20 : 60); ++i) {
        TestWindow window(320, 180);
        const AVWindow::Ref claimed = claim(window);
        std::thread player([&] { openRender(claimed); });
        // The delay grows each round, up to 11.8 ms, or 38 ms for the card, so that the window
        // goes at different stages of opening. openRender expects success even then.
        std::this_thread::sleep_for(std::chrono::microseconds((isSlow ? 2000 : 200) * i));
        claimed->removeConsumer(0);  // as the host takes it back
        window.destroy();
        // The thread uses the window and the claim by reference, so it must end before they do.
        player.join();
    }
}

TEST_P(WindowRender, OpensAndClosesBesideOthers) {
    const TestWindow window(320, 180);
    const int plays = GetParam() == std::string("gl") ? 10 : 50;
    std::vector<std::thread> players;
    for (int i = 0; i < 4; ++i) {
        // Every play claims the same window anew, so players take it from one another while others
        // open or close.
        players.emplace_back([&] {
            for (int play = 0; play < plays; ++play) openRender(window);
        });
    }
    for (std::thread& player : players) player.join();
}

TEST_P(WindowRender, LeavesTheHostItsErrorHandler) {
    // Static, because a lambda with a capture can't become the plain function pointer that Xlib
    // takes. It is reset below, as it keeps its value between the two canvases.
    static int errors;
    errors = 0;
    const XErrorHandler count = [](Display*, XErrorEvent*) { return ++errors; };
    const XErrorHandler before = XSetErrorHandler(count);
    const auto drawPastTheEndOfTheWindow = [] {
        TestWindow window(320, 180);
        const auto render = openRender(window);
        draw(*render, *orangePicture());
        render->prepare(*orangePicture());
        window.destroy();
        render->present();
    };
    drawPastTheEndOfTheWindow();
    EXPECT_EQ(errors, 0);

    Display* host = XOpenDisplay(nullptr);
    // Mapping no window is an error for certain, and XCloseDisplay waits for the server's answer.
    // A count of 1 shows that the host's handler is still in place.
    XMapWindow(host, None);
    XCloseDisplay(host);
    EXPECT_EQ(errors, 1);
    XSetErrorHandler(before);
}

TEST_P(WindowRender, FailsWithoutADisplayAndDrawsOnceThereIsOne) {
    const TestWindow window(320, 180);
    const AVWindow::Ref claimed = claim(window);
    // Copied, since setenv may invalidate the text that getenv returned.
    const std::string display = std::getenv("DISPLAY");
    setenv("DISPLAY", ":nowhere", 1);
    // The failure must leave the claim usable, for the same one is drawn to below.
    EXPECT_FALSE(createRender(RenderType::kAccelerated, claimed)->open());
    setenv("DISPLAY", display.c_str(), 1);
    draw(*openRender(claimed), *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
}

TEST_P(WindowRender, OutlivesItsDisplay) {
    TestWindow window(320, 180);
    const FramePtr picture = orangePicture();
    draw(*openRender(window), *picture);  // opens connections that stay
    // The connection is lost before the first picture, after one, and after two.
    for (int pictures = 0; pictures < 3; ++pictures) {
        const int connection = nextDescriptor();
        const AVWindow::Ref claimed = claim(window);
        const auto render = openRender(claimed);
        for (int i = 0; i < pictures; ++i) draw(*render, *picture);
        render->prepare(*picture);
        EXPECT_TRUE(claimed->equals(claim(window)));
        // Cuts the connection as a lost server would, but leaves the descriptor open, so its
        // number isn't given to something else meanwhile.
        shutdown(connection, SHUT_RDWR);
        render->present();
        draw(*render, *picture);
        EXPECT_FALSE(claimed->equals(claim(window)));  // a new display gives its windows the same ids
        claimed->removeConsumer(0);
    }
    window.erase();
    draw(*openRender(window), *picture);
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
}

TEST(WindowShare, IsFreeForAForkedChildWhateverTheParentDraws) {
    const int window = 0;
    WindowShare(&window).draw([&](bool) {
        // The child starts while the parent is inside draw, and waitpid keeps the parent there. If
        // the child had to wait for the parent's turn to end, neither would go on until the alarm,
        // and the status wouldn't be 0.
        const pid_t child = fork();
        if (child == 0) {
            alarm(30);  // ends it
            // Status 0 is reached only from inside the callback. _exit also keeps the child from
            // running the rest of the tests.
            WindowShare(&window).draw([](bool) { _exit(0); });
            _exit(1);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    });
}

TEST(WindowRenderOnProcessor, MayLoseItsDisplayWhileItOpens) {
    setenv("ORVANE_CANVAS", "x11", 1);
    const TestWindow window(320, 180);
    const auto loseDisplays = [&] {
        for (int i = 0; i < 100; ++i) {
            const int connection = nextDescriptor();
            // The result of open is left unchecked, as it may rightly fail or succeed depending on
            // when the connection breaks.
            std::thread player([&] { createRender(RenderType::kAccelerated, claim(window))->open(); });
            std::this_thread::sleep_for(std::chrono::microseconds(20 * i));
            shutdown(connection, SHUT_RDWR);
            player.join();
        }
        _exit(0);  // Xlib leaves memory behind
    };
    // Runs in a process of its own. By default Xlib ends the process when a connection breaks, so
    // code 0 means that all 100 rounds were survived.
    EXPECT_EXIT(loseDisplays(), testing::ExitedWithCode(0), "");
}

// The server has memory by the number that the canvas gets for its own.
TEST(WindowRenderOnProcessor, ShowsNoMemoryOfTheServersContainer) {
    setenv("ORVANE_CANVAS", "x11", 1);
    if (unshare(CLONE_NEWIPC) != 0) GTEST_SKIP() << "this user may make no container";
    const TestWindow window(320, 180);
    // Made while the process still shares the server's namespace. Numbering starts afresh in the
    // next one, so the canvas's first segment can get this number. This one holds zeros, and
    // showing it would give black instead of orange.
    shmget(IPC_PRIVATE, 320 * 180 * 4, IPC_CREAT | S_IRUSR | S_IWUSR);
    unshare(CLONE_NEWIPC);
    draw(*openRender(window), *orangePicture());
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));
}

// Nobody else has started the server, when each test is a process of its own.
TEST_P(WindowRender, DrawsOnAScreenOfThirtyBits) {
    // Must come before the window, since making that may start the server.
    test::setScreenDepth(30);
    const TestWindow window(320, 300);
    draw(*openRender(window), *orangePicture());
    EXPECT_TRUE(shows(window, 160, 150, kOrange));
    EXPECT_TRUE(shows(window, 160, 50, kBlack));
}

TEST_P(WindowRender, NeedsNoDriverOfACard) {
    const TestWindow window(320, 180);
    // EGL finds no driver through this path, so even the "gl" canvas has to get its picture drawn
    // without the card.
    setenv("__EGL_VENDOR_LIBRARY_FILENAMES", "/no/such/file", 1);
    draw(*openRender(window), *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    unsetenv("__EGL_VENDOR_LIBRARY_FILENAMES");
}

TEST_P(WindowRender, DoesWithoutADriverThatIsStuck) {
    // The process id keeps runs side by side apart, as mkfifo fails when the name exists.
    const std::string pipe = testing::TempDir() + "stuck_driver_" + std::to_string(getpid());
    ASSERT_EQ(mkfifo(pipe.c_str(), S_IRUSR | S_IWUSR), 0);  // who opens it waits for a writer
    // Made first: a display's server may load a driver too.
    const TestWindow window(320, 180);
    setenv("__EGL_VENDOR_LIBRARY_FILENAMES", pipe.c_str(), 1);
    draw(*openRender(window), *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    unsetenv("__EGL_VENDOR_LIBRARY_FILENAMES");
    unlink(pipe.c_str());
}

TEST(WindowRenderOnCard, LeavesThePicturesToTheProcessorUntilItsDriverIsLoaded) {
    setenv("ORVANE_CANVAS", "gl", 1);
    const TestWindow window(320, 180);
    // Set before warmUp, so that loading the driver stops in eglInitialize above. The renders are
    // then made with createRender, because openRender would wait for the card.
    isDriverHeldUp = true;
    platform::GlCanvas::warmUp();
    const AVWindow::Ref older = claim(window), newer = claim(window);
    const auto before = createRender(RenderType::kAccelerated, older);
    const auto render = createRender(RenderType::kAccelerated, newer);
    ASSERT_TRUE(before->open() && render->open());
    draw(*before, *blackPicture());
    draw(*render, *orangePicture());
    EXPECT_TRUE(shows(window, 160, 90, kOrange));
    // The card's canvas adds a child window, so having none means that the processor drew this
    // picture.
    EXPECT_FALSE(window.hasChildren());
    isDriverHeldUp = false;
    // A thread waiting on the atomic need not notice the new value without this.
    isDriverHeldUp.notify_all();
    // The newer player is paused meanwhile.
    EXPECT_TRUE(window.waitFor([&](const test::Screenshot&) {
        draw(*before, *blackPicture());
        return window.hasChildren();
    }));
    // The older player's drawing has brought the card in, yet the paused newer player's picture
    // must still be the one on top.
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));
    draw(*render, *orangePicture());
    draw(*before, *blackPicture());
    EXPECT_TRUE(window.screenshot().at(160, 90).isNear(kOrange, 5));
}

// A host may close its connection and leave EGL's display for it open. The next connection, which is a
// player's, then lies at the same address.
TEST_P(WindowRender, TakesNoDisplayThatTheHostHasLeftOpen) {
    const TestWindow window(320, 180);
    std::vector<std::vector<char>> newOwners;
    for (int i = 0; i < 5; ++i) {
        Display* host = XOpenDisplay(nullptr);
        // EGL answers the same native pointer with the same display. This one is never terminated,
        // so a later connection at that address could be given its stale state.
        eglInitialize(eglGetDisplay(reinterpret_cast<EGLNativeDisplayType>(host)), nullptr, nullptr);
        XCloseDisplay(host);
        for (const int size : {21152, 21216, 21280}) newOwners.emplace_back(size);  // of what it had besides
        draw(*openRender(window), *orangePicture());
        EXPECT_TRUE(shows(window, 160, 90, kOrange));
    }
}

struct Host {
    static void onFrame(void* self, const QxVideoFrame& frame) {
        // The bottom right pixel, reached by the stride, since rows may be padded. It is right
        // only if the whole picture was converted, even at the odd size of 321 by 181.
        const uint8_t* last = frame.pixels + (frame.height - 1) * frame.stride + (frame.width - 1) * 4;
        EXPECT_EQ(last[3], 255);
        static_cast<Host*>(self)->colors.push_back({last[0], last[1], last[2]});
    }
    std::vector<Color> colors;
};

TEST(CallbackRender, HandsOverTheStreamsColoursUntilItsWindowIsReset) {
    Host host;
    const auto window = ShellWindow::fromCallback(&host, Host::onFrame);
    const auto render = createRender(RenderType::kRgba, window);
    ASSERT_TRUE(render->open());
    for (const Coding& coding : kCodings) {
        draw(*render, *orangePicture(coding));
        // The callback has run by the time draw returns, so the colour can be read without
        // waiting.
        EXPECT_TRUE(host.colors.back().isNear(kOrange, 5)) << coding.name << ": " << host.colors.back();
    }
    window->reset();
    draw(*render, *orangePicture());
    // The draw after the reset must not reach the host, so the count stays at one per coding.
    EXPECT_EQ(host.colors.size(), std::size(kCodings));
    EXPECT_FALSE(window->isValid());
}

TEST(Windows, OnlyThePlayerThatClaimedAWindowLastDrawsAndOnlyUntilItIsSignalled) {
    Host host, otherHost;
    const auto window = ShellWindow::fromCallback(&host, Host::onFrame);
    const auto draws = [&](int32_t id) {
        bool drawn = false;
        // The function runs only if the window lets this id draw, so the flag tells whose turn it
        // is.
        window->drawAs(id, [&] { drawn = true; });
        return drawn;
    };
    const auto set = plinthkit::makeRef<AVMultiWindow>(7);
    set->add(window);
    window->removeConsumer(7);
    EXPECT_TRUE(draws(7));
    set->signalConsumer(7);
    // A signal stops the drawing but doesn't take the window away, which is why restartPlay can
    // resume it.
    EXPECT_TRUE(!draws(7) && window->isConsumer(7));
    set->restartPlay(7);
    EXPECT_TRUE(draws(7));
    window->removeConsumer(8);
    // Once 8 has claimed the window, a restart for 7 must not win it back.
    set->restartPlay(7);
    EXPECT_TRUE(!draws(7) && draws(8));
    // The window belongs to 8 by now, so keeping those of 7 leaves the set empty.
    set->retainConsumer(7);
    EXPECT_EQ(set->count(), 0);

    // Two windows made apart are equal when host and function are the same; another host makes
    // them differ.
    EXPECT_TRUE(window->equals(ShellWindow::fromCallback(&host, Host::onFrame)));
    EXPECT_FALSE(window->equals(ShellWindow::fromCallback(&otherHost, Host::onFrame)));
}

}  // namespace
}  // namespace com::zq::qxm::player
