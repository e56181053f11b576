// Makes the leaves that nodes need but don't build themselves (key::kModuleFactory): a decoder's codecer, the
// audio outlet's voice, the video outlet's render. It keeps nothing, and any thread may call it.
#pragma once

#include "runtime/engine/AVSource.h"

namespace nimbrel::qxplayer {
class AVWindow;
}

namespace com::zq::qxm::player {

class AVCodecer;
class AVRender;
class AVVoice;

class AVFactory : public plinthkit::BaseRef {
public:
    // The first two empty the holder and answer 0 when they have filled it, else -1.
    virtual int createCodecer(int32_t streamType, AVSource* decoder, Strong<AVCodecer>& out,
                              int32_t codecId) = 0;
    // node::kSdl2Voice or node::kDummyVoice.
    virtual int createVoicer(int32_t voiceType, AVValue* outlet, Strong<AVVoice>& out) = 0;
    // Always fills the holder: with the dummy render when nothing can draw into the window, which may be
    // null.
    virtual void createRender(Strong<AVRender>& out, int32_t mediaType, AVSource* outlet,
                              nimbrel::qxplayer::AVWindow* window) = 0;

    // No optional audio processor comes with the engine; the audio graph goes on without.
    virtual int createNoAudioEffect(int32_t /*effectType*/, AVValue* /*graph*/, Strong<AVSource>& out) {
        out.reset();
        return -1;
    }
};

}  // namespace com::zq::qxm::player
