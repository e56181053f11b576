// What the streams' checksums don't show of the CTU decoder: the shortcuts, and data that no encoder makes.
#include "codec/common/kernel_test.h"
#include "codec/vvc/syntax/nal.h"
#include "codec/vvc/test_support.h"

namespace {

// The samples of all pictures, whether their decoding failed or not.
std::string samples_of(const byte_string& stream, bool simd, int simp = 0) {
    const log_capture log;
    const vvrix_handle_ptr decoder = vvrix_make_decoder({}, simd);
    const vvrix_packet_ptr packet(vvrixdec_alloc_packet());
    const vvrix_frame_ptr frame(vvrixdec_alloc_frame());
    std::string all, picture;
    const auto decode = [&](std::span<const uint8_t> data) {
        vvrix_fill_packet(packet.get(), data, 0);
        vvrixdec_set_packet_integer_info(packet.get(), "simp", simp);
        const int result = vvrixdec_decode(decoder.get(), packet.get(), frame.get());
        if (!vvrixdec_get_frame_integer_info(frame.get(), "got_frame", 0)) return result != VVRIXDEC_OK;
        vvrix_pack_planes(frame.get(), &picture);
        all += picture;
        return true;
    };
    for (const auto unit : vvrix_access_units(stream)) decode(unit);
    while (decode({})) {
    }
    return all;
}

// With their NAL unit headers.
std::vector<std::span<uint8_t>> slices_of(byte_string& stream) {
    std::vector<std::span<const uint8_t>> units;
    vvrix_split_nal_units(stream, &units);
    std::vector<std::span<uint8_t>> slices;
    for (const auto unit : units)
        if (vvrix_nal_is_slice(vvrix_nal_header(unit.data()).type))
            slices.push_back(std::span(stream).subspan(unit.data() - stream.data(), unit.size()));
    return slices;
}

TEST(VvcCtu, EachMotionShortcutGivesOtherPicturesThatAreStillClose) {
    byte_string stream = read_test_file("133_b_all_ctu128.vvc");
    // Shortcuts are for pictures that are no references, which the last one may as well say of itself.
    constexpr uint8_t kNonRefPicFlag = 0x20;  // of a picture header at the start of a slice header
    slices_of(stream).back()[2] |= kNonRefPicFlag;
    const std::string exact = samples_of(stream, true);
    std::vector<std::string> seen = {exact};
    const struct {
        const char* name;
        int simp;
    } cases[] = {{"quarter samples", 1},      {"four taps", 2},     {"whole samples", 3},
                 {"whole chroma samples", 4}, {"no BDOF", 1 << 14}, {"no DMVR", 1 << 15}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string samples = samples_of(stream, true, c.simp);
        ASSERT_EQ(samples.size(), exact.size());
        EXPECT_EQ(std::ranges::count(seen, samples), 0);
        size_t error = 0;
        for (size_t i = 0; i < exact.size(); ++i) error += std::abs(uint8_t(samples[i]) - uint8_t(exact[i]));
        EXPECT_LT(error, 4 * 416 * 240u);
        seen.push_back(samples);
    }
}

// Behind a wrong byte a slice is noise: vectors far outside the picture, levels at their limits, and modes
// side by side that never are. Both forms of the kernels must still agree on it.
TEST(VvcCtu, NoiseGivesTheSamePicturesWithBothKernelForms) {
    KernelInput input;
    SCOPED_TRACE(input.seed);
    for (const char* name :
         {"013_i_lowqp_escape", "045_i_lfnst_isp_mip", "049_i_bdpcm", "133_b_all_ctu128", "219_min8_tb32"}) {
        SCOPED_TRACE(name);
        byte_string stream = read_test_file(std::string(name) + ".vvc");
        constexpr size_t kHeaderBytes = 24;
        for (const auto slice : slices_of(stream))
            for (size_t i = kHeaderBytes; i < slice.size(); ++i)
                slice[i] = input.between(0, 3) ? input.between(4, 255) : 255;
        const std::string samples = samples_of(stream, true);
        EXPECT_FALSE(samples.empty());
        EXPECT_TRUE(samples == samples_of(stream, false));
    }
}

}  // namespace
