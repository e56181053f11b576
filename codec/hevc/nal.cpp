/*
 * Finds where an access unit begins and ends in a stream with start codes, and lists the NAL units
 * of one packet with their unescaped payloads. Hevrix_get_next_access_unit stands alone: it only
 * reads the stream and reports a range. The other two run in sequence on one NAL_TABLE:
 * extract_nal_from_nals stores views into the packet and extract_rbsp_from_ebsp copies from these,
 * so the packet must stay valid until both are done.
 */
#include "codec/hevc/nal.h"

#include <cstring>

#include "codec/common/byte_stream.h"
#include "codec/hevc/hevrix.h"

namespace {

constexpr int kHeaderSize = 2;

// H.265 7.3.1.2.
struct NAL_HEADER {
    // Needs two readable bytes. 0x42 0x01 gives type 33, layer 0 and TemporalId 0; temporal bits
    // of zero give -1.
    explicit NAL_HEADER(const uint8_t* bytes)
        : forbidden_zero_bit(bytes[0] >> 7),
          type(bytes[0] >> 1 & 63),
          layer((bytes[0] & 1) << 5 | bytes[1] >> 3),
          TemporalId((bytes[1] & 7) - 1) {}

    bool forbidden_zero_bit;
    int type, layer, TemporalId;
};

}  // namespace

int Hevrix_get_next_access_unit(const uint8_t* data, int length, int* au_length) {
    constexpr int kShortest = kStartCodeSize + kHeaderSize + 1;  // with the first byte of the payload
    if (au_length) *au_length = 0;
    if (!data || !au_length) return length;
    int start = -1;
    // What leads the next picture, unless more slices of this one follow: some encoders repeat parameter sets
    // between them.
    int next_lead = -1;
    bool picture_seen = false;
    // Stopping below kShortest bytes keeps the reads of the header and of the first payload byte
    // within the data.
    for (int at = find_start_code(data, 0, length); length - at >= kShortest;
         at = find_start_code(data, at + kStartCodeSize, length)) {
        const NAL_HEADER header(data + at + kStartCodeSize);
        const int type = header.type;
        const bool is_base = header.layer == 0;  // other layers never begin an access unit
        const bool is_slice = is_base && nal_is_slice(type);
        // The top bit of a slice's payload is first_slice_segment_in_pic_flag.
        const bool first_slice = is_slice && data[at + kShortest - 1] >> 7;
        const bool leads =
            is_base && (nal_is_parameter_set(type) || type == NAL_AUD || type == NAL_PREFIX_SEI);
        if (start < 0) {
            if (first_slice || leads || type == NAL_EOS || type == NAL_EOB) start = at;
        } else if (picture_seen && first_slice) {
            *au_length = (next_lead < 0 ? at : next_lead) - start;
            // With a first slice at 30, an AUD at 500 and the next first slice at 540, a unit
            // begun at 0 has length 500.
            return start;
        } else if (is_slice) {
            next_lead = -1;
        } else if (picture_seen && leads && next_lead < 0) {
            next_lead = at;
        }
        picture_seen |= first_slice;
    }
    // No further picture began. Parameter sets behind the last slice are still cut off, as they
    // lead the next one.
    if (start < 0) return length;
    *au_length = (next_lead < 0 ? length : next_lead) - start;
    return start;
}

int extract_nal_from_nals(const HEVRIX_LOG_CONTEXT* log, int target_layer_id, NAL_TABLE* table,
                          const uint8_t* data, int size) {
    constexpr size_t kMostUnits = 4096;
    table->units.clear();
    if (size < 0) return hevrix_fail(log, "%s():%d, Invalid input bs len(%d)\n", __func__, 7863, size);
    // A non-zero byte must have at least two more behind it: the data 0, 0, 1 fails.
    int zeros = 0;
    while (zeros + kHeaderSize < size && data[zeros] == 0) ++zeros;
    if (zeros + kHeaderSize >= size)
        return hevrix_fail(log,
                           "%s():%d, search_pos(%d), intput data len(%d), reached the end no valid vcl!\n",
                           __func__, 7870, zeros, size);

    NAL_SPLITTER splitter({data, static_cast<size_t>(size)});
    while (const auto bytes = splitter.next()) {
        if (bytes->size() < kHeaderSize) continue;
        const NAL_HEADER header(bytes->data());
        // Tested ahead of the layer, so the bit rejects the whole packet even in a layer that
        // would be skipped.
        if (header.forbidden_zero_bit) return 1;
        // Parameter sets of the layers below may be shared, those above never concern the target.
        const bool is_shared = nal_is_parameter_set(header.type) && header.layer < target_layer_id;
        if (header.layer != target_layer_id && !is_shared) continue;
        if (table->units.size() == kMostUnits)
            return hevrix_fail(log, "more than %zu NAL units\n", kMostUnits);
        FRAME_CTX_NAL_INFO& unit = table->units.emplace_back();
        unit.payload = bytes->subspan(kHeaderSize);
        unit.nal_unit_type = header.type;
        unit.TemporalId = header.TemporalId;
    }
    return 0;
}

int extract_rbsp_from_ebsp(const HEVRIX_LOG_CONTEXT* log, NAL_TABLE* table) {
    constexpr size_t kMargin = 64;  // readers may load whole words beyond the end
    size_t total = kMargin;
    for (const FRAME_CTX_NAL_INFO& unit : table->units) total += unit.payload.size();
    // Unescaping only removes bytes, so the sum is an upper bound and out needs no check below.
    // 1000 payload bytes need 1064 and reserve 1330.
    if (total > table->rbsp.capacity() && !table->rbsp.reserve(total + total / 4, "RBSP_BUFFER"))
        return hevrix_fail(log, "rbsp memory malloc failed\n");
    table->escape_positions.clear();
    uint8_t* out = table->rbsp.data();
    for (FRAME_CTX_NAL_INFO& unit : table->units) {
        unit.rbsp_offset = static_cast<int>(out - table->rbsp.data());
        // The units share one escape_positions; each owns the run that starts here.
        unit.first_escape = static_cast<int>(table->escape_positions.size());
        unit.rbsp_size = unescape_payload(unit.payload.data(), static_cast<int>(unit.payload.size()), out,
                                          &table->escape_positions);
        out += unit.rbsp_size;
        unit.escape_count = static_cast<int>(table->escape_positions.size()) - unit.first_escape;
    }
    memset(out, 0, kMargin);
    return 0;
}
