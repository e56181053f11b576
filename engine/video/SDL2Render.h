// Draws into an X11 window of the host, with black bars where the proportions differ.
#pragma once

#include "engine/video/AVRender.h"
#include "engine/video/PictureConverter.h"
#include "platform/x11_window.h"

struct SDL_Renderer;
struct SDL_Surface;
struct SDL_Texture;
struct SDL_Window;

namespace com::zq::qxm::player {

// A graphics card converts and scales the picture itself. Without one, OpenGL would be emulated at several
// times the cost, so the picture is then converted straight into the memory that is shared with the X server.
// SDL_RENDER_DRIVER in the environment overrides the choice.
class SDL2Render final : public AVRender {
public:
    explicit SDL2Render(void* handle) : mHandle(handle), mHostWindow(handle) {}
    ~SDL2Render() override { detach(); }

    // Does now what would make the process's first open() slow. Any thread.
    static void warmUp();

    bool open() override;  // a window that is gone is no failure: nothing is drawn
    void prepare(const AVFrame& picture) override;
    void present() override;
    bool needsRedraw() override { return mHostWindow.update(); }

private:
    struct TextureFormat {
        uint32_t format = 0;
        int width = 0, height = 0;
        int conversion = 0;
        bool operator==(const TextureFormat&) const = default;
    };

    bool attach();
    void detach();
    bool prepareSurface(const AVFrame& picture, const Rect& place);
    bool prepareTexture(const AVFrame& picture);

    void* const mHandle;
    platform::X11Window mHostWindow;
    platform::X11Window::Size mAttachedSize;
    PictureConverter mConverter;
    Rect mPlace;
    bool mPrepared = false;

    SDL_Window* mWindow = nullptr;
    SDL_Surface* mSurface = nullptr;  // the window's; or the two below
    SDL_Renderer* mRenderer = nullptr;
    SDL_Texture* mTexture = nullptr;
    TextureFormat mTextureFormat;
};

}  // namespace com::zq::qxm::player
