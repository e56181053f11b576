// The VVC decoder as a fuzz target.
#include "codec/common/fuzz/nal_fuzzer.h"
#include "codec/vvc/fuzz/drive_decoder.h"
#include "codec/vvc/syntax/nal.h"
#include "codec/vvc/syntax/parameter_sets.h"
#include "codec/vvc/syntax/reader.h"

namespace {

// Relies on the order of the enum; picture headers count as well.
bool is_parameter_set(int type) { return type >= VVRIX_NAL_SPS && type <= VVRIX_NAL_PH; }

// Luma samples in the picture that a PPS describes, or 0 for other types and for a PPS that can't
// be decoded.
int64_t picture_size(int type, std::span<const uint8_t> payload) {
    vvrix_set_log_callback(nullptr, nullptr, VVRIX_LOG_NONE);
    if (type != VVRIX_NAL_PPS) return 0;
    vvrix_pps pps = {};
    vvrix_syntax_reader reader(payload.data(), static_cast<int>(payload.size()));
    return vvrix_decode_pps(&pps, &reader)
               ? 0
               : pps.pps_pic_width_in_luma_samples * pps.pps_pic_height_in_luma_samples;
}

}  // namespace

// The type is in the upper five bits of the header's second byte: 0x81 >> 3 is 16, a PPS.
const FUZZED_CODEC kFuzzedCodec = {
    .type_byte = 1,
    .type_shift = 3,
    .type_bits = 5,
    .type_count = VVRIX_NAL_SUFFIX_SEI + 1,
    .is_parameter_set = is_parameter_set,
    .picture_size = picture_size,
    .drive = vvrix_drive_decoder,
};
