/*
 * Shows pictures in the host's X11 window along one of two paths: an SDL renderer on the graphics
 * card, or a canvas in memory into which the picture is converted and scaled. attach() tries the
 * card first and falls back to the canvas, so mRenderer or mCanvas is set, not both. prepare()
 * follows the window's size and fills the texture or canvas; present() only shows what prepare()
 * has left, as mPrepared tells. SDL's video state belongs to the whole process, so windows,
 * renderers and textures are handled under SdlCall and its lock.
 */
#include "engine/video/SDL2Render.h"

#include <SDL.h>

#include <cstdlib>
#include <optional>
#include <string_view>

#include "platform/library_call.h"
#include "platform/sdl.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl2_render";

// Surrounds every call of SDL but its start, in which it puts an error handler of its own before the present
// one. False while the process ends.
struct SdlCall {
    // The order of the members matters: the lock comes first and goes last. Xlib has one error
    // handler for the whole process, so it must be set and put back while no other player can do
    // the same.
    const std::unique_lock<std::mutex> lock = platform::lockSdlVideo();
    const platform::LibraryCall call;
    std::optional<platform::IgnoreX11Errors> ignore;  // Xlib may have gone already when the call isn't let in

    SdlCall() {
        if (call) ignore.emplace();
    }
    explicit operator bool() const { return static_cast<bool>(call); }
};

bool usesGraphicsCard() {
    const char* driver = std::getenv(SDL_HINT_RENDER_DRIVER);
    // A driver named in the environment wins without a look at the hardware: "opengl" takes the
    // card's path, "software" the canvas.
    return driver ? std::string_view(driver) != "software" : platform::hasGraphicsCard();
}

AVPixelFormat pixelFormatOf(const platform::X11Canvas& canvas) {
    using enum platform::X11Canvas::Format;
    if (canvas.format() == kRgb565) return AV_PIX_FMT_RGB565;
    // RGB32 and BGR32 name whole 32-bit words whatever the byte order: red is in bits 16 to 23 for
    // the first, in the lowest 8 for the second.
    return canvas.format() == kXrgb8888 ? AV_PIX_FMT_RGB32 : AV_PIX_FMT_BGR32;
}

// None when SDL can't take the planes as they are.
std::optional<SDL_YUV_CONVERSION_MODE> conversionOf(const AVFrame& picture) {
    if (picture.format != AV_PIX_FMT_YUV420P && picture.format != AV_PIX_FMT_YUVJ420P) return std::nullopt;
    if (matrixOf(picture) == AVCOL_SPC_SMPTE170M) {
        return isFullRange(picture) ? SDL_YUV_CONVERSION_JPEG : SDL_YUV_CONVERSION_BT601;
    }
    // SDL has no mode for BT.709 in full range, so such a picture is converted to RGB first, as is
    // one with any other matrix.
    if (matrixOf(picture) == AVCOL_SPC_BT709 && !isFullRange(picture)) return SDL_YUV_CONVERSION_BT709;
    return std::nullopt;
}

}  // namespace

void SDL2Render::warmUp() {
    if (usesGraphicsCard()) platform::startSdlVideo();
}

bool SDL2Render::open() {
    if (!mHostWindow.hasDisplay()) {
        AV_LOGE(this, "unable to open the display");
        return false;
    }
    if (!mHostWindow.exists() || attach()) return true;
    AV_LOGE(this, "unable to draw into the window");
    // The window may have gone while attach() was at work, and that is no failure. Only a window
    // that still exists makes open() fail.
    mHostWindow.update();
    return !mHostWindow.exists();
}

bool SDL2Render::attach() {
    mAttachedSize = mHostWindow.size();
    if (usesGraphicsCard() && attachRenderer()) return true;
    // An SDL window may have been made without its renderer. It has to go before a canvas takes
    // over the same X11 window.
    detach();
    mAttachedSize = mHostWindow.size();  // it may have changed meanwhile
    mCanvas = platform::X11Canvas::create(mHostWindow);
    return mCanvas != nullptr;
}

bool SDL2Render::attachRenderer() {
    // The order is the start-up lock, the claim on the window, then the video lock in SdlCall.
    // Code that needs several of them has to keep to it, or two threads could block each other.
    const auto startUp = platform::lockSdl();
    const bool isStarted = platform::startSdlVideo();
    // SDL crashes if the window goes meanwhile.
    mShellWindow->whileClaimed([&] {
        const SdlCall call;
        if (!call) return;
        if (isStarted) {
            // SDL reads this hint in SDL_CreateWindowFrom, so it has to be set before.
            SDL_SetHint(SDL_HINT_VIDEO_FOREIGN_WINDOW_OPENGL, "1");
            mWindow = SDL_CreateWindowFrom(mShellWindow->handle());
        }
        mHostWindow.update();
        // Without vsync: all players of the process would wait for it, under the one lock.
        if (mWindow && mHostWindow.exists())
            mRenderer = SDL_CreateRenderer(mWindow, -1, SDL_RENDERER_ACCELERATED);
        platform::precedeExitHandlers();
        if (!mRenderer) AV_LOGI(this, "unable to init SDL video: %s", SDL_GetError());
    });
    return mRenderer != nullptr;
}

void SDL2Render::detach() {
    mCanvas.reset();
    mPlace = {};
    if (!mWindow) return;
    // When the call isn't let in, the process is ending: the pointers are then only forgotten, and
    // SDL isn't touched.
    if (const SdlCall call; call) {
        if (mRenderer) SDL_DestroyRenderer(mRenderer);  // with its texture
        SDL_DestroyWindow(mWindow);                     // the host's window stays
    }
    mWindow = nullptr;
    mRenderer = nullptr;
    mTexture = nullptr;
}

void SDL2Render::prepare(const AVFrame& picture) {
    // Any early way out below thus leaves present() with nothing to show.
    mPrepared = false;
    mHostWindow.update();
    if (!mHostWindow.exists()) return detach();
    if (mHostWindow.size() != mAttachedSize) {  // SDL never learns of it
        detach();
        attach();
    }
    const Rect place = fitInto(picture, mAttachedSize.width, mAttachedSize.height);
    const Rect oldPlace = std::exchange(mPlace, place);
    // Where the picture moves within the same canvas, its old edges would stay in the bars. An
    // empty old place means a new canvas, which has no such remains.
    if (mCanvas && oldPlace != place && oldPlace != Rect{}) mCanvas->clear();
    if (mCanvas) {
        mPrepared = mConverter.convertInto(picture, {pixelFormatOf(*mCanvas), place.width, place.height},
                                           mCanvas->pixelAt(place.x, place.y), mCanvas->stride());
    } else if (mRenderer) {
        mPrepared = prepareTexture(picture);
    }
}

bool SDL2Render::prepareTexture(const AVFrame& picture) {
    const auto conversion = conversionOf(picture);
    // Converted before SdlCall takes the lock, so that other players needn't wait for it.
    const AVFrame* pixels =
        conversion ? &picture
                   : mConverter.convert(picture, {AV_PIX_FMT_RGB32, picture.width, picture.height});
    if (!pixels) return false;
    const TextureFormat format{conversion ? SDL_PIXELFORMAT_IYUV : SDL_PIXELFORMAT_XRGB8888, picture.width,
                               picture.height, conversion.value_or(SDL_YUV_CONVERSION_AUTOMATIC)};
    const SdlCall call;
    if (!call) return false;
    SDL_SetYUVConversionMode(static_cast<SDL_YUV_CONVERSION_MODE>(format.conversion));
    // The conversion counts as part of the format: a change from BT.601 to BT.709 makes a new
    // texture even at the same size. After a failed creation mTexture is null, so the next picture
    // tries again.
    if (!mTexture || format != mTextureFormat) {
        if (mTexture) SDL_DestroyTexture(mTexture);
        mTextureFormat = format;
        mTexture = SDL_CreateTexture(mRenderer, format.format, SDL_TEXTUREACCESS_STATIC, format.width,
                                     format.height);
        if (!mTexture) return false;
        SDL_SetTextureScaleMode(mTexture, SDL_ScaleModeLinear);
    }
    if (!conversion) return SDL_UpdateTexture(mTexture, nullptr, pixels->data[0], pixels->linesize[0]) == 0;
    return SDL_UpdateYUVTexture(mTexture, nullptr, pixels->data[0], pixels->linesize[0], pixels->data[1],
                                pixels->linesize[1], pixels->data[2], pixels->linesize[2]) == 0;
}

void SDL2Render::present() {
    if (!mPrepared) return;
    if (mCanvas) return mCanvas->present();
    const SdlCall call;
    if (!call) return;
    // The mode is the process's, and another player may have set it since.
    SDL_SetYUVConversionMode(static_cast<SDL_YUV_CONVERSION_MODE>(mTextureFormat.conversion));
    const SDL_Rect place{mPlace.x, mPlace.y, mPlace.width, mPlace.height};
    SDL_SetRenderDrawColor(mRenderer, 0, 0, 0, SDL_ALPHA_OPAQUE);
    SDL_RenderClear(mRenderer);
    SDL_RenderCopy(mRenderer, mTexture, nullptr, &place);
    SDL_RenderPresent(mRenderer);
}

}  // namespace com::zq::qxm::player
