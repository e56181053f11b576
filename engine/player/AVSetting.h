// What the nodes ask of the player that owns them.
#pragma once

#include "runtime/engine/AVBuffer.h"
#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// The hooks through which the base player has the pipeline built. They run on the player's loop, except where
// said, and answer 0 or an error.
class AVSetting : public AVSource {
public:
    AVSetting(int32_t id, int32_t nodeClass, int32_t ownerKind)
        : AVSource(id, nodeClass, ownerKind, nullptr) {}

    virtual int32_t settingInputer() { return -1; }  // makes the formater and registers it
    // Makes and registers the nodes of a layer. The base player opens and starts them.
    virtual int32_t createPipelineLayer(int32_t /*index*/) { return -1; }
    virtual int32_t linkPlayerWithFirstPart(int32_t /*index*/) { return -1; }
    virtual int32_t settingVideoWindow() { return -1; }
    virtual int32_t settingSubtitle() {
        return -1;
    }                                          // makes, registers, opens and starts the subtitle source
    virtual int32_t prepared() { return -1; }  // the last layer runs
    virtual void settingPlayerFail(int32_t code, int32_t category) = 0;

    // On an outlet's thread: a frame is about to be played.
    virtual void handleExternInfo(AVBuffer* /*buffer*/, const plinthkit::String& /*text*/) {}
};

// The category of a failure: what the player does next.
namespace failure {
enum : int32_t { kClose = 0, kStop = 6 };
}  // namespace failure

}  // namespace com::zq::qxm::player
