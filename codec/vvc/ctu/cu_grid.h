// What later blocks need to know of earlier ones, for each 4x4 luma block of the current CTU and of the row
// above and the column left of it.
//
// Neighbours only ever look at the last row and column of a block, and nothing else is written of most.
// Exceptions are CUs of a luma tree, whose centre the chroma tree asks for, and CUs whose motion varies.
#pragma once

#include <cstdint>
#include <cstring>

#include "codec/vvc/ctu/coding_unit.h"

// Of both kinds of tree, for the contexts of split flags.
struct vvrix_block_shape {
    uint8_t log2_width : 4, log2_height : 4;
    uint8_t cqt_depth;
};

struct vvrix_cu_traits {
    vvrix_block_shape shape;
    vvrix_pred_mode mode : 2;
    vvrix_motion_kind kind : 2;
    bool skip : 1, mip : 1, isp : 1, six_parameters : 1;
    uint8_t intra_mode;  // planar with MIP and in CUs that are not intra
    uint8_t qp;
    uint8_t column : 5;          // of the CU's corner in its CTU's grid
    bool strong : 1, bdpcm : 1;  // for deblocking; strong is intra or CIIP
    uint8_t row;

    // For deblocking, of the transform block.
    bool coded : 1;
    uint8_t length_x : 3, length_y : 3;  // how far a filter may reach into it from its edges
};

struct alignas(16) vvrix_cu_info {
    vvrix_motion motion;
    // By list, the reference or 0. Unlike ref_idx it means the same in every slice.
    int16_t picture_id[2];
    vvrix_cu_traits traits;
};
static_assert(sizeof(vvrix_cu_info) == 32);

struct alignas(8) vvrix_chroma_info {
    vvrix_block_shape shape;

    // For deblocking, of the transform block.
    bool strong : 1, bdpcm : 1;  // strong: intra or CIIP
    bool is_wide : 1, is_high : 1;
    bool coded[2];
    uint8_t qp[2];
};

template <typename Info>
class vvrix_grid {
public:
    static constexpr int kStride = VVRIX_MAX_CTB_SIZE / 4 + 2;

    // x from -4 to the CTU's size + 3, y from -4.
    Info& at(int x, int y) { return mCells[((y >> 2) + 1) * kStride + (x >> 2) + 1]; }
    const Info& at(int x, int y) const { return mCells[((y >> 2) + 1) * kStride + (x >> 2) + 1]; }

    // Applies the change to every cell of the area.
    template <typename Change>
    void change(const vvrix_area& area, Change change) {
        const int columns = area.width / 4;
        Info* row = &at(area.x, area.y);
        for (int rows = area.height / 4; rows > 0; --rows, row += kStride)
            for (int i = 0; i < columns; ++i) change(row[i]);
    }

    void fill_border(const vvrix_area& area, const Info& info) {
        // As whole words, or the compiler puts the fields together again for every cell.
        uint64_t words[sizeof(Info) / 8];
        std::memcpy(words, &info, sizeof words);
        Info* cell = &at(area.right() - 1, area.y);
        const int columns = area.width / 4;
        for (int rows = area.height / 4; rows > 1; --rows, cell += kStride)
            std::memcpy(static_cast<void*>(cell), words, sizeof words);
        for (int i = 0; i < columns; ++i) std::memcpy(static_cast<void*>(cell - i), words, sizeof words);
    }

private:
    Info mCells[kStride * (kStride - 1)];
};
