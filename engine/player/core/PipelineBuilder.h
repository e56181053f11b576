// Makes a player's nodes, layer by layer as its layer string says, and links each to the nearest suitable
// node above it. The base player calls for the layers and starts what is made. All of it runs on the player's
// loop.
#pragma once

#include "engine/player/AVSetting.h"
#include "engine/player/core/PipelineNodes.h"
#include "runtime/engine/AVHandler.h"

namespace com::zq::qxm::player {

constexpr size_t kShortestUrl = 6;

class PipelineBuilder {
public:
    // A member of the player, which is the nodes' owner and the topmost responder.
    PipelineBuilder(AVSetting& player, AVStreamResponder& responder,
                    plinthkit::RefPtr<AVInteractionPanel> panel, PipelineNodes& nodes,
                    plinthkit::RefPtr<AVHandler> handler);

    static void parseConfigLayers(PipelineLayers& pipeline);

    Strong<AVBasePlayer> createBasePlayer();
    int32_t settingInputer();
    int32_t createPipelineLayer(int32_t layerIndex);
    int32_t linkPlayerWithFirstPart(int32_t layerIndex);
    Strong<AVNode> createSubtitleSource();

    // Of a playing pipeline: a node behind the base player's sound. A failure leaves the links as they were.
    int32_t dynamicNodeAdding(int32_t id);
    int32_t dynamicNodeRemoval(int32_t id);

private:
    enum class Check { kCreate, kSkip, kExists, kFail };
    using Responder = Strong<AVStreamResponder>;

    Check checkBeforeCreateModule(int32_t id);
    Check checkDecoder(int32_t stream);
    Check checkAudioGraph();
    int32_t checkoutBeforeSettingAVFormater();
    bool hasTrack(int32_t stream) const;
    bool soundNeedsConversion() const;

    Responder findPreviousTypeSource(int32_t layerIndex, int32_t stream);
    Strong<AVNode> createModule(int32_t id, const Responder& upstream);
    Strong<AVNode> makeModule(int32_t id, const Responder& upstream);
    bool linkToBasePlayerDirectly(AVNode& node);
    void configure(AVNode& node);
    void registerNode(const Strong<AVNode>& node);
    void unregisterNode(AVNode& node);
    bool linkProxyPads(int32_t index, const char* failure);
    NodeContext context(int32_t ownerKind = node::kPlayer) const { return {ownerKind, &mPlayer, mPanel}; }

    AVSetting& mPlayer;
    AVStreamResponder& mResponder;
    const plinthkit::RefPtr<AVInteractionPanel> mPanel;
    PipelineNodes& mNodes;
    const plinthkit::RefPtr<AVHandler> mHandler;
};

// Logs an error of the player and hands the same line to the host's log callback.
void logPlayerError(AVInteractionPanel& panel, const char* text);

}  // namespace com::zq::qxm::player
