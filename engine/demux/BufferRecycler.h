// Keeps the buffers that a node's readers release, so that a steady stream needs no new ones.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "runtime/engine/AVBuffer.h"

namespace com::zq::qxm::player {

// Any thread. Held through Strong: each buffer that is out keeps it alive.
template <class Buffer>
class BufferRecycler final : public AVRecycle {
public:
    // A used buffer, or a new one made with the arguments.
    Buffer* take(auto... arguments) {
        Buffer* buffer = nullptr;
        if (std::lock_guard lock(mMutex); !mFree.empty()) {
            buffer = mFree.back().release();
            mFree.pop_back();
        }
        if (!buffer) buffer = new Buffer(arguments...);
        buffer->setLink(this);
        return buffer;
    }

    void recycle(AVBuffer* buffer) override {
        std::lock_guard lock(mMutex);
        mFree.emplace_back(static_cast<Buffer*>(buffer));
    }

private:
    std::mutex mMutex;
    std::vector<std::unique_ptr<Buffer>> mFree;
};

}  // namespace com::zq::qxm::player
