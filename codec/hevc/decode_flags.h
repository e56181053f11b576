// Shortcuts that a caller may allow for a picture. They make it wrong, so the decoder takes them only where
// no other picture predicts from the result.
#pragma once

enum {
    HEVRIX_SKIP_CHROMA_INTERPOLATION = 1 << 0,  // motion vectors lose their fraction
    HEVRIX_SKIP_LUMA_INTERPOLATION = 1 << 1,
    HEVRIX_SKIP_CHROMA_DEBLOCKING = 1 << 4,
    HEVRIX_SKIP_LUMA_DEBLOCKING = 1 << 5,
    HEVRIX_SKIP_CHROMA_SAO = 1 << 6,
    HEVRIX_SKIP_LUMA_SAO = 1 << 7,
};
