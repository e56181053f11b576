// The layout of the buffer in which a CTU is reconstructed. All block kernels write to it, so they know its
// stride.
//
// Nothing right of or below a block has been decoded when the block is predicted. Prediction kernels
// therefore work on whole vectors and may write up to the next multiple of 16 columns and of 8 rows.
#pragma once

constexpr int kWorkStride = 224;
constexpr int kWorkCrOffset = 112;  // from a Cb sample to the Cr sample of the same place
