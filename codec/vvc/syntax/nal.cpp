/*
 * Finds where one picture's data ends in an Annex B stream, and cuts a packet into its NAL units.
 * To delimit an access unit, the scan first looks for a unit that can open one, then looks ahead
 * until something shows that the next picture has begun. Nothing is kept between calls, so a
 * caller goes on from the returned position plus the length.
 */
#include "codec/vvc/syntax/nal.h"

#include "codec/common/byte_stream.h"
#include "codec/vvc/api/log.h"

namespace {

// Stands before the slices of its picture, or between them.
bool is_prefix(int type) {
    return type >= VVRIX_NAL_VPS && type <= VVRIX_NAL_PH && type != VVRIX_NAL_SUFFIX_APS;
}

// Where the access unit ends whose first NAL unit has its start code at start.
int find_access_unit_end(const uint8_t* data, int start, int size) {
    constexpr int kNone = -1;
    const vvrix_nal_header first(data + start + kStartCodeSize);
    if (first.type == VVRIX_NAL_EOS) return find_start_code(data, start + kStartCodeSize, size);

    // Stays kNone up to the first slice, so the picture's own header and parameter sets can't end
    // the unit.
    int slice_type = kNone;
    // The first since the last slice: the end, unless more slices of the picture follow.
    int next_prefix = kNone;
    for (int at = start; at + kStartCodeSize + VVRIX_NAL_HEADER_SIZE <= size;
         at = find_start_code(data, at + kStartCodeSize, size)) {
        const vvrix_nal_header unit(data + at + kStartCodeSize);
        if (unit.layer > first.layer || unit.is_reserved) continue;
        const int payload = at + kStartCodeSize + VVRIX_NAL_HEADER_SIZE;
        const bool is_slice = vvrix_nal_is_slice(unit.type) && payload < size;
        // A slice whose first payload bit is set carries the picture header itself.
        const bool has_picture_header = unit.type == VVRIX_NAL_PH || (is_slice && data[payload] >> 7);
        const bool is_next_picture =
            slice_type != kNone && (has_picture_header || (is_slice && unit.type != slice_type));
        // With a slice at 100, a PPS at 300 and a picture header at 320, this returns 300: the PPS
        // goes with the picture it precedes.
        if (is_next_picture || unit.type == VVRIX_NAL_EOS) return next_prefix != kNone ? next_prefix : at;
        if (is_slice) {
            slice_type = unit.type;
            // A further slice of the same picture shows that the prefix units before it belong
            // here too.
            next_prefix = kNone;
        } else if (is_prefix(unit.type) && slice_type != kNone && next_prefix == kNone) {
            next_prefix = at;
        }
    }
    return next_prefix != kNone ? next_prefix : size;
}

}  // namespace

// Without a unit that can open an access unit, returns size with a length of 0.
int vvrix_get_next_access_unit(const uint8_t* data, int size, int* length) {
    constexpr int kShortest = kStartCodeSize + VVRIX_NAL_HEADER_SIZE + 1;
    *length = 0;
    for (int at = find_start_code(data, 0, size); at + kShortest <= size;
         at = find_start_code(data, at + kStartCodeSize, size)) {
        const int type = vvrix_nal_header(data + at + kStartCodeSize).type;
        if (vvrix_nal_is_slice(type) || is_prefix(type) || type == VVRIX_NAL_SUFFIX_APS ||
            type == VVRIX_NAL_EOS) {
            *length = find_access_unit_end(data, at, size) - at;
            return at;
        }
    }
    return size;
}

int vvrix_split_nal_units(std::span<const uint8_t> packet, std::vector<std::span<const uint8_t>>* units) {
    constexpr size_t kMostUnits = 4096;
    units->clear();
    NAL_SPLITTER splitter(packet);
    while (const auto unit = splitter.next()) {
        if (std::ssize(*unit) < VVRIX_NAL_HEADER_SIZE) return vvrix_fault("decoder", "nal data is empty\n");
        // Exactly 4096 units pass. On failure the list keeps those found so far.
        if (units->size() == kMostUnits)
            return vvrix_fault("decoder", "invalid nal entry or too many nals in a picture unit\n");
        units->push_back(*unit);
    }
    return VVRIX_OK;
}
