// Cuts access units into NAL units and these into their payloads.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "codec/common/memory.h"
#include "codec/hevc/log.h"

enum {  // nal_unit_type, H.265 table 7-1
    NAL_STSA_R = 5,
    NAL_RASL_N = 8,
    NAL_RASL_R = 9,
    NAL_BLA_W_LP = 16,
    NAL_BLA_N_LP = 18,
    NAL_IDR_W_RADL = 19,
    NAL_IDR_N_LP = 20,
    NAL_CRA = 21,
    NAL_RSV_IRAP_23 = 23,
    NAL_VPS = 32,
    NAL_SPS = 33,
    NAL_PPS = 34,
    NAL_AUD = 35,
    NAL_EOS = 36,
    NAL_EOB = 37,
    NAL_PREFIX_SEI = 39,
    NAL_SUFFIX_SEI = 40,
};

inline bool nal_is_slice(int type) { return type <= NAL_RASL_R || (type >= NAL_BLA_W_LP && type <= NAL_CRA); }
inline bool nal_is_irap(int type) { return type >= NAL_BLA_W_LP && type <= NAL_RSV_IRAP_23; }
inline bool nal_is_sublayer_non_reference(int type) { return type <= NAL_RASL_N && type % 2 == 0; }
inline bool nal_is_parameter_set(int type) { return type >= NAL_VPS && type <= NAL_PPS; }

struct FRAME_CTX_NAL_INFO {
    std::span<const uint8_t> payload;  // in the packet, behind the NAL unit header
    int nal_unit_type, TemporalId;
    int rbsp_offset, rbsp_size;      // the payload in RBSP_BUFFER, without emulation prevention bytes
    int first_escape, escape_count;  // those of the removed bytes in escape_positions
};

// The NAL units of one access unit. Keeps its memory from one to the next.
struct NAL_TABLE {
    std::vector<FRAME_CTX_NAL_INFO> units;
    QX_ARRAY<uint8_t> rbsp;
    // Per removed emulation prevention byte, how many payload bytes of its NAL unit precede it.
    std::vector<int> escape_positions;
};

// Lists the NAL units of the layer. 0, or 1 when the data holds none or a damaged one.
int extract_nal_from_nals(const HEVRIX_LOG_CONTEXT* log, int target_layer_id, NAL_TABLE* table,
                          const uint8_t* data, int size);
// Copies their payloads without the emulation prevention bytes. 0, or 1 when memory is short.
int extract_rbsp_from_ebsp(const HEVRIX_LOG_CONTEXT* log, NAL_TABLE* table);
