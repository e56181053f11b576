/*
 * Predicts blocks from their neighbours, in portable C++, and fills the table of these kernels.
 * Planar and DC make a full prediction and may then pull it towards both sides, while angular does
 * this within its loop. Chroma can instead be derived from luma by linear models. The matrix modes
 * take two calls: mip_matrix makes a small prediction, and mip_upsample spreads it over the block.
 * Reference arrays hold the corner at index 0, which is why sample x is read at 1 + x.
 */
#include "codec/vvc/dsp/intra.h"

#include <cstring>
#include <numeric>

#include "codec/vvc/dsp/sample.h"

namespace {

// Of a reference sample at this distance from the block's edge, in 64ths (H.266 8.4.5.2.15).
int pdpc_weight(int distance, int scale) { return 32 >> std::min(2 * distance >> scale, 6); }

// Leaves dst[0] unwritten. dst must not be src, as src[i - 1] would already be filtered when it is
// read. The samples 10, 20, 40 give 92 >> 2 = 23.
void filter_ref(uint8_t* dst, const uint8_t* src, int count) {
    for (int i = 1; i < count; ++i) dst[i] = (src[i - 1] + 2 * src[i] + src[i + 1] + 2) >> 2;
    dst[count] = src[count];
}

void combine_with_both_sides(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top,
                             const uint8_t* left) {
    // An 8x8 block gets scale 1, where the weights run 32, 16, 16 >> 1 = 8 and on down to 0 at
    // distance 6.
    const int scale = (log2_width + log2_height - 2) >> 2;
    for (int y = 0; y < 1 << log2_height; ++y, dst += kWorkStride)
        for (int x = 0; x < 1 << log2_width; ++x) {
            const int from_left = pdpc_weight(x, scale) * (left[1 + y] - dst[x]);
            const int from_top = pdpc_weight(y, scale) * (top[1 + x] - dst[x]);
            // Both differences are taken before dst changes. The two weights sum to at most 64, so
            // the result stays between the three samples and needs no clip.
            dst[x] += (from_left + from_top + 32) >> 6;
        }
}

void planar(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top, const uint8_t* left,
            bool pdpc) {
    const int width = 1 << log2_width, height = 1 << log2_height;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // Index 1 + height is the sample just below the left side, and 1 + width the one just
            // past the top, so each array needs one entry beyond the block.
            const int vertical = (height - 1 - y) * top[1 + x] + (y + 1) * left[1 + height];
            const int horizontal = (width - 1 - x) * left[1 + y] + (x + 1) * top[1 + width];
            dst[y * kWorkStride + x] =
                (vertical * width + horizontal * height + width * height) >> (log2_width + log2_height + 1);
        }
    if (pdpc) combine_with_both_sides(dst, log2_width, log2_height, top, left);
}

void dc(uint8_t* dst, int log2_width, int log2_height, const uint8_t* top, const uint8_t* left, bool pdpc) {
    // The average of 8-bit samples fits the byte that memset writes.
    const int value = vvrix_intra_dc_value(log2_width, log2_height, top, left);
    for (int y = 0; y < 1 << log2_height; ++y) std::memset(dst + y * kWorkStride, value, 1 << log2_width);
    if (pdpc) combine_with_both_sides(dst, log2_width, log2_height, top, left);
}

void angular(uint8_t* dst, int width, int height, const vvrix_intra_direction& d) {
    // i runs along the main side and line away from it. Exchanging the two steps writes a
    // horizontal mode transposed, with no second pass.
    const int length = d.horizontal ? height : width, lines = d.horizontal ? width : height;
    const int step = d.horizontal ? kWorkStride : 1, line_step = d.horizontal ? 1 : kWorkStride;
    // The first distance with weight 0: for scale 1 it is 6, as 2 * 6 >> 1 = 6 and 32 >> 6 = 0.
    // Samples from there on skip the side.
    const int combined = d.pdpc_scale == d.kNoPdpc ? 0 : 3 << d.pdpc_scale;
    for (int line = 0; line < lines; ++line, dst += line_step) {
        const int position = (line + 1 + d.ref_idx) * d.angle;
        const uint8_t* ref = d.main + (position >> 5) + d.ref_idx;
        const int8_t* taps = (*d.taps)[position & 31];
        for (int i = 0; i < length; ++i) {
            int value = vvrix_clip_sample(std::inner_product(taps, taps + 4, ref + i, 32) >> 6);
            if (i < combined) {
                // Follows the direction back to the side array. An inverse angle of 512 moves one
                // sample for each i + 1, while 0 stays in the line's own row.
                const int side = d.side[1 + line + (((i + 1) * d.inverse_angle + 256) >> 9)];
                // For angle 0 the change along the side, measured from the corner, is added
                // instead. Value 250 with side 100 and corner 60 at weight 32 reaches 270, hence
                // the second clip.
                value += (pdpc_weight(i, d.pdpc_scale) * (side - (d.angle ? value : d.side[0])) + 32) >> 6;
            }
            dst[i * step] = vvrix_clip_sample(value);
        }
    }
}

void cclm_apply(uint8_t* dst, const uint8_t* luma, int width, int height, bool collocated,
                const vvrix_cclm_model models[2]) {
    for (int y = 0; y < height; ++y, dst += kWorkStride, luma += 2 * kWorkStride)
        for (int x = 0; x < width; ++x) {
            const uint8_t *at = luma + 2 * x, *below = at + kWorkStride;
            // Either set of weights sums to 8, which the shift by 3 below removes. At x = 0 the
            // column left of the block is read.
            const int sum = collocated ? at[-kWorkStride] + at[-1] + 4 * at[0] + at[1] + below[0]
                                       : at[-1] + 2 * at[0] + at[1] + below[-1] + 2 * below[0] + below[1];
            // Both planes share one downsampled luma value. At 100, a model with slope 3, shift 2
            // and offset 10 gives 75 + 10 = 85.
            for (int plane = 0; plane < 2; ++plane) {
                const vvrix_cclm_model& model = models[plane];
                dst[plane * kWorkCrOffset + x] =
                    vvrix_clip_sample((((sum + 4) >> 3) * model.slope >> model.shift) + model.offset);
            }
        }
}

void mip_matrix(uint8_t* reduced, int log2_size, const uint8_t* matrix, const int16_t* input, int base,
                bool transposed) {
    // The stored weights are 32 too high, so that they fit unsigned bytes. Subtracting 32 times
    // the sum of the inputs corrects all at once: a stored 40 acts as 8. The other 32 rounds the
    // shift by 6.
    const int size = 1 << log2_size, offset = 32 - 32 * std::accumulate(input, input + 8, 0);
    for (int y = 0; y < size; ++y)
        for (int x = 0; x < size; ++x, matrix += 8)
            reduced[transposed ? x * size + y : y * size + x] =
                vvrix_clip_sample((std::inner_product(input, input + 8, matrix, offset) >> 6) + base);
}

// Fills a line in which every (1 << log2_factor)-th sample is known, and one before its start.
void interpolate_line(uint8_t* dst, int dst_step, int before, const uint8_t* known, int known_step, int count,
                      int log2_factor) {
    const int factor = 1 << log2_factor;
    for (int i = 0; i < count; ++i) {
        // Read before the line is written, as known may lie within dst; the step d = factor then
        // stores the same value there again. From 100 to 140 with factor 4, the first sample is
        // 442 >> 2 = 110.
        const int after = known[i * known_step];
        for (int d = 1; d <= factor; ++d, dst += dst_step)
            *dst = ((factor - d) * before + d * after + factor / 2) >> log2_factor;
        before = after;
    }
}

void mip_upsample(uint8_t* dst, int log2_width, int log2_height, const uint8_t* reduced, int log2_size,
                  const uint8_t* top, const uint8_t* left) {
    const int size = 1 << log2_size, spacing = 1 << (log2_height - log2_size);
    // Known rows are the last of each group: 3, 7, 11 and 15 for height 16 and size 4. They are
    // filled across first, because the columns below interpolate between them.
    uint8_t* known_rows = dst + (spacing - 1) * kWorkStride;
    for (int i = 0; i < size; ++i)
        interpolate_line(known_rows + i * spacing * kWorkStride, 1, left[(i + 1) * spacing],
                         reduced + i * size, 1, size, log2_width - log2_size);
    for (int x = 0; x < 1 << log2_width; ++x)
        interpolate_line(dst + x, kWorkStride, top[1 + x], known_rows + x, spacing * kWorkStride, size,
                         log2_height - log2_size);
}

}  // namespace

int vvrix_intra_dc_value(int log2_width, int log2_height, const uint8_t* top, const uint8_t* left) {
    int sum = 0;
    // Only the longer side counts, and both for a square, so the number of samples is a power of
    // two and a shift divides: 8x4 sums 8 samples with shift 3, 8x8 sums 16 with shift 4.
    if (log2_width >= log2_height) sum = std::accumulate(top + 1, top + 1 + (1 << log2_width), sum);
    if (log2_height >= log2_width) sum = std::accumulate(left + 1, left + 1 + (1 << log2_height), sum);
    const int shift = std::max(log2_width, log2_height) + (log2_width == log2_height);
    return (sum + (1 << (shift - 1))) >> shift;
}

// The entries go by position and must follow the order of the fields; planar and dc have the same
// type, so exchanging them would still compile.
void vvrix_dsp_intra_init(vvrix_dsp_intra* table, [[maybe_unused]] const vvrix_cpu_info* cpu) {
    *table = {filter_ref, planar, dc, angular, cclm_apply, mip_matrix, mip_upsample};
#if defined(__x86_64__)
    if (cpu->has_avx2) vvrix_dsp_intra_init_avx2(table);
#endif
}
