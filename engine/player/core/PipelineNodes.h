// The nodes of one player, by their ids and in the order in which they were made.
#pragma once

#include <initializer_list>
#include <mutex>
#include <vector>

#include "engine/player/AVNode.h"

namespace com::zq::qxm::player {

class AVBasePlayer;

// The loop adds and removes; any thread may call the rest. A node is pinned while it is called and no lock is
// held, so a call may meet a node that is being closed.
class PipelineNodes {
public:
    using List = std::vector<Strong<AVNode>>;

    void add(Strong<AVNode> node);
    void remove(int32_t id);
    List takeAll();

    List all() const;
    Strong<AVNode> find(int32_t id) const;
    Strong<AVBasePlayer> basePlayer() const;
    bool has(int32_t id) const { return static_cast<bool>(find(id)); }

    // What the node itself answers: it doesn't ask its player in turn. The default when it is missing.
    int32_t getInt(int32_t id, uint32_t key, int32_t defaultValue) const;
    int64_t getInt64(int32_t id, uint32_t key, int64_t defaultValue = 0) const;
    int32_t getState(int32_t id, int32_t defaultState) const;

    // The node's result, or -1 when it is missing.
    int setInt(int32_t id, uint32_t key, int32_t value) const;
    int setFloat(int32_t id, uint32_t key, const void* data, size_t size) const;
    int write(int32_t id, AVBuffer& pack) const;

    void writeToAll(AVBuffer& pack, std::initializer_list<int32_t> except = {}) const;

private:
    mutable std::mutex mMutex;
    List mNodes;
};

constexpr int32_t decoderOf(uint32_t stream) {
    return stream == AVSource::kVideo ? node::kVideoDecoder : node::kAudioDecoder;
}
constexpr int32_t outletOf(uint32_t stream) {
    return stream == AVSource::kVideo ? node::kVideoOutlet : node::kAudioOutlet;
}

}  // namespace com::zq::qxm::player
