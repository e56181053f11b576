#include "engine/player/core/ModuleFactory.h"

#include <SDL_error.h>

#include "engine/audio/voice/AVDummyVoice.h"
#include "engine/audio/voice/SDL2Voice.h"
#include "engine/audio/voice/SDLAudioManager.h"
#include "engine/decode/AVCodecer.h"
#include "engine/demux/MediaLibrary.h"
#include "engine/player/AVNode.h"
#include "engine/video/AVRender.h"
#include "runtime/engine/CodecId.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_factory";

template <class Codecer>
Strong<AVCodecer> makeVideoCodecer(AVSource& decoder, int32_t codecId) {
    if (decoder.getIntValue(option::kDecodeExternInfo, -1) < 1)
        return makeStrong<Codecer>(decoder.parentId());
    return makeStrong<AVVCodecerEx<Codecer>>(decoder.parentId(), codecId);
}

}  // namespace

ModuleFactory::ModuleFactory() { registerWithMediaLibrary(); }

int ModuleFactory::createCodecer(int32_t streamType, AVSource* decoder, Strong<AVCodecer>& out,
                                 int32_t codecId, int32_t flags) {
    AV_LOG(2, this, "streamType:%d, codecId:%d, flags:%d", streamType, codecId, flags);
    out.reset();
    if (streamType == AVSource::kAudio) {
        out = makeStrong<FFACodecer>(decoder->parentId());
    } else if (streamType == AVSource::kVideo) {
        const int32_t enabled = decoder->getIntValue(option::kHardwareDecodeEnable, -1);
        AV_LOG(2, this, "isHWDecode enable %d, mode %d", enabled,
               decoder->getIntValue(option::kMediaCodecAsyncEnable, 0));
        const bool inHardware =
            enabled && !(flags & kForceSoftware) && (codecId == CodecId::kH264 || codecId == CodecId::kHevc);
        out = inHardware ? makeVideoCodecer<WinVCodecer>(*decoder, codecId)
                         : makeVideoCodecer<FFVCodecer>(*decoder, codecId);
    }
    if (!out) return -1;
    out->setNotifyer(decoder);
    return 0;
}

int ModuleFactory::createVoicer(int32_t voiceType, AVValue* outlet, Strong<AVVoice>& out) {
    out.reset();
    if (voiceType == node::kDummyVoice) {
        out = makeStrong<AVDummyVoice>(outlet);
    } else if (voiceType == node::kSdl2Voice && SDLAudioManager::instance().init()) {
        out = makeStrong<SDL2Voice>(outlet);
    } else if (voiceType == node::kSdl2Voice) {
        AV_LOG(2, this, "unable to init SDL audio : %s", SDL_GetError());
    }
    return out ? 0 : -1;
}

void ModuleFactory::createRender(Strong<AVRender>& out, int32_t mediaType, AVSource* outlet,
                                 AVWindow* window) {
    // A host that binds a window and says no more wants to see the picture.
    const int32_t desired =
        refValue<AVConfig>(*outlet, key::kConfig)
            ->getIntValue(option::kDesiredRenderType, static_cast<int32_t>(RenderType::kAccelerated));
    AV_LOG(2, this, "mediaType:%d, renderType:%d, desiredType:%d, hardware:%d", mediaType,
           window ? window->kind() : -1, desired, false);
    out = player::createRender(RenderType(desired), AVWindow::Ref(window));
}

}  // namespace com::zq::qxm::player
