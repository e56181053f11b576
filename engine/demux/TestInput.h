// Inputs for the tests and the fuzz targets.
#pragma once

#include <algorithm>

#include "engine/demux/ByteReader.h"
#include "engine/demux/Demuxer.h"
#include "engine/demux/NetworkReporter.h"

namespace com::zq::qxm::player {

inline Bytes toBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// What a formater would keep for its input.
struct TestInput {
    int32_t open(const std::string& url) {
        context.http.origin = url;
        return Demuxer::open(url, context, &demuxer);
    }

    platform::Interrupter interrupter;
    NetworkReporter reporter;
    InputContext context{{}, interrupter, reporter};
    // Declared last and so destroyed first, while the context, the interrupter and the reporter
    // that it may still use exist.
    std::unique_ptr<Demuxer> demuxer;
};

class MemorySource : public ByteSource {
public:
    explicit MemorySource(std::string_view bytes, std::string url = "memory", bool isSeekable = true)
        : mBytes(bytes), mUrl(std::move(url)), mIsSeekable(isSeekable) {}

    // Without the flag only the size becomes unknown; seekTo() works all the same.
    int64_t size() const override { return mIsSeekable ? static_cast<int64_t>(mBytes.size()) : -1; }
    std::string url() const override { return mUrl; }

protected:
    int64_t readSome(std::span<uint8_t> out) override {
        // Copies no more than is left: with 10 bytes, mNext at 8 and room for 4 it gives 2, and 0
        // the next time, which is the end.
        const size_t count = mBytes.copy(reinterpret_cast<char*>(out.data()), out.size(), mNext);
        mNext += count;
        return static_cast<int64_t>(count);
    }
    int32_t seekTo(int64_t position) override {
        // mNext must not pass the size, or copy() would throw. A position beyond the end, or a
        // negative one, which turns into a huge size_t, lands at the end.
        mNext = std::min<size_t>(position, mBytes.size());
        return 0;
    }

private:
    const std::string mBytes, mUrl;
    const bool mIsSeekable;
    size_t mNext = 0;
};

}  // namespace com::zq::qxm::player
