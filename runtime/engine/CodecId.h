// The engine's numbers of codecs, as key::kCodecId answers them.
#pragma once

#include <cstdint>

namespace com::zq::qxm::CodecId {

enum : int32_t {
    kUnknown = -1,
    kH264 = 0,
    kHevc = 1,
    kAac = 2,
    kVvc = 33,
    kLibraryBase = 0x100000,  // any other codec: this plus the media library's id
};

}  // namespace com::zq::qxm::CodecId
