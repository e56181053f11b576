// Draws into an X11 window of the host, with black bars where the proportions differ.
#pragma once

#include "engine/video/AVRender.h"
#include "engine/video/PictureConverter.h"
#include "platform/x11_canvas.h"

struct SDL_Renderer;
struct SDL_Texture;
struct SDL_Window;

namespace com::zq::qxm::player {

// Through SDL a graphics card converts and scales the picture. Without one, OpenGL would be emulated at
// several times the cost, and SDL's own software path makes all players of a process queue for one
// connection; the picture is then converted straight into a canvas. SDL_RENDER_DRIVER in the environment
// overrides the choice.
class SDL2Render final : public AVRender {
public:
    explicit SDL2Render(ShellWindow* window) : mShellWindow(window), mHostWindow(window->handle()) {}
    ~SDL2Render() override { detach(); }

    // Does now what would make the process's first open() slow. Any thread.
    static void warmUp();

    // Fails without a display. A window that is gone, or isn't there yet, is no failure: it is drawn into
    // while it exists.
    bool open() override;
    void prepare(const AVFrame& picture) override;
    void present() override;
    bool needsRedraw() override { return mHostWindow.update(); }
    bool awaitsWindow() const override { return mHostWindow.isAwaited(); }

private:
    struct TextureFormat {
        uint32_t format = 0;
        int width = 0, height = 0;
        int conversion = 0;
        bool operator==(const TextureFormat&) const = default;
    };

    bool attach();
    bool attachRenderer();
    void detach();
    bool prepareTexture(const AVFrame& picture);

    const plinthkit::RefPtr<ShellWindow> mShellWindow;
    platform::X11Window mHostWindow;
    platform::X11Window::Size mAttachedSize;
    PictureConverter mConverter;
    Rect mPlace;
    bool mPrepared = false;

    std::unique_ptr<platform::X11Canvas> mCanvas;  // or the members below
    SDL_Window* mWindow = nullptr;
    SDL_Renderer* mRenderer = nullptr;
    SDL_Texture* mTexture = nullptr;
    TextureFormat mTextureFormat;
};

}  // namespace com::zq::qxm::player
