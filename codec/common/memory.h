// The decoders' large buffers: aligned for SIMD kernels, null instead of an exception when memory runs out.
#pragma once

#include <cstddef>
#include <memory>
#include <type_traits>

// Zero-filled and 64-byte aligned; null when size exceeds 0x7FFFFFBF or memory is short. The tag names the
// buffer's purpose. From a megabyte on, memory comes in huge pages, which may cost up to twice the size.
void* qx_mallocz(size_t size, const char* tag);
void qx_free(void* memory);

struct QX_FREE {
    void operator()(void* memory) const { qx_free(memory); }
};

// An array that follows the stream: it grows and never shrinks, and growing drops its contents.
template <typename T>
class QX_ARRAY {
public:
    // Zeroes what it allocates anew. False when memory is short; the array is empty then.
    bool reserve(size_t count, const char* tag) {
        static_assert(std::is_trivially_copyable_v<T>);
        if (count <= mCapacity) return true;
        mData.reset();
        mCapacity = 0;
        mData.reset(static_cast<T*>(qx_mallocz(count * sizeof(T), tag)));
        if (!mData) return false;
        mCapacity = count;
        return true;
    }

    T* data() const { return mData.get(); }
    size_t capacity() const { return mCapacity; }
    T& operator[](size_t i) const { return mData.get()[i]; }

private:
    std::unique_ptr<T, QX_FREE> mData;
    size_t mCapacity = 0;
};
