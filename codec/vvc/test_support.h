// What the decoder's tests share: the test streams, and the log.
#pragma once

#include <gtest/gtest.h>

#include <cstdarg>
#include <fstream>
#include <iterator>
#include <mutex>
#include <string>
#include <vector>

#include "codec/vvc/decode_stream.h"
#include "runtime/kit/Md5.h"

using byte_string = std::vector<uint8_t>;

inline byte_string read_test_file(const std::string& name) {
    std::ifstream file(TEST_DATA_DIR "/" + name, std::ios::binary);
    // A file that can't be opened fails the test but doesn't stop it: the caller goes on with an
    // empty vector.
    EXPECT_TRUE(file) << name;
    return {std::istreambuf_iterator<char>(file), {}};
}

inline std::string md5_of(const vvrixdec_frame* frame) {
    std::string samples;
    vvrix_pack_planes(frame, &samples);
    com::zq::plinthkit::Md5 md5;
    md5.update(samples);
    return md5.hexDigest();
}

// Takes the decoders' messages while it lives.
class log_capture {
public:
    explicit log_capture(int level = VVRIX_LOG_ERROR) { vvrix_set_log_callback(append, this, level); }
    // The level matters as much as the null callback, since messages up to the level would
    // otherwise go to standard output. An earlier callback isn't put back, so captures can't be
    // nested.
    ~log_capture() { vvrix_set_log_callback(nullptr, nullptr, VVRIX_LOG_NONE); }

    std::string text() {
        std::lock_guard lock(mLock);
        return mText;
    }

private:
    static void append(void* user_data, int, const char* format, ...) {
        auto* const self = static_cast<log_capture*>(user_data);
        va_list arguments;
        va_start(arguments, format);
        std::lock_guard lock(self->mLock);
        // The decoder's format is "%s" for each message, so the single variable argument is the
        // finished line and needs no formatting.
        self->mText += va_arg(arguments, const char*);
        va_end(arguments);
    }

    std::mutex mLock;
    std::string mText;
};
