// A place in the audio graph's chain for a sample converter, which is replaced whenever a format or the tempo
// changes.
#pragma once

#include <mutex>

#include "engine/audio/filter/FFSampleBase.h"

namespace com::zq::qxm::player {

// stop() may come from any thread, the rest belongs to the graph's.
class ConverterSlot {
public:
    ConverterSlot(AVValue& graph, int32_t bufferCount) : mGraph(graph), mBufferCount(bufferCount) {}
    ~ConverterSlot() { clear(); }

    // Leaves the slot empty when there is nothing to convert, and on failure.
    bool build(const AudioFormat& in, const AudioFormat& out, float tempo);
    void clear();
    void stop();  // ends a waiting read

    ffmpeg::FFSampleBase* get() const { return mConverter.get(); }

private:
    Strong<ffmpeg::FFSampleBase> make(const AudioFormat& in, const AudioFormat& out, float tempo);

    AVValue& mGraph;
    const int32_t mBufferCount;

    std::mutex mMutex;  // held to change mConverter, and by other threads to use it
    Strong<ffmpeg::FFSampleBase> mConverter;
};

}  // namespace com::zq::qxm::player
