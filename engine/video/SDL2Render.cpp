#include "engine/video/SDL2Render.h"

#include <SDL.h>

#include <optional>
#include <string_view>

#include "platform/sdl.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "sdl2_render";

// Surrounds every call of SDL.
struct SdlCall {
    const std::unique_lock<std::mutex> lock = platform::lockSdlVideo();
    const platform::IgnoreX11Errors ignore;
};

bool usesGraphicsCard() {
    const char* driver = SDL_GetHint(SDL_HINT_RENDER_DRIVER);
    return driver ? std::string_view(driver) != "software" : platform::hasGraphicsCard();
}

AVPixelFormat pixelFormatOf(const SDL_Surface& surface) {
    switch (surface.format->format) {
        case SDL_PIXELFORMAT_XRGB8888:
        case SDL_PIXELFORMAT_ARGB8888:
            return AV_PIX_FMT_RGB32;
        case SDL_PIXELFORMAT_XBGR8888:
        case SDL_PIXELFORMAT_ABGR8888:
            return AV_PIX_FMT_BGR32;
        case SDL_PIXELFORMAT_RGB565:
            return AV_PIX_FMT_RGB565;
        default:
            return AV_PIX_FMT_NONE;
    }
}

// None when SDL can't take the planes as they are.
std::optional<SDL_YUV_CONVERSION_MODE> conversionOf(const AVFrame& picture) {
    if (picture.format != AV_PIX_FMT_YUV420P && picture.format != AV_PIX_FMT_YUVJ420P) return std::nullopt;
    if (matrixOf(picture) == AVCOL_SPC_SMPTE170M) {
        return isFullRange(picture) ? SDL_YUV_CONVERSION_JPEG : SDL_YUV_CONVERSION_BT601;
    }
    if (matrixOf(picture) == AVCOL_SPC_BT709 && !isFullRange(picture)) return SDL_YUV_CONVERSION_BT709;
    return std::nullopt;
}

}  // namespace

void SDL2Render::warmUp() {
    const auto startUp = platform::lockSdl();
    const SdlCall call;
    platform::startSdlVideo();
}

bool SDL2Render::open() {
    if (!mHostWindow.exists() || attach()) return true;
    AV_LOG(4, this, "unable to draw into the window: %s", SDL_GetError());
    return !platform::X11Window(mHandle).exists();
}

bool SDL2Render::attach() {
    const auto startUp = platform::lockSdl();
    const SdlCall call;
    mAttachedSize = mHostWindow.size();
    if (!platform::startSdlVideo()) return false;
    const bool accelerated = usesGraphicsCard();
    SDL_SetHint(SDL_HINT_VIDEO_FOREIGN_WINDOW_OPENGL, accelerated ? "1" : "0");
    mWindow = SDL_CreateWindowFrom(mHandle);
    // Without vsync: all players of the process would wait for it, under the one lock.
    if (mWindow && accelerated) mRenderer = SDL_CreateRenderer(mWindow, -1, SDL_RENDERER_ACCELERATED);
    if (mRenderer) return true;

    SDL_SetHint(SDL_HINT_VIDEO_FOREIGN_WINDOW_OPENGL, "0");
    SDL_SetHint(SDL_HINT_FRAMEBUFFER_ACCELERATION, "0");
    if (!mWindow) mWindow = SDL_CreateWindowFrom(mHandle);
    if (mWindow) mSurface = SDL_GetWindowSurface(mWindow);
    return mSurface != nullptr;
}

void SDL2Render::detach() {
    if (!mWindow) return;
    const SdlCall call;
    if (mRenderer) SDL_DestroyRenderer(mRenderer);  // with its texture
    SDL_DestroyWindow(mWindow);                     // the host's window stays
    mWindow = nullptr;
    mSurface = nullptr;
    mRenderer = nullptr;
    mTexture = nullptr;
    mPlace = {};
}

void SDL2Render::prepare(const AVFrame& picture) {
    mPrepared = false;
    mHostWindow.update();
    if (!mHostWindow.exists()) return detach();
    if (mHostWindow.size() != mAttachedSize) {  // SDL never learns of it
        detach();
        attach();
    }
    if (mRenderer) {
        mPlace = fitInto(picture, mAttachedSize.width, mAttachedSize.height);
        mPrepared = prepareTexture(picture);
    } else if (mSurface) {
        mPrepared = prepareSurface(picture, fitInto(picture, mSurface->w, mSurface->h));
    }
}

// Takes no lock, so the players of a process convert side by side.
bool SDL2Render::prepareSurface(const AVFrame& picture, const Rect& place) {
    if (std::exchange(mPlace, place) != place)
        SDL_FillRect(mSurface, nullptr, SDL_MapRGB(mSurface->format, 0, 0, 0));
    uint8_t* corner = static_cast<uint8_t*>(mSurface->pixels) + place.y * mSurface->pitch +
                      place.x * mSurface->format->BytesPerPixel;
    return mConverter.convertInto(picture, {pixelFormatOf(*mSurface), place.width, place.height}, corner,
                                  mSurface->pitch);
}

bool SDL2Render::prepareTexture(const AVFrame& picture) {
    const auto conversion = conversionOf(picture);
    const AVFrame* pixels =
        conversion ? &picture
                   : mConverter.convert(picture, {AV_PIX_FMT_RGB32, picture.width, picture.height});
    if (!pixels) return false;
    const TextureFormat format{conversion ? SDL_PIXELFORMAT_IYUV : SDL_PIXELFORMAT_XRGB8888, picture.width,
                               picture.height, conversion.value_or(SDL_YUV_CONVERSION_AUTOMATIC)};
    const SdlCall call;
    SDL_SetYUVConversionMode(static_cast<SDL_YUV_CONVERSION_MODE>(format.conversion));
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
    const SdlCall call;
    if (mSurface) {
        SDL_UpdateWindowSurface(mWindow);
        return;
    }
    // The mode is the process's, and another player may have set it since.
    SDL_SetYUVConversionMode(static_cast<SDL_YUV_CONVERSION_MODE>(mTextureFormat.conversion));
    const SDL_Rect place{mPlace.x, mPlace.y, mPlace.width, mPlace.height};
    SDL_SetRenderDrawColor(mRenderer, 0, 0, 0, SDL_ALPHA_OPAQUE);
    SDL_RenderClear(mRenderer);
    SDL_RenderCopy(mRenderer, mTexture, nullptr, &place);
    SDL_RenderPresent(mRenderer);
}

}  // namespace com::zq::qxm::player
