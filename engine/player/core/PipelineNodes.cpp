/*
 * Keeps the list of nodes behind a mutex and finds them by a linear search for their source id.
 * The calls that ask or command a single node are built on find(), which hands out a counted
 * pointer, and fall back to a default or -1 when there is no such node. Broadcasts and takeAll()
 * work on a list of their own.
 */
#include "engine/player/core/PipelineNodes.h"

#include <algorithm>

#include "engine/player/AVBasePlayer.h"

namespace com::zq::qxm::player {

// An id occurs at most once: a node with the same id goes first, and the new one joins at the end,
// not in the old place. Between the two steps a reader may find neither.
void PipelineNodes::add(Strong<AVNode> node) {
    remove(node->sourceId());
    std::lock_guard lock(mMutex);
    mNodes.push_back(std::move(node));
}

void PipelineNodes::remove(int32_t id) {
    const Strong<AVNode> node = find(id);  // so that it goes unlocked
    std::lock_guard lock(mMutex);
    // For an unknown id the pointer is null and matches nothing, since add() lets no null into the
    // list.
    std::erase(mNodes, node);
}

PipelineNodes::List PipelineNodes::takeAll() {
    std::lock_guard lock(mMutex);
    return std::exchange(mNodes, {});
}

PipelineNodes::List PipelineNodes::all() const {
    std::lock_guard lock(mMutex);
    return mNodes;
}

Strong<AVNode> PipelineNodes::find(int32_t id) const {
    std::lock_guard lock(mMutex);
    const auto found = std::ranges::find(mNodes, id, [](const auto& node) { return node->sourceId(); });
    return found == mNodes.end() ? nullptr : *found;
}

// The cast relies on this id being given to base players alone. The reference that find() has
// taken is passed on, not counted again.
Strong<AVBasePlayer> PipelineNodes::basePlayer() const {
    return Strong<AVBasePlayer>::adopt(static_cast<AVBasePlayer*>(find(node::kBasePlayer).detach()));
}

int32_t PipelineNodes::getInt(int32_t id, uint32_t key, int32_t defaultValue) const {
    const Strong<AVNode> node = find(id);
    return node ? node->getIntValue(key | kKeyLocalOnly, defaultValue) : defaultValue;
}

int64_t PipelineNodes::getInt64(int32_t id, uint32_t key, int64_t defaultValue) const {
    const Strong<AVNode> node = find(id);
    return node ? node->getInt64Value(key | kKeyLocalOnly, defaultValue) : defaultValue;
}

// The caller picks what a missing node counts as: isPlayEnd() passes kStopped, so a stream without
// an outlet doesn't hold up the end.
int32_t PipelineNodes::getState(int32_t id, int32_t defaultState) const {
    const Strong<AVNode> node = find(id);
    return node ? node->getState() : defaultState;
}

int PipelineNodes::setInt(int32_t id, uint32_t key, int32_t value) const {
    const Strong<AVNode> node = find(id);
    return node ? node->setIntValue(key, value) : -1;
}

int PipelineNodes::setFloat(int32_t id, uint32_t key, const void* data, size_t size) const {
    const Strong<AVNode> node = find(id);
    return node ? node->setFloatValue(key, data, size) : -1;
}

int PipelineNodes::write(int32_t id, AVBuffer& pack) const {
    const Strong<AVNode> node = find(id);
    return node ? node->write(&pack) : -1;
}

void PipelineNodes::writeToAll(AVBuffer& pack, std::initializer_list<int32_t> except) const {
    // The loop runs over a copy, so a node may change the list from within its write(). One
    // removed meanwhile still gets the pack, and one added meanwhile doesn't.
    for (const Strong<AVNode>& node : all()) {
        if (std::ranges::count(except, node->sourceId()) == 0) node->write(&pack);
    }
}

}  // namespace com::zq::qxm::player
