#include "runtime/kit/RawBuffer.h"

#include <gtest/gtest.h>

namespace com::zq::plinthkit {
namespace {

TEST(RawBufferRef, ReleasesSharedBytesOnce) {
    uint8_t bytes[3] = {1, 2, 3};
    int released = 0;
    const auto make = [&](uint64_t size, uint32_t flags = 0) {
        const auto release = [](void* count, uint8_t*) { ++*static_cast<int*>(count); };
        return RawBufferRef::create(bytes, size, release, &released, static_cast<BufferFlag>(flags));
    };
    {
        RawBufferRef first = make(3), second = first, third;
        third = std::move(second);
        EXPECT_EQ(second.data(), nullptr);
        EXPECT_EQ(third.data(), bytes);
        void* opaque = UnSafe::refBufferOpaque(third);
        first = third = {};
        EXPECT_EQ(released, 0);
        RawBufferRef::unrefOpaque(opaque, bytes);
        EXPECT_EQ(released, 1);
    }
    make(0);  // nothing to release
    EXPECT_EQ(released, 1);

    RawBufferRef fixed = make(3), open = make(3, kMutableBuffer), copy = open;
    EXPECT_FALSE(fixed.mutData());
    EXPECT_FALSE(open.mutData());
    copy = {};
    const auto buffer = open.mutData();
    ASSERT_TRUE(buffer);
    EXPECT_EQ(open.size(), 3);
    EXPECT_EQ(RawBufferRef(open).size(), 0);
}

TEST(RawBufferRef, CarriesErrors) {
    const struct { int code, copied; } cases[] = {{-5, -5}, {0, 0}, {7, 0}};
    for (const auto& c : cases) {
        const auto error = RawBufferRef::withError(c.code);
        EXPECT_EQ(error.size(), c.code);
        EXPECT_EQ(RawBufferRef(error).size(), c.copied);
    }
}

}  // namespace
}  // namespace com::zq::plinthkit
