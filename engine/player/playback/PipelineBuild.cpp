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
    mNextLayer = 0;
    mAwaited.clear();
    return startLayer(AVSource::kFormater) == 0 && !mAwaited.empty() ? 0 : -1;
}

void PipelineBuild::onPrepared(int32_t sourceId) {
    if (std::erase(mAwaited, sourceId) > 0 && mAwaited.empty()) settingRestLayers();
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
    mOwner.settingVideoWindow();
    mOwner.prepared();
}

int32_t PipelineBuild::settingLayerModules(size_t index) {
    const int32_t type = mLayers.layerTypes[index];
    const auto number = static_cast<int32_t>(index);
    const bool isNew = index >= mCreatedLayers;
    mCreatedLayers = std::max(mCreatedLayers, index + 1);

    if (type == AVSource::kFormater) {
        AV_LOGI(this, "-------- build ppl: temporily skip AVFormater current idx: %d, go next ------->",
                number);
        if (isNew) mLayers.createdCounts.push_back(1);
        return 0;
    }
    if (type == AVSource::kPlayer) {
        if (!isNew) return 0;
        AV_LOGI(
            this,
            "-------- build ppl: first part has built, link AVBasePlayer with first part. current idx: %d "
            "------->",
            number);
        mLayers.createdCounts.push_back(1);
        return mOwner.linkPlayerWithFirstPart(number);
    }
    if (isNew) {
        if (const int32_t result = mOwner.createPipelineLayer(number); result != 0) return result;
    }
    if (const int32_t result = startLayer(type); result != 0) return result;
    return mAwaited.empty() && type != AVSource::kAudioGraph ? -1 : 0;  // only the graph may be missing
}

int32_t PipelineBuild::startLayer(int32_t nodeClass) {
    for (const auto& node : mModules.ofClass(nodeClass)) {
        if (node->getState() == AVSource::kClosed) {
            if (const int32_t result = node->open(); result != 0) return result;
        }
        mAwaited.push_back(node->sourceId());
        if (const int32_t result = node->start(); result != 0) return result;
    }
    return 0;
}

}  // namespace com::zq::qxm::player
