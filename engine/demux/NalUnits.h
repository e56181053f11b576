// The NAL units of H.264, H.265 and H.266 packets, in either of the two ways in which containers frame them.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "engine/demux/ByteReader.h"

namespace com::zq::qxm::player {

// Some encoders make a key frame only every 250 pictures. Where none comes for longer, the picture may be
// refreshed piece by piece instead.
inline constexpr int64_t kLongestGroupMs = 11'000;

class NalFraming {
public:
    // From a track's extradata: a configuration record for packets with length prefixes; nothing, or units
    // with start codes, for packets with start codes. Empty when the record is damaged or the codec has no
    // such units.
    static std::optional<NalFraming> parse(int32_t codecId, Bytes extradata);

    // False when a length reaches beyond the packet; the units before it have been visited.
    bool forEachUnit(Bytes packet, const std::function<void(Bytes)>& visit) const;
    // Appends the packet with start codes. The same, but the unit that was cut is there as far as it goes.
    bool appendAnnexB(Bytes packet, std::vector<uint8_t>* out) const;
    const std::vector<uint8_t>& parameterSets() const { return mParameterSets; }  // with start codes
    // Those that the packet itself has, in the same form, and of these the ones that tell the pictures'
    // format.
    std::vector<uint8_t> parameterSetsIn(Bytes packet) const;
    std::vector<uint8_t> sequenceSetsIn(Bytes packet) const;
    bool hasPicture(Bytes packet) const;  // or a part of one

    bool isRandomAccess(Bytes packet) const;  // whether decoding can begin with it
    bool isShownFirst(Bytes packet) const;    // in H.266: whether its picture is then the first to be shown

    // In H.264 and H.265: where the encoder begins to refresh the picture piece by piece, in place of a key
    // frame. In H.265 it is so many pictures until all of it is right.
    std::optional<int32_t> refreshLength(Bytes packet);

    // Visits the messages of the packet's SEI units, without emulation prevention.
    void forEachSeiMessage(Bytes packet, const std::function<void(uint32_t type, Bytes payload)>& visit);

private:
    explicit NalFraming(int32_t codecId) : mCodecId(codecId) {}

    void parseAvcRecord(ByteReader& record);
    void parseHevcRecord(ByteReader& record);
    void parseVvcRecord(ByteReader& record);
    void addParameterSets(ByteReader& record, uint32_t count);

    uint32_t typeOf(Bytes unit) const;
    bool hasUnitOf(Bytes packet, uint32_t firstType, uint32_t lastType) const;
    std::vector<uint8_t> unitsOf(Bytes packet, uint32_t firstType, uint32_t lastType) const;

    int32_t mCodecId;
    size_t mLengthSize = 0;  // 0: start codes
    std::vector<uint8_t> mParameterSets;
    std::vector<uint8_t> mUnescaped;
    std::vector<int> mEscapePositions;
};

bool beginsWithStartCode(Bytes bytes);
// Turns length prefixes of 4 bytes into start codes. A packet that has no such prefixes stays as it is.
void giveStartCodes(std::span<uint8_t> packet);

}  // namespace com::zq::qxm::player
