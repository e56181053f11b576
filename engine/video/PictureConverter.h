// Turns decoded pictures into pixels for a screen or a host, in the colours that the stream means.
#pragma once

#include <array>

#include "engine/demux/LibraryObjects.h"

struct SwsContext;

namespace com::zq::qxm::player {

// What the stream says; where it says nothing, BT.709 for high definition and else BT.601.
AVColorSpace matrixOf(const AVFrame& picture);
bool isFullRange(const AVFrame& picture);
// Turns (Y, Cb, Cr, 1), with samples from 0 to 1, into red, green, blue and 1. Column by column.
std::array<float, 16> rgbMatrixOf(const AVFrame& picture);

struct Rect {
    int x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Rect&) const = default;
};
// The largest place in the middle of an area that keeps the picture's proportions.
Rect fitInto(const AVFrame& picture, int width, int height);

// Allocates only when a size or a format changes.
class PictureConverter {
public:
    struct Target {
        AVPixelFormat format = AV_PIX_FMT_NONE;  // a packed one for convertInto()
        int width = 0, height = 0;
        bool operator==(const Target&) const = default;
    };

    PictureConverter() = default;
    ~PictureConverter();
    PictureConverter(const PictureConverter&) = delete;
    PictureConverter& operator=(const PictureConverter&) = delete;

    // The result lasts until the next call. Null, and false, for a picture that can't be converted.
    const AVFrame* convert(const AVFrame& picture, const Target& target);
    bool convertInto(const AVFrame& picture, const Target& target, uint8_t* pixels, int stride);

private:
    struct Setup {
        Target source, target;
        AVColorSpace matrix = AVCOL_SPC_UNSPECIFIED;
        bool fullRange = false;
        bool operator==(const Setup&) const = default;
    };

    bool scale(const AVFrame& picture, const Target& target, uint8_t* const planes[], const int strides[]);

    Setup mSetup;
    SwsContext* mContext = nullptr;
    FramePtr mPixels;
};

}  // namespace com::zq::qxm::player
