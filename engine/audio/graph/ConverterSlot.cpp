/*
 * Builds and tears down the sample converter between two formats. A new one is made, set up and
 * started outside the lock and only then moved into the slot, while clear() and stop() work on the
 * held one under the lock.
 */
#include "engine/audio/graph/ConverterSlot.h"

#include "engine/audio/filter/FFSampleConvert.h"
#include "engine/audio/filter/FFSampleFilter.h"
#include "runtime/engine/QxGlobalConfig.h"

namespace com::zq::qxm::player {

using namespace ffmpeg;

bool ConverterSlot::build(const AudioFormat& in, const AudioFormat& out, float tempo) {
    clear();
    if (in == out && tempo == 1) return true;
    Strong<FFSampleBase> converter = make(in, out, tempo);
    if (converter->setup(in, out, tempo) != 0) {
        converter->release();
        return false;
    }
    converter->start();
    // Setup and start are done by now, so stop() on another thread waits only for the move and
    // never meets a half-built converter.
    std::lock_guard lock(mMutex);
    mConverter = std::move(converter);
    return true;
}

Strong<FFSampleBase> ConverterSlot::make(const AudioFormat& in, const AudioFormat& out, float tempo) {
    enum Pooling { kFilters = 0, kOwnConverters = 1, kSharedConverters = 2 };
    // The setting counts only at tempo 1; at 1.5 the filter is made whatever it says.
    const int32_t pooling = getGlobalIntValue(QxGlobalConfig::kSampleFilterPooling, kFilters);
    // Only the filter keeps the pitch at another tempo.
    if (pooling == kFilters || tempo != 1) return makeStrong<FFSampleFilter>(&mGraph, mBufferCount);
    if (pooling != kSharedConverters) return makeStrong<FFSampleConvert>(&mGraph, mBufferCount);
    return FFSampleFilterPool::instance().acquire(&mGraph, mBufferCount, in.sampleRate, out.sampleRate);
}

void ConverterSlot::clear() {
    std::lock_guard lock(mMutex);
    if (!mConverter) return;
    mConverter->stop();
    mConverter->release();
    mConverter.reset();
}

void ConverterSlot::stop() {
    std::lock_guard lock(mMutex);
    if (mConverter) mConverter->stop();
}

}  // namespace com::zq::qxm::player
