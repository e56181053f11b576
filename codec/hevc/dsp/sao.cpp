// Sample adaptive offset (H.265 clause 8.7.3). A block is filtered in place from a copy of its samples. What
// its neighbours need of it unfiltered is kept before: the last column for the block to the right, the last
// row for the row of CTUs below.
#include <cstring>
#include <utility>

#include "codec/hevc/context.h"
#include "codec/hevc/dsp/sample.h"
#include "codec/hevc/dsp/x86/recon.h"

namespace hevrix {
namespace {

// Adds to each sample the offset of its class, found by comparing it with the two samples lying
// step bytes before and after it. The input must be a separate copy: in place, samples already
// changed would take part in later comparisons.
template <int depth>
void filter_edge(uint8_t* out, int pitch, const uint8_t* in, int in_pitch, int step, const int8_t* offsets,
                 int width, int height) {
    for (int y = 0; y < height; ++y, out += pitch, in += in_pitch) {
        auto* dst = reinterpret_cast<sample<depth>*>(out);
        const auto* s = reinterpret_cast<const sample<depth>*>(in);
        const auto* a = reinterpret_cast<const sample<depth>*>(in - step);
        const auto* b = reinterpret_cast<const sample<depth>*>(in + step);
        for (int x = 0; x < width; ++x) {
            // The index runs from 0 to 4: 10 between 12 and 12 gives 2 - 1 - 1 = 0, a valley; 10
            // between 8 and 8 gives 4, a peak; 2 means flat or a plain slope.
            const int index = 2 + (s[x] > a[x]) - (s[x] < a[x]) + (s[x] > b[x]) - (s[x] < b[x]);
            dst[x] = clip_sample<depth>(s[x] + offsets[index]);
        }
    }
}

// The top five bits of a sample select one of 32 offsets: at 8 bits the shift is 3, so 100 falls
// in band 12. A sample depends on nothing but itself, so this works in place.
template <int depth>
void filter_band(uint8_t* out, int pitch, const int8_t* offsets, int width, int height) {
    for (int y = 0; y < height; ++y, out += pitch) {
        auto* dst = reinterpret_cast<sample<depth>*>(out);
        for (int x = 0; x < width; ++x) dst[x] = clip_sample<depth>(dst[x] + offsets[dst[x] >> (depth - 5)]);
    }
}

// Copies in steps of 32 bytes and so runs past row_bytes to the next multiple of 32: 40 bytes
// become 64. Both buffers need that much room behind each row.
void copy_rows(uint8_t* to, int to_pitch, const uint8_t* from, int from_pitch, int row_bytes, int height) {
    for (int y = 0; y < height; ++y, to += to_pitch, from += from_pitch)
        for (int x = 0; x < row_bytes; x += 32) std::memcpy(to + x, from + x, 32);
}

template <int depth>
constexpr SAO_KERNELS kPortable = {filter_edge<depth>, filter_band<depth>, copy_rows};

// A block's samples with one more on every side; whole vectors are copied and read.
struct sample_copy {
    // The middle 128 bytes hold 64 samples of two bytes. The margins of 32 bytes take the side
    // columns and keep the start of each row aligned.
    static constexpr int pitch = 32 + 128 + 32;
    // 64 rows, one above and one below, which at() reaches as rows -1 and height.
    alignas(32) uint8_t data[66 * pitch];
    uint8_t* at(int row) { return data + (row + 1) * pitch + 32; }
};

// Filters one block of at most 64x64 samples. left_column holds height + 1 unfiltered samples from
// the first row on; above is read from one sample before the block to one behind it. The row below
// and the column to the right come from the picture itself, so they must still be unfiltered and
// must be readable even where available excludes them.
template <int depth, const SAO_KERNELS& kernels>
void sao_block(uint8_t* dst, int pitch, const void* left_column, const void* above, const int8_t* table,
               int mode, int width, int height, int available) {
    // Band offset looks at no neighbours, so it needs neither the copy nor the repair of the
    // borders.
    if (mode < sao_mode(SAO_EDGE, 0)) return kernels.band(dst, pitch, table, width, height);

    constexpr int bytes = sizeof(sample<depth>);
    const auto* left = static_cast<const sample<depth>*>(left_column);
    const int row_bytes = width * bytes, last_column = row_bytes - bytes, last_row = (height - 1) * pitch;
    const int edge_class = mode - sao_mode(SAO_EDGE, 0);
    const bool across = edge_class != SAO_VERTICAL, down = edge_class != SAO_HORIZONTAL;

    sample_copy copy;
    std::memcpy(copy.at(-1) - bytes, static_cast<const uint8_t*>(above) - bytes, row_bytes + 2 * bytes);
    kernels.copy(copy.at(0), sample_copy::pitch, dst, pitch, row_bytes, height + 1);
    for (int y = 0; y <= height; ++y) {
        // When the row fills whole vectors, the copy above stops exactly at its end, so the sample
        // to the right is fetched separately. The left one comes from the saved column because the
        // picture may already hold its filtered value. Both are needed down to row height for the
        // diagonal classes.
        std::memcpy(copy.at(y) + row_bytes, dst + y * pitch + row_bytes, bytes);
        std::memcpy(copy.at(y) - bytes, left + y, bytes);
    }
    // Indexed by edge class: the distance in bytes from a sample to its second neighbour in the
    // copy; the first lies as far in the other direction.
    constexpr int steps[4] = {bytes, sample_copy::pitch, sample_copy::pitch + bytes,
                              sample_copy::pitch - bytes};
    kernels.edge(dst, pitch, copy.at(0), sample_copy::pitch, steps[edge_class], table, width, height);

    constexpr int sides = CTU_LEFT | CTU_RIGHT | CTU_ABOVE | CTU_BELOW;
    const int corners = edge_class == SAO_FALLING  ? CTU_ABOVE_LEFT | CTU_BELOW_RIGHT
                        : edge_class == SAO_RISING ? CTU_ABOVE_RIGHT | CTU_BELOW_LEFT
                                                   : 0;
    if ((available & (sides | corners)) == (sides | corners)) return;

    // Samples with a neighbour that is not available get their old value back. Two corners of the diagonal
    // classes depend on the diagonal neighbour alone.
    struct {
        uint8_t* at;
        const uint8_t* old;
        int neighbour;
        sample<depth> filtered;
    } ends[2] = {{dst, copy.at(0), CTU_ABOVE_LEFT, 0},
                 {dst + last_row + last_column, copy.at(height - 1) + last_column, CTU_BELOW_RIGHT, 0}};
    if (edge_class == SAO_RISING) {
        ends[0] = {dst + last_column, copy.at(0) + last_column, CTU_ABOVE_RIGHT, 0};
        ends[1] = {dst + last_row, copy.at(height - 1), CTU_BELOW_LEFT, 0};
    }
    // The filtered corners are kept now because putting back the border rows and columns below
    // overwrites them.
    for (auto& end : ends) std::memcpy(&end.filtered, end.at, bytes);
    if (down && !(available & CTU_ABOVE)) std::memcpy(dst, copy.at(0), row_bytes);
    if (down && !(available & CTU_BELOW)) std::memcpy(dst + last_row, copy.at(height - 1), row_bytes);
    for (int y = 0; across && y < height; ++y) {
        if (!(available & CTU_LEFT)) std::memcpy(dst + y * pitch, copy.at(y), bytes);
        if (!(available & CTU_RIGHT))
            std::memcpy(dst + y * pitch + last_column, copy.at(y) + last_column, bytes);
    }
    // With the falling class the top left sample compares with the sample above left and one
    // inside the block. If the left CTU is barred but the one above left is not, its filtered
    // value must return; in the opposite case it must get its old one.
    if (across && down)
        for (const auto& end : ends)
            std::memcpy(end.at,
                        available & end.neighbour ? reinterpret_cast<const uint8_t*>(&end.filtered) : end.old,
                        bytes);
}

// ---- Blocks of a picture ----

// The neighbours whose samples a CTU may use, down to a row of CTUs. Of two neighbours the one decoded later
// knows.
int usable_neighbours(const HEVRIX_CONTEXT* context, int ctu_x, int ctu_y, int last_row) {
    // The CTU's own record covers the neighbours known when it was decoded. For the others their
    // record is asked whether it may use this CTU, through the opposite flag. Rows beyond last_row
    // are not consulted, so their records need not be filled in yet.
    const DEBLOCK_PARAM* params = context->deblock_params;
    const int address = ctu_y * context->PicWidthInCtbsY + ctu_x;
    int flags = params[address].filter_avail;
    for (const CTU_NEIGHBOUR& neighbour : kCtuNeighbours) {
        const int x = ctu_x + neighbour.x, y = ctu_y + neighbour.y;
        if (x < 0 || y < 0 || x >= context->PicWidthInCtbsY || y > last_row) continue;
        if (params[y * context->PicWidthInCtbsY + x].filter_avail & neighbour.opposite)
            flags |= neighbour.flag;
    }
    return flags;
}

// One plane of the picture being filtered.
struct plane {
    HEVRIX_CONTEXT* context;
    int component, pitch, bytes, shift_x, shift_y;
    uint8_t* first;

    plane(HEVRIX_CONTEXT* context, int component)
        : context(context),
          component(component),
          pitch(context->cur_pic->linesize[component]),
          bytes(context->bytes_per_sample),
          shift_x(context->shift_x[component]),
          shift_y(context->shift_y[component]),
          first(context->cur_pic->plane[component]) {}
    // x and y count samples and rows of this plane, not luma units; pitch is in bytes.
    uint8_t* at(int x, int y) const { return first + y * pitch + x * bytes; }
    const SAO_PARAM& param(int ctu_x, int ctu_y) const {
        return context->sao_params[ctu_y * context->PicWidthInCtbsY + ctu_x];
    }
    // Band offset and the vertical class do not compare with the left column, so saving it can be
    // skipped. The buffer then holds old values, which are copied by sao_block but have no effect
    // on the result.
    bool needs_left(const SAO_PARAM& param) const {
        return param.sao_type[component] == SAO_EDGE && param.sao_eo_class[component] != SAO_VERTICAL;
    }

    // The samples of one column, from a row on.
    void save_column(void* buffer, int x, int y, int count) const {
        const uint8_t* from = at(x, y);
        if (bytes == 1) {
            auto* to = static_cast<uint8_t*>(buffer);
            for (int i = 0; i < count; ++i) to[i] = from[i * pitch];
        } else {
            auto* to = static_cast<uint16_t*>(buffer);
            for (int i = 0; i < count; ++i) std::memcpy(to + i, from + i * pitch, 2);
        }
    }
};

// Lossless and PCM coding units whose samples the loop filters must keep.
bool may_bypass_filters(const HEVRIX_CONTEXT* context) {
    return context->pps->transquant_bypass_enabled_flag ||
           (context->sps->pcm_enabled_flag && context->sps->pcm_loop_filter_disabled_flag);
}

// Takes luma coordinates. For (20, 9) the record at (16, 0) is tried first; if its block is
// smaller than 16 in either direction, the one at (23, 15) decides, which is column 5, row 3 of
// the grid of 4x4 units.
bool keeps_samples(const HEVRIX_CONTEXT* context, int x, int y) {
    // A block of 16x16 or more has a record in each of its 16x16 cells; smaller ones have one in the last
    // unit of each 8x8 cell.
    const auto info = [&](int x, int y) {
        return context->pred_info_grid[(y >> 2) * context->grid_stride + (x >> 2)].info;
    };
    const uint32_t cell = info(x & ~15, y & ~15);
    const bool large = pred_info_width(cell) >= 16 && pred_info_height(cell) >= 16;
    return (large ? cell : info(x | 7, y | 7)) & PRED_INFO_NO_FILTER;
}

// Filters width x height samples from (x, y) on with the parameters of one CTU.
void filter_block(const plane& p, const SAO_PARAM& param, int x, int y, int width, int height,
                  const void* left, const void* above, int available) {
    const int c = p.component;
    const int16_t* values = param.sao_offset_val[c];
    int8_t table[32] = {};
    int mode = sao_mode(SAO_BAND, 0);
    if (param.sao_type[c] == SAO_BAND) {
        // The four bands wrap around: from position 30 on they are 30, 31, 0 and 1. All other
        // bands keep offset 0.
        for (int k = 0; k < 4; ++k) table[(param.sao_band_position[c] + k) & 31] = values[k + 1];
    } else {
        mode = sao_mode(SAO_EDGE, param.sao_eo_class[c]);
        // Translates the index computed by the edge kernel into the order of the parameters: a
        // valley, index 0, takes values[1], and the flat case, index 2, takes values[0].
        constexpr int order[5] = {1, 2, 0, 3, 4};
        for (int k = 0; k < 5; ++k) table[k] = values[order[k]];
    }
    uint8_t* dst = p.at(x, y);
    const auto filter = [&] {
        p.context->dsp_sao.sao_block(dst, p.pitch, left, above, table, mode, width, height, available);
    };
    if (!may_bypass_filters(p.context)) return filter();

    // Room for 64x64 samples of two bytes, packed without gaps. Filtering runs over the whole
    // block first and the samples to be kept are put back afterwards, so the kernels need not know
    // of them.
    uint8_t before[64 * 64 * 2];
    const int row_bytes = width * p.bytes;
    for (int row = 0; row < height; ++row)
        std::memcpy(before + row * row_bytes, dst + row * p.pitch, row_bytes);
    filter();
    // Cells are 8 luma samples wide but only 4 rows high, since a region from sao_ctu can start 4
    // rows above a multiple of 8. With chroma halved both ways a cell is 4x2 samples.
    const int cell_x = 8 >> p.shift_x, cell_y = 4 >> p.shift_y;
    for (int row = 0; row < height; ++row)
        for (int column = 0; column < width; column += cell_x)
            if (keeps_samples(p.context, (x + column) << p.shift_x, (y + row / cell_y * cell_y) << p.shift_y))
                std::memcpy(dst + row * p.pitch + column * p.bytes,
                            before + row * row_bytes + column * p.bytes, cell_x * p.bytes);
}

template <typename Filter>
void for_each_plane(HEVRIX_CONTEXT* context, Filter filter) {
    const int flags = context->cur_pic->decode_flags;
    if (!(flags & HEVRIX_SKIP_LUMA_SAO)) filter(plane(context, 0));
    if (flags & HEVRIX_SKIP_CHROMA_SAO || context->chroma_format_idc == 0) return;
    filter(plane(context, 1));
    filter(plane(context, 2));
}

// Filters a full row of CTUs starting at luma row top. It consults the records of the row below,
// so these must be complete, and the rows must be called from top to bottom because each leaves
// its unfiltered last line for the next.
void sao_row(HEVRIX_CONTEXT* context, int top) {
    const int ctu_y = top >> context->CtbLog2SizeY, columns = context->PicWidthInCtbsY;
    const int next_row = std::min(ctu_y + 1, context->PicHeightInCtbsY - 1);
    for_each_plane(context, [&](const plane& p) {
        const int y = top >> p.shift_y, size = context->CtbSizeY >> p.shift_x;
        const int height = std::min(context->CtbSizeY, context->pic_height - top) >> p.shift_y;
        const int plane_width = context->pic_width >> p.shift_x;
        void*& above = context->sao_line_a[p.component];
        void*& last_row = context->sao_line_b[p.component];
        std::memcpy(last_row, p.at(0, y + height - 1), plane_width * p.bytes);

        void *left = context->sao_col_a[p.component], *right = context->sao_col_b[p.component];
        for (int ctu_x = 0; ctu_x < columns; ++ctu_x) {
            const SAO_PARAM& param = p.param(ctu_x, ctu_y);
            const int x = ctu_x * size, width = std::min(size, plane_width - x);
            // Saved before this CTU is filtered. The extra sample lies in the row below, which the
            // diagonal classes of the next CTU compare with.
            if (ctu_x + 1 < columns && p.needs_left(p.param(ctu_x + 1, ctu_y)))
                p.save_column(right, x + width - 1, y, height + 1);
            if (param.sao_type[p.component])
                filter_block(p, param, x, y, width, height, left, static_cast<uint8_t*>(above) + x * p.bytes,
                             usable_neighbours(context, ctu_x, ctu_y, next_row));
            std::swap(left, right);
        }
        // The line just saved becomes the one above for the next call; above and last_row are
        // references, so the swap changes the context.
        std::swap(above, last_row);
    });
}

// The last rows of a CTU are deblocked only with the CTU below. They are offset then: the region of a call
// lies 4 luma rows higher than its CTU.
void sao_ctu(HEVRIX_CONTEXT* context, int luma_x, int luma_y) {
    const int ctu_x = luma_x >> context->CtbLog2SizeY, ctu_y = luma_y >> context->CtbLog2SizeY;
    const bool has_upper = ctu_y > 0, is_last_row = ctu_y == context->PicHeightInCtbsY - 1;

    // The rows of this CTU go on below, unless they are the picture's last; those of the CTU above go on
    // above.
    int lower_available = usable_neighbours(context, ctu_x, ctu_y, ctu_y);
    // The region ends 4 luma rows before the CTU does, so the samples below it belong to the same
    // CTU, and those below at the sides to its left and right neighbours. Their availability
    // follows from that.
    if (!is_last_row) {
        lower_available |= CTU_BELOW;
        if (lower_available & CTU_LEFT) lower_available |= CTU_BELOW_LEFT;
        if (lower_available & CTU_RIGHT) lower_available |= CTU_BELOW_RIGHT;
    }
    int upper_available = 0;
    if (has_upper) {
        upper_available = usable_neighbours(context, ctu_x, ctu_y - 1, ctu_y);
        // The strip above the CTU border has its own CTU over it. What lies diagonally above
        // therefore belongs to the left and right neighbours, not to the CTUs a row higher that
        // these flags stand for.
        upper_available &= ~(CTU_ABOVE_LEFT | CTU_ABOVE_RIGHT);
        upper_available |= CTU_ABOVE;
        if (upper_available & CTU_LEFT) upper_available |= CTU_ABOVE_LEFT;
        if (upper_available & CTU_RIGHT) upper_available |= CTU_ABOVE_RIGHT;
    }

    for_each_plane(context, [&](const plane& p) {
        const int c = p.component, lag = 4 >> p.shift_y;
        const int x = luma_x >> p.shift_x, y = luma_y >> p.shift_y;
        const int width = std::min(context->CtbSizeY, context->pic_width - luma_x) >> p.shift_x;
        // For a CTU of 64 at luma row 64 the region is rows 60 to 123, with the next row of CTUs
        // starting at 124. In chroma of half height the lag is 2 rows.
        const int first = has_upper ? y - lag : 0;
        const int end =
            is_last_row ? context->pic_height >> p.shift_y : y + (context->CtbSizeY >> p.shift_y) - lag;

        // What others need of the region unfiltered. The lines alternate from row to row.
        void *read = context->sao_line_a[c], *write = context->sao_line_b[c];
        // Even rows read line a and write line b, odd rows the reverse. One line would not do: the
        // next CTU still needs the old sample above left of it.
        if (ctu_y & 1) std::swap(read, write);
        std::memcpy(static_cast<uint8_t*>(write) + x * p.bytes, p.at(x, end - 1), width * p.bytes);
        // The column serves both parts of the next region, so the parameters of either CTU can
        // call for it.
        if (ctu_x + 1 < context->PicWidthInCtbsY &&
            (p.needs_left(p.param(ctu_x + 1, ctu_y)) ||
             (has_upper && p.needs_left(p.param(ctu_x + 1, ctu_y - 1)))))
            p.save_column(context->sao_col_b[c], x + width - 1, first, end - first + 1);

        auto* left = static_cast<uint8_t*>(context->sao_col_a[c]);
        const void* above = static_cast<uint8_t*>(read) + x * p.bytes;
        if (has_upper) {
            // The row between the two parts, before the upper one changes it.
            auto* split = static_cast<uint8_t*>(context->sao_split_line);
            std::memcpy(split, p.at(x, y - 1), (width + 1) * p.bytes);
            // In the picture this sample may already be filtered by the call for the left CTU.
            // Entry lag - 1 of the saved column is the same row, y - 1, unfiltered. The split line
            // needs room for one sample before its start.
            std::memcpy(split - p.bytes, left + (lag - 1) * p.bytes, p.bytes);
            const SAO_PARAM& upper = p.param(ctu_x, ctu_y - 1);
            // The upper part goes first, while row y below it is still unfiltered; the lower part
            // then compares with the split line.
            if (upper.sao_type[c]) filter_block(p, upper, x, first, width, lag, left, above, upper_available);
            above = split;
            left += lag * p.bytes;
        }
        const SAO_PARAM& lower = p.param(ctu_x, ctu_y);
        if (lower.sao_type[c]) filter_block(p, lower, x, y, width, end - y, left, above, lower_available);
        // Hands the column saved here to the next CTU, so the calls must go from left to right
        // within a row.
        std::swap(context->sao_col_a[c], context->sao_col_b[c]);
    });
}

template <int depth, const SAO_KERNELS& kernels>
void install(HEVRIX_DSP_SAO* table) {
    *table = {sao_row, sao_block<depth, kernels>, sao_ctu};
}

}  // namespace
}  // namespace hevrix

// Depths other than 8 and 10 leave the table as it was. The processor flags are read here, so
// detection has to run before. With AVX2 only the block kernels differ; the row and CTU functions
// are the same and reach them through the context's table.
void hevrix_dsp_sao_init(HEVRIX_DSP_SAO* table, int bit_depth) {
    using namespace hevrix;
    if (bit_depth == 8) install<8, kPortable<8>>(table);
    if (bit_depth == 10) install<10, kPortable<10>>(table);
#if defined(__x86_64__)
    if (!hevrix_cpu_avx2) return;
    if (bit_depth == 8) install<8, hevrix_sao_8_avx2>(table);
    if (bit_depth == 10) install<10, hevrix_sao_10_avx2>(table);
#endif
}
