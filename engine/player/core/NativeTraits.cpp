#include "engine/player/core/NativeTraits.h"

#include "engine/player/TextValues.h"
#include "platform/library_call.h"
#include "runtime/engine/AVLogger.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

namespace {

using namespace nimbrel::qxplayer;

constexpr char kLogFile[] = "native_traits";

plinthkit::String stringOf(std::string_view text) { return {text.data(), text.size()}; }
int64_t ptsOf(AVBuffer* buffer) { return buffer->getInt64Value(key::kPts, -1); }
int64_t dtsOf(AVBuffer* buffer) { return buffer->getInt64Value(key::kDts, -1); }

template <class Interface, class Functions>
class NativeTrait : public Interface {
public:
    explicit NativeTrait(QxNativeTrait* native)
        : Interface(native),
          mTable(native->table() ? static_cast<const Functions*>(native->table()) : &kNone) {}

protected:
    // For the entries without a result. False when the host has left it out.
    template <class Entry, class... Arguments>
    bool call(Entry Functions::*entry, Arguments&&... arguments) {
        if (!(mTable->*entry)) return false;
        platform::callHost([&] { (mTable->*entry)(this->native(), std::forward<Arguments>(arguments)...); });
        return true;
    }
    // The host's farewell.
    bool close() {
        if (mTable->close) mTable->close(this->native());
        return mTable->close != nullptr;
    }

    const Functions* const mTable;

private:
    static constexpr Functions kNone{};
};

class NativeVoiceTrait final : public NativeTrait<AudioVoiceInterface, VoiceFunctions> {
public:
    explicit NativeVoiceTrait(QxNativeTrait* native) : NativeTrait(native) {
        AV_LOGI(this, "voiceTrait:%p, c_funcs:%p set", native, mTable);
    }

    int32_t audioOpen(const AudioFormatRecord& format) override {
        AV_LOGI(this, "voiceTrait:%p, sampleRate:%d,frameSampleNB:%d,channels:%d,format:%d,duration:%ld",
                mTable, format.sampleRate, format.samplesPerFrame, format.channels, format.sampleFormat,
                format.duration);
        const int32_t result =
            mTable->open ? platform::callHost([&] { return mTable->open(native(), &format); }) : -1;
        log(result == 0 ? "open success" : "open failed");
        return result;
    }
    int32_t audioWrite(AudioFrameRecord& frame) override {
        return mTable->write ? platform::callHost([&] { return mTable->write(native(), &frame); }) : -1;
    }
    int32_t audioPause() override { return command(&VoiceFunctions::pause, "pause"); }
    int32_t audioResume() override { return command(&VoiceFunctions::resume, "resume"); }
    int32_t audioFlush() override { return command(&VoiceFunctions::flush, "flush"); }
    int32_t audioClose() override {
        if (mTable->close) log("close");
        return close() ? 0 : -1;
    }
    int32_t audioQuery() override {
        return mTable->query ? platform::callHost([&] { return mTable->query(native()); }) : 0;
    }

private:
    int32_t command(decltype(&VoiceFunctions::pause) entry, const char* name) {
        if (mTable->*entry) log(name);
        return call(entry) ? 0 : -1;
    }
    void log(const char* what) { AV_LOGI(this, "voiceTrait:%p, context:%p %s", mTable, native(), what); }
};

class NativeAudioProxyTrait final : public NativeTrait<AudioProxyInterface, AudioProxyFunctions> {
public:
    using NativeTrait::NativeTrait;

    void audioOpen(const AudioFormatRecord& format) override { call(&AudioProxyFunctions::open, &format); }
    void audioProcess(AudioFrameRecord& frame) override { call(&AudioProxyFunctions::process, &frame); }
    void audioClose() override { close(); }
};

class NativeLiveCallback final : public NativeTrait<AVLiveCallback, LiveFunctions> {
public:
    using NativeTrait::NativeTrait;

    void onRawData(AVBuffer* buffer) override {
        call(&LiveFunctions::rawData, static_cast<const uint8_t*>(buffer->data()),
             static_cast<int32_t>(buffer->size()));
    }
    void onSeiImmediately(const uint8_t* data, int32_t size) override {
        call(&LiveFunctions::seiImmediately, size, data);
    }
    void onTaggedText(AVBuffer* pack) override {
        call(&LiveFunctions::taggedText, ptsOf(pack), pack->getInt64Value(key::kSeiType, -1),
             stringOf(textOf(*pack)));
    }
    void onPacketInfo(AVBuffer* packet) override {
        const int32_t stream = packet->getIntValue(key::kStreamIndex, -1);
        const char* json = "{}";
        if (stream == AVSource::kVideo) {
            json = packet->getIntValue(key::kPacketFlags, -1) & 1 ? R"({"keyframe":true})"
                                                                  : R"({"keyframe":false})";
        }
        call(&LiveFunctions::packetInfo, stream, dtsOf(packet), ptsOf(packet), stringOf(json));
    }
    void onStreamText(AVBuffer* frame, std::string_view text) override {
        call(&LiveFunctions::streamText, frame->getIntValue(key::kMediaType, -1), dtsOf(frame), ptsOf(frame),
             stringOf(text));
    }
};

class NativeLiveAbrCallback final : public NativeTrait<AVLiveAbrCallback, LiveAbrFunctions> {
public:
    using NativeTrait::NativeTrait;

    void onAbrRecord(int64_t elapsedMs, std::string_view text) override {
        call(&LiveAbrFunctions::record, elapsedMs, stringOf(text));
    }
};

}  // namespace

plinthkit::RefPtr<TraitObject> wrapNativeTrait(int32_t type, QxNativeTrait* native) {
    if (!native) return nullptr;
    switch (type) {
        case kVoiceTrait:
            return plinthkit::makeRef<NativeVoiceTrait>(native);
        case kAudioProxyTrait:
            return plinthkit::makeRef<NativeAudioProxyTrait>(native);
        case kLiveTrait:
            return plinthkit::makeRef<NativeLiveCallback>(native);
        case kLiveAbrTrait:
            return plinthkit::makeRef<NativeLiveAbrCallback>(native);
        default:
            native->releaseNativeObj();
            return nullptr;
    }
}

}  // namespace com::zq::qxm::player
