// Lets each allocation of a decoder fail in turn. The linker sends the allocators' calls through this file.
#include <atomic>
#include <new>

#include "codec/vvc/test_support.h"

namespace {

// Makes one allocation fail per run, moving on by one each time until a run ends before its turn
// comes. The wrapped calloc and operator new share this counter across all threads. After each
// failure the test resets the same decoder, decodes again and expects what an undisturbed run
// gave.
std::atomic<int64_t> allocations_before_failure = -1;  // negative: none fails

// Starting from 2, the calls see 2, 1 and 0, so the third fails; later ones see negative values
// and succeed.
bool must_fail() { return allocations_before_failure-- == 0; }

}  // namespace

extern "C" {
void* __real_calloc(size_t count, size_t size);
void* __wrap_calloc(size_t count, size_t size) { return must_fail() ? nullptr : __real_calloc(count, size); }

// operator new(size_t)
void* __real__Znwm(size_t size);
// Plain new must throw, because its callers don't test for null as those of the other two do.
void* __wrap__Znwm(size_t size) { return must_fail() ? throw std::bad_alloc() : __real__Znwm(size); }

// operator new(size_t, const std::nothrow_t&)
void* __real__ZnwmRKSt9nothrow_t(size_t size, const std::nothrow_t& tag);
void* __wrap__ZnwmRKSt9nothrow_t(size_t size, const std::nothrow_t& tag) {
    return must_fail() ? nullptr : __real__ZnwmRKSt9nothrow_t(size, tag);
}
}

namespace {

struct outcome {
    int pictures = 0, failures = 0;
};

// Allocates nothing itself.
outcome decode_all(vvrixdec_handle* decoder, std::span<const std::span<const uint8_t>> units,
                   vvrixdec_packet* packet, vvrixdec_frame* frame) {
    // An allocation in this function would be counted too and might be the one that fails.
    outcome seen;
    const auto decode = [&](std::span<const uint8_t> data) {
        vvrix_fill_packet(packet, data, 0);
        const bool has_failed = vvrixdec_decode(decoder, packet, frame) != VVRIXDEC_OK;
        const bool has_picture = vvrixdec_get_frame_integer_info(frame, "got_frame", 0);
        seen.failures += has_failed;
        seen.pictures += has_picture;
        return has_failed || has_picture;
    };
    for (const auto unit : units) decode(unit);
    // Empty packets drain the decoder. A failure doesn't end this; only a call with neither a
    // failure nor a picture does.
    while (decode({})) {
    }
    return seen;
}

TEST(VvcAllocations, OneThatFailsIsReportedAndTheDecoderRecovers) {
    vvrix_set_log_callback(nullptr, nullptr, VVRIX_LOG_NONE);
    // Allocated before the counter is set, so that only the decoder's allocations are counted.
    const vvrix_packet_ptr packet(vvrixdec_alloc_packet());
    const vvrix_frame_ptr frame(vvrixdec_alloc_frame());
    const struct {
        const char* stream;
        int threads, packets;
    } cases[] = {
        {"205_wpp_no_entry_points.vvc", 2, 1}, {"126_b_lmcs.vvc", 1, 2}, {"238_gdr_start.vvc", 1, 1}};
    for (const auto& c : cases) {
        const byte_string stream = read_test_file(c.stream);
        auto units = vvrix_access_units(stream);
        units.resize(c.packets);
        const vvrix_param_ptr param = vvrix_make_param({{"threads", c.threads}, {"md5_check", 1}});
        const outcome expected = decode_all(vvrix_handle_ptr(vvrixdec_create(param.get())).get(), units,
                                            packet.get(), frame.get());

        int failing = 0;
        for (;; ++failing) {
            SCOPED_TRACE(testing::Message() << c.stream << ", allocation " << failing);
            allocations_before_failure = failing;
            const vvrix_handle_ptr decoder(vvrixdec_create(param.get()));
            const outcome first =
                decoder ? decode_all(decoder.get(), units, packet.get(), frame.get()) : outcome{};
            // Turns failures off before the checks, which may allocate themselves. A count that
            // isn't negative means the failure never came: with 7 allocations, failing = 7 leaves
            // 0 and ends the loop.
            if (allocations_before_failure.exchange(-1) >= 0) break;
            // A null decoder is itself the report, and there is nothing left to recover.
            if (!decoder) continue;
            EXPECT_GT(first.failures, expected.failures);

            // Drops what the disturbed run left behind, so the second run can be held to the exact
            // counts.
            vvrixdec_flush(decoder.get(), 1);
            const outcome second = decode_all(decoder.get(), units, packet.get(), frame.get());
            EXPECT_EQ(second.failures, expected.failures);
            EXPECT_EQ(second.pictures, expected.pictures);
        }
        EXPECT_GT(failing, 0) << "the allocators aren't wrapped";
    }
}

}  // namespace
