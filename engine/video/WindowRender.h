// Draws into an X11 window of the host, with black bars where the proportions differ.
#pragma once

#include "engine/player/AVWindow.h"
#include "engine/video/PictureConverter.h"
#include "platform/gl_canvas.h"
#include "platform/x11_canvas.h"

namespace com::zq::qxm::player {

// The graphics card converts and scales the picture. Without one, OpenGL would be emulated at several times
// the cost, and the picture is converted straight into memory that the server shares.
class WindowRender final : public AVRender {
public:
    WindowRender(void* window, std::shared_ptr<WindowShare> share)
        : mShare(std::move(share)), mHostWindow(window) {}
    ~WindowRender() override { leaveWindow(); }

    // Fails without a display. A window that is gone, or isn't there yet, is no failure: it is drawn into
    // while it exists.
    bool open() override;
    bool hasDisplay() const override { return mHostWindow.hasDisplay(); }
    void prepare(const AVFrame& picture) override;
    void present() override;
    bool needsRedraw() override;
    bool awaitsWindow() const override;
    bool hasLostWindow() override;
    void endPlay() override;
    void leaveWindow() override;

private:
    // Its driver may be ready only some time after the first pictures.
    bool mayTakeCard() const { return !mHasCardFailed && platform::GlCanvas::isReady(); }
    bool attach();
    bool attachCanvas();
    void detach();
    void replaceCard();
    void giveUpCard();
    bool prepareCard(const AVFrame& picture);
    bool showWithCard();
    bool prepareCanvas(const AVFrame& picture);

    mutable platform::Mutex mMutex;  // players that follow each other in the window have threads of their own
    const std::shared_ptr<WindowShare> mShare;
    platform::X11Window mHostWindow;
    PictureConverter mConverter;
    bool mPrepared = false;
    bool mNeedsRedraw = false;  // the window has lost what was shown last

    std::unique_ptr<platform::GlCanvas> mCard;  // or the members below
    bool mIsFirst = true;                       // the next picture, of a play or in a new canvas
    bool mHasCardFailed = false;
    const FramePtr mPicture = makeFrame();  // that the card shows
    const AVFrame* mPlanes = nullptr;       // the same, or what it has been converted to
    std::unique_ptr<platform::X11Canvas> mCanvas;
    platform::X11Window::Size mCanvasSize;
    Rect mPlace;
};

}  // namespace com::zq::qxm::player
