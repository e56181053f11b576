/*
 * Puts pictures into the host's X11 window, by the graphics card where it may be taken and
 * otherwise through a canvas in memory. prepare() follows the window, attaches anew where needed
 * and gets the picture ready; present() draws it when mShare lets this render into sight. If the
 * card fails or the render leaves the window, replaceCard() paints the card's last picture from a
 * canvas. Methods called from outside take mMutex, and the helpers they use rely on its being
 * held.
 */
#include "engine/video/WindowRender.h"

#include <utility>

#include "runtime/engine/AVLogger.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "window_render";

AVPixelFormat pixelFormatOf(const platform::X11Canvas& canvas) {
    using enum platform::X11Canvas::Format;
    switch (canvas.format()) {
        case kRgb565:
            return AV_PIX_FMT_RGB565;
        case kXrgb2101010:
            return AV_PIX_FMT_X2RGB10;
        case kXbgr2101010:
            return AV_PIX_FMT_X2BGR10;
        case kXbgr8888:
            return AV_PIX_FMT_BGR32;
        default:
            return AV_PIX_FMT_RGB32;
    }
}

// Three of 8 bits, which the card takes as they are.
bool hasPlainPlanes(const AVFrame& picture) {
    // The picture's format must be a valid one, as the descriptor is used unchecked. YUV420P and
    // YUV444P pass; NV12 doesn't, with both chroma parts in plane 1, nor do 10-bit formats or
    // planar RGB.
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format));
    return format.nb_components == 3 && format.comp[0].depth == 8 && format.comp[2].plane == 2 &&
           !(format.flags & AV_PIX_FMT_FLAG_RGB);
}

}  // namespace

bool WindowRender::open() {
    std::lock_guard lock(mMutex);
    mIsFirst = true;
    if (!mHostWindow.hasDisplay()) {
        AV_LOGE(this, "unable to open the display");
        return false;
    }
    // A card or canvas left from before is used further.
    if (mCard || mCanvas || !mHostWindow.exists() || attach()) return true;
    AV_LOGE(this, "unable to draw into the window");
    mHostWindow.update();
    return !mHostWindow.exists();
}

bool WindowRender::attach() {
    if (mayTakeCard()) {
        mCard = platform::GlCanvas::create(mHostWindow);
        mHasCardFailed = !mCard;
    }
    // What has just been made has not drawn yet, so the next present() treats the window as new
    // whatever mShare says.
    mIsFirst = true;
    return mCard || attachCanvas();
}

bool WindowRender::attachCanvas() {
    mHostWindow.update();  // what came before may have taken long
    mCanvasSize = mHostWindow.size();
    mCanvas = platform::X11Canvas::create(mHostWindow);
    return mCanvas != nullptr;
}

void WindowRender::detach() {
    mPrepared = false;
    mCard.reset();
    av_frame_unref(mPicture.get());
    mCanvas.reset();
    // An empty place tells prepareCanvas() that the next canvas has no old picture to clear.
    mPlace = {};
}

// The card's last picture stays in sight.
void WindowRender::replaceCard() {
    // The canvas is filled while the card still shows its picture, and presented only once the
    // card is gone. Without data in mPicture there is nothing to carry over.
    const bool hasPicture = attachCanvas() && mPicture->data[0] && prepareCanvas(*mPicture);
    mCard.reset();
    av_frame_unref(mPicture.get());
    if (hasPicture) mShare->drawIfInSight([&] { mCanvas->present(); });
}

void WindowRender::giveUpCard() {
    AV_LOGW(this, "the graphics card has failed");
    mHasCardFailed = true;
    replaceCard();
}

void WindowRender::leaveWindow() {
    std::lock_guard lock(mMutex);
    // The canvas made here paints the last picture once more before detach() drops it.
    if (mCard) replaceCard();
    detach();
    mShare->leave();
}

void WindowRender::prepare(const AVFrame& picture) {
    std::lock_guard lock(mMutex);
    // Gathered with |= so that a redraw found here isn't lost before present() uses it up.
    mNeedsRedraw |= mHostWindow.update();
    if (!mHostWindow.exists()) return detach();
    // A card needs no new start for another size, as showWithCard() asks for the size each time. A
    // canvas is bound to its size, and also gives way as soon as a card may be taken.
    if (!mCard && (!mCanvas || mHostWindow.size() != mCanvasSize || mayTakeCard())) {
        detach();
        attach();
    }
    mPrepared = mCard ? prepareCard(picture) : mCanvas && prepareCanvas(picture);
}

bool WindowRender::prepareCard(const AVFrame& picture) {
    av_frame_unref(mPicture.get());
    // A reference keeps the planes alive until present() without a copy. It is held even when
    // mPlanes points to a converted picture: the matrix, the proportions and replaceCard() need
    // the original.
    if (av_frame_ref(mPicture.get(), &picture) != 0) return false;
    mPlanes = hasPlainPlanes(picture)
                  ? mPicture.get()
                  : mConverter.convert(picture, {AV_PIX_FMT_YUV420P, picture.width, picture.height});
    return mPlanes != nullptr;
}

bool WindowRender::showWithCard() {
    const AVPixFmtDescriptor& format = *av_pix_fmt_desc_get(static_cast<AVPixelFormat>(mPlanes->format));
    platform::GlCanvas::Picture picture{{}, rgbMatrixOf(*mPicture)};
    for (int i = 0; i < 3; ++i) {
        // Rounded up, since an odd size has a chroma sample for its last column: 1919 pixels at
        // 4:2:0 have 960, not 959.
        picture.planes[i] = {mPlanes->data[i], mPlanes->linesize[i],
                             AV_CEIL_RSHIFT(mPlanes->width, i ? format.log2_chroma_w : 0),
                             AV_CEIL_RSHIFT(mPlanes->height, i ? format.log2_chroma_h : 0)};
    }
    const auto [x, y, width, height] =
        fitInto(*mPicture, mHostWindow.size().width, mHostWindow.size().height);
    return mCard->show(picture, {x, y, width, height});
}

bool WindowRender::prepareCanvas(const AVFrame& picture) {
    const Rect place = fitInto(picture, mCanvasSize.width, mCanvasSize.height);
    const Rect oldPlace = std::exchange(mPlace, place);
    // The bars would otherwise keep parts of the picture from its former place.
    if (oldPlace != place && oldPlace != Rect{}) mCanvas->clear();
    return mConverter.convertInto(picture, {pixelFormatOf(*mCanvas), place.width, place.height},
                                  mCanvas->pixelAt(place.x, place.y), mCanvas->stride());
}

void WindowRender::present() {
    std::lock_guard lock(mMutex);
    if (!mPrepared) return;
    // wasUncovered gets the flag as gathered so far; what update() finds now stays in mNeedsRedraw
    // for the next round.
    const bool wasUncovered = std::exchange(mNeedsRedraw, mHostWindow.update());  // since it was prepared
    // A driver may wait for ever to show something in a window that has gone.
    if (!mHostWindow.exists()) return detach();
    const bool isInSight = mShare->draw([&](bool isNew) {
        // Also where another process has had its pictures there, and has hidden ours.
        isNew |= std::exchange(mIsFirst, false) || wasUncovered;
        if (isNew) mCard ? mCard->comeIntoSight() : platform::GlCanvas::clearSight(mHostWindow);
        if (mCanvas) mCanvas->present();
    });
    // No other player waits for the driver.
    if (isInSight && mCard && !showWithCard()) giveUpCard();
}

bool WindowRender::needsRedraw() {
    std::lock_guard lock(mMutex);
    mNeedsRedraw |= mHostWindow.update();
    // A window that no other player holds is also a reason to draw, even if nothing was uncovered.
    return mNeedsRedraw || mShare->isFree();
}

bool WindowRender::awaitsWindow() const {
    std::lock_guard lock(mMutex);
    return mHostWindow.isAwaited();
}

bool WindowRender::hasLostWindow() {
    std::lock_guard lock(mMutex);
    // The result is kept for needsRedraw(), so that asking for the window here doesn't swallow a
    // redraw.
    mNeedsRedraw |= mHostWindow.update();
    return mHostWindow.isGone();
}

void WindowRender::endPlay() {
    std::lock_guard lock(mMutex);
    if (mCard) mCard->keepPicture();
}

}  // namespace com::zq::qxm::player
