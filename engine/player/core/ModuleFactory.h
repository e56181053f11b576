// The codecers, voices and renders that this engine has. All its codecers work in software, whatever
// option::kHardwareDecodeEnable asks for.
#pragma once

#include "engine/player/AVFactory.h"

namespace com::zq::qxm::player {

class ModuleFactory final : public AVFactory {
public:
    ModuleFactory();  // the first one of the process registers the engine with the media library

    int createCodecer(int32_t streamType, AVSource* decoder, Strong<AVCodecer>& out,
                      int32_t codecId) override;
    int createVoicer(int32_t voiceType, AVValue* outlet, Strong<AVVoice>& out) override;
    void createRender(Strong<AVRender>& out, int32_t mediaType, AVSource* outlet,
                      nimbrel::qxplayer::AVWindow* window) override;
};

}  // namespace com::zq::qxm::player
