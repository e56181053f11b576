// The HEVC decoder as a fuzz target.
#include "codec/common/fuzz/nal_fuzzer.h"
#include "codec/hevc/fuzz/drive_decoder.h"
#include "codec/hevc/nal.h"
#include "codec/hevc/parameter_sets.h"

namespace {

// Gives the luma samples per picture that a sequence parameter set declares, such as 2073600 for
// 1920x1080, and 0 for other NAL types or a set that fails to parse. Level 0 drops the parser's
// messages.
int64_t picture_size(int type, std::span<const uint8_t> payload) {
    const HEVRIX_LOG_CONTEXT silent = {.level = 0};
    SPS sps = {};
    RBSP_READER reader(payload.data(), static_cast<int>(payload.size()));
    if (type != NAL_SPS || decode_sps(&silent, &sps, &reader)) return 0;
    return int64_t{sps.pic_width_in_luma_samples} * sps.pic_height_in_luma_samples;
}

}  // namespace

const FUZZED_CODEC kFuzzedCodec = {
    0, 1, 6, NAL_SUFFIX_SEI + 1, nal_is_parameter_set, picture_size, drive_decoder};
