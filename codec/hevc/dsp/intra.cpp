// Intra prediction (H.265 clause 8.4.4.2): the driver that gathers the reference samples around a block, and
// the portable kernels.
#include <cstdlib>
#include <cstring>

#include "codec/hevc/context.h"
#include "codec/hevc/dsp/intra_angles.h"
#include "codec/hevc/dsp/sample.h"
#include "codec/hevc/dsp/x86/recon.h"

namespace hevrix {
namespace {

// ---- Kernels ----

template <int depth, int log2n>
void pred_planar(void* out, int stride, const void* top_side, const void* left_side) {
    // Besides the n samples on each side this reads top[n] and left[n], the first ones beyond the
    // block, so the second halves of the references must be filled.
    constexpr int n = 1 << log2n;
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    // The four weights add up to 2 n, which the shift divides out, and the added n rounds. For n =
    // 4 the first sample is (3 * left[0] + top[4] + 3 * top[0] + left[4] + 4) >> 3.
    for (int y = 0; y < n; ++y, dst += stride)
        for (int x = 0; x < n; ++x)
            dst[x] =
                ((n - 1 - x) * left[y] + (x + 1) * top[n] + (n - 1 - y) * top[x] + (y + 1) * left[n] + n) >>
                (log2n + 1);
}

template <int depth, int log2n>
void pred_dc(void* out, int stride, const void* top_side, const void* left_side) {
    constexpr int n = 1 << log2n;
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    // The sum starts at half the divisor 2 n, for rounding. With n = 4 and all samples 100 it
    // reaches 804, and 804 >> 3 is 100.
    int sum = n;
    for (int i = 0; i < n; ++i) sum += top[i] + left[i];
    for (int y = 0; y < n; ++y, dst += stride) std::fill_n(dst, n, sum >> (log2n + 1));
}

// Unlike the planar and DC kernels, this one and the horizontal one take the size itself as
// template parameter, not its logarithm.
template <int depth, int n>
void pred_vertical(void* out, int stride, const void* top) {
    auto* dst = static_cast<sample<depth>*>(out);
    for (int y = 0; y < n; ++y, dst += stride) std::memcpy(dst, top, n * sizeof(*dst));
}

template <int depth, int n>
void pred_horizontal(void* out, int stride, const void* left_side) {
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    for (int y = 0; y < n; ++y, dst += stride) std::fill_n(dst, n, left[y]);
}

// Adds half the change along the top, measured from the corner, to the first row. The stride goes
// unused because only that row changes. Clipping is needed: at 8 bits, left 250, top 200 and
// corner 100 give 300, which becomes 255.
template <int depth>
void filter_edge_horizontal(void* out, int, int log2_size, const void* top_side, const void* left_side) {
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const int left = *static_cast<const sample<depth>*>(left_side);
    for (int x = 0; x < 1 << log2_size; ++x) dst[x] = clip_sample<depth>(left + ((top[x] - top[-1]) >> 1));
}

// The counterpart for the first column after vertical prediction; left[-1] must hold the corner.
template <int depth>
void filter_edge_vertical(void* out, int stride, int log2_size, const void* top_side, const void* left_side) {
    auto* dst = static_cast<sample<depth>*>(out);
    const int top = *static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    for (int y = 0; y < 1 << log2_size; ++y, dst += stride)
        *dst = clip_sample<depth>(top + ((left[y] - left[-1]) >> 1));
}

template <int depth>
void filter_edge_dc(void* out, int stride, int log2_size, const void* top_side, const void* left_side) {
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    // The DC value is read back from the block, so this has to run after pred_dc, and before the
    // next statement overwrites that sample.
    const int dc = *dst, n = 1 << log2_size;
    *dst = (left[0] + 2 * dc + top[0] + 2) >> 2;
    // With a DC of 100 and 120 above, the sample becomes (120 + 300 + 2) >> 2 = 105. The corner
    // was done apart, as it has a neighbor on both sides.
    for (int x = 1; x < n; ++x) dst[x] = (top[x] + 3 * dc + 2) >> 2;
    for (int y = 1; y < n; ++y) dst[y * stride] = (left[y] + 3 * dc + 2) >> 2;
}

// Smooths each side with the weights 1, 2, 1. The results must not share memory with the input,
// because each step still reads the unsmoothed sample before it.
template <int depth>
void filter_ref(const void* top_side, const void* left_side, void* top_result, void* left_result,
                int log2_size) {
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    auto* top_out = static_cast<sample<depth>*>(top_result);
    auto* left_out = static_cast<sample<depth>*>(left_result);
    // Each side has 2 n samples, so the last index is 15 for n = 8. That sample has no neighbor
    // behind it and is copied unchanged.
    const int last = (2 << log2_size) - 1;
    top_out[-1] = left_out[-1] = (top[0] + 2 * top[-1] + left[0] + 2) >> 2;
    for (int i = 0; i < last; ++i) top_out[i] = (top[i - 1] + 2 * top[i] + top[i + 1] + 2) >> 2;
    for (int i = 0; i < last; ++i) left_out[i] = (left[i - 1] + 2 * left[i] + left[i + 1] + 2) >> 2;
    top_out[last] = top[last];
    left_out[last] = left[last];
}

// Replaces both sides by straight lines from the corner to their last samples. The fixed 64
// samples per side mean it fits only blocks of 32.
template <int depth>
void filter_ref_strong(const void* top_side, const void* left_side, void* top_result, void* left_result) {
    const auto interpolate = [](const void* side, void* result) {
        const auto* in = static_cast<const sample<depth>*>(side);
        auto* out = static_cast<sample<depth>*>(result);
        const int corner = in[-1], end = in[63];
        out[-1] = corner;
        // At i = 63 the corner's weight is 0 and the end sample comes out exactly. With a corner
        // of 100 and an end of 164, i = 31 gives (3200 + 5248 + 32) >> 6 = 132.
        for (int i = 0; i < 64; ++i) out[i] = ((63 - i) * corner + (i + 1) * end + 32) >> 6;
    };
    interpolate(top_side, top_result);
    interpolate(left_side, left_result);
}

// Predicts from `ahead`, the side that the direction points to: row by row from the top for vertical modes;
// for horizontal ones the caller transposes.
template <int depth>
void pred_rows(sample<depth>* dst, int stride, int n, const sample<depth>* ahead, const sample<depth>* other,
               int mode) {
    const int angle = kIntraAngle[mode - 2];
    // Room for up to 32 projected samples in front of the corner, the corner itself and the 32
    // samples after it.
    sample<depth> extended[32 + 32 + 1];
    const sample<depth>* ref = ahead - 1;  // as in the standard, ref[0] is the corner
    // With a negative angle the rows reach back beyond the corner, so the reference is continued
    // there with samples of the other side, projected along the direction.
    if (angle < 0) {
        sample<depth>* corner = extended + 32;
        std::copy_n(ahead - 1, n + 1, corner);
        // The count matches the deepest read. For n = 4 and an angle of -26 it is 104 >> 5 = 3,
        // and the last row starts at -104 >> 5 = -4, which is ref[-3]. With an inverse angle of
        // 256, k = 1 takes ((256 + 128) >> 8) - 1 = 0, the other side's first sample.
        for (int k = 1; k <= (n * -angle) >> 5; ++k)
            corner[-k] = other[((k * kIntraInverseAngle[mode - 11] + 128) >> 8) - 1];
        ref = corner;
    }
    for (int y = 0; y < n; ++y, dst += stride) {
        // Positions count 32nds of a sample. The mask and the shift agree for negative ones too:
        // -26 splits into -1 whole sample and a fraction of 6.
        const int position = (y + 1) * angle, fraction = position & 31;
        const sample<depth>* from = ref + 1 + (position >> 5);
        // More than a shortcut: at an angle of 32 the last row ends at the last of the 2 n
        // reference samples, and interpolating would read one beyond it.
        if (fraction == 0)
            std::copy_n(from, n, dst);
        else
            for (int x = 0; x < n; ++x)
                dst[x] = ((32 - fraction) * from[x] + fraction * from[x + 1] + 16) >> 5;
    }
}

// Note the order of the sides, left before top, which is the reverse of the other kernels.
template <int depth>
void pred_angular(void* out, int stride, int n, const void* left_side, const void* top_side, int mode) {
    auto* dst = static_cast<sample<depth>*>(out);
    const auto* top = static_cast<const sample<depth>*>(top_side);
    const auto* left = static_cast<const sample<depth>*>(left_side);
    if (mode >= 18) return pred_rows<depth>(dst, stride, n, top, left, mode);
    // Horizontal modes are predicted as if they were vertical, with the sides exchanged, and then
    // transposed into the block. The buffer is packed with a stride of n and holds the largest
    // block, 32x32.
    sample<depth> columns[32 * 32];
    pred_rows<depth>(columns, n, n, left, top, mode);
    for (int y = 0; y < n; ++y, dst += stride)
        for (int x = 0; x < n; ++x) dst[x] = columns[x * n + y];
}

// ---- Reference samples ----

// The samples left of and above a block, from the corner at index -1 on. The vector kernels load whole
// vectors and so read on behind the last sample that counts.
template <int depth>
struct alignas(32) reference_samples {
    // The 16 samples in front give the corner its place at index -1. Of the 96 behind, at most 64
    // count and the rest is room for whole-vector loads.
    sample<depth> top_storage[16 + 96], left_storage[16 + 96];
    sample<depth>* top() { return top_storage + 16; }
    sample<depth>* left() { return left_storage + 16; }
};

// Position and size use different units: x0 and y0 are luma samples, while n, rows and columns
// count samples of the component's own plane.
struct block_position {
    int x0, y0, component;  // luma samples
    int n;
    int rows, columns;  // how many of the 2 n samples beside and above the block lie in the picture
    int available;      // INTRA_..., nothing outside the picture
};

// At least one neighbor must be available; pred_block handles the other case. Without both_halves
// the second n samples of each side stay uninitialized, which suits only modes that never read
// them.
template <int depth>
void gather(reference_samples<depth>& ref, const block_position& block, const sample<depth>* src, int stride,
            bool both_halves) {
    const int n = block.n, available = block.available;
    sample<depth>*const top = ref.top(), *const left = ref.left();
    // The references come straight from the picture being decoded, so the neighboring blocks must
    // be reconstructed already.
    const auto column = [&](int y) { return src[y * stride - 1]; };
    const sample<depth>* above = src - stride;

    // What replaces missing samples on the left: the nearest one in the order below-left to above-right.
    sample<depth> first;
    if (available & INTRA_BELOW_LEFT)
        first = column(n);
    else if (available & INTRA_LEFT)
        first = column(n - 1);
    else if (available & INTRA_ABOVE_LEFT)
        first = above[-1];
    else
        first = above[available & INTRA_ABOVE ? 0 : n];

    if (both_halves) {
        int filled = n;
        // If the picture ends partway, the last sample read is repeated. With n = 8 and 12 rows,
        // left[8] to left[11] are read and left[12] to left[15] repeat left[11].
        if (available & INTRA_BELOW_LEFT)
            for (; filled < block.rows; ++filled) left[filled] = column(filled);
        std::fill(left + filled, left + 2 * n, filled > n ? left[filled - 1] : first);
    }
    if (available & INTRA_LEFT)
        for (int y = 0; y < n; ++y) left[y] = column(y);
    else
        std::fill_n(left, n, first);

    // A missing corner takes the sample below it, so the left side has to be complete by now. The
    // top in turn falls back on the corner.
    top[-1] = left[-1] = available & INTRA_ABOVE_LEFT ? above[-1] : left[0];
    if (available & INTRA_ABOVE)
        std::copy_n(above, n, top);
    else
        std::fill_n(top, n, top[-1]);
    if (both_halves) {
        int filled = n;
        if (available & INTRA_ABOVE_RIGHT) {
            // The number of columns is greater than n here, because pred_block clears the
            // above-right flag otherwise.
            filled = block.columns;
            std::copy(above + n, above + filled, top + n);
        }
        std::fill(top + filled, top + 2 * n, top[filled - 1]);
    }
}

// Under constrained intra prediction, samples of inter blocks count as missing too.
template <int depth>
void gather_constrained(reference_samples<depth>& ref, const block_position& block, const sample<depth>* src,
                        int stride, const HEVRIX_CONTEXT* context) {
    const int n = block.n, shift_x = context->shift_x[block.component],
              shift_y = context->shift_y[block.component];
    const int cu_size = 1 << context->log2_cb_size;
    // Prediction info is kept per 4x4 luma samples, which is 2 samples of the plane in a direction
    // where chroma is halved.
    const int unit_width = 4 >> shift_x, unit_height = 4 >> shift_y;
    // x and y in samples of the plane, relative to the block.
    const auto usable = [&](int x, int y) {
        const int region = x < 0 ? (y < 0   ? INTRA_ABOVE_LEFT
                                    : y < n ? INTRA_LEFT
                                            : INTRA_BELOW_LEFT)
                                 : (x < n ? INTRA_ABOVE : INTRA_ABOVE_RIGHT);
        if (!(block.available & region) || x >= block.columns || y >= block.rows) return false;
        // Since x and y can be -1, the scaling multiplies instead of shifting a negative number.
        const int luma_x = block.x0 + x * (1 << shift_x), luma_y = block.y0 + y * (1 << shift_y);
        // The current coding unit is intra; its records are not complete yet.
        if (luma_x >= context->cu_x && luma_x < context->cu_x + cu_size && luma_y >= context->cu_y &&
            luma_y < context->cu_y + cu_size)
            return true;
        const PRED_INFO_UNIT& unit =
            context->pred_info_grid[(luma_y >> 2) * context->grid_stride + (luma_x >> 2)];
        return !(unit.info & PRED_INFO_INTER);
    };

    // All of them in the order of the standard's search, from the lowest on the left to the last one above.
    sample<depth> line[4 * 32 + 1];
    // For n = 4 the line has 17 entries: 0 is the lowest on the left, 7 the one beside the first
    // row, 8 the corner and 16 the last one above.
    const int length = 4 * n + 1, corner = 2 * n;
    int first = -1;
    bool is_usable = false;
    for (int i = 0; i < length; ++i) {
        const int x = i <= corner ? -1 : i - corner - 1, y = i < corner ? corner - 1 - i : -1;
        // Usability is looked up once per unit and kept for the rest of it. The walk goes up the
        // left side, so a unit starts there at its lowest sample, such as y = 7 or 3 for a height
        // of 4; above, it starts at its leftmost.
        const bool starts_unit = i <= corner ? (y + 1) % unit_height == 0 : x % unit_width == 0;
        if (starts_unit) is_usable = usable(x, y);
        if (is_usable) {
            line[i] = src[y * stride + x];
            if (first < 0) first = i;
        } else if (first >= 0) {
            // A gap takes the sample before it in the search order. Gaps ahead of the first usable
            // sample are filled after the loop, when that sample is known.
            line[i] = line[i - 1];
        }
    }
    if (first < 0)
        std::fill_n(line, length, 1 << (depth - 1));
    else
        std::fill_n(line, first, line[first]);

    std::copy_n(line + corner, 2 * n + 1, ref.top() - 1);
    // The left side was collected upwards but is stored downwards. Reversing it puts the corner at
    // index -1, in both arrays.
    std::reverse_copy(line, line + corner + 1, ref.left() - 1);
}

// ---- The driver ----

template <int depth, int log2n>
int pred_block(HEVRIX_CONTEXT* context, int x0, int y0, int component) {
    constexpr int n = 1 << log2n;
    const HEVRIX_DSP_INTRA& dsp = context->dsp_intra;
    const int mode = component == 0 ? context->cur_intra_luma_mode : context->cur_intra_chroma_mode;
    // Returns 1 without touching the picture. The check also bounds the index into pred_angular
    // below.
    if (mode > INTRA_LAST_MODE) return 1;

    const int shift_x = context->shift_x[component], shift_y = context->shift_y[component];
    // linesize is in bytes, whereas the pointers and kernels here count samples.
    const int stride = context->cur_pic->linesize[component] / static_cast<int>(sizeof(sample<depth>));
    auto* dst = reinterpret_cast<sample<depth>*>(context->cur_pic->plane[component]) +
                (y0 >> shift_y) * stride + (x0 >> shift_x);

    block_position block{x0, y0, component, n, 0, 0, context->intra_avail};
    // With halved chroma, a picture height of 1080 and y0 = 1072, only 8 >> 1 = 4 rows remain. For
    // n = 4 that leaves nothing below the block, so the below-left flag is cleared next.
    block.rows = std::min(2 * n, (context->pic_height - y0) >> shift_y);
    block.columns = std::min(2 * n, (context->pic_width - x0) >> shift_x);
    if (block.rows <= n) block.available &= ~INTRA_BELOW_LEFT;
    if (block.columns <= n) block.available &= ~INTRA_ABOVE_RIGHT;

    reference_samples<depth> gathered, smoothed;
    // Without any neighbor both sides get the middle of the range, 128 or 512. This must come
    // first, since gather would read the picture even then.
    if (block.available == 0) {
        std::fill_n(gathered.top() - 1, 2 * n + 1, 1 << (depth - 1));
        std::fill_n(gathered.left() - 1, 2 * n + 1, 1 << (depth - 1));
    } else if (context->pps->constrained_intra_pred_flag) {
        gather_constrained<depth>(gathered, block, dst, stride, context);
    } else {
        // DC, horizontal and vertical prediction and their edge filters use only the corner and
        // the first n samples, and these modes are not smoothed below either.
        gather<depth>(gathered, block, dst, stride,
                      mode != INTRA_DC && mode != INTRA_HORIZONTAL && mode != INTRA_VERTICAL);
    }

    const sample<depth>*top = gathered.top(), *left = gathered.left();
    if (log2n > 2 && mode != INTRA_DC && component == 0) {
        // A mode is smoothed if it is far enough from both pure directions. Mode 18 is 8 away from
        // modes 10 and 26, so even 8x8 blocks smooth it; planar, mode 0, is 10 away from the
        // nearer one and passes at all three sizes.
        constexpr int threshold = log2n == 3 ? 7 : log2n == 4 ? 1 : 0;
        if (std::min(std::abs(mode - INTRA_VERTICAL), std::abs(mode - INTRA_HORIZONTAL)) > threshold) {
            // The strong filter needs both sides to be nearly straight: corner plus end may differ
            // from twice the middle sample by less than 8 at 8 bits or 32 at 10 bits.
            constexpr int flat = 1 << (depth - 5);
            if (log2n == 5 && context->sps->strong_intra_smoothing_enabled_flag &&
                std::abs(top[-1] + top[63] - 2 * top[31]) < flat &&
                std::abs(left[-1] + left[63] - 2 * left[31]) < flat)
                dsp.filter_ref_strong(top, left, smoothed.top(), smoothed.left());
            else
                dsp.filter_ref(top, left, smoothed.top(), smoothed.left(), log2n);
            top = smoothed.top();
            left = smoothed.left();
        }
    }

    // The edge filters follow their prediction because they modify the block it has just written.
    const bool filter_edge = component == 0 && n < 32;
    switch (mode) {
        case INTRA_PLANAR:
            dsp.pred_planar[log2n - 2](dst, stride, top, left);
            break;
        case INTRA_DC:
            dsp.pred_dc[log2n - 2](dst, stride, top, left);
            if (filter_edge) dsp.filter_edge_dc(dst, stride, log2n, top, left);
            break;
        case INTRA_HORIZONTAL:
            dsp.pred_horizontal[log2n - 2](dst, stride, left);
            if (filter_edge) dsp.filter_edge_horizontal(dst, stride, log2n, top, left);
            break;
        case INTRA_VERTICAL:
            dsp.pred_vertical[log2n - 2](dst, stride, top);
            if (filter_edge) dsp.filter_edge_vertical(dst, stride, log2n, top, left);
            break;
        // Modes 10 and 26 must keep their own cases, as their entries in pred_angular are null.
        default:
            dsp.pred_angular[mode - 2](dst, stride, n, left, top, mode);
    }
    return 0;
}

// Sizes 4 to 32 take slots 0 to 3. pred_block calls the kernels through the context's table, so
// entries replaced later by vector forms take effect without a new driver.
template <int depth, int log2n>
void install_size(HEVRIX_DSP_INTRA* table) {
    table->pred_block[log2n - 2] = pred_block<depth, log2n>;
    table->pred_planar[log2n - 2] = pred_planar<depth, log2n>;
    table->pred_dc[log2n - 2] = pred_dc<depth, log2n>;
    table->pred_vertical[log2n - 2] = pred_vertical<depth, 1 << log2n>;
    table->pred_horizontal[log2n - 2] = pred_horizontal<depth, 1 << log2n>;
}

template <int depth>
void install(HEVRIX_DSP_INTRA* table) {
    install_size<depth, 2>(table);
    install_size<depth, 3>(table);
    install_size<depth, 4>(table);
    install_size<depth, 5>(table);
    table->filter_edge_horizontal = filter_edge_horizontal<depth>;
    table->filter_edge_vertical = filter_edge_vertical<depth>;
    table->filter_edge_dc = filter_edge_dc<depth>;
    table->filter_ref = filter_ref<depth>;
    table->filter_ref_strong = filter_ref_strong<depth>;
    // One function serves all angles because it gets the mode as an argument. The two null entries
    // have to be set after this fill.
    std::fill(std::begin(table->pred_angular), std::end(table->pred_angular), pred_angular<depth>);
    table->pred_angular[INTRA_HORIZONTAL - 2] = table->pred_angular[INTRA_VERTICAL - 2] = nullptr;
}

}  // namespace
}  // namespace hevrix

// For depths other than 8 and 10 the table is left as it was.
void hevrix_dsp_intra_init(HEVRIX_DSP_INTRA* table, int bit_depth) {
    if (bit_depth == 8)
        hevrix::install<8>(table);
    else if (bit_depth == 10)
        hevrix::install<10>(table);
    else
        return;
#if defined(__x86_64__)
    // This has to come last, so that vector forms replace portable entries and not the other way
    // round.
    if (hevrix_cpu_avx2) hevrix_dsp_intra_init_avx2(table, bit_depth);
#endif
}
