// The parts of the picture that the host shows, which decide the size that it is told.
#pragma once

#include <cmath>
#include <cstdint>
#include <mutex>
#include <optional>

#include "api/include/OrvaneFrames.h"

namespace tesselplayer::orvane {

// Any thread.
class CropAreas {
public:
    struct Size {
        int32_t width;
        int32_t height;
    };

    void set(OrvaneCropType type, const OrvaneVideoArea& area) {
        std::lock_guard lock(mMutex);
        if (type == OrvaneCropTypeVideo) mVideo = area;
        if (type == OrvaneCropTypeComposer) mComposer = area;
    }

    void reset() {
        std::lock_guard lock(mMutex);
        mVideo = {};
        mComposer.reset();
    }

    OrvaneVideoArea videoArea() const {
        std::lock_guard lock(mMutex);
        return mVideo;
    }

    bool hasComposerArea() const {
        std::lock_guard lock(mMutex);
        return mComposer.has_value();
    }

    Size crop(Size size) const {
        std::lock_guard lock(mMutex);
        if (mComposer && mComposer->width > 0 && mComposer->height > 0) size = partOf(size, *mComposer);
        return partOf(size, mVideo);
    }

private:
    static Size partOf(Size size, const OrvaneVideoArea& area) {
        const auto scale = [](int32_t pixels, float fraction) {
            return static_cast<int32_t>(std::lround(static_cast<float>(pixels) * fraction));
        };
        return {scale(size.width, area.width), scale(size.height, area.height)};
    }

    mutable std::mutex mMutex;  // guards both
    std::optional<OrvaneVideoArea> mComposer;
    OrvaneVideoArea mVideo;
};

}  // namespace tesselplayer::orvane
