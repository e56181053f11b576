#include "engine/player/core/PipelineBuilder.h"

#include <algorithm>
#include <span>
#include <sstream>

#include "engine/audio/AudioGraph.h"
#include "engine/audio/AudioOutlet.h"
#include "engine/decode/AudioDecoder.h"
#include "engine/decode/VideoDecoder.h"
#include "engine/demux/AVFormater.h"
#include "engine/player/AVBasePlayer.h"
#include "engine/player/subtitle/SubFormater.h"
#include "engine/video/VideoOutlet.h"
#include "runtime/engine/AVCtlPack.h"

extern "C" {
#include <libavutil/samplefmt.h>
}

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "qx_player";

// The first name that a text contains counts.
struct Name {
    const char* text;
    int32_t value;
};
constexpr Name kNodeNames[] = {
    {"AVFormater", node::kFormater},     {"ADecoder", node::kAudioDecoder}, {"VDecoder", node::kVideoDecoder},
    {"AVBasePlayer", node::kBasePlayer}, {"AGraph", node::kAudioGraph},     {"VGraph", node::kVideoGraph},
    {"AOutlet", node::kAudioOutlet},     {"VOutlet", node::kVideoOutlet},
};
constexpr Name kLoggedNames[] = {
    {"video decoder", node::kVideoDecoder}, {"audio decoder", node::kAudioDecoder},
    {"audioGraph", node::kAudioGraph},      {"VideoOutlet", node::kVideoOutlet},
    {"AudioOutlet", node::kAudioOutlet},
};
constexpr Name kLayerNames[] = {
    {"AVFormater", AVSource::kFormater}, {"Decoder", AVSource::kCodec}, {"AVBasePlayer", AVSource::kPlayer},
    {"Graph", AVSource::kAudioGraph},    {"Outlet", AVSource::kOutlet},
};

int32_t valueOf(const std::string& text, std::span<const Name> names, int32_t unknown) {
    for (const Name& name : names) {
        if (text.find(name.text) != text.npos) return name.value;
    }
    return unknown;
}

std::vector<std::string> split(const std::string& text, char separator) {
    std::vector<std::string> pieces;
    std::istringstream stream(text);
    for (std::string piece; std::getline(stream, piece, separator);) pieces.push_back(piece);
    return pieces;
}

int32_t streamOf(int32_t id) {
    switch (id) {
        case node::kVideoDecoder:
        case node::kVideoGraph:
        case node::kVideoOutlet:
            return AVSource::kVideo;
        case node::kAudioDecoder:
        case node::kAudioGraph:
        case node::kAudioOutlet:
            return AVSource::kAudio;
        default:
            return AVSource::kSubtitle;
    }
}

}  // namespace

void logPlayerError(AVInteractionPanel& panel, const char* text) {
    AV_LOGE(&panel, "%s", text);
    av_log_to_callback(&panel.osWrapper(), AVOsWrapper::kErrorText, 0, "%s", text);
}

PipelineBuilder::PipelineBuilder(AVSetting& player, AVStreamResponder& responder,
                                 plinthkit::RefPtr<AVInteractionPanel> panel, PipelineNodes& nodes,
                                 plinthkit::RefPtr<AVHandler> handler)
    : mPlayer(player),
      mResponder(responder),
      mPanel(std::move(panel)),
      mNodes(nodes),
      mHandler(std::move(handler)) {}

void PipelineBuilder::parseConfigLayers(PipelineLayers& pipeline) {
    AV_LOGI(&pipeline, "build ppl: custom pipeline config: \"%s\"", pipeline.text.c_str());
    pipeline.layers.clear();
    pipeline.layerTypes.clear();
    for (const std::string& layer : split(pipeline.text, ';')) {
        pipeline.layerTypes.push_back(valueOf(layer, kLayerNames, -1));
        std::vector<int32_t>& ids = pipeline.layers.emplace_back();
        for (const std::string& name : split(layer, ',')) ids.push_back(valueOf(name, kNodeNames, 0));
    }
    AV_LOGI(&pipeline, "build ppl: finished to parse config layer, type size: %zu, config size: %zu",
            pipeline.layerTypes.size(), pipeline.layers.size());
}

bool PipelineBuilder::linkProxyPads(int32_t index, const char* failure) {
    const auto output = mResponder.findOutputPad(AVSource::kVideo, index, false);
    const auto middle = mResponder.findMiddlePad(AVSource::kVideo, index, false);
    if (AVStreamPad::linkPads(output, middle) == 0) return true;
    logPlayerError(*mPanel, failure);
    return false;
}

Strong<AVBasePlayer> PipelineBuilder::createBasePlayer() {
    if (!linkProxyPads(pad_index::kPlayerToBasePlayer,
                       "link QxPlayer to AVBasePlayer targeted Proxy pad error")) {
        return nullptr;
    }
    const auto basePlayer = makeNode<AVBasePlayer>(Responder(&mResponder), context());
    if (!basePlayer) return nullptr;
    basePlayer->setIntValue(key::kPlayerNodeFlags, mPanel->intField(key::kPlayerNodeFlags));
    basePlayer->setHandler(mHandler);
    mNodes.add(basePlayer);
    return basePlayer;
}

int32_t PipelineBuilder::checkoutBeforeSettingAVFormater() {
    AV_TRACE(nullptr);
    if (const size_t length = mPanel->text(key::kUrl).size(); length < kShortestUrl) {
        logPlayerError(*mPanel, length == 0 ? "url is null." : "uri is to short.");
        mPlayer.settingPlayerFail(length == 0 ? error::kUrlIsNull : error::kUrlTooShort, failure::kClose);
        return -1;
    }
    return linkProxyPads(AVStreamPad::kMainIndex, "link QxPlayer to AVFormater targeted Proxy pad error")
               ? 0
               : -1;
}

int32_t PipelineBuilder::settingInputer() {
    if (checkoutBeforeSettingAVFormater() != 0) return -1;
    return createModule(node::kFormater, Responder(&mResponder)) ? 0 : -1;
}

int32_t PipelineBuilder::createPipelineLayer(int32_t layerIndex) {
    PipelineLayers& pipeline = mPanel->pipeline();
    const std::vector<int32_t> ids = pipeline.layers.at(layerIndex);
    AV_LOGI(&mPlayer, "build ppl: start to create ppl layer idx: %d, nodes: %zu", layerIndex, ids.size());
    int32_t count = 0;
    for (const int32_t id : ids) {
        if (mNodes.has(outletOf(streamOf(id)))) {  // complete, and perhaps without a graph by choice
            ++count;
            continue;
        }
        AV_LOGI(&mPlayer, "build ppl: start to create module: %d", id);
        const Check check = checkBeforeCreateModule(id);
        if (check == Check::kFail) return -1;
        if (check == Check::kSkip) continue;
        if (check == Check::kExists || createModule(id, findPreviousTypeSource(layerIndex, streamOf(id)))) {
            ++count;
        } else {
            AV_LOGI(&mPlayer, "build ppl: nullptr returned when create %d", id);
        }
    }
    AV_LOGI(&mPlayer, "build ppl: create layer idx: %d finished, successed: %d", layerIndex, count);
    return 0;
}

PipelineBuilder::Check PipelineBuilder::checkBeforeCreateModule(int32_t id) {
    switch (id) {
        case node::kFormater:
            return checkoutBeforeSettingAVFormater() == 0 ? Check::kCreate : Check::kFail;
        case node::kVideoDecoder:
        case node::kAudioDecoder:
            return checkDecoder(streamOf(id));
        case node::kAudioGraph:
            return checkAudioGraph();
        case node::kVideoOutlet:
        case node::kAudioOutlet:
            if (mNodes.has(decoderOf(streamOf(id)))) return Check::kCreate;
            AV_LOGI(&mPlayer, "build ppl: %s",
                    id == node::kVideoOutlet ? "no videoGraph/videoDecoder skip to create VOutlet"
                                             : "no audioGraph/audioDecoder skip to create AOutlet");
            return Check::kSkip;
        default:
            return Check::kCreate;
    }
}

bool PipelineBuilder::hasTrack(int32_t stream) const {
    const Strong<AVNode> formater = mNodes.find(node::kFormater);
    const auto* info =
        formater ? static_cast<const StreamInfo*>(formater->getPtrValue(key::kStreamInfo)) : nullptr;
    return info && (stream == AVSource::kVideo ? info->hasVideo : info->hasAudio);
}

PipelineBuilder::Check PipelineBuilder::checkDecoder(int32_t stream) {
    const bool isVideo = stream == AVSource::kVideo;
    if (mNodes.has(decoderOf(stream))) return Check::kExists;
    if (!hasTrack(stream)) {
        AV_LOGI(&mPlayer, "build ppl: stream not exist, skip to create %s",
                isVideo ? "VDecoder" : "ADecoder");
        return Check::kSkip;
    }
    if (!mPanel->config().getIntValue(isVideo ? option::kForceCloseVideo : option::kForceCloseAudio, 0)) {
        return Check::kCreate;
    }
    AV_LOGI(&mPlayer, "build ppl: force close %s chain", isVideo ? "video" : "audio");
    return Check::kSkip;
}

PipelineBuilder::Check PipelineBuilder::checkAudioGraph() {
    if (!mNodes.has(node::kAudioDecoder)) {
        AV_LOGI(&mPlayer, "no audio codecer");
        return Check::kSkip;
    }
    if (mNodes.has(node::kAudioGraph)) return Check::kExists;

    const bool keepsItsSpeed =
        mPanel->floatField(key::kSpeed) == 0 && mPanel->intField(option::kHurryTime) <= 0;
    const bool isBypassed =
        mPanel->intField(option::kAllowAudioGraphBypass) && keepsItsSpeed && !soundNeedsConversion();
    return isBypassed ? Check::kSkip : Check::kCreate;
}

// Whether a voice can't play the decoded sound as it is.
bool PipelineBuilder::soundNeedsConversion() const {
    const int32_t channels = mNodes.getInt(node::kBasePlayer, key::kChannels, 0);
    const int32_t sampleRate = mNodes.getInt(node::kBasePlayer, key::kSampleRate, 0);
    const int32_t sampleFormat = mNodes.getInt(node::kBasePlayer, key::kSampleFormat, -1);
    AV_LOGI(&mPlayer, "build ppl: channels:%d,sampleRate:%d,sampleFormat:%d", channels, sampleRate,
            sampleFormat);
    return (channels != 1 && channels != 2) || std::ranges::count(kSupportedSampleRates, sampleRate) == 0 ||
           sampleFormat != AV_SAMPLE_FMT_S16;
}

PipelineBuilder::Responder PipelineBuilder::findPreviousTypeSource(int32_t layerIndex, int32_t stream) {
    const PipelineNodes::List nodes = mNodes.all();
    for (int32_t index = layerIndex - 1; index >= 0; --index) {
        const int32_t layerType = mPanel->pipeline().layerTypes[index];
        const bool carriesAllStreams = layerType == AVSource::kPlayer || layerType == AVSource::kFormater;
        for (const Strong<AVNode>& node : nodes) {
            if (node->nodeClass() != layerType || node->sourceId() == node::kSubtitleSource) continue;
            if (!carriesAllStreams && node->getMediaKind() != stream) continue;
            AV_LOGI(&mPlayer, "build ppl: found upstreamSource layerType: %d, streamType: %d, moduleId: %d",
                    layerType, stream, node->sourceId());
            return node;
        }
    }
    AV_LOGI(&mPlayer, "build ppl: found upstreamSource QxPlayer");
    return Responder(&mResponder);
}

Strong<AVNode> PipelineBuilder::createModule(int32_t id, const Responder& upstream) {
    const Strong<AVNode> node = makeModule(id, upstream);
    if (!node) return nullptr;
    if (!linkToBasePlayerDirectly(*node)) {
        node->unlinkAll();
        return nullptr;
    }
    configure(*node);
    registerNode(node);
    const auto* name = std::ranges::find(kLoggedNames, id, &Name::value);
    AV_LOGI(&mPlayer, "build ppl: %s:%p", name != std::end(kLoggedNames) ? name->text : node->name().c_str(),
            node.get());
    return node;
}

Strong<AVNode> PipelineBuilder::makeModule(int32_t id, const Responder& upstream) {
    switch (id) {
        case node::kFormater:
            return makeNode<AVFormater>(upstream, context());
        case node::kVideoDecoder:
            return makeNode<VideoDecoder>(upstream, context(node::kBasePlayer));
        case node::kAudioDecoder:
            return makeNode<AudioDecoder>(upstream, context(node::kBasePlayer));
        case node::kAudioGraph:
            return makeNode<AudioGraph>(upstream, context());
        case node::kVideoOutlet:
            return makeNode<VideoOutlet>(upstream, context());
        case node::kAudioOutlet:
            return makeNode<AudioOutlet>(upstream, context());
        case node::kSubtitleSource:
            return makeNode<SubFormater>(upstream, context());
        default:
            return nullptr;
    }
}

// Two nodes aren't the base player's neighbours but talk with it all the time.
bool PipelineBuilder::linkToBasePlayerDirectly(AVNode& node) {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    if (node.sourceId() == node::kFormater &&
        AVStreamPad::linkPads(
            node.findOutputPad(AVSource::kVideo, pad_index::kFormaterToBasePlayer, false),
            basePlayer->findInputPad(AVSource::kVideo, pad_index::kFormaterToBasePlayer, false)) != 0) {
        logPlayerError(*mPanel, "link AVFormater to AVBasePlayer for directly interaction failed");
        return false;
    }
    if (node.sourceId() == node::kAudioOutlet &&
        AVStreamPad::linkPads(
            basePlayer->findOutputPad(AVSource::kAudio, pad_index::kBasePlayerToAudioOutlet, false),
            node.findInputPad(AVSource::kAudio, pad_index::kAudioOutletFromBasePlayer, false)) != 0) {
        logPlayerError(*mPanel, "link AVBasePlayer to AudioOutlet for directly interaction failed");
        return false;
    }
    return true;
}

// Hands a new node what the host has set before it was there.
void PipelineBuilder::configure(AVNode& node) {
    const auto handOver = [&](std::initializer_list<uint32_t> keys) {
        for (const uint32_t key : keys) node.setIntValue(key, mPanel->intField(key));
    };
    switch (node.sourceId()) {
        case node::kVideoDecoder:
        case node::kAudioDecoder:
            node.setIntValue(key::kStreamIndex, node.getMediaKind());
            break;
        case node::kAudioGraph:
            handOver({option::kAudioGraphOption});
            break;
        case node::kAudioOutlet:
            handOver({option::kAudioStreamType, key::kSessionId, key::kSmoothClock});
            break;
    }
}

void PipelineBuilder::registerNode(const Strong<AVNode>& node) {
    node->setHandler(mHandler);
    mNodes.basePlayer()->addModule(node.get());
    mNodes.add(node);
}

void PipelineBuilder::unregisterNode(AVNode& node) {
    mNodes.basePlayer()->modules().remove(node.sourceId());
    mNodes.remove(node.sourceId());
}

int32_t PipelineBuilder::linkPlayerWithFirstPart(int32_t layerIndex) {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    for (const int32_t stream : {AVSource::kVideo, AVSource::kAudio}) {
        // Without its decoder a stream would bring packets where frames are expected.
        if (!mNodes.has(decoderOf(stream)) || basePlayer->hasStream(stream)) continue;
        if (findPreviousTypeSource(layerIndex, stream)->linkTo(basePlayer) != 0) {
            AV_LOGI(&mPlayer, "built ppl: link AVBasePlayer with upstream %s source failed",
                    stream == AVSource::kVideo ? "video" : "audio");
            return -1;
        }
    }
    return 0;
}

Strong<AVNode> PipelineBuilder::createSubtitleSource() {
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    return basePlayer ? createModule(node::kSubtitleSource, basePlayer) : nullptr;
}

int32_t PipelineBuilder::dynamicNodeAdding(int32_t id) {
    AV_LOGI(&mPlayer, "build ppl: start, sId: %d", id);
    if (mNodes.has(id)) {
        AV_LOGI(&mPlayer, "build ppl: node has already existed");
        return -1;
    }
    if (checkBeforeCreateModule(id) != Check::kCreate) {
        AV_LOGI(&mPlayer, "build ppl: skip to create dynamically adding module");
        return -1;
    }
    const Strong<AVBasePlayer> basePlayer = mNodes.basePlayer();
    const auto upstream = basePlayer->findOutputPad(AVSource::kAudio, AVStreamPad::kMainIndex, false);
    const auto downstream = upstream->getLinkedPad();
    if (!downstream) return -1;

    // The outlet goes on reading from the base player until the new node runs.
    upstream->unlink();
    const Strong<AVNode> node = createModule(id, basePlayer);
    const auto output =
        node ? node->findOutputPad(AVSource::kAudio, AVStreamPad::kMainIndex, false) : nullptr;
    if (node) node->setIntValue(key::kDynamicallyAdded, 1);
    if (!output || node->open() != 0 || node->start() != 0) {
        AV_LOGI(&mPlayer, "build ppl: failed to create dynamically adding node");
        if (node) {
            unregisterNode(*node);
            node->close();
        }
        upstream->relink(downstream, false);
        downstream->relink(upstream, true);
        return -1;
    }
    AVCtlPack0 prepared(pack::kModulePrepared);
    upstream->writeLinked(&prepared);
    output->link(downstream);
    downstream->relink(output, true);
    AV_LOGI(&mPlayer, "build ppl: end");
    return 0;
}

int32_t PipelineBuilder::dynamicNodeRemoval(int32_t id) {
    AV_LOGI(&mPlayer, "build ppl: start, sId: %d", id);
    const Strong<AVNode> node = mNodes.find(id);
    if (!node) {
        AV_LOGI(&mPlayer, "build ppl: node doesn't exsit");
        return -1;
    }
    if ((id == node::kAudioGraph && soundNeedsConversion()) || node->removeSelfFromPipeline() != 0) return -1;
    unregisterNode(*node);
    AVCtlPack1 signal(pack::kWillClose, option::kFastStop, 1);
    node->write(&signal);
    node->stop();
    node->close();
    AV_LOGI(&mPlayer, "build ppl: end");
    return 0;
}

}  // namespace com::zq::qxm::player
