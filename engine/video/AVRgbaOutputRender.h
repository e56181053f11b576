// Hands each picture to the host's frame callback, at its own size. Needs no display.
#pragma once

#include "engine/video/AVRender.h"
#include "engine/video/PictureConverter.h"

namespace com::zq::qxm::player {

class AVRgbaOutputRender final : public AVRender {
public:
    explicit AVRgbaOutputRender(ShellWindow* window) : mWindow(window) {}

    // A failed conversion leaves mPixels null, so present() delivers nothing rather than the
    // picture before. The stamp is handed on as it is, taken to be in milliseconds.
    void prepare(const AVFrame& picture) override {
        mPixels = mConverter.convert(picture, {AV_PIX_FMT_RGBA, picture.width, picture.height});
        mPtsMs = picture.pts;
    }
    void present() override {
        if (!mPixels) return;
        mWindow->deliver({.pixels = mPixels->data[0],
                          .stride = mPixels->linesize[0],
                          .width = static_cast<uint32_t>(mPixels->width),
                          .height = static_cast<uint32_t>(mPixels->height),
                          .ptsMs = mPtsMs});
    }

private:
    const plinthkit::RefPtr<ShellWindow> mWindow;
    PictureConverter mConverter;
    // Borrowed from mConverter, whose next convert() may overwrite or free it. The pointer that
    // deliver() gets leads into the same memory.
    const AVFrame* mPixels = nullptr;
    int64_t mPtsMs = 0;
};

}  // namespace com::zq::qxm::player
