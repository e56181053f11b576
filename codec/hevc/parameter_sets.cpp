/*
 * Parses the HEVC parameter sets and short-term reference picture sets, rejecting values out of
 * range before they are used as sizes, shifts or indices. The decoders read strictly in syntax
 * order, so even a value nobody needs has to be consumed to reach the next. decode_sps derives
 * block and picture sizes as it goes, while decode_pps knows its SPS only by id. What depends on
 * both is therefore checked and derived in activate_parameter_sets, which works on the lists in
 * PARAMETER_SETS. decode_short_term_rps serves decode_sps for the listed sets and also accepts one
 * coded outside that list.
 */
#include "codec/hevc/parameter_sets.h"

#include <algorithm>

namespace {

// --- profile_tier_level( ), hrd_parameters( ), vui_parameters( ): mostly read to find what follows them

void skip_profile(RBSP_READER* reader) { reader->skip(2 + 1 + 5 + 32 + 4 + 43 + 1); }

// The general part takes 88 bits of profile and 8 of level, then the sub-layers below the highest
// follow. Callers must have limited sub_layers to kMaxSubLayers, as it bounds the two local
// arrays.
int decode_ptl(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, int sub_layers) {
    skip_profile(reader);
    reader->skip(8);  // general_level_idc
    const int others = sub_layers - 1;
    uint8_t profile_present[kMaxSubLayers], level_present[kMaxSubLayers];
    for (int i = 0; i < others; ++i) {
        profile_present[i] = reader->flag();
        level_present[i] = reader->flag();
    }
    // Flags and reserved bits together fill 16 bits whenever there are lower sub-layers. With 3
    // sub-layers, others is 2: 4 flag bits were read and 12 reserved ones remain. A single
    // sub-layer has neither.
    if (others > 0 && reader->u(2 * (8 - others)) != 0)
        return hevrix_fail(log, "reserved_zero_2bit not all 0\n");
    // The presence flags of all sub-layers come ahead of the first body, which is why they were
    // collected in a loop of their own.
    for (int i = 0; i < others; ++i) {
        if (profile_present[i]) skip_profile(reader);
        if (level_present[i]) reader->skip(8);
    }
    return 0;
}

// The flags of the common part that decide how many values each sub-layer carries. They outlive
// one call because a later entry may omit its common part and rely on them.
struct HRD_COMMON {
    bool nal = false, vcl = false, sub_pic = false;
};

// Without the common part, the caller's fields of the entry before hold.
int decode_hrd_parameters(RBSP_READER* reader, HRD_COMMON* common, bool common_present, int sub_layers) {
    if (common_present) {
        *common = {};
        common->nal = reader->flag();
        common->vcl = reader->flag();
        // With neither kind of parameters present, the rest of the common part is not coded at
        // all.
        if (common->nal || common->vcl) {
            common->sub_pic = reader->flag();
            if (common->sub_pic) reader->skip(8 + 5 + 1 + 5);
            reader->skip(4 + 4);
            if (common->sub_pic) reader->skip(4);
            reader->skip(5 + 5 + 5);
        }
    }
    for (int i = 0; i < sub_layers; ++i) {
        // The second flag is in the stream only when the first is 0, and the short circuit matches
        // that: a 1 consumes one bit, 01 consumes two. Reading both up front would shift
        // everything after them.
        const bool fixed_rate = reader->flag() || reader->flag();
        bool low_delay = false;
        if (fixed_rate)
            reader->ue();  // elemental_duration_in_tc_minus1
        else
            low_delay = reader->flag();
        // A low delay sub-layer has no count in the stream and uses one entry. The limit below
        // also bounds the loop over the entries, so a damaged count can't make it run for long.
        uint32_t cpb_cnt = 1;
        if (!low_delay) {
            const uint32_t cpb_cnt_minus1 = reader->ue();
            if (cpb_cnt_minus1 > 31) return 1;
            cpb_cnt = cpb_cnt_minus1 + 1;
        }
        // The two flags add up as 0 or 1 each. Two CPBs with both NAL and VCL parameters give 4
        // entries, each of two values and a flag, or of four values and a flag with sub-picture
        // parameters.
        const uint32_t entries = cpb_cnt * (common->nal + common->vcl);
        for (uint32_t entry = 0; entry < entries; ++entry) {
            for (int value = 0; value < (common->sub_pic ? 4 : 2); ++value) reader->ue();
            reader->skip(1);
        }
    }
    // Reading past the end counts as failure, so the caller doesn't go on with values that were
    // not in the data.
    return reader->over_read();
}

// Up to the colour description: nothing behind it is used, nor what follows the VUI in the SPS.
void decode_vui(RBSP_READER* reader, VUI_PARAMETERS* vui) {
    if (reader->flag()) vui->sar = read_sample_aspect_ratio(reader);
    if (reader->flag()) reader->skip(1);  // overscan
    vui->video_signal_type_present_flag = reader->flag();
    // Both early returns leave the remaining fields as the caller's structure had them.
    if (!vui->video_signal_type_present_flag) return;
    reader->skip(3);  // video_format
    vui->video_full_range_flag = reader->flag();
    if (!reader->flag()) return;
    vui->colour_primaries = reader->u(8);
    vui->transfer_characteristics = reader->u(8);
    vui->matrix_coeffs = reader->u(8);
}

// --- Scaling lists (H.265 7.3.4)

void set_default_scaling_list(SCALING_LIST* list) {
    // H.265 table 7-6, in raster order.
    static constexpr uint8_t kIntra[64] = {16, 16, 16, 16, 17, 18, 21, 24, 16, 16, 16, 16, 17, 19, 22, 25,
                                           16, 16, 17, 18, 20, 22, 25, 29, 16, 16, 18, 21, 24, 27, 31, 36,
                                           17, 17, 20, 24, 30, 35, 41, 47, 18, 19, 22, 27, 35, 44, 54, 65,
                                           21, 22, 25, 31, 41, 54, 70, 88, 24, 25, 29, 36, 47, 65, 88, 115};
    static constexpr uint8_t kInter[64] = {16, 16, 16, 16, 17, 18, 20, 24, 16, 16, 16, 17, 18, 20, 24, 25,
                                           16, 16, 17, 18, 20, 24, 25, 28, 16, 17, 18, 20, 24, 25, 28, 33,
                                           17, 18, 20, 24, 25, 28, 33, 41, 18, 20, 24, 25, 28, 33, 41, 54,
                                           20, 24, 25, 28, 33, 41, 54, 71, 24, 25, 28, 33, 41, 54, 71, 91};
    std::fill_n(&list->dc[4][0], 4 * 6, 16);
    // The 4x4 lists are flat. The larger sizes use the intra table for matrices 0 to 2 and the
    // inter table for 3 to 5.
    std::fill_n(&list->lists[0][0][0], 6 * 64, 16);
    for (int size = 1; size < 4; ++size)
        for (int matrix = 0; matrix < 6; ++matrix)
            std::copy_n(matrix < 3 ? kIntra : kInter, 64, list->lists[size][matrix]);
}

// Call set_default_scaling_list on the list first: a matrix coded as default is simply left alone
// here. An error leaves the list partly overwritten.
int decode_scaling_list_data(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, SCALING_LIST* list) {
    for (int size = 0; size < 4; ++size) {
        // The largest size has only matrices 0 and 3, hence the step of 3, which also scales the
        // reference delta below. The 4x4 size fills just the first 16 of its 64 places.
        const int step = size == 3 ? 3 : 1, side = size == 0 ? 4 : 8;
        for (int matrix = 0; matrix < 6; matrix += step) {
            uint8_t* coefficients = list->lists[size][matrix];
            uint8_t* dc = &list->dc[size + 2][matrix];
            if (!reader->flag()) {  // scaling_list_pred_mode_flag
                const uint32_t delta = reader->ue();
                // The bound keeps the source among matrices of the same size that are already
                // decoded. For size 3 and matrix 3, delta may be 0 or 1, and 1 refers to matrix 0.
                if (delta > uint32_t(matrix / step))
                    return hevrix_fail(log, "invalid delta in scaling list data\n");
                if (delta == 0) continue;  // the default, set before
                const int source = matrix - int(delta) * step;
                std::copy_n(list->lists[size][source], 64, coefficients);
                *dc = list->dc[size + 2][source];
                continue;
            }
            // Each coefficient is coded as the difference to the one before it, starting from 8.
            // For the two larger sizes the DC value comes first and becomes the new starting
            // point.
            int next = 8;
            if (size >= 2) {
                next += reader->se();
                *dc = static_cast<uint8_t>(next);
            }
            // Up-right diagonal scan (H.265 6.5.3).
            for (int diagonal = 0; diagonal < 2 * side - 1; ++diagonal)
                for (int x = std::max(0, diagonal - side + 1); x <= std::min(diagonal, side - 1); ++x) {
                    // The mask wraps the sum into a byte in both directions: 8 with a difference
                    // of -10 gives 254, and 250 with 10 gives 4.
                    next = (next + reader->se()) & 255;
                    coefficients[(diagonal - x) * side + x] = static_cast<uint8_t>(next);
                }
        }
    }
    return 0;
}

// --- Parts of the SPS and the PPS, in the order of the syntax

int decode_picture_size(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader) {
    // Declarators of one declaration are evaluated from left to right, so this reads the width
    // first. Moving such reads into the arguments of a single call would leave their order open.
    const uint32_t width = reader->ue(), height = reader->ue();
    if (width == 0 || height == 0)
        return hevrix_fail(log,
                           "pic_width_in_luma_samples or pic_height_in_luma_samples is less equal to 0\n");
    // Both sides are tested before the product, so it is formed only from sides within the limit.
    if (width > kMaxLumaSide || height > kMaxLumaSide || width * height > kMaxLumaPs)
        return hevrix_fail(log, "pic_width_in_luma_samples or pic_height_in_luma_samples is too large\n");
    sps->pic_width_in_luma_samples = width;
    sps->pic_height_in_luma_samples = height;
    if (reader->flag()) {  // conformance_window_flag
        // 64 bits keep the sums of two 32-bit offsets from wrapping past the check. The shift
        // turns chroma units into luma samples, which works because chroma_format_idc is 0 or 1
        // and already set by decode_sps. In a 4:2:0 picture 1088 high, a bottom offset of 4
        // removes 8 rows and leaves 1080.
        const uint64_t left = reader->ue(), right = reader->ue(), top = reader->ue(), bottom = reader->ue();
        if ((left + right) << sps->chroma_format_idc >= width ||
            (top + bottom) << sps->chroma_format_idc >= height)
            return hevrix_fail(log, "window offset too large\n");
        // The offsets are kept in the coded units, not in luma samples. Without a window these
        // fields aren't written.
        sps->conf_win_left_offset = static_cast<int>(left);
        sps->conf_win_right_offset = static_cast<int>(right);
        sps->conf_win_top_offset = static_cast<int>(top);
        sps->conf_win_bottom_offset = static_cast<int>(bottom);
    }
    return 0;
}

// Needs the picture size, which is checked here against the minimum coding block and then
// converted to CTBs.
int decode_block_sizes(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader) {
    const uint32_t min_cb_minus3 = reader->ue(), cb_difference = reader->ue();
    const uint32_t min_tb_minus2 = reader->ue(), tb_difference = reader->ue();
    const uint32_t depth_inter = reader->ue(), depth_intra = reader->ue();
    if (min_cb_minus3 > 3) return hevrix_fail(log, "invalid log2_min_luma_cb_size\n");
    // The test before it guarantees that the unsigned subtraction can't wrap. Together they keep
    // CtbLog2SizeY between 3 and 6.
    if (cb_difference > 3 - min_cb_minus3) return hevrix_fail(log, "log2_luma_ctb_size larger than 6\n");
    sps->MinCbLog2SizeY = min_cb_minus3 + 3;
    sps->CtbLog2SizeY = sps->MinCbLog2SizeY + cb_difference;
    // A transform block must be smaller than the minimum coding block: with 8x8 coding blocks only
    // a 4x4 minimum passes.
    if (min_tb_minus2 > 3 || min_tb_minus2 + 2 >= min_cb_minus3 + 3)
        return hevrix_fail(log, "invalid log2_min_luma_tb_size\n");
    if (tb_difference > 3 - min_tb_minus2)
        return hevrix_fail(
            log, "invalid pic_width_in_ctbs_luma, pic_height_in_ctbs_luma or log2_max_luma_tb_size");
    sps->MinTbLog2SizeY = min_tb_minus2 + 2;
    sps->MaxTbLog2SizeY = sps->MinTbLog2SizeY + tb_difference;
    // How often a CTB can be halved down to the smallest transform block: from 64 to 4 that is 6 -
    // 2 = 4 times.
    const uint32_t deepest = sps->CtbLog2SizeY - sps->MinTbLog2SizeY;
    if (depth_inter > deepest || depth_intra > deepest)
        return hevrix_fail(
            log, "invalid max_transform_hierarchy_depth_inter or max_transform_hierarchy_depth_intra \n");
    sps->max_transform_hierarchy_depth_inter = depth_inter;
    sps->max_transform_hierarchy_depth_intra = depth_intra;

    const uint32_t width = sps->pic_width_in_luma_samples, height = sps->pic_height_in_luma_samples;
    // Both are masks of the bits below the block size. One test on the combined sides finds a
    // remainder in either of them.
    const uint32_t in_min_cb = (1u << sps->MinCbLog2SizeY) - 1, in_ctb = (1u << sps->CtbLog2SizeY) - 1;
    if ((width | height) & in_min_cb)
        return hevrix_fail(log, "invalid pic_width_in_luma_samples = %d, pic_height_in_luma_samples = %d",
                           sps->pic_width_in_luma_samples, sps->pic_height_in_luma_samples);
    // Rounds up, so a partly covered CTB at the right or bottom edge counts: 1080 rows with 64x64
    // CTBs give (1080 + 63) >> 6 = 17.
    sps->PicWidthInCtbsY = (width + in_ctb) >> sps->CtbLog2SizeY;
    sps->PicHeightInCtbsY = (height + in_ctb) >> sps->CtbLog2SizeY;
    return 0;
}

// Compares with the bit depths and the block sizes, so decode_sps must have set both before.
int decode_pcm_sizes(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader) {
    sps->PcmBitDepthY = reader->u(4) + 1;
    sps->PcmBitDepthC = reader->u(4) + 1;
    if (sps->PcmBitDepthY > sps->BitDepthY || sps->PcmBitDepthC > sps->BitDepthC)
        return hevrix_fail(log, "invalid pcm_sample_bit_depth\n");
    const uint32_t min_pcm_minus3 = reader->ue(), pcm_difference = reader->ue();
    const uint32_t largest = std::min(sps->CtbLog2SizeY, 5);
    // Blocks of 64x64 are never PCM, so a minimum coding block of that size allows for 32 here.
    if (min_pcm_minus3 > 2 || min_pcm_minus3 + 3 < uint32_t(std::min(sps->MinCbLog2SizeY, 5)) ||
        min_pcm_minus3 + 3 > largest)
        return hevrix_fail(log, "invalid pcm_log2_min_luma_cb_size");
    // The test above ensured min_pcm_minus3 + 3 <= largest, so this can't wrap. With 16x16 CTBs
    // largest is 4, and a minimum of 8x8 leaves a difference of 0 or 1.
    if (pcm_difference > largest - 3 - min_pcm_minus3)
        return hevrix_fail(log, "invalid pcm_log2_max_luma_cb_size");
    sps->Log2MinIpcmCbSizeY = min_pcm_minus3 + 3;
    sps->Log2MaxIpcmCbSizeY = sps->Log2MinIpcmCbSizeY + pcm_difference;
    sps->pcm_loop_filter_disabled_flag = reader->flag();
    return 0;
}

int decode_reference_sets(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader) {
    const uint32_t num_short_term_ref_pic_sets = reader->ue();
    if (num_short_term_ref_pic_sets > kMaxShortTermSets)
        return hevrix_fail(log, "decode num_short_term_ref_pic_sets failed!");
    // Must be stored before the loop: decode_short_term_rps compares its index with this count to
    // tell a listed set from one outside the list. Each set may be predicted from the one before,
    // so they are decoded in order.
    sps->num_short_term_ref_pic_sets = num_short_term_ref_pic_sets;
    for (int i = 0; i < sps->num_short_term_ref_pic_sets; ++i)
        if (decode_short_term_rps(log, reader, &sps->st_ref_pic_set[i], sps, i))
            return hevrix_fail(log, "decode_short_term_rps failed!");
    sps->long_term_ref_pics_present_flag = reader->flag();
    if (sps->long_term_ref_pics_present_flag) {
        const uint32_t num_long_term_ref_pics_sps = reader->ue();
        if (num_long_term_ref_pics_sps > kMaxRpsEntries)
            return hevrix_fail(log, "num of long ref pics larger than 32\n");
        sps->num_long_term_ref_pics_sps = num_long_term_ref_pics_sps;
        for (uint32_t i = 0; i < num_long_term_ref_pics_sps; ++i) {
            // The length of this field comes from the SPS itself, 4 to 16 bits, and has to be
            // parsed earlier.
            sps->lt_ref_pic_poc_lsb_sps[i] = reader->u(sps->log2_max_pic_order_cnt_lsb);
            sps->used_by_curr_pic_lt_sps_flag[i] = reader->flag();
        }
    }
    return 0;
}

int decode_tiles(const HEVRIX_LOG_CONTEXT* log, PPS* pps, RBSP_READER* reader) {
    const uint32_t columns_minus1 = reader->ue(), rows_minus1 = reader->ue();
    pps->uniform_spacing_flag = reader->flag();
    // Bounds the writes to column_width and row_height below.
    if (columns_minus1 >= kMaxTiles || rows_minus1 >= kMaxTiles)
        return hevrix_fail(log, "tile column or row too large\n");
    pps->num_tile_columns = columns_minus1 + 1;
    pps->num_tile_rows = rows_minus1 + 1;
    if (!pps->uniform_spacing_flag) {
        // No picture has more CTBs than that in a row or column.
        constexpr uint32_t kMostCtbs = 1 << 12;
        // Only the sizes before the last are coded. derive_tile_sizes gives the last tile what
        // remains, once the picture size is known.
        for (uint32_t i = 0; i < columns_minus1; ++i) {
            const uint32_t width_minus1 = reader->ue();
            if (width_minus1 >= kMostCtbs) return hevrix_fail(log, "column_withs invalid\n");
            pps->column_width[i] = width_minus1 + 1;
        }
        for (uint32_t i = 0; i < rows_minus1; ++i) {
            const uint32_t height_minus1 = reader->ue();
            if (height_minus1 >= kMostCtbs) return hevrix_fail(log, "column_heights invalid\n");
            pps->row_height[i] = height_minus1 + 1;
        }
    }
    pps->loop_filter_across_tiles_enabled_flag = reader->flag();
    return 0;
}

// Column widths or row heights of the tiles, in CTBs. Null, or why they don't fit the picture.
const char* derive_tile_sizes(int* sizes, int count, int total, bool uniform, const char* too_many,
                              const char* none_left) {
    // Every tile needs at least one CTB. This also ensures that the uniform division below gives
    // no empty tile.
    if (count > total) return too_many;
    if (uniform) {
        // Differences of rounded-down borders, so the sizes always add up to the total: 30 CTBs in
        // 4 tiles have borders at 7, 15, 22 and 30 and sizes of 7, 8, 7 and 8.
        for (int i = 0; i < count; ++i) sizes[i] = (i + 1) * total / count - i * total / count;
        return nullptr;
    }
    int left = total;
    for (int i = 0; i < count - 1; ++i) {
        // An explicit size must leave something for the tiles behind it. With a total of 10, the
        // sizes 4 and 6 fail at the second, as nothing is left for a third.
        if (sizes[i] >= left) return none_left;
        left -= sizes[i];
    }
    // The last entry is only written, never read, so the derivation can be repeated on its own
    // result for another total.
    sizes[count - 1] = left;
    return nullptr;
}

}  // namespace

// Stores nothing but the id. The rest is parsed to reject a damaged or unsupported VPS, and each
// failure ends the parsing at once.
int decode_vps(const HEVRIX_LOG_CONTEXT* log, VPS* vps, RBSP_READER* reader) {
    vps->vps_video_parameter_set_id = reader->u(4);
    // Two flags read as one number, so 3 means that both are set.
    if (reader->u(2) != 3)
        return hevrix_fail(log, "vps_base_layer_internal_flag or vps_base_layer_available_flag not 1\n");
    reader->skip(6);  // vps_max_layers_minus1
    const int sub_layers = reader->u(3) + 1;
    // The 3-bit field can give up to 8, and decode_ptl relies on this limit.
    if (sub_layers > kMaxSubLayers) return hevrix_fail(log, "vps_max_sub_layers out of range\n");
    reader->skip(1);
    if (reader->u(16) != 0xFFFF) return hevrix_fail(log, "vps_reserved_oxffff_16bits not 0xffff\n");
    if (decode_ptl(log, reader, sub_layers)) return hevrix_fail(log, "deocde vps error\n");

    const bool every_sub_layer = reader->flag();
    // Without the flag, the values are coded once, for the highest sub-layer, so the loop runs a
    // single time.
    for (int i = every_sub_layer ? 0 : sub_layers - 1; i < sub_layers; ++i) {
        const uint32_t max_dec_pic_buffering_minus1 = reader->ue(), max_num_reorder_pics = reader->ue();
        reader->ue();  // vps_max_latency_increase_plus1
        if (max_dec_pic_buffering_minus1 >= kMaxDpbSize)
            return hevrix_fail(log, "max_dec_pic_buffering out of range\n");
        if (max_num_reorder_pics > max_dec_pic_buffering_minus1 + 1)
            return hevrix_fail(log, "max_num_reorder_pics > max_dec_pic_buffering\n");
    }
    const int max_layer_id = reader->u(6);
    if (max_layer_id == 63) return hevrix_fail(log, "max_layer_id out of range\n");
    const uint32_t num_layer_sets_minus1 = reader->ue();
    if (num_layer_sets_minus1 > 1023)
        return hevrix_fail(log, "vps->num_layer_sets < 1 || vps->num_layer_sets > 1024\n");
    // One bit per layer for each layer set after the first: 3 sets with a max_layer_id of 1 take 2
    // * 2 = 4 bits.
    reader->skip(int64_t{num_layer_sets_minus1} * (max_layer_id + 1));

    if (reader->flag()) {  // vps_timing_info_present_flag
        reader->skip(32 + 32);
        if (reader->flag()) reader->ue();
        const uint32_t num_hrd_parameters = reader->ue();
        if (num_hrd_parameters > num_layer_sets_minus1 + 1)
            return hevrix_fail(log, "num_hrd_parameters out of range\n");
        // Declared outside the loop so that an entry without a common part finds the flags of the
        // entry before.
        HRD_COMMON common;
        for (uint32_t i = 0; i < num_hrd_parameters; ++i) {
            reader->ue();  // hrd_layer_set_idx
            // The first entry has no presence flag and must bring the common part; the short
            // circuit avoids reading a bit for it.
            const bool common_present = i == 0 || reader->flag();
            if (decode_hrd_parameters(reader, &common, common_present, sub_layers))
                return hevrix_fail(log, "decode hrd parameters failed\n");
        }
    }
    // An extension is only reported, not treated as an error. Nothing after this flag is read.
    if (reader->flag())
        hevrix_log("hevrix", HEVRIX_LOG_WARNING, log,
                   "Hevrix decoder not support vps_extension parsing now!!\n");
    return 0;
}

// The order of the helper calls matters beyond the syntax: the picture size needs the chroma
// format, the block sizes need the picture size, and the PCM sizes need bit depths and block
// sizes. A failure leaves the SPS partly filled.
int decode_sps(const HEVRIX_LOG_CONTEXT* log, SPS* sps, RBSP_READER* reader) {
    sps->sps_video_parameter_set_id = reader->u(4);
    sps->sps_max_sub_layers = reader->u(3) + 1;
    if (sps->sps_max_sub_layers > kMaxSubLayers) return hevrix_fail(log, "sps_max_sub_layers out of range\n");
    reader->skip(1);  // sps_temporal_id_nesting_flag
    if (decode_ptl(log, reader, sps->sps_max_sub_layers))
        return hevrix_fail(log, "deocde_ptl in sps error\n");

    const uint32_t id = reader->ue();
    if (id >= kMaxSpsCount) return hevrix_fail(log, "sps_id out of range\n");
    sps->sps_seq_parameter_set_id = id;
    const uint32_t chroma_format_idc = reader->ue();
    // Admits monochrome and 4:2:0 only, so the separate colour plane flag, coded just for 4:4:4,
    // can't occur here.
    if (chroma_format_idc > 1) return hevrix_fail(log, "sps->chroma_format_idc is out of range[0-1]\n");
    sps->chroma_format_idc = chroma_format_idc;

    if (decode_picture_size(log, sps, reader)) return 1;
    const uint32_t luma_minus8 = reader->ue(), chroma_minus8 = reader->ue();
    if (luma_minus8 != chroma_minus8 || (luma_minus8 != 0 && luma_minus8 != 2))
        return hevrix_fail(log,
                           "Only support bitdepth 8 and 10, and bitdepth of luma and chroma must be same\n");
    sps->BitDepthY = sps->BitDepthC = luma_minus8 + 8;

    const uint32_t log2_poc_lsb_minus4 = reader->ue();
    if (log2_poc_lsb_minus4 > 12) return hevrix_fail(log, "log2_max_pic_order_cnt_lsb out of range\n");
    sps->log2_max_pic_order_cnt_lsb = log2_poc_lsb_minus4 + 4;
    const bool every_sub_layer = reader->flag();
    // Without the flag only the entry of the highest sub-layer, at sps_max_sub_layers - 1, is
    // coded and stored.
    for (int i = every_sub_layer ? 0 : sps->sps_max_sub_layers - 1; i < sps->sps_max_sub_layers; ++i) {
        const uint32_t max_dec_pic_buffering_minus1 = reader->ue(), max_num_reorder_pics = reader->ue();
        reader->ue();  // sps_max_latency_increase_plus1
        if (max_dec_pic_buffering_minus1 >= kMaxDpbSize)
            return hevrix_fail(log, "max_dec_pic_buffering out of range\n");
        if (max_num_reorder_pics > max_dec_pic_buffering_minus1)
            return hevrix_fail(log, "max_num_reorder_pics out of range\n");
        sps->sps_max_dec_pic_buffering[i] = max_dec_pic_buffering_minus1 + 1;
        sps->sps_max_num_reorder_pics[i] = max_num_reorder_pics;
    }

    if (decode_block_sizes(log, sps, reader)) return 1;

    sps->scaling_list_enabled_flag = reader->flag();
    if (sps->scaling_list_enabled_flag) {
        // The defaults apply as they are when the next flag is 0, and otherwise form the base for
        // the coded lists.
        set_default_scaling_list(&sps->scaling_list);
        if (reader->flag() && decode_scaling_list_data(log, reader, &sps->scaling_list))
            return hevrix_fail(log, "decoding scaling list error\n");
    }
    sps->amp_enabled_flag = reader->flag();
    sps->sample_adaptive_offset_enabled_flag = reader->flag();
    sps->pcm_enabled_flag = reader->flag();
    if (sps->pcm_enabled_flag && decode_pcm_sizes(log, sps, reader)) return 1;
    if (decode_reference_sets(log, sps, reader)) return 1;
    sps->sps_temporal_mvp_enabled_flag = reader->flag();
    sps->strong_intra_smoothing_enabled_flag = reader->flag();
    if (reader->flag()) decode_vui(reader, &sps->vui);
    return 0;
}

// Checks only what the PPS can tell by itself. Its SPS is not looked up, so limits that depend on
// block or picture size wait for activate_parameter_sets.
int decode_pps(const HEVRIX_LOG_CONTEXT* log, PPS* pps, RBSP_READER* reader) {
    const uint32_t id = reader->ue();
    if (id >= kMaxPpsCount) return hevrix_fail(log, "pps id out of range\n");
    const uint32_t sps_id = reader->ue();
    // Keeps the id usable as an index into sps_list later.
    if (sps_id >= kMaxSpsCount) return hevrix_fail(log, "sps_id out of range\n");
    pps->pps_pic_parameter_set_id = id;
    pps->pps_seq_parameter_set_id = sps_id;
    pps->dependent_slice_segments_enabled_flag = reader->flag();
    pps->output_flag_present_flag = reader->flag();
    pps->num_extra_slice_header_bits = reader->u(3);
    pps->sign_data_hiding_enabled_flag = reader->flag();
    pps->cabac_init_present_flag = reader->flag();
    const uint32_t l0_minus1 = reader->ue();
    if (l0_minus1 > 14) return hevrix_fail(log, "num_ref_idx_l0_default_active out of range\n");
    const uint32_t l1_minus1 = reader->ue();
    if (l1_minus1 > 14) return hevrix_fail(log, "num_ref_idx_l1_default_active out of range\n");
    pps->num_ref_idx_l0_default_active = l0_minus1 + 1;
    pps->num_ref_idx_l1_default_active = l1_minus1 + 1;
    pps->init_qp = 26 + reader->se();
    pps->constrained_intra_pred_flag = reader->flag();
    pps->transform_skip_enabled_flag = reader->flag();
    pps->cu_qp_delta_enabled_flag = reader->flag();
    if (pps->cu_qp_delta_enabled_flag) {
        const uint32_t depth = reader->ue();
        // A 64x64 CTB can be halved 3 times down to 8x8, the most that any SPS allows. The limit
        // for the actual SPS is tested on activation.
        if (depth > 3) return hevrix_fail(log, "diff_cu_qp_delta_depth out of range\n");
        pps->diff_cu_qp_delta_depth = depth;
    }
    pps->pps_cb_qp_offset = reader->se();
    if (std::abs(pps->pps_cb_qp_offset) > 12) return hevrix_fail(log, "cb_qp_offset out of range\n");
    pps->pps_cr_qp_offset = reader->se();
    if (std::abs(pps->pps_cr_qp_offset) > 12) return hevrix_fail(log, "cr_qp_offset out of range\n");
    pps->pps_slice_chroma_qp_offsets_present_flag = reader->flag();
    pps->weighted_pred_flag = reader->flag();
    pps->weighted_bipred_flag = reader->flag();
    pps->transquant_bypass_enabled_flag = reader->flag();
    pps->tiles_enabled_flag = reader->flag();
    pps->entropy_coding_sync_enabled_flag = reader->flag();

    // One uniform tile in each direction, which derive_tile_sizes turns into the whole picture
    // when tiles are off.
    pps->num_tile_columns = pps->num_tile_rows = 1;
    pps->uniform_spacing_flag = 1;
    if (pps->tiles_enabled_flag && decode_tiles(log, pps, reader)) return 1;

    pps->pps_loop_filter_across_slices_enabled_flag = reader->flag();
    if (reader->flag()) {  // deblocking_filter_control_present_flag
        pps->deblocking_filter_override_enabled_flag = reader->flag();
        pps->pps_deblocking_filter_disabled_flag = reader->flag();
        if (!pps->pps_deblocking_filter_disabled_flag) {
            const int beta_offset_div2 = reader->se(), tc_offset_div2 = reader->se();
            if (std::abs(beta_offset_div2) > 6 || std::abs(tc_offset_div2) > 6)
                return hevrix_fail(log, "deblocking offset out of range\n");
            // Coded in halves: the accepted range of -6 to 6 becomes -12 to 12.
            pps->pps_beta_offset = beta_offset_div2 * 2;
            pps->pps_tc_offset = tc_offset_div2 * 2;
        }
    }
    pps->pps_scaling_list_data_present_flag = reader->flag();
    if (pps->pps_scaling_list_data_present_flag) {
        set_default_scaling_list(&pps->scaling_list);
        if (decode_scaling_list_data(log, reader, &pps->scaling_list)) return 1;
    }
    pps->lists_modification_present_flag = reader->flag();
    const uint32_t merge_level_minus2 = reader->ue();
    if (merge_level_minus2 > 4) return hevrix_fail(log, "log2_parallel_merge_level out of range\n");
    // Gives 2 to 6, that is, merge regions from 4x4 to 64x64.
    pps->Log2ParMrgLevel = merge_level_minus2 + 2;
    pps->slice_segment_header_extension_present_flag = reader->flag();
    return 0;
}

// Joins a PPS with its SPS before use. pps_id must be a valid index into pps_list; a missing PPS,
// SPS or VPS is reported as an error.
int activate_parameter_sets(const HEVRIX_LOG_CONTEXT* log, PARAMETER_SETS* sets, int pps_id) {
    // A reference to the list entry, not a copy of the pointer, so the assignment at the end
    // replaces the PPS in the list.
    std::shared_ptr<const PPS>& pps = sets->pps_list[pps_id];
    if (!pps) return hevrix_fail(log, "no pps\n");
    const SPS* sps = sets->sps_list[pps->pps_seq_parameter_set_id].get();
    if (!sps) return hevrix_fail(log, "no sps\n");
    if (!sets->vps_list[sps->sps_video_parameter_set_id]) return hevrix_fail(log, "no vps\n");
    // With 16x16 CTBs and 8x8 minimum coding blocks the depth can be at most 1, though decode_pps
    // accepted up to 3.
    if (pps->diff_cu_qp_delta_depth > sps->CtbLog2SizeY - sps->MinCbLog2SizeY)
        return hevrix_fail(log, "diff_cu_qp_delta_depth out of range\n");
    // The tile sizes were already derived for this picture size. A new SPS of another size under
    // the same id makes the test fail, and they are derived again.
    if (pps->tiles_width == sps->PicWidthInCtbsY && pps->tiles_height == sps->PicHeightInCtbsY) return 0;

    // Works on a copy because the listed PPS is const and may be shared: other holders of the
    // pointer keep the sizes they started with. On failure the list stays unchanged.
    auto complete = std::make_shared<PPS>(*pps);
    const char* problem = derive_tile_sizes(
        complete->column_width, pps->num_tile_columns, sps->PicWidthInCtbsY, pps->uniform_spacing_flag,
        "num_tile_columns out of range\n", "remain column_widths less equal to zero!\n");
    if (!problem)
        problem = derive_tile_sizes(complete->row_height, pps->num_tile_rows, sps->PicHeightInCtbsY,
                                    pps->uniform_spacing_flag, "num_tile_rows out of range\n",
                                    "remain row_heights less equal to zero!\n");
    if (problem) return hevrix_fail(log, "%s", problem);
    complete->tiles_width = sps->PicWidthInCtbsY;
    complete->tiles_height = sps->PicHeightInCtbsY;
    pps = std::move(complete);
    return 0;
}

// H.265 7.3.7 and 7.4.8.
int decode_short_term_rps(const HEVRIX_LOG_CONTEXT* log, RBSP_READER* reader, SHORT_TERM_RPS* target,
                          const SPS* sps, int index) {
    constexpr uint32_t kMaxDelta = 1 << 15;
    *target = {};
    int count = 0;
    // Refuses an entry beyond the capacity instead of writing it, and tells the caller by
    // returning false.
    const auto append = [&](int delta_poc, bool used) {
        if (count == kMaxRpsEntries) return false;
        target->DeltaPoc[count] = delta_poc;
        target->used_by_curr_pic[count] = used;
        ++count;
        return true;
    };

    // The first set has nothing to be predicted from, so no flag is coded for it.
    if (index != 0 && reader->flag()) {  // inter_ref_pic_set_prediction_flag
        uint32_t delta_idx_minus1 = 0;
        // Only a set outside the list of the SPS names its source; a listed one uses its direct
        // predecessor. With index 4 and delta_idx_minus1 1 the source is set 2, and the bound
        // keeps the result from going below 0.
        if (index == sps->num_short_term_ref_pic_sets) {
            delta_idx_minus1 = reader->ue();
            if (delta_idx_minus1 >= uint32_t(index)) return hevrix_fail(log, "Invalid delta_idx\n");
        }
        const SHORT_TERM_RPS& source = sps->st_ref_pic_set[index - 1 - delta_idx_minus1];
        const bool negative = reader->flag();
        const uint32_t abs_delta_rps_minus1 = reader->ue();
        if (abs_delta_rps_minus1 >= kMaxDelta) return hevrix_fail(log, "abs_delta_rps out of range\n");
        const int delta_rps = negative ? -1 - int(abs_delta_rps_minus1) : 1 + int(abs_delta_rps_minus1);

        // One place more than a set can hold, for the source's own picture.
        bool used[kMaxRpsEntries + 1], kept[kMaxRpsEntries + 1];
        for (int j = 0; j <= source.NumDeltaPocs; ++j) {
            used[j] = reader->flag();
            // The second flag is coded only when the first is 0. So 1 means kept and used, 01 kept
            // but not used by the current picture, and 00 dropped.
            kept[j] = used[j] || reader->flag();
        }
        // Entry j moved by delta_rps, where the entry after the last is the source's own picture. The orders
        // below keep both kinds sorted, nearest first (equations 7-61 and 7-62).
        bool fits = true;
        const auto take = [&](int j, bool before) {
            // A sum of 0 would be the current picture itself and passes neither test, so it
            // disappears from the set.
            const int delta_poc = delta_rps + (j < source.NumDeltaPocs ? source.DeltaPoc[j] : 0);
            if (kept[j] && (before ? delta_poc < 0 : delta_poc > 0)) fits &= append(delta_poc, used[j]);
        };
        // Take a source of -1, -3, 2 with two negative entries, delta_rps -1 and everything kept.
        // The first pass yields -1, -2, -4, the second adds 1. Positive entries are walked
        // backwards here because the farthest one ends up nearest to zero once moved below it.
        for (int j = source.NumDeltaPocs - 1; j >= source.NumNegativePics; --j) take(j, true);
        take(source.NumDeltaPocs, true);
        for (int j = 0; j < source.NumNegativePics; ++j) take(j, true);
        target->NumNegativePics = count;
        for (int j = source.NumNegativePics - 1; j >= 0; --j) take(j, false);
        take(source.NumDeltaPocs, false);
        for (int j = source.NumNegativePics; j < source.NumDeltaPocs; ++j) take(j, false);
        if (!fits) return hevrix_fail(log, "Too many ref pics in short term RPS\n");
    } else {
        const uint32_t num_negative = reader->ue(), num_positive = reader->ue();
        if (num_negative >= kMaxDpbSize || num_positive >= kMaxDpbSize)
            return hevrix_fail(log, "Too many ref pics in short term RPS\n");
        int delta_poc = 0;
        for (uint32_t i = 0; i < num_negative + num_positive; ++i) {
            // Each distance counts from the previous entry, and the positive ones start again from
            // the current picture. Coded values 0, 1 for the negative and 0 for the positive side
            // give -1, -3 and 1.
            if (i == num_negative) delta_poc = 0;
            const uint32_t delta_minus1 = reader->ue();
            if (delta_minus1 >= kMaxDelta) return hevrix_fail(log, "delta_poc out of range\n");
            delta_poc += i < num_negative ? -1 - int(delta_minus1) : 1 + int(delta_minus1);
            append(delta_poc, reader->flag());
        }
        target->NumNegativePics = num_negative;
    }
    target->NumDeltaPocs = count;
    return 0;
}
