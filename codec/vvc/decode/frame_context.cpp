/*
 * Turns the tile grid and slices of a picture into one record per CTU, which decoding and loop
 * filtering then follow. The first pass gives each CTU its tile and slice and links the runs in
 * stream order. The second compares each CTU with its neighbours and hands it its share of the
 * edge arrays. The records point into the slices vector, so it must not grow or move while they
 * are in use.
 */
#include "codec/vvc/decode/frame_context.h"

namespace {

// Walks the tiles in the order of the stream.
void assign_tiles_and_slices(vvrix_frame_context* frame) {
    const vvrix_tile_bounds &columns = frame->pps->tile_columns, &rows = frame->pps->tile_rows;
    const vvrix_geometry& geometry = frame->geometry;
    const vvrix_slice* slice = frame->slices.data();
    const vvrix_slice* const slices_end = slice + frame->slices.size();
    vvrix_ctu* previous_run_end = nullptr;
    for (int tile = 0; tile < columns.count * rows.count; ++tile) {
        // Slices cover whole tiles and are taken to follow one another without a gap: one with
        // first_tile 0 and num_tiles 2 gives way at tile 2. Once they run out, the remaining CTUs
        // get a null slice.
        if (slice != slices_end && tile == slice->first_tile + slice->num_tiles) ++slice;
        const int left = columns.first_ctb[tile % columns.count], top = rows.first_ctb[tile / columns.count];
        const int right = columns.end_ctb(tile % columns.count, geometry.pic_width_in_ctbs);
        const int bottom = rows.end_ctb(tile / columns.count, geometry.pic_height_in_ctbs);
        for (int row = top; row < bottom; ++row) {
            for (int column = left; column < right; ++column) {
                vvrix_ctu& ctu = frame->ctu_at(column, row);
                ctu.slice = slice != slices_end ? slice : nullptr;
                ctu.tile = tile;
                ctu.next_run = vvrix_ctu::kNone;
                ctu.column = static_cast<uint16_t>(column);
                ctu.row = static_cast<uint16_t>(row);
                ctu.end_column = static_cast<uint16_t>(right);
            }
            // Only the last CTU of a run carries the link. With two tiles of 2x2 CTUs side by
            // side, the runs start at 0, 4, 2 and 6, so CTU 1 links to 4 and CTU 5 to 2. No link
            // leads to a run without a slice, so decoding ends before it.
            if (previous_run_end && slice != slices_end)
                previous_run_end->next_run = row * geometry.pic_width_in_ctbs + left;
            previous_run_end = &frame->ctu_at(right - 1, row);
        }
    }
}

void find_neighbours(const vvrix_frame_context& frame, vvrix_ctu* ctu) {
    static constexpr struct {
        int dx, dy, bit;
    } kNeighbours[] = {
        {-1, -1, VVRIX_CTU_ABOVE_LEFT}, {0, -1, VVRIX_CTU_ABOVE},      {1, -1, VVRIX_CTU_ABOVE_RIGHT},
        {-1, 0, VVRIX_CTU_LEFT},        {1, 0, VVRIX_CTU_RIGHT},       {-1, 1, VVRIX_CTU_BELOW_LEFT},
        {0, 1, VVRIX_CTU_BELOW},        {1, 1, VVRIX_CTU_BELOW_RIGHT},
    };
    ctu->avail_pic = ctu->avail_tile = ctu->lf_avail = 0;
    for (const auto [dx, dy, bit] : kNeighbours) {
        const int column = ctu->column + dx, row = ctu->row + dy;
        if (column < 0 || column == frame.geometry.pic_width_in_ctbs || row < 0 ||
            row == frame.geometry.pic_height_in_ctbs)
            continue;
        const vvrix_ctu& other = frame.ctu_at(column, row);
        ctu->avail_pic |= bit;
        if (other.tile == ctu->tile) ctu->avail_tile |= bit;
        // A tile border and a slice border each need their own permission; where both coincide,
        // both flags must be set.
        if ((other.tile == ctu->tile || frame.pps->pps_loop_filter_across_tiles_enabled_flag) &&
            (other.slice == ctu->slice || frame.pps->pps_loop_filter_across_slices_enabled_flag))
            ctu->lf_avail |= bit;
    }
}

}  // namespace

bool vvrix_frame_context::lay_out_ctus() {
    const size_t count = geometry.pic_size_in_ctbs;
    const size_t luma_capacity = vvrix_ctu_edges::luma_capacity(geometry.ctb_size);
    const size_t chroma_capacity = vvrix_ctu_edges::chroma_capacity(geometry.ctb_size);
    if (!ctus.reserve(count, "ctus") || !luma_edges.reserve(2 * count * luma_capacity, "luma edges") ||
        !chroma_edges.reserve(2 * count * chroma_capacity, "chroma edges"))
        return false;
    // This must be complete for the whole picture first, because find_neighbours also reads the
    // tile and slice of CTUs to the right and below.
    assign_tiles_and_slices(this);
    for (size_t address = 0; address < count; ++address) {
        vvrix_ctu& ctu = ctus[address];
        find_neighbours(*this, &ctu);
        ctu.edges = {};
        for (const int direction : {kVerticalEdges, kHorizontalEdges}) {
            // Both directions of a CTU lie next to each other: address 3 owns slots 6 and 7, each
            // luma_capacity long.
            ctu.edges.luma[direction] = &luma_edges[(2 * address + direction) * luma_capacity];
            ctu.edges.chroma[direction] = &chroma_edges[(2 * address + direction) * chroma_capacity];
        }
    }
    return true;
}

void vvrix_frame_context::clear() {
    // This also drops the slices' hold on their reference pictures. The CTU records keep stale
    // slice pointers until lay_out_ctus runs again.
    slices.clear();
    picture.reset();
    sps.reset();
    pps.reset();
}
