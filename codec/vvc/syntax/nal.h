// Cuts a packet into NAL units (H.266 7.3.1).
#pragma once

#include <cstdint>
#include <span>
#include <vector>

enum {  // nal_unit_type, H.266 table 5
    VVRIX_NAL_RADL = 2,
    VVRIX_NAL_RASL = 3,
    VVRIX_NAL_IDR_W_RADL = 7,
    VVRIX_NAL_IDR_N_LP = 8,
    VVRIX_NAL_CRA = 9,
    VVRIX_NAL_GDR = 10,
    VVRIX_NAL_VPS = 14,
    VVRIX_NAL_SPS = 15,
    VVRIX_NAL_PPS = 16,
    VVRIX_NAL_PREFIX_APS = 17,
    VVRIX_NAL_SUFFIX_APS = 18,
    VVRIX_NAL_PH = 19,
    VVRIX_NAL_EOS = 21,
    VVRIX_NAL_EOB = 22,
    VVRIX_NAL_SUFFIX_SEI = 24,
};

constexpr int VVRIX_NAL_HEADER_SIZE = 2;

constexpr bool vvrix_nal_is_idr(int type) {
    return type == VVRIX_NAL_IDR_W_RADL || type == VVRIX_NAL_IDR_N_LP;
}
// Decoding can begin at such a picture.
constexpr bool vvrix_nal_is_key(int type) { return type >= VVRIX_NAL_IDR_W_RADL && type <= VVRIX_NAL_GDR; }
constexpr bool vvrix_nal_is_slice(int type) { return type <= VVRIX_NAL_RASL || vvrix_nal_is_key(type); }

struct vvrix_nal_header {
    explicit vvrix_nal_header(const uint8_t* bytes)
        : is_forbidden(bytes[0] >> 7),
          is_reserved(bytes[0] >> 6 & 1),
          layer(bytes[0] & 63),
          type(bytes[1] >> 3),
          temporal_id((bytes[1] & 7) - 1) {}

    bool is_forbidden, is_reserved;
    int layer, type, temporal_id;
};

// Lists the units of an Annex B packet, or a packet without start code as one unit. Each has at least its
// header. Returns result bits.
int vvrix_split_nal_units(std::span<const uint8_t> packet, std::vector<std::span<const uint8_t>>* units);
