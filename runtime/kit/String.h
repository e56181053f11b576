// A byte string of 24 bytes, always terminated by a 0 byte. Up to 23 characters lie inside the object, longer
// text has a heap block of its own, and copies share blocks of 64 characters or more until one is written.
#pragma once

#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>
#include <utility>

#include "platform/export.h"

namespace com::zq::plinthkit {

using StringView = std::string_view;

class ORVANE_EXPORT String {
public:
    static constexpr uint64_t npos = ~uint64_t{0};

    String() : mSmall{} { setSize(0); }
    String(const char* data, uint64_t length);
    String(const String& other);
    String(String&& other) noexcept : String() { swap(other); }
    ~String() { release(); }

    String& operator=(const String& other) {
        if (this != &other) String(other).swap(*this);
        return *this;
    }
    String& operator=(String&& other) noexcept {
        String(std::move(other)).swap(*this);
        return *this;
    }

    static String fromChars(const char* text);  // null gives the empty string
    static String fromStd(const std::string& text) { return String(text.data(), text.size()); }
    std::string toStdString() const { return std::string(data(), size()); }

    uint64_t size() const { return isSmall() ? kSmallCapacity - mSmall[kSmallCapacity] : mHeap.size; }
    uint64_t length() const { return size(); }
    bool empty() const { return size() == 0; }
    uint64_t capacity() const;  // a shared block counts as full

    const char* data() const { return isSmall() ? mSmall : mHeap.data; }
    const char* c_str() const { return data(); }
    const char* begin() const { return data(); }
    const char* cbegin() const { return data(); }
    const char* end() const { return data() + size(); }
    const char* cend() const { return end(); }
    auto rbegin() const { return std::make_reverse_iterator(end()); }
    auto rend() const { return std::make_reverse_iterator(begin()); }

    uint64_t find(const char* needle, uint64_t pos, uint64_t n) const;
    uint64_t find(const char* needle, uint64_t pos) const;
    uint64_t find(char c, uint64_t pos) const { return find(&c, pos, 1); }

    void push_back(char c) { append(&c, 1); }
    void append(const String& text) { append(text.data(), text.size()); }
    void append(const StringView& text) { append(text.data(), text.size()); }
    void append(const char* data, uint64_t n);  // also of its own characters
    void resize(uint64_t n, char fill);
    void clear() { resize(0, 0); }

private:
    static constexpr uint64_t kSmallCapacity = 23;
    // The top bits of the last byte tell the form. A small string keeps there what it has left, so that the
    // byte is the terminator of a full one.
    static constexpr uint64_t kLarge = uint64_t{1} << 62, kMedium = uint64_t{1} << 63;
    static constexpr uint64_t kLargeFrom = 64;

    struct Heap {
        char* data;
        uint64_t size;
        uint64_t capacityAndForm;

        uint64_t capacity() const { return capacityAndForm & ~(kLarge | kMedium); }
    };

    bool isSmall() const { return (mSmall[kSmallCapacity] & 0xC0) == 0; }
    bool isLarge() const { return (mSmall[kSmallCapacity] & 0xC0) == 0x40; }
    bool isShared() const;

    void swap(String& other) noexcept { std::swap(mHeap, other.mHeap); }
    void release();
    void setSize(uint64_t size);
    void moveToBlock(uint64_t capacity);
    char* grow(uint64_t extra);  // returns the first new character

    union {
        char mSmall[24];
        Heap mHeap;
    };
};

}  // namespace com::zq::plinthkit
