/*
 * Keeps an XImage in this process's memory and copies it whole into the host's window. create()
 * checks the window and runs open(), which tries memory shared with the server first and falls
 * back to pixels of its own. Whether mSegment.shmaddr is set tells present() and freeImage() which
 * of the two they have. After open() has succeeded, mImage stays the same until the destructor, so
 * addresses from pixelAt() hold that long.
 */
#include "platform/x11_canvas.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <sys/shm.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "platform/broken_pipe.h"
#include "platform/library_call.h"

namespace platform {

namespace {

constexpr int kOwnerOnly = 0600;
constexpr shmatt_t kUsers = 2;  // of the shared memory: this process and the server
constexpr int kRowPaddingBits = 32;
constexpr uint32_t kOpaqueBlack = 0xFF000000;

class Canvas final : public X11Canvas {
public:
    explicit Canvas(const X11Window& window)
        : mHostWindow(window), mDisplay(window.display()), mWindow(window.id()) {}
    ~Canvas() override {
        const BrokenPipeGuard guard;
        const LibraryCall call;
        if (!call) return;
        if (mContext) XFreeGC(mDisplay, mContext);
        freeImage();
    }

    bool open() {
        const X11Window::Size size = mHostWindow.size();
        XWindowAttributes window;
        if (!XGetWindowAttributes(mDisplay, mWindow, &window)) return false;
        if (!shareImage(window, size)) {
            // shareImage() may have failed with an image or a segment in hand. Clearing both also
            // makes present() take the path without shared memory.
            freeImage();
            mImage = XCreateImage(mDisplay, window.visual, window.depth, ZPixmap, 0, nullptr, size.width,
                                  size.height, kRowPaddingBits, 0);
            if (!mImage) return false;
            // The pixels are written as this machine's numbers, so the image has to say so;
            // XPutImage then swaps bytes for a server of the other order.
            mImage->byte_order = std::endian::native == std::endian::little ? LSBFirst : MSBFirst;
            // From malloc, because XDestroyImage passes the pixels to free.
            mImage->data = static_cast<char*>(std::malloc(byteCount()));
        }
        if (!mImage->data || format() == Format::kUnknown) return false;
        mContext = XCreateGC(mDisplay, mWindow, 0, nullptr);
        clear();
        return true;
    }

    Format format() const override {
        constexpr struct {
            int bits;
            unsigned long redMask;
            Format format;
        } kFormats[] = {{32, 0xFF0000, Format::kXrgb8888},
                        {32, 0xFF, Format::kXbgr8888},
                        {32, 0x3FF00000, Format::kXrgb2101010},
                        {32, 0x3FF, Format::kXbgr2101010},
                        {16, 0xF800, Format::kRgb565}};
        // A packed 24-bit image matches no row, and open() then fails.
        for (const auto& c : kFormats)
            if (mImage->bits_per_pixel == c.bits && mImage->red_mask == c.redMask) return c.format;
        return Format::kUnknown;
    }
    int stride() const override { return mImage->bytes_per_line; }
    // With a stride of 400 and 32 bits per pixel, (3, 2) lies at 800 + 12 = 812. The caller keeps
    // x and y inside the image.
    uint8_t* pixelAt(int x, int y) override {
        return reinterpret_cast<uint8_t*>(mImage->data) + ptrdiff_t{y} * stride() +
               x * mImage->bits_per_pixel / 8;
    }

    void clear() override {
        // Only the 8888 formats get their top byte set, as it may count as alpha there. In RGB565
        // one such number covers two pixels, 0xFF00 and 0, so every second pixel would be
        // coloured.
        const bool hasAlpha = format() == Format::kXrgb8888 || format() == Format::kXbgr8888;
        std::fill_n(reinterpret_cast<uint32_t*>(mImage->data), byteCount() / sizeof(uint32_t),
                    hasAlpha ? kOpaqueBlack : 0);
    }

    void present() override {
        const BrokenPipeGuard guard;
        const LibraryCall call;
        if (!call) return;
        if (mSegment.shmaddr) {
            XShmPutImage(mDisplay, mWindow, mContext, mImage, 0, 0, 0, 0, mImage->width, mImage->height,
                         False);
        } else {
            XPutImage(mDisplay, mWindow, mContext, mImage, 0, 0, 0, 0, mImage->width, mImage->height);
        }
        // The server reads shared pixels when it gets to the request, so without this wait it
        // could show parts of the next picture.
        XSync(mDisplay, False);
    }

private:
    size_t byteCount() const { return static_cast<size_t>(mImage->bytes_per_line) * mImage->height; }

    // A server on another machine refuses. One in another container may take other memory of that number.
    bool shareImage(const XWindowAttributes& window, X11Window::Size size) {
        if (!XShmQueryExtension(mDisplay)) return false;
        mImage = XShmCreateImage(mDisplay, window.visual, window.depth, ZPixmap, nullptr, &mSegment,
                                 size.width, size.height);
        mSegment.shmid = mImage ? shmget(IPC_PRIVATE, byteCount(), IPC_CREAT | kOwnerOnly) : -1;
        if (mSegment.shmid < 0) return false;
        // Attached before it is marked for removal, since memory without a user would vanish at
        // once.
        void* memory = shmat(mSegment.shmid, nullptr, 0);
        shmctl(mSegment.shmid, IPC_RMID, nullptr);  // it goes with its last user, also after a crash
        if (reinterpret_cast<intptr_t>(memory) == -1) return false;
        mImage->data = mSegment.shmaddr = static_cast<char*>(memory);
        mSegment.readOnly = True;

        const int errorsBefore = mHostWindow.errorCount();
        XShmAttach(mDisplay, &mSegment);
        // Errors arrive later than the calls that caused them. The round trip brings a refusal in
        // before the counts are compared.
        XSync(mDisplay, False);
        shmid_ds segment;
        return mHostWindow.errorCount() == errorsBefore && shmctl(mSegment.shmid, IPC_STAT, &segment) == 0 &&
               segment.shm_nattch == kUsers;
    }

    void freeImage() {
        if (mSegment.shmaddr) {
            XShmDetach(mDisplay, &mSegment);
            XSync(mDisplay, False);
            shmdt(mSegment.shmaddr);
        }
        if (mImage) XDestroyImage(mImage);  // frees the pixels too, unless they are shared
        mImage = nullptr;
        mSegment = {};
    }

    const X11Window& mHostWindow;
    Display* const mDisplay;
    const Window mWindow;
    GC mContext = nullptr;
    XImage* mImage = nullptr;
    XShmSegmentInfo mSegment{};
};

}  // namespace

std::unique_ptr<X11Canvas> X11Canvas::create(const X11Window& window) {
    const BrokenPipeGuard guard;
    const LibraryCall call;
    if (!call || !window.exists()) return nullptr;
    auto canvas = std::make_unique<Canvas>(window);
    // When open() fails, the canvas's destructor gives back what had been made by then.
    return canvas->open() ? std::move(canvas) : nullptr;
}

}  // namespace platform
