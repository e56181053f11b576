/*
 * Parses the coefficients of one transform block from the CABAC stream and scales them.
 * decode_block works on a copy of the engine and writes it back at the end, while the contexts
 * adapt in place. RegularResidual walks the coefficient groups backwards from the last
 * coefficient, SkipResidual forwards from the first. Both draw on a budget of context-coded bins
 * that has to last for the whole block; levels it does not reach are read in bypass mode. The
 * values lie in memory from the CTU's store, by columns for a transform and by rows without one.
 */
#include "codec/vvc/ctu/residual_coding.h"

#include "codec/vvc/dsp/sample.h"

// All of the parsing is inlined into the entries at the end, so that it is built for their instructions and
// keeps its copy of the engine in registers.
#define ALWAYS_INLINE [[gnu::always_inline]] inline

namespace {

// Of a side of 64, only the first 32 columns or rows can have coefficients.
constexpr int kMaxCodedLog2Size = 5;
constexpr int kGroupCapacity = 16;
constexpr int kBinsPerCoefficient = 4;  // the most that the first pass takes of the budget

// By the logarithms of width and height.
constexpr auto kScans = [] {
    // One table serves both for the groups within a block, up to 8x8 of them, and for the
    // positions within a group, up to 16 in a line. Shapes with more than 64 places stay empty.
    std::array<std::array<vvrix_scan, 5>, 5> scans = {};
    for (int log2_width = 0; log2_width < 5; ++log2_width)
        for (int log2_height = 0; log2_height < 5 && log2_width + log2_height <= 6; ++log2_height) {
            vvrix_scan& scan = scans[log2_width][log2_height];
            const int width = 1 << log2_width, height = 1 << log2_height;
            int count = 0;
            // A diagonal runs from its lower left end to its upper right. In a 4x4 scan the first
            // places (x, y) are (0, 0), (0, 1), (1, 0), (0, 2), (1, 1) and (2, 0). places leads
            // from order to position, index back from the raster position to the order.
            for (int diagonal = 0; diagonal < width + height - 1; ++diagonal)
                for (int x = 0, y = diagonal; y >= 0; ++x, --y) {
                    if (x >= width || y >= height) continue;
                    scan.index[y * width + x] = count;
                    scan.places[count++] = {uint8_t(x), uint8_t(y)};
                }
        }
    return scans;
}();

// levelScale << (qP / 6). Blocks whose size is an odd power of two look three entries further.
constexpr auto kLevelScales = [] {
    // Three entries further is a factor of about the square root of two, as 57 is to 40. The
    // highest index is the largest QP plus 1 for dependent quantisation plus 3 for an odd size,
    // hence the 5 extra entries.
    constexpr int kFirst[] = {40, 45, 51, 57, 64, 72};
    std::array<int, VVRIX_MAX_QP + 5> scales = {};
    for (size_t qp = 0; qp < scales.size(); ++qp) scales[qp] = kFirst[qp % 6] << (qp / 6);
    return scales;
}();

// How the coded part of a block is divided into coefficient groups.
struct Groups {
    ALWAYS_INLINE Groups(int log2_block_width, int log2_block_height) {
        // Groups are 4x4, or 2x2 when a side is below 4. A narrow block with 16 or more
        // coefficients gets groups of 16 in its own shape instead: 2x8 for 2x8, 8x2 for 32x2, 16x1
        // for 32x1. A block with a side of 1 needs at least 16 samples, or the number of groups
        // along that side would have a negative logarithm.
        log2_width = log2_height = std::min(log2_block_width, log2_block_height) < 2 ? 1 : 2;
        if (log2_width == 1 && log2_block_width + log2_block_height > 3) {
            log2_width = log2_block_width < 2 ? log2_block_width : 4 - log2_block_height;
            log2_height = 4 - log2_width;
        }
        log2_columns = log2_block_width - log2_width;
        log2_rows = log2_block_height - log2_height;
    }

    int size() const { return 1 << (log2_width + log2_height); }
    const vvrix_scan& order() const { return kScans[log2_columns][log2_rows]; }
    const vvrix_scan& inner_order() const { return kScans[log2_width][log2_height]; }

    int log2_width, log2_height, log2_columns, log2_rows;
};

ALWAYS_INLINE int bin_budget(int log2_width, int log2_height) {
    // Seven bins for four coefficients: a 4x4 block may spend 28.
    return (7 << (log2_width + log2_height)) >> 2;
}

// Which groups are coded, with a frame of groups that are not.
struct CodedGroups {
    // The frame lets the parsers ask for a neighbour at -1 or 8 without a check. It allows for 8
    // groups each way, thus for sides of up to 32 in groups of 4.
    bool& at(int x, int y) { return flags[y + 1][x + 1]; }
    bool flags[10][10] = {};
};

// What context selection needs to know at one position (H.266 9.3.4.2.8 and 9.3.3.2).
struct Template {
    static constexpr int kCountUnit = 32;
    // With the base level of 4, a single neighbour at this cap gives 63 - 5 * 4 = 43, already
    // above the last threshold of 28 in rice_parameter.
    static constexpr int kMaxLevel = 63;  // no larger one changes a Rice parameter

    // A level is at most 5 after the first pass, so five neighbours sum to at most 25, below the
    // unit of 32, and the largest value, 5 * 32 + 25 = 185, fits the byte.
    uint8_t first_pass;  // of the five neighbours: the sum of their levels, and their count in kCountUnit
    uint8_t level;       // its own
};

// The context offsets by Template::first_pass, and by the position's diagonal.
struct ContextOffsets {
    uint8_t significance, level;
};
constexpr auto kOffsetsByTemplate = [] {
    std::array<ContextOffsets, 6 * Template::kCountUnit> offsets = {};
    for (int i = 0; i < int(offsets.size()); ++i) {
        const int sum = i % Template::kCountUnit, count = i / Template::kCountUnit;
        // Neighbours with levels 1 and 3 are stored as 2 * 32 + 4 = 68: sum 4 and count 2. That
        // gives significance offset 2 and level offset 3 * 2 = 6, in steps of three because a
        // level uses three contexts in a row.
        offsets[i] = {uint8_t(std::min((sum + 1) >> 1, 3)), uint8_t(3 * std::clamp(sum - count, 0, 4))};
    }
    return offsets;
}();
constexpr auto kContextsByDiagonal = [] {
    // A level has three contexts for its three flags. The first level is that of the last position.
    constexpr int kSignificancesInSet = 4, kLevelsInSet = 5, kContextsOfLevel = 3;
    const auto of_sets = [](int significances, int significance_set, int levels, int level_set) {
        return ContextOffsets{uint8_t(significances + kSignificancesInSet * significance_set),
                              uint8_t(levels + kContextsOfLevel * (1 + kLevelsInSet * level_set))};
    };
    std::array<std::array<ContextOffsets, 64>, 2> contexts = {};
    // x + y is at most 31 + 31 = 62 in the coded part of a block.
    for (int d = 0; d < 64; ++d) {
        // The nearer to the DC coefficient, the later the set of contexts.
        contexts[0][d] = of_sets(kCtxSigLuma, (d < 2) + (d < 5), kCtxLevelLuma, (d < 1) + (d < 3) + (d < 10));
        contexts[1][d] = of_sets(kCtxSigChroma, d < 2, kCtxLevelChroma, d < 1);
    }
    return contexts;
}();

ALWAYS_INLINE int decode_last_prefix(vvrix_cabac_engine& engine, vvrix_cabac_context* contexts,
                                     bool is_chroma, int log2_size, int log2_coded_size) {
    // The offset and the shift follow the full size of the block, while the length of the prefix
    // follows the coded part. A side of 64 thus starts at context 15 with a shift of 1 and reads
    // at most 9 bins. A side of 1 reads none, as its limit is -1.
    constexpr uint8_t kLumaOffsets[] = {0, 0, 0, 3, 6, 10, 15};
    constexpr int kChromaOffset = 20;
    contexts += is_chroma ? kChromaOffset : kLumaOffsets[log2_size];
    const int shift = is_chroma ? std::min(1 << log2_size >> 3, 2) : (log2_size + 1) >> 2;
    int prefix = 0;
    while (prefix < 2 * log2_coded_size - 1 && engine.decode(contexts[prefix >> shift])) ++prefix;
    return prefix;
}

ALWAYS_INLINE int decode_last_suffix(vvrix_cabac_engine& engine, int prefix) {
    // Prefixes up to 3 are the position itself; each later one stands for a range. Prefix 7 has 2
    // more bits and covers (2 + 1) << 2 = 12 to 15.
    if (prefix <= 3) return prefix;
    const int bits = (prefix >> 1) - 1;
    return ((2 + (prefix & 1)) << bits) + engine.decode_bypass_bits(bits);
}

// The levels of one group that are not 0, in coding order.
struct GroupLevels {
    int count = 0;
    // Levels are pushed in at the low end, so the first in coding order has the highest bit and
    // the last has bit 0.
    uint32_t halved = 0;  // bit count - 1 - i: level i belongs to the second quantiser
    uint32_t open = 0;    // likewise: a remainder follows
};
struct Level {
    int position, value;
};

template <bool DependentQuantisation>
class RegularResidual {
public:
    ALWAYS_INLINE RegularResidual(vvrix_cabac_engine& engine, vvrix_cabac_context* contexts,
                                  const vvrix_residual_params& params)
        : mEngine(engine),
          mContexts(contexts),
          mParams(params),
          mLog2Width(coded_size(params.log2_width)),
          mLog2Height(coded_size(params.log2_height)),
          mGroups(mLog2Width, mLog2Height),
          mBudget(bin_budget(mLog2Width, mLog2Height)) {}

    ALWAYS_INLINE vvrix_transform_block decode(vvrix_ctu_blocks& store, vvrix_coefficient_spread& spread) {
        const bool chroma = mParams.is_chroma;
        const int prefix_x =
            decode_last_prefix(mEngine, mContexts + kCtxLastX, chroma, mParams.log2_width, mLog2Width);
        const int prefix_y =
            decode_last_prefix(mEngine, mContexts + kCtxLastY, chroma, mParams.log2_height, mLog2Height);
        // Both prefixes precede both suffixes in the stream, so these four reads cannot be
        // reordered.
        const int last_x = decode_last_suffix(mEngine, prefix_x);
        const int last_y = decode_last_suffix(mEngine, prefix_y);
        const int group_x = last_x >> mGroups.log2_width, group_y = last_y >> mGroups.log2_height;
        const int last_group = mGroups.order().index[(group_y << mGroups.log2_columns) + group_x];
        const int inner_x = last_x - (group_x << mGroups.log2_width);
        const int inner_y = last_y - (group_y << mGroups.log2_height);
        const int last_position = mGroups.inner_order().index[(inner_y << mGroups.log2_width) + inner_x];
        note_last_position(last_group, last_position, spread);

        // No group lies on a later diagonal than the last one.
        const int width = std::min(1 << mLog2Width, (group_x + group_y + 1) << mGroups.log2_width);
        const int height = std::min(1 << mLog2Height, (group_x + group_y + 1) << mGroups.log2_height);
        // The block is framed by two rows above, two below and two columns, so updates and lookups
        // across its edge need no check. The 16 extra entries take what clear writes beyond the
        // count.
        alignas(32) Template templates[(32 + 2) * (32 + 4) + 16];
        mTemplateStride = width + 2;
        clear(templates, mTemplateStride * (height + 4));
        mTemplates = templates + 2 * mTemplateStride;
        prepare_output(store, width, height);

        CodedGroups coded;
        for (int group = last_group; group >= 0; --group) {
            const auto [x, y] = mGroups.order().places[group];
            // The last group and the first have no flag and are taken as coded, though the first
            // may turn out to hold zeros. decode_group has to know this, since in a flagged group
            // the final level can be inferred.
            const bool flagged = group > 0 && group < last_group;
            const int context =
                (chroma ? kCtxSbCodedChroma : kCtxSbCodedLuma) + (coded.at(x + 1, y) | coded.at(x, y + 1));
            if (flagged && !mEngine.decode(mContexts[context])) continue;
            coded.at(x, y) = true;
            // Groups are 4x4 where an index above 3 occurs, so this one lies outside the first 16
            // columns or rows.
            if (!chroma && (x | y) > 3) spread.forbids_mts = true;
            decode_group(x << mGroups.log2_width, y << mGroups.log2_height,
                         group == last_group ? last_position : mGroups.size() - 1, group == last_group,
                         flagged);
        }
        return {mValues, uint8_t(height), uint8_t(mMaxX + 1), uint8_t(mMaxY + 1), false};
    }

private:
    ALWAYS_INLINE int coded_size(int log2_size) const {
        return std::min(log2_size, mParams.halves_32 ? kMaxCodedLog2Size - 1 : kMaxCodedLog2Size);
    }

    // In pieces of 32 bytes, which is quicker than a call for the small sizes that are common.
    template <typename T>
    ALWAYS_INLINE static void clear(T* items, int count) {
        // The count is rounded up to whole pieces of 32 bytes, so the memory has to have room
        // beyond the last item.
        for (int i = 0; i < count; i += 32 / sizeof(T)) {
            std::memset(items + i, 0, 32);
            asm("");  // keeps the loop from becoming a call again
        }
    }

    ALWAYS_INLINE void note_last_position(int group, int position, vvrix_coefficient_spread& spread) const {
        // A lone DC coefficient does not count: MTS needs a last position beyond it.
        if (!mParams.is_chroma && group + position > 0) spread.allows_mts = true;
        if (mParams.log2_width < 2 || mParams.log2_height < 2) return;
        const bool has_eight_inputs = mParams.log2_width == mParams.log2_height && mParams.log2_width <= 3;
        spread.allows_lfnst |= position > 0;
        // LFNST reads the first group alone, and in 4x4 and 8x8 blocks just its first 8 places, as
        // invert_lfnst does. A later last position therefore rules it out.
        spread.forbids_lfnst |= group > 0 || (has_eight_inputs && position > 7);
    }

    // Levels are scaled doubled, as dependent quantisation has half steps. Those of a block that skips the
    // transform are left as they are, row by row.
    ALWAYS_INLINE void prepare_output(vvrix_ctu_blocks& store, int width, int height) {
        const int log2_size = mParams.log2_width + mParams.log2_height;
        const bool plain = mParams.skips_transform;
        // A block without a transform is taken at its full size, because scale_skipped_block goes
        // over the whole of it; a transform needs just the part that can have levels.
        const int count = plain ? 1 << log2_size : width * height;
        mValues = store.take_values(count);
        clear(mValues, count);
        mStepX = plain ? 1 : height;
        mStepY = plain ? 1 << mParams.log2_width : 1;
        mScale = plain ? 1 : kLevelScales[mParams.qp + DependentQuantisation + 3 * (log2_size & 1)];
        // For a plain block store_levels computes (2 * level + 1) >> 1, which gives the level
        // back. Otherwise the shift grows by one for every fourfold block area.
        mShift = plain ? 1 : (log2_size + 1) >> 1;
    }

    ALWAYS_INLINE void advance_state(int level) {
        // Read two bits at a time from the low end, for even and odd levels: state 0 leads to 0 or
        // 2, state 1 to 2 or 0, state 2 to 1 or 3, and state 3 to 3 or 1.
        constexpr int kTransitions = 0x7D28;  // 2 bits for each state and parity
        if (DependentQuantisation) mState = kTransitions >> (4 * mState + 2 * (level & 1)) & 3;
    }

    ALWAYS_INLINE int rice_parameter(const Template* at, int base_level) const {
        const Template* below = at + mTemplateStride;
        // The neighbours to the right and below are complete by now, as the scan runs backwards.
        // For a remainder, base_level takes off what the first pass has already told of the five.
        const int sum = at[1].level + at[2].level + below[0].level + below[1].level +
                        below[mTemplateStride].level - 5 * base_level;
        return (sum >= 7) + (sum >= 14) + (sum >= 28);
    }

    ALWAYS_INLINE void decode_group(int x0, int y0, int position, bool is_last, bool is_flagged) {
        const vvrix_scan::Place* places = mGroups.inner_order().places;
        const ContextOffsets* by_diagonal = kContextsByDiagonal[mParams.is_chroma].data();
        // States 2 and 3 have significance contexts of their own; a byte for each state.
        const uint32_t sets_by_state = (mParams.is_chroma ? 8 : 12) * 0x02010000;
        Level levels[kGroupCapacity];
        GroupLevels group;
        const auto add_level = [&](int value, bool open) {
            levels[group.count++] = {position, value};
            group.halved = 2 * group.halved + (mState >> 1);
            group.open = 2 * group.open + open;
        };

        // The next position is located before the bins of this one are known, and not after a branch on
        // them has been mispredicted.
        const auto locate = [&](int at) {
            const int x = x0 + places[at].x, y = y0 + places[at].y;
            return std::pair(mTemplates + y * mTemplateStride + x, by_diagonal[x + y]);
        };
        // The test covers the worst case of four bins, so the budget cannot run out within a
        // coefficient. It does not grow again, so once this loop stops for lack of budget, later
        // groups skip it.
        for (auto next = locate(position); position >= 0 && mBudget >= kBinsPerCoefficient; --position) {
            const auto [at, base] = next;
            next = locate(std::max(position - 1, 0));
            const ContextOffsets offsets = kOffsetsByTemplate[at->first_pass];
            int level_context = base.level + offsets.level;
            // The last position is known to be significant, so no bin is read for it, and its
            // level has a context of its own.
            if (is_last) [[unlikely]] {
                is_last = false;
                level_context = mParams.is_chroma ? kCtxLevelChroma : kCtxLevelLuma;
            } else if (position > 0 || group.count > 0 || !is_flagged) [[likely]] {
                --mBudget;
                const int set = sets_by_state >> 8 * mState & 0xFF;
                if (!mEngine.decode(mContexts[base.significance + offsets.significance + set])) {
                    advance_state(0);
                    continue;
                }
            }
            int level = 1;
            --mBudget;
            if (mEngine.decode(mContexts[level_context])) {
                mBudget -= 2;
                // Parity adds 1 and the flag for larger levels adds 2, so a level ends between 2
                // and 5, and from 4 on a remainder follows. Remainders are even, so the parity
                // that moves the state is final here.
                level = 2 + mEngine.decode(mContexts[level_context + 1]);
                level += 2 * mEngine.decode(mContexts[level_context + 2]);
            }
            add_level(level, level >= 4);
            advance_state(level);
            at->level = level;
            // These are the positions that have this one among their five neighbours. Those
            // outside the block fall into the frame.
            for (const int back : {1, 2, mTemplateStride, mTemplateStride + 1, 2 * mTemplateStride})
                at[-back].first_pass += Template::kCountUnit + level;
        }

        // The highest bit goes first, which is coding order. The order matters, since a completed
        // level enters the Rice parameter of those after it.
        while (group.open) {
            const int bit = vvrix_log2(group.open);
            group.open ^= 1 << bit;
            Level& level = levels[group.count - 1 - bit];
            Template* at = locate(level.position).first;
            level.value += 2 * mEngine.decode_coeff_remainder(rice_parameter(at, 4));
            at->level = std::min(level.value, Template::kMaxLevel);
        }

        for (; position >= 0; --position) {
            Template* at = locate(position).first;
            // The code for zero sits among those for small levels, so the codes below it move up
            // by one. With rice 0 and state 0 or 1, zero is 1: code 0 means level 1, code 1 means
            // 0, and code 2 means 2.
            const int rice = rice_parameter(at, 0), zero = (mState < 2 ? 1 : 2) << rice;
            const int code = mEngine.decode_coeff_remainder(rice);
            const int level = code == zero ? 0 : code + (code < zero);
            if (level) add_level(level, false);
            advance_state(level);
            at->level = std::min(level, Template::kMaxLevel);
        }
        if (group.count) store_levels(x0, y0, levels, group);
    }

    ALWAYS_INLINE void store_levels(int x0, int y0, const Level* levels, const GroupLevels& group) {
        const int count = group.count;
        // Sign hiding needs more than three positions between the first and the last level, which
        // also ensures at least two levels. The sign bit of the last one in coding order is then
        // left out of the stream.
        const bool hidden = !DependentQuantisation && mParams.sign_hiding &&
                            levels[0].position - levels[count - 1].position > 3;
        uint32_t signs = mEngine.decode_bypass_bits(count - hidden) << hidden;
        // The hidden bit starts at 0 and ends as the parity of the sum: levels 2 and 1 make 3, so
        // the last level is negative.
        if (hidden)
            for (int i = 0; i < count; ++i) signs ^= levels[i].value & 1;
        uint32_t halved = group.halved;
        for (int i = count - 1; i >= 0; --i, signs >>= 1, halved >>= 1) {
            const Level& level = levels[i];
            const auto [inner_x, inner_y] = mGroups.inner_order().places[level.position];
            const int x = x0 + inner_x, y = y0 + inner_y;
            // XOR and subtraction negate the value if negative is -1 and keep it if 0. A level of
            // 3 from the second quantiser gives 2 * 3 - 1 = 5 half steps, or -5 with its sign set.
            // The product is 64 bits wide because remainders can be large.
            const int negative = -int(signs & 1), doubled = 2 * level.value - int(halved & 1);
            const int64_t scaled = int64_t{(doubled ^ negative) - negative} * mScale;
            mValues[x * mStepX + y * mStepY] = vvrix_saturate((scaled + (1 << (mShift - 1))) >> mShift);
            mMaxX = std::max(mMaxX, x);
            mMaxY = std::max(mMaxY, y);
        }
    }

    vvrix_cabac_engine& mEngine;
    vvrix_cabac_context* const mContexts;
    const vvrix_residual_params& mParams;
    // Members are initialised in the order of declaration, and mGroups and mBudget are computed
    // from these two, so they have to stay behind them.
    const int mLog2Width, mLog2Height;  // of the part that can have coefficients
    const Groups mGroups;
    int mBudget;     // of context-coded bins
    int mState = 0;  // of dependent quantisation

    Template* mTemplates = nullptr;  // two rows before and after the block's, and two columns between them
    int mTemplateStride = 0;

    int16_t* mValues = nullptr;
    int mStepX = 0, mStepY = 0, mScale = 0, mShift = 0;
    int mMaxX = 0, mMaxY = 0;
};

// Reads the levels of a block that skips the transform, row by row.
class SkipResidual {
public:
    ALWAYS_INLINE SkipResidual(vvrix_cabac_engine& engine, vvrix_cabac_context* contexts,
                               const vvrix_residual_params& params, int16_t* levels)
        : mEngine(engine),
          mContexts(contexts),
          mGroups(params.log2_width, params.log2_height),
          mWidth(1 << params.log2_width),
          mBdpcm(params.bdpcm != kNoDirection),
          mBudget(bin_budget(params.log2_width, params.log2_height)),
          mLevels(levels) {}

    ALWAYS_INLINE void decode() {
        CodedGroups coded;
        bool any = false;
        const int last = (1 << (mGroups.log2_columns + mGroups.log2_rows)) - 1;
        for (int group = 0; group <= last; ++group) {
            const auto [x, y] = mGroups.order().places[group];
            const int context = kCtxTsSbCoded + coded.at(x - 1, y) + coded.at(x, y - 1);
            // If no earlier group was coded, the last one must be, and its flag is absent.
            if ((group < last || any) && !mEngine.decode(mContexts[context])) continue;
            any = coded.at(x, y) = true;
            mX0 = x << mGroups.log2_width;
            mY0 = y << mGroups.log2_height;
            // The three passes follow each other within a group. The second may stop before or
            // after the point where the first did, and the remainders depend on both ends.
            const int first_pass_end = decode_first_pass();
            decode_remainders(first_pass_end, decode_second_pass());
        }
    }

private:
    struct Place {
        int16_t& level;
        int left, above;
    };

    ALWAYS_INLINE Place place(int position) const {
        const vvrix_scan::Place inner = mGroups.inner_order().places[position];
        const int x = mX0 + inner.x, y = mY0 + inner.y;
        // The scan runs forwards, so the left and upper neighbours have been visited. Outside the
        // block they count as 0.
        int16_t* at = mLevels + y * mWidth + x;
        return {*at, x > 0 ? at[-1] : 0, y > 0 ? at[-mWidth] : 0};
    }

    ALWAYS_INLINE int decode_flag(int context) {
        --mBudget;
        return mEngine.decode(mContexts[context]);
    }

    // Each pass returns the first position that it has not reached.
    ALWAYS_INLINE int decode_first_pass() {
        bool any = false;
        int position = 0;
        for (; position < mGroups.size() && mBudget >= kBinsPerCoefficient; ++position) {
            const auto [level, left, above] = place(position);
            const int neighbours = (left != 0) + (above != 0);
            // When nothing before it in the group was significant, the last position must be, and
            // no bin is read.
            if ((any || position < mGroups.size() - 1) && !decode_flag(kCtxTsSig + neighbours)) continue;
            any = true;
            const int signs = (left > 0) - (left < 0) + (above > 0) - (above < 0);
            // 0 if the neighbours' signs cancel out or both are 0, 1 if positive prevails, 2 if
            // negative does.
            const int by_signs = (signs > 0) + 2 * (signs < 0);
            const bool negative = decode_flag(kCtxTsSign + (mBdpcm ? 3 : 0) + by_signs);
            const int value =
                decode_flag(kCtxTsGreater1 + (mBdpcm ? 3 : neighbours)) ? 2 + decode_flag(kCtxTsParity) : 1;
            level = negative ? -value : value;
        }
        return position;
    }

    ALWAYS_INLINE int decode_second_pass() {
        int position = 0;
        for (; position < mGroups.size() && mBudget >= kBinsPerCoefficient; ++position) {
            int16_t& level = place(position).level;
            if (std::abs(level) < 2) continue;
            // Up to four flags add 2 each and so keep the parity: from 3, four of them lead to 11.
            for (int j = 0; j < 4 && decode_flag(kCtxTsGreaterX + j); ++j) level += level < 0 ? -2 : 2;
        }
        return position;
    }

    ALWAYS_INLINE void decode_remainders(int first_pass_end, int second_pass_end) {
        constexpr int kRice = 1;
        for (int position = 0; position < first_pass_end; ++position) {
            const auto [level, left, above] = place(position);
            int value = std::abs(level);
            // 10 is reached just when the four flags of the second pass were set, as 3 + 3 * 2 is
            // 9. Where that pass did not come, a 2 or 3 is still open.
            if (value >= (position < second_pass_end ? 10 : 2))
                value += 2 * mEngine.decode_coeff_remainder(kRice);
            const int predicted = mBdpcm ? 0 : std::max(std::abs(left), std::abs(above));
            // Code 1 stands for the larger neighbour, and the values up to it move down by one.
            // With predicted = 5, code 1 gives 5, codes 2 to 5 give 1 to 4, and 6 stays 6. The
            // neighbours must be final, which the order of positions ensures.
            if (value > 0 && value <= predicted) value = value == 1 ? predicted : value - 1;
            level = vvrix_saturate(level < 0 ? -value : value);
        }
        // Positions beyond the first pass have no prediction, and their sign is a bypass bin that
        // follows only a value other than 0.
        for (int position = first_pass_end; position < mGroups.size(); ++position) {
            const int value = mEngine.decode_coeff_remainder(kRice);
            place(position).level = vvrix_saturate(value && mEngine.decode_bypass() ? -value : value);
        }
    }

    vvrix_cabac_engine& mEngine;
    vvrix_cabac_context* const mContexts;
    const Groups mGroups;
    const int mWidth;
    const bool mBdpcm;
    int mBudget;
    int16_t* const mLevels;
    int mX0 = 0, mY0 = 0;  // of the current group
};

// Turns the levels of a block that skips the transform into its residual.
vvrix_transform_block scale_skipped_block(int16_t* values, const vvrix_residual_params& params) {
    const int width = 1 << params.log2_width, height = 1 << params.log2_height, count = width * height;
    // With BDPCM the levels are differences, so they are summed before scaling: a row of 1, 0, 2
    // becomes 1, 1, 3 in the horizontal case. The vertical one starts at the second row, since the
    // first has nothing above it.
    if (params.bdpcm == kVertical)
        for (int i = width; i < count; ++i) values[i] = vvrix_saturate(values[i] + values[i - width]);
    if (params.bdpcm == kHorizontal)
        for (int i = 0; i < count; ++i)
            if (i & (width - 1)) values[i] = vvrix_saturate(values[i] + values[i - 1]);
    const int scale = kLevelScales[params.qp];  // below 1 << 16, so the products fit
    for (int i = 0; i < count; ++i) values[i] = vvrix_saturate((values[i] * scale + 32) >> 6);
    return {values, uint8_t(width), uint8_t(width), uint8_t(height), true};
}

ALWAYS_INLINE vvrix_transform_block decode_block(vvrix_cabac_decoder& cabac,
                                                 const vvrix_residual_params& params, vvrix_ctu_blocks& store,
                                                 vvrix_coefficient_spread& spread) {
    vvrix_cabac_engine engine = cabac;
    vvrix_cabac_context* contexts = cabac.contexts.data();
    vvrix_transform_block block = {};
    // Without the special syntax a skipped block goes through the regular parser, which then
    // leaves plain levels in rows for scale_skipped_block.
    if (params.skips_transform && params.has_ts_syntax) {
        const int count = 1 << (params.log2_width + params.log2_height);
        block.values = store.take_values(count);
        std::fill_n(block.values, count, 0);
        SkipResidual(engine, contexts, params, block.values).decode();
    } else if (params.dependent_quantisation) {
        block = RegularResidual<true>(engine, contexts, params).decode(store, spread);
    } else {
        block = RegularResidual<false>(engine, contexts, params).decode(store, spread);
    }
    // Everything parsed after this block continues from here; without the write-back its bins
    // would be read again.
    static_cast<vvrix_cabac_engine&>(cabac) = engine;
    return params.skips_transform ? scale_skipped_block(block.values, params) : block;
}

vvrix_transform_block residual_coding(vvrix_cabac_decoder& cabac, const vvrix_residual_params& params,
                                      vvrix_ctu_blocks& store, vvrix_coefficient_spread& spread) {
    return decode_block(cabac, params, store, spread);
}

#if defined(__x86_64__)
[[gnu::target("bmi2,lzcnt")]] vvrix_transform_block residual_coding_bmi2(vvrix_cabac_decoder& cabac,
                                                                         const vvrix_residual_params& params,
                                                                         vvrix_ctu_blocks& store,
                                                                         vvrix_coefficient_spread& spread) {
    return decode_block(cabac, params, store, spread);
}
#endif

}  // namespace

// Bound at compile time, so it can be used during static initialisation as well.
constinit const vvrix_scan& vvrix_scan_4x4 = kScans[2][2];

vvrix_residual_coding_fn* vvrix_choose_residual_coding([[maybe_unused]] bool has_avx2) {
#if defined(__x86_64__)
    // The chosen entry is built with BMI2 and LZCNT instructions, so the flag may be true only on
    // a processor that has these too.
    if (has_avx2) return residual_coding_bmi2;
#endif
    return residual_coding;
}
