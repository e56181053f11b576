// Two handles on a player that leave its state alone: one reads values, the other changes options while it
// plays. Copies share their target, any thread may use them, and no call waits for the pipeline.
#pragma once

#include "engine/front/QxKeys.h"
#include "platform/export.h"
#include "runtime/kit/RefPtr.h"
#include "runtime/kit/String.h"

namespace nimbrel::qxplayer {

class PlayerImpl;
class QueryImpl;

// Unknown keys and an empty handle answer the default, or the empty string.
class ORVANE_EXPORT QxAVQuery {
public:
    using String = com::zq::plinthkit::String;

    static QxAVQuery empty() { return QxAVQuery(nullptr); }
    bool isValid() const { return static_cast<bool>(mImpl); }

    // These go on answering after the player's release.
    int32_t getIntMetric(IntMetricKey key, int32_t defaultValue) const;
    int64_t getInt64Metric(Int64MetricKey key, int64_t defaultValue) const;
    float getFloatMetric(FloatMetricKey key, float defaultValue) const;
    String getStringMetric(StringMetricKey key) const;
    String getStyledString(StyledStringKey key) const;

    // These answer the default after it. An int that no node has at the moment reads -1.
    int32_t getDynamicInt(IntDynamicKey key, int32_t defaultValue) const;
    int64_t getDynamicInt64(Int64DynamicKey key, int64_t defaultValue) const;
    float getDynamicFloat(FloatDynamicKey key, float defaultValue) const;
    String getDynamicString(StringDynamicKey key) const;

private:
    friend class QxFlexPlayer;
    explicit QxAVQuery(QueryImpl* impl);
    QueryImpl* impl() const;

    com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> mImpl;
};

// Each event answers 0 when its key is one that may change, else and on an empty handle -1. After the
// player's release events are dropped.
class ORVANE_EXPORT StatelessCtrl {
public:
    StatelessCtrl() = default;

    int dynIntEvent(DynEventKey key, int32_t value) const;
    int dynLongEvent(DynEventKey key, int64_t value) const;
    int dynFloatEvent(DynEventKey key, float value) const;
    int dynStringEvent(DynEventKey key, com::zq::plinthkit::String value) const;
    int dynDataEvent(DynEventKey key, com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> data) const;

private:
    friend class QxFlexPlayer;
    explicit StatelessCtrl(PlayerImpl* impl);
    PlayerImpl* impl() const;

    com::zq::plinthkit::RefPtr<com::zq::plinthkit::BaseRef> mImpl;
};

}  // namespace nimbrel::qxplayer
