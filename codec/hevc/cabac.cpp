/*
 * Computes the tables of the arithmetic decoder at compile time. Each context is one 64-bit word
 * that carries its state together with the four LPS ranges of that state, so a single lookup gives
 * the next context after a bin. load_end supplies the last bytes of a stream.
 */
#include "codec/hevc/cabac.h"

namespace {

// rangeTabLps, transIdxLps and transIdxMps of H.265 9.3.4.3.2, by pStateIdx.
constexpr uint8_t kRangeTabLps[64][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9},         {2, 2, 2, 2},
};
constexpr uint8_t kTransIdxLps[64] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16, 16,
    18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30, 30, 30,
    31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 63,
};
constexpr uint8_t kTransIdxMps[64] = {
    1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20, 21, 22,
    23, 24, 25, 26, 27, 28, 29, 30, 31, 32, 33, 34, 35, 36, 37, 38, 39, 40, 41, 42, 43, 44,
    45, 46, 47, 48, 49, 50, 51, 52, 53, 54, 55, 56, 57, 58, 59, 60, 61, 62, 62, 63,
};

// Bit 0 is the MPS, bits 1 to 6 the state index and bit 8 the bin that led here. The LPS ranges
// start at bits 55, 47, 39 and 31, eight bits each, for q from 0 to 3.
constexpr CABAC_CONTEXT make_context(int index, int mps, int last_bin = 0) {
    CABAC_CONTEXT context = static_cast<uint64_t>(last_bin << 8 | index * 2 | mps);
    for (int q = 0; q < 4; ++q) context |= uint64_t{kRangeTabLps[index][q]} << (55 - 8 * q);
    return context;
}

constexpr CABAC_TABLES make_tables() {
    CABAC_TABLES tables = {};
    for (int state = 0; state < 128; ++state) {
        // State 125 is index 62 with an MPS of 1.
        const int index = state >> 1, mps = state & 1;
        tables.contexts[state] = make_context(index, mps);
        tables.next_mps[state] = make_context(kTransIdxMps[index], mps, mps);
        // The LPS is the bin 1 - mps. At index 0 it also turns the MPS round: state 1 leads to
        // index 0 with MPS 0 and last bin 0.
        tables.next_lps[state] = make_context(kTransIdxLps[index], index == 0 ? 1 - mps : mps, 1 - mps);
    }
    // 2^34 / range, rounded up; the largest, for range 256, is 2^26 and fits 32 bits.
    for (uint64_t range = 256; range < 512; ++range)
        tables.reciprocal[range - 256] = static_cast<uint32_t>(((uint64_t{1} << 34) + range - 1) / range);
    return tables;
}

}  // namespace

constinit const CABAC_TABLES hevrix_cabac_tables = make_tables();

// Reads eight bytes, the first in the top byte, with zeros for those from size on: size 10 and
// position 8 give two bytes of data and six zeros.
uint64_t CABAC_ENGINE::load_end(const uint8_t* data, int64_t size, int64_t position) {
    uint64_t bytes = 0;
    for (int64_t i = position; i < position + 8; ++i) bytes = bytes << 8 | (i < size ? data[i] : 0);
    return bytes;
}
