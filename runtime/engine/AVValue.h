// The typed key/value interface that every engine object answers: nodes, buffers, parameters, options.
//
// Callers set and read a setting, a statistic or a shared object by number, without knowing the class. Each
// class answers the keys it knows and passes all others on to its base; at the end stand the answers for
// "not handled" below. Getters may have side effects (some statistics start anew when they are read).
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "runtime/engine/RefDyn.h"
#include "runtime/engine/Strong.h"
#include "runtime/kit/String.h"

namespace com::zq::qxm {

// A text that travels as a value.
struct RefStr final : BaseRef {
    RefStr() = default;
    explicit RefStr(std::string value) : text(std::move(value)) {}

    std::string text;
};

// The key word: bits 0 to 15 the key itself, 16 to 19 a stream index, 20 to 22 the number of times that a
// query has been forwarded, 23 "don't forward".
constexpr uint32_t kKeyForwardStep = 0x100000;
constexpr uint32_t kKeyLocalOnly = 0x800000;
constexpr uint32_t keyId(uint32_t key) { return key & 0xFFFF; }
constexpr uint32_t keyStream(uint32_t key) { return key >> 16 & 0xF; }
constexpr uint32_t streamKey(uint32_t key, uint32_t stream) { return key | stream << 16; }

// The keys from first to last, in tables of many.
struct KeyRange {
    uint32_t first;
    uint32_t last = first;
};

class AVValue {
public:
    using RefDyn = plinthkit::RefDyn<plinthkit::BaseRef>;

    virtual ~AVValue() = default;

    // Setters answer 0, or -1 when the key isn't handled or the value doesn't fit it.

    // Size 4 carries a float; other sizes a block of bytes, as the key defines.
    virtual int setFloatValue(uint32_t /*key*/, const void* /*data*/, size_t /*size*/) { return -1; }
    virtual int setIntValue(uint32_t /*key*/, int32_t /*value*/) { return -1; }
    virtual int setInt64Value(uint32_t /*key*/, int64_t /*value*/) { return -1; }
    virtual int setPtrValue(uint32_t /*key*/, void* /*value*/) { return -1; }
    virtual int setStringValue(uint32_t /*key*/, const Strong<RefStr>& /*value*/) { return -1; }
    virtual int setRefValue(uint32_t /*key*/, RefDyn& /*value*/) { return -1; }  // empties the holder

    // Getters answer the caller's default, null or an empty text when the key isn't handled; those with an
    // out argument answer 0 or -1.

    virtual int getFloatValue(uint32_t /*key*/, void* /*out*/, size_t /*size*/) { return -1; }
    virtual int32_t getIntValue(uint32_t /*key*/, int32_t defaultValue) { return defaultValue; }
    virtual int64_t getInt64Value(uint32_t /*key*/, int64_t defaultValue) { return defaultValue; }
    virtual void* getPtrValue(uint32_t /*key*/) { return nullptr; }
    virtual int getStringValue(uint32_t /*key*/, Strong<RefStr>* /*out*/) { return -1; }
    virtual int getRefValue(uint32_t /*key*/, RefDyn* /*out*/) { return -1; }
    virtual plinthkit::String getStrConfigValue(uint32_t /*key*/) { return {}; }
};

}  // namespace com::zq::qxm
