// Memory for the pictures that the media library decodes.
#pragma once

#include <mutex>

#include "engine/demux/LibraryObjects.h"

namespace com::zq::qxm::player {

// The pictures lie in mappings of their own, which a decoder uses again.
class MappedPictures {
public:
    // Before the decoder is opened. This outlives the decoder; pictures may outlive both.
    void install(AVCodecContext& context, const AVCodec& codec);

private:
    static int getBuffer(AVCodecContext* context, AVFrame* frame, int flags);
    AVBufferRef* take(size_t size);

    std::mutex mMutex;  // the decoder's threads share the members below
    std::unique_ptr<AVBufferPool, LibraryDeleter<av_buffer_pool_uninit>> mPool;
    size_t mSize = 0;
};

}  // namespace com::zq::qxm::player
