/*
 * Splits FLV bytes into tags and writes them back, with header and back pointers made anew. The
 * questions about a tag look only at the first two bytes of its body.
 */
#include "tests/support/FlvFile.h"

#include <fstream>
#include <sstream>

namespace test {

namespace {

// The 13 bytes are the header of 9 and the zero back pointer after it.
constexpr size_t kHeaderSize = 13, kTagHeaderSize = 11, kBackPointerSize = 4;
constexpr int kAac = 10;
enum PacketType { kConfiguration = 0, kEndOfSequence = 2 };

uint32_t readNumber(std::string_view bytes) {
    uint32_t value = 0;
    for (const unsigned char byte : bytes) value = value << 8 | byte;
    return value;
}

// Highest byte first, cut to the count: 300 in 3 bytes is 00 01 2C.
std::string numberBytes(uint64_t value, int count) {
    std::string bytes;
    while (count-- > 0) bytes += static_cast<char>(value >> 8 * count);
    return bytes;
}

int videoPacketType(const FlvTag& tag) {
    if (tag.type != FlvTag::kVideo || tag.body.size() < 2) return -1;
    // With the top bit set, the type is in the low half of the first byte, otherwise in the second
    // byte: 0x90 gives 0.
    return tag.body[0] & 0x80 ? tag.body[0] & 0xF : tag.body[1];
}

}  // namespace

std::string readFile(const std::string& path) {
    std::ostringstream content;
    content << std::ifstream(path, std::ios::binary).rdbuf();
    return content.str();
}

bool FlvTag::isConfiguration() const {
    // The mask removes the sign that a char such as 0xAF may bring into the shift, leaving 10.
    if (type == kAudio) return body.size() >= 2 && (body[0] >> 4 & 0xF) == kAac && body[1] == kConfiguration;
    return type == kScript || videoPacketType(*this) == kConfiguration;
}

bool FlvTag::isEndOfSequence() const { return videoPacketType(*this) == kEndOfSequence; }

bool FlvTag::isKeyFrame() const {
    // The first comparison also rejects -1, so body[0] exists. The mask drops the top bit: 0x17
    // and 0x91 both give 1.
    return videoPacketType(*this) > kConfiguration && !isEndOfSequence() && (body[0] >> 4 & 7) == 1;
}

std::string FlvTag::bytes() const {
    // The time's low 24 bits come before its high 8: 0x01020304 is written as 02 03 04 01.
    return numberBytes(type, 1) + numberBytes(body.size(), 3) + numberBytes(timeMs, 3) +
           numberBytes(timeMs >> 24, 1) + numberBytes(0, 3) + body +
           numberBytes(kTagHeaderSize + body.size(), 4);
}

FlvFile FlvFile::parse(std::string_view bytes) {
    FlvFile file;
    for (size_t at = kHeaderSize; at + kTagHeaderSize <= bytes.size();) {
        const std::string_view tag = bytes.substr(at);
        const size_t size = readNumber(tag.substr(1, 3));
        // In a file cut inside a tag, the last tag keeps the part of its body that is there.
        file.tags.push_back({static_cast<uint8_t>(tag[0]),
                             readNumber(tag.substr(7, 1)) << 24 | readNumber(tag.substr(4, 3)),
                             std::string(tag.substr(kTagHeaderSize, size))});
        at += kTagHeaderSize + size + kBackPointerSize;
    }
    return file;
}

std::string FlvFile::header() const {
    int flags = 0;
    for (const FlvTag& tag : tags)
        flags |= tag.type == FlvTag::kAudio ? 4 : tag.type == FlvTag::kVideo ? 1 : 0;
    return "FLV\1" + numberBytes(flags, 1) + numberBytes(9, 4) + numberBytes(0, 4);
}

std::string FlvFile::bytes() const {
    std::string bytes = header();
    for (const FlvTag& tag : tags) bytes += tag.bytes();
    return bytes;
}

}  // namespace test
