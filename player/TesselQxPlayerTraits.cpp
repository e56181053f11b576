#include "player/TesselQxPlayerTraits.h"

#include <atomic>
#include <functional>

namespace tesselplayer::module {

namespace {

using com::zq::plinthkit::String;
using namespace nimbrel::qxplayer;

constexpr int32_t kPackedFormats = 5;  // as many planar ones follow

template <class Interface>
class Trait : public QxNativeTrait {
public:
    using Callback = Interface;

protected:
    Trait(TraitType type, const void* table, std::shared_ptr<TesselTraitLink> link)
        : QxNativeTrait(type, kSubType, table), mLink(std::move(link)) {}

    template <class Call>
    static void tell(QxNativeTrait* trait, Call&& call) {
        if (trait) static_cast<Trait*>(trait)->mLink->template call<Callback>(call);
    }

    // -1 when nobody listens.
    template <class Call>
    static int32_t ask(QxNativeTrait* trait, Call&& call) {
        int32_t answer = -1;
        tell(trait, [&](Callback& callback) { answer = call(callback); });
        return answer;
    }

private:
    static constexpr int32_t kSubType = 1;

    const std::shared_ptr<TesselTraitLink> mLink;
};

class TesselQxPlayerLiveCallbackTrait final : public Trait<TesselLiveTraitCallback> {
public:
    explicit TesselQxPlayerLiveCallbackTrait(std::shared_ptr<TesselTraitLink> link)
        : Trait(kLiveTrait, &kFunctions, std::move(link)) {}

private:
    static void seiImmediately(QxNativeTrait* trait, int32_t size, const uint8_t* data) {
        tell(trait, [&](Callback& to) { to.onSeiImmediately(size, reinterpret_cast<const char*>(data)); });
    }
    static void packetInfo(QxNativeTrait* trait, int32_t stream, int64_t dts, int64_t pts,
                           const String& json) {
        tell(trait, [&](Callback& to) { to.onPacketDidReceive(stream, dts, pts, json.toStdString()); });
    }
    static void streamText(QxNativeTrait* trait, int32_t stream, int64_t dts, int64_t pts,
                           const String& text) {
        tell(trait, [&](Callback& to) { to.onFrameWillRender(stream, dts, pts, text.toStdString()); });
    }
    static void rawData(QxNativeTrait* trait, const uint8_t* data, int32_t size) {
        tell(trait, [&](Callback& to) { to.onReceiveBinarySei(data, size); });
    }
    static void taggedText(QxNativeTrait* trait, int64_t pts, int64_t seiType, const String& text) {
        tell(trait, [&](Callback& to) { to.onSeiDataParsed(pts, seiType, text.toStdString()); });
    }

    static constexpr LiveFunctions kFunctions{seiImmediately, packetInfo, streamText, rawData, taggedText};
};

class TesselQxPlayerAbrCallbackTrait final : public Trait<TesselAbrTraitCallback> {
public:
    explicit TesselQxPlayerAbrCallbackTrait(std::shared_ptr<TesselTraitLink> link)
        : Trait(kLiveAbrTrait, &kFunctions, std::move(link)) {}

private:
    static void record(QxNativeTrait* trait, int64_t value, const String& text) {
        tell(trait, [&](Callback& to) { to.onAbrEvent(value, text.toStdString()); });
    }

    static constexpr LiveAbrFunctions kFunctions{record};
};

class TesselQxPlayerVoiceCallbackTrait final : public Trait<TesselVoiceTraitCallback> {
public:
    TesselQxPlayerVoiceCallbackTrait(std::shared_ptr<TesselTraitLink> link, bool isProxy)
        : Trait(isProxy ? kAudioProxyTrait : kVoiceTrait,
                isProxy ? static_cast<const void*>(&kProxyFunctions) : &kVoiceFunctions, std::move(link)) {}

private:
    using Self = TesselQxPlayerVoiceCallbackTrait;

    static int32_t open(QxNativeTrait* trait, const AudioFormatRecord* format) {
        if (!trait || !format) return -1;
        const bool isPlanar = format->sampleFormat / kPackedFormats == 1;
        static_cast<Self*>(trait)->mPlanes = isPlanar ? format->channels : 1;
        const AudioMediaInfo info{format->sampleRate, format->samplesPerFrame, format->reserved,
                                  format->channels,   format->sampleFormat,    format->duration};
        return ask(trait, [&](Callback& to) { return to.onAudioOpen(info); });
    }
    static int32_t write(QxNativeTrait* trait, AudioFrameRecord* frame) {
        if (!frame || !frame->planes || frame->planeBytes < 1) return -1;
        return ask(trait, [&](Callback& to) {
            const int32_t planes = static_cast<Self*>(trait)->mPlanes;
            return to.onAudioWrite({frame->planes, planes, frame->planeBytes, frame->samples, frame->pts});
        });
    }
    template <void (Callback::*operation)()>
    static void signal(QxNativeTrait* trait) {
        tell(trait, std::mem_fn(operation));
    }
    static int32_t query(QxNativeTrait* trait) { return ask(trait, std::mem_fn(&Callback::onAudioQuery)); }
    static void proxyOpen(QxNativeTrait* trait, const AudioFormatRecord* format) { open(trait, format); }
    static void proxyWrite(QxNativeTrait* trait, AudioFrameRecord* frame) { write(trait, frame); }

    static constexpr VoiceFunctions kVoiceFunctions{open,
                                                    write,
                                                    signal<&Callback::onAudioPause>,
                                                    signal<&Callback::onAudioResume>,
                                                    signal<&Callback::onAudioFlush>,
                                                    signal<&Callback::onAudioClose>,
                                                    query};
    static constexpr AudioProxyFunctions kProxyFunctions{proxyOpen, proxyWrite,
                                                         signal<&Callback::onAudioClose>};

    std::atomic<int32_t> mPlanes = 0;  // of the last open
};

template <class Native, class... Arguments>
TesselTrait make(TraitCallback* callback, Arguments... arguments) {
    // A listener may have several of the interfaces, and may have given us another one.
    auto* listener = dynamic_cast<typename Native::Callback*>(callback);
    if (!listener) return {};
    const auto link = std::make_shared<TesselTraitLink>(listener);
    return {new Native(link, arguments...), link};
}

}  // namespace

TesselTrait makeTrait(TesselTraitType type, TraitCallback* callback) {
    using enum TesselTraitType;
    switch (type) {
        case kLiveCallbackTrait:
            return make<TesselQxPlayerLiveCallbackTrait>(callback);
        case kAbrCallbackTrait:
            return make<TesselQxPlayerAbrCallbackTrait>(callback);
        case kExtVoiceCallbackTrait:
        case kProxyVoiceCallbackTrait:
            return make<TesselQxPlayerVoiceCallbackTrait>(callback, type == kProxyVoiceCallbackTrait);
        default:
            return {};
    }
}

}  // namespace tesselplayer::module
