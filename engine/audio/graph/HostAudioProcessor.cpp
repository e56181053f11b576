/*
 * Passes planar float frames to the host's proxy or native processor and keeps that binding up to
 * date. setFormat() stores the format and binds at once, update() carries out pending requests
 * between frames, and both go through bind(), which closes what is open before it opens the next.
 * process() then calls whatever is bound and leaves other sample formats untouched.
 */
#include "engine/audio/graph/HostAudioProcessor.h"

#include "engine/audio/HostRecords.h"
#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "audio_graph";

}  // namespace

void HostAudioProcessor::setFormat(const AudioFormat& format, int64_t durationMs) {
    mFormat = formatRecord(format.as(AV_SAMPLE_FMT_FLTP), 0, durationMs);
    mRebind = false;
    bind();
}

void HostAudioProcessor::update() {
    if (mNative && mUnbindNative && mPanel.getIntValue(option::kEnableCheckUnbindAudioProcessor, 0) == 1) {
        AV_LOGI(this, "check unbind audio processor");
        // close() empties mNative, so the pointer is kept here for the two calls that have to
        // follow it.
        NativeAudioProcessor* native = mNative;
        close();
        native->release(NativeAudioProcessor::kReleasedByGraph);
        native->setReleased(true);
        mPanel.setPtrValue(key::kNativeAudioProcessor, nullptr);  // or it would be bound again at once
        mUnbindNative = false;
    }
    // A trait comes with a request to bind it, a native processor without.
    const bool nativeCameLate = !isOpen() && !mHadProxy && mPanel.getPtrValue(key::kNativeAudioProcessor) &&
                                mPanel.getIntValue(option::kEnableSetAudioProcessorAfterPlay, 0) != 0;
    // The exchange stands first so that a request is used up even if a late native processor would
    // bind anyway. One that arrives during bind() stays for the next frame.
    if (mRebind.exchange(false) || nativeCameLate) bind();
}

void HostAudioProcessor::bind() {
    const plinthkit::RefPtr<AudioProxyInterface> proxy = mPanel.traits().get<AudioProxyInterface>();
    // While an unbind is pending and there is no trait, neither new nor bound, the present state
    // is left alone.
    if (!proxy && !mProxy && mUnbindNative) return;
    close();
    mHadProxy |= static_cast<bool>(proxy);
    mProxy = proxy;
    if (!mHadProxy)
        mNative = static_cast<NativeAudioProcessor*>(mPanel.getPtrValue(key::kNativeAudioProcessor));

    if (isOpen()) AV_LOGI(this, "enter audioOpen");
    if (mProxy) mProxy->audioOpen(mFormat);
    if (mNative) {
        mNative->open(mFormat.sampleRate, mFormat.channels, static_cast<int32_t>(mFormat.duration),
                      mFormat.sampleFormat);
    }
}

void HostAudioProcessor::close() {
    if (isOpen()) AV_LOGI(this, "delete audio processor");
    if (mProxy) std::exchange(mProxy, nullptr)->audioClose();
    if (mNative) std::exchange(mNative, nullptr)->close();
}

void HostAudioProcessor::process(AVBuffer& buffer) {
    const AVFrame* frame = isOpen() ? audioFrameOf(buffer) : nullptr;
    if (!frame || frame->format != AV_SAMPLE_FMT_FLTP) return;
    HostFrame record(*frame);
    if (mProxy) mProxy->audioProcess(record);
    if (mNative) mNative->process(record.planes, record.samples, record.pts);
}

}  // namespace com::zq::qxm::player
