#include "runtime/kit/String.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <cstring>
#include <functional>
#include <new>

namespace com::zq::plinthkit {

static_assert(sizeof(String) == 24 && std::endian::native == std::endian::little);

namespace {

using Count = std::atomic<uint64_t>;  // stands before the characters of a large block

Count& countOf(char* characters) { return *reinterpret_cast<Count*>(characters - sizeof(Count)); }

char* newLargeBlock(uint64_t capacity) {
    char* block = new char[sizeof(Count) + capacity + 1];
    new (block) Count(1);
    return block + sizeof(Count);
}

}  // namespace

String::String(const char* data, uint64_t length) : String() {
    if (length > kSmallCapacity) moveToBlock(length);
    if (length > 0) std::memcpy(grow(length), data, length);
}

String::String(const String& other) : mHeap(other.mHeap) {
    if (isLarge()) {
        countOf(mHeap.data).fetch_add(1, std::memory_order_relaxed);
    } else if (!isSmall()) {
        mHeap.data = new char[mHeap.size + 1];
        mHeap.capacityAndForm = mHeap.size | kMedium;
        std::memcpy(mHeap.data, other.mHeap.data, mHeap.size + 1);
    }
}

String String::fromChars(const char* text) { return text ? String(text, std::strlen(text)) : String(); }

void String::release() {
    if (isSmall()) return;
    if (!isLarge()) {
        delete[] mHeap.data;
    } else if (countOf(mHeap.data).fetch_sub(1, std::memory_order_acq_rel) == 1) {
        delete[](mHeap.data - sizeof(Count));
    }
}

// Acquire: what another thread read through a copy it has dropped was read before we write.
bool String::isShared() const { return isLarge() && countOf(mHeap.data).load(std::memory_order_acquire) > 1; }

uint64_t String::capacity() const {
    if (isSmall()) return kSmallCapacity;
    return isShared() ? mHeap.size : mHeap.capacity();
}

uint64_t String::find(const char* needle, uint64_t pos, uint64_t n) const {
    return StringView(data(), size()).find(needle, pos, n);
}

uint64_t String::find(const char* needle, uint64_t pos) const {
    return find(needle, pos, std::strlen(needle));
}

void String::setSize(uint64_t size) {
    if (isSmall()) {
        mSmall[kSmallCapacity] = static_cast<char>(kSmallCapacity - size);
        mSmall[size] = 0;
    } else {
        mHeap.size = size;
        mHeap.data[size] = 0;
    }
}

void String::moveToBlock(uint64_t capacity) {
    const uint64_t length = size();
    const bool large = capacity >= kLargeFrom;
    char* block = large ? newLargeBlock(capacity) : new char[capacity + 1];
    std::memcpy(block, data(), length + 1);
    release();
    mHeap = {block, length, capacity | (large ? kLarge : kMedium)};
}

char* String::grow(uint64_t extra) {
    const uint64_t oldSize = size(), newSize = oldSize + extra, room = capacity();
    if (newSize > room) {
        if (isSmall()) {
            moveToBlock(std::max(newSize, 2 * kSmallCapacity));
        } else {
            moveToBlock(std::max({newSize, 1 + room * 3 / 2, mHeap.capacity()}));
        }
    }
    setSize(newSize);
    return const_cast<char*>(data()) + oldSize;
}

void String::append(const char* source, uint64_t n) {
    if (n == 0) return;
    // Own characters may move when the string grows.
    const bool isOwn = !std::less<>()(source, begin()) && std::less<>()(source, end());
    const uint64_t offset = isOwn ? source - begin() : 0;
    char* const target = grow(n);
    std::memcpy(target, isOwn ? begin() + offset : source, n);
}

void String::resize(uint64_t n, char fill) {
    const uint64_t oldSize = size();
    if (n > oldSize) {
        std::memset(grow(n - oldSize), fill, n - oldSize);
    } else if (n < oldSize) {
        if (isShared()) {
            *this = String(data(), n);
        } else {
            setSize(n);
        }
    }
}

}  // namespace com::zq::plinthkit
