// Reads big-endian fields from bytes that may be too few.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace com::zq::qxm::player {

using Bytes = std::span<const uint8_t>;

inline std::string_view asText(Bytes bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Past the end it answers zeros and empty spans, and ok() is false from then on.
class ByteReader {
public:
    explicit ByteReader(Bytes bytes) : mRest(bytes) {}

    Bytes take(size_t count) {
        if (count > mRest.size()) {
            mOk = false;
            return mRest = {};
        }
        const Bytes taken = mRest.first(count);
        mRest = mRest.subspan(count);
        return taken;
    }
    uint64_t number(size_t byteCount) {
        uint64_t value = 0;
        for (const uint8_t byte : take(byteCount)) value = value << 8 | byte;
        return value;
    }
    uint32_t u8() { return static_cast<uint32_t>(number(1)); }
    uint32_t u16() { return static_cast<uint32_t>(number(2)); }
    uint32_t u24() { return static_cast<uint32_t>(number(3)); }
    uint32_t u32() { return static_cast<uint32_t>(number(4)); }
    int32_t s24() { return static_cast<int32_t>(u24() << 8) >> 8; }

    Bytes rest() const { return mRest; }
    bool ok() const { return mOk; }

private:
    Bytes mRest;
    bool mOk = true;
};

}  // namespace com::zq::qxm::player
