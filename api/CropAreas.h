// The parts of the picture that the host shows, which decide the size that it is told.
#pragma once

#include <cmath>
#include <cstdint>
#include <mutex>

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
        if (type == OrvaneCropTypeComposer)
            mComposer = area.width > 0 && area.height > 0 ? area : OrvaneVideoArea();
    }

    void reset() {
        std::lock_guard lock(mMutex);
        mVideo = mComposer = {};
    }

    OrvaneVideoArea videoArea() const {
        std::lock_guard lock(mMutex);
        return mVideo;
    }

    Size crop(Size size) const {
        std::lock_guard lock(mMutex);
        for (const OrvaneVideoArea& area : {mComposer, mVideo})
            size = {scale(size.width, area.width), scale(size.height, area.height)};
        return size;
    }

private:
    static int32_t scale(int32_t pixels, float fraction) {
        return static_cast<int32_t>(std::lround(static_cast<float>(pixels) * fraction));
    }

    mutable std::mutex mMutex;  // guards both
    OrvaneVideoArea mComposer;
    OrvaneVideoArea mVideo;
};

}  // namespace tesselplayer::orvane
