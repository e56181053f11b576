// What the two sample converters share: formats, time stamps, and the buffers in which results are lent out.
#pragma once

#include <deque>
#include <vector>

#include "engine/audio/AudioFormat.h"
#include "engine/audio/filter/AVFilter.h"
#include "runtime/engine/AVList.h"

struct AVAudioFifo;

namespace com::zq::qxm::ffmpeg {

// Use: setup(), start(), then write() and read() in turn, all on one thread. stop() may come from any thread.
// A buffer that has been read keeps the converter alive until it is released, on whatever thread.
class FFSampleBase : public AVFilter, public AVRecycle {
public:
    static constexpr int32_t kNothingReady = 4;

    FFSampleBase(AVValue* graph, int32_t bufferCount);
    ~FFSampleBase() override;

    // Opens the converter, unless it is open with these settings already. 0, or the media library's error.
    int32_t setup(const AudioFormat& in, const AudioFormat& out, float tempo);
    int32_t start() override;
    int32_t stop() override;  // ends a waiting read()

    // Converts a frame of the input format. A new serial drops what the converter holds back.
    int32_t write(AVBuffer* buffer) override;
    // Makes what the converter holds back ready to be read. Writing can go on afterwards.
    void drain();
    // Waits while all buffers are lent out: this is what keeps the pipeline from running ahead of the device.
    // With the key utils::kNoWait there is one more buffer instead. The frame's time is that of its own first
    // sample. 0, kNothingReady, or -1 after stop().
    int32_t read(AVBuffer** out, uint32_t key) override;

    void recycle(AVBuffer* buffer) override;

    // key::kMergeFrames and kMergeSamples: shorter results are collected into frames of that many samples.
    int setIntValue(uint32_t key, int32_t value) override;
    int32_t bufferWaitMs() const { return mBufferWaitMs; }  // of the last read

    // For the pool: forgets the graph and all samples; takes a new graph when the rates are the same.
    void release();
    bool reconfigure(AVValue* graph, int32_t bufferCount, int32_t inRate, int32_t outRate);

protected:
    struct FrameDeleter {
        void operator()(AVFrame* frame) const { av_frame_free(&frame); }
    };
    using FramePtr = std::unique_ptr<AVFrame, FrameDeleter>;

    // Starts afresh with mIn, mOut and mTempo, and may round mTempo to what it can do.
    virtual int32_t openConversion() = 0;
    // Passes the results to queueConverted(). Null ends the conversion and asks for the rest.
    virtual int32_t convert(AVFrame* in) = 0;

    // Both answer null when memory runs out.
    FramePtr emptyFrame();
    FramePtr frameWithRoom(const AudioFormat& format, int32_t samples);
    void queueConverted(FramePtr frame);
    void keepSpare(FramePtr frame);

    AudioFormat mIn, mOut;
    float mTempo = 1;
    double mHeldSeconds = 0;  // of the input: written, and not yet accounted for by a result

private:
    void setBufferCount(int32_t count);
    void restart();
    FramePtr copyRawSamples(AVBuffer& buffer);
    void takeMerged(int32_t samples);
    void stampAndQueue(FramePtr frame);

    utils::AVList<AVBuffer*> mFreeBuffers;
    int32_t mBufferCount = 0;
    int32_t mBufferWaitMs = 0;
    bool mIsOpen = false;

    std::deque<FramePtr> mConverted;
    std::vector<FramePtr> mSpareFrames;  // empty ones

    bool mMergeEnabled = false;
    int32_t mMergeSamples = 0;
    std::unique_ptr<AVAudioFifo, void (*)(AVAudioFifo*)> mMergeFifo;

    // The last input, from which the results take their values.
    struct Input {
        int64_t ptsMs = 0;
        double seconds = 0;
        int32_t serial = 0, streamIndex = 0, counter = 0;
        int64_t sourceTimeTag = -1;
    } mLast;
};

}  // namespace com::zq::qxm::ffmpeg
