/*
 * Decodes a picture CTU by CTU: each is parsed into ctx, then reconstructed from it. What later
 * CTUs need from a finished one is kept at its edges, as grid cells along its bottom and right
 * sides and as its bottom row of samples. start_slice() must come before decode() and reset_qp(),
 * since both go through the slice it sets. Within decode(), borders are loaded before the step
 * that reads them and saved after the step that fills them, first for parsing, then for samples.
 */
#include "codec/vvc/ctu/ctu_decoder.h"

#include <cstring>

#include "codec/common/memory.h"
#include "codec/vvc/ctu/reconstruction.h"

namespace {

// The last row of the grid in each row of CTUs, and its last column in each column of them.
template <typename Info>
class GridBorders {
public:
    // Each CTU has its own mCells entries in both arrays, so no CTU overwrites another's border.
    // With 15 by 9 CTUs of 128 samples that is 15 * 9 * 32 = 4320 entries each.
    bool prepare(int ctu_columns, int ctu_rows, int ctb_size) {
        mCells = ctb_size / 4;
        mRowLength = ctu_columns * mCells;
        mColumnLength = ctu_rows * mCells;
        const size_t count = size_t(ctu_columns) * ctu_rows * mCells;
        return mRows.reserve(count, "ctu_rows") && mColumns.reserve(count, "ctu_columns");
    }

    Info* row(int ctu_column, int ctu_row) const {
        return mRows.data() + ctu_row * mRowLength + ctu_column * mCells;
    }

    // The CTUs of a row lie side by side in mRows, so one copy can take in the corner cell and the
    // first cell above right. With 32 cells a side and all three neighbours, first is -1 and end
    // is 33, which makes 34 cells from x = -4 on. Cells wanted only for deblocking are loaded too,
    // without the corner.
    void load(vvrix_grid<Info>& grid, const vvrix_ctu_place& place) const {
        if (place.above || place.deblock_above) {
            const int first = place.above && place.left ? -1 : 0, end = mCells + place.above_right;
            std::copy_n(row(place.column, place.row - 1) + first, end - first, &grid.at(4 * first, -1));
        }
        if (place.left || place.deblock_left) {
            const Info* left = column(place.column - 1, place.row);
            for (int i = 0; i < mCells; ++i) grid.at(-1, 4 * i) = left[i];
        }
    }

    // Needs the grid of a completely parsed CTU. The cell in the bottom right corner goes into
    // both arrays.
    void save(const vvrix_grid<Info>& grid, const vvrix_ctu_place& place) {
        const int last = 4 * mCells - 1;
        std::copy_n(&grid.at(0, last), mCells, row(place.column, place.row));
        Info* right = column(place.column, place.row);
        for (int i = 0; i < mCells; ++i) right[i] = grid.at(last, 4 * i);
    }

private:
    // Unlike the rows, these run down the picture: CTUs below each other are adjacent.
    Info* column(int ctu_column, int ctu_row) const {
        return mColumns.data() + ctu_column * mColumnLength + ctu_row * mCells;
    }

    int mCells = 0;  // along a CTU's side
    int mRowLength = 0, mColumnLength = 0;
    QX_ARRAY<Info> mRows, mColumns;
};

// The last row of samples in each row of CTUs. The columns left of a CTU are still in the CTU buffer.
class SampleBorders {
public:
    bool prepare(int ctu_columns, int ctu_rows, int ctb_size) {
        mCtbSize = ctb_size;
        mRowLength = ctu_columns * ctb_size;
        // Three lines per row of CTUs, one for each component. Chroma has lines of full length
        // too, but fills only half of each.
        return mRows.reserve(size_t(mRowLength) * ctu_rows * 3, "intra_line_buf");
    }

    void load(vvrix_ctu_samples& samples, const vvrix_ctu_place& place) const {
        constexpr int kLeft = vvrix_ctu_samples::kLeftColumns;
        for (int component = kLuma; component <= kCr; ++component) {
            const int shift = component != kLuma, size = mCtbSize >> shift;
            // The buffer still holds the CTU decoded before, so its last columns become the left
            // margin. This must happen before reconstruction overwrites them, and it requires that
            // the left neighbour was the last CTU reconstructed in this buffer.
            for (int y = 0; place.left && y < size; ++y)
                std::memcpy(samples.at(component, -kLeft, y), samples.at(component, size - kLeft, y), kLeft);
            if (!place.above) continue;
            const int before = place.left ? kLeft : 0;
            const int after =
                place.above_right ? std::min(size, vvrix_ctu_samples::kRowAboveExcess >> shift) : 0;
            // Starting before the CTU's own samples reaches into those of the CTU above left,
            // which are adjacent in the line.
            std::memcpy(samples.at(component, -before, -1),
                        row(component, place.column, place.row - 1) - before, before + size + after);
        }
    }

    void save(vvrix_ctu_samples& samples, const vvrix_ctu_place& place) {
        for (int component = kLuma; component <= kCr; ++component) {
            const int size = mCtbSize >> (component != kLuma);
            std::memcpy(row(component, place.column, place.row), samples.at(component, 0, size - 1), size);
        }
    }

private:
    uint8_t* row(int component, int ctu_column, int ctu_row) const {
        // The product is shifted as a whole: column 3 of 128-sample CTUs starts at 384 in luma and
        // at 192 in chroma.
        return mRows.data() + (3 * ctu_row + component) * mRowLength +
               (ctu_column * mCtbSize >> (component != kLuma));
    }

    int mCtbSize = 0, mRowLength = 0;
    QX_ARRAY<uint8_t> mRows;
};

// The POC distance, which is not 0. That of a long-term reference may need more than 16 bits; it is folded
// into a range in which no stream keeps other references.
int16_t picture_id(int distance) {
    // Far distances land in 16384 to 32764, which fits 16 bits: 20000 gives 16384 + 3619 = 20003.
    // Near ones keep their value and sign; the conditional makes them unsigned for a moment, but
    // the cast restores them.
    constexpr int kFar = 1 << 14, kPrimeBelowFar = 16381;
    return static_cast<int16_t>(std::abs(distance) < kFar ? distance
                                                          : kFar + unsigned(distance) % kPrimeBelowFar);
}

}  // namespace

struct vvrix_ctu_borders::Store {
    GridBorders<vvrix_cu_info> luma;
    GridBorders<vvrix_chroma_info> chroma;
    SampleBorders samples;
};

vvrix_ctu_borders::vvrix_ctu_borders() : mStore(std::make_unique<Store>()) {}
// Defaulted here because deleting the Store needs its complete type.
vvrix_ctu_borders::~vvrix_ctu_borders() = default;

bool vvrix_ctu_borders::prepare(int pic_width, int pic_height, int ctb_log2_size) {
    // Rounds up, so that a partly covered CTU at the right or bottom counts: a height of 1080 with
    // 128-sample CTUs gives 9 rows.
    const int size = 1 << ctb_log2_size, columns = (pic_width + size - 1) / size;
    const int rows = (pic_height + size - 1) / size;
    return mStore->luma.prepare(columns, rows, size) && mStore->chroma.prepare(columns, rows, size) &&
           mStore->samples.prepare(columns, rows, size);
}

struct vvrix_ctu_decoder::State {
    explicit State(bool has_avx2) : reconstruction(ctx, {.has_avx2 = has_avx2}) {
        ctx.residual_coding = vvrix_choose_residual_coding(has_avx2);
    }

    // Must stay declared before reconstruction, whose constructor is given it. The braces zero it,
    // which also sets the entries for ref_idx -1.
    vvrix_ctu_context ctx{};
    vvrix_reconstruction reconstruction;
    // Not owned; set for each slice, and must outlive the decoding of its CTUs.
    vvrix_ctu_borders::Store* borders = nullptr;
};

vvrix_ctu_decoder::vvrix_ctu_decoder(bool has_avx2) : mState(std::make_unique<State>(has_avx2)) {}
vvrix_ctu_decoder::~vvrix_ctu_decoder() = default;

void vvrix_ctu_decoder::start_slice(const vvrix_slice& slice, vvrix_ctu_borders& borders) {
    vvrix_ctu_context& ctx = mState->ctx;
    mState->borders = borders.mStore.get();
    // Only the pointer is kept, so the slice has to live until its last CTU is decoded.
    ctx.slice = &slice;
    ctx.sps = slice.sps;
    for (int list = 0; list < 2; ++list)
        for (int i = 0; i < slice.NumRefIdxActive[list]; ++i) {
            // Stored one place further on, as entry 0 stands for ref_idx -1. Entries past the
            // active count keep what an earlier slice left.
            const vvrix_reference& reference = slice.ref_list[list][i];
            const int distance = slice.picture->poc - reference.poc;
            ctx.distances[list][i + 1] = distance;
            ctx.picture_ids[list][i + 1] = picture_id(distance);
            ctx.temporal_distances[list][i + 1] =
                reference.is_long_term ? vvrix_temporal_motion::kLongTerm : distance;
        }
    reset_qp();
}

void vvrix_ctu_decoder::reset_qp() { mState->ctx.qp = mState->ctx.slice->SliceQpY; }

bool vvrix_ctu_decoder::decode(vvrix_cabac_decoder& cabac, const vvrix_ctu_place& place,
                               vvrix_ctu_edges* edges) {
    vvrix_ctu_context& ctx = mState->ctx;
    vvrix_ctu_borders::Store& borders = *mState->borders;
    const vvrix_geometry& geometry = ctx.slice->picture->geometry;
    const int size = geometry.ctb_size;
    ctx.cabac = &cabac;
    ctx.place = place;
    ctx.x0 = place.column * size;
    ctx.y0 = place.row * size;
    // Counted from the CTU's corner, like all positions in ctx.ctu. In the last row of a 1080-line
    // picture with 128-sample CTUs, bottom is 1080 - 1024 = 56, which then also limits left_end.
    const int right = geometry.pic_width - ctx.x0, bottom = geometry.pic_height - ctx.y0;
    ctx.ctu = {
        .x = 0,
        .y = 0,
        .width = size,
        .height = size,
        .top_end = place.above ? std::min(right, place.above_right ? 2 * size : size) : 0,
        .left_end = place.left ? std::min(bottom, size) : 0,
        .picture_right = right,
        .picture_bottom = bottom,
    };
    // Null when the CTU above is unavailable, even if its cells are loaded into the grid for
    // deblocking.
    ctx.row_above = place.above ? borders.luma.row(place.column, place.row - 1) : nullptr;
    ctx.edges = edges;
    if (edges)
        for (const int direction : {kVerticalEdges, kHorizontalEdges})
            edges->luma_count[direction] = edges->chroma_count[direction] = 0;
    // The entries stay in place; a count of 0 is enough to hide them.
    if (!place.left) ctx.history.count = ctx.ibc_history.count = 0;
    if (ctx.slice->col_pic) ctx.slice->col_pic->wait_for_line(ctx.y0);

    borders.luma.load(ctx.grid, place);
    borders.chroma.load(ctx.chroma_grid, place);
    // On failure nothing is saved or reconstructed, so the stored borders and the sample buffer
    // stay as they were.
    if (!vvrix_decode_coding_tree(ctx)) return false;
    borders.luma.save(ctx.grid, place);
    borders.chroma.save(ctx.chroma_grid, place);

    vvrix_reconstruction& reconstruction = mState->reconstruction;
    // Comes after parsing but before reconstruct_ctu(), which needs the margins in place and
    // replaces the samples that the left one is copied from.
    borders.samples.load(reconstruction.samples(), place);
    reconstruction.reconstruct_ctu();
    borders.samples.save(reconstruction.samples(), place);
    reconstruction.write_to_picture();
    return true;
}
