#include "codec/hevc/nal.h"

#include <cstring>

#include "codec/common/byte_stream.h"
#include "codec/hevc/hevrix.h"

namespace {

int nal_type(const uint8_t* header) { return (header[0] >> 1) & 63; }
int nal_layer(const uint8_t* header) { return (header[0] & 1) << 5 | header[1] >> 3; }

}  // namespace

int Hevrix_get_next_access_unit(const uint8_t* data, int length, int* au_length) {
    constexpr int kShortest = 6;  // a start code, a NAL unit header and the first payload byte
    *au_length = 0;
    int start = -1;
    bool picture_seen = false;
    for (int at = find_start_code(data, 0, length); at + kShortest <= length;
         at = find_start_code(data, at + 3, length)) {
        const uint8_t* header = data + at + 3;
        const int type = nal_type(header);
        const bool is_base = nal_layer(header) == 0;  // other layers never begin an access unit
        const bool first_slice = is_base && nal_is_slice(type) && (header[2] & 0x80);
        const bool leads =
            is_base && (nal_is_parameter_set(type) || type == NAL_AUD || type == NAL_PREFIX_SEI);
        if (start < 0) {
            if (first_slice || leads || type == NAL_EOS || type == NAL_EOB) start = at;
        } else if (picture_seen && (first_slice || leads)) {
            *au_length = at - start;
            return start;
        }
        picture_seen |= first_slice;
    }
    if (start < 0) return length;
    *au_length = length - start;
    return start;
}

int extract_nal_from_nals(const HEVRIX_LOG_CONTEXT* log, int target_layer_id, NAL_TABLE* table,
                          const uint8_t* data, int size) {
    constexpr size_t kMostUnits = 4096;
    table->units.clear();
    int begin = 0;
    while (begin < size - 2 && data[begin] == 0) ++begin;
    if (begin >= size - 2) {
        hevrix_log("hevrix", HEVRIX_LOG_ERROR, log,
                   "%s():%d, search_pos(%d), intput data len(%d), reached the end no valid vcl!\n", __func__,
                   7870, begin, size);
        return 1;
    }
    const bool annex_b = data[begin] == 1 && begin >= 2;
    if (annex_b) ++begin;
    while (begin < size) {
        const int next = annex_b ? find_start_code(data, begin, size) : size;
        int end = next;
        while (end > begin && data[end - 1] == 0) --end;  // no NAL unit ends in a zero
        const uint8_t* header = data + begin;
        if (end - begin >= 2) {
            if (header[0] & 0x80) return 1;  // forbidden_zero_bit
            const int type = nal_type(header), layer = nal_layer(header);
            // Parameter sets of the layers below may be shared, those above never concern the target.
            if (layer == target_layer_id || (nal_is_parameter_set(type) && layer < target_layer_id)) {
                if (table->units.size() == kMostUnits) {
                    hevrix_log("hevrix", HEVRIX_LOG_ERROR, log, "more than %zu NAL units\n", kMostUnits);
                    return 1;
                }
                FRAME_CTX_NAL_INFO unit = {};
                unit.data = header;
                unit.size = end - begin;
                unit.nal_unit_type = type;
                unit.TemporalId = (header[1] & 7) - 1;
                table->units.push_back(unit);
            }
        }
        begin = next + 3;
    }
    return 0;
}

int extract_rbsp_from_ebsp(const HEVRIX_LOG_CONTEXT* log, NAL_TABLE* table) {
    constexpr size_t kMargin = 64;  // readers may load whole words beyond the end
    size_t total = kMargin;
    for (const FRAME_CTX_NAL_INFO& unit : table->units) total += unit.size;
    if (total > table->rbsp.capacity() && !table->rbsp.reserve(total + total / 4, "RBSP_BUFFER")) {
        hevrix_log("hevrix", HEVRIX_LOG_ERROR, log, "rbsp memory malloc failed\n");
        return 1;
    }
    table->escape_positions.clear();
    uint8_t* out = table->rbsp.data();
    for (FRAME_CTX_NAL_INFO& unit : table->units) {
        unit.rbsp_offset = static_cast<int>(out - table->rbsp.data());
        unit.first_escape = static_cast<int>(table->escape_positions.size());
        unit.rbsp_size = unescape_payload(unit.data + 2, unit.size - 2, out, &table->escape_positions);
        out += unit.rbsp_size;
        unit.escape_count = static_cast<int>(table->escape_positions.size()) - unit.first_escape;
    }
    memset(out, 0, kMargin);
    return 0;
}
