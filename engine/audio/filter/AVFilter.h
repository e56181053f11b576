// The base of the stages of the audio graph's chain.
#pragma once

#include "runtime/engine/AVSource.h"

namespace com::zq::qxm {

// A filter has no pads: the graph owns it and calls it on one thread. write() answers 0, or anything else
// when the filter can't use the frame; the caller keeps the frame in both cases. Most filters change it in
// place, the converters have their results read.
class AVFilter : public AVSource {
public:
    // The filter's queries go to the graph, which must outlive its use.
    explicit AVFilter(AVValue* graph, int32_t kind = -1) : AVSource(kind, -1, 0, graph) {}
};

}  // namespace com::zq::qxm
