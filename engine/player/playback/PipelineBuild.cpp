#include "engine/player/playback/PipelineBuild.h"

#include "runtime/engine/AVLogger.h"

namespace com::zq::qxm::player {

namespace {

constexpr char kLogFile[] = "av_base_player";

int32_t errorOf(int32_t layerType) {
    switch (layerType) {
        case AVSource::kCodec:
            return error::kSettingDecoderFailed;
        case AVSource::kAudioGraph:
            return error::kSettingGraphFailed;
        case AVSource::kOutlet:
            return error::kSettingOutletFailed;
        default:
            return error::kStartFailed;
    }
}

}  // namespace

int32_t PipelineBuild::begin() {
    cancel();
    mPhase = Phase::kBuilding;
    mNextLayer = 0;
    return startLayer(AVSource::kFormater) == 0 && !mAwaited.empty() ? 0 : -1;
}

void PipelineBuild::cancel() {
    mPhase = Phase::kIdle;
    mAwaited.clear();
    mStarted.clear();
    mHasNewTrack = false;
}

ModuleList::Nodes PipelineBuild::onPrepared(int32_t sourceId) {
    if (std::erase(mAwaited, sourceId) > 0) {
        if (mAwaited.empty()) settingRestLayers();
    } else if (sourceId == node::kFormater) {
        mHasNewTrack = true;
    }
    if (mPhase != Phase::kPrepared) return {};
    ModuleList::Nodes joined = std::exchange(mStarted, {});
    if (std::exchange(mHasNewTrack, false)) {
        mPhase = Phase::kAddingTrack;
        mNextLayer = 0;
        settingRestLayers();
    }
    return joined;
}

void PipelineBuild::settingRestLayers() {
    while (mNextLayer < mLayers.layerTypes.size()) {
        const size_t index = mNextLayer++;
        if (const int32_t result = settingLayerModules(index); result != 0) {
            AV_LOGI(this, "build ppl: setting current layer modules failed: %d, ret: %d",
                    static_cast<int>(index), result);
            cancel();
            mOwner.settingPlayerFail(errorOf(mLayers.layerTypes[index]), failure::kStop);
            return;
        }
        if (!mAwaited.empty()) return;
    }
    if (std::exchange(mPhase, Phase::kPrepared) == Phase::kAddingTrack) return;
    mStarted.clear();
    mOwner.settingVideoWindow();
    mOwner.prepared();
}

int32_t PipelineBuild::settingLayerModules(size_t index) {
    const int32_t type = mLayers.layerTypes[index];
    const auto number = static_cast<int32_t>(index);
    if (type == AVSource::kFormater) {
        AV_LOGI(this, "-------- build ppl: temporily skip AVFormater current idx: %d, go next ------->",
                number);
        return 0;
    }
    if (type == AVSource::kPlayer) {
        AV_LOGI(
            this,
            "-------- build ppl: first part has built, link AVBasePlayer with first part. current idx: %d "
            "------->",
            number);
        return mOwner.linkPlayerWithFirstPart(number);
    }
    if (const int32_t result = mOwner.createPipelineLayer(number); result != 0) return result;
    if (const int32_t result = startLayer(type); result != 0) return result;
    const bool mayBeEmpty = type == AVSource::kAudioGraph || mPhase == Phase::kAddingTrack;
    return mAwaited.empty() && !mayBeEmpty ? -1 : 0;
}

int32_t PipelineBuild::startLayer(int32_t nodeClass) {
    for (const auto& node : mModules.ofClass(nodeClass)) {
        const int32_t state = node->getState();
        const bool isIdle =
            state == AVSource::kClosed || state == AVSource::kOpened || state == AVSource::kStopped;
        // A run before this one may have had a track that has yet to begin again.
        if (!isIdle || (nodeClass != AVSource::kFormater && !hasTrack(node->getMediaKind()))) continue;
        if (state == AVSource::kClosed) {
            if (const int32_t result = node->open(); result != 0) return result;
        }
        mAwaited.push_back(node->sourceId());
        mStarted.push_back(node);
        if (const int32_t result = node->start(); result != 0) return result;
    }
    return 0;
}

bool PipelineBuild::hasTrack(int32_t mediaKind) const {
    const Strong<AVSource> formater = mModules.find(node::kFormater);
    return formater && formater->getIntValue(streamKey(key::kHasTrack, mediaKind) | kKeyLocalOnly, 0) != 0;
}

}  // namespace com::zq::qxm::player
