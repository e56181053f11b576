// Brings up a pipeline layer by layer: each is made and started once the nodes before it are prepared, since
// only they know what it has to be. When a further track begins, the layers are gone through again.
#pragma once

#include "engine/player/AVInteractionPanel.h"
#include "engine/player/AVSetting.h"
#include "engine/player/playback/ModuleList.h"

namespace com::zq::qxm::player {

// Belongs to the player's loop, which it never blocks. Failures go to the owner.
class PipelineBuild {
public:
    PipelineBuild(AVSetting& owner, PipelineLayers& layers, ModuleList& modules)
        : mOwner(owner), mLayers(layers), mModules(modules) {}

    // Starts the formater. A second run starts the nodes of the first one again.
    int32_t begin();
    void cancel();
    // Answers the nodes of a further track, once all of them have joined the prepared pipeline.
    ModuleList::Nodes onPrepared(int32_t sourceId);

private:
    enum class Phase { kIdle, kBuilding, kPrepared, kAddingTrack };

    void settingRestLayers();
    int32_t settingLayerModules(size_t index);
    int32_t startLayer(int32_t nodeClass);
    bool hasTrack(int32_t mediaKind) const;

    AVSetting& mOwner;
    PipelineLayers& mLayers;
    ModuleList& mModules;

    Phase mPhase = Phase::kIdle;
    size_t mNextLayer = 0;
    std::vector<int32_t> mAwaited;  // the nodes that have started and are not prepared yet
    bool mHasNewTrack = false;
    ModuleList::Nodes mStarted;  // in the present pass over the layers
};

}  // namespace com::zq::qxm::player
