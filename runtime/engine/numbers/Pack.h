// The codes of control packs: commands that nodes write to each other or send along with a stream.
#pragma once

#include <cstdint>

namespace com::zq::qxm::pack {

// clang-format off
enum : int32_t {
    kEnd = 0,  // the end of a stream, with key::kEndCode
    kSeek = 1,  // a new serial; older data is dropped
    kPause = 3,
    kResume = 4,
    kFlush = 13,  // travels down each track after a seek
    kParameter = 14,  // a stream's format
    kSeiText = 17,  // a text from the video stream, with key::kPts and key::kSeiType
    kSpeed = 18,  // with key::kSpeed
    kBufferingTarget = 27,
    kRadioMode = 31,  // with key::kRadioMode
    kWillClose = 33,  // wakes every wait
    kThreadPriority = 53,
    kThreadBinding = 80,
};
// clang-format on

}  // namespace com::zq::qxm::pack
