// A stand-in for a player in the tests: the node at the end of the value chain, with a thread factory.
#pragma once

#include <map>

#include "runtime/engine/AVMetrics.h"
#include "runtime/engine/AVNumbers.h"
#include "runtime/engine/AVThread2Factory.h"

namespace com::zq::qxm {

class TestPlayer : public AVSource {
public:
    // Threads get their names from the wrapper's fields.
    explicit TestPlayer(int32_t sourceId = node::kPlayer, int32_t nodeClass = kPlayer)
        : AVSource(sourceId, nodeClass, -1, nullptr) {
        mFactory = plinthkit::makeRef<AVThread2FactoryImpl>(*this);
    }

    int32_t getIntValue(uint32_t key, int32_t defaultValue) override {
        const auto found = ints.find(keyId(key));
        return found == ints.end() ? defaultValue : found->second;
    }
    int getRefValue(uint32_t key, RefDyn* out) override {
        switch (keyId(key)) {
            case key::kOsWrapper: out->assign(wrapper.get()); return 0;
            case key::kMetrics: out->assign(metrics.get()); return 0;
            case key::kThreadFactory: out->assign(mFactory.get()); return 0;
            default: return -1;
        }
    }

    const plinthkit::RefPtr<AVOsWrapper> wrapper = plinthkit::makeRef<AVOsWrapper>();
    const plinthkit::RefPtr<AVMetrics> metrics = plinthkit::makeRef<AVMetrics>();
    std::map<uint32_t, int32_t> ints;

private:
    plinthkit::RefPtr<AVThread2FactoryImpl> mFactory;
};

}  // namespace com::zq::qxm
