// What the kernel tests share: random input that can be repeated, and planes.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <random>
#include <vector>

struct KernelInput {
    // Must come before random, which it seeds, as members are initialised in the order of their
    // declaration. KernelInput{7} sets the seed by hand.
    const unsigned seed = std::random_device()();
    std::mt19937 random{seed};

    int between(int low, int high) { return std::uniform_int_distribution<int>(low, high)(random); }
    int pick(std::initializer_list<int> values) { return values.begin()[between(0, values.size() - 1)]; }
};

// Samples take one byte up to depth 8 and two above. Rows lie without gaps, so a stride is the
// width in bytes and comparing the buffers compares just the samples.
class KernelPlane {
public:
    KernelPlane(int width, int height, int depth, int value = 0)
        : mBytes(depth > 8 ? 2 : 1), mStride(width * mBytes), mData(mStride * height) {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) set(x, y, value);
    }
    // Random samples, in patches that are plain noise, almost flat, or at both ends of the range.
    KernelPlane(KernelInput& input, int width, int height, int depth) : KernelPlane(width, height, depth) {
        const int max = (1 << depth) - 1;
        for (int y0 = 0; y0 < height; y0 += 8)
            for (int x0 = 0; x0 < width; x0 += 8) {
                // One patch in four is noise, one in four holds extremes, and kinds 2 and 3 stay
                // within 2 of base.
                const int kind = input.between(0, 3), base = input.between(0, max);
                for (int y = y0; y < std::min(y0 + 8, height); ++y)
                    for (int x = x0; x < std::min(x0 + 8, width); ++x)
                        set(x, y,
                            kind == 0   ? input.between(0, max)
                            : kind == 1 ? input.pick({0, 1, max - 1, max})
                                        : std::clamp(base + input.between(-2, 2), 0, max));
            }
    }

    int stride() const { return mStride; }  // in bytes
    uint8_t* at(int x, int y) { return mData.data() + y * mStride + x * mBytes; }
    int sample(int x, int y) const {
        const uint8_t* from = mData.data() + y * mStride + x * mBytes;
        return mBytes == 1 ? *from : from[0] | from[1] << 8;
    }
    // Copies the int's low bytes, which come first on x86: 1023 is stored as FF 03, as sample
    // reads it back.
    void set(int x, int y, int value) { std::memcpy(at(x, y), &value, mBytes); }
    bool operator==(const KernelPlane& other) const { return mData == other.mData; }

private:
    int mBytes, mStride;
    std::vector<uint8_t> mData;
};

// GoogleTest calls this for a failed comparison instead of dumping the bytes of the object.
inline void PrintTo(const KernelPlane&, std::ostream* out) { *out << "a plane"; }
