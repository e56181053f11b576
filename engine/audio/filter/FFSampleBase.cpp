/*
 * Takes audio frames into a conversion and gives the results out in pooled buffers. setup() fixes
 * formats and tempo, write() notes the input's time and tags and calls convert(), queueConverted()
 * merges short results if wanted, and read() moves the finished frames out. What links the two
 * ends is mHeldSeconds, the stretch of input that hasn't come out yet: the output times are
 * computed from it. At the end drain() brings out the rest, whereas a new serial discards it.
 */
#include "engine/audio/filter/FFSampleBase.h"

#include <cmath>

#include "engine/player/AVNode.h"
#include "runtime/engine/FFFrameBuffer.h"
#include "runtime/kit/Time.h"

extern "C" {
#include <libavutil/audio_fifo.h>
}

namespace com::zq::qxm::ffmpeg {

namespace {

constexpr char kLogFile[] = "ff_sample_base";

void** planesOf(AVFrame& frame) { return reinterpret_cast<void**>(frame.extended_data); }

}  // namespace

FFSampleBase::FFSampleBase(AVValue* graph, int32_t bufferCount)
    : AVFilter(graph, node::kSampleFilter), mMergeFifo(nullptr, av_audio_fifo_free) {
    setBufferCount(bufferCount);
}

FFSampleBase::~FFSampleBase() = default;

void FFSampleBase::setBufferCount(int32_t count) {
    // Only a new count rebuilds the pool.
    if (std::exchange(mBufferCount, count) == count) return;
    mFreeBuffers.clear();
    for (int32_t i = 0; i < count; ++i) recycle(new FFAudioBuffer(AVBuffer::kAudioFrame));
}

int32_t FFSampleBase::setup(const AudioFormat& in, const AudioFormat& out, float tempo) {
    if (in.channels < 1 || out.channels < 1) {
        AV_NODE_ERROR("Invalid channel count: src=%d, dst=%d", in.channels, out.channels);
        return AVERROR(EINVAL);
    }
    if (in.sampleRate < 1 || out.sampleRate < 1) {
        AV_NODE_ERROR("Invalid sample rate: src=%d, dst=%d", in.sampleRate, out.sampleRate);
        return AVERROR(EINVAL);
    }
    // The stored formats have their layouts filled in, so the new ones are compared in the same
    // form. If nothing changed, the open conversion goes on with what it holds.
    if (!mIsOpen || mIn != in.withKnownLayout() || mOut != out.withKnownLayout() || mTempo != tempo) {
        restart();
        mIn = in.withKnownLayout();
        mOut = out.withKnownLayout();
        // The tempo scales the time account in stampAndQueue(), so zero and negative values become
        // 1.
        mTempo = tempo > 0 ? tempo : 1;
        // After a failure mIsOpen is still false, and write() tries to open again.
        if (const int32_t result = openConversion(); result != 0) return result;
        mIsOpen = true;
    }
    return AVFilter::open();
}

int32_t FFSampleBase::start() {
    AV_LOGI(this, "start samplefilter %p, src samplerate:%d,channels:%d,sampleformat:%d", this,
            mIn.sampleRate, mIn.channels, mIn.sampleFormat);
    AV_LOGI(this, "start samplefilter %p, dst samplerate:%d,channels:%d,sampleformat:%d", this,
            mOut.sampleRate, mOut.channels, mOut.sampleFormat);
    mFreeBuffers.start();
    return AVFilter::start();
}

int32_t FFSampleBase::stop() {
    mFreeBuffers.stop();
    return AVFilter::stop();
}

// Leaves mConverted alone: those frames have their times and can still be read after drain().
// Callers that want them gone clear them too.
void FFSampleBase::restart() {
    mIsOpen = false;
    mHeldSeconds = 0;
    mMergeFifo.reset();
}

int32_t FFSampleBase::write(AVBuffer* buffer) {
    if (buffer->kind() != AVBuffer::kAudioFrame) return 0;
    const int32_t serial = buffer->getIntValue(key::kSerial, -1);
    // A conversion that still holds sound from before the jump would join it to the new position,
    // so it is dropped together with the frames not yet read.
    if (serial != mLast.serial && mHeldSeconds != 0) {
        AV_LOGI(this, "after seek, old mSerial:%d", mLast.serial);
        restart();
        mConverted.clear();
    }
    // Opens again after a restart(), with the formats that setup() stored.
    if (!mIsOpen && openConversion() != 0) return -1;
    mIsOpen = true;

    AVFrame* frame = audioFrameOf(*buffer);
    // Owns the copy until convert() has returned.
    const FramePtr raw = frame ? nullptr : copyRawSamples(*buffer);
    if (!frame) frame = raw.get();
    // The conversion was opened for exactly this sample format and channel count and would misread
    // other planes.
    if (!frame || frame->format != mIn.sampleFormat || frame->ch_layout.nb_channels != mIn.channels)
        return -1;

    const int64_t pts = buffer->getInt64Value(key::kPts, -1);
    mLast = {.ptsMs = pts == AV_NOPTS_VALUE ? -1 : pts,
             .seconds = static_cast<double>(frame->nb_samples) / mIn.sampleRate,
             .serial = serial,
             .streamIndex = buffer->getIntValue(key::kStreamIndex, 0),
             .counter = buffer->getIntValue(key::kFrameCounter, 0),
             .sourceTimeTag = buffer->getInt64Value(key::kSourceTimeTag, -1)};
    // Added before convert(), as the results queued meanwhile are stamped from this sum and
    // subtracted from it.
    mHeldSeconds += mLast.seconds;
    return convert(frame);
}

FFSampleBase::FramePtr FFSampleBase::copyRawSamples(AVBuffer& buffer) {
    const int32_t samples = buffer.getIntValue(key::kSamplesPerFrame, 0);
    // The product is taken in 64 bits, so a large sample count can't overflow and pass the check.
    if (!buffer.data() || buffer.size() < int64_t{samples} * mIn.bytesPerSampleFrame()) return nullptr;
    FramePtr frame = frameWithRoom(mIn, samples);
    if (!frame) return nullptr;
    std::vector<uint8_t*> planes(mIn.channels);
    // Alignment 1 means that the raw planes follow each other without padding. The new frame may
    // have padding, hence the copy plane by plane.
    av_samples_fill_arrays(planes.data(), nullptr, static_cast<const uint8_t*>(buffer.data()), mIn.channels,
                           samples, mIn.avFormat(), 1);
    av_samples_copy(frame->extended_data, planes.data(), 0, 0, samples, mIn.channels, mIn.avFormat());
    return frame;
}

// A null frame makes the conversion give out what it holds back. The fifo comes second, as that
// may add to it, and its rest goes out even if shorter than the merge size.
void FFSampleBase::drain() {
    if (!mIsOpen) return;
    convert(nullptr);
    if (mMergeFifo && av_audio_fifo_size(mMergeFifo.get()) > 0)
        takeMerged(av_audio_fifo_size(mMergeFifo.get()));
    restart();
}

void FFSampleBase::queueConverted(FramePtr frame) {
    if (frame->nb_samples == 0) return keepSpare(std::move(frame));
    const int32_t waiting = mMergeFifo ? av_audio_fifo_size(mMergeFifo.get()) : 0;
    const int32_t wanted = mMergeEnabled ? mMergeSamples : 0;
    // Long enough frames skip the fifo and keep their length, but only while nothing waits there,
    // or they would overtake earlier samples.
    if (waiting == 0 && frame->nb_samples >= wanted) return stampAndQueue(std::move(frame));

    // Without a fifo nothing waits, so getting here means that wanted is larger than the frame and
    // above 0. The fifo grows by itself when more is written.
    if (!mMergeFifo) mMergeFifo.reset(av_audio_fifo_alloc(mOut.avFormat(), mOut.channels, wanted));
    if (!mMergeFifo) return;
    av_audio_fifo_write(mMergeFifo.get(), planesOf(*frame), frame->nb_samples);
    // If merging was switched off while samples wait, they go out with this frame as one.
    // Otherwise, with 1024 wanted, 600 waiting and 1500 new, two frames leave and 52 samples stay.
    const int32_t size = wanted > 0 ? wanted : waiting + frame->nb_samples;
    for (int32_t count = av_audio_fifo_size(mMergeFifo.get()) / size; count > 0; --count) takeMerged(size);
    keepSpare(std::move(frame));
}

void FFSampleBase::takeMerged(int32_t samples) {
    FramePtr frame = frameWithRoom(mOut, samples);
    if (!frame) return;
    av_audio_fifo_read(mMergeFifo.get(), planesOf(*frame), samples);
    stampAndQueue(std::move(frame));
}

// The media library's own stamps are in mixed units behind a tempo change, and the last input's time is ahead
// by what the conversion holds back. Counting samples is right in all cases.
void FFSampleBase::stampAndQueue(FramePtr frame) {
    // The end of the last input minus all that is held is the time of the first sample not yet
    // out. With a last input at 1000 ms lasting 20 ms and 50 ms held, that is 970 ms.
    frame->pts = mLast.ptsMs + std::llround((mLast.seconds - mHeldSeconds) * 1000);
    // Counted in input time: at tempo 2, 10 ms of output use up 20 ms of input. It follows the
    // stamp, which needs the sum with this frame still in it.
    mHeldSeconds -= static_cast<double>(frame->nb_samples) / mOut.sampleRate * mTempo;
    mConverted.push_back(std::move(frame));
}

int32_t FFSampleBase::read(AVBuffer** out, uint32_t key) {
    *out = nullptr;
    if (mConverted.empty()) return kNothingReady;
    const int64_t startMs = av_gettime_ms();
    AVBuffer* buffer = mFreeBuffers.popTimed(static_cast<int>(key));
    // A caller that won't wait gets a new buffer when the pool is empty; others get -1 if none
    // came in time.
    if (!buffer && key == utils::kNoWait) buffer = new FFAudioBuffer(AVBuffer::kAudioFrame);
    mBufferWaitMs = static_cast<int32_t>(av_gettime_ms() - startMs);
    if (!buffer) return -1;

    AVFrame* frame = audioFrameOf(*buffer);
    // Hands over the sample memory without a copy and leaves the queued frame blank for reuse.
    av_frame_move_ref(frame, mConverted.front().get());
    keepSpare(std::move(mConverted.front()));
    mConverted.pop_front();

    buffer->setIntValue(key::kDataSize, frame->nb_samples * mOut.bytesPerSampleFrame());
    // The tags are those of the newest input, also for frames queued before it.
    buffer->setIntValue(key::kSerial, mLast.serial);
    buffer->setIntValue(key::kStreamIndex, mLast.streamIndex);
    buffer->setIntValue(key::kFrameCounter, mLast.counter);
    buffer->setInt64Value(key::kSourceTimeTag, mLast.sourceTimeTag);
    buffer->setFloatValue(key::kSpeed, &mTempo, sizeof mTempo);
    buffer->setLink(this);
    *out = buffer;
    return 0;
}

void FFSampleBase::recycle(AVBuffer* buffer) { mFreeBuffers.pushFrontAndSignal(buffer); }

int FFSampleBase::setIntValue(uint32_t key, int32_t value) {
    switch (keyId(key)) {
        case key::kMergeFrames:
            mMergeEnabled = value != 0;
            return 0;
        case key::kMergeSamples:
            mMergeSamples = value;
            return 0;
        default:
            return -1;
    }
}

// With nothing held, the conversion stays open, so the filter can be used again without opening it
// anew.
void FFSampleBase::release() {
    if (mHeldSeconds != 0) restart();
    mConverted.clear();
    setNotifyer(nullptr);
}

// Only the rates decide here, and on false nothing has changed. Formats and tempo are compared in
// setup().
bool FFSampleBase::reconfigure(AVValue* graph, int32_t bufferCount, int32_t inRate, int32_t outRate) {
    if (inRate != mIn.sampleRate || outRate != mOut.sampleRate) return false;
    setNotifyer(graph);
    setBufferCount(bufferCount);
    return true;
}

FFSampleBase::FramePtr FFSampleBase::emptyFrame() {
    if (mSpareFrames.empty()) return FramePtr(av_frame_alloc());
    FramePtr frame = std::move(mSpareFrames.back());
    mSpareFrames.pop_back();
    return frame;
}

FFSampleBase::FramePtr FFSampleBase::frameWithRoom(const AudioFormat& format, int32_t samples) {
    if (FramePtr frame = emptyFrame()) {
        frame->format = format.sampleFormat;
        frame->sample_rate = format.sampleRate;
        frame->ch_layout = format.channelLayout();
        frame->nb_samples = samples;
        // Needs the fields above to work out the size. A null frame from emptyFrame() ends in the
        // same error as a failure here.
        if (av_frame_get_buffer(frame.get(), 0) == 0) return frame;
    }
    AV_NODE_ERROR("Error allocating an audio buffer");
    return nullptr;
}

void FFSampleBase::keepSpare(FramePtr frame) {
    // Lets go of the samples; only the empty frame structure is kept for emptyFrame().
    av_frame_unref(frame.get());
    mSpareFrames.push_back(std::move(frame));
}

}  // namespace com::zq::qxm::ffmpeg
