/*
 * Reads the MD5 digests sent with a picture and later compares them with digests of the decoded
 * planes. The two steps meet in the picture's desc, which holds the number of planes and one hex
 * string for each; a count of 0 means that there is nothing to compare. The comparison has to wait
 * until the planes have their final samples.
 */
#include "codec/vvc/syntax/picture_hash.h"

#include <cstdio>
#include <string>

#include "codec/vvc/syntax/reader.h"
#include "runtime/kit/Md5.h"

namespace {

// payloadType or payloadSize.
int64_t read_sei_number(vvrix_syntax_reader* reader) {
    // Each byte of 255 announces another one: FF 05 gives 255 + 5 = 260.
    int64_t sum = 0;
    for (uint32_t byte = 0xFF; byte == 0xFF; sum += byte) byte = reader->u(8);
    return sum;
}

// Goes row by row, so that the padding between width and stride stays out of the digest. Chroma
// has half the width and height.
std::string digest_of_plane(const vvrix_picture& picture, int plane) {
    const int shift = plane > 0;
    com::zq::plinthkit::Md5 md5;
    for (int y = 0; y < picture.geometry.pic_height >> shift; ++y)
        md5.update({reinterpret_cast<const char*>(picture.plane[plane]) + y * picture.stride[plane],
                    static_cast<size_t>(picture.geometry.pic_width >> shift)});
    return md5.hexDigest();
}

}  // namespace

int vvrix_decode_sei(vvrix_picture* picture, vvrix_syntax_reader* reader) {
    constexpr int kDecodedPictureHash = 132;
    enum { kMd5, kCrc };
    if (read_sei_number(reader) != kDecodedPictureHash) return VVRIX_OK;
    const int64_t size = read_sei_number(reader);
    const uint32_t type = reader->u(8);
    const int planes = reader->flag() ? 1 : 3;
    if (reader->u(7) != 0) return vvrix_fault(kSyntaxTag, "dph sei reserved zero invalid\n");
    const int digest_size = type == kMd5 ? 16 : type == kCrc ? 2 : 4;
    // The type takes one byte, the flag and its seven reserved bits another: MD5 for three planes
    // makes 2 + 3 * 16 = 50.
    if (size != 2 + planes * digest_size)
        return vvrix_fault(kSyntaxTag, "the payload size of hash value does not match the expected size\n");
    if (type != kMd5 || !picture) return VVRIX_OK;

    picture->desc.md5_planes = planes;
    // Every snprintf writes two digits and a terminator, which the next one overwrites.
    for (int plane = 0; plane < planes; ++plane)
        for (int i = 0; i < digest_size; ++i)
            snprintf(picture->desc.md5[plane] + 2 * i, 3, "%02x", reader->u(8) & 0xFF);
    return VVRIX_OK;
}

bool vvrix_matches_hash(const vvrix_picture& picture) {
    if (picture.desc.md5_planes == 0) return true;
    std::string decoded, coded;
    for (int plane = 0; plane < picture.desc.md5_planes; ++plane) {
        const std::string separator = plane > 0 ? "," : "";
        decoded += separator + digest_of_plane(picture, plane);
        coded += separator + picture.desc.md5[plane];
    }
    const long long pts = picture.desc.pts;
    if (decoded == coded)
        vvrix_log("md5", VVRIX_LOG_INFO, "poc: %d, dts: %lld, md5:%s [OK]\n", picture.poc, pts,
                  decoded.c_str());
    else
        vvrix_log("md5", VVRIX_LOG_WARNING, "poc: %d, dts: %lld, dec:%s, enc:%s [Mismatched]\n", picture.poc,
                  pts, decoded.c_str(), coded.c_str());
    return decoded == coded;
}
