#include "api/TraitRelay.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/library_call.h"

namespace tesselplayer::orvane {

using namespace module;

namespace {

enum MediaType : int32_t { kVideo, kAudio };

// By sample format; the same again follow as planar ones.
constexpr int32_t kBitDepths[] = {8, 16, 32, 32, 64};
constexpr int32_t kPackedFormats = std::size(kBitDepths);

bool measuresSeiDelay() {
    return TesselConfig::getGlobalCorvelConfig()->mEnableLiveSeiDelayLogger.value != 0;
}

}  // namespace

void TraitRelay::openLiveTrait() {
    mPlayer.mediaPlayer->openTrait(TesselTraitType::kLiveCallbackTrait,
                                   static_cast<TesselLiveTraitCallback*>(this));
}

void TraitRelay::onSeiImmediately(int32_t size, const char* content) {
    if (size <= 0 || !content) return;
    mPlayer.thread.postTask([this, text = std::string(content, size)] {
        TESSEL_LOGD(mPlayer.id, "size: %zu content: %s", text.size(), module::textForLog(text).c_str());
        mNotices.onSei(text);
    });
}

void TraitRelay::onReceiveBinarySei(const uint8_t* data, int32_t size) {
    if (size <= 0 || !data) return;
    mPlayer.thread.postTask([this, size, bytes = std::vector(data, data + size)] {
        if (mPlayer.config->getConfiguration().enableBinarySei ||
            mPlayer.settings()->EnableReceiveBinarySei == 1)
            mPlayer.observer->onReceiveBinarySeiMessage(mPlayer.owner, bytes.data(), size);
    });
}

void TraitRelay::onSeiDataParsed(int64_t pts, int64_t type, const std::string& content) {
    if (measuresSeiDelay())
        mPlayer.thread.postTask([=, this] { mPlayer.logger().onSeiDataParsed(pts, type, content); });
}

void TraitRelay::onPacketDidReceive(int32_t mediaType, int64_t dts, int64_t pts, const std::string&) {
    if (measuresSeiDelay())
        mPlayer.thread.postTask([=, this] { mPlayer.logger().onPacketDidReceive(mediaType, dts, pts); });
}

void TraitRelay::onFrameWillRender(int32_t mediaType, int64_t dts, int64_t pts, const std::string& info) {
    mPlayer.thread.postTask([=, this] {
        mPlayer.stream.lastRenderDts = dts;
        if (measuresSeiDelay()) mPlayer.logger().onFrameWillRender(mediaType, pts);
        if (mPlayer.settings()->EnableFrameNotifyOpt == 0) reportRenderMetaInfo(mediaType, pts, info);
    });
}

void TraitRelay::reportRenderMetaInfo(int32_t mediaType, int64_t pts, const std::string& info) {
    const auto isOn = [&](const char* key) { return mPlayer.properties().getInt(key, 0) != 0; };
    if (mediaType == kVideo && isOn("SarnexKeyEnableVideoRenderMetaInfoCallback")) {
        mPlayer.observer->onVideoRenderMetaInfo(mPlayer.owner, {pts});
    } else if (mediaType == kAudio && isOn("SarnexKeyEnableAudioRenderMetaInfoCallback")) {
        if (!info.empty() && info != "null") pts = base::TesselJSONObject(info).optLong("OriginalPts", pts);
        mPlayer.observer->onAudioRenderMetaInfo(mPlayer.owner, {pts});
    }
}

void TraitRelay::enableAudioFrameObserver(bool enable, bool enableRendering,
                                          OrvaneAudioBufferType bufferType) {
    if (mNativeAudioProcessor) {
        TESSEL_LOGW(mPlayer.id, "has set native audio process, disable 'enableAudioFrameObserver' api.");
        return;
    }
    if (!enable) return changeVoiceTrait(TesselTraitType::kUnknown);
    mAudioFrameBufferType = bufferType;
    changeVoiceTrait(enableRendering ? TesselTraitType::kProxyVoiceCallbackTrait
                                     : TesselTraitType::kExtVoiceCallbackTrait);
}

void TraitRelay::setNativeAudioProcessor(const TesselNativeAudioProcessor* processor) {
    mNativeAudioProcessor = processor;
    changeVoiceTrait(TesselTraitType::kProxyVoiceCallbackTrait);
}

void TraitRelay::changeVoiceTrait(TesselTraitType type) {
    if (mVoiceTraitType != TesselTraitType::kUnknown) mPlayer.mediaPlayer->closeTrait(mVoiceTraitType);
    mVoiceTraitType = type;
    if (type != TesselTraitType::kUnknown)
        mPlayer.mediaPlayer->openTrait(type, static_cast<TesselVoiceTraitCallback*>(this));
}

void TraitRelay::postAudio(PlayerThread::Work work) {
    mPlayer.thread.postTask([this, work = std::move(work)] {
        if (mVoiceTraitType != TesselTraitType::kUnknown) work();
    });
}

int32_t TraitRelay::onAudioOpen(const AudioMediaInfo& info) {
    postAudio([this, info] {
        mAudioDeviceFormat = info;
        if (const auto* native = mNativeAudioProcessor; !native) {
            mPlayer.observer->onAudioDeviceOpen(mPlayer.owner, info.sampleRate, info.channels,
                                                info.sampleFormat, info.duration);
        } else if (native->onOpen) {
            platform::callHost([&] {
                native->onOpen(native->userData, info.sampleRate, info.channels,
                               static_cast<int32_t>(info.duration));
            });
        }
    });
    return 0;
}

int32_t TraitRelay::onAudioWrite(AudioFrameInfo&& frame) {
    if (frame.planeCount > 0 && frame.bytesPerPlane > 0 && frame.samples > 0)
        postAudio([this, frame = std::move(frame)] { deliverAudio(frame); });
    return 0;
}

void TraitRelay::deliverAudio(const AudioFrameInfo& frame) {
    if (const auto* native = mNativeAudioProcessor) {
        TesselNativeAudioProcessor::Frame block{
            {}, frame.planeCount, frame.bytesPerPlane, frame.samples, frame.pts};
        std::ranges::copy(frame.planes, block.planes);
        if (!native->onProcess) return;
        return platform::callHost(
            [&] { native->onProcess(native->userData, &block, frame.samples, frame.pts); });
    }
    const int32_t format = mAudioDeviceFormat.sampleFormat;
    const bool isKnown = format >= 0 && format < 2 * kPackedFormats;
    if (format == -1) TESSEL_CHECK_FAILED_MSG("false", "audio format not support");
    const OrvaneAudioFrame sound{
        .bufferType = mAudioFrameBufferType,
        .sampleRate = mAudioDeviceFormat.sampleRate,
        .channels = mAudioDeviceFormat.channels,
        .bitDepth = isKnown ? kBitDepths[format % kPackedFormats] : 0,
        .planar = isKnown && format >= kPackedFormats,
        .pts = frame.pts,
        .data = frame.planes.data(),
        .bufferLength = static_cast<uint64_t>(frame.bytesPerPlane),
        .samples = frame.samples,
    };
    mPlayer.observer->onRenderAudioFrame(mPlayer.owner, sound);
}

void TraitRelay::onAudioClose() {
    postAudio([this] {
        if (const auto* native = mNativeAudioProcessor; !native) {
            mPlayer.observer->onAudioDeviceClose(mPlayer.owner);
        } else if (native->onClose) {
            native->onClose(native->userData);
        }
    });
}

}  // namespace tesselplayer::orvane
