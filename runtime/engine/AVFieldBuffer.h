// A buffer whose values are fields: a class names the field of each key once, for reading, writing and
// copying.
#pragma once

#include <initializer_list>

#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm {

class AVFieldBuffer : public AVBuffer {
public:
    using AVBuffer::AVBuffer;

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        const int32_t* field = intField(keyId(key));
        return field ? *field : defaultValue;
    }
    int setIntValue(uint32_t key, int32_t value) override { return store(intField(keyId(key)), value); }
    int64_t getInt64Value(uint32_t key, int64_t defaultValue) override {
        const int64_t* field = int64Field(keyId(key));
        return field ? *field : defaultValue;
    }
    int setInt64Value(uint32_t key, int64_t value) override { return store(int64Field(keyId(key)), value); }

protected:
    // Null when the class has no such key; a derived class asks its base then.
    virtual int32_t* intField(uint32_t /*id*/) { return nullptr; }
    virtual int64_t* int64Field(uint32_t /*id*/) { return nullptr; }

    // Read the fields from another buffer. What it doesn't answer keeps its value.
    void pullInts(AVBuffer* source, std::initializer_list<uint32_t> keys) {
        for (const uint32_t key : keys) {
            int32_t* field = intField(key);
            *field = source->getIntValue(key, *field);
        }
    }
    void pullInt64s(AVBuffer* source, std::initializer_list<uint32_t> keys) {
        for (const uint32_t key : keys) {
            int64_t* field = int64Field(key);
            *field = source->getInt64Value(key, *field);
        }
    }

private:
    template <class Value>
    static int store(Value* field, Value value) {
        if (!field) return -1;
        *field = value;
        return 0;
    }
};

}  // namespace com::zq::qxm
