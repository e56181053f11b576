// The fuzz target (libFuzzer). Its mutator works on NAL units, since hardly any change of raw bytes gets past
// the parameter sets.
#include "codec/common/fuzz/nal_fuzzer.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "codec/common/fuzz/choices.h"

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t max_size);

namespace {

using BYTES = std::vector<uint8_t>;  // of a NAL unit: header and payload without emulation prevention

constexpr size_t kChoicesSize = CHOICES::kSize;
constexpr size_t kHeaderSize = 2;

// With type_bits 6 and type_shift 1 this is 63 << 1 = 0x7E.
int type_mask() { return ((1 << kFuzzedCodec.type_bits) - 1) << kFuzzedCodec.type_shift; }
int type_of(const BYTES& unit) {
    return (unit[kFuzzedCodec.type_byte] & type_mask()) >> kFuzzedCodec.type_shift;
}

void set_type(BYTES* unit, int type) {
    uint8_t& byte = (*unit)[kFuzzedCodec.type_byte];
    byte = static_cast<uint8_t>((byte & ~type_mask()) | type << kFuzzedCodec.type_shift);
}

// Cuts the data at its start codes and drops what comes before the first. Zeros at the end of a
// unit go too, among them the leading zero of a four-byte start code.
std::vector<BYTES> split(const uint8_t* data, size_t size) {
    constexpr uint8_t kStartCode[] = {0, 0, 1}, kEscaped[] = {0, 0, 3};
    std::vector<BYTES> units;
    const uint8_t* const end = data + size;
    const uint8_t* at = std::search(data, end, kStartCode, kStartCode + 3);
    while (at != end) {
        at += 3;
        const uint8_t* const next = std::search(at, end, kStartCode, kStartCode + 3);
        BYTES& unit = units.emplace_back();
        while (at != next) {
            const uint8_t* const escape = std::search(at, next, kEscaped, kEscaped + 3);
            // Keeps the two zeros and skips the 3: 00 00 03 01 becomes 00 00 01. The search goes
            // on behind the 3, so zeros before it don't count towards the next escape.
            unit.insert(unit.end(), at, escape == next ? next : escape + 2);
            at = escape == next ? next : escape + 3;
        }
        while (!unit.empty() && unit.back() == 0) unit.pop_back();
        // Every unit that stays has a full header, which type_of and the payload subspans rely on.
        if (unit.size() < kHeaderSize) units.pop_back();
    }
    return units;
}

// Large pictures take their time and show nothing new; high and wide ones may.
bool has_large_pictures(const std::vector<BYTES>& units) {
    constexpr int kMostSamples = 1 << 17;
    return std::any_of(units.begin(), units.end(), [](const BYTES& unit) {
        return kFuzzedCodec.picture_size(type_of(unit), std::span(unit).subspan(kHeaderSize)) > kMostSamples;
    });
}

// Writes as many units as fit, and returns their size.
size_t join(const std::vector<BYTES>& units, uint8_t* data, size_t max_size) {
    BYTES stream;
    for (const BYTES& unit : units) {
        const size_t start = stream.size();
        stream.insert(stream.end(), {0, 0, 1});
        int zeros = 0;
        for (const uint8_t byte : unit) {
            // Undoes what split did: after two zeros a byte up to 3 gets a 3 in front, so 00 00 01
            // in a unit can't pass for a start code.
            if (zeros == 2 && byte <= 3) stream.push_back(3), zeros = 0;
            stream.push_back(byte);
            zeros = byte ? 0 : zeros + 1;
        }
        // A unit that doesn't fit is dropped whole, and so are those behind it.
        if (stream.size() > max_size) {
            stream.resize(start);
            break;
        }
    }
    std::copy(stream.begin(), stream.end(), data);
    return stream.size();
}

// Those from CUT on need a payload. Each stands in the table as often as it is to be chosen.
enum MUTATION { ERASE, REPEAT, SWAP, RETYPE, CUT, BYTES_CHANGE, BITS_FLIP, CODE_CHANGE };
// The first four entries follow the enum, so drawing below CUT picks just the mutations that a
// bare header allows. Of all sixteen, six are CODE_CHANGE.
constexpr MUTATION kMutations[] = {
    ERASE,     REPEAT,    SWAP,        RETYPE,      CUT,         BYTES_CHANGE, BYTES_CHANGE, BITS_FLIP,
    BITS_FLIP, BITS_FLIP, CODE_CHANGE, CODE_CHANGE, CODE_CHANGE, CODE_CHANGE,  CODE_CHANGE,  CODE_CHANGE};

class MUTATOR {
public:
    explicit MUTATOR(unsigned seed) : mRandom(seed) {}

    // From 0 to limit - 1; limit must not be 0.
    uint32_t below(size_t limit) { return static_cast<uint32_t>(mRandom() % limit); }

    // Applies one mutation. The list must not be empty, but ERASE may leave it so.
    void mutate(std::vector<BYTES>* units) {
        const size_t at = pick(*units), other = below(units->size());
        BYTES& unit = (*units)[at];
        const bool has_payload = unit.size() > kHeaderSize;
        switch (kMutations[below(has_payload ? std::size(kMutations) : size_t{CUT})]) {
            case ERASE:
                units->erase(units->begin() + at);
                break;
            case REPEAT:
                units->insert(units->begin() + other, BYTES(unit));
                break;
            case SWAP:
                std::swap(unit, (*units)[other]);
                break;
            case RETYPE:
                set_type(&unit, below(kFuzzedCodec.type_count));
                break;
            case CUT:
                // Keeps the header and from none to all of the payload: with 8 bytes of payload,
                // below(9) gives 0 to 8.
                unit.resize(kHeaderSize + below(unit.size() - kHeaderSize + 1));
                break;
            case BYTES_CHANGE:
                mutate_bytes(&unit);
                break;
            case BITS_FLIP:
                for (uint32_t flips = 1 + below(4); flips > 0; --flips) {
                    const uint32_t bit = place(unit);
                    // Bits count from the top of each byte: bit 19 is mask 0x10 in byte 2.
                    unit[bit / 8] ^= 0x80 >> bit % 8;
                }
                break;
            case CODE_CHANGE:
                replace_code(&unit);
        }
    }

    void insert_some(std::vector<BYTES>* units, const std::vector<BYTES>& others) {
        const size_t first = below(others.size()), count = 1 + below(others.size() - first);
        // The + 1 allows the end as a place, and makes an empty list work.
        units->insert(units->begin() + below(units->size() + 1), others.begin() + first,
                      others.begin() + first + count);
    }

private:
    // Half of the time a parameter set: there are few, and much depends on them.
    size_t pick(const std::vector<BYTES>& units) {
        size_t at = below(units.size());
        // No redraw or up to eight; if none hits a parameter set, the last unit drawn serves.
        for (int tries = below(2) * 8; tries > 0 && !kFuzzedCodec.is_parameter_set(type_of(units[at]));
             --tries)
            at = below(units.size());
        return at;
    }

    // A bit of the payload, mostly near its beginning, where the headers are.
    uint32_t place(const BYTES& unit) {
        constexpr size_t kNearBits = 400;
        const size_t bits = (unit.size() - kHeaderSize) * 8;
        // Counted from the start of the unit, so the header's 16 bits are added. Three times in
        // four the bit lies in the first 400 of the payload, which must not be empty.
        return kHeaderSize * 8 + below(below(4) ? std::min(bits, kNearBits) : bits);
    }

    void mutate_bytes(BYTES* unit) {
        constexpr size_t kMostGrowth = 64;
        const size_t size = unit->size() - kHeaderSize;
        // Room to grow comes first, since the mutator works in place; its result then sets the
        // size. The header is kept out of its reach.
        unit->resize(unit->size() + kMostGrowth);
        unit->resize(kHeaderSize + LLVMFuzzerMutate(unit->data() + kHeaderSize, size, size + kMostGrowth));
    }

    // Takes the bits from a place on for an ue(v) code and puts another value there.
    void replace_code(BYTES* unit) {
        std::vector<bool> bits;
        // A new code has at most 32 + 1 + 32 bits and replaces at least one, so 64 more are
        // enough.
        bits.reserve(unit->size() * 8 + 64);
        for (const uint8_t byte : *unit)
            for (int i = 7; i >= 0; --i) bits.push_back(byte >> i & 1);
        const size_t at = place(*unit);
        // An ue(v) code is some zeros, a one and as many bits again: 00101 has two zeros and
        // length 5.
        size_t zeros = 0;
        while (at + zeros < bits.size() && zeros < 32 && !bits[at + zeros]) ++zeros;
        const size_t old_length = std::min(2 * zeros + 1, bits.size() - at);
        bits.erase(bits.begin() + at, bits.begin() + at + old_length);

        // Mostly short codes for small values; one time in four the number of leading zeros is
        // drawn from 0 to 32.
        const uint32_t length = below(4) ? below(6) : below(33);
        // All ones after the marker give the largest value of that length: 0001111 is 14.
        const bool is_largest = below(8) == 0;
        std::vector<bool> code(length);
        code.push_back(true);
        for (uint32_t i = 0; i < length; ++i) code.push_back(is_largest || below(2));
        bits.insert(bits.begin() + at, code.begin(), code.end());

        // Bits behind the code may have shifted, so the unit is packed anew, its last byte filled
        // up with zeros.
        unit->assign((bits.size() + 7) / 8, 0);
        for (size_t i = 0; i < bits.size(); ++i)
            if (bits[i]) (*unit)[i / 8] |= 0x80 >> i % 8;
    }

    std::mt19937 mRandom;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (!has_large_pictures(split(data, size))) kFuzzedCodec.drive({data, size});
    return 0;
}

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t max_size, unsigned seed) {
    MUTATOR mutator(seed);
    // Below four bytes this leaves nothing to split, so the fallback returns before the choices
    // are read.
    std::vector<BYTES> units = split(data, size - std::min(size, kChoicesSize));
    if (units.empty() || max_size < 64) return LLVMFuzzerMutate(data, size, max_size);
    uint8_t choices[kChoicesSize];
    // Saved now, as join writes over data.
    memcpy(choices, data + size - kChoicesSize, kChoicesSize);
    // One time in sixteen a single choice byte is redrawn; otherwise the units get one to three
    // mutations, fewer when ERASE takes the last unit.
    if (mutator.below(16) == 0)
        choices[mutator.below(kChoicesSize)] = static_cast<uint8_t>(mutator.below(256));
    else
        for (uint32_t count = 1 + mutator.below(3); count > 0 && !units.empty(); --count)
            mutator.mutate(&units);
    const size_t stream_size = join(units, data, max_size - kChoicesSize);
    memcpy(data + stream_size, choices, kChoicesSize);
    return stream_size + kChoicesSize;
}

extern "C" size_t LLVMFuzzerCustomCrossOver(const uint8_t* data, size_t size, const uint8_t* other,
                                            size_t other_size, uint8_t* out, size_t max_size, unsigned seed) {
    // The sizes are unsigned, so the subtractions below would wrap without this.
    if (size < kChoicesSize || other_size < kChoicesSize || max_size < kChoicesSize) return 0;
    std::vector<BYTES> units = split(data, size - kChoicesSize);
    const std::vector<BYTES> others = split(other, other_size - kChoicesSize);
    if (others.empty()) return 0;
    MUTATOR(seed).insert_some(&units, others);
    const size_t stream_size = join(units, out, max_size - kChoicesSize);
    memcpy(out + stream_size, data + size - kChoicesSize, kChoicesSize);
    return stream_size + kChoicesSize;
}
