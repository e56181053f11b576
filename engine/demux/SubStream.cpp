/*
 * Reads the packets of a subtitle file through a Demuxer, which lives from a successful open()
 * until close() or the next open(). The URL must be set before open(). stop() sets the interrupter
 * that the context hands to the demuxer, and only start() resets it, so it has to come before
 * opening again.
 */
#include "engine/demux/SubStream.h"

#include <cstring>

#include "engine/demux/LibraryObjects.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/FFPktBuffer.h"

namespace com::zq::qxm::player {

int SubStream::setFloatValue(uint32_t key, const void* data, size_t size) {
    if (keyId(key) != key::kSubtitleUrl || !data) return -1;
    const auto* text = static_cast<const char*>(data);
    mUrl.assign(text, strnlen(text, size));
    return 0;
}

int32_t SubStream::open() {
    // Goes before the context is replaced, since sources such as SegmentSource keep a reference to
    // it.
    mDemuxer.reset();
    mContext.emplace(InputContext{httpSettingsOf(*this), mInterrupter, mReporter});
    mContext->wantsSubtitles = true;
    if (const int32_t result = Demuxer::open(mUrl, *mContext, &mDemuxer)) return result;
    if (mDemuxer->format(kSubtitle)) return AVSource::open();
    mDemuxer.reset();
    return error::kInvalidData;
}

int32_t SubStream::start() {
    mInterrupter.reset();
    return AVSource::start();
}

int32_t SubStream::stop() {
    mInterrupter.set();
    return AVSource::stop();
}

int32_t SubStream::close() {
    mDemuxer.reset();
    return AVSource::close();
}

int32_t SubStream::read(AVBuffer** out, uint32_t /*key*/) {
    *out = nullptr;
    if (!mDemuxer) return -1;
    auto buffer = std::make_unique<FFPktBuffer>();
    const int32_t result = mDemuxer->read(static_cast<AVPacket*>(buffer->getPtrValue(key::kPacket)));
    // What is neither a packet nor an error, a new format included, ends the track.
    if (result != Demuxer::kPacket) return result < 0 ? result : kEndOfTrack;
    buffer->setIntValue(key::kMediaType, kSubtitle);
    *out = buffer.release();
    return 0;
}

}  // namespace com::zq::qxm::player
