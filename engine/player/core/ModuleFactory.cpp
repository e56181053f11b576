#include "engine/player/core/ModuleFactory.h"

#include "engine/audio/voice/AVDummyVoice.h"
#include "engine/audio/voice/SDL2Voice.h"
#include "engine/decode/AVCodecer.h"
#include "engine/demux/MediaLibrary.h"
#include "engine/player/AVNode.h"
#include "engine/video/AVRender.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_factory";

}  // namespace

ModuleFactory::ModuleFactory() { registerWithMediaLibrary(); }

int ModuleFactory::createCodecer(int32_t streamType, AVSource* decoder, Strong<AVCodecer>& out,
                                 int32_t codecId) {
    AV_LOGI(this, "streamType:%d, codecId:%d", streamType, codecId);
    out.reset();
    if (streamType == AVSource::kAudio) {
        out = makeStrong<FFACodecer>(decoder->parentId());
    } else if (streamType == AVSource::kVideo && decoder->getIntValue(option::kDecodeExternInfo, 0) > 0) {
        out = makeStrong<AVVCodecerEx>(decoder->parentId());
    } else if (streamType == AVSource::kVideo) {
        out = makeStrong<FFVCodecer>(decoder->parentId());
    }
    if (!out) return -1;
    out->setNotifyer(decoder);
    return 0;
}

int ModuleFactory::createVoicer(int32_t voiceType, AVValue* outlet, Strong<AVVoice>& out) {
    out.reset();
    if (voiceType == node::kDummyVoice) {
        out = makeStrong<AVDummyVoice>(outlet);
    } else if (voiceType == node::kSdl2Voice) {
        out = makeStrong<SDL2Voice>(outlet);
    }
    return out ? 0 : -1;
}

void ModuleFactory::createRender(Strong<AVRender>& out, int32_t mediaType, AVSource* outlet,
                                 AVWindow* window) {
    // A host that binds a window and says no more wants to see the picture.
    const int32_t desired =
        refValue<AVConfig>(*outlet, key::kConfig)
            ->getIntValue(option::kDesiredRenderType, static_cast<int32_t>(RenderType::kAccelerated));
    AV_LOGI(this, "mediaType:%d, renderType:%d, desiredType:%d, hardware:%d", mediaType,
            window ? window->kind() : -1, desired, false);
    out = player::createRender(RenderType(desired), AVWindow::Ref(window));
}

}  // namespace com::zq::qxm::player
