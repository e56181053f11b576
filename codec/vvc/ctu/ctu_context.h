// The state of parsing one CTU after the other, and the steps that work on it.
#pragma once

#include "codec/vvc/ctu/cabac.h"
#include "codec/vvc/ctu/coding_unit.h"
#include "codec/vvc/ctu/ctu_decoder.h"
#include "codec/vvc/ctu/cu_grid.h"
#include "codec/vvc/ctu/residual_coding.h"
#include "codec/vvc/ctu/temporal_motion.h"
#include "codec/vvc/syntax/slice_header.h"

// The motion of the latest CUs, the oldest first and none twice (H.266 8.5.2.16).
struct vvrix_motion_history {
    static constexpr int kCapacity = 5;

    void add(const vvrix_motion& motion);
    const vvrix_motion& newest(int age) const { return entries[count - 1 - age]; }

    int count = 0;
    vvrix_motion entries[kCapacity];
};

struct vvrix_ctu_context {
    bool flag(int context_index) { return cabac->decode_decision(context_index); }

    // Null where the position is not available to the block; it must lie beside it.
    const vvrix_cu_info* neighbour(const vvrix_area& area, int x, int y) const {
        const bool available = (x >= area.x || y < area.left_end) && (y >= area.y || x < area.top_end) &&
                               (x >= area.x || area.has_left()) && (y >= area.y || area.has_top());
        return available ? &grid.at(x, y) : nullptr;
    }

    // How many of the blocks left of and above the corner pass the test.
    template <typename Test>
    int count_neighbours(const vvrix_area& area, Test test) const {
        return (area.has_left() & test(grid.at(area.x - 1, area.y).traits)) +
               (area.has_top() & test(grid.at(area.x, area.y - 1).traits));
    }

    // The luma block that a CU of a chroma tree takes its mode and its QP from.
    const vvrix_cu_traits& centre(const vvrix_area& area) const {
        return grid.at(area.x + area.width / 2, area.y + area.height / 2).traits;
    }

    bool is_intra_slice() const { return slice->sh_slice_type == VVRIX_SLICE_I; }
    bool is_b_slice() const { return slice->sh_slice_type == VVRIX_SLICE_B; }
    int distance(int list, int ref_idx) const { return distances[list][ref_idx + 1]; }

    // Of the 8x8 block with this sample, in the picture's motion field.
    vvrix_temporal_motion* temporal_motion(const vvrix_picture& picture, int x, int y) const {
        return picture.temporal_motion_field + ((y0 + y) >> 3) * picture.temporal_motion_stride +
               ((x0 + x) >> 3);
    }

    // The slice.
    const vvrix_slice* slice;
    const vvrix_sps* sps;
    // By list and ref_idx + 1, and 0 for ref_idx -1: the POC distance, and what the motion field and the grid
    // store for it.
    int distances[2][VVRIX_MAX_ACTIVE_REFS + 1];
    int16_t temporal_distances[2][VVRIX_MAX_ACTIVE_REFS + 1], picture_ids[2][VVRIX_MAX_ACTIVE_REFS + 1];
    vvrix_residual_coding_fn* residual_coding;

    // The CTU.
    vvrix_cabac_decoder* cabac;
    vvrix_ctu_place place;
    int x0, y0;  // in the picture
    vvrix_area ctu;
    vvrix_ctu_edges* edges;
    // From the CTU's first column on, and as far to both sides as the picture.
    const vvrix_cu_info* row_above;

    // What CUs hand on to later ones.
    int qp;  // the prediction for the quantization group, with the delta once that is coded
    bool qp_delta_coded;
    vvrix_motion_history history, ibc_history;
    vvrix_grid<vvrix_cu_info> grid;
    vvrix_grid<vvrix_chroma_info> chroma_grid;
    // Of affine CUs, by the parity of the CTU's column, the 8x8 block with the CU's corner, and list.
    vvrix_control_points control_points[2][VVRIX_MAX_CTB_SIZE / 8][VVRIX_MAX_CTB_SIZE / 8][2];

    vvrix_ctu_blocks blocks;
};

// Fills ctx.blocks. False after a logged error.
bool vvrix_decode_coding_tree(vvrix_ctu_context& ctx);

// The parts of coding_unit() (H.266 7.3.11.5). Each completes the CU with what it reads and derives.
void vvrix_decode_intra_pred_modes(vvrix_ctu_context& ctx, vvrix_coding_unit& cu, bool cclm_allowed);
void vvrix_decode_inter_data(vvrix_ctu_context& ctx, vvrix_coding_unit& cu);
bool vvrix_decode_cu_residual(vvrix_ctu_context& ctx, vvrix_coding_unit& cu);

// Starts the reference samples on their way into the cache; they are needed when the CTU has been parsed.
void vvrix_prefetch_references(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu);

// Enters a complete CU into the grids, the edge lists, the histories and the picture's motion field.
void vvrix_store_cu_info(vvrix_ctu_context& ctx, const vvrix_coding_unit& cu);

// For the 8x8 blocks whose corner lies in the CU or in the rectangle, if the picture has a motion field.
void vvrix_store_temporal_motion(const vvrix_ctu_context& ctx, const vvrix_coding_unit& cu);
void vvrix_store_temporal_motion(const vvrix_ctu_context& ctx, int x, int y, int width, int height,
                                 const vvrix_motion& motion);
