// A keyed store of int options that falls back on a chain of parents. One of them is the live option store of
// each player. Any thread may read and write.
#pragma once

#include <atomic>
#include <cstdint>
#include <shared_mutex>
#include <unordered_map>

#include "runtime/kit/RefPtr.h"

namespace com::zq::qxm {

class AVConfig : public plinthkit::BaseRef {
public:
    using IntMap = std::unordered_map<int32_t, int32_t>;

    // Added to the value of a key that has a floor, it writes the floor too.
    static constexpr int32_t kProcessWide = 0x1000000;

    // A root starts with the engine's defaults and with the floors that are set.
    AVConfig();
    // Commits the parent. Without one it is a root.
    explicit AVConfig(plinthkit::RefPtr<AVConfig> parent);
    AVConfig(const AVConfig& other);  // has the same parent and is not committed

    // -1 once committed. A value below the floor of its key is ignored, except for 1.
    int setIntValue(int32_t key, int32_t value);
    int32_t getIntValue(int32_t key, int32_t defaultValue) const;
    IntMap ownValues() const;

    // Takes over what parent and grandparent hold and drops the chain.
    void flat();

    void commit() { mCommitted = true; }  // for good

    // The floors hold for the whole process: keys 49001 to 49099; any other key answers the default.
    static int32_t getGlobalInt(int32_t key, int32_t defaultValue);
    // A value below the present one is ignored, except that 1 always resets the entry.
    static void setGlobalInt(int32_t key, int32_t value);

private:
    void writeRootValues();
    plinthkit::RefPtr<AVConfig> parent() const;

    std::atomic<bool> mCommitted = false;

    mutable std::shared_mutex mMutex;  // guards the members below; a child's is taken before its parent's
    IntMap mValues;
    plinthkit::RefPtr<AVConfig> mParent;
};

}  // namespace com::zq::qxm
