// Commands that nodes write to each other: buffers of kind 0 with a code and a few keyed values.
//
// A constructor takes the code, then a key and a value for each pair: AVCtlPack2(code, key1, value1, key2,
// value2). The writer usually builds a pack on its stack.
#pragma once

#include <cstring>

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/AVNumbers.h"

namespace com::zq::qxm {

// A few values by key. Where a key occurs twice the last pair counts.
template <class Value, size_t N>
class AVKeyedValues {
public:
    template <class... Rest>
    void init(uint32_t key, Value value, Rest... rest) {
        mPairs[N - 1 - sizeof...(rest) / 2] = {key, value};
        if constexpr (sizeof...(rest) > 0) init(rest...);
    }

    Value get(uint32_t key, Value defaultValue) {
        const Value* value = find(keyId(key));
        return value ? *value : defaultValue;
    }
    int set(uint32_t key, Value value) {
        Value* present = find(key);
        if (!present) return -1;
        *present = value;
        return 0;
    }

    // The same through plain memory.
    int read(uint32_t key, void* out, size_t size) {
        const Value* value = find(keyId(key));
        if (!value || !out || size < sizeof(Value)) return -1;
        memcpy(out, value, sizeof(Value));
        return 0;
    }
    int write(uint32_t key, const void* data, size_t size) {
        Value* value = find(key);
        if (!value || !data || size != sizeof(Value)) return -1;
        memcpy(value, data, sizeof(Value));
        return 0;
    }

private:
    Value* find(uint32_t key) {
        for (size_t i = N; i-- > 0;) {
            if (mPairs[i].key == key) return &mPairs[i].value;
        }
        return nullptr;
    }

    struct {
        uint32_t key;
        Value value;
    } mPairs[N];
};

// Every pack answers its code as key::kPackCode.
class AVCtlPack0 : public AVBuffer {
public:
    static constexpr uint32_t kCodeKey = key::kPackCode;

    explicit AVCtlPack0(int32_t code) : AVBuffer(kControl), mCode(code) {}

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        return keyId(key) == kCodeKey ? mCode : defaultValue;
    }
    int setIntValue(uint32_t key, int32_t value) override {
        if (key != kCodeKey) return -1;
        mCode = value;
        return 0;
    }

private:
    int32_t mCode;
};

template <size_t N>
class AVIntPack : public AVCtlPack0 {
public:
    template <class... Pairs>
    requires(sizeof...(Pairs) == 2 * N) explicit AVIntPack(int32_t code, Pairs... pairs) : AVCtlPack0(code) {
        mValues.init(pairs...);
    }

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        return mValues.get(key, AVCtlPack0::getIntValue(key, defaultValue));
    }
    int setIntValue(uint32_t key, int32_t value) override {
        return mValues.set(key, value) == 0 ? 0 : AVCtlPack0::setIntValue(key, value);
    }

private:
    AVKeyedValues<int32_t, N> mValues;
};

using AVCtlPack1 = AVIntPack<1>;
using AVCtlPack2 = AVIntPack<2>;
using AVCtlPack3 = AVIntPack<3>;
using AVCtlPack4 = AVIntPack<4>;
using AVCtlPack5 = AVIntPack<5>;

template <size_t N>
class AVInt64Pack : public AVCtlPack0 {
public:
    template <class... Pairs>
    requires(sizeof...(Pairs) == 2 * N) explicit AVInt64Pack(int32_t code, Pairs... pairs)
        : AVCtlPack0(code) {
        mValues.init(pairs...);
    }

    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override {
        return mValues.get(key, defaultValue);
    }
    int setInt64Value(uint32_t key, int64_t value) override { return mValues.set(key, value); }

private:
    AVKeyedValues<int64_t, N> mValues;
};

using AVCtl64Pack1 = AVInt64Pack<1>;
using AVCtl64Pack2 = AVInt64Pack<2>;
using AVCtl64Pack3 = AVInt64Pack<3>;
using AVCtl64Pack4 = AVInt64Pack<4>;

// Two 64-bit pairs and an int pair.
class AVBlankBuffer : public AVCtl64Pack2 {
public:
    AVBlankBuffer(int32_t code, uint32_t key1, int64_t value1, uint32_t key2, int64_t value2, uint32_t key3,
                  int32_t value3)
        : AVCtl64Pack2(code, key1, value1, key2, value2) {
        mValue.init(key3, value3);
    }

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        return mValue.get(key, AVCtl64Pack2::getIntValue(key, defaultValue));
    }
    int setIntValue(uint32_t key, int32_t value) override {
        return mValue.set(key, value) == 0 ? 0 : AVCtl64Pack2::setIntValue(key, value);
    }

private:
    AVKeyedValues<int32_t, 1> mValue;
};

template <size_t N>
class AVFloatPack : public AVCtlPack0 {
public:
    template <class... Pairs>
    requires(sizeof...(Pairs) == 2 * N) explicit AVFloatPack(int32_t code, Pairs... pairs)
        : AVCtlPack0(code) {
        mValues.init(pairs...);
    }

    int getFloatValue(uint32_t key, void* out, size_t size) override { return mValues.read(key, out, size); }
    int setFloatValue(uint32_t key, const void* data, size_t size) override {
        return mValues.write(key, data, size);
    }

private:
    AVKeyedValues<float, N> mValues;
};

using AVFloat1Pack = AVFloatPack<1>;
using AVFloat2Pack = AVFloatPack<2>;

// Two floats and a 64-bit value, all read and written as float values.
class AVFloat2Ctl64Pack1 : public AVFloat2Pack {
public:
    AVFloat2Ctl64Pack1(int32_t code, uint32_t key1, float value1, uint32_t key2, float value2, uint32_t key3,
                       int64_t value3)
        : AVFloat2Pack(code, key1, value1, key2, value2) {
        mValue.init(key3, value3);
    }

    int getFloatValue(uint32_t key, void* out, size_t size) override {
        return mValue.read(key, out, size) == 0 ? 0 : AVFloat2Pack::getFloatValue(key, out, size);
    }
    int setFloatValue(uint32_t key, const void* data, size_t size) override {
        return mValue.write(key, data, size) == 0 ? 0 : AVFloat2Pack::setFloatValue(key, data, size);
    }

private:
    AVKeyedValues<int64_t, 1> mValue;
};

// An engine message on its way to the nodes that it addresses.
class AVMsgPack : public AVBuffer {
public:
    AVMsgPack(int32_t what, int32_t from, int32_t to, int32_t code, int32_t parameter) : AVBuffer(kMessage) {
        mValues.init(key::kMessageWhat, what, key::kMessageTo, to, key::kMessageFrom, from, key::kMessageCode,
                     code, key::kMessageParameter, parameter);
    }

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        return mValues.get(key, defaultValue);
    }
    int setIntValue(uint32_t key, int32_t value) override { return mValues.set(key, value); }

private:
    AVKeyedValues<int32_t, 5> mValues;
};

}  // namespace com::zq::qxm
