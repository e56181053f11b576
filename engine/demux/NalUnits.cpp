/*
 * Splits the packets of H.264, HEVC and VVC into their units, and answers from the units' types
 * what a packet holds. NalFraming::parse learns from the extradata how units are framed:
 * mLengthSize is the size of the length before each, or 0 for start codes. The other methods of
 * the class build on forEachUnit, whose units point into the packet and last no longer than it.
 * Messages are unescaped into members, so refreshLength needs the object to itself.
 */
#include "engine/demux/NalUnits.h"

#include <algorithm>
#include <bit>

#include "codec/common/bit_reader.h"
#include "codec/common/byte_stream.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};
constexpr size_t kMinUnitSize = 2;  // shorter ones only mark an end in H.264

constexpr uint32_t kAvcIdr = 5, kAvcSei = 6;
constexpr uint32_t kHevcFirstRandomAccess = 16, kHevcLastRandomAccess = 23;
constexpr uint32_t kHevcPrefixSei = 39, kHevcSuffixSei = 40;
constexpr uint32_t kVvcIdrWithLeading = 7, kVvcIdrWithoutLeading = 8, kVvcGradualRefresh = 10;
constexpr uint32_t kVvcOperatingPoint = 12, kVvcDecodingCapability = 13;
constexpr uint32_t kVvcPrefixSei = 23, kVvcSuffixSei = 24;

// They follow each other.
struct ParameterSetTypes {
    uint32_t first, last;
};
// First to last are the sequence and picture sets, with the video sets ahead of them in HEVC and
// VVC.
constexpr ParameterSetTypes parameterSetTypes(int32_t codecId) {
    if (codecId == CodecId::kH264) return {7, 8};
    return codecId == CodecId::kHevc ? ParameterSetTypes{32, 34} : ParameterSetTypes{14, 16};
}

void appendUnit(Bytes unit, std::vector<uint8_t>* out) {
    out->insert(out->end(), std::begin(kStartCode), std::end(kStartCode));
    out->insert(out->end(), unit.begin(), unit.end());
}

// The type or the size of an SEI message: bytes of 255 add up.
size_t readSeiNumber(ByteReader& reader) {
    size_t sum = 0;
    // It starts at 255 to get into the loop, and the first byte that is less ends it: 255, 255, 10
    // give 520.
    for (uint32_t byte = UINT8_MAX; byte == UINT8_MAX; sum += byte) byte = reader.u8();
    return sum;
}

}  // namespace

std::optional<NalFraming> NalFraming::parse(int32_t codecId, Bytes extradata) {
    if (codecId != CodecId::kH264 && codecId != CodecId::kHevc && codecId != CodecId::kVvc) return {};
    NalFraming framing(codecId);
    // With start codes the extradata is already in the form that appendUnit writes, so it is kept
    // as it is.
    if (extradata.empty() || beginsWithStartCode(extradata)) {
        framing.mParameterSets.assign(extradata.begin(), extradata.end());
        return framing;
    }
    ByteReader record(extradata);
    if (codecId == CodecId::kH264) framing.parseAvcRecord(record);
    if (codecId == CodecId::kHevc) framing.parseHevcRecord(record);
    if (codecId == CodecId::kVvc) framing.parseVvcRecord(record);
    // A record that ends too early gives no framing at all, rather than one with some of its sets.
    if (!record.ok()) return {};
    return framing;
}

// The three records are those of ISO/IEC 14496-15.
void NalFraming::parseAvcRecord(ByteReader& record) {
    record.take(4);  // version, profile and level
    // The lower two bits hold the size less one: 0xFF gives 4.
    mLengthSize = (record.u8() & 3) + 1;
    // The upper three bits are reserved: 0xE1 means one sequence set. The picture sets' number has
    // a whole byte.
    addParameterSets(record, record.u8() & 0x1F);
    addParameterSets(record, record.u8());
}

void NalFraming::parseHevcRecord(ByteReader& record) {
    record.take(21);  // what the parameter sets tell again
    mLengthSize = (record.u8() & 3) + 1;
    for (uint32_t arrays = record.u8(); arrays > 0; --arrays) {
        record.u8();  // the type of the units
        addParameterSets(record, record.u16());
    }
}

void NalFraming::parseVvcRecord(ByteReader& record) {
    // In MP4 a version and flags of 0 come first; the record itself begins with reserved ones.
    if (ByteReader(record.rest()).u32() == 0) record.u32();
    const uint32_t flags = record.u8();
    mLengthSize = (flags >> 1 & 3) + 1;
    if (flags & 1) {  // profile, tier and level follow
        const uint32_t sublayers = record.u16() >> 4 & 7;
        record.u8();  // bit depth
        const uint32_t constraintBytes = record.u8() & 0x3F;
        record.take(2 + constraintBytes);
        // One flag for each sublayer but the highest, from the top bit down, and one byte for each
        // flag set. With 3 sublayers, 0xC0 >> 6 leaves two flags, so two bytes are skipped.
        if (sublayers > 1) record.take(std::popcount(record.u8() >> (9 - sublayers)));  // their levels
        record.take(4 * record.u8());                                                   // sub-profiles
        record.take(6);                                                                 // size and rate
    }
    for (uint32_t arrays = record.u8(); arrays > 0; --arrays) {
        const uint32_t type = record.u8() & 0x1F;
        // These two kinds have no number of units in the record; there is just one.
        addParameterSets(record,
                         type == kVvcOperatingPoint || type == kVvcDecodingCapability ? 1 : record.u16());
    }
}

void NalFraming::addParameterSets(ByteReader& record, uint32_t count) {
    // Stops at the record's end, however many units the number still claims.
    for (; count > 0 && record.ok(); --count) {
        const Bytes unit = record.take(record.u16());
        if (unit.size() >= kMinUnitSize) appendUnit(unit, &mParameterSets);
    }
}

// False only if a length doesn't fit the packet; start codes can't fail that way. Units below
// kMinUnitSize are passed over, so visitors may read two bytes.
bool NalFraming::forEachUnit(Bytes packet, const std::function<void(Bytes)>& visit) const {
    if (mLengthSize == 0) {
        const int end = static_cast<int>(packet.size());
        for (int start = find_start_code(packet.data(), 0, end); start < end;) {
            const int first = start + 3;
            start = find_start_code(packet.data(), first, end);
            // It runs up to the next three-byte code, so the first zero of a four-byte one is
            // still in it. From 0 0 0 1 65 88 0 0 0 1 the unit is 65 88 0, and the loop below
            // trims it to 65 88.
            Bytes unit = packet.subspan(first, start - first);
            while (unit.size() > kMinUnitSize && unit.back() == 0) unit = unit.first(unit.size() - 1);
            if (unit.size() >= kMinUnitSize) visit(unit);
        }
        return true;
    }
    ByteReader reader(packet);
    while (!reader.rest().empty()) {
        const Bytes unit = reader.take(reader.number(mLengthSize));
        if (unit.size() >= kMinUnitSize) visit(unit);
    }
    return reader.ok();
}

bool NalFraming::appendAnnexB(Bytes packet, std::vector<uint8_t>* out) const {
    Bytes rest = packet;
    const bool isWhole = forEachUnit(packet, [&](Bytes unit) {
        appendUnit(unit, out);
        // Behind the last unit that was whole.
        rest = packet.subspan(unit.data() + unit.size() - packet.data());
    });
    // A last unit that was cut still goes out, without its length: if that says 5000 and 3000
    // bytes are there, these 3000 follow a start code. The result stays false.
    if (!isWhole && rest.size() >= mLengthSize + kMinUnitSize) appendUnit(rest.subspan(mLengthSize), out);
    return isWhole;
}

std::vector<uint8_t> NalFraming::parameterSetsIn(Bytes packet) const {
    const ParameterSetTypes types = parameterSetTypes(mCodecId);
    return unitsOf(packet, types.first, types.last);
}

// The last kind is that of single pictures.
std::vector<uint8_t> NalFraming::sequenceSetsIn(Bytes packet) const {
    // The sequence sets come right before the picture sets: 7, 33 and 15.
    const uint32_t type = parameterSetTypes(mCodecId).last - 1;
    return unitsOf(packet, type, type);
}

std::vector<uint8_t> NalFraming::unitsOf(Bytes packet, uint32_t firstType, uint32_t lastType) const {
    std::vector<uint8_t> units;
    forEachUnit(packet, [&](Bytes unit) {
        if (typeOf(unit) >= firstType && typeOf(unit) <= lastType) appendUnit(unit, &units);
    });
    return units;
}

bool NalFraming::hasPicture(Bytes packet) const {
    constexpr uint32_t kLastAvcSlice = 5, kLastHevcSlice = 31, kLastVvcSlice = 11;
    if (mCodecId == CodecId::kH264) return hasUnitOf(packet, 1, kLastAvcSlice);
    // The slices come first in the numbering of HEVC and VVC, from 0 on; in H.264 they begin at 1.
    return hasUnitOf(packet, 0, mCodecId == CodecId::kHevc ? kLastHevcSlice : kLastVvcSlice);
}

uint32_t NalFraming::typeOf(Bytes unit) const {
    // The type is in the first byte for H.264 and HEVC, but in the second for VVC: 0x65 gives 5,
    // 0x26 gives 19, and a second byte of 0x41 gives 8.
    if (mCodecId == CodecId::kH264) return unit[0] & 0x1F;
    return mCodecId == CodecId::kHevc ? unit[0] >> 1 & 0x3F : unit[1] >> 3;
}

bool NalFraming::hasUnitOf(Bytes packet, uint32_t firstType, uint32_t lastType) const {
    bool found = false;
    forEachUnit(packet, [&](Bytes unit) { found |= typeOf(unit) >= firstType && typeOf(unit) <= lastType; });
    return found;
}

bool NalFraming::isRandomAccess(Bytes packet) const {
    if (mCodecId == CodecId::kH264) return hasUnitOf(packet, kAvcIdr, kAvcIdr);
    if (mCodecId == CodecId::kHevc) return hasUnitOf(packet, kHevcFirstRandomAccess, kHevcLastRandomAccess);
    return hasUnitOf(packet, kVvcIdrWithLeading, kVvcGradualRefresh);
}

// All but the pictures that lead the first kind need others from before it.
bool NalFraming::isShownFirst(Bytes packet) const {
    // These numbers are VVC's, so the answer has a meaning for that codec only.
    return hasUnitOf(packet, kVvcIdrWithoutLeading, kVvcGradualRefresh);
}

// Empty if the packet has no such message; of several, the last one counts.
std::optional<int32_t> NalFraming::refreshLength(Bytes packet) {
    constexpr uint32_t kRecoveryPoint = 6;
    std::optional<int32_t> length;
    forEachSeiMessage(packet, [&](uint32_t type, Bytes payload) {
        if (type == kRecoveryPoint)
            length = RBSP_READER(payload.data(), static_cast<int>(payload.size())).se();
    });
    return length;
}

void NalFraming::forEachSeiMessage(Bytes packet, const std::function<void(uint32_t, Bytes)>& visit) {
    forEachUnit(packet, [this, &visit](Bytes unit) {
        const uint32_t type = typeOf(unit);
        const bool isSei = mCodecId == CodecId::kH264   ? type == kAvcSei
                           : mCodecId == CodecId::kHevc ? type == kHevcPrefixSei || type == kHevcSuffixSei
                                                        : type == kVvcPrefixSei || type == kVvcSuffixSei;
        if (!isSei) return;
        // Skips the unit's header, one byte in H.264 and two in the others.
        const Bytes escaped = unit.subspan(mCodecId == CodecId::kH264 ? 1 : 2);
        if (escaped.empty()) return;
        // Unescaping only takes bytes away, 0 0 3 becoming 0 0, so this is room enough. The next
        // unit overwrites it: a visitor must not keep the payload.
        mUnescaped.resize(escaped.size());
        mEscapePositions.clear();
        const int size = unescape_payload(escaped.data(), static_cast<int>(escaped.size()), mUnescaped.data(),
                                          &mEscapePositions);
        // A single last byte holds the trailing bits.
        for (ByteReader reader(Bytes(mUnescaped).first(size)); reader.rest().size() > 1;) {
            const auto messageType = static_cast<uint32_t>(readSeiNumber(reader));
            const Bytes payload = reader.take(readSeiNumber(reader));
            // A message whose size goes beyond the unit is not passed on.
            if (reader.ok()) visit(messageType, payload);
        }
    });
}

bool beginsWithStartCode(Bytes bytes) { return ByteReader(bytes).u24() == 1 || ByteReader(bytes).u32() == 1; }

// Turns lengths of four bytes into start codes in place, which works because both have the same
// size. With units of 20 and 30 bytes the codes go to 0 and 24.
void giveStartCodes(std::span<uint8_t> packet) {
    std::vector<size_t> prefixes;
    ByteReader reader(packet);
    while (!reader.rest().empty()) {
        prefixes.push_back(packet.size() - reader.rest().size());
        // Nothing has been written yet, so a packet that isn't framed this way to its end stays as
        // it was.
        if (reader.take(reader.u32()).size() < kMinUnitSize) return;
    }
    for (const size_t at : prefixes) std::ranges::copy(kStartCode, packet.begin() + at);
}

}  // namespace com::zq::qxm::player
