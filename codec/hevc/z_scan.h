// Decoding order of the 4x4 units inside a CTU (H.265 6.5.2).
#pragma once

#include <array>
#include <cstdint>

inline constexpr std::array<uint8_t, 256> hevrix_z_scan = [] {
    std::array<uint8_t, 256> table = {};
    for (int y = 0; y < 16; ++y)
        for (int x = 0; x < 16; ++x)
            for (int bit = 0; bit < 4; ++bit)
                table[y * 16 + x] |=
                    static_cast<uint8_t>((x >> bit & 1) << 2 * bit | (y >> bit & 1) << (2 * bit + 1));
    return table;
}();

// x and y are luma positions inside the CTU.
inline int z_scan(int x, int y) { return hevrix_z_scan[(y >> 2) * 16 + (x >> 2)]; }
