// The nodes of one pipeline, in the order in which they were made: upstream first.
#pragma once

#include <mutex>
#include <vector>

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm::player {

// Any thread may ask it; nodes are called on a copy, without the lock.
class ModuleList {
public:
    using Nodes = std::vector<Strong<AVSource>>;

    void add(AVSource* node);
    int32_t remove(int32_t sourceId);  // -1 when there is no such node
    Nodes takeAll();

    Nodes all() const;
    Nodes ofClass(int32_t nodeClass) const;
    Strong<AVSource> find(int32_t sourceId) const;

private:
    mutable std::mutex mMutex;
    Nodes mNodes;
};

}  // namespace com::zq::qxm::player
