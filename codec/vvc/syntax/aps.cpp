/*
 * Reads the payload of ALF and LMCS parameter sets and turns it at once into the filters and
 * tables that decoding uses. Both entry points pass one reader through their helpers in bitstream
 * order, so a read that is moved or left out shifts what follows. The helpers don't stop at a bad
 * value: the reader's result is asked for only at the end, in finish_aps.
 */
#include "codec/vvc/syntax/aps.h"

#include <algorithm>
#include <iterator>

#include "codec/vvc/syntax/reader.h"

namespace {

// adaptation_parameter_set_rbsp() behind its data. Extension data is for later editions.
int finish_aps(vvrix_syntax_reader* reader) {
    return reader->flag() ? reader->result() : reader->finish("aps");
}

// The sign bit exists only behind a magnitude other than 0: 5 and a set flag give -5, while 0
// reads nothing more.
int with_sign(int magnitude, vvrix_syntax_reader* reader) {
    return magnitude != 0 && reader->flag() ? -magnitude : magnitude;
}

// --- alf_data() (H.266 7.3.2.18)

void decode_coefficients(vvrix_alf_filter* filter, int taps, const char* name, vvrix_syntax_reader* reader) {
    for (int k = 0; k < taps; ++k) {
        // A magnitude of 128 is let through for the sake of -128; without the sign it is 128,
        // which the check against INT8_MAX catches.
        const int coefficient = with_sign(reader->ue_up_to(name, -INT8_MIN), reader);
        filter->coeff[k] = static_cast<int8_t>(reader->checked(name, coefficient, INT8_MIN, INT8_MAX));
    }
}

// Without clipping no bits are read and each tap gets VVRIX_ALF_NO_CLIP. Otherwise 2 bits pick the
// bound, so 2 means 8.
void decode_clips(vvrix_alf_filter* filter, int taps, bool is_clipped, vvrix_syntax_reader* reader) {
    constexpr uint8_t kClips[4] = {VVRIX_ALF_NO_CLIP, 32, 8, 2};
    for (int k = 0; k < taps; ++k) filter->clip[k] = kClips[is_clipped ? reader->u(2) : 0];
}

void decode_luma_filters(vvrix_alf_luma_filters* set, vvrix_syntax_reader* reader) {
    const bool is_clipped = reader->flag();
    const int count = reader->ue_up_to("alf_luma_num_filters_signalled_minus1", VVRIX_ALF_CLASSES - 1) + 1;
    uint8_t filter_of_class[VVRIX_ALF_CLASSES];
    // Each class names the filter it uses. Only the first count filters are decoded, so the index
    // is held below count.
    for (uint8_t& index : filter_of_class)
        index = reader->checked("alf_luma_coeff_delta_idx", reader->index_among(count), 0, count - 1);
    vvrix_alf_filter filters[VVRIX_ALF_CLASSES] = {};
    // The coefficients of all filters come before the first clip, so these two loops can't be
    // merged. For chroma the two alternate filter by filter.
    for (int i = 0; i < count; ++i)
        decode_coefficients(&filters[i], VVRIX_ALF_LUMA_TAPS, "alf_luma_coeff", reader);
    for (int i = 0; i < count; ++i) decode_clips(&filters[i], VVRIX_ALF_LUMA_TAPS, is_clipped, reader);
    vvrix_alf_prepare_luma(set, filters, filter_of_class);
}

void decode_chroma_filters(vvrix_alf_aps* aps, vvrix_syntax_reader* reader) {
    const bool is_clipped = reader->flag();
    aps->alf_chroma_num_alt_filters =
        reader->ue_between("alf_chroma_num_alt_filters", 1, std::size(aps->chroma));
    for (int i = 0; i < aps->alf_chroma_num_alt_filters; ++i) {
        vvrix_alf_chroma_filter& chroma = aps->chroma[i];
        decode_coefficients(&chroma.filter, VVRIX_ALF_CHROMA_TAPS, "alf_chroma_coeff", reader);
        decode_clips(&chroma.filter, VVRIX_ALF_CHROMA_TAPS, is_clipped, reader);
        vvrix_alf_prepare_chroma(&chroma);
    }
}

// The magnitudes are 0 and the powers of two up to 64.
int decode_cc_filters(vvrix_alf_cc_filter (&filters)[4], vvrix_syntax_reader* reader) {
    const int count = reader->ue_between("alf_cc_cx_filters_signalled", 1, std::size(filters));
    // The shifts work from left to right: codes 0, 1, 4 and 7 give 0, 1, 8 and 64.
    for (int i = 0; i < count; ++i)
        for (int8_t& coefficient : filters[i].coeff) coefficient = with_sign(1 << reader->u(3) >> 1, reader);
    return count;
}

// --- lmcs_data() (H.266 7.3.2.19)

constexpr int kBins = 16, kOrgCW = 256 / kBins, kScaleShift = 11, kUnitScale = 1 << kScaleShift;

// How many mapped values each bin of 16 luma values gets. Bins outside min_bin to max_bin have 0.
struct lmcs_codewords {
    int min_bin, max_bin;
    int count[kBins];  // lmcsCW
    int chroma_delta;  // lmcsDeltaCrs
};

// Scales in fixed point with 11 fraction bits, rounds to nearest and clamps to 8 bits. The clamp
// is needed because the pivots can reach 256 and more.
uint8_t scale_sample(int base, int distance, int scale) {
    return static_cast<uint8_t>(
        std::clamp(base + ((distance * scale + kUnitScale / 2) >> kScaleShift), 0, 255));
}

// Pivots are the running sums of the counts, the mapped value at which each bin starts. In a bin
// with 32 codewords the forward scale is 4096, so a sample 5 into it lands 10 behind the pivot;
// the inverse scale is 1024, and so is the chroma scale with a delta of 0.
void derive_lmcs_tables(vvrix_lmcs_model* model, const lmcs_codewords& words) {
    int pivot[kBins + 1] = {};
    for (int i = 0; i < kBins; ++i) pivot[i + 1] = pivot[i] + words.count[i];
    int mapped_bin = words.min_bin;  // H.266 8.8.2.3
    for (int sample = 0; sample < 256; ++sample) {
        const int bin = sample / kOrgCW;
        model->forward[sample] =
            scale_sample(pivot[bin], sample % kOrgCW, words.count[bin] * kUnitScale / kOrgCW);

        // Samples rise, so the bin only moves forward, and empty bins are passed over. Behind the
        // last used bin it stops at one with no codewords, where the inverse is constant and
        // chroma is unscaled. The bound of kBins - 1 keeps the index inside count.
        while (mapped_bin <= words.max_bin && mapped_bin < kBins - 1 && sample >= pivot[mapped_bin + 1])
            ++mapped_bin;
        const int count = words.count[mapped_bin];
        const int inverse_scale = count > 0 ? kOrgCW * kUnitScale / count : 0;
        model->inverse[sample] = scale_sample(mapped_bin * kOrgCW, sample - pivot[mapped_bin], inverse_scale);
        // The delta can be as low as -7, so a count of 1 would give a negative divisor; 2 is the
        // least allowed, which caps the scale at 16384.
        model->chroma_scale[sample] =
            count > 0 ? kOrgCW * kUnitScale / std::max(count + words.chroma_delta, 2) : kUnitScale;
    }
}

}  // namespace

int vvrix_decode_alf_aps(vvrix_alf_aps* aps, bool chroma_present, vvrix_syntax_reader* reader) {
    aps->alf_luma_filter_signal_flag = reader->flag();
    const bool has_chroma = chroma_present && reader->flag();
    // Braces evaluate from left to right, so the Cb flag is read before the one for Cr. Without
    // chroma neither is read.
    const bool has_cc[2] = {chroma_present && reader->flag(), chroma_present && reader->flag()};
    if (aps->alf_luma_filter_signal_flag) decode_luma_filters(&aps->luma, reader);
    if (has_chroma) decode_chroma_filters(aps, reader);
    for (int c = 0; c < 2; ++c)
        if (has_cc[c]) aps->alf_cc_filters_signalled[c] = decode_cc_filters(aps->cc[c], reader);
    return finish_aps(reader);
}

int vvrix_decode_lmcs_aps(vvrix_lmcs_model* model, bool chroma_present, vvrix_syntax_reader* reader) {
    lmcs_codewords words = {};
    // Its limit is max_bin, which comes second in the stream, so the check has to wait.
    const uint32_t min_bin = reader->ue();
    // Coded as the distance from bin 15: a 2 means 13. The 64-bit subtraction keeps huge codes
    // negative instead of wrapping.
    words.max_bin = reader->checked("lmcs_max_bin_idx", kBins - 1 - int64_t{reader->ue()}, 0, kBins - 1);
    words.min_bin = reader->checked("lmcs_min_bin_idx", min_bin, 0, words.max_bin);
    const int precision = reader->ue_between("lmcs_delta_cw_prec", 1, 15);
    for (int i = words.min_bin; i <= words.max_bin; ++i)
        words.count[i] = kOrgCW + with_sign(reader->u(precision), reader);
    if (chroma_present) words.chroma_delta = with_sign(reader->u(3), reader);

    // The set doesn't tell its bit depth. One for more than 8 bits is no fault, so it is only marked.
    model->is_valid = std::all_of(words.count, words.count + kBins,
                                  [](int count) { return count >= 0 && count < 8 * kOrgCW; });
    // A delta of -17 makes a count of -1, for instance. Such a model gets no tables, since the
    // search for the bin needs pivots that never fall.
    if (model->is_valid) derive_lmcs_tables(model, words);
    return finish_aps(reader);
}
