#include "engine/player/playback/ModuleList.h"

namespace com::zq::qxm::player {

void ModuleList::add(AVSource* node) {
    std::lock_guard lock(mMutex);
    mNodes.emplace_back(node);
}

int32_t ModuleList::remove(int32_t sourceId) {
    const Strong<AVSource> node = find(sourceId);
    std::lock_guard lock(mMutex);
    return std::erase(mNodes, node) > 0 ? 0 : -1;
}

ModuleList::Nodes ModuleList::takeAll() {
    std::lock_guard lock(mMutex);
    return std::exchange(mNodes, {});
}

ModuleList::Nodes ModuleList::all() const {
    std::lock_guard lock(mMutex);
    return mNodes;
}

ModuleList::Nodes ModuleList::ofClass(int32_t nodeClass) const {
    Nodes nodes = all();
    std::erase_if(nodes,
                  [&](const auto& node) { return node->nodeClass() != nodeClass || !node->isEnabled(); });
    return nodes;
}

Strong<AVSource> ModuleList::find(int32_t sourceId) const {
    for (const auto& node : all()) {
        if (node->sourceId() == sourceId) return node;
    }
    return nullptr;
}

}  // namespace com::zq::qxm::player
