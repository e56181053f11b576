/*
 * Converts decoded pictures with swscale, and works out their colour matrix and their place in an
 * area. convert() writes into a frame that the converter owns and reuses; convertInto() writes
 * straight to the caller's memory where the alignment allows it, and otherwise goes through
 * convert() and a copy. Both end in scale(), which keeps one context for the last combination of
 * formats, sizes, matrix and range. Alternating between two targets on one converter therefore
 * rebuilds the context at each change.
 */
#include "engine/video/PictureConverter.h"

#include <algorithm>
#include <cmath>

#include "runtime/engine/MappedBuffer.h"

extern "C" {
#include <libavutil/imgutils.h>
#include <libswscale/swscale.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr int kLargestStandardHeight = 576;
constexpr int kVectorPixels = 16;  // the converter writes whole vectors, to aligned addresses
constexpr int kVectorAlignment = 16;
constexpr int kRowAlignment = 64;
constexpr int kUnchanged = 1 << 16;  // contrast and saturation, in fixed point

// The "J" formats are the plain ones in full range; the converter complains about them.
AVPixelFormat plainFormat(int format) {
    switch (format) {
        case AV_PIX_FMT_YUVJ420P:
            return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P:
            return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ444P:
            return AV_PIX_FMT_YUV444P;
        default:
            return static_cast<AVPixelFormat>(format);
    }
}

}  // namespace

AVColorSpace matrixOf(const AVFrame& picture) {
    if (picture.colorspace != AVCOL_SPC_UNSPECIFIED && picture.colorspace != AVCOL_SPC_RESERVED) {
        // Both have the same coefficients. One value for the two keeps a change of the tag from
        // rebuilding the context in scale().
        return picture.colorspace == AVCOL_SPC_BT470BG ? AVCOL_SPC_SMPTE170M : picture.colorspace;
    }
    return picture.height > kLargestStandardHeight ? AVCOL_SPC_BT709 : AVCOL_SPC_SMPTE170M;
}

bool isFullRange(const AVFrame& picture) {
    // A "J" format counts as full range even where color_range doesn't say so, because
    // plainFormat() takes that hint away before swscale sees the format.
    return picture.color_range == AVCOL_RANGE_JPEG || plainFormat(picture.format) != picture.format;
}

std::array<float, 16> rgbMatrixOf(const AVFrame& picture) {
    // Red from Cr, blue from Cb, green from both; in 1/65536, and for samples of limited range.
    const int* factors = sws_getCoefficients(matrixOf(picture));
    const bool isFull = isFullRange(picture);
    // Limited luma runs from 16 to 235: 235/255 * 255/219 - 16/219 = 1, and 16/255 gives 0. The
    // factors already stretch limited chroma by 255/224, which full range has to take back.
    const float luma = isFull ? 1 : 255 / 219.f, chroma = (isFull ? 224 / 255.f : 1) / 65536;
    const float red = chroma * factors[0], blue = chroma * factors[1];
    const float greenFromBlue = -chroma * factors[2], greenFromRed = -chroma * factors[3];
    const float black = luma * (isFull ? 0 : 16 / 255.f), grey = 128 / 255.f;
    return {luma,
            luma,
            luma,
            0,  //
            0,
            greenFromBlue,
            blue,
            0,  //
            red,
            greenFromRed,
            0,
            0,  //
            -black - grey * red,
            -black - grey * (greenFromBlue + greenFromRed),
            -black - grey * blue,
            1};
}

Rect fitInto(const AVFrame& picture, int width, int height) {
    const AVRational sample = picture.sample_aspect_ratio;
    const double aspect =
        (sample.num > 0 && sample.den > 0 ? av_q2d(sample) : 1) * picture.width / picture.height;
    const auto fit = [](double length, int room) {
        return static_cast<int>(std::lround(std::clamp<double>(length, 1, std::max(room, 1))));
    };
    // Each side is computed as if the other filled the area, then cut to the room. With 720x576
    // and samples of 16:15, the aspect is 4/3; in 1920x1080 the width becomes 1440, the height
    // 1440 is cut to 1080, and x is 240.
    const int fittedWidth = fit(height * aspect, width), fittedHeight = fit(width / aspect, height);
    return {(width - fittedWidth) / 2, (height - fittedHeight) / 2, fittedWidth, fittedHeight};
}

PictureConverter::~PictureConverter() { sws_freeContext(mContext); }

bool PictureConverter::scale(const AVFrame& picture, const Target& target, uint8_t* const planes[],
                             const int strides[]) {
    const Setup setup{{plainFormat(picture.format), picture.width, picture.height},
                      target,
                      matrixOf(picture),
                      isFullRange(picture)};
    if (setup != mSetup) {
        // Stored before the context is made: if that fails, the same combination is refused at
        // once from then on, until something in it changes.
        mSetup = setup;
        sws_freeContext(mContext);
        mContext = sws_getContext(picture.width, picture.height, setup.source.format, target.width,
                                  target.height, target.format, SWS_BILINEAR, nullptr, nullptr, nullptr);
        const int* matrix = sws_getCoefficients(setup.matrix);
        // A YUV 4:2:0 target keeps the range of its source; others are written in full range.
        const bool staysInRange = target.format == AV_PIX_FMT_YUV420P;
        if (mContext)
            sws_setColorspaceDetails(mContext, matrix, setup.fullRange, matrix,
                                     staysInRange ? setup.fullRange : 1, 0, kUnchanged, kUnchanged);
    }
    return mContext &&
           sws_scale(mContext, picture.data, picture.linesize, 0, picture.height, planes, strides) > 0;
}

const AVFrame* PictureConverter::convert(const AVFrame& picture, const Target& target) {
    if (!mPixels ||
        target != Target{static_cast<AVPixelFormat>(mPixels->format), mPixels->width, mPixels->height}) {
        mPixels = makeFrame();
        if (!mPixels) return nullptr;
        mPixels->format = target.format;
        mPixels->width = target.width;
        mPixels->height = target.height;
        const int size = av_image_get_buffer_size(target.format, target.width, target.height, kRowAlignment);
        mPixels->buf[0] = size > 0 ? allocateMappedBuffer(nullptr, size + kRowAlignment) : nullptr;
        if (mPixels->buf[0]) {
            av_image_fill_arrays(mPixels->data, mPixels->linesize, mPixels->buf[0]->data, target.format,
                                 target.width, target.height, kRowAlignment);
        } else {
            // With no frame left, the next call tries the allocation again instead of taking a
            // frame without memory for a match.
            mPixels.reset();
        }
    }
    return mPixels && scale(picture, target, mPixels->data, mPixels->linesize) ? mPixels.get() : nullptr;
}

bool PictureConverter::convertInto(const AVFrame& picture, const Target& target, uint8_t* pixels,
                                   int stride) {
    // A width of 1920 can go straight to aligned memory. With 1080, 8 pixels are left over after
    // whole vectors, which would reach beyond the row, so it takes the way through the own frame.
    if (target.width % kVectorPixels == 0 && stride % kVectorAlignment == 0 &&
        reinterpret_cast<uintptr_t>(pixels) % kVectorAlignment == 0) {
        uint8_t* const planes[AV_NUM_DATA_POINTERS] = {pixels};
        const int strides[AV_NUM_DATA_POINTERS] = {stride};
        return scale(picture, target, planes, strides);
    }
    const AVFrame* converted = convert(picture, target);
    if (!converted) return false;
    // Copies only the bytes of the pixels, 4320 for 1080 in RGBA, so the padding in the caller's
    // rows stays untouched.
    av_image_copy_plane(pixels, stride, converted->data[0], converted->linesize[0],
                        av_image_get_linesize(target.format, target.width, 0), target.height);
    return true;
}

}  // namespace com::zq::qxm::player
